/*
 * Creates images from raw pixels, either copied or used in place. Both ways check the layout
 * against the number of bytes first, and the copying one ends in the other with a function that
 * frees its copy.
 */
#include "Host/Graphics/HGImage.h"

#include "Host/Graphics/HGPixelsInternal.h"

#include <cstring>

constinit HBClass kHGImageClass{.name = "HGImage"};

bool HGPixelLayout::hasAlpha() const
{
    return alphaKind != HGAlphaKind::None && alphaKind != HGAlphaKind::SkippedLast
        && alphaKind != HGAlphaKind::SkippedFirst;
}

bool HGPixelLayout::fits(int64_t length) const
{
    if (width <= 0 || height <= 0 || width > kMaximumSide || height > kMaximumSide)
        return false;
    int64_t lastRow = 4 * width;
    // The last row needs no padding. Width 10, height 3 and 48 bytes per row need 136 bytes: (136
    // - 40) / 2 is 48, but with 135 it is 47. Dividing avoids a product that could overflow.
    return bytesPerRow >= lastRow && length >= lastRow
        && (height == 1 || (length - lastRow) / (height - 1) >= bytesPerRow);
}

HBRef<HGImage> HGImageCreateTakingOver(
    const HGPixelLayout& layout, const void* bytes, int64_t length, std::function<void()> giveBack)
{
    if (layout.fits(bytes ? length : 0))
        return HBCreate<HGImage>(layout, static_cast<const uint8_t*>(bytes), std::move(giveBack));
    // No image exists whose destructor would do this later.
    giveBack();
    return nullptr;
}

HBRef<HGImage> HGImageCreate(const HGPixelLayout& layout, const void* bytes, int64_t length)
{
    if (!layout.fits(bytes ? length : 0))
        return nullptr;
    HGPixelLayout packed = layout;
    packed.bytesPerRow = 4 * layout.width;
    int64_t size = packed.bytesPerRow * packed.height;
    uint8_t* copy = HGPixelsAllocate(size);
    if (!copy)
        return nullptr;
    for (int64_t y = 0; y < layout.height; y++) {
        std::memcpy(copy + y * packed.bytesPerRow,
            static_cast<const uint8_t*>(bytes) + y * layout.bytesPerRow,
            size_t(packed.bytesPerRow));
    }
    return HGImageCreateTakingOver(packed, copy, size, [copy, size] { HGPixelsFree(copy, size); });
}
