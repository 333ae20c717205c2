/*
 * Checks how a camera turns its values into a projection matrix, how it is archived, and how views
 * are placed in a scene. The first tests put values or a whole matrix into projection infos, by
 * setter or by address, and compare what the getter returns. The later ones build a small scene
 * with makeScene and makeCameraNode and ask for depth ranges, default cameras, frustum planes and
 * mirror matrices. Nodes from makeCameraNode are not rotated, so they look down negative z.
 */
#include "ZandorRuntime/Core/ZDRCamera.h"

#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRPointOfView.h"
#include "ZandorRuntime/Math/MathMatchers.h"

#include <algorithm>

static HBRef<ZDRNode> makeNode(const ZDRVector3& position)
{
    auto node = ZDRNodeCreate();
    ZDRTransformsSetPosition(ZDRNodeGetTransform(node), position);
    return node;
}

static HBRef<ZDRNode> makeCameraNode(const ZDRVector3& position)
{
    auto node = makeNode(position);
    // The reference from ZDRCameraCreate ends with this statement, so the node has to hold the
    // camera itself.
    ZDRNodeSetCamera(node, ZDRCameraCreate().get());
    return node;
}

namespace {

// Angles are in degrees, and 0 leaves an angle unset. For a perspective view the elements are 1 /
// tan(angle / 2), adjusted on one axis for the viewport's shape.
struct ProjectionCase {
    const char* name;
    bool isOrthographic;
    double xFov, yFov, scale, width, height; // a height of 0: no viewport
    double element0, element5;
};

class Projection : public testing::TestWithParam<ProjectionCase> { };

} // namespace

TEST_P(Projection, FollowsTheViewport)
{
    const ProjectionCase& c = GetParam();
    ZDRProjectionInfos infos;
    ZDRProjectionInfosSetOrtho(&infos, c.isOrthographic);
    ZDRProjectionInfosSetXFov(&infos, c.xFov);
    ZDRProjectionInfosSetYFov(&infos, c.yFov);
    ZDRProjectionInfosSetOrthographicScale(&infos, c.scale);
    ZDRVector4 viewport{0, 0, c.width, c.height};
    auto& matrix = ZDRProjectionInfosGetMatrix(&infos, c.height ? &viewport : nullptr);
    EXPECT_NEAR(matrix.m[0], c.element0, 1e-7);
    EXPECT_NEAR(matrix.m[5], c.element5, 1e-7);
}

