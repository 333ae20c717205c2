#pragma once

#include "ZandorRuntime/Math/ZDRPlane.h"
#include "ZandorRuntime/Math/ZDRRay3.h"
#include "ZandorRuntime/Math/ZDRSegment3.h"
#include "ZandorRuntime/Math/ZDRSphere.h"
#include "ZandorRuntime/Math/ZDRTriangle3.h"

#include <cmath>

// Where rays, lines and segments meet planes, triangles, quads, boxes and spheres. Surfaces are hit
// from both sides, nothing has a tolerance, and every `point` may be null.

// A ray or line in the plane does not meet it. A line is given as a ray.
bool ZDRIntersectionRay3Plane(const ZDRRay3& ray, const ZDRPlane& plane, ZDRVector3* point);
bool ZDRIntersectionLinePlane(const ZDRRay3& line, const ZDRPlane& plane, ZDRVector3* point);
bool ZDRIntersectionSegment3Plane(
    const ZDRSegment3& segment, const ZDRPlane& plane, ZDRVector3* point);

// Whether a line meets a triangle, and at which origin + t direction. Rays meet thousands of
// triangles at a time, so this is inline, without square roots and with a division only for a hit.
inline bool ZDRIntersectionLineTriangle3At(
    const ZDRRay3& line, const ZDRTriangle3& triangle, double* t)
{
    using Pair [[gnu::vector_size(16)]] = double;
    const auto& [a, b, c] = triangle.points;
    ZDRVector3 v = c - a, directionV;
    ZDRVector3CrossProduct(line.direction, v, &directionV);
    // From a to b and to the origin, side by side.
    Pair x = Pair{b.x, line.origin.x} - a.x;
    Pair y = Pair{b.y, line.origin.y} - a.y;
    Pair z = Pair{b.z, line.origin.z} - a.z;
    Pair dots = x * directionV.x + y * directionV.y + z * directionV.z;
    double sign = std::copysign(1, dots[0]), size = std::abs(dots[0]), weightU = dots[1] * sign;
    if (!(weightU >= 0 && weightU <= size))
        return false;
    ZDRVector3 u = {x[0], y[0], z[0]}, w = {x[1], y[1], z[1]}, wu;
    ZDRVector3CrossProduct(w, u, &wu);
    double weightV = ZDRVector3Dot(line.direction, wu) * sign;
    if (!(weightV >= 0 && weightU + weightV <= size && size > 0))
        return false;
    *t = ZDRVector3Dot(v, wu) / dots[0];
    return true;
}

// Edges and corners belong to a triangle. The point is written only when it is hit.
inline bool ZDRIntersectionRay3Triangle3(
    const ZDRRay3& ray, const ZDRTriangle3& triangle, ZDRVector3* point)
{
    double t;
    if (!ZDRIntersectionLineTriangle3At(ray, triangle, &t) || t < 0)
        return false;
    if (point)
        *point = ray.origin + ray.direction * t;
    return true;
}

bool ZDRIntersectionLineTriangle3(
    const ZDRRay3& line, const ZDRTriangle3& triangle, ZDRVector3* point);
bool ZDRIntersectionSegment3Triangle3(
    const ZDRSegment3& segment, const ZDRTriangle3& triangle, ZDRVector3* point);

// The corners of a flat quad in order around it. The point is written as soon as the quad's plane
// is met, also when that is beside the quad.
bool ZDRIntersectsRay3Quad(const ZDRRay3& ray, const ZDRVector3& p1, const ZDRVector3& p2,
    const ZDRVector3& p3, const ZDRVector3& p4, ZDRVector3* point);
bool ZDRIntersectsSegment3Quad(const ZDRSegment3& segment, const ZDRVector3& p1,
    const ZDRVector3& p2, const ZDRVector3& p3, const ZDRVector3& p4, ZDRVector3* point);

// Whether a face of the box is met: a segment wholly inside meets none. The point lies on one of
// the faces met, not always the nearest.
bool ZDRIntersectsRay3BoundingBox(
    const ZDRRay3& ray, const ZDRVector3& minimum, const ZDRVector3& maximum);
bool ZDRIntersectsSegment3BoundingBox(const ZDRSegment3& segment, const ZDRVector3& minimum,
    const ZDRVector3& maximum, ZDRVector3* point);

// The box's surface belongs to it.
bool ZDRBoundingBoxContainsPoint(
    const ZDRVector3& minimum, const ZDRVector3& maximum, const ZDRVector3& point);
bool ZDRBoundingBoxContainsSegment3(
    const ZDRVector3& minimum, const ZDRVector3& maximum, const ZDRSegment3& segment);

// The number of points where the sphere's surface is met; a tangent counts once. The ray, whose
// direction has unit length, gives the nearest one first. The segment gives the point where its
// line enters as the first and where it leaves as the second, each only if it lies on the segment.
int ZDRIntersectionRay3Sphere(
    const ZDRRay3& ray, const ZDRSphere& sphere, ZDRVector3* first, ZDRVector3* second);
int ZDRIntersectionSegment3Sphere(
    const ZDRSegment3& segment, const ZDRSphere& sphere, ZDRVector3* first, ZDRVector3* second);
