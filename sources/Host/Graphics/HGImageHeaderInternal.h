#pragma once

#include "Host/Graphics/HGImageSource.h"

#include <span>
#include <string_view>

// The header of a PNG, JPEG or TIFF file.
struct HGImageHeader {
    HGImageProperties properties;
    int64_t orientationAt = 0; // of the two bytes in a TIFF file that hold the orientation, else 0
    bool isPremultiplied = false; // what the codec hands out
    int64_t pixelsAt = 0;         // where the pixels begin in a PNG or JPEG file, ...
    std::string_view endMark;     // ... and what follows them
};

// Nothing for other formats.
std::optional<HGImageHeader> HGImageHeaderRead(std::span<const uint8_t> file);
