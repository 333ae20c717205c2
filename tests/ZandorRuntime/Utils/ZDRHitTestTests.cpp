/*
 * Segments and viewport points are sent at small scenes, and the tests check which nodes are hit,
 * where, in what order and with which normals. The scenes come from shared fixtures; a call takes
 * a dictionary of options, or null for the defaults, and its results are read by index or as
 * joined node names. Later tests reach a cube through a camera and a 200 by 100 viewport, and
 * carry points from the viewport to the world and back. The last ones ask a finished result for
 * values that it works out from the mesh, such as texture coordinates and smoothed positions.
 */
#include "ZandorRuntime/Utils/ZDRHitTest.h"

#include "LogLines.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Math/MathMatchers.h"
#include "ZandorRuntime/Primitives/ZDRPrimitiveMeshes.h"
#include "ZandorRuntime/Utils/NodeFixtures.h"

#include <cmath>
#include <numbers>

static ZDRHitTestResult* resultAt(const HBArray* results, int64_t index)
{
    return results->at<ZDRHitTestResult>(index);
}

// The names of the nodes that are hit, in order.
static std::string namesOf(const HBRef<HBArray>& results)
{
    // Nothing separates the names, so "abcd" means four hits on nodes with one-letter names, and a
    // node that is hit twice would appear twice.
    std::string names;
    for (HBObject* result : *results)
        names += ZDRNodeGetName(static_cast<ZDRHitTestResult*>(result)->node)->text();
    return names;
}

// Makes a dictionary with one option. Tests may pass get() of the returned reference straight to a
// call, because the temporary lives until the end of that whole expression.
static HBRef<HBDictionary> with(HBString* key, HBObject* value)
{
    return HBDictionaryCreate({{key, value}});
}

class HitTestCube : public testing::TestWithParam<ZDRMeshElementType> { };

TEST_P(HitTestCube, IsHitWhereTheSegmentEntersAndLeaves)
{
    auto node = makeNode("cube", makeCube(GetParam()).get());
    // The segment drops 9 in z. It reaches the front at z = 0.5 after 4.5 of these, so halfway: x
    // = 0.31177 / 2 = 0.155885. It leaves at z = -0.5 after 5.5 / 9 of its length, where x =
    // 0.190526.
    ZDRSegment3 segment{{0, 0, 5}, {0.31177, 0.207846, -4}};
    auto results = ZDRNodeCreateHitTestResultsWithSegment(node, segment, nullptr);
    ASSERT_EQ(results->count(), 1);
    EXPECT_TRUE(isNear(resultAt(results, 0)->worldCoordinate, {0.155885, 0.103923, 0.5}, 1e-6));
    EXPECT_EQ(resultAt(results, 0)->localNormal, (ZDRVector3{0, 0, 1}));

    // The exit is on a side that looks away from the start, so it counts only when back faces are
    // not culled. It comes second, being farther along.
    results = ZDRNodeCreateHitTestResultsWithSegment(
        node, segment, with(kZDRHitTestBackFaceCulling, kHBFalse).get());
    ASSERT_EQ(results->count(), 2);
    EXPECT_TRUE(isNear(resultAt(results, 1)->worldCoordinate, {0.190526, 0.127017, -0.5}, 1e-6));
    EXPECT_EQ(resultAt(results, 1)->localNormal, (ZDRVector3{0, 0, -1}));
}

// The suffix uses the element type as a truth value: zero gives "OfTriangles" and anything else
// "OfStrips". A third type would need a name of its own, since GoogleTest refuses duplicate test
// names.
INSTANTIATE_TEST_SUITE_P(ZDRHitTest, HitTestCube,
    testing::Values(kZDRMeshElementTriangles, kZDRMeshElementTriangleStrip),
    [](const auto& info) { return info.param ? "OfStrips" : "OfTriangles"; });