// With both angles set, the one that shows more wins. At 200 by 100, 90 degrees across would give
// 1 and 2, while 60 degrees upright gives the smaller 0.8660254 and 1.7320508. With neither set,
// 60 degrees upright applies. An orthographic scale is half the extent of the shorter side: 2 at
// 300 by 100 gives 1 / 2 upright and 1 / (2 * 3) across.
INSTANTIATE_TEST_SUITE_P(ZDRProjectionInfos, Projection,
    testing::Values( //
        ProjectionCase{"Default", false, 0, 0, 1, 200, 100, 0.8660254, 1.7320508},
        ProjectionCase{"HorizontalAngleGoverns", false, 90, 60, 1, 100, 100, 1, 1},
        ProjectionCase{"VerticalAngleGoverns", false, 90, 60, 1, 200, 100, 0.8660254, 1.7320508},
        ProjectionCase{"OnlyHorizontal", false, 90, 0, 1, 200, 100, 1, 2},
        ProjectionCase{"Wide", true, 0, 0, 2, 300, 100, 1 / 6.0, 0.5},
        ProjectionCase{"Tall", true, 0, 0, 2, 100, 300, 0.5, 1 / 6.0},
        ProjectionCase{"NoViewport", true, 0, 0, 2, 0, 0, 0.5, 0.5}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRProjectionInfos, UsesACustomMatrixUntilAValueIsSet)
{
    ZDRProjectionInfos infos;
    auto matrix = ZDRMatrix4x4{{2}};
    ZDRProjectionInfosSetMatrix(&infos, matrix);
    // The aspect ratio leaves a custom matrix in force, whereas the near distance set below puts
    // the computed one back.
    ZDRProjectionInfosSetAspectRatio(&infos, 2);
    EXPECT_EQ(ZDRProjectionInfosGetMatrix(&infos, nullptr), matrix);
    ZDRProjectionInfosSetZNear(&infos, 2);
    EXPECT_NE(ZDRProjectionInfosGetMatrix(&infos, nullptr), matrix);
}

TEST(ZDRProjectionInfos, ClipsAtAPlaneInViewSpace)
{
    ZDRProjectionInfos infos;
    ZDRVector4 viewport{0, 0, 200, 100};
    auto matrix = ZDRProjectionInfosGetMatrix(&infos, &viewport);
    // The plane -z - 3 = 0 lies 3 units ahead and keeps what is farther away: z = -5 gives 2, z =
    // -1 gives -2.
    ModifyProjectionMatrix(&matrix, {0, 0, -1, -3});
    ZDRVector3 projected;
    ASSERT_TRUE(ZDRMatrix4x4Project(matrix, {1, 0.5, -3}, &projected));
    // The point lies on the plane, so its depth is -1, the near end. The other axes are untouched:
    // 0.8660254 * 1 / 3 and 1.7320508 * 0.5 / 3 both give 0.2886751.
    EXPECT_TRUE(isNear(projected, {0.2886751, 0.2886751, -1}, 1e-6));
}

TEST(ZDRCamera, WritesItsMatrixAndValuesByAddress)
{
    auto camera = ZDRCameraCreate();
    ZDRProjectionInfos* infos = ZDRCameraGetProjectionInfosPtr(camera);
    auto matrix = ZDRMatrix4x4{{2}};
    ZDRSetValue(camera, &infos->matrix, &matrix, sizeof matrix);
    EXPECT_EQ(ZDRProjectionInfosGetMatrix(infos, nullptr), matrix);
    double angle = 90;
    // Writing an angle by address has to drop the custom matrix just as a setter does; otherwise
    // element 5 would still be 0.
    ZDRSetValue(camera, &infos->yFov, &angle, sizeof angle);
    EXPECT_NEAR(ZDRProjectionInfosGetMatrix(infos, nullptr).m[5], 1, 1e-12);
}

static void countNotification(
    HBNotificationCenter*, HBObject* observer, HBString*, const void*, HBObject* payload)
{
    auto posts = static_cast<HBMutableArray*>(observer);
    // A post without a payload is kept as kHBNull, so the array's count equals the number of
    // posts.
    posts->append(payload ? payload : kHBNull);
}

TEST(ZDRCamera, TellsWhenDepthOfFieldIsSwitched)
{
    auto posts = HBMutableArrayCreate();
    HBNotificationAddObserver(
        posts, countNotification, kZDRNotificationEngineContextInvalidatePasses, nullptr);
    auto camera = ZDRCameraCreate();
    // Going from 0 to 2 and from 3 to 0 switches the blur and posts. Going from 2 to 3 only
    // changes its strength, so three writes leave two posts.
    for (float radius : {2.0f, 3.0f, 0.0f})
        ZDRSetValue(camera, &camera->focalBlurRadius, &radius, sizeof radius);
    HBNotificationRemoveObserver(posts, nullptr, nullptr);
    ASSERT_EQ(posts->count(), 2);
    EXPECT_EQ(posts->at<HBDictionary>(0)->get(kZDRCameraKey), camera);
}

TEST(ZDRCamera, SurvivesItsArchive)
{
    auto camera = ZDRCameraCreate();
    ZDRProjectionInfos* infos = ZDRCameraGetProjectionInfosPtr(camera);
    ZDRProjectionInfosSetOrtho(infos, true);
    ZDRProjectionInfosSetOrthographicScale(infos, 2.5);
    ZDRProjectionInfosSetYFov(infos, 50);
    ZDRProjectionInfosSetZFar(infos, 1234.5);
    // Set last, because a value set afterwards could drop the custom matrix, and the check of the
    // flags below would then prove nothing.
    ZDRProjectionInfosSetMatrix(infos, kZDRMatrix4x4Identity);
    camera->focalDistance = 7;
    ZDRCameraSetFocalBlurRadius(camera, 3);
    auto list = ZDRCopyPropertyList(camera, nullptr, nullptr, nullptr);
    EXPECT_FALSE(HBCast<HBDictionary>(list)->contains("xfov"_hb));

    auto copy = ZDRCameraCreate();
    ASSERT_TRUE(ZDRInitWithPropertyList(copy, list, nullptr, nullptr));
    const ZDRProjectionInfos& read = copy->projectionInfos;
    EXPECT_EQ(read.flags, kZDRProjectionOrthographic); // the custom matrix is not archived
    EXPECT_EQ(read.orthographicScale, 2.5);
    EXPECT_EQ(read.yFov, 50);
    EXPECT_EQ(read.zFar, 1234.5);
    EXPECT_EQ(copy->focalDistance, 7);
    EXPECT_EQ(copy->focalBlurRadius, 3);
}

// A new camera already has a focal distance of 10, so that value is left out of the archive and
// the copy still ends up with it. 42 is written even though the blur radius is 0.
TEST(ZDRCamera, KeepsItsFocusInArchivesForWhenItIsBlurred)
{
    for (float distance : {10, 42}) {
        auto camera = ZDRCameraCreate();
        ZDRCameraSetFocalDistance(camera, distance);
        auto list = ZDRCopyPropertyList(camera, nullptr, nullptr, nullptr);
        EXPECT_EQ(HBCast<HBDictionary>(list)->contains("focalDistance"_hb), distance != 10);
        auto copy = ZDRCameraCreate();
        ASSERT_TRUE(ZDRInitWithPropertyList(copy, list, nullptr, nullptr));
        EXPECT_EQ(copy->focalDistance, distance);
    }
}

// Points of view

static const ZDRAABB kBox{{0, 0, 0}, {0.5, 0.5, 0.5}};

// A scene whose root, at a place and with a scale, holds a box around its own origin.
static HBRef<ZDRScene> makeScene(double scale = 1, const ZDRVector3& position = {0, 0, 0})
{
    auto scene = ZDRSceneCreate();
    auto root = makeNode(position);
    ZDRTransformsSetScale(ZDRNodeGetTransform(root), {scale, scale, scale});
    auto leaf = ZDRNodeCreate();
    // kBox is a centre and half extents: the leaf spans -0.5 to 0.5, or -1 to 1 under a root scale
    // of 2.
    ZDRNodeSetBoundingBox(leaf, &kBox);
    ZDRNodeAddChildNode(root, leaf);
    ZDRSceneSetRootNode(scene, root);
    return scene;
}

TEST(ZDRPointOfView, FitsItsDepthRangeToTheScene)
{
    auto scene = makeScene(2);
    auto node = makeCameraNode({0, 0, 5});
    ZDRVector4 viewport{0, 0, 100, 100};
    ZDRMatrix4x4 matrix;
    double zNear = 0, zFar = 0;
    ASSERT_TRUE(
        ZDRNodeGetProjectionMatrix(node, &viewport, true, scene, nullptr, &matrix, &zNear, &zFar));
    // From z = 5 the scaled box lies at depths 4 to 6, and the range is 0.0001 wider at either
    // end. It goes to the caller's variables, while the camera keeps its own far distance.
    EXPECT_NEAR(zNear, 3.9999, 1e-9);
    EXPECT_NEAR(zFar, 6.0001, 1e-9);
    EXPECT_EQ(ZDRNodeGetCamera(node)->projectionInfos.zFar, 100);
    EXPECT_FALSE(ZDRNodeGetProjectionMatrix(
        ZDRNodeCreate().get(), &viewport, true, scene, nullptr, &matrix));
}

namespace {

struct DefaultCameraCase {
    const char* name;
    ZDRVector3 up;
    bool hasMargin;
    double scale;
    ZDRVector3 rootPosition, position;
    double zNear, zFar;
};

class DefaultCamera : public testing::TestWithParam<DefaultCameraCase> { };

} // namespace

TEST_P(DefaultCamera, SeesTheWholeScene)
{
    const DefaultCameraCase& c = GetParam();
    auto scene = makeScene(c.scale, c.rootPosition);
    ZDRSceneSetUpAxis(scene, c.up);
    auto node = ZDRCreateDefaultCameraNode(scene, c.hasMargin);
    ASSERT_TRUE(node);
    // The node's transform is relative to the root. In ScaledRoot a local z of 1.7071068 becomes
    // 3.4142136 in the world, and the root's height of 5 is added.
    ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), node);
    ZDRVector3 position, front;
    ZDRNodeGetWorldPosition(node, &position);
    EXPECT_TRUE(isNear(position, c.position, 1e-6));
    ZDRVector3Rotate({0, 0, -1}, ZDRNodeGetWorldMatrix(node), &front);
    ZDRVector3 toCenter = c.rootPosition - position;
    EXPECT_NEAR(ZDRVector3Dot(front, toCenter) / ZDRVector3Length(toCenter), 1, 1e-9);

    ZDRProjectionInfos& infos = ZDRNodeGetCamera(node)->projectionInfos;
    EXPECT_EQ(infos.yFov, 45);
    EXPECT_NEAR(infos.zNear, c.zNear, c.zNear * 1e-6);
    EXPECT_NEAR(infos.zFar, c.zFar, c.zFar * 1e-6);
}

