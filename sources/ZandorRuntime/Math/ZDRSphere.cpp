/*
 * Tests what lies in a sphere, merges two spheres and transforms them.
 */
#include "ZandorRuntime/Math/ZDRSphere.h"

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRSegment3.h"

#include <algorithm>

bool ZDRSphereContainsPoint(const ZDRSphere& sphere, const ZDRVector3& point)
{
    return sphere.radius >= ZDRVector3Length(point - sphere.center);
}

bool ZDRSphereContainsSegment3(const ZDRSphere& sphere, const ZDRSegment3& segment)
{
    // The ends are enough, since a sphere is convex.
    return ZDRSphereContainsPoint(sphere, segment.a) && ZDRSphereContainsPoint(sphere, segment.b);
}

void ZDRSphereMakeByMergingSpheres(ZDRSphere* result, const ZDRSphere& a, const ZDRSphere& b)
{
    ZDRVector3 fromBToA = a.center - b.center;
    double distance = ZDRVector3Length(fromBToA);
    // An empty sphere yields to the other, and one that encloses the other is the result itself.
    // Concentric spheres end in one of these two branches, so the division by the distance below
    // never meets 0.
    if (a.radius < 0 || b.radius > a.radius + distance) {
        *result = b;
    } else if (b.radius < 0 || a.radius >= b.radius + distance) {
        *result = a;
    } else {
        // Between the two points that lie farthest apart.
        ZDRVector3 direction = fromBToA / distance;
        // Unit spheres at x = 0 and x = 4 give p = 5 and q = -1, hence the center 2 and the radius
        // 3.
        ZDRVector3 p = b.center - direction * b.radius, q = a.center + direction * a.radius;
        *result = {(p + q) * 0.5, ZDRVector3Length(q - p) / 2};
    }
}

void ZDRSphereXFormMatrix4x4(const ZDRSphere& sphere, const ZDRMatrix4x4& m, ZDRSphere* result)
{
    ZDRVector3 center, scale;
    ZDRVector3MultMatrix4x4(sphere.center, m, &center);
    ZDRMatrix4x4GetScale(m, &scale);
    float factor = float(std::max({scale.x, scale.y, scale.z}));
    *result = {center, sphere.radius * factor};
}
