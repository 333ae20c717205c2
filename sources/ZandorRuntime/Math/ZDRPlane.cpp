/*
 * Builds planes from points or triangles, brings them to unit normals and projects points onto
 * them.
 */
#include "ZandorRuntime/Math/ZDRPlane.h"

#include "ZandorRuntime/Math/ZDRTriangle3.h"

bool ZDRPlaneMakeWithPoints(
    ZDRPlane* plane, const ZDRVector3& p1, const ZDRVector3& p2, const ZDRVector3& p3)
{
    ZDRVector3 normal;
    ZDRVector3CrossProduct(p2 - p1, p3 - p1, &normal);
    double length = ZDRVector3Length(normal);
    // Only an exact zero is caught; points nearly in one line still give a plane, with a normal
    // that depends on rounding.
    if (length == 0) {
        *plane = {};
        return false;
    }
    ZDRPlaneMakeWithVectors(plane, p1, normal / length);
    return true;
}

bool ZDRPlaneMakeWithTriangle(ZDRPlane* plane, const ZDRTriangle3& triangle)
{
    return ZDRPlaneMakeWithPoints(
        plane, triangle.points[0], triangle.points[1], triangle.points[2]);
}

void ZDRPlaneNormalize(ZDRPlane* plane)
{
    // d is divided as well, so that the plane keeps its points: (0, 0, 2, -4) becomes (0, 0, 1,
    // -2), and both mean z = 2.
    double length = ZDRVector3Length(plane->normal());
    *plane = {plane->a / length, plane->b / length, plane->c / length, plane->d / length};
}

void ZDRPlaneProjectVector3(const ZDRPlane& plane, const ZDRVector3& point, ZDRVector3* result)
{
    ZDRVector3 normal = plane.normal();
    ZDRVector3Normalize(&normal);
    *result = point - normal * (ZDRVector3Dot(point, normal) + plane.d);
}
