/*
 * Makes rays from segments and transforms them, the origin as a point and the direction as a
 * vector, which translation must not move.
 */
#include "ZandorRuntime/Math/ZDRRay3.h"

#include "ZandorRuntime/Math/ZDRSegment3.h"

void ZDRRay3MakeWithSegment(ZDRRay3* ray, const ZDRSegment3& segment)
{
    *ray = {segment.a, segment.b - segment.a};
    ZDRVector3Normalize(&ray->direction);
}

void ZDRRay3MultMatrix4x4(const ZDRRay3& ray, const ZDRMatrix4x4& m, ZDRRay3* result)
{
    ZDRVector3MultMatrix4x4(ray.origin, m, &result->origin);
    ZDRVector3Rotate(ray.direction, m, &result->direction);
}
