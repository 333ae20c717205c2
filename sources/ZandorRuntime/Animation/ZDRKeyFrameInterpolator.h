#pragma once

#include "ZandorRuntime/Foundation/ZDRBaseType.h"

// How the way from one key to the next is made. Any other number is cubic, too.
enum ZDRKeyframeInterpolationMode : int32_t {
    kZDRKeyframeInterpolationLinear = 0,
    kZDRKeyframeInterpolationDiscrete = 1,
    kZDRKeyframeInterpolationCubic = 2,
};

// Writes the value at t between two values of one base type. False, with nothing written, when
// there is no first one; without a second one it is the first. Tangents hold a (time, value) pair
// for each component and are read by the cubic mode only: without both it is linear. An additive
// result is combined with what the destination holds.
using ZDRKeyFrameInterpolator = bool (*)(const void* from, const void* to,
    ZDRKeyframeInterpolationMode mode, const double* outTangent, const double* inTangent,
    bool additive, void* destination, double t);

// Null, after an error log, for types that can't be interpolated.
ZDRKeyFrameInterpolator ZDRKeyFrameInterpolatorForType(ZDRBaseType type, ZDRTypeSemantic semantic);
