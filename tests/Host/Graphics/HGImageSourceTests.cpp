/*
 * Feeds picture files to image sources and checks what is read from the header and what the pixels
 * become. The files are put together in memory, either by an encoder or by hand from PNG chunks
 * and TIFF entries, and then cut or altered where a test needs damage. A source has its properties
 * as soon as it is created, even if the pixels are missing or refused. Decoding is a second step
 * through HGImageSourceCreateImage or HGImageSourceCreateBitmap, which answer null when they fail.
 */
#include "Host/Graphics/HGImageSource.h"

#include "Host/Graphics/HGImageWriter.h"

#include "LogLines.h"
#include "PictureFiles.h"
#include "TemporaryFolder.h"

#include <algorithm>
#include <random>

// Gives null for data that is no picture. That may be passed on to HGImageSourceCreateImage, but a
// test that reads the properties needs a source.
static HBRef<HGImageSource> open(const std::string& file)
{
    return HGImageSourceCreateWithData(dataWith(file).get());
}

// Takes whole rows with any padding, so comparing with a plain list of pixels also shows that the
// rows are packed.
static std::vector<int> bytesOf(const HGImage* image)
{
    const HGPixelLayout& layout = image->layout;
    return std::vector<int>(image->bytes(), image->bytes() + layout.bytesPerRow * layout.height);
}

// PNG stores its numbers with the highest byte first: 30 becomes 0, 0, 0, 30.
static std::string inBigEndian(uint32_t value)
{
    std::string bytes = littleEndian(value, 4);
    return std::string(bytes.rbegin(), bytes.rend());
}

// A PNG file that ends before its pixels; the checksums are left out.
static std::string makePNGHeader(uint32_t width, uint32_t height, int colorType)
{
    // The 13 bytes of the chunk are width, height, a depth of 8, the colour type and three zeros.
    // Four more zeros take the place of the checksum. Callers can append further chunks directly,
    // each again with four bytes for its checksum.
    return "\x89PNG\r\n\x1A\n" + inBigEndian(13) + "IHDR" + inBigEndian(width) + inBigEndian(height)
        + char(8) + char(colorType) + std::string(3 + 4, '\0');
}

namespace {

// An empty optional means that the file does not tell, which differs from a value such as false or
// 0.
struct PropertiesCase {
    const char* name;
    std::string file;
    std::optional<int64_t> width, height;
    std::optional<bool> hasAlphaChannel;
    std::optional<int32_t> orientation, horizontalDPI, verticalDPI;
};

class HGImageSourceProperties : public testing::TestWithParam<PropertiesCase> { };

} // namespace

static constexpr auto kAbsent = std::nullopt;

