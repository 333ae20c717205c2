#pragma once

#include "Host/Base/HBURL.h"
#include "Host/Graphics/HGBitmap.h"

struct HBData;

extern HBClass kHGImageSourceClass;

// What a file says of its first picture before the pixels. Each may be absent.
struct HGImageProperties {
    std::optional<int64_t> width, height; // in pixels, as stored
    std::optional<bool> hasAlphaChannel;
    std::optional<int32_t> orientation; // 1 to 8, as in Exif
    std::optional<int32_t> horizontalDPI, verticalDPI;
};

// An encoded picture.
struct HGImageSource : HBObject {
    static constexpr HBClass& kClass = kHGImageSourceClass;

    const HBRef<HBData> data;
    const HGImageProperties properties; // without a size when the header is damaged

protected:
    HGImageSource(HBData* data, const HGImageProperties& properties);
};

// Null when there are no bytes or when no codec knows them.
HBRef<HGImageSource> HGImageSourceCreateWithData(HBData* data);
HBRef<HGImageSource> HGImageSourceCreateWithURL(const HBURL* url); // of a file

// The picture in the layout that textures need, neither turned nor scaled; its alpha is skipped
// when the file has none. Null for an index other than 0, for a damaged file and, after a warning,
// for one with a side above 32,767 or more than 2^29 pixels. A PNG or JPEG file that ends early
// gives the rows it has, also after a warning.
HBRef<HGImage> HGImageSourceCreateImage(const HGImageSource* source, int64_t index = 0);

// The same as a bitmap. `lowestAlpha`, if given, gets the smallest alpha of all pixels.
HBRef<HGBitmap> HGImageSourceCreateBitmap(
    const HGImageSource* source, int64_t index = 0, uint8_t* lowestAlpha = nullptr);
