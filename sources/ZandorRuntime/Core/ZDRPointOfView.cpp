/*
 * Derives projection matrices, frustum planes and mirror reflections from nodes, and builds a
 * camera that fits a scene. Points are row vectors here: translations sit in m[12] to m[14], and
 * in a product the left matrix acts first. A node's projection is worked out on a copy of the
 * infos of its camera or light: first the depth range is fitted, then the matrix is computed, and
 * last it is clipped at the mirror. The default camera is placed in world space and then brought
 * into the space of the root.
 */
#include "ZandorRuntime/Core/ZDRPointOfView.h"

#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRLight.h"

#include <algorithm>
#include <cmath>

bool ZDRNodeGetProjectionInfos(ZDRNode* node, ZDRProjectionInfos* infos)
{
    if (ZDRCamera* camera = ZDRNodeGetCamera(node)) {
        *infos = camera->projectionInfos;
        return true;
    }
    ZDRLight* light = ZDRNodeGetLight(node);
    return light && ZDRLightGetProjectionInfo(light, infos);
}

// The plane of the mirror in the space of the point of view, which is behind it.
static ZDRPlane mirrorInViewSpace(ZDRNode* node, ZDRScene* scene, ZDRNode* mirror)
{
    ZDRVector3 up;
    ZDRPlane plane;
    ZDRSceneGetUpAxis(scene, &up);
    ZDRComputeMirrorPlane(mirror, up, &plane);
    const double* m = ZDRNodeGetWorldMatrix(node).m;
    // The world matrix takes view points to world points, so multiplying it by the plane gives the
    // plane in view space without an inverse. The new d is the signed distance of the point of
    // view. For an unrotated node at height 5 over the plane y = 0, d is 5, and the plane is
    // turned round to (0, -1, 0, -5), so that the far side of the mirror is the positive one.
    auto row = [&](int i) { return m[i] * plane.a + m[i + 1] * plane.b + m[i + 2] * plane.c; };
    ZDRPlane inViewSpace{row(0), row(4), row(8), row(12) + plane.d};
    if (inViewSpace.d > 0)
        ZDRPlaneNeg(&inViewSpace);
    return inViewSpace;
}

bool ZDRNodeGetProjectionMatrix(ZDRNode* node, const ZDRVector4* viewport, bool fitZRange,
    ZDRScene* scene, ZDRNode* mirror, ZDRMatrix4x4* matrix, double* zNear, double* zFar)
{
    ZDRProjectionInfos infos;
    if (!ZDRNodeGetProjectionInfos(node, &infos))
        return false;
    if (fitZRange || infos.flags & kZDRProjectionAutomaticZRange)
        ZDRAdjustZRangeOfProjectionInfos(&infos, node, scene);
    if (zNear)
        *zNear = infos.zNear;
    if (zFar)
        *zFar = infos.zFar;
    *matrix = ZDRProjectionInfosGetMatrix(&infos, viewport);
    // Changes the matrix alone: zNear and zFar still report the distances from before the
    // clipping. The scene is needed for its up axis.
    if (mirror && scene)
        ModifyProjectionMatrix(matrix, mirrorInViewSpace(node, scene, mirror));
    return true;
}

// The default camera

static constexpr double kDefaultFieldOfView = 45;
// 1 / tan(22.5 degrees), for half of the field of view above. The two must change together, or the
// box no longer fits.
static constexpr double kInverseTangentOfHalf = 2.414213562373095;

namespace {

struct Placement {
    ZDRVector3 eye;
    double zNear, zFar;
};

} // namespace

