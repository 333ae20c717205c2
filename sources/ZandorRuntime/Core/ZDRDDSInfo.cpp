/*
 * Reads a DDS texture into levels that can go to OpenGL without decoding. The header is compared
 * with a table of known pixel formats, and the row found supplies the block size and the OpenGL
 * constants. With these the bytes after the header are cut into levels, each half the size of the
 * one before. Only pixels with a palette are converted, since their indices are replaced by
 * colours.
 */
#include "ZandorRuntime/Core/ZDRDDSInfo.h"

#include "Host/Base/HBByteReader.h"
#include "ZandorRuntime/Core/ZDRTextureFileInternal.h"

#include <algorithm>
#include <bit>

// The header: little-endian 32-bit numbers.
enum : int64_t {
    kMagic = 0,
    kHeaderSize = 4,
    kFlags = 8,
    kHeight = 12,
    kWidth = 16,
    kPitch = 20,
    kLevelCount = 28,
    kFormatFlags = 80,
    kFormatCode = 84,
    kFormatBits = 88,
    kFormatMasks = 92, // red, green, blue, alpha
    kHeaderLength = 128,
};

static constexpr uint32_t kMagicValue = 0x20534444; // "DDS "
static constexpr uint32_t kHasCapsAndFormat = 0x1001, kHasLevelCount = 0x20000;
// Lies between the header and the indices: 256 colours of 4 bytes.
static constexpr int64_t kPaletteLength = 256 * 4;

namespace {

// What a pixel format must say, and what follows for OpenGL. Zeros are not compared.
struct Format {
    uint32_t flagMask, flags; // 1 alpha, 4 four-character code, 0x20 palette, 0x40 RGB
    uint32_t code, bits, masks[4];
    uint32_t blockSize, blockBytes;
    uint32_t internalFormat, externalFormat, type;
};

} // namespace

static constexpr uint32_t kDXT1 = 0x31545844, kDXT3 = 0x33545844, kDXT5 = 0x35545844;
static constexpr uint32_t kBGRA = 0x80E1, kBGR = 0x80E0, kRGB = 0x1907, kLuminance = 0x1909;
static constexpr uint32_t kByte = 0x1401;

// The first row that fits is taken. The last asks for no more than 8 bits and no palette, so it
// must stay behind the more exact ones.
static constexpr Format kFormats[] = {
    {0x04, 0x04, kDXT1, 0, {}, 4, 8, 0x83F1, 0, 0},
    {0x04, 0x04, kDXT3, 0, {}, 4, 16, 0x83F2, 0, 0},
    {0x04, 0x04, kDXT5, 0, {}, 4, 16, 0x83F3, 0, 0},
    {0x41, 0x41, 0, 32, {0xFF0000, 0xFF00, 0xFF, 0xFF000000}, 1, 4, 0x8058, kBGRA, kByte},
    {0x41, 0x40, 0, 24, {0xFF0000, 0xFF00, 0xFF}, 1, 3, 0x8058, kBGR, kByte},
    {0x41, 0x41, 0, 16, {0x7C00, 0x3E0, 0x1F, 0x8000}, 1, 2, 0x8057, kBGRA, 0x8366},
    {0x41, 0x40, 0, 16, {0xF800, 0x7E0, 0x1F}, 1, 2, 0x8050, kRGB, 0x8363},
    {0x20, 0x20, 0, 8, {}, 1, 1, 0x8051, kBGRA, kByte},
    {0x20, 0x00, 0, 8, {}, 1, 1, kLuminance, kLuminance, kByte},
};

static bool matches(const Format& format, const HBByteReader& file)
{
    auto equals = [&file](uint32_t wanted, int64_t offset) {
        return !wanted || wanted == file.read4(offset);
    };
    for (int i = 0; i < 4; i++) {
        if (!equals(format.masks[i], kFormatMasks + 4 * i))
            return false;
    }
    // The mask also lets a row demand that a flag is missing: with 0x41 and 0x40, a file with RGB
    // and alpha (0x41) is refused.
    return (file.read4(kFormatFlags) & format.flagMask) == format.flags
        && equals(format.code, kFormatCode) && equals(format.bits, kFormatBits);
}

static const Format* findFormat(const HBByteReader& file)
{
    auto found = std::find_if(std::begin(kFormats), std::end(kFormats),
        [&file](const Format& format) { return matches(format, file); });
    return found == std::end(kFormats) ? nullptr : found;
}

