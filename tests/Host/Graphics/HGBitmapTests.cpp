/*
 * Draws small images, paths and lines into bitmaps and compares the bytes that come out. Drawing
 * coordinates grow upwards from the lower left, while the memory begins with the top row, so a
 * rectangle at y 0 is looked for in the last row. imageOf makes the sources with packed rows, and
 * pixelAt reads single pixels back. Two parameterised suites run one body over several row layouts
 * and over several kinds of alpha, and the remaining tests build their own bitmaps.
 */
#include "Host/Graphics/HGBitmap.h"

#include "Host/Graphics/HGPath.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <random>
#include <vector>

using Pixel = std::vector<int>;

// Rows count from the top, as they lie in memory, and a row may be longer than its pixels, hence
// the step by bytesPerRow. The position is not checked and must lie in the bitmap. The bytes
// become ints so that a failure prints numbers.
static Pixel pixelAt(const HGBitmap* bitmap, int64_t x, int64_t yFromTop)
{
    const uint8_t* pixel = bitmap->bytes() + yFromTop * bitmap->layout.bytesPerRow + 4 * x;
    return Pixel(pixel, pixel + 4);
}

// The bytes must hold 4 * width * height values, as the rows have no padding.
static HBRef<HGImage> imageOf(int64_t width, int64_t height, const std::vector<uint8_t>& bytes,
    HGAlphaKind alphaKind = HGAlphaKind::PremultipliedLast,
    HGByteOrder byteOrder = HGByteOrder::RGBA)
{
    return HGImageCreate(
        {width, height, 4 * width, byteOrder, alphaKind}, bytes.data(), int64_t(bytes.size()));
}

TEST(HGBitmap, IsEmptyAndLaidOutForTextures)
{
    // Larger than what the system keeps in small pages.
    auto bitmap = HGBitmapCreate(1500, 1000);
    // 1500 pixels of 4 bytes give 6000, so no padding is expected here. That makes 6000000 bytes
    // for 1000 rows, and the count finds them zero without gaps to skip.
    EXPECT_EQ(bitmap->layout.bytesPerRow, 6000);
    EXPECT_EQ(std::count(bitmap->bytes(), bitmap->bytes() + 6000000, 0), 6000000);
    EXPECT_EQ(HGBitmapCreate(0, 10), nullptr);
    EXPECT_EQ(HGBitmapCreate(10, -1), nullptr);
}

namespace {

// A row of 7 pixels takes 28 bytes. Greater values of bytesPerRow leave a gap, such as 36 bytes
// for 64, and 31 makes rows begin at addresses that are no multiple of 4.
struct RowCase {
    const char* name;
    HGByteOrder byteOrder;
    int64_t bytesPerRow;
    HGInterpolation interpolation = HGInterpolation::Default;
};

class HGBitmapRows : public testing::TestWithParam<RowCase> { };

} // namespace

INSTANTIATE_TEST_SUITE_P(, HGBitmapRows,
    testing::Values(RowCase{"Packed", HGByteOrder::RGBA, 28},
        RowCase{"PackedMovieFrame", HGByteOrder::BGRA, 28},
        RowCase{"PaddedMovieFrame", HGByteOrder::BGRA, 64},
        RowCase{"OddLength", HGByteOrder::RGBA, 31},
        RowCase{"HighQuality", HGByteOrder::RGBA, 28, HGInterpolation::High}),
    [](const auto& info) { return info.param.name; });

// Also what no composition would give: colours brighter than their alpha.
TEST_P(HGBitmapRows, TakePicturesByteForByte)
{
    auto [name, byteOrder, bytesPerRow, interpolation] = GetParam();
    // The fixed seed gives the same noise in each run, so a failure can be repeated.
    std::mt19937 random(1);
    std::vector<uint8_t> noise(7 * 5 * 4);
    std::generate(noise.begin(), noise.end(), [&] { return uint8_t(random()); });
    // Image and bitmap share their byte order, so nothing has to be swapped and the bytes can be
    // compared as they are.
    auto image = imageOf(7, 5, noise, HGAlphaKind::PremultipliedLast, byteOrder);

    std::vector<uint8_t> memory(size_t(bytesPerRow * 5), 0);
    auto bitmap = HGBitmapCreateWithMemory(
        7, 5, bytesPerRow, byteOrder, memory.data(), int64_t(memory.size()));
    // The rectangle has the size of the picture. Even high interpolation must then copy and not
    // resample, or neighbouring noise would mix.
    bitmap->drawImage(image, {0, 0, 7, 5}, interpolation);
    // The source steps by 28 bytes and the target by bytesPerRow, so the padding is left out of
    // the comparison.
    for (int y = 0; y < 5; y++)
        EXPECT_TRUE(std::equal(&noise[y * 28], &noise[y * 28] + 28, &memory[y * bytesPerRow]));
    // Looks at the gap after the first row, which was zero before drawing. With packed rows the
    // loop has nothing to do.
    for (int64_t at = 28; at < bytesPerRow; at++)
        EXPECT_EQ(memory[at], 0) << "behind the row";
}

