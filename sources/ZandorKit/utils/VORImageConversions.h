#pragma once

#include "Host/Base/HBData.h"
#include "Host/Graphics/HGImageSource.h"

// Pictures from encoded ones, as a person sees them: upright, with square pixels. Null for null and
// for what can't be decoded.

HBRef<HGImage> VORHGImageFromData(const HBRef<HBData>& data);
HBRef<HGImage> VORHGImageFromHGImageSourceRef(
    const HBRef<HGImageSource>& source, int64_t index = 0);
HBRef<HGBitmap> VORHGBitmapContextRefFromData(const HBRef<HBData>& data);

HBRef<HGBitmap> VORCreateHGBitmapContextWithSize(double width, double height);
HBRef<HGBitmap> VORHGBitmapContextRefFromHGImageRef(
    const HBRef<HGImage>& image); // a copy to draw into
