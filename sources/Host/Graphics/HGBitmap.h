#pragma once

#include "Host/Graphics/HGContext.h"
#include "Host/Graphics/HGImage.h"

#include <functional>
#include <memory>

extern HBClass kHGBitmapClass;

enum class HGInterpolation { Default, High };

// A picture that can be drawn into. Its colours are multiplied by their alpha.
struct HGBitmap : HGContext {
    static constexpr HBClass& kClass = kHGBitmapClass;

    const HGPixelLayout layout;
    uint8_t* bytes() const { return memory; }

    // Upright. A picture that covers an empty bitmap pixel for pixel arrives byte for byte.
    void drawImage(const HBRef<HGImage>& image, const HGRect& rect,
        HGInterpolation interpolation = HGInterpolation::Default);
    void clearRect(const HGRect& rect);

protected:
    HGBitmap(const HGPixelLayout& layout, uint8_t* memory, std::function<void()> giveBack)
        : layout(layout)
        , memory(memory)
        , giveBack(std::move(giveBack))
    {
        swapsRedAndBlue = layout.byteOrder == HGByteOrder::RGBA;
    }
    ~HGBitmap() { giveBack(); }

    _cairo* begin() override;
    void end() override;

private:
    uint8_t* memory;
    std::function<void()> giveBack;
    std::unique_ptr<uint8_t[]> aligned; // drawn into when Cairo can't use the rows in their place
};

// Empty, in the layout that textures need, with rows of 4 × width bytes. Null for a size of zero or
// one that memory doesn't hold.
HBRef<HGBitmap> HGBitmapCreate(int64_t width, int64_t height);

// Draws into memory that `giveBack` ends the use of, as for images.
HBRef<HGBitmap> HGBitmapCreateWithMemory(
    int64_t width, int64_t height, int64_t bytesPerRow, HGByteOrder byteOrder, void* memory,
    int64_t length, std::function<void()> giveBack = [] {});

// The picture as it is now.
HBRef<HGImage> HGBitmapCopyImage(const HBRef<HGBitmap>& bitmap);

uint8_t HGBitmapGetLowestAlpha(const HGBitmap* bitmap);