static std::vector<PropertiesCase> propertiesCases()
{
    std::string jpeg = encodeBlackPicture("jpeg", 30, 20, {{"x-dpi", "144"}, {"y-dpi", "72"}});
    // The segment ends before the orientation, which is left between it and the next.
    std::string strayBytes = withOrientation(jpeg, 6);
    // Byte 5 is the low byte of the segment's length: 2 for the length itself, 6 for the Exif
    // mark, 8 for the TIFF header and 2 for the number of entries. These 18 bytes end right before
    // the first entry.
    strayBytes[5] = 2 + 6 + 8 + 2;
    // Tag 274 is the orientation. The same small TIFF structure serves as the content of the PNG
    // chunk below.
    std::string exif = makeTIFF({{274, 6}});
    // A metre is 39.37 inches, so 5669 pixels per metre are 143.99 per inch and 2835 are 72.01,
    // rounded to 144 and 72. The damaged header stops after 12 bytes, which is enough to know a
    // PNG and gives a source without properties. An orientation of 9 lies outside 1 to 8 and
    // counts as absent.
    return {
        // 5669 pixels per metre
        {"PNG",
            makePNGHeader(30, 20, 2) + inBigEndian(9) + "pHYs" + inBigEndian(5669)
                + inBigEndian(2835) + "\1" + inBigEndian(0),
            30, 20, false, kAbsent, 144, 72},
        {"PNGOfATurnedCamera",
            makePNGHeader(30, 20, 2) + inBigEndian(uint32_t(exif.size())) + "eXIf" + exif
                + inBigEndian(0),
            30, 20, false, 6, kAbsent, kAbsent},
        {"PNGWithAlpha", makePNGHeader(30, 20, 6), 30, 20, true, kAbsent, kAbsent, kAbsent},
        {"PNGWithTransparentColor",
            makePNGHeader(30, 20, 3) + inBigEndian(1) + "tRNS" + std::string(5, '\0'), 30, 20, true,
            kAbsent, kAbsent, kAbsent},
        {"PNGWithDamagedHeader", makePNGHeader(30, 20, 2).substr(0, 12), kAbsent, kAbsent, kAbsent,
            kAbsent, kAbsent, kAbsent},
        {"JPEG", jpeg, 30, 20, false, kAbsent, 144, 72},
        {"JPEGOfATurnedCamera", withOrientation(jpeg, 6), 30, 20, false, 6, 144, 72},
        {"JPEGWithStrayBytes", strayBytes, 30, 20, false, kAbsent, 144, 72},
        {"TIFF", makeTIFF({{256, 30}, {257, 20}, {262, 2}, {277, 3}, {274, 8}}), 30, 20, false, 8,
            kAbsent, kAbsent},
        {"TIFFWithAlpha", makeTIFF({{256, 30}, {257, 20}, {262, 2}, {277, 4}, {274, 9}}), 30, 20,
            true, kAbsent, kAbsent, kAbsent},
        {"BMP", encodeBlackPicture("bmp", 30, 20), 30, 20, kAbsent, kAbsent, kAbsent, kAbsent},
    };
}

INSTANTIATE_TEST_SUITE_P(, HGImageSourceProperties, testing::ValuesIn(propertiesCases()),
    [](const auto& info) { return info.param.name; });

TEST_P(HGImageSourceProperties, ComeFromTheHeader)
{
    const PropertiesCase& expected = GetParam();
    auto source = open(expected.file);
    ASSERT_NE(source, nullptr);
    const HGImageProperties& read = source->properties;
    // These compare optionals, so a value that was made up for something the file lacks fails as
    // well as a wrong one.
    EXPECT_EQ(read.width, expected.width);
    EXPECT_EQ(read.height, expected.height);
    EXPECT_EQ(read.hasAlphaChannel, expected.hasAlphaChannel);
    EXPECT_EQ(read.orientation, expected.orientation);
    EXPECT_EQ(read.horizontalDPI, expected.horizontalDPI);
    EXPECT_EQ(read.verticalDPI, expected.verticalDPI);
}

TEST(HGImageSource, NeedsAPicture)
{
    EXPECT_EQ(open(""), nullptr);
    EXPECT_EQ(open("This is no picture."), nullptr);
    TemporaryFolder folder;
    std::string path = folder.write("a.bmp", encodeBlackPicture("bmp", 3, 2));
    auto source = HGImageSourceCreateWithURL(HBURLCreateWithFileSystemPath(path, false).get());
    ASSERT_NE(source, nullptr);
    EXPECT_EQ(source->properties.width, 3);
    auto missing = HBURLCreateWithFileSystemPath(folder / "b.bmp", false);
    auto none = HGImageSourceCreateWithURL(missing);
    EXPECT_EQ(none, nullptr);
    // A null source gives a null picture, so the result of a failed opening can be handed on
    // without a check in between.
    EXPECT_EQ(HGImageSourceCreateImage(none), nullptr);
    EXPECT_EQ(HGImageSourceCreateBitmap(none), nullptr);
}

