/*
 * Checks that the bounding boxes of node trees keep up with changes to visibility, position,
 * parentage and geometry. A node may keep a box once it is worked out, so the tests tend to ask
 * for a box, change something at or below the node and ask again; leaving out the first question
 * would weaken them. Small trees come from createChild, and expectSpan reads the box of a whole
 * subtree along x. Later tests use real meshes and scenes, where hit tests and the default camera
 * show whether the boxes are up to date.
 */
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRPointOfView.h"
#include "ZandorRuntime/Engine/ZDRRendererDelegate.h"
#include "ZandorRuntime/Utils/NodeFixtures.h"
#include "ZandorRuntime/Utils/ZDRHitTest.h"

// Centre and half extents, so it runs from -0.5 to 0.5 on each axis.
static const ZDRAABB kUnitBox{{0, 0, 0}, {0.5, 0.5, 0.5}};

// Position and box are set before the node joins its parent, so the parent learns of them by the
// joining alone. Without a box the node has no extent of its own. Callers may drop the result, as
// the parent keeps the child.
static HBRef<ZDRNode> createChild(ZDRNode* parent, double x = 0, const ZDRAABB* box = nullptr)
{
    auto node = ZDRNodeCreate();
    ZDRTransformsSetPosition(ZDRNodeGetTransform(node), {x, 0, 0});
    if (box)
        ZDRNodeSetBoundingBox(node, box);
    ZDRNodeAddChildNode(parent, node);
    return node;
}

// Trees here spread along x only, so y and z are always those of the unit box. A failed ASSERT
// leaves this helper but not the test that called it.
static void expectSpan(ZDRNode* node, double fromX, double toX)
{
    ZDRAABB box;
    ASSERT_TRUE(ZDRNodeGetBoundingBox(node, true, &box));
    ZDRVector3 minimum, maximum;
    ZDRAABBGetExtrema(box, &minimum, &maximum);
    EXPECT_EQ(minimum, (ZDRVector3{fromX, -0.5, -0.5}));
    EXPECT_EQ(maximum, (ZDRVector3{toX, 0.5, 0.5}));
}

namespace {

// A root with one visible box at the origin and an empty group beside it. The members are
// initialized in the order of their declaration, so root has to stay first.
struct NodeBounds : testing::Test {
    HBRef<ZDRNode> root = ZDRNodeCreate();
    HBRef<ZDRNode> leaf = createChild(root, 0, &kUnitBox);
    HBRef<ZDRNode> group = createChild(root);
};

} // namespace

TEST_F(NodeBounds, EncloseWhatIsVisible)
{
    // Gives the root a known box, which the child at 10 must then widen to 10 + 0.5.
    expectSpan(root, -0.5, 0.5);
    auto far = createChild(group, 10, &kUnitBox);
    expectSpan(root, -0.5, 10.5);
    ZDRNodeSetHidden(far, true);
    expectSpan(root, -0.5, 0.5);
    ZDRNodeSetHidden(far, false);
    // Null takes the box away again. With no geometry either, the node then adds nothing to its
    // parents.
    ZDRNodeSetBoundingBox(far, nullptr);
    expectSpan(root, -0.5, 0.5);
    ZDRNodeSetBoundingBox(far, &kUnitBox);
    expectSpan(root, -0.5, 10.5);
    // The move is made on the transforms object, not on the node, and must still reach the root: 5
    // + 10 + 0.5 = 15.5.
    ZDRTransformsSetPosition(ZDRNodeGetTransform(group), {5, 0, 0});
    expectSpan(root, -0.5, 15.5);
    ZDRNodeRemoveFromParentNode(far);
    expectSpan(root, -0.5, 0.5);
}

// A finished subtree comes under a group whose own box was never known.
TEST_F(NodeBounds, GrowWithASubtreeUnderAnEmptyGroup)
{
    auto subtree = ZDRNodeCreate();
    createChild(subtree, 2, &kUnitBox);
    // Settles the subtree's box, 2 - 0.5 to 2 + 0.5, before it is attached, so that joining the
    // group changes nothing inside it.
    expectSpan(subtree, 1.5, 2.5);
    expectSpan(root, -0.5, 0.5);
    ZDRNodeAddChildNode(group, subtree);
    expectSpan(root, -0.5, 2.5);
}

