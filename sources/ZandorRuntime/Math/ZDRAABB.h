#pragma once

#include "ZandorRuntime/Math/ZDRVector3.h"

// An axis-aligned box as centre and half-extents. Negative half-extents mark the empty box.
struct ZDRAABB {
    ZDRVector3 center, halfExtents;
    bool operator==(const ZDRAABB&) const = default;
};

void ZDRAABBInvalidate(ZDRAABB* box); // makes it empty

// Nodes and geometries hold their boxes as two corners.
void ZDRAABBCreateFromExtrema(ZDRAABB* box, const ZDRVector3& minimum, const ZDRVector3& maximum);
void ZDRAABBGetExtrema(const ZDRAABB& box, ZDRVector3* minimum, ZDRVector3* maximum);

// Grows the box until it holds the other one too.
void ZDRAABBMerge(ZDRAABB* box, const ZDRAABB& other);

// The box around the transformed box, which must not be empty.
void ZDRAABBXFormMatrix4x4(const ZDRAABB& box, const ZDRMatrix4x4& m, ZDRAABB* result);

// Writes three doubles for each corner, `stride` bytes apart; 0 stands for 24. In the corner's
// index bit 2 selects the larger x, bit 1 the larger y and bit 0 the larger z. The matrix may be
// null.
void ZDRAABBComputeCorners(
    const ZDRAABB& box, const ZDRMatrix4x4* m, void* corners, int64_t stride);

// The extrema of the corners after projection, with the division by w.
void ZDRAABBProject(
    const ZDRAABB& box, const ZDRMatrix4x4& m, ZDRVector3* minimum, ZDRVector3* maximum);

HBRef<HBString> ZDRAABBCopyDescription(const ZDRAABB& box);
