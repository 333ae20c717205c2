/*
 * Checks that pictures are turned, mirrored and stretched according to their orientation and
 * resolution, and that unusable input gives null. makePicture() encodes four coloured quarters as
 * a PNG, and look() sums up a converted image as its size and the colours of its corners, so that
 * each case compares as a short string.
 */
#include "ZandorKit/utils/VORImageConversions.h"

#include "Host/Base/HBData.h"
#include "PictureFiles.h"

#include <gtest/gtest.h>

// 300 × 200, with a colour in each quarter.
static HBRef<HGImageSource> makePicture(int orientation, int horizontalDPI, int verticalDPI)
{
    std::vector<uint8_t> pixels;
    for (int y = 0; y < 200; y++) {
        for (int x = 0; x < 300; x++) {
            // Red is set where both flags agree, which makes the upper left red and the lower
            // right, with all three channels, white. The upper right is green and the lower left
            // blue.
            bool right = x >= 150, low = y >= 100;
            pixels.insert(pixels.end(),
                {uint8_t(right == low ? 255 : 0), uint8_t(right ? 255 : 0),
                    uint8_t(low ? 255 : 0)});
        }
    }
    std::string file = encodePicture("png", 300, 200, 3, pixels);
    // Orientation and resolution are handed over as properties beside the encoded data, so one set
    // of pixels serves all the cases.
    return HBCreate<HGImageSource>(HBDataCreate(file.data(), int64_t(file.size())).get(),
        HGImageProperties{300, 200, false, orientation, horizontalDPI, verticalDPI});
}

// Its size, and the colours of its corners from the upper left on: red, green, blue, white.
static std::string look(const HBRef<HGImage>& image)
{
    if (!image)
        return "nothing";
    auto& layout = image->layout;
    std::string seen = std::to_string(layout.width) + "x" + std::to_string(layout.height) + " ";
    for (int64_t y : {int64_t(10), layout.height - 10}) {
        for (int64_t x : {int64_t(10), layout.width - 10}) {
            const uint8_t* pixel = image->bytes() + y * layout.bytesPerRow + x * 4;
            // White has to be tested first, as its red channel would otherwise make it an R.
            seen += pixel[0] && pixel[1] ? 'W' : pixel[0] ? 'R' : pixel[1] ? 'G' : 'B';
        }
    }
    return seen;
}

TEST(VORImageConversions, TurnPicturesAsTheCameraWasHeld)
{
    // Entry i - 1 belongs to orientation i. The last four swap width and height; the second
    // mirrors left and right, so RGBW becomes GRWB.
    const char* expected[] = {"300x200 RGBW", "300x200 GRWB", "300x200 WBGR", "300x200 BWRG",
        "200x300 RBGW", "200x300 BRWG", "200x300 WGBR", "200x300 GWRB"};
    for (int i = 1; i <= 8; i++)
        EXPECT_EQ(look(VORHGImageFromHGImageSourceRef(makePicture(i, 72, 72))), expected[i - 1])
            << i;
    // At 144 by 72 dots per inch a pixel is half as wide as it is high, so the height is doubled
    // to 400. The extreme ratio of 1 to 32767 must give no image.
    EXPECT_EQ(look(VORHGImageFromHGImageSourceRef(makePicture(2, 144, 72))), "300x400 GRWB");
    EXPECT_FALSE(VORHGImageFromHGImageSourceRef(makePicture(2, 1, 32767)));
}

TEST(VORImageConversions, GiveNothingForWhatIsNoPicture)
{
    EXPECT_FALSE(VORHGImageFromData(nullptr));
    EXPECT_FALSE(VORHGBitmapContextRefFromData(HBDataCreate("text", 4)));
    EXPECT_FALSE(VORCreateHGBitmapContextWithSize(0, 10));
}
