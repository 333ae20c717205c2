/*
 * Reads size, alpha, orientation and resolution from the start of PNG, JPEG and TIFF files without
 * decoding pixels. HGImageHeaderRead() chooses the reader by the first bytes. The PNG and JPEG
 * readers walk from chunk to chunk or segment to segment until the pixels begin, and pass Exif
 * blocks to the TIFF reader by way of addExif().
 */
#include "Host/Graphics/HGImageHeaderInternal.h"

#include "Host/Base/HBByteReader.h"

#include <algorithm>
#include <cmath>

static std::optional<int64_t> side(uint32_t pixels)
{
    // A size of 0 counts as not stated.
    return pixels ? std::optional<int64_t>(pixels) : std::nullopt;
}

static std::optional<int32_t> resolution(double dotsPerInch)
{
    // The lower bound makes the result at least 1, the upper one keeps it within 32 bits. NaN,
    // from a ratio of 0 to 0, fails both comparisons and so counts as absent.
    return dotsPerInch >= 0.5 && dotsPerInch < 1e9 ? std::optional(int32_t(lround(dotsPerInch)))
                                                   : std::nullopt;
}

// TIFF, which is also how Exif data in other files looks

enum : uint32_t {
    kWidth = 256,
    kHeight = 257,
    kPhotometric = 262,
    kOrientation = 274,
    kSamplesPerPixel = 277,
    kHorizontalResolution = 282,
    kVerticalResolution = 283,
    kResolutionUnit = 296, // 1 none, 2 inch, 3 centimetre
    kExtraSample = 338,    // 2 is alpha that the colours are not multiplied by
};

static bool isTIFF(const HBByteReader& file)
{
    // The lengths are given because a plain literal would end at its zero byte.
    return file.startsWith(std::string_view("II*\0", 4))
        || file.startsWith(std::string_view("MM\0*", 4));
}

// Samples beyond the colours are alpha.
static bool hasAlpha(uint32_t samplesPerPixel, uint32_t photometric)
{
    static constexpr uint32_t kCMYK = 5;
    static constexpr uint8_t colors[] = {1, 1, 3, 1, 1};
    uint32_t colorCount = photometric < std::size(colors) ? colors[photometric] : 3;
    // Photometric 2 has 3 colours, so 4 samples include alpha; photometric 5 has 4 colours, so
    // there 4 samples do not. Unlisted values count as 3 colours.
    return samplesPerPixel > (photometric == kCMYK ? 4 : colorCount);
}

static HGImageHeader readTIFF(HBByteReader file)
{
    file.isBigEndian = file.startsWith("MM");
    uint64_t directory = file.read4(4);
    HGImageHeader header;
    HGImageProperties& properties = header.properties;
    uint32_t photometric = 0, samplesPerPixel = 1, extraSample = 0;
    double horizontal = 0, vertical = 0, dotsToInch = 1;

    // A directory is a count of two bytes and then entries of 12 bytes: tag, type, count and, at
    // 8, the value. With the directory at 8 and 3 entries they run from 10 to 46. The size of the
    // file bounds a damaged count.
    uint64_t begin = directory + 2;
    uint64_t end = std::min(begin + 12 * uint64_t(file.read2(directory)), file.size());
    for (uint64_t entry = begin; entry < end; entry += 12) {
        // Type 3 is a 16-bit number, which fills the first two of the four value bytes. Read as
        // four bytes in a big-endian file, 1 would become 65,536.
        bool isShort = file.read2(entry + 2) == 3;
        uint32_t value = isShort ? file.read2(entry + 8) : file.read4(entry + 8);
        // For a ratio the value is the position of numerator and denominator. A denominator of 0
        // gives infinity or NaN, which resolution() turns down.
        auto ratio = [&] { return double(file.read4(value)) / file.read4(uint64_t(value) + 4); };
        switch (file.read2(entry)) {
        case kWidth:
            properties.width = side(value);
            break;
        case kHeight:
            properties.height = side(value);
            break;
        case kPhotometric:
            photometric = value;
            break;
        case kSamplesPerPixel:
            samplesPerPixel = value;
            break;
        case kOrientation:
            if (value >= 1 && value <= 8) {
                properties.orientation = int32_t(value);
                // The position of the low two bytes. For an entry at 10 that is 18, or 20 when a
                // big-endian file stores four bytes.
                header.orientationAt = int64_t(entry) + 8 + (file.isBigEndian && !isShort ? 2 : 0);
            }
            break;
        case kExtraSample:
            extraSample = value;
            break;
        case kHorizontalResolution:
            horizontal = ratio();
            break;
        case kVerticalResolution:
            vertical = ratio();
            break;
        case kResolutionUnit:
            // Without a known unit the factor 0 makes both resolutions absent. It is applied after
            // the loop because this entry follows the resolutions.
            dotsToInch = value == 2 ? 1 : value == 3 ? 2.54 : 0;
            break;
        }
    }
    properties.hasAlphaChannel = hasAlpha(samplesPerPixel, photometric);
    // The codec multiplies colours, but not greys.
    bool isGrey = photometric <= 1;
    // Tells the decoder whether it still has to multiply the colours itself.
    header.isPremultiplied = !(isGrey && extraSample == 2);
    properties.horizontalDPI = resolution(horizontal * dotsToInch);
    properties.verticalDPI = resolution(vertical * dotsToInch);
    return header;
}

