#pragma once

#include "ZandorRuntime/Math/ZDRVector2.h"

#include <cstdint>

struct HBString;
struct HGContext;

// Where effect passes take their samples, around the origin and within 1; the scales stretch the
// pattern.
void ZDRSetupHaltonFilterKernel(ZDRVector2* kernel, int64_t count, double scaleX, double scaleY);
void ZDRSetupHammersleyFilterKernel(
    ZDRVector2* kernel, int64_t count, double scaleX, double scaleY);
// Four rings with a quarter of the points each. Up to three points are left over: they stay what
// they are, but are scaled like the others.
void ZDRSetupDiscFilterKernel(ZDRVector2* kernel, int64_t count, double scaleX, double scaleY);

// A page that shows the points of a kernel in the square around the origin, for debugging. False
// when the file can't be written.
bool ZDRWriteKernelToURL(const ZDRVector2* kernel, int64_t count, const HBString* path);
void ZDRDrawSmallCrossAtPoint(bool highlighted, HGContext* context, double x, double y);