// At 45 degrees the front face of the box fills the view from 0.5 / tan(22.5) = 1.2071068 away;
// with the half depth of 0.5 that is 1.7071068 from the centre. The margin makes this 1.2 times as
// far, 2.0485281, and moves the camera to a raised corner view. The far distance is 250 times the
// near one, and both grow with the camera's distance.
INSTANTIATE_TEST_SUITE_P(ZDRPointOfView, DefaultCamera,
    testing::Values( //
        DefaultCameraCase{
            "YUp", {0, 1, 0}, false, 1, {0, 0, 0}, {0, 0, 1.7071068}, 0.1057848, 26.44619},
        DefaultCameraCase{
            "ZUp", {0, 0, 1}, false, 1, {0, 0, 0}, {0, -1.7071068, 0}, 0.1057848, 26.44619},
        DefaultCameraCase{"Margin", {0, 1, 0}, true, 1, {0, 0, 0},
            {1.3382655, 0.7839378, 1.3382655}, 0.1269417, 31.73543},
        DefaultCameraCase{
            "ScaledRoot", {0, 1, 0}, false, 2, {0, 5, 0}, {0, 5, 3.4142136}, 0.2115695, 52.89238}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRPointOfView, IsMissingWhereNothingCanBeSeen)
{
    auto scene = ZDRSceneCreate();
    ZDRSceneSetRootNode(scene, ZDRNodeCreate().get());
    EXPECT_EQ(ZDRCreateDefaultCameraNode(scene, false), nullptr);
}

TEST(ZDRPointOfView, HasSixPlanesAroundWhatItSees)
{
    auto node = makeCameraNode({10, 0, 0});
    ZDRPlane planes[6];
    ASSERT_TRUE(ZDRComputeFrustumPlanesFromNode(node, {0, 0, 100, 100}, planes));
    // The planes' normals point into the view, so a point is inside if it is on the positive side
    // of all six.
    auto isInside = [&](const ZDRVector3& p) {
        return std::ranges::all_of(planes, [&](const ZDRPlane& plane) {
            return plane.a * p.x + plane.b * p.y + plane.c * p.z + plane.d > 0;
        });
    };
    EXPECT_TRUE(isInside({10, 0, -5}));
    // In a square view of 60 degrees, 5 units ahead, the view reaches 5 * tan(30) = 2.89 to either
    // side of x = 10.
    EXPECT_FALSE(isInside({-10, 0, -5}));
    EXPECT_FALSE(isInside({10, 0, 5}));
    EXPECT_LT(planes[0].a, 0); // right
    EXPECT_GT(planes[1].a, 0); // left
    EXPECT_GT(planes[2].b, 0); // bottom
    EXPECT_LT(planes[3].b, 0); // top
    EXPECT_GT(planes[4].c, 0); // far
    EXPECT_LT(planes[5].c, 0); // near
}

// An unrotated node at height 2 mirrors about the plane y = 2, which takes 5 to 2 * 2 - 5 = -1.
TEST(ZDRPointOfView, ReflectsAboutAMirror)
{
    auto scene = makeScene();
    ZDRMatrix4x4 matrix;
    ZDRComputeMirrorMatrix(scene, makeNode({0, 2, 0}).get(), &matrix);
    ZDRVector3 point;
    ZDRVector3MultMatrix4x4({0, 5, 0}, matrix, &point);
    EXPECT_TRUE(isNear(point, {0, -1, 0}));
}

// The mirrored scene appears behind the mirror. What lies before the mirror would hide it.
TEST(ZDRPointOfView, ClipsWhatLiesBeforeAMirror)
{
    auto scene = makeScene();
    auto node = makeCameraNode({0, 3, 5});
    ZDRVector4 viewport{0, 0, 100, 100};
    ZDRMatrix4x4 matrix;
    ASSERT_TRUE(ZDRNodeGetProjectionMatrix(
        node, &viewport, false, scene, makeNode({0, 0, 0}).get(), &matrix));
    auto depthAtHeight = [&](double y) {
        ZDRVector3 projected;
        // World points (0, y, 0) in view space: the camera is 3 above the mirror and 5 away. A
        // depth below -1 is cut off, so what is above the mirror goes, and what is below it stays.
        ZDRMatrix4x4Project(matrix, {0, y - 3, -5}, &projected);
        return projected.z;
    };
    EXPECT_LT(depthAtHeight(0.5), -1);
    EXPECT_NEAR(depthAtHeight(0), -1, 1e-6);
    EXPECT_GT(depthAtHeight(-0.5), -1);
}