TEST(HGImageSource, MultipliesColorsByAlpha)
{
    for (auto format : {"png", "tiff"}) {
        // Both formats keep straight colours here, and decoding multiplies them: 200 * 128 / 255
        // is 100.4, which becomes 100, and likewise 100 becomes 50 and 50 becomes 25.
        auto source = open(encodePicture(format, 1, 1, 4, {200, 100, 50, 128}));
        auto image = HGImageSourceCreateImage(source);
        ASSERT_NE(image, nullptr) << format;
        EXPECT_EQ(image->layout.alphaKind, HGAlphaKind::PremultipliedLast);
        EXPECT_EQ(bytesOf(image), (std::vector{100, 50, 25, 128})) << format;
        // The file has one picture, with index 0, so index 1 is out of range and gives null.
        EXPECT_EQ(HGImageSourceCreateImage(source, 1), nullptr);

        // Starts at a value other than the expected one, so the call must have written it.
        uint8_t lowestAlpha = 0;
        auto bitmap = HGImageSourceCreateBitmap(source, 0, &lowestAlpha);
        EXPECT_EQ(lowestAlpha, 128);
        EXPECT_EQ(bitmap->bytes()[0], 100);
    }
}

// The codec leaves the one kind as it is, and there is nothing to do for the other.
TEST(HGImageSource, MultipliesGreysByAlpha)
{
    // In tag 338 a 2 means straight alpha and a 1 means colours already multiplied. The stored
    // grey of 200 has to be multiplied by 128 / 255 and the 100 has to be kept, so both files end
    // at 100. Multiplying the second as well would give 50.
    for (auto [extraSample, grey] : {std::pair(2, 200), std::pair(1, 100)}) {
        auto file = makeTIFF({{256, 1}, {257, 1}, {258, 8}, {259, 1}, {262, 1}, {277, 2}, {278, 1},
                                 {338, uint32_t(extraSample)}},
            {char(grey), char(128)});
        auto image = HGImageSourceCreateImage(open(file).get());
        ASSERT_NE(image, nullptr);
        EXPECT_EQ(bytesOf(image), (std::vector{100, 100, 100, 128})) << extraSample;
    }
}

TEST(HGImageSource, SkipsTheAlphaThatAFileLacks)
{
    for (auto format : {"png", "tiff", "bmp"}) {
        // Three bytes per pixel go in and four come out. The fourth is filled with 255, and the
        // layout marks it as skipped so that it is not taken for alpha from the file.
        auto source = open(encodePicture(format, 3, 1, 3, {1, 2, 3, 4, 5, 6, 7, 8, 9}));
        auto image = HGImageSourceCreateImage(source);
        ASSERT_NE(image, nullptr) << format;
        EXPECT_EQ(bytesOf(image), (std::vector{1, 2, 3, 255, 4, 5, 6, 255, 7, 8, 9, 255}));
        // GdkPixbuf writes TIFF files of three-channel pictures without alpha.
        EXPECT_EQ(image->layout.alphaKind, HGAlphaKind::SkippedLast) << format;
    }
}

TEST(HGImageSource, GivesPicturesAsStored)
{
    // 2 x 2 grey pixels of 16 bits.
    std::string pixels("\0\1\0\2\0\3\0\4", 8);
    // The orientation is left to the caller: with any of the eight values the pixels come in the
    // order of the file. Each sample has its low byte first, so the bytes 0, 1 are 256, and going
    // down to 8 bits keeps the high byte, 1.
    for (uint32_t orientation = 1; orientation <= 8; orientation++) {
        auto source = open(makeTIFF(
            {{256, 2}, {257, 2}, {258, 16}, {262, 1}, {277, 1}, {274, orientation}}, pixels));
        auto image = HGImageSourceCreateImage(source);
        ASSERT_NE(image, nullptr) << orientation;
        EXPECT_EQ(
            bytesOf(image), (std::vector{1, 1, 1, 255, 2, 2, 2, 255, 3, 3, 3, 255, 4, 4, 4, 255}))
            << orientation;
    }
}