// Seen from whole degrees, what lies in the middle of the picture is a corner or an edge very
// often.
TEST(ZDRHitTest, MeetsClosedSurfacesFromEverySide)
{
    static constexpr ZDRMeshElementType type = kZDRMeshElementTriangles;
    const std::pair<const char*, HBRef<ZDRMesh>> shapes[] = {
        {"sphere", ZDRMeshCreateSphere(type, 48, 3, 0.6, 1)},
        {"geosphere", ZDRMeshCreateSphere(type, 48, 1, 0.6, 1)},
        {"capsule", ZDRMeshCreateCapsule(type, 48, 1, 24, 0.5, 2)},
        {"cone", ZDRMeshCreateCone(type, 48, 1, 0, 1, 1)},
        {"cube", makeCube(type)},
    };
    for (auto& [name, mesh] : shapes) {
        auto node = makeNode(name, mesh.get());
        int missed = 0;
        // 72 longitudes and 37 latitudes give 2664 directions for each shape.
        for (int i = 0; i < 360; i += 5) {
            for (int j = -90; j <= 90; j += 5) {
                double longitude = i * std::numbers::pi / 180,
                       latitude = j * std::numbers::pi / 180;
                // The eye is 5 away from the origin and the segment ends at the opposite point, so
                // it passes through the origin. Rays like these run along edges and through
                // corners, where a triangle test that leaves out its borders would slip between
                // neighbours.
                ZDRVector3 eye{5 * std::sin(longitude) * std::cos(latitude), 5 * std::sin(latitude),
                    5 * std::cos(longitude) * std::cos(latitude)};
                missed +=
                    !ZDRNodeCreateHitTestResultsWithSegment(node, {eye, -eye}, nullptr)->count();
            }
        }
        EXPECT_EQ(missed, 0) << name;
    }
}

// Options

struct OptionCase {
    const char* name;
    const char* hits;
    // The case for the defaults passes this key, which stands for no option, so that each case can
    // build its dictionary in the same way.
    HBString* key = "none"_hb;
    bool value = true;
};

class HitTestOption : public testing::TestWithParam<OptionCase> { };

// Triangles behind each other: a at z = 0 is hidden, its child b at -1 is not; c at -2 is wholly
// transparent and so is its child d at -3; e at -4 looks away; f at -50 is behind the segment's
// end.
TEST_P(HitTestOption, SaysWhatCounts)
{
    auto root = makeNode("root", nullptr);
    auto a = makeNode("a", makeTriangle().get()),
         b = makeNode("b", makeTriangle().get(), {0, 0, -1});
    auto c = makeNode("c", makeTriangle().get(), {0, 0, -2});
    auto d = makeNode("d", makeTriangle().get(), {0, 0, -1});
    auto e = makeNode("e", makeMesh({0, 0, 0, 1, 0, 0, 0, 1, 0}, {0, 2, 1}).get(), {0, 0, -4});
    auto f = makeNode("f", makeTriangle().get(), {0, 0, -50});
    ZDRNodeSetHidden(a, true);
    ZDRNodeSetAlpha(c, 0);
    ZDRNodeAddChildNode(a, b);
    ZDRNodeAddChildNode(c, d);
    // The children are added in an order that differs from their depth, with the farthest first.
    // The expected names run from near to far, so they depend on sorting and not on the order of
    // the walk.
    for (ZDRNode* child : {f.get(), e.get(), c.get(), a.get()})
        ZDRNodeAddChildNode(root, child);

    auto options = with(GetParam().key, HBBooleanFor(GetParam().value));
    // The segment runs from z = 3 to z = -10 and passes inside each triangle at x = y = 0.25. Only
    // f at -50 is out of its reach.
    ZDRSegment3 segment{{0.25, 0.25, 3}, {0.25, 0.25, -10}};
    EXPECT_EQ(
        namesOf(ZDRNodeCreateHitTestResultsWithSegment(root, segment, options)), GetParam().hits);
}

