/*
 * Holds the values behind a projection and computes the matrix from them when it is asked for. A
 * flag decides between the computed matrix and a custom one, and both live in the same field, so a
 * computation overwrites what was there. Setting a value that shapes the matrix drops the custom
 * one. Two further steps adapt a projection to a scene: one fits the depth range before the matrix
 * is computed, the other tilts the near plane of a finished matrix.
 */
#include "ZandorRuntime/Core/ZDRProjectionInfos.h"

#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <algorithm>
#include <cmath>
#include <numeric>

double ZDRProjectionInfosGetXFov(const ZDRProjectionInfos* infos)
{
    return infos->xFov;
}

double ZDRProjectionInfosGetYFov(const ZDRProjectionInfos* infos)
{
    return infos->yFov;
}

double ZDRProjectionInfosGetZNear(const ZDRProjectionInfos* infos)
{
    return infos->zNear;
}

double ZDRProjectionInfosGetZFar(const ZDRProjectionInfos* infos)
{
    return infos->zFar;
}

double ZDRProjectionInfosGetOrthographicScale(const ZDRProjectionInfos* infos)
{
    return infos->orthographicScale;
}

double ZDRProjectionInfosGetAspectRatio(const ZDRProjectionInfos* infos)
{
    return infos->aspectRatio;
}

bool ZDRProjectionInfosGetOrtho(const ZDRProjectionInfos* infos)
{
    return infos->flags & kZDRProjectionOrthographic;
}

static void setParameter(ZDRProjectionInfos* infos, double ZDRProjectionInfos::*field, double value)
{
    infos->*field = value;
    // Without this the custom matrix would go on hiding the new value.
    infos->flags &= uint8_t(~kZDRProjectionCustomMatrix);
}

void ZDRProjectionInfosSetXFov(ZDRProjectionInfos* infos, double degrees)
{
    setParameter(infos, &ZDRProjectionInfos::xFov, degrees);
}

void ZDRProjectionInfosSetYFov(ZDRProjectionInfos* infos, double degrees)
{
    setParameter(infos, &ZDRProjectionInfos::yFov, degrees);
}

void ZDRProjectionInfosSetZNear(ZDRProjectionInfos* infos, double distance)
{
    setParameter(infos, &ZDRProjectionInfos::zNear, distance);
}

void ZDRProjectionInfosSetZFar(ZDRProjectionInfos* infos, double distance)
{
    setParameter(infos, &ZDRProjectionInfos::zFar, distance);
}

void ZDRProjectionInfosSetOrthographicScale(ZDRProjectionInfos* infos, double scale)
{
    setParameter(infos, &ZDRProjectionInfos::orthographicScale, scale);
}

void ZDRProjectionInfosSetAspectRatio(ZDRProjectionInfos* infos, double ratio)
{
    infos->aspectRatio = ratio;
}

void ZDRProjectionInfosSetOrtho(ZDRProjectionInfos* infos, bool orthographic)
{
    // Both bits are cleared first, so that false switches back to perspective. The flag for the
    // automatic range stays.
    infos->flags &= uint8_t(~(kZDRProjectionOrthographic | kZDRProjectionCustomMatrix));
    infos->flags |= orthographic ? kZDRProjectionOrthographic : 0;
}

static void computeOrthographic(ZDRProjectionInfos* infos, const ZDRVector4* viewport)
{
    double halfWidth = infos->orthographicScale, halfHeight = infos->orthographicScale;
    // The scale spans the shorter side. With a scale of 2, a viewport of 1600 x 800 shows 4 to
    // each side and 2 up and down; 800 x 1600 shows 2 and 4.
    float aspect = viewport && viewport->w != 0 ? float(viewport->z / viewport->w) : 1;
    if (aspect > 1)
        halfWidth *= aspect;
    else
        halfHeight /= aspect;
    ZDRMatrix4x4MakeOrtho(
        &infos->matrix, -halfWidth, halfWidth, -halfHeight, halfHeight, infos->zNear, infos->zFar);
}

