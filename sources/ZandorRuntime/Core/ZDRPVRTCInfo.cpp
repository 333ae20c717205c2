/*
 * Turns the bytes of a PVR file into a list of texture levels, without decoding the pixels. Tag,
 * format and sides are checked before the sizes of the levels are computed from the sides. A
 * failed check or an empty list of levels gives null.
 */
#include "ZandorRuntime/Core/ZDRPVRTCInfo.h"

#include "Host/Base/HBByteReader.h"
#include "ZandorRuntime/Core/ZDRTextureFileInternal.h"

#include <algorithm>

// The header: 13 little-endian 32-bit numbers.
enum : int64_t {
    kHeight = 4,
    kWidth = 8,
    kFlags = 16, // the low byte is the pixel format
    kDataLength = 20,
    kBitsPerPixel = 24,
    kAlphaMask = 40,
    kTag = 44,
    kHeaderLength = 52,
};

static constexpr uint32_t kTagValue = 0x21525650; // "PVR!"
// Codes for the format, not numbers of bits: 24 stands for 2 bits per pixel and 25 for 4.
static constexpr uint8_t k2BitsPerPixel = 24, k4BitsPerPixel = 25;

std::unique_ptr<ZDRPVRTCInfo> ZDRPVRTCInfoCreateWithData(HBData* data)
{
    HBByteReader file{data->span()};
    auto format = uint8_t(file.read4(kFlags));
    auto info = std::make_unique<ZDRPVRTCInfo>();
    info->width = file.read4(kWidth);
    info->height = file.read4(kHeight);
    if (file.read4(kTag) != kTagValue || (format != k2BitsPerPixel && format != k4BitsPerPixel)
        || !ZDRTextureFileSideIsPossible(info->width)
        || !ZDRTextureFileSideIsPossible(info->height))
        return nullptr;
    info->bitsPerPixel = file.read4(kBitsPerPixel);
    info->hasAlpha = file.read4(kAlphaMask) & 1;

    // Blocks of 8 bytes, at least two each way.
    int64_t blockWidth = format == k4BitsPerPixel ? 4 : 8;
    info->levels = ZDRTextureFileCutLevels(data, kHeaderLength,
        kHeaderLength + int64_t(file.read4(kDataLength)), info->width, info->height,
        [blockWidth](int64_t width, int64_t height) {
            // A level of 64 x 64 pixels at 4 bits takes 16 * 16 * 8 = 2048 bytes. One of 4 x 4
            // pixels would fill a single block, but the minimum makes it 2 * 2 * 8 = 32.
            return std::max(width / blockWidth, int64_t(2)) * std::max(height / 4, int64_t(2)) * 8;
        });
    return info->levels.empty() ? nullptr : std::move(info);
}
