/*
 * Feeds DDS and PVR files made in memory to their readers and compares the byte lengths of the
 * levels that come out. The tables pair a file with its expected lengths, where an empty list
 * stands for a file that is refused with a null info. In makeDDS and makePVR the width and height
 * come first and pairs of header offset and value may come last, which is how the cases bend
 * single header fields. Further tests look at the formats for OpenGL and at palettes, and the last
 * one cuts both kinds of file at every length.
 */
#include "ZandorRuntime/Core/ZDRDDSInfo.h"
#include "ZandorRuntime/Core/ZDRPVRTCInfo.h"

#include "TextureFiles.h"

#include <gtest/gtest.h>

using Lengths = std::vector<int64_t>;

// Reduces the levels to their byte lengths, in order, so that a failed comparison prints plain
// numbers.
static Lengths lengthsOf(const std::vector<HBRef<HBData>>& levels)
{
    Lengths lengths;
    for (const HBData* level : levels)
        lengths.push_back(level->length());
    return lengths;
}

namespace {

struct LevelsCase {
    const char* name;
    std::string file;
    Lengths levels; // none: refused
};

class ZDRDDSLevels : public testing::TestWithParam<LevelsCase> { };

} // namespace

static constexpr uint32_t kRGB = 0x40, kPalette = 0x20;

// Compressed levels are counted in blocks of 4 x 4 pixels, with sides rounded up. For 10 x 10
// pixels that is 3 x 3 blocks of 8 bytes, 72, then 2 x 2 blocks, 32, then 8 and 8, together 120.
// With 119 bytes the last level is dropped, and with 71 not even the first fits, so the file is
// refused. A chain ends at 1 x 1 whatever the header claims. The huge sides must not wrap round to
// a small size: in 32 bits, 0xFFFFFFFF + 3 is 2.
INSTANTIATE_TEST_SUITE_P(, ZDRDDSLevels,
    testing::Values(LevelsCase{"DXT1", makeDDS(512, 256, 10, 87408),
                        {65536, 16384, 4096, 1024, 256, 64, 16, 8, 8, 8}},
        LevelsCase{"SidesThatAreNoMultipleOfBlocks", makeDDS(10, 10, 4, 120), {72, 32, 8, 8}},
        LevelsCase{"MoreLevelsThanPossible", makeDDS(2, 1, 99, 5000), {8, 8}},
        LevelsCase{"LevelCountThatDoesNotCount", makeDDS(8, 8, 4, 48, {{8, 0x1007}}), {32}},
        LevelsCase{"LastLevelCut", makeDDS(10, 10, 4, 119), {72, 32, 8}},
        LevelsCase{"FirstLevelCut", makeDDS(10, 10, 4, 71), {}},
        LevelsCase{"DXT5", makeDDS(8, 8, 1, 64, {{84, 0x35545844}}), {64}},
        LevelsCase{"BGR",
            makeDDS(3, 3, 2, 30,
                {{80, kRGB}, {84, 0}, {88, 24}, {92, 0xFF0000}, {96, 0xFF00}, {100, 0xFF}}),
            {27, 3}},
        LevelsCase{"UnknownMasks", makeDDS(3, 3, 1, 30, {{80, kRGB}, {84, 0}, {88, 24}}), {}},
        LevelsCase{"Luminance", makeDDS(5, 3, 1, 15, {{80, 0}, {84, 0}, {88, 8}}), {15}},
        LevelsCase{"HeaderCut", makeDDS(4, 4, 1, 8).substr(0, 127), {}},
        LevelsCase{"OtherHeaderSize", makeDDS(4, 4, 1, 8, {{4, 128}}), {}},
        LevelsCase{"NoHeight", makeDDS(4, 0, 1, 8), {}},
        LevelsCase{"HugeSides", makeDDS(0xFFFFFFFF, 0xFFFFFFFF, 1, 8), {}}),
    [](const auto& info) { return info.param.name; });

TEST_P(ZDRDDSLevels, AreThoseThatTheFileHolds)
{
    // A null info turns into an empty list, the form in which the cases write a refusal.
    auto info = ZDRDDSInfoCreateWithData(dataWith(GetParam().file).get());
    EXPECT_EQ(info ? lengthsOf(info->levels) : Lengths{}, GetParam().levels);
}

TEST(ZDRDDSInfo, TellsOpenGLWhatTheLevelsAre)
{
    auto compressed = ZDRDDSInfoCreateWithData(dataWith(makeDDS(4, 4, 1, 8)).get());
    EXPECT_TRUE(compressed->isCompressed);
    EXPECT_EQ(compressed->internalFormat, 0x83F1u);
    // Compressed data has no separate pixel format, so this stays 0.
    EXPECT_EQ(compressed->externalFormat, 0u);
    EXPECT_FALSE(compressed->hasAlpha);

    // 16 bits with alpha, little-endian as on this machine.
    auto file = makeDDS(4, 4, 1, 32,
        {{80, 0x41}, {84, 0}, {88, 16}, {92, 0x7C00}, {96, 0x3E0}, {100, 0x1F}, {104, 0x8000}});
    auto shorts = ZDRDDSInfoCreateWithData(dataWith(file).get());
    EXPECT_FALSE(shorts->isCompressed);
    EXPECT_FALSE(shorts->swapsBytes);
    EXPECT_EQ(shorts->internalFormat, 0x8057u);
    EXPECT_EQ(shorts->externalFormat, 0x80E1u);
    EXPECT_EQ(shorts->type, 0x8366u);
    EXPECT_TRUE(shorts->hasAlpha);
}