// One angle spans its axis, and the other axis follows the shape of the viewport.
static void computePerspective(ZDRProjectionInfos* infos, const ZDRVector4* viewport)
{
    double aspect = viewport && viewport->w != 0 ? viewport->z / viewport->w : 1;
    double x = infos->xFov, y = infos->yFov;
    if (x == 0 && y == 0)
        y = 60;
    if (x != 0 && y != 0) {
        // Keeps the angle that leaves both visible in full. For 90 by 60 degrees the tangents have
        // a ratio of 1.73; in a 4:3 viewport that is wider than 1.33, so x stays and the height
        // grows to about 74 degrees.
        bool isWider = std::tan(M_PI * x / 360) / std::tan(M_PI * y / 360) > aspect;
        (isWider ? y : x) = 0;
    }
    ZDRMatrix4x4MakePerspective(&infos->matrix, x, y, infos->zNear, infos->zFar);
    // m[0] scales x and m[5] scales y. With a vertical angle and a 2:1 viewport m[0] is halved, so
    // that twice the width fits in.
    if (x == 0)
        infos->matrix.m[0] /= aspect;
    else
        infos->matrix.m[5] *= aspect;
}

const ZDRMatrix4x4& ZDRProjectionInfosGetMatrix(
    ZDRProjectionInfos* infos, const ZDRVector4* viewport)
{
    // The result refers to the field inside infos: the next call for another viewport changes it,
    // so copy it to keep it.
    if (infos->flags & kZDRProjectionCustomMatrix)
        return infos->matrix;
    if (infos->flags & kZDRProjectionOrthographic)
        computeOrthographic(infos, viewport);
    else
        computePerspective(infos, viewport);
    return infos->matrix;
}

void ZDRProjectionInfosSetMatrix(ZDRProjectionInfos* infos, const ZDRMatrix4x4& matrix)
{
    infos->matrix = matrix;
    infos->flags |= kZDRProjectionCustomMatrix;
}

bool ZDRProjectionInfosApplyAspectRatioOnProjectionMatrix(
    const ZDRProjectionInfos*, const ZDRVector2&, ZDRMatrix4x4*)
{
    return false;
}

void ZDRAdjustZRangeOfProjectionInfos(ZDRProjectionInfos* infos, ZDRNode* node, ZDRScene* scene)
{
    ZDRNode* root = scene ? ZDRSceneGetRootNode(scene) : nullptr;
    ZDRAABB box;
    if (!root || !ZDRNodeGetBoundingBox(root, true, &box))
        return;
    ZDRVector3 corners[8];
    ZDRAABBComputeCorners(box, &ZDRNodeGetWorldMatrix(root), corners, 0);

    // Distances from the node in its own units, which a parent may have scaled.
    ZDRMatrix4x4 view = kZDRMatrix4x4Identity;
    ZDRMatrix4x4Invert(ZDRNodeGetWorldMatrix(node), &view);
    double nearest = INFINITY, farthest = -INFINITY;
    for (ZDRVector3 corner : corners) {
        ZDRVector3MultMatrix4x4(corner, view, &corner);
        nearest = std::min(nearest, -corner.z);
        farthest = std::max(farthest, -corner.z);
    }
    // The view looks along -z, so distances are negated z. With a near plane of 1 and a scene from
    // 50 to 80 away, the range becomes 49.9999 to 80.0001. When the scene reaches behind the node,
    // near stays 1. The old zFar plays no part.
    infos->zNear = std::max(infos->zNear, nearest - 0.0001);
    infos->zFar = std::max(farthest, infos->zNear) + 0.0001;
    infos->zFar =
        std::min(infos->zFar, infos->zNear * 20000); // what the depth buffer can tell apart
}

// Of the far plane, the corner stays where it is that lies farthest in front of the clip plane.
void ModifyProjectionMatrix(ZDRMatrix4x4* matrix, const ZDRPlane& plane)
{
    const double column[] = {plane.a, plane.b, plane.c, plane.d};
    ZDRMatrix4x4 inverse = kZDRMatrix4x4Identity;
    ZDRMatrix4x4Invert(*matrix, &inverse);
    double projected[4];
    // The plane in clip space. The sum below is its value at the corner of the far plane, (+-1,
    // +-1, 1, 1), that lies farthest on its positive side.
    for (int i = 0; i < 4; i++)
        projected[i] = std::inner_product(column, column + 4, inverse.m + 4 * i, 0.0);
    double distance = std::abs(projected[0]) + std::abs(projected[1]) + projected[2] + projected[3];
    if (distance <= 0)
        return; // all of the view is behind it
    // The new depth is 2 * plane / distance - w: it is -w on the plane, where clipping starts, and
    // w at the chosen corner. The columns for x, y and w stay, so the picture does not shift. The
    // length of the plane's normal cancels out, but its sign matters.
    for (int i = 0; i < 4; i++)
        matrix->m[4 * i + 2] = 2 * column[i] / distance - matrix->m[4 * i + 3];
}
