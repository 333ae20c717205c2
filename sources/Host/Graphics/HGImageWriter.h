#pragma once

#include "Host/Base/HBData.h"
#include "Host/Graphics/HGBitmap.h"

enum class HGFileFormat { PNG, TIFF };

// The picture as a file. Decoding it gives the same bytes again.
HBRef<HBData> HGImageCopyEncoded(const HGImage* image, HGFileFormat format);
HBRef<HBData> HGBitmapCopyEncoded(const HGBitmap* bitmap, HGFileFormat format);
