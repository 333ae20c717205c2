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

    std::atomic<bool> outdated = false; // the controller has been changed and makes another block
    Layout layout;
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

// In the time of the keys. False, with nothing written, when there is no value. Whoever asks for
// one time after the other keeps the index of the key between the calls, from 0 on.
bool ZDRKeyframesEvaluate(const ZDRKeyframes* keys, bool reverse, bool additive, void* destination,
    double time, int64_t* lastKey = nullptr);
