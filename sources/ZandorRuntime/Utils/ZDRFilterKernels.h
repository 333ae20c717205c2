#pragma once

#include "ZandorRuntime/Math/ZDRVector2.h"

#include <cstdint>

// Where effect passes take their samples, around the origin and within 1; the scales stretch the
// pattern.
void ZDRSetupHaltonFilterKernel(ZDRVector2* kernel, int64_t count, double scaleX, double scaleY);
void ZDRSetupHammersleyFilterKernel(
    ZDRVector2* kernel, int64_t count, double scaleX, double scaleY);
// Four rings with a quarter of the points each; what is left over of the count is not set.
void ZDRSetupDiscFilterKernel(ZDRVector2* kernel, int64_t count, double scaleX, double scaleY);