// In front of the box, as far away as its sides need to fit the field of view.
static Placement placeInFrontOf(const ZDRAABB& box, const ZDRVector3& up)
{
    const ZDRVector3& half = box.halfExtents;
    double k = kInverseTangentOfHalf;
    bool looksAlongZ = up.y != 0 || up.x != 0;
    // The gap runs from the eye to the front face of the box. With half extents (1, 2, 3) and y up
    // it is 2 * 2.414 = 4.83, the eye stands 3 + 4.83 = 7.83 from the center, and the farthest
    // corner is |(1, 2, 10.83)| = 11.06 away.
    double gap = std::max(half.x * k, (looksAlongZ ? half.y : half.z) * k);
    double depth = looksAlongZ ? half.z : half.y;
    double side = looksAlongZ ? half.y : half.z;
    ZDRVector3 away =
        looksAlongZ ? ZDRVector3{0, 0, depth + gap} : ZDRVector3{0, -(depth + gap), 0};
    double farCorner = ZDRVector3Length(ZDRVector3{half.x, side, gap + 2 * depth});
    return {box.center + away, gap, farCorner};
}

// At most a range that the depth buffer can tell apart, around the same middle.
static void widenRange(Placement* placement)
{
    if (placement->zNear == 0 || placement->zFar == 0)
        return;
    float ratio = float(placement->zFar / placement->zNear);
    if (ratio >= 250)
        return;
    // Keeps the product of near and far. For 4 and 40 the ratio is 10 and the scale 0.2, which
    // gives 0.8 and 200, a ratio of 250.
    float scale = std::sqrt(ratio / 250);
    placement->zFar /= scale;
    placement->zNear *= scale;
}

static void turnAboutCenter(ZDRMatrix4x4* matrix, const ZDRVector3& center, const ZDRVector3& up)
{
    bool isZUp = up.y == 0 && up.z != 0;
    ZDRMatrix4x4 there, turn, back;
    ZDRMatrix4x4MakeTranslation(&there, center * -1);
    ZDRMatrix4x4MakeEulerRotation(
        &turn, isZUp ? ZDRVector3{-M_PI / 8, 0, M_PI / 4} : ZDRVector3{-M_PI / 8, M_PI / 4, 0});
    ZDRMatrix4x4MakeTranslation(&back, center);
    // The turn has to happen between the two translations: so the camera swings about the center
    // of the box and keeps its distance from it.
    for (const ZDRMatrix4x4& step : {there, turn, back})
        ZDRMatrix4x4Mult(*matrix, step, matrix);
}

HBRef<ZDRNode> ZDRCreateDefaultCameraNode(ZDRScene* scene, bool withMargin)
{
    ZDRNode* root = ZDRSceneGetRootNode(scene);
    ZDRAABB box;
    if (!root || !ZDRNodeGetBoundingBoxOmittingFloor(root, &box))
        return nullptr;
    const ZDRMatrix4x4& rootMatrix = ZDRTransformsGetMatrix(ZDRNodeGetTransform(root));
    ZDRAABBXFormMatrix4x4(box, rootMatrix, &box);
    if (withMargin)
        box.halfExtents = box.halfExtents * 1.2;

    ZDRVector3 up;
    ZDRSceneGetUpAxis(scene, &up);
    if (up == ZDRVector3{0, 0, 0})
        up = {0, 1, 0};
    Placement placement = placeInFrontOf(box, up);
    ZDRMatrix4x4 matrix;
    ZDRMatrix4x4MakeLookAt(&matrix, placement.eye, box.center, up);
    // Look-at takes world points to the camera, while a node needs the way from the camera to the
    // world.
    ZDRMatrix4x4Invert(matrix, &matrix);
    if (withMargin)
        turnAboutCenter(&matrix, box.center, up);
    // The node will stand under the root, whose matrix is then applied after its own. With a root
    // shifted by 10 along x, a camera at x = 12 in the world gets x = 2.
    ZDRMatrix4x4 intoRoot = kZDRMatrix4x4Identity;
    ZDRMatrix4x4Invert(rootMatrix, &intoRoot);
    ZDRMatrix4x4Mult(matrix, intoRoot, &matrix);

    auto node = ZDRNodeCreate();
    auto camera = ZDRCameraCreate();
    ZDRNodeSetCamera(node, camera);
    ZDRNodeSetName(node, "default camera"_hb);
    ZDRTransformsSetTransformMatrix(ZDRNodeGetTransform(node), matrix);
    widenRange(&placement);
    ZDRProjectionInfosSetYFov(&camera->projectionInfos, kDefaultFieldOfView);
    ZDRProjectionInfosSetZFar(&camera->projectionInfos, placement.zFar);
    ZDRProjectionInfosSetZNear(&camera->projectionInfos, placement.zNear);
    return node;
}

