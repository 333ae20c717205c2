#pragma once

#include "Host/Base/HBData.h"
#include "Host/Graphics/HGBitmap.h"

enum class HGFileFormat { PNG, TIFF };

// The picture as a file. Decoding it gives the same bytes again. Null for null.
HBRef<HBData> HGImageCopyEncoded(const HBRef<HGImage>& image, HGFileFormat format);
HBRef<HBData> HGBitmapCopyEncoded(const HBRef<HGBitmap>& bitmap, HGFileFormat format);
