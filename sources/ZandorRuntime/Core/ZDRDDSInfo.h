#pragma once

#include "Host/Base/HBData.h"

#include <memory>
#include <vector>

struct ZDRImage;

// A DDS texture, uploaded as it stands.
struct ZDRDDSInfo {
    bool isCompressed = false;
    bool swapsBytes = false; // of 16-bit pixels, which the file holds in little-endian order
    bool hadPalette = false; // the levels hold the colours that it named
    uint32_t blockSize = 0;  // pixels at each side; 1 when not compressed
    uint32_t blockBytes = 0;
    uint32_t internalFormat = 0; // of OpenGL, as the next two, which are 0 when compressed
    uint32_t externalFormat = 0;
    uint32_t type = 0;
    std::vector<HBRef<HBData>> levels; // the largest first, down to 1 × 1 at most

    // What the image gets from the file's header.
    uint32_t width = 0;
    uint32_t height = 0;
    bool hasAlpha = false;
};

// Null when the bytes hold no DDS texture of a known layout, or not even its first level.
std::unique_ptr<ZDRDDSInfo> ZDRDDSInfoCreateWithData(HBData* data);

// Reads the image's data or the file at its URL. False, with nothing changed, when that is no DDS
// texture.
bool ZDRLoadDDS(ZDRImage* image);
