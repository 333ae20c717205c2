#pragma once

#include "ZandorRuntime/Math/ZDRVector3.h"

struct ZDRTriangle3;

// The points with a x + b y + c z + d = 0. The normal (a, b, c) points to the positive side; when
// it has unit length, the expression is the signed distance of a point.
struct ZDRPlane {
    double a = 0, b = 0, c = 0, d = 0;
    bool operator==(const ZDRPlane&) const = default;

    ZDRVector3 normal() const { return {a, b, c}; }
};

inline void ZDRPlaneMake(ZDRPlane* plane, double a, double b, double c, double d)
{
    *plane = {a, b, c, d};
}

inline void ZDRPlaneMakeWithNormal(ZDRPlane* plane, const ZDRVector3& normal, double d)
{
    *plane = {normal.x, normal.y, normal.z, d};
}

// Through a point. The normal is taken as it is.
inline void ZDRPlaneMakeWithVectors(
    ZDRPlane* plane, const ZDRVector3& point, const ZDRVector3& normal)
{
    *plane = {normal.x, normal.y, normal.z, -ZDRVector3Dot(point, normal)};
}

// With unit normal, on the side from which the points are seen counter-clockwise. Points in one
// line give zeros and false.
bool ZDRPlaneMakeWithPoints(
    ZDRPlane* plane, const ZDRVector3& p1, const ZDRVector3& p2, const ZDRVector3& p3);
bool ZDRPlaneMakeWithTriangle(ZDRPlane* plane, const ZDRTriangle3& triangle);

inline bool ZDRPlaneIsEqualToPlane(const ZDRPlane& a, const ZDRPlane& b)
{
    return &a == &b || a == b;
}

void ZDRPlaneNormalize(ZDRPlane* plane); // the normal must not be zero

inline void ZDRPlaneNeg(ZDRPlane* plane)
{
    *plane = {-plane->a, -plane->b, -plane->c, -plane->d};
}

// The nearest point of a normalized plane.
void ZDRPlaneProjectVector3(const ZDRPlane& plane, const ZDRVector3& point, ZDRVector3* result);
