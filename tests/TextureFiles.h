#pragma once

#include "PictureFiles.h"

#include <map>

// Texture files of zeros behind headers of 32-bit numbers, given by their offsets.
using HeaderNumbers = std::map<size_t, uint32_t>;

inline std::string makeTextureFile(
    size_t headerLength, const HeaderNumbers& numbers, size_t contentLength)
{
    std::string file(headerLength + contentLength, '\0');
    for (auto [offset, number] : numbers)
        file.replace(offset, 4, littleEndian(number, 4));
    return file;
}

// DXT1 unless the numbers say otherwise.
inline std::string makeDDS(
    uint32_t width, uint32_t height, uint32_t levelCount, size_t length, HeaderNumbers more = {})
{
    more.insert({{0, 0x20534444}, {4, 124}, {8, 0x21007}, {12, height}, {16, width},
        {28, levelCount}, {80, 4}, {84, 0x31545844}});
    return makeTextureFile(128, more, length);
}

// With 4 bits a pixel unless the numbers say otherwise.
inline std::string makePVR(uint32_t width, uint32_t height, size_t length, HeaderNumbers more = {})
{
    more.insert({{0, 52}, {4, height}, {8, width}, {16, 25}, {20, uint32_t(length)}, {24, 4},
        {40, 1}, {44, 0x21525650}});
    return makeTextureFile(52, more, length);
}
