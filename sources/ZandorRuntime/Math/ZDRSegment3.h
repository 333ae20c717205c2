#pragma once

#include "ZandorRuntime/Math/ZDRVector3.h"

struct ZDRSegment3 {
    ZDRVector3 a, b;
    bool operator==(const ZDRSegment3&) const = default;
};

inline void ZDRSegment3Make(ZDRSegment3* segment, const ZDRVector3& a, const ZDRVector3& b)
{
    *segment = {a, b};
}

inline void ZDRSegment3Copy(const ZDRSegment3& source, ZDRSegment3* result)
{
    *result = source;
}

inline const ZDRVector3& ZDRSegment3PointA(const ZDRSegment3& segment)
{
    return segment.a;
}

inline const ZDRVector3& ZDRSegment3PointB(const ZDRSegment3& segment)
{
    return segment.b;
}

void ZDRSegment3MultMatrix4x4(
    const ZDRSegment3& segment, const ZDRMatrix4x4& m, ZDRSegment3* result);

// For a point of the segment's line. The end B belongs to the segment, the start A does not.
bool ZDRSegment3ContainsPoint(const ZDRSegment3& segment, const ZDRVector3& point);