namespace {

// The expected pixel is in RGBA order whatever the source has. Straight colours are multiplied:
// 100 * 128 / 255 is about 50. Skipped alpha counts as 255, and a source of alpha alone leaves the
// colours at 0.
struct KindCase {
    const char* name;
    HGAlphaKind alphaKind;
    HGByteOrder byteOrder;
    Pixel expected;
};

class HGBitmapSource : public testing::TestWithParam<KindCase> { };

} // namespace

INSTANTIATE_TEST_SUITE_P(, HGBitmapSource,
    testing::Values(KindCase{"Premultiplied", HGAlphaKind::PremultipliedLast, HGByteOrder::RGBA,
                        {100, 60, 20, 128}},
        KindCase{
            "OtherOrder", HGAlphaKind::PremultipliedFirst, HGByteOrder::BGRA, {20, 60, 100, 128}},
        KindCase{"Straight", HGAlphaKind::StraightLast, HGByteOrder::RGBA, {50, 30, 10, 128}},
        KindCase{"Skipped", HGAlphaKind::SkippedLast, HGByteOrder::RGBA, {100, 60, 20, 255}},
        KindCase{
            "SkippedOtherOrder", HGAlphaKind::SkippedFirst, HGByteOrder::BGRA, {20, 60, 100, 255}},
        KindCase{"AlphaOnly", HGAlphaKind::AlphaOnly, HGByteOrder::RGBA, {0, 0, 0, 128}}),
    [](const auto& info) { return info.param.name; });

TEST_P(HGBitmapSource, ComesAsPremultipliedRGBA)
{
    // The four bytes are the same for each case, so a difference in the result comes from the kind
    // and order alone.
    auto image = imageOf(1, 1, {100, 60, 20, 128}, GetParam().alphaKind, GetParam().byteOrder);
    auto bitmap = HGBitmapCreate(1, 1);
    bitmap->drawImage(image, {0, 0, 1, 1});
    EXPECT_EQ(pixelAt(bitmap, 0, 0), GetParam().expected);
}

// White must stay 255 in colours and alpha, right up to the border. Filter weights that add up to
// less than one, or a filter that mixes in the emptiness outside the picture, would give lower
// values. The sizes shrink both sides, stretch one while squeezing the other, and change one side
// by a single pixel.
TEST(HGBitmap, KeepsScaledOpaquePicturesOpaque)
{
    std::vector<uint8_t> white(64 * 64 * 4, 255);
    auto image = imageOf(64, 64, white);
    for (auto interpolation : {HGInterpolation::Default, HGInterpolation::High}) {
        for (auto [width, height] : {std::pair(24, 40), {100, 7}, {64, 65}}) {
            auto bitmap = HGBitmapCreate(width, height);
            bitmap->drawImage(image, {0, 0, double(width), double(height)}, interpolation);
            const uint8_t* bytes = bitmap->bytes();
            EXPECT_EQ(std::count(bytes, bytes + 4 * width * height, 255), 4 * width * height);
        }
    }
}

static const Pixel kRed{255, 0, 0, 255}, kBlue{0, 0, 255, 255}, kEmpty{0, 0, 0, 0};

// Red above blue.
static HBRef<HGImage> redAboveBlue()
{
    return imageOf(1, 2, {255, 0, 0, 255, 0, 0, 255, 255});
}

TEST(HGBitmap, HasItsOriginAtTheLowerLeft)
{
    auto bitmap = HGBitmapCreate(3, 4);
    // The rectangle covers y 0 to 2, which are rows 2 and 3 from the top in a bitmap 4 high. The
    // picture's first row is its upper one, so red lands in row 2.
    bitmap->drawImage(redAboveBlue().get(), {1, 0, 1, 2});
    EXPECT_EQ(pixelAt(bitmap, 1, 2), kRed);
    EXPECT_EQ(pixelAt(bitmap, 1, 3), kBlue);
    EXPECT_EQ(pixelAt(bitmap, 0, 3), kEmpty);

    // Taken before the clearing, to show that the image does not follow later changes to the
    // bitmap.
    auto before = HGBitmapCopyImage(bitmap);
    bitmap->clearRect({0, 0, 3, 1});
    EXPECT_EQ(pixelAt(bitmap, 1, 2), kRed);
    EXPECT_EQ(pixelAt(bitmap, 1, 3), kEmpty);
    // Row 3 of 12 bytes, then pixel 1, then its blue byte: 36 + 4 + 2 = 42.
    EXPECT_EQ(before->bytes()[3 * 12 + 4 + 2], 255) << "drawing has changed a snapshot";
}

