/*
 * Transforms segments by their ends and tests points against them.
 */
#include "ZandorRuntime/Math/ZDRSegment3.h"

void ZDRSegment3MultMatrix4x4(
    const ZDRSegment3& segment, const ZDRMatrix4x4& m, ZDRSegment3* result)
{
    ZDRVector3MultMatrix4x4(segment.a, m, &result->a);
    ZDRVector3MultMatrix4x4(segment.b, m, &result->b);
}

bool ZDRSegment3ContainsPoint(const ZDRSegment3& segment, const ZDRVector3& point)
{
    // Only the position along the segment is compared, not the distance from it. When both ends
    // coincide, no point is contained.
    ZDRVector3 direction = segment.b - segment.a;
    return ZDRVector3Dot(point - segment.a, direction) > 0
        && ZDRVector3Dot(direction, point - segment.b) <= 0;
}
