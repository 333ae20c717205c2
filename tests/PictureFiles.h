/*
 * Builds picture files in memory, as strings of bytes. encodePicture() lets gdk-pixbuf do the
 * encoding, while makeTIFF() puts a file together by hand from littleEndian() numbers.
 * withOrientation() wraps such a TIFF, without pixels, as the Exif segment of an existing JPEG.
 * dataWith() turns any of these strings into an HBData.
 */
#pragma once

#include "Host/Base/HBData.h"

#include <gdk-pixbuf/gdk-pixbuf.h>

#include <algorithm>
#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

// Encoded pictures, made without the library that is tested.

using FileOptions = std::initializer_list<std::pair<const char*, const char*>>;

// From rows of R, G, B (and A, in straight colours).
inline std::string encodePicture(const char* format, int width, int height, int channels,
    const std::vector<uint8_t>& pixels, FileOptions options = {})
{
    GdkPixbuf* picture = gdk_pixbuf_new(GDK_COLORSPACE_RGB, channels == 4, 8, width, height);
    for (int y = 0; y < height; y++) {
        // Copied row by row, because gdk-pixbuf may pad its rows: the stride can be larger than
        // width * channels, while the given pixels are packed.
        std::copy_n(pixels.data() + y * width * channels, width * channels,
            gdk_pixbuf_get_pixels(picture) + y * gdk_pixbuf_get_rowstride(picture));
    }
    std::vector<char*> keys, values;
    for (auto [key, value] : options) {
        keys.push_back(const_cast<char*>(key));
        values.push_back(const_cast<char*>(value));
    }
    // gdk-pixbuf finds the end of the options by a null key.
    keys.push_back(nullptr);
    values.push_back(nullptr);
    gchar* bytes = nullptr;
    gsize length = 0;
    gdk_pixbuf_save_to_bufferv(
        picture, &bytes, &length, format, keys.data(), values.data(), nullptr);
    std::string file(bytes, length);
    g_free(bytes);
    g_object_unref(picture);
    return file;
}

inline std::string encodeBlackPicture(
    const char* format, int width, int height, FileOptions options = {})
{
    return encodePicture(
        format, width, height, 3, std::vector<uint8_t>(width * height * 3), options);
}

inline std::string littleEndian(uint32_t value, int size)
{
    std::string bytes;
    // Lowest byte first: 274 (0x0112) in 2 bytes becomes 12 01. The size may be 4 at most, the
    // width of the value.
    for (int i = 0; i < size; i++)
        bytes += char(value >> 8 * i);
    return bytes;
}

// A TIFF file without compression, and what Exif data are: its entries are (tag, value), the values
// 16-bit integers.
inline std::string makeTIFF(
    std::vector<std::pair<uint16_t, uint32_t>> entries, const std::string& pixels = {})
{
    // Header, entry count, 12 bytes an entry and the offset of a next directory. The 2 stands for
    // the entries added below, so this must come before them: one given entry puts the pixels at 8
    // + 2 + 36 + 4 = 50.
    uint32_t pixelsAt = uint32_t(8 + 2 + 12 * (entries.size() + 2) + 4);
    if (!pixels.empty()) {
        entries.push_back({273, pixelsAt});
        entries.push_back({279, uint32_t(pixels.size())});
    }
    // TIFF wants its tags in ascending order, and the two above were added at the end.
    std::sort(entries.begin(), entries.end());
    // The zero byte after the asterisk is added separately, since a literal would end there. The
    // directory follows the header at offset 8.
    std::string file =
        "II*" + littleEndian(0, 1) + littleEndian(8, 4) + littleEndian(uint32_t(entries.size()), 2);
    // Type 3 is a 16-bit integer, and the count is 1. Its value sits at the start of a 4-byte
    // field, which in little endian is the same as writing 4 bytes.
    for (auto [tag, value] : entries)
        file +=
            littleEndian(tag, 2) + littleEndian(3, 2) + littleEndian(1, 4) + littleEndian(value, 4);
    file += littleEndian(0, 4);
    file.resize(pixels.empty() ? file.size() : pixelsAt);
    return file + pixels;
}

// The JPEG file as a camera that was held that way would have written it.
inline std::string withOrientation(const std::string& jpeg, int orientation)
{
    // The length is given because the zeros belong to the identifier and would otherwise end the
    // string.
    std::string exif = std::string("Exif\0\0", 6) + makeTIFF({{274, uint32_t(orientation)}});
    // The segment's length counts its own two bytes but not the marker, and is big endian: 6 + 26
    // + 2 = 34 is written as 00 22. The segment goes right behind the two bytes that start a JPEG.
    uint32_t length = uint32_t(exif.size() + 2);
    return jpeg.substr(0, 2) + "\xFF\xE1" + char(length >> 8) + char(length) + exif
        + jpeg.substr(2);
}

inline HBRef<HBData> dataWith(const std::string& bytes)
{
    return HBDataCreate(bytes.data(), int64_t(bytes.size()));
}
