/*
 * Computes normals, bounds and point positions for triangles. The point tests work with the two
 * sides that leave the first corner, and with the point measured from that corner.
 */
#include "ZandorRuntime/Math/ZDRTriangle3.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Math/ZDRGaussianSolve.h"
#include "ZandorRuntime/Math/ZDRSphere.h"

#include <algorithm>
#include <cmath>

static ZDRVector3 cross(const ZDRVector3& a, const ZDRVector3& b)
{
    ZDRVector3 result;
    ZDRVector3CrossProduct(a, b, &result);
    return result;
}

void ZDRTriangle3Normal(const ZDRTriangle3& triangle, ZDRVector3* normal)
{
    const auto& p = triangle.points;
    *normal = cross(p[1] - p[0], p[2] - p[0]);
    ZDRVector3Normalize(normal);
}

void ZDRTriangle3BoundingBox(const ZDRTriangle3& triangle, ZDRVector3* minimum, ZDRVector3* maximum)
{
    const auto& p = triangle.points;
    // The extremes are copies, so either output may be a corner of the triangle itself.
    auto [minX, maxX] = std::minmax({p[0].x, p[1].x, p[2].x});
    auto [minY, maxY] = std::minmax({p[0].y, p[1].y, p[2].y});
    auto [minZ, maxZ] = std::minmax({p[0].z, p[1].z, p[2].z});
    *minimum = {minX, minY, minZ};
    *maximum = {maxX, maxY, maxZ};
}

void ZDRTriangle3BoundingSphere(const ZDRTriangle3& triangle, ZDRSphere* sphere)
{
    const auto& p = triangle.points;
    // Simple, but not the smallest sphere: for (0, 0), (6, 0) and (0, 3) in a plane the radius is
    // about 4.12, where 3.35 would do.
    ZDRVector3 center = (p[0] + p[1] + p[2]) / 3;
    *sphere = {center,
        std::max({ZDRVector3Length(p[0] - center), ZDRVector3Length(p[1] - center),
            ZDRVector3Length(p[2] - center)})};
}

bool ZDRTriangle3ContainsPoint(const ZDRTriangle3& triangle, const ZDRVector3& point)
{
    const auto& p = triangle.points;
    ZDRVector3 u = p[1] - p[0], v = p[2] - p[0], w = point - p[0];
    ZDRVector3 vw = cross(v, w), uw = cross(u, w), uv = cross(u, v);
    // The signs tell whether the point lies on the inner side of the two edges through the first
    // corner.
    if (ZDRVector3Dot(vw, -uv) < 0 || ZDRVector3Dot(uw, uv) < 0)
        return false;
    double area = ZDRVector3Length(uv); // 0: the comparison with NaN or infinity fails
    // The two quotients are the weights of the second and third corners. With sides (4, 0, 0) and
    // (0, 4, 0), the point (1, 1, 0) has 4 / 16 twice, a sum of 0.5 and inside; (3, 3, 0) has 1.5
    // and is outside.
    return ZDRVector3Length(vw) / area + ZDRVector3Length(uw) / area <= 1;
}

bool ZDRTriangle3BarycentricCoordinates(
    const ZDRTriangle3& triangle, const ZDRVector3& point, ZDRVector3* weights)
{
    // Three equations for the coordinates, and one more: the sum of the weights is 1. Measured from
    // a corner, in lengths of the longest side, triangles of all sizes are alike to the solver.
    const auto& p = triangle.points;
    double size = std::max({ZDRVector3Length(p[1] - p[0]), ZDRVector3Length(p[2] - p[0]),
        ZDRVector3Length(p[2] - p[1])});
    // All corners coincide; dividing by 1 keeps NaN out of the equations.
    if (size == 0)
        size = 1;
    ZDRVector3 u = (p[1] - p[0]) / size, v = (p[2] - p[0]) / size, w = (point - p[0]) / size;
    // Each group of four is x, y, z and the 1 for the sum: first the three corners, then the
    // point.
    double equations[16] = {0, 0, 0, 1, u.x, u.y, u.z, 1, v.x, v.y, v.z, 1, w.x, w.y, w.z, 1};
    double solution[3];
    bool solved = ZDRGaussianSolve(equations, 4, 3, solution);
    if (!solved)
        ZDRLogWarn("ZDRTriangle3BarycentricCoordinates: unable to solve the equation");
    ZDRVector3MakeWithBuffer(weights, solution);
    return solved;
}
