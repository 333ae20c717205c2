#pragma once

#include "ZandorRuntime/Math/ZDRVector2.h"

// On which side a point lies, without rounding: 1, 0 or -1. Algorithms that decide by it never
// contradict themselves, so they end. The coordinates are 0 or have sizes from 1e-60 to 1e60.

// 1 when the way from `a` over `b` to `c` turns left, 0 when all lie on one line.
int ZDRSignOfTurn(const ZDRVector2& a, const ZDRVector2& b, const ZDRVector2& c);

// Whether a point lies inside the circle through the corners of a counter-clockwise triangle, and
// not on it.
bool ZDRCircumcircleContainsPoint(
    const ZDRVector2& a, const ZDRVector2& b, const ZDRVector2& c, const ZDRVector2& point);

// Also when they only touch.
bool ZDRSegmentIntersectsSegment(
    const ZDRVector2& a, const ZDRVector2& b, const ZDRVector2& c, const ZDRVector2& d);