// Each case changes one option and leaves the rest at their defaults. Counting hidden nodes brings
// in the transparent c and d as well as a, while counting transparent ones leaves a out. Boxes
// have no winding, so e is hit although its triangle looks away. Without children nothing is left,
// because the root has no geometry. The ray ignores the end of the segment and so reaches f.
INSTANTIATE_TEST_SUITE_P(ZDRHitTest, HitTestOption,
    testing::Values(OptionCase{"Defaults", "b"},
        OptionCase{"Ray", "bf", kZDRHitTestClipToZRange, false},
        OptionCase{"BothSides", "be", kZDRHitTestBackFaceCulling, false},
        OptionCase{"HiddenNodes", "abcd", kZDRHitTestSkipHiddenNode, false},
        OptionCase{"TransparentNodes", "bcd", kZDRHitTestSkipTransparentNode, false},
        OptionCase{"NoChildren", "", kZDRHitTestIgnoreChildNodes},
        OptionCase{"Boxes", "be", kZDRHitTestBoundingBoxOnly}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRHitTest, SortsByDistanceUnlessToldOtherwise)
{
    // The root itself has the farther triangle, at distance 3 from the start; both children are at
    // distance 2. Walk order and distance order therefore differ.
    auto root = makeNode("far", makeTriangle().get());
    ZDRNodeAddChildNode(root, makeNode("near", makeTriangle().get(), {0, 0, 1}).get());
    ZDRNodeAddChildNode(root, makeNode("same", makeTriangle().get(), {0, 0, 1}).get());
    ZDRSegment3 segment{{0.25, 0.25, 3}, {0.25, 0.25, -3}};
    auto namesWith = [&](HBString* key, HBObject* value) {
        return namesOf(
            ZDRNodeCreateHitTestResultsWithSegment(root, segment, with(key, value).get()));
    };
    // Nodes at the same distance stay in the order of the walk, so "near" comes before "same".
    EXPECT_EQ(namesWith("none"_hb, kHBTrue), "nearsamefar");
    EXPECT_EQ(namesWith(kZDRHitTestSortResults, kHBFalse), "farnearsame");
    // The search stops at the first node that gives a hit, which is the root, and not at the
    // nearest one.
    EXPECT_EQ(namesWith(kZDRHitTestFirstFoundOnly, kHBTrue), "far");
    EXPECT_EQ(namesWith(kZDRHitTestIgnoreChildNodes, kHBTrue), "far");
    // The search begins at the node given as the option: neither the root above it nor its sibling
    // is tested.
    EXPECT_EQ(namesWith(kZDRHitTestRootNode, root->firstChild), "near");
}

struct SideCase {
    const char* name;
    bool doubleSided;
    ZDRCullMode cullMode;
    bool frontIsHit, backIsHit;
};

class HitTestSide : public testing::TestWithParam<SideCase> { };

TEST_P(HitTestSide, IsChosenByTheMaterial)
{
    auto material = ZDRMaterialCreate();
    ZDRMaterialSetDoubleSided(material, GetParam().doubleSided);
    ZDRMaterialSetCullMode(material, GetParam().cullMode);
    auto node = makeNode("a", makeTriangle().get(), {}, material);
    // The same segment with its ends swapped meets the triangle from behind.
    ZDRSegment3 fromFront{{0.25, 0.25, 1}, {0.25, 0.25, -1}}, fromBack{fromFront.b, fromFront.a};
    auto isHit = [&node](const ZDRSegment3& segment) {
        return ZDRNodeCreateHitTestResultsWithSegment(node, segment, nullptr)->count() == 1;
    };
    EXPECT_EQ(isHit(fromFront), GetParam().frontIsHit);
    EXPECT_EQ(isHit(fromBack), GetParam().backIsHit);
}

// In the last case the cull mode alone would drop the front, so it shows that a double-sided
// material overrides the cull mode.
INSTANTIATE_TEST_SUITE_P(ZDRHitTest, HitTestSide,
    testing::Values(SideCase{"CullBack", false, kZDRCullModeBack, true, false},
        SideCase{"CullFront", false, kZDRCullModeFront, false, true},
        SideCase{"DoubleSided", true, kZDRCullModeFront, true, true}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRHitTest, TurnsNormalsWithTheScaledSurface)
{
    // The triangle lies in the plane x + z = 0 and its normal points along (1, 0, 1). Scaling x by
    // 2 turns the plane into x / 2 + z = 0.
    auto node = makeNode("a", makeMesh({0, -1, 0, 1, 0, -1, -1, 0, 1}, {0, 1, 2}).get());
    ZDRTransformsSetScale(ZDRNodeGetTransform(node), {2, 1, 1});
    ZDRSegment3 segment{{-3, -1 / 3., 3}, {3, -1 / 3., -3}};
    auto results = ZDRNodeCreateHitTestResultsWithSegment(node, segment, nullptr);
    ASSERT_EQ(results->count(), 1);
    EXPECT_TRUE(isNear(resultAt(results, 0)->worldCoordinate, {0, -1 / 3., 0}, 1e-7));
    // The normal of the scaled plane is (0.5, 0, 1), which has length 1.118 and becomes (0.447, 0,
    // 0.894). Scaling the normal like a position would give (2, 0, 1) instead, which no longer
    // stands upright on the surface.
    EXPECT_TRUE(isNear(
        ZDRHitTestResultGetWorldNormal(resultAt(results, 0)), {0.4472136, 0, 0.8944272}, 1e-7));
}

TEST(ZDRHitTest, GivesTheFacesOfABox)
{
    // The node is moved to x = 10, so the world coordinate must include the move, while the local
    // normal must not be affected by it.
    auto node = makeNode("cube", makeCube(kZDRMeshElementTriangles).get(), {10, 0, 0});
    ZDRSegment3 segment{{10.1, 0.2, 3}, {10.1, 0.2, -3}};
    auto options = HBDictionaryCreate({{kZDRHitTestBoundingBoxOnly, kHBTrue}});
    auto results = ZDRNodeCreateHitTestResultsWithSegment(node, segment, options);
    ASSERT_EQ(results->count(), 1);
    EXPECT_TRUE(isNear(resultAt(results, 0)->worldCoordinate, {10.1, 0.2, 0.5}));
    EXPECT_TRUE(isNear(resultAt(results, 0)->localNormal, {0, 0, 1}));
    // The far side of the box counts as a back face too, so boxes obey culling just as triangles
    // do.
    options = HBDictionaryCreate(
        {{kZDRHitTestBoundingBoxOnly, kHBTrue}, {kZDRHitTestBackFaceCulling, kHBFalse}});
    EXPECT_EQ(ZDRNodeCreateHitTestResultsWithSegment(node, segment, options)->count(), 2);
}

// Through a camera

// A new camera at (0, 0, 5) that looks at a cube around the origin.
class HitTestView : public testing::TestWithParam<ZDRMeshElementType> {
protected:
    HitTestView()
    {
        // The members below are initialized before this body runs, so the scene and the camera
        // node exist already.
        auto root = makeNode("root", nullptr);
        ZDRNodeSetCamera(pointOfView, ZDRCameraCreate().get());
        ZDRNodeAddChildNode(root, pointOfView);
        ZDRNodeAddChildNode(root, makeNode("cube", makeCube(GetParam()).get()).get());
        ZDRSceneSetRootNode(scene, root);
    }

    // The viewport has its middle at (100, 50) and y counts upwards: (103, 52) lies 3 to the right
    // and 2 above, and leads to positive x and y in the world.
    HBRef<HBArray> hit(double x, double y, const HBDictionary* options = nullptr)
    {
        return ZDRSceneCreateHitTestResultsAtPoint(scene, pointOfView, options, x, y, 200, 100);
    }

    HBRef<ZDRScene> scene = ZDRSceneCreate();
    HBRef<ZDRNode> pointOfView = makeNode("camera", nullptr, {0, 0, 5});
};

TEST_P(HitTestView, ShowsWhatLiesUnderAPoint)
{
    // On the front of the cube, 4.5 before the eye, one step in the viewport is about 0.052 wide.
    // Nine steps from the middle make 0.468, within the half width of 0.5; eleven make 0.572,
    // which is past the edge.
    EXPECT_EQ(hit(109, 52)->count(), 1);
    EXPECT_EQ(hit(111, 52)->count(), 0);
    auto results = hit(103, 52);
    ASSERT_EQ(results->count(), 1);
    EXPECT_TRUE(isNear(resultAt(results, 0)->worldCoordinate, {0.155885, 0.103923, 0.5}, 1e-5));
    EXPECT_TRUE(isNear(ZDRHitTestResultGetWorldNormal(resultAt(results, 0)), {0, 0, 1}));

    results = hit(103, 52, with(kZDRHitTestBackFaceCulling, kHBFalse).get());
    ASSERT_EQ(results->count(), 2);
    EXPECT_TRUE(isNear(resultAt(results, 0)->worldCoordinate, {0.155885, 0.103923, 0.5}, 1e-5));
    EXPECT_TRUE(isNear(resultAt(results, 1)->worldCoordinate, {0.190526, 0.127017, -0.5}, 1e-5));
}

INSTANTIATE_TEST_SUITE_P(ZDRHitTest, HitTestView,
    testing::Values(kZDRMeshElementTriangles, kZDRMeshElementTriangleStrip),
    [](const auto& info) { return info.param ? "OfStrips" : "OfTriangles"; });

TEST(ZDRProjectPoints, GoBothWays)
{
    auto node = makeNode("camera", nullptr, {1, 2, 3});
    // The third number is the depth in the viewport, where 0 is the near plane. The two depths
    // differ so that the way back has to restore depth as well as position.
    ZDRVector3 points[] = {{10, 80, 0}, {150, 20, 0.9}}, found[2] = {};
    EXPECT_FALSE(ZDRUnProjectPoints(points, 2, node, nullptr, found, 200, 100)); // no camera yet
    ZDRNodeSetCamera(node, ZDRCameraCreate().get());
    ASSERT_TRUE(ZDRUnProjectPoints(points, 2, node, nullptr, found, 200, 100));
    EXPECT_NEAR(found[0].z, 2, 1e-5); // on the near plane
    // The points are projected in place: the same array is input and output, so each point must be
    // read in full before it is written.
    ASSERT_TRUE(ZDRProjectPoints(found, 2, node, found, 200, 100));
    EXPECT_TRUE(isNear(found[0], points[0], 1e-4));
    EXPECT_TRUE(isNear(found[1], points[1], 1e-4));

    // The log is caught from here on, so that the one line counted below belongs to the viewport
    // without height.
    LogLines log;
    EXPECT_FALSE(ZDRUnProjectPoints(points, 2, node, nullptr, found, 200, 0));
    EXPECT_EQ(log.take().size(), 1u);

    // The viewer's own place is nowhere in the viewport; it ends the list.
    ZDRVector3 places[] = {{1, 2, 3}, {1, 2, 0}}, untouched[2] = {{7, 7, 7}, {7, 7, 7}};
    // The second place is straight ahead of the camera and could be projected, yet it keeps its
    // sevens because the first one ends the work. The call still reports success.
    EXPECT_TRUE(ZDRProjectPoints(places, 2, node, untouched, 200, 100));
    EXPECT_EQ(untouched[1], (ZDRVector3{7, 7, 7}));
}

// As on maps, which count in metres.
TEST(ZDRProjectPoints, AreExactFarFromTheOrigin)
{
    // Single precision can only step by 0.5 at 5400000. The tolerance of 1e-6 below thus fails if
    // a world position passes through a float on the way.
    const ZDRVector3 place{400000, 5400000, 0}, point{150, 20, 0.9};
    ZDRVector3 near, far;
    // Both cameras see the same viewport point; they differ only in where they stand, so the two
    // answers must differ by exactly that place.
    for (auto [eye, found] : {std::pair{ZDRVector3{}, &near}, {place, &far}}) {
        auto node = makeNode("camera", nullptr, eye);
        ZDRNodeSetCamera(node, ZDRCameraCreate().get());
        ASSERT_TRUE(ZDRUnProjectPoints(&point, 1, node, nullptr, found, 200, 100));
    }
    EXPECT_TRUE(isNear(far - place, near, 1e-6));
}

// Results

TEST(ZDRHitTestResult, InterpolatesTextureCoordinates)
{
    auto node = makeNode("quad", makeQuad().get());
    auto results =
        ZDRNodeCreateHitTestResultsWithSegment(node, {{0.25, 0.75, 1}, {0.25, 0.75, -1}}, nullptr);
    ASSERT_EQ(results->count(), 1);
    // The point (0.25, 0.75) lies in the second triangle of the quad, and faces count from zero.
    EXPECT_EQ(resultAt(results, 0)->faceIndex, 1);
    EXPECT_TRUE(
        isNear(ZDRHitTestResultGetTextureCoordinate(resultAt(results, 0), 0), {0.25, 0.75}));
    // A set of coordinates that the mesh lacks gives zeros rather than a failure.
    EXPECT_TRUE(isNear(ZDRHitTestResultGetTextureCoordinate(resultAt(results, 0), 1), {0, 0}));
    // The result looks up the geometry of its node when it is asked, not when the hit is made.
    // Once the geometry is gone, the same result gives zeros.
    ZDRNodeSetGeometry(node, nullptr);
    EXPECT_TRUE(isNear(ZDRHitTestResultGetTextureCoordinate(resultAt(results, 0), 0), {0, 0}));
}

// The face of an octahedron whose normals are those of the sphere around it.
TEST(ZDRHitTestResult, BulgesLikeTheSphereThatTheNormalsSuggest)
{
    auto mesh = makeMesh({1, 0, 0, 0, 1, 0, 0, 0, 1}, {0, 1, 2});
    auto node = makeNode("face", mesh);
    ZDRSegment3 toCenter{{1, 1, 1}, {0, 0, 0}};
    auto flat = ZDRNodeCreateHitTestResultsWithSegment(node, toCenter, nullptr);
    ASSERT_EQ(flat->count(), 1);
    // The line to the center meets the plane x + y + z = 1 where all three are equal. Without
    // normals the smoothed place is this flat one.
    ZDRVector3 third{1 / 3., 1 / 3., 1 / 3.};
    EXPECT_TRUE(isNear(ZDRHitTestResultGetSmoothedWorldCoordinate(resultAt(flat, 0)), third, 1e-7));

    // The normals are added only after the flat results have been read, since both tests use this
    // one mesh.
    ZDRMeshAddSource(
        mesh, makeSource(kZDRMeshSemanticNormal, 3, {1, 0, 0, 0, 1, 0, 0, 0, 1}).get());
    auto curved = ZDRNodeCreateHitTestResultsWithSegment(node, toCenter, nullptr);
    // The hit moves outwards along the diagonal, from 0.333 to 0.577 on each axis, which puts it
    // at distance 1 from the center.
    double unit = 1 / std::sqrt(3);
    EXPECT_TRUE(isNear(
        ZDRHitTestResultGetSmoothedWorldCoordinate(resultAt(curved, 0)), {unit, unit, unit}, 1e-7));
    EXPECT_TRUE(isNear(
        ZDRHitTestResultGetSmoothedWorldNormal(resultAt(curved, 0)), {unit, unit, unit}, 1e-7));
}
