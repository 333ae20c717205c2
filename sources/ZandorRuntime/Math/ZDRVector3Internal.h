#pragma once

#include "ZandorRuntime/Math/ZDRVector3.h"

// Takes a run of points through one matrix, with the results of the function for one point. They
// may be written over the points.
void ZDRVector3MultMatrix4x4(
    const ZDRVector3* points, int64_t count, const ZDRMatrix4x4& m, ZDRVector3* results);
