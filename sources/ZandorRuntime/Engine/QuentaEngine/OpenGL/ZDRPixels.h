#pragma once

#include <cstdint>

// Turns pixels of four bytes, the last of which is the alpha, from multiplied colours into plain
// ones. Colours of transparent pixels become 0.
void ZDRPixelsDivideByAlpha(const uint8_t* source, uint8_t* destination, int64_t count);