static std::vector<HBRef<HBData>> cutLevels(HBData* file, const ZDRDDSInfo& info)
{
    return ZDRTextureFileCutLevels(file, kHeaderLength, INT64_MAX, info.width, info.height,
        [&info](int64_t width, int64_t height) {
            // Rounds up to whole blocks, as a compressed level never takes less than one. 5 × 3
            // pixels in blocks of 4 make 2 × 1 blocks, or 16 bytes of DXT1.
            int64_t blocks = info.blockSize - 1;
            return (width + blocks) / info.blockSize * ((height + blocks) / info.blockSize)
                * info.blockBytes;
        });
}

// Puts the colours in the place of the indices to them. Null when memory is short.
static HBRef<HBData> expand(
    const HBData* indices, int64_t pitch, int64_t width, int64_t height, const uint8_t* palette)
{
    auto colors = HBMutableDataCreate(4 * width * height);
    uint8_t* color = colors ? colors->mutableBytes() : nullptr;
    // Without memory the colour pointer is null, so the loop is skipped and null returned.
    for (int64_t y = 0; color && y < height; y++) {
        // Rows start a pitch apart, which skips the padding at their ends.
        const uint8_t* row = indices->bytes() + y * pitch;
        for (int64_t x = 0; x < width; x++, color += 4)
            std::copy_n(palette + 4 * row[x], 4, color);
    }
    return colors;
}

// Only the first level may have longer rows than its width.
static std::vector<HBRef<HBData>> cutAndExpandLevels(HBData* data, const ZDRDDSInfo& info)
{
    HBByteReader file{data->span()};
    // A pitch of 0, or one too small for a row, counts as the width.
    int64_t pitch = std::max(file.read4(kPitch), info.width);
    bool isFirst = true;
    // The function for the length relies on being called for the largest level first: that call
    // uses up the flag, and the later ones take the plain width.
    auto levels = ZDRTextureFileCutLevels(data, kHeaderLength + kPaletteLength, INT64_MAX,
        info.width, info.height, [&](int64_t width, int64_t height) {
            return (std::exchange(isFirst, false) ? pitch : width) * height;
        });
    int64_t width = info.width, height = info.height;
    // The sizes are halved in step with the cutting, but not below 1: 5 × 2, then 2 × 1, then 1 ×
    // 1.
    for (HBRef<HBData>& level : levels) {
        level = expand(level, pitch, width, height, data->bytes() + kHeaderLength);
        // One failed level drops them all, which makes the caller return null.
        if (!level)
            return {};
        width = std::max(width / 2, int64_t(1));
        height = std::max(height / 2, int64_t(1));
        pitch = width;
    }
    return levels;
}

std::unique_ptr<ZDRDDSInfo> ZDRDDSInfoCreateWithData(HBData* data)
{
    HBByteReader file{data->span()};
    uint32_t flags = file.read4(kFlags);
    const Format* format = findFormat(file);
    auto info = std::make_unique<ZDRDDSInfo>();
    info->width = file.read4(kWidth);
    info->height = file.read4(kHeight);
    // 124 is the length of the header without the 4 bytes of the magic number.
    if (data->length() < kHeaderLength || file.read4(kMagic) != kMagicValue
        || file.read4(kHeaderSize) != 124 || (flags & kHasCapsAndFormat) != kHasCapsAndFormat
        || !format || !ZDRTextureFileSideIsPossible(info->width)
        || !ZDRTextureFileSideIsPossible(info->height))
        return nullptr;

    info->blockSize = format->blockSize;
    info->blockBytes = format->blockBytes;
    info->internalFormat = format->internalFormat;
    info->externalFormat = format->externalFormat;
    info->type = format->type;
    info->isCompressed = format->blockSize > 1;
    info->hadPalette = format->flags == 0x20;
    // Just the 16-bit formats pack several colours into one number, so the order of bytes matters
    // to them alone.
    info->swapsBytes = std::endian::native == std::endian::big && format->bits == 16;
    info->hasAlpha = file.read4(kFormatMasks + 12) != 0;

    // Both ways of cutting read the sizes from the info, so these must be filled in before.
    info->levels = info->hadPalette ? cutAndExpandLevels(data, *info) : cutLevels(data, *info);
    // The header can lower the number of levels but not raise it: if it says 10 and the bytes hold
    // 3, there are 3. A count of 0, or one without its flag, means 1.
    size_t count = flags & kHasLevelCount ? file.read4(kLevelCount) : 1;
    info->levels.resize(std::min(info->levels.size(), std::max(count, size_t(1))));
    return info->levels.empty() ? nullptr : std::move(info);
}
