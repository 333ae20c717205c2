#pragma once

#include "ZandorRuntime/Primitives/Text/ZDRShapeBoundary.h"

// What outlines that may cross and touch each other fill together.
enum class ZDRShapeFilling {
    NonZero,   // as in fonts: all that isn't surrounded as often one way as the other
    Clockwise, // what more outlines surround clockwise than the other way: those are holes
};

// The border of what is filled, with clockwise outlines around counter-clockwise holes. No outlines
// cross, but they may touch, and one can pass a point twice.
std::vector<ZDRShapeBoundary> ZDRShapeBoundariesJoin(
    const std::vector<ZDRShapeBoundary>& boundaries, ZDRShapeFilling filling);
