#pragma once

#include "Host/Graphics/HGImage.h"

// Touching new memory for the first time can take as long as decoding a picture into it, unless it
// comes in large pages. Does nothing for small blocks.
void HGPixelsAskForLargePages(uint8_t* memory, int64_t size);

// Zeroed memory for pixels, in large pages where the system has them, or null.
uint8_t* HGPixelsAllocate(int64_t size);
void HGPixelsFree(uint8_t* memory, int64_t size);

// Multiplies straight colours by their alpha, with rounding. The result is the lowest alpha.
uint8_t HGPixelsPremultiply(uint8_t* pixels, int64_t count);
uint8_t HGPixelsGetLowestAlpha(const uint8_t* pixels, int64_t count);

// Opaque pixels from three bytes each.
void HGPixelsWiden(const uint8_t* colors, uint8_t* pixels, int64_t count);

// One row of a picture, with colours divided by alpha, in the order R, G, B and, if there is any,
// A. Premultiplying gives the same colours again.
void HGPixelsCopyStraightRow(const HGPixelLayout& layout, const uint8_t* row, uint8_t* straight);

// One row with colours multiplied by alpha, in that byte order.
void HGPixelsCopyPremultipliedRow(
    const HGPixelLayout& layout, const uint8_t* row, HGByteOrder byteOrder, uint8_t* pixels);
