#pragma once

#include "Host/Base/HBData.h"
#include "Host/Base/HBFunctionRef.h"

#include <vector>

// What texture files have in common.

// Larger ones fit no GPU; up to here all sizes fit 64 bits.
bool ZDRTextureFileSideIsPossible(uint32_t side);

// The levels of a texture lie one behind the other, each half as wide and high as the one before,
// rounded down. They end after 1 × 1 or with the last one that the file holds whole; none begins at
// `end` or behind it.
std::vector<HBRef<HBData>> ZDRTextureFileCutLevels(HBData* file, int64_t offset, int64_t end,
    int64_t width, int64_t height, HBFunctionRef<int64_t(int64_t width, int64_t height)> length);
