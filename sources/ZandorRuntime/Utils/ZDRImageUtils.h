#pragma once

#include "ZandorRuntime/Core/ZDRImage.h"

// Noise for effect passes, the same at each call: four random bytes for each pixel, or a random
// direction in red and green. Null for a size that no image can have.
HBRef<ZDRImage> ZDRCreateRandomImageWithSize(int64_t width, int64_t height);
HBRef<ZDRImage> ZDRCreateRandomRotationImageWithSize(int64_t width, int64_t height);

// The last one with that URL among a library's images, or null.
ZDRImage* ZDRLibraryGetImageWithURL(ZDRLibrary* library, const HBURL* url);
bool ZDRLibraryContainsImageWithURL(ZDRLibrary* library, const HBURL* url);
