#pragma once

#include "ZandorRuntime/Math/ZDRVector3.h"

#include <cstdint>
#include <span>
#include <vector>

// Appends the triangles that fill a polygon, three places in the list of its corners for each, with
// the polygon's winding. `holes` has the place of each hole's first corner, in order; the outline
// comes before them. A polygon that isn't flat is filled as seen along its mean normal. One that
// crosses itself, or has more than a million corners, becomes a fan about its first corner, without
// holes.
void ZDRIOPolygonTriangulate(std::span<const ZDRVector3> corners, std::span<const uint32_t> holes,
    std::vector<uint32_t>& triangles);
