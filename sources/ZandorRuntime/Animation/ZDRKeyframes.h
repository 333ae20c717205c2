#pragma once

#include "ZandorRuntime/Animation/ZDRKeyFrameInterpolator.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRKeyframesClass;

// The keys of a controller as frames read them: one block that never changes, so that animations in
// several scenes can play it. Behind the record lie
//
//   | key times: count doubles | key 0 | key 1 | ...
//
// and each key is, without the parts that its controller lacks,
//
//   | in tangent | value | out tangent | control points of the curve to the next key | mode |
struct ZDRKeyframes : HBObject {
    static constexpr HBClass& kClass = kZDRKeyframesClass;

    std::atomic<bool> outdated = false; // the controller has been changed and makes another block
    ZDRBaseType baseType = kZDRBaseTypeNone;
    int32_t count = 0;
    ZDRKeyFrameInterpolator interpolator = nullptr;
    double duration = 0; // the time of the last key
    uint16_t keySize = 0, valueOffset = 0, outTangentOffset = 0, curveOffset = 0, modeOffset = 0;
    bool hasTangents = false, hasCurves = false;

    const double* times() const { return reinterpret_cast<const double*>(this + 1); }
};

// In the time of the keys. False, with nothing written, when there is no value.
bool ZDRKeyframesEvaluate(
    const ZDRKeyframes* keys, bool reverse, bool additive, void* destination, double time);
