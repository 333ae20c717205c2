/*
 * Makes noise images and looks up library images by URL, checking exact pixels, refused sizes and
 * which of several matches is returned.
 */
#include "ZandorRuntime/Utils/ZDRImageUtils.h"

#include "Host/Base/HBURL.h"
#include "Host/Graphics/HGImage.h"
#include "ZandorIO/ZDRLibrary.h"

#include <gtest/gtest.h>

#include <cstdlib>

static std::vector<int> firstPixel(const HBRef<ZDRImage>& image)
{
    auto picture = ZDRImageCopyHGImage(image);
    return std::vector<int>(picture->bytes(), picture->bytes() + 4);
}

TEST(ZDRImageUtils, MakeTheSameNoiseWithoutDisturbingTheApplication)
{
    // The same seed is set twice, first to learn two numbers and then to draw them again around
    // the making of the images. If that drew from or reseeded the shared generator, the last draw
    // would not equal the second number.
    srandom(7);
    long first = random(), second = random();
    srandom(7);
    EXPECT_EQ(random(), first);
    EXPECT_EQ(firstPixel(ZDRCreateRandomImageWithSize(4, 2)), (std::vector{214, 100, 199, 203}));
    EXPECT_EQ(
        firstPixel(ZDRCreateRandomRotationImageWithSize(3, 3)), (std::vector{249, 89, 128, 255}));
    EXPECT_EQ(random(), second);

    ZDRVector2 size = ZDRImageGetSize(ZDRCreateRandomImageWithSize(4, 2).get());
    EXPECT_EQ(size, (ZDRVector2{4, 2}));
    EXPECT_FALSE(ZDRCreateRandomImageWithSize(0, 2));
    // The area would be 2 to the power of 80, far past 64 bits, so the size must be refused before
    // it wraps around.
    EXPECT_FALSE(ZDRCreateRandomImageWithSize(int64_t(1) << 40, int64_t(1) << 40));
}

TEST(ZDRImageUtils, FindTheLastImageWithAURL)
{
    auto library = ZDRLibraryCreate();
    auto url = [](const char* path) { return HBURLCreateWithFileSystemPath(path, false); };
    EXPECT_FALSE(ZDRLibraryContainsImageWithURL(library, url("/a.png").get()));
    auto first = ZDRImageCreateWithURL(url("/a.png").get());
    auto last = ZDRImageCreateWithURL(url("/a.png").get());
    ZDRLibraryAddEntry(library, first);
    ZDRLibraryAddEntry(library, last);
    ZDRLibraryAddEntry(library, ZDRImageCreateWithURL(url("/b.png").get()).get());
    EXPECT_EQ(ZDRLibraryGetImageWithURL(library, url("/a.png").get()), last.get());
}
