#pragma once

#include "ZandorRuntime/Math/ZDRVector3.h"

struct ZDRSphere;

struct ZDRTriangle3 {
    ZDRVector3 points[3];
    bool operator==(const ZDRTriangle3&) const = default;
};

inline void ZDRTriangle3Make(ZDRTriangle3* triangle, double x0, double y0, double z0, double x1,
    double y1, double z1, double x2, double y2, double z2)
{
    *triangle = {{{x0, y0, z0}, {x1, y1, z1}, {x2, y2, z2}}};
}

inline void ZDRTriangle3MakeWithPoints(
    ZDRTriangle3* triangle, const ZDRVector3& p0, const ZDRVector3& p1, const ZDRVector3& p2)
{
    *triangle = {{p0, p1, p2}};
}

inline void ZDRTriangle3Copy(const ZDRTriangle3& source, ZDRTriangle3* result)
{
    *result = source;
}

inline const ZDRVector3& ZDRTriangle3PointAtIndex(const ZDRTriangle3& triangle, int index)
{
    return triangle.points[index];
}

// Of unit length, on the side from which the points are seen counter-clockwise.
void ZDRTriangle3Normal(const ZDRTriangle3& triangle, ZDRVector3* normal);

void ZDRTriangle3BoundingBox(
    const ZDRTriangle3& triangle, ZDRVector3* minimum, ZDRVector3* maximum);
void ZDRTriangle3BoundingSphere(const ZDRTriangle3& triangle, ZDRSphere* sphere); // at the centroid

// For a point of the triangle's plane. Edges and corners are inside.
bool ZDRTriangle3ContainsPoint(const ZDRTriangle3& triangle, const ZDRVector3& point);

// The weights of the three points that give the point. False, with zeros, when they cannot be
// found.
bool ZDRTriangle3BarycentricCoordinates(
    const ZDRTriangle3& triangle, const ZDRVector3& point, ZDRVector3* weights);
