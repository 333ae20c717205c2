#pragma once

#include "Host/Graphics/HGImageSource.h"

#include <span>

// The header of a PNG, JPEG or TIFF file.
struct HGImageHeader {
    HGImageProperties properties;
    int64_t orientationAt = 0; // of the two bytes in a TIFF file that hold the orientation, else 0
    bool isTIFF = false;
};

// Nothing for other formats.
std::optional<HGImageHeader> HGImageHeaderRead(std::span<const uint8_t> file);
