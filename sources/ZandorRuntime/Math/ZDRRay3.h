#pragma once

#include "ZandorRuntime/Math/ZDRVector3.h"

struct ZDRSegment3;

// The direction may have any length, except where spheres are met.
struct ZDRRay3 {
    ZDRVector3 origin, direction;
    bool operator==(const ZDRRay3&) const = default;
};

inline void ZDRRay3Make(ZDRRay3* ray, const ZDRVector3& origin, const ZDRVector3& direction)
{
    *ray = {origin, direction};
}

inline void ZDRRay3Copy(const ZDRRay3& source, ZDRRay3* result)
{
    *result = source;
}

void ZDRRay3MakeWithSegment(ZDRRay3* ray, const ZDRSegment3& segment); // from A, of unit length

inline const ZDRVector3& ZDRRay3Origin(const ZDRRay3& ray)
{
    return ray.origin;
}

inline const ZDRVector3& ZDRRay3Vector(const ZDRRay3& ray)
{
    return ray.direction;
}

// The direction keeps its length.
void ZDRRay3MultMatrix4x4(const ZDRRay3& ray, const ZDRMatrix4x4& m, ZDRRay3* result);

inline void ZDRRay3Invert(ZDRRay3* ray)
{
    ray->direction = -ray->direction;
}
