/*
 * Fills images with repeatable noise and finds a library's images by URL. Both kinds of noise
 * share one routine that checks the size, allocates four bytes for each pixel and wraps them in an
 * image; they differ only in the function that fills a pixel.
 */
#include "ZandorRuntime/Utils/ZDRImageUtils.h"

#include "Host/Base/HBRandom.h"
#include "Host/Base/HBURL.h"
#include "Host/Graphics/HGImage.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"

#include <cstdlib>

// The pixels come from fill(random, pixel), which is called for each of them in order.
template <class Fill> static HBRef<ZDRImage> createNoise(int64_t width, int64_t height, Fill&& fill)
{
    // The limit on the sides also bounds the byte count computed below.
    int64_t side = HGPixelLayout::kMaximumSide;
    if (width <= 0 || height <= 0 || width > side || height > side)
        return nullptr;
    auto pixels = static_cast<uint8_t*>(std::malloc(size_t(width * height * 4)));
    if (!pixels)
        return nullptr;
    // The fixed seed gives the same pixels at each call with the same size.
    HBRandom random(0);
    for (int64_t i = 0; i < width * height; i++)
        fill(random, pixels + i * 4);
    // The image takes over the buffer and frees it through the callback.
    auto picture = HGImageCreateTakingOver(
        {width, height, width * 4}, pixels, width * height * 4, [pixels] { std::free(pixels); });
    return picture ? ZDRImageCreateWithHGImage(picture) : nullptr;
}

// From 0 to 1.
static double nextFraction(HBRandom& random)
{
    return random.next() / 2147483647.0;
}

HBRef<ZDRImage> ZDRCreateRandomImageWithSize(int64_t width, int64_t height)
{
    return createNoise(width, height, [](HBRandom& random, uint8_t* pixel) {
        for (int i = 0; i < 4; i++) {
            float value = float(nextFraction(random)) * 255;
            pixel[i] = value < 255 ? uint8_t(value) : 127;
        }
    });
}

HBRef<ZDRImage> ZDRCreateRandomRotationImageWithSize(int64_t width, int64_t height)
{
    return createNoise(width, height, [](HBRandom& random, uint8_t* pixel) {
        ZDRVector2 direction;
        direction.x = 2 * nextFraction(random) - 1;
        direction.y = 2 * nextFraction(random) - 1;
        ZDRVector2Normalize(&direction);
        // A byte holds no sign, so the range is first moved to 0 to 1: -1 is stored as 0, 0 as 127
        // and 1 as 255.
        pixel[0] = uint8_t(float(direction.x * 0.5 + 0.5) * 255);
        pixel[1] = uint8_t(float(direction.y * 0.5 + 0.5) * 255);
        pixel[2] = 128;
        pixel[3] = 255;
    });
}

ZDRImage* ZDRLibraryGetImageWithURL(ZDRLibrary* library, const HBURL* url)
{
    auto images = ZDRLibraryCopyEntriesWithKind(library, ZDRTypeRegister(kZDRImageContextClass));
    // Goes backwards so that the last match wins. A null list counts as empty.
    for (int64_t i = images ? images->count() : 0; i-- > 0;) {
        auto image = images->at<ZDRImage>(i);
        if (ZDREqual(ZDRImageGetURL(image), url))
            return image;
    }
    return nullptr;
}

bool ZDRLibraryContainsImageWithURL(ZDRLibrary* library, const HBURL* url)
{
    return ZDRLibraryGetImageWithURL(library, url) != nullptr;
}