// A palette in which colour i is (i, 0, 0, 0), 2 x 2 pixels with rows of 3 bytes, then one pixel.
TEST(ZDRDDSInfo, PutsColorsInPlaceOfIndices)
{
    // With a pitch of 3, each row of two indices is followed by a byte of padding. With 0, the
    // header names no pitch and the rows lie close together.
    for (uint32_t pitch : {3u, 0u}) {
        std::string file = makeDDS(2, 2, 2, 1024, {{80, kPalette}, {84, 0}, {88, 8}, {20, pitch}});
        // The palette follows the 128 bytes of the header and takes 256 x 4 = 1024 bytes. Only the
        // first byte of each colour is set, to its own index.
        for (int i = 0; i < 256; i++)
            file[128 + 4 * i] = char(i);
        // The padding is 0x99, so taking it for an index would show up as a wrong colour. The
        // level of one pixel is a single byte without padding.
        file += pitch ? "\1\2\x99\3\4\x99\5" : "\1\2\3\4\5";
        auto info = ZDRDDSInfoCreateWithData(dataWith(file).get());
        ASSERT_NE(info, nullptr);
        // The lengths are those of colours, not of indices: 2 x 2 pixels of 4 bytes make 16, and
        // one pixel makes 4.
        ASSERT_EQ(lengthsOf(info->levels), (Lengths{16, 4}));
        for (int i = 0; i < 4; i++)
            EXPECT_EQ(info->levels[0]->bytes()[4 * i], i + 1);
        EXPECT_EQ(info->levels[1]->bytes()[0], 5);
        EXPECT_TRUE(info->hadPalette);
    }
}

namespace {

class ZDRPVRTCLevels : public testing::TestWithParam<LevelsCase> { };

} // namespace

// Four bits for each pixel make 256 x 256 / 2 = 32768 bytes, and two bits make 32 x 32 / 4 = 256.
// No level is shorter than 32 bytes, so the small ones at the end of a chain all have that length.
// With a length of 33 in the header, the second level begins at 32 and counts, while a third would
// begin at 64 and does not, although the file has bytes for it.
INSTANTIATE_TEST_SUITE_P(, ZDRPVRTCLevels,
    testing::Values(LevelsCase{"FourBits", makePVR(256, 256, 43776),
                        {32768, 8192, 2048, 512, 128, 32, 32, 32, 32}},
        LevelsCase{"TwoBits", makePVR(32, 32, 320, {{16, 24}}), {256, 64}},
        LevelsCase{"LongerThanAllLevels", makePVR(2, 1, 500), {32, 32}},
        LevelsCase{"SecondLevelCut", makePVR(8, 8, 63), {32}},
        // None begins behind the length, but the last one may end there.
        LevelsCase{"LengthInsideTheSecondLevel", makePVR(8, 8, 96, {{20, 33}}), {32, 32}},
        LevelsCase{"LengthBehindTheEnd", makePVR(8, 8, 64, {{20, 0xFFFFFFFF}}), {32, 32}},
        LevelsCase{"FirstLevelCut", makePVR(8, 8, 31), {}},
        LevelsCase{"OtherPixelFormat", makePVR(8, 8, 64, {{16, 26}}), {}},
        LevelsCase{"OtherTag", makePVR(8, 8, 64, {{44, 0x20525650}}), {}},
        LevelsCase{"HugeSides", makePVR(0xFFFFFFFF, 0xFFFFFFFF, 64), {}}),
    [](const auto& info) { return info.param.name; });

TEST_P(ZDRPVRTCLevels, AreThoseThatTheFileHolds)
{
    auto info = ZDRPVRTCInfoCreateWithData(dataWith(GetParam().file).get());
    EXPECT_EQ(info ? lengthsOf(info->levels) : Lengths{}, GetParam().levels);
}

// Whatever is missing, the rest ends in fewer levels or in a refusal.
TEST(ZDRTextureFiles, MayEndAnywhere)
{
    for (auto [bytes, allLevels] :
        {std::pair(makeDDS(512, 256, 10, 87408), 10u), {makePVR(256, 256, 43776), 9u}}) {
        auto file = dataWith(bytes);
        size_t levelCount = 0;
        // The full length is included, so the last round sees the whole file.
        for (int64_t length = 0; length <= file->length(); length++) {
            auto data = HBDataCreateSlice(file, 0, length);
            auto dds = ZDRDDSInfoCreateWithData(data);
            auto pvr = ZDRPVRTCInfoCreateWithData(data);
            // The DDS reader is asked first and the PVR reader only counts if that one refuses. If
            // both do, the count is 0.
            size_t count = dds ? dds->levels.size() : pvr ? pvr->levels.size() : 0;
            // One more byte may complete one level at most, and it must not cost a level that was
            // there before.
            EXPECT_GE(count, levelCount);
            EXPECT_LE(count, levelCount + 1);
            levelCount = count;
        }
        EXPECT_EQ(levelCount, allLevels);
    }
}
