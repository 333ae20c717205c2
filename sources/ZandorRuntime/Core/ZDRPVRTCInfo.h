#pragma once

#include "Host/Base/HBData.h"

#include <memory>
#include <vector>

// A PVR texture, uploaded as it stands.
struct ZDRPVRTCInfo {
    uint64_t internalFormat = 0x84EE;  // GL_COMPRESSED_RGBA
    std::vector<HBRef<HBData>> levels; // the largest first
    uint32_t bitsPerPixel = 0;

    // What the image gets from the file's header.
    uint32_t width = 0;
    uint32_t height = 0;
    bool hasAlpha = false;
};

// Null when the bytes hold no PVRTC texture, or none that is whole.
std::unique_ptr<ZDRPVRTCInfo> ZDRPVRTCInfoCreateWithData(HBData* data);