TEST_F(NodeBounds, StayWhenTheyAreFixed)
{
    // A box set by hand wins over what the children would give, so the child at 10 counts only
    // once the box is set back to null.
    ZDRNodeSetBoundingBox(root, &kUnitBox);
    createChild(group, 10, &kUnitBox);
    expectSpan(root, -0.5, 0.5);
    ZDRNodeSetBoundingBox(root, nullptr);
    expectSpan(root, -0.5, 10.5);
}

TEST_F(NodeBounds, AreNotThoseOfTheOriginalInACopyWithoutChildren)
{
    // The root's box is worked out first, so that a copy could wrongly take it along. The leaf's
    // box was set by hand and does belong in its copy.
    expectSpan(root, -0.5, 0.5);
    ZDRAABB box;
    EXPECT_FALSE(ZDRNodeGetBoundingBox(ZDRNodeCreateCopy(root, false).get(), true, &box));
    EXPECT_LT(box.halfExtents.x, 0); // empty, for callers that print it anyway
    expectSpan(ZDRNodeCreateCopy(leaf, false).get(), -0.5, 0.5);
}

TEST_F(NodeBounds, SayNothingOfWhatADelegateDraws)
{
    EXPECT_FALSE(ZDRNodeIsAlwaysRendered(root));
    // What a delegate draws has no known extent, so the group must not be culled, and neither may
    // the root above it.
    auto delegate = HBCreate<ZDRRendererDelegate>();
    ZDRNodeSetRendererDelegate(group, delegate);
    EXPECT_TRUE(ZDRNodeIsAlwaysRendered(root));
    ZDRAABB box;
    EXPECT_TRUE(ZDRNodeGetBoundingBox(group, false, &box));
    // From 0 to 1 on each axis. The group still answers with a box, though it was given none.
    EXPECT_EQ(box, (ZDRAABB{{0.5, 0.5, 0.5}, {0.5, 0.5, 0.5}}));
    ZDRNodeSetBoundingBox(group, &kUnitBox); // culled by it from now on
    EXPECT_FALSE(ZDRNodeIsAlwaysRendered(root));
    ZDRNodeSetBoundingBox(group, nullptr);
    EXPECT_TRUE(ZDRNodeIsAlwaysRendered(root));
    // The need to be rendered leaves the root together with the group.
    ZDRNodeRemoveFromParentNode(group);
    EXPECT_FALSE(ZDRNodeIsAlwaysRendered(root));
}

// Both boxes share one place in a node.
TEST(ZDRNodeBounds, AreThoseOfTheNodeAloneOrWithItsChildren)
{
    auto makeSquare = [](double x) {
        auto vertices = makeSource(
            kZDRMeshSemanticVertex, 3, {-.5f, -.5f, 0, .5f, -.5f, 0, .5f, .5f, 0, -.5f, .5f, 0});
        return makeNode("square", makeMesh({vertices}, {}).get(), {x, 0, 0});
    };
    auto widthOf = [](ZDRNode* node, bool recursive) {
        ZDRVector3 minimum, maximum;
        EXPECT_TRUE(ZDRGetBoundingBox(node, recursive, &minimum, &maximum));
        return std::pair(minimum.x, maximum.x);
    };
    const std::pair alone(-0.5, 0.5), whole(-0.5, 10.5);
    // With wholeFirst the questions are whole, alone, whole; otherwise alone, whole, alone. Each
    // kind is thus asked again after the other one has used the shared place.
    for (bool wholeFirst : {true, false}) {
        auto node = makeSquare(0), child = makeSquare(10);
        ZDRNodeAddChildNode(node, child);
        for (bool recursive : {wholeFirst, !wholeFirst, wholeFirst})
            EXPECT_EQ(widthOf(node, recursive), recursive ? whole : alone);
        ZDRNodeRemoveFromParentNode(child);
        for (bool recursive : {wholeFirst, !wholeFirst})
            EXPECT_EQ(widthOf(node, recursive), alone);
    }
}

