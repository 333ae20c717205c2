#pragma once

#include "Host/Base/HBString.h"

extern HBClass kHCMediaTimingFunctionClass;

// How far something is, from 0 to 1, when a part of its time has passed: a cubic Bezier curve
// between (0, 0) and (1, 1) with two control points. Unchangeable.
struct HCMediaTimingFunction : HBObject {
    static constexpr HBClass& kClass = kHCMediaTimingFunctionClass;
    const float c1x, c1y, c2x, c2y;

protected:
    HCMediaTimingFunction(float c1x, float c1y, float c2x, float c2y)
        : c1x(c1x)
        , c1y(c1y)
        , c2x(c2x)
        , c2y(c2y)
    {
    }
};

HBRef<HCMediaTimingFunction> HCMediaTimingFunctionCreate(
    float c1x, float c1y, float c2x, float c2y);
// "default", "easeIn", "easeOut" or "easeInEaseOut"; "linear" stands for all others.
HBRef<HCMediaTimingFunction> HCMediaTimingFunctionCreateWithName(const HBRef<HBString>& name);
