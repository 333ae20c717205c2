#pragma once

#include "ZandorRuntime/Animation/ZDRKeyFrameInterpolator.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

struct ZDRKeyframeSources;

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

    // Offsets into a key, and its size.
    struct Layout {
        uint16_t value = 0, outTangent = 0, curve = 0, mode = 0, size = 0;
        bool hasTangents = false, hasCurves = false;
    };

    Layout layout;
    bool hasCubics = false; // up to three doubles, without curves
    ZDRBaseType baseType = kZDRBaseTypeNone;
    int64_t count = 0;
    double duration = 0; // the time of the last key
    ZDRKeyFrameInterpolator interpolator = nullptr;

    size_t tailSize() const { return size_t(count) * (sizeof(double) + layout.size); }
    const double* times() const { return reinterpret_cast<const double*>(this + 1); }
    const uint8_t* key(int64_t index) const
    {
        return reinterpret_cast<const uint8_t*>(times() + count) + index * layout.size;
    }
};

// Whether all sources have values of the right kind and number.
bool ZDRKeyframeSourcesAreConsistent(const ZDRKeyframeSources& sources);
// Without keys when they are not.
HBRef<ZDRKeyframes> ZDRKeyframesCreate(const ZDRKeyframeSources& sources);

// The last key at or before a time, or the first one. Of keys with one time it is the last. It is
// found fastest when it is the last key that was found, or the next one.
int64_t ZDRKeyframesFindKey(const ZDRKeyframes* keys, double time, int64_t lastKey = 0);
// In the time of the keys. False, with nothing written, when there is no value.
bool ZDRKeyframesEvaluate(const ZDRKeyframes* keys, bool reverse, bool additive, void* destination,
    double time, int64_t lastKey = 0);

// The way from one key to the next as a cubic for each number, constant factor first, of a time
// that goes from 0 to `length`. False when it is none: at the last key, for steps and curves, and
// for other values than up to three doubles.
bool ZDRKeyframesGetCubics(
    const ZDRKeyframes* keys, int64_t index, double length, double (*cubics)[4]);