// The vertices of a mesh change while a scene shows it, and the boxes on the way to it are known.
TEST(ZDRNodeBounds, FollowTheMeshThatTheySurround)
{
    auto scene = ZDRSceneCreate();
    auto root = ZDRNodeCreate(), group = createChild(root);
    ZDRSceneSetRootNode(scene, root);
    auto mesh = makeMesh({}, {makeElement(kZDRMeshElementTriangles, {0, 1, 2, 0, 2, 3})});
    ZDRNodeAddChildNode(group, makeNode("square", mesh).get());
    // The mesh has triangles but no vertices, so there is nothing to frame and no camera comes
    // back. Later answers have to replace this one.
    EXPECT_FALSE(ZDRCreateDefaultCameraNode(scene, false));

    auto expectSquareAt = [&](double x) {
        // Runs along z through the square, which covers x to x + 1 and 0 to 1. The point (0.3,
        // 0.5) lies off the diagonal that its two triangles share, so just one of them is hit.
        ZDRSegment3 through{{x + 0.3, 0.5, 9}, {x + 0.3, 0.5, -9}};
        EXPECT_EQ(ZDRSceneCreateHitTestResultsWithSegment(scene, through, nullptr)->count(), 1);
        auto camera = ZDRCreateDefaultCameraNode(scene, false);
        ASSERT_TRUE(camera);
        ZDRVector3 place;
        ZDRNodeGetWorldPosition(camera, &place);
        // The camera stands over the middle of the square: at 100 that is 100.5.
        EXPECT_NEAR(place.x, x + 0.5, 1e-9);
    };
    auto makeSquareAt = [](float x) {
        return makeSource(kZDRMeshSemanticVertex, 3, {x, 0, 0, x + 1, 0, 0, x + 1, 1, 0, x, 1, 0});
    };
    ZDRMeshAddSource(mesh, makeSquareAt(0).get());
    expectSquareAt(0);
    ZDRMeshSetSourceWithInputSet(mesh, makeSquareAt(100).get(), 0);
    expectSquareAt(100);
    // Changes how the vertices are stored but not where they are, so the square stays at 100.
    ZDRMeshMakeSourcesMutable(mesh);
    expectSquareAt(100);
    ZDRVertexWriter vertices(ZDRMeshGetVertices(mesh));
    auto last = makeSquareAt(200);
    ZDRVertexReader places(last);
    for (int64_t i = 0; i < 4; i++)
        vertices.set(i, places.vector3(i));
    // Follows the writing in place. The nodes above the mesh must take up the new box too: one
    // kept from before would put the camera at 100.5 rather than 200.5.
    ZDRMeshResetBoundingVolumes(mesh);
    expectSquareAt(200);
}

// Another node shows the geometry in a scene, which doesn't tell those outside of all scenes.
TEST(ZDRNodeBounds, FollowAGeometryThatHasChangedMeanwhile)
{
    auto scene = ZDRSceneCreate();
    auto root = ZDRNodeCreate(), outside = ZDRNodeCreate();
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetBoundingBox(geometry, &kUnitBox);
    ZDRNodeSetGeometry(createChild(root).get(), geometry);
    ZDRNodeSetGeometry(outside, geometry);
    ZDRSceneSetRootNode(scene, root);
    // Settles the box of the outside node while the geometry still has the short one.
    expectSpan(outside, -0.5, 0.5);
    // Centre 1 and half extent 1.5 on x, which gives -0.5 to 2.5.
    const ZDRAABB longBox{{1, 0, 0}, {1.5, 0.5, 0.5}};
    ZDRGeometrySetBoundingBox(geometry, &longBox);
    // Joining the scene is the moment when the node has to catch up with its geometry.
    ZDRNodeAddChildNode(root, outside);
    expectSpan(outside, -0.5, 2.5);
}

TEST(ZDRNodeBounds, LeaveOutMeshesWithoutVertices)
{
    auto root = ZDRNodeCreate();
    auto square = makeSource(kZDRMeshSemanticVertex, 3, {-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0});
    ZDRNodeAddChildNode(root, makeNode("square", makeMesh({square}, {}).get()).get());
    // If the empty mesh counted as a point at its origin, the box would reach to 1000 and the
    // sphere's centre would move with it.
    ZDRNodeAddChildNode(root, makeNode("empty", ZDRMeshCreate().get(), {1000, 0, 0}).get());
    ZDRAABB box;
    ASSERT_TRUE(ZDRNodeGetBoundingBox(root, true, &box));
    // The half extent of 0 on z is that of a flat square, not the mark of an empty box, which is
    // negative.
    EXPECT_EQ(box, (ZDRAABB{{0, 0, 0}, {1, 1, 0}}));
    ZDRSphere sphere;
    ASSERT_TRUE(ZDRGetBoundingSphere(root, true, &sphere));
    EXPECT_EQ(sphere.center, (ZDRVector3{0, 0, 0}));
}