TEST(HGImageSource, ReadsBackWhatIsWritten)
{
    // Every colour under every alpha.
    auto bitmap = HGBitmapCreate(256, 256);
    // Each row has one alpha and each column one colour. No colour may exceed its alpha in
    // multiplied form, hence the minimum: alpha 100 gives 30, 70, 0 for column 30 and 100, 0, 0
    // for column 200. Where a file holds straight colours, dividing and multiplying again must
    // round back to the same bytes.
    for (int alpha = 0; alpha < 256; alpha++) {
        for (int color = 0; color < 256; color++) {
            uint8_t value = uint8_t(std::min(color, alpha));
            uint8_t pixel[] = {value, uint8_t(alpha - value), 0, uint8_t(alpha)};
            std::copy_n(pixel, 4, bitmap->bytes() + (alpha * 256 + color) * 4);
        }
    }
    auto image = HGBitmapCopyImage(bitmap);
    for (auto format : {HGFileFormat::PNG, HGFileFormat::TIFF}) {
        auto file = HGBitmapCopyEncoded(bitmap, format);
        auto read = HGImageSourceCreateImage(HGImageSourceCreateWithData(file).get());
        ASSERT_NE(read, nullptr);
        // Compared as one truth value, since a failed EXPECT_EQ would try to print parts of two
        // lists of 262144 numbers.
        EXPECT_TRUE(bytesOf(read) == bytesOf(image)) << int(format);
    }
}

TEST(HGImageSource, RefusesHugePicturesBeforeTakingMemory)
{
    // The first is one pixel too wide although it has few pixels. The second keeps both sides
    // below that limit but would need about 4.3 billion bytes.
    for (auto [width, height] : {std::pair(32768u, 1u), {32767u, 32767u}}) {
        LogLines log;
        auto source = open(makePNGHeader(width, height, 2) + std::string(5000, '\0'));
        // The size is still told, since the refusal comes with the decoding, which also logs one
        // line.
        EXPECT_EQ(source->properties.width, width);
        EXPECT_EQ(HGImageSourceCreateImage(source), nullptr);
        EXPECT_EQ(log.take().size(), 1u);
    }
}

TEST(HGImageSource, ShowsTheRowsOfACutFileAfterAWarning)
{
    // Noise hardly compresses, so the first half of the file holds a good part of the rows. An
    // even picture would shrink to a few bytes, and the cut could fall almost anywhere in it.
    std::vector<uint8_t> noise(64 * 64 * 3);
    std::generate(noise.begin(), noise.end(), std::mt19937(1));
    for (auto format : {"png", "jpeg"}) {
        LogLines log;
        std::string file = encodePicture(format, 64, 64, 3, noise);
        auto whole = HGImageSourceCreateImage(open(file).get());
        EXPECT_TRUE(log.take().empty()) << format;
        auto cut = HGImageSourceCreateImage(open(file.substr(0, file.size() / 2)).get());
        ASSERT_NE(cut, nullptr) << format;
        // Compares the first 8 rows of 64 pixels with those of the whole picture. What the rows
        // after the cut hold is left open.
        EXPECT_TRUE(std::equal(cut->bytes(), cut->bytes() + 64 * 4 * 8, whole->bytes())) << format;
        EXPECT_EQ(log.take().size(), 1u) << format;
    }
}

TEST(HGImageSource, SurvivesFilesThatEndAnywhere)
{
    LogLines log;
    std::vector<uint8_t> pixels(9 * 7 * 4, 77);
    for (auto format : {"png", "jpeg", "tiff", "bmp", "ico"}) {
        std::string file = encodePicture(format, 9, 7, 4, pixels);
        // Tries each length up to 40, where the headers lie, and then takes growing steps, such as
        // 11 bytes at 400. That keeps the number of decodings small for longer files.
        for (size_t length = 0; length < file.size(); length += 1 + length / 40) {
            // A short beginning may not be known as a picture at all. Nothing is compared: the
            // test passes if no file brings the process down.
            if (auto source = open(file.substr(0, length)))
                HGImageSourceCreateImage(source);
        }
    }
}