TEST(HGBitmap, DrawsInTheColoursThatAreSet)
{
    // The colour is given as red, green and blue whatever the memory holds, so in BGRA the first
    // and third bytes change places. The path covers the whole pixel, which leaves no soft edge,
    // and 0.4 * 255 gives 102.
    for (auto order : {HGByteOrder::RGBA, HGByteOrder::BGRA}) {
        uint8_t memory[4] = {};
        auto bitmap = HGBitmapCreateWithMemory(1, 1, 4, order, memory, 4);
        auto all = HGPathCreate();
        all->addRect({0, 0, 1, 1});
        bitmap->setColor(1, 0.4, 0, 1);
        bitmap->addPath(all);
        bitmap->fillPath();
        bool isRedFirst = order == HGByteOrder::RGBA;
        EXPECT_EQ(pixelAt(bitmap, 0, 0),
            isRedFirst ? Pixel({255, 102, 0, 255}) : Pixel({0, 102, 255, 255}));
    }
}

TEST(HGBitmap, AppliesTheLastTransformFirst)
{
    auto bitmap = HGBitmapCreate(6, 6);
    bitmap->save();
    bitmap->concatenate({.tx = 2, .ty = 1});
    bitmap->concatenate({.a = 0, .b = -1, .c = 1, .d = 0}); // a quarter turn clockwise
    // A point (x, y) is turned to (y, -x) and then moved to (y + 2, 1 - x). For that to lie within
    // 0 to 6 on both axes, x runs from -5 to 1 and y from -2 to 4.
    EXPECT_EQ(bitmap->clipBoundingBox(), (HGRect{-5, -2, 6, 6}));
    bitmap->drawImage(
        redAboveBlue().get(), {-1, 0, 1, 2}); // now lies in (2, 1) to (4, 2), red right
    // The strip from y 1 to 2 is row 4 from the top of 6. The picture's upper half, y 1 to 2
    // before the turn, comes to x 3 to 4.
    EXPECT_EQ(pixelAt(bitmap, 2, 4), kBlue);
    EXPECT_EQ(pixelAt(bitmap, 3, 4), kRed);
    bitmap->restore();
    EXPECT_EQ(bitmap->clipBoundingBox(), (HGRect{0, 0, 6, 6}));
}

TEST(HGBitmap, SurvivesWhatCannotBeDrawn)
{
    auto bitmap = HGBitmapCreate(1, 2);
    // There is no saved state yet, and a restore too many must do no harm.
    bitmap->restore();
    bitmap->save();
    // With a at 0 the x axis collapses, so the matrix has no inverse and the picture no area.
    bitmap->concatenate({.a = 0});
    bitmap->drawImage(redAboveBlue().get(), {0, 0, 1, 2});
    EXPECT_EQ(pixelAt(bitmap, 0, 0), kEmpty);
    bitmap->restore();
    double infinity = std::numeric_limits<double>::infinity();
    // The sides of 1e-200 are not zero, but their product of 1e-400 is too small for a double and
    // becomes zero. A check of the sides alone would let this rectangle through.
    for (HGRect rect : {HGRect{0, 0, 0, 2}, HGRect{0, 0, 1e-200, 1e-200}, HGRect{infinity, 0, 1, 2},
             HGRect{0, 0, infinity, 2}}) {
        bitmap->drawImage(redAboveBlue().get(), rect);
        EXPECT_EQ(pixelAt(bitmap, 0, 0), kEmpty);
    }
    // An ordinary drawing at the end shows that none of the refused ones has left the bitmap
    // unable to draw.
    bitmap->drawImage(redAboveBlue().get(), {0, 0, 1, 2});
    EXPECT_EQ(pixelAt(bitmap, 0, 0), kRed);
}

TEST(HGBitmap, StrokesLinesOfOneUnit)
{
    auto bitmap = HGBitmapCreate(5, 5);
    // A line one unit wide around y 0.5 covers y 0 to 1, exactly the lowest row. On y 0 it would
    // cover half a row and come out as a grey.
    bitmap->moveTo(0, 0.5);
    bitmap->lineTo(5, 0.5);
    bitmap->strokePath();
    EXPECT_EQ(pixelAt(bitmap, 4, 4), (Pixel{0, 0, 0, 255}));
    EXPECT_EQ(pixelAt(bitmap, 4, 3), kEmpty);
    bitmap->setStrokeGray(1, 1);
    // The strokes lie around 1.5 and 3.5 and fill the pixels 1 and 3 on both axes, which leaves
    // pixel 2 in the middle empty.
    bitmap->strokeRect({1.5, 1.5, 2, 2});
    EXPECT_EQ(pixelAt(bitmap, 1, 1), (Pixel{255, 255, 255, 255}));
    EXPECT_EQ(pixelAt(bitmap, 2, 2), kEmpty);
}