// Planes

bool ZDRComputeFrustumPlanesFromNode(ZDRNode* node, const ZDRVector4& viewport, ZDRPlane* planes)
{
    ZDRCamera* camera = ZDRNodeGetCamera(node);
    if (!camera)
        return false;
    ZDRMatrix4x4 world, view;
    ZDRNodeComputeWorldMatrix(node, &world);
    ZDRVector3 eye, front, up;
    ZDRMatrix4x4GetTranslation(world, &eye);
    ZDRVector3RotateAndScale(ZDRCameraGetFrontDirection(camera), world, &front);
    ZDRVector3RotateAndScale(ZDRCameraGetUpDirection(camera), world, &up);
    ZDRMatrix4x4MakeLookAt(&view, eye, eye + front, up);
    // This writes the computed matrix into the camera's own infos, unless a custom one is set.
    // Near and far are the stored distances, not fitted to the scene.
    ZDRMatrix4x4Mult(view, ZDRProjectionInfosGetMatrix(&camera->projectionInfos, &viewport), &view);
    ZDRExtractFrustumPlanesFromMVP(view, planes);
    return true;
}

void ZDRExtractFrustumPlanesFromMVP(const ZDRMatrix4x4& matrix, ZDRPlane* planes)
{
    // Inside the view, x, y and z lie between -w and w. As points are rows, a coordinate belongs
    // to a column of the matrix: the right plane is w - x >= 0, column 3 minus column 0.
    static constexpr struct {
        int column;
        double sign;
    } sides[] = {{0, -1}, {0, 1}, {1, 1}, {1, -1}, {2, -1}, {2, 1}};
    const double* m = matrix.m;
    for (auto [column, sign] : sides) {
        *planes = {m[3] + sign * m[column], m[7] + sign * m[4 + column],
            m[11] + sign * m[8 + column], m[15] + sign * m[12 + column]};
        ZDRPlaneNormalize(planes++);
    }
}

void ZDRComputeMirrorPlane(ZDRNode* node, const ZDRVector3& normal, ZDRPlane* plane)
{
    const ZDRMatrix4x4& world = ZDRNodeGetWorldMatrix(node);
    ZDRVector3 point, worldNormal;
    ZDRVector3MultMatrix4x4({0, 0, 0}, world, &point);
    ZDRVector3RotateAndScale(normal, world, &worldNormal);
    // The world matrix may scale the direction, and the reflection below holds for a unit normal
    // only.
    ZDRVector3Normalize(&worldNormal);
    ZDRPlaneMakeWithVectors(plane, point, worldNormal);
}

void ZDRComputeMirrorMatrix(ZDRScene* scene, ZDRNode* mirror, ZDRMatrix4x4* matrix)
{
    ZDRVector3 up;
    ZDRSceneGetUpAxis(scene, &up);
    ZDRPlane plane;
    ZDRComputeMirrorPlane(mirror, up, &plane);
    // A point p goes to p - 2 * (n . p + d) * n. For the plane y = 2, d is -2, so y is negated and
    // shifted by 4: 5 becomes -1.
    auto [a, b, c, d] = plane;
    *matrix = {{
        1 - 2 * a * a,
        -2 * a * b,
        -2 * a * c,
        0, //
        -2 * a * b,
        1 - 2 * b * b,
        -2 * b * c,
        0, //
        -2 * a * c,
        -2 * b * c,
        1 - 2 * c * c,
        0, //
        -2 * a * d,
        -2 * b * d,
        -2 * c * d,
        1,
    }};
}