// What the file itself has said already stays.
static void addExif(const HBByteReader& exif, HGImageProperties* properties)
{
    if (!isTIFF(exif))
        return;
    // Only the properties are used: `orientationAt` would count from the start of the Exif block,
    // not of the file.
    HGImageProperties read = readTIFF(exif).properties;
    if (!properties->orientation)
        properties->orientation = read.orientation;
    // The two are taken as a pair, so that they never come from different sources.
    if (!properties->horizontalDPI && !properties->verticalDPI) {
        properties->horizontalDPI = read.horizontalDPI;
        properties->verticalDPI = read.verticalDPI;
    }
}

static HGImageHeader readPNG(const HBByteReader& file)
{
    HGImageHeader header;
    header.endMark = "IEND";
    HGImageProperties& properties = header.properties;
    // Length, type, content and checksum.
    for (uint64_t at = 8; at + 8 <= file.size(); at += 12 + uint64_t(file.read4(at))) {
        HBByteReader chunk = file.part(at + 4), content = file.part(at + 8, file.read4(at));
        if (chunk.startsWith("IHDR")) {
            properties.width = side(content.read4(0));
            properties.height = side(content.read4(4));
            // This bit of the colour type stands for an alpha channel. A tRNS chunk, which comes
            // later, can still add transparency to a picture without one.
            properties.hasAlphaChannel = content.read1(9) & 4;
        } else if (chunk.startsWith("tRNS")) {
            properties.hasAlphaChannel = true;
        } else if (chunk.startsWith("pHYs") && content.read1(8) == 1) { // per metre
            // An inch is 0.0254 metres: 2835 dots per metre are 72.009 per inch, rounded to 72.
            properties.horizontalDPI = resolution(content.read4(0) * 0.0254);
            properties.verticalDPI = resolution(content.read4(4) * 0.0254);
        } else if (chunk.startsWith("eXIf")) {
            addExif(content, &properties);
        } else if (chunk.startsWith("IDAT")) {
            header.pixelsAt = int64_t(at);
            break;
        }
    }
    return header;
}

static void readJFIF(const HBByteReader& content, HGImageProperties* properties)
{
    uint32_t unit = content.read1(7); // 0 is a mere ratio, 1 per inch, 2 per centimetre
    // A mere ratio leaves both resolutions absent, so that Exif data may still supply them.
    double dotsToInch = unit == 1 ? 1 : unit == 2 ? 2.54 : 0;
    properties->horizontalDPI = resolution(content.read2(8) * dotsToInch);
    properties->verticalDPI = resolution(content.read2(10) * dotsToInch);
}

// The segment that tells the size, in any of the ways to compress.
static bool isFrame(uint32_t marker)
{
    // The three codes left out lie in the same range but don't start a frame.
    return marker >= 0xFFC0 && marker <= 0xFFCF && marker != 0xFFC4 && marker != 0xFFC8
        && marker != 0xFFCC;
}

static HGImageHeader readJPEG(const HBByteReader& file)
{
    static constexpr uint32_t kScan = 0xFFDA;
    HGImageHeader header;
    header.endMark = "\xFF\xD9";
    HGImageProperties& properties = header.properties;
    properties.hasAlphaChannel = false;
    for (uint64_t at = 2; at + 4 <= file.size();) {
        uint32_t marker = file.read2(at);
        // Moves on by a single byte, so that after FF FF DB the marker FFDB is found.
        if (marker < 0xFF01 || marker == 0xFFFF) { // padding or stray bytes
            at++;
            continue;
        }
        if (marker == kScan) {
            header.pixelsAt = int64_t(at);
            break;
        }
        uint64_t length = file.read2(at + 2); // with its own two bytes
        // A damaged length of 0 or 1 gives empty content instead of wrapping around to a huge
        // number.
        HBByteReader content = file.part(at + 4, std::max(length, uint64_t(2)) - 2);
        if (isFrame(marker)) {
            // The first byte is the sample precision; the height comes before the width.
            properties.height = side(content.read2(1));
            properties.width = side(content.read2(3));
        } else if (marker == 0xFFE0 && content.startsWith(std::string_view("JFIF\0", 5))) {
            readJFIF(content, &properties);
        } else if (marker == 0xFFE1 && content.startsWith(std::string_view("Exif\0\0", 6))) {
            addExif(content.part(6), &properties);
        }
        at += 2 + length;
    }
    return header;
}

std::optional<HGImageHeader> HGImageHeaderRead(std::span<const uint8_t> span)
{
    // PNG and JPEG are big-endian throughout. readTIFF() sets the order in its own copy of the
    // reader.
    HBByteReader file{span, true};
    if (file.startsWith("\x89PNG\r\n\x1A\n"))
        return readPNG(file);
    if (file.startsWith("\xFF\xD8\xFF"))
        return readJPEG(file);
    if (isTIFF(file))
        return readTIFF(file);
    return std::nullopt;
}
