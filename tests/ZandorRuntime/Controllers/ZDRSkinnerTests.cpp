/*
 * Checks how a skinner bends a node's geometry by the joints of a skeleton, and how long it keeps
 * those joints alive. Most tests build a Character with a mesh, a number of joints and a list of
 * influences for each vertex, then move joints and compare bent vertices, boxes or hits. Bent
 * positions are in the space of the mesh's node, so moving that node changes them as much as
 * moving a joint does. Several tests drop strong references and watch weak ones, because the node
 * may lie below its own joints and must then not keep them. Others change geometry, scale or scene
 * between updates to show that nothing outdated is used.
 */
#include "ZandorRuntime/Controllers/CharacterFixtures.h"
#include "ZandorRuntime/Primitives/ZDRPrimitiveMeshes.h"
#include "ZandorRuntime/Utils/ZDRHitTest.h"

#include <thread>

TEST(ZDRSkinner, MovesVerticesByTheWeightsOfTheirJoints)
{
    // Half of the vertex stays at (0, 1, 0) with joint 0 and half turns to (-1, 0, 0) with joint
    // 1, which makes (-0.5, 0.5, 0).
    Character half(oneVertex({0, 1, 0}), 2, {{{0, 0.5f}, {1, 0.5f}}});
    turn(half.joints[1], {0, 0, kQuarter});
    expectNear(bentVertex(half), {-0.5, 0.5, 0});

    // The inverse bind matrix comes first: (2, 0, 0) becomes (1, 0, 0) in the joint's space, the
    // quarter turn makes it (0, 1, 0) and the joint's own place (1, 1, 0). In another order the
    // result would differ.
    Character bound(oneVertex({2, 0, 0}), 1, {{{0, 1.f}}});
    ZDRMatrix4x4MakeTranslation(ZDRSkinGetInverseBindMatricesPtr(bound.skin), {-1, 0, 0});
    moveTo(bound.joints[0], {1, 0, 0});
    turn(bound.joints[0], {0, 0, kQuarter});
    expectNear(bentVertex(bound), {1, 1, 0});

    // The default shape matrix is applied before the joint: the origin moves to (0, 1, 0) and the
    // turn takes it to (-1, 0, 0). Seen from a node at x = 7 that is -8.
    Character shaped(oneVertex({0, 0, 0}), 1, {{{0, 1.f}}});
    ZDRMatrix4x4 shape;
    ZDRMatrix4x4MakeTranslation(&shape, {0, 1, 0});
    ZDRSkinSetDefaultShapeMatrix(shaped.skin, shape);
    moveTo(shaped.node, {7, 0, 0}); // its picture stays where the joints are
    turn(shaped.joints[0], {0, 0, kQuarter});
    expectNear(bentVertex(shaped), {-8, 0, 0});

    // Weights are not brought to a sum of 1: with a total of 0.5 the vertex goes halfway to the
    // origin.
    Character loose(oneVertex({2, 0, 0}), 1, {{{0, 0.5f}}});
    expectNear(bentVertex(loose), {1, 0, 0});
}

static std::vector<std::string> namesOf(const HBArray* members)
{
    std::vector<std::string> names;
    for (HBDictionary* member : HBEach<HBDictionary>(members))
        names.emplace_back(member->get<HBString>("name"_hb)->text());
    return names;
}

// Reads the member's memory as T without a check, so T has to be its exact type. The index is the
// position in the list, which the name lists in the test below pin down.
template <class T> static T valueOf(const HBArray* members, size_t index)
{
    auto member = static_cast<HBDictionary*>(members->at(int64_t(index)));
    return *static_cast<T*>(ZDRInstanceVariableDescriptionGetAddress(member));
}

TEST(ZDRSkinner, TellsItsMembersAndThoseOfItsSkin)
{
    Character character(oneVertex({1, 0, 0}), 1, {{{0, 0.5f}}});
    // Taken before the first bending, when member 5, meshReady, is still false; the same member is
    // true in the later list.
    auto before = ZDRCopyInstanceVariables(character.skinner);
    EXPECT_FALSE(valueOf<bool>(before, 5));
    moveTo(character.joints[0], {5, 0, 0});
    bentVertex(character);
    auto skin = ZDRCopyInstanceVariables(character.skin);
    EXPECT_EQ(namesOf(skin),
        (std::vector<std::string>{"baseMesh", "jointsCount", "weightsCount", "inverseBindMatrices",
            "defaultShapeMatrix", "forcesSoftwareRendering", "meshIsGPUReady",
            "maxInfluencesPerVertex", "vertexWeightIndices[0]", "vertexWeights[0]",
            "jointsForVertexWeights[0]"}));
    EXPECT_EQ(valueOf<int16_t>(skin, 1), 1);
    EXPECT_EQ(valueOf<float>(skin, 9), 0.5f);

    auto skinner = ZDRCopyInstanceVariables(character.skinner);
    EXPECT_EQ(namesOf(skinner),
        (std::vector<std::string>{"attributes", "skin", "skeleton", "joints", "meshCreated",
            "meshReady", "meshDirty", "bboxDirty", "forceSoftwareRendering", "skinnedGeometry",
            "verticesJointsMatrices[0]", "normalsJointsMatrices[0]"}));
    ZDRMatrix4x4 moved;
    ZDRMatrix4x4MakeTranslation(&moved, {5, 0, 0});
    EXPECT_TRUE(valueOf<bool>(skinner, 5));
    // The matrix of the joint holds its translation alone. The influence of 0.5 is not part of it.
    EXPECT_EQ(valueOf<ZDRMatrix4x4>(skinner, 10), moved);
}

TEST(ZDRSkinner, IsPickedWhereItsJointsAre)
{
    auto square =
        makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0}),
                     makeSource(kZDRMeshSemanticTexcoord, 2, {0, 0, 1, 0, 1, 1, 0, 1})},
            {makeElement(kZDRMeshElementTriangles, {0, 1, 2, 0, 2, 3})});
    Character character(square, 1, {{{0, 1.f}}, {{0, 1.f}}, {{0, 1.f}}, {{0, 1.f}}});
    moveTo(character.joints[0], {5, 0, 0});
    // The segment runs along z through the plane of the square and gives null if it meets nothing.
    auto hitAt = [&](double x) {
        auto hits = ZDRNodeCreateHitTestResultsWithSegment(
            character.node, {{x, 0, 5}, {x, 0, -5}}, nullptr);
        return HBRef<ZDRHitTestResult>(
            hits->count() ? HBCast<ZDRHitTestResult>(hits->at(0)) : nullptr);
    };
    // The square now spans x from 4 to 6, so its place at rest must no longer be hit.
    EXPECT_FALSE(hitAt(0));
    auto hit = hitAt(5.5);
    ASSERT_TRUE(hit);
    // The second test runs with the new pose, after which the old hit is asked for its texture
    // coordinate. It was hit 0.5 right of the middle of a square 2 wide, so u = 1.5 / 2 = 0.75 and
    // v = 0.5, whatever the joints did since.
    moveTo(character.joints[0], {0, 3, 0}); // it keeps its place on the surface
    hitAt(0);
    ZDRVector2 place = ZDRHitTestResultGetTextureCoordinate(hit, 0);
    EXPECT_NEAR(place.x, 0.75, 1e-6);
    EXPECT_NEAR(place.y, 0.5, 1e-6);
}

TEST(ZDRSkinner, KeepsItsPoseWhileAnotherThreadHasTheSceneOfItsJoints)
{
    Character character(oneVertex({1, 0, 0}), 1, {{{0, 1.f}}});
    // The joint and the mesh node get different scenes, so bending needs a scene that another
    // thread may hold.
    auto theirs = makeScene({character.joints[0]}), own = makeScene({character.node});
    moveTo(character.joints[0], {5, 0, 0});
    expectNear(bentVertex(character), {6, 0, 0});
    moveTo(character.joints[0], {7, 0, 0});
    ZDRSceneLock(theirs);
    // The lock is held until after join(), so a skinner that waited for it would never finish. It
    // has to answer with its last pose, 6, and takes up the joint's new place only once the scene
    // is free: 1 + 7 = 8.
    std::thread([&] { expectNear(bentVertex(character), {6, 0, 0}); }).join();
    ZDRSceneUnlock(theirs);
    expectNear(bentVertex(character), {8, 0, 0});
}

TEST(ZDRSkinner, PreparesASkinOnceForTwoScenesThatShareNothingElse)
{
    Character character = makeStrip();
    auto twin = ZDRNodeCreateCopy(character.node, false);
    auto skeleton = ZDRNodeCreateCopy(character.skeleton, true);
    ASSERT_TRUE(ZDRSkinnerTransposeSkeleton(ZDRNodeGetSkinner(twin), skeleton));
    // The twin gets a geometry object of its own around the same mesh, so that the two nodes have
    // just this mesh and the skin in common.
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, ZDRGeometryGetMesh(character.node->geometry));
    ZDRNodeSetGeometry(twin, geometry);
    auto scene = makeScene({character.node, character.skeleton});
    auto other = makeScene({twin, skeleton});
    auto update = [](ZDRScene* scene, ZDRNode* node) {
        ZDRSceneLock(scene);
        EXPECT_TRUE(ZDRSkinnerUpdateCurrentMesh(ZDRNodeGetSkinner(node), node));
        ZDRSceneUnlock(scene);
    };
    // Each thread locks its own scene, so the scene locks do not put the two updates in order. The
    // skin itself has to make sure that both end up with one and the same mesh.
    std::thread first(update, scene.get(), character.node.get());
    std::thread second(update, other.get(), twin.get());
    first.join();
    second.join();
    EXPECT_EQ(ZDRNodeGetPresentationMesh(twin), ZDRNodeGetPresentationMesh(character.node));
    EXPECT_EQ(ZDRNodeGetPresentationMesh(twin), ZDRSkinGetMeshForGPU(character.skin));
}

TEST(ZDRSkinner, MovesItsJointsToACopyOfTheSkeleton)
{
    Character character(oneVertex({1, 0, 0}), 3, {{{2, 1.f}}});
    // The copies are made separately, so the twin's skinner has to be told about the new skeleton.
    // It is a second skinner on the same skin, and moving the clone must not reach the original's
    // vertex.
    auto clone = ZDRNodeCreateCopy(character.skeleton, true);
    auto twin = ZDRNodeCreateCopy(character.node, false);
    ZDRSkinner* skinner = ZDRNodeGetSkinner(twin);
    ASSERT_NE(skinner, character.skinner);
    EXPECT_EQ(ZDRSkinnerGetSkin(skinner), character.skin);
    EXPECT_TRUE(ZDRSkinnerTransposeSkeleton(skinner, clone));
    moveTo(clone, {5, 0, 0});
    expectNear(bentVertex(character), {1, 0, 0});
    ZDRMesh* bent = ZDRSkinnerGetSkinnedMesh(skinner, twin);
    expectNear(ZDRVertexReader(ZDRMeshGetVertices(bent)).vector3(0), {6, 0, 0});
    // This copy comes without child nodes, so the joints cannot be found in it. The failed call
    // must leave the skinner with the skeleton it had.
    auto other = ZDRNodeCreateCopy(clone, false);
    EXPECT_FALSE(ZDRSkinnerTransposeSkeleton(skinner, other));
    EXPECT_EQ(ZDRSkinnerGetSkeleton(skinner), clone);

    // A new geometry for the twin must not change what the original's skinner bends.
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, oneVertex({3, 0, 0}).get());
    ZDRNodeSetGeometry(twin, geometry);
    expectNear(bentVertex(character), {1, 0, 0});
}

// The mesh node hangs below joint 1, so a skinner that held its joints strongly would close a
// circle and none of them would ever go.
TEST(ZDRSkinner, GoesWithTheJointsAboveItsNode)
{
    HBWeak<ZDRNode> joint;
    HBRef<ZDRNode> node;
    for (bool isKept : {false, true}) {
        Character character(oneVertex({1, 0, 0}), 3, {{{0, 1.f}}});
        joint = character.joints[0];
        ZDRNodeSetName(character.joints[0], "hip"_hb);
        ZDRNodeSetName(character.joints[1], "knee"_hb);
        ZDRNodeSetName(character.joints[2], "foot"_hb);
        ZDRNodeAddChildNode(character.joints[1], character.node);
        // The vertex follows joint 0, which stays, while joint 1 carries the node itself away by
        // x. In the node's space the vertex therefore ends at 1 - x.
        for (double x : {0, 2}) {
            moveTo(character.joints[1], {x, 0, 0});
            EXPECT_TRUE(ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node));
            expectNear(bentVertex(character), {1 - x, 0, 0});
        }
        auto joints = ZDRSkinnerGetJoints(character.skinner);
        for (int i : {0, 1, 2})
            EXPECT_EQ(joints->at(i), character.joints[size_t(i)]);
        node = isKept ? character.node : nullptr;
    }
    // After the loop the weak reference belongs to the second round, where the mesh node was kept:
    // the hip must be gone all the same.
    EXPECT_FALSE(joint.get());

    // What is left keeps its pose, and finds its place in another skeleton.
    ZDRSkinner* skinner = ZDRNodeGetSkinner(node);
    auto xOfVertex = [&] {
        ZDRMesh* bent = ZDRSkinnerGetSkinnedMesh(skinner, node);
        return ZDRVertexReader(ZDRMeshGetVertices(bent)).vector3(0).x;
    };
    EXPECT_TRUE(ZDRSkinnerUpdateCurrentMesh(skinner, node));
    // The joints no longer exist, and -1 is the pose of the last update, 1 - 2.
    EXPECT_EQ(xOfVertex(), -1);
    auto hip = ZDRNodeCreate(), knee = ZDRNodeCreate(), foot = ZDRNodeCreate();
    ZDRNodeSetName(hip, "hip"_hb);
    ZDRNodeSetName(knee, "knee"_hb);
    ZDRNodeSetName(foot, "foot"_hb);
    ZDRNodeAddChildNode(hip, knee);
    ZDRNodeAddChildNode(knee, foot);
    // The old joints are gone, so the new ones are matched by name. The vertex then follows the
    // new hip to 1 + 5 = 6.
    ASSERT_TRUE(ZDRSkinnerTransposeSkeletonUsingNodeNames(skinner, hip));
    moveTo(hip, {5, 0, 0});
    EXPECT_EQ(xOfVertex(), 6);
}

// Below its joint the node is kept by it and must not hold it; once outside, nothing but the
// skinner is left to keep the joint. It has to change from one to the other when the node leaves.
TEST(ZDRSkinner, KeepsAJointThatItsNodeHasLeft)
{
    Character character(oneVertex({1, 0, 0}), 1, {{{0, 1.f}}});
    ZDRNodeAddChildNode(character.joints[0], character.node);
    ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node);
    ZDRNodeRemoveFromParentNode(character.node);
    ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node);
    HBWeak<ZDRNode> joint = character.joints[0];
    // With the fixture's own references gone, the joint lives through the skinner alone, and
    // moving it still bends the mesh.
    character.joints.clear();
    character.skeleton = nullptr;
    ASSERT_TRUE(joint.get());
    moveTo(joint.get(), {5, 0, 0});
    expectNear(bentVertex(character), {6, 0, 0});
}

TEST(ZDRSkinner, StaysAtRestUntilThereIsAPose)
{
    Character character(oneVertex({1, 0, 0}), 1, {{{0, 1.f}}});
    ZDRSkinnerSetForcesSoftwareRendering(character.skinner, true);
    moveTo(character.joints[0], {2, 0, 0});
    // Bent positions are wanted in the node's space, and a scale of 0 has no inverse that leads
    // there. The update reports failure and no mesh is shown until the scale is back, when the
    // joint's move counts: 1 + 2 = 3.
    scale(character.node, {0, 0, 0}); // it grows in an animation
    EXPECT_FALSE(ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node));
    EXPECT_EQ(ZDRSkinnerGetShownMesh(character.skinner), nullptr);
    scale(character.node, {1, 1, 1});
    EXPECT_TRUE(ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node));
    expectNear(bentVertex(character), {3, 0, 0});
}

// The skin has influences for one vertex and the new mesh has four. The update fails, and the node
// shows the geometry's own mesh, with the box of the unbent square.
TEST(ZDRSkinner, LeavesAGeometryAloneThatItsSkinDoesNotFit)
{
    Character character(oneVertex({1, 0, 0}), 1, {{{0, 1.f}}});
    EXPECT_TRUE(ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node));
    auto larger = ZDRGeometryCreate();
    ZDRGeometrySetMesh(larger, makeQuad().get());
    ZDRNodeSetGeometry(character.node, larger);
    EXPECT_FALSE(ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node));
    EXPECT_EQ(ZDRNodeGetPresentationMesh(character.node), ZDRGeometryGetMesh(larger));
    ZDRAABB box;
    ASSERT_TRUE(ZDRNodeGetBoundingBox(character.node, true, &box));
    expectNear(box.center, {0.5, 0.5, 0});
}

TEST(ZDRSkinner, BendsItsGeometryAgainAfterOthers)
{
    Character character(makeQuad(), 1, std::vector<Influences>(4, {{0, 1.f}}));
    HBRef<ZDRGeometry> own = character.node->geometry;
    moveTo(character.joints[0], {5, 0, 0});
    // These meshes differ from the quad in their number of vertices, so the skin does not fit them
    // and the result of their update is not checked. After each of them the quad has to bend from
    // its own positions at rest again, each vertex moved by 5.
    for (const auto& mesh :
        {oneVertex({1, 0, 0}), ZDRMeshCreateCylinder(kZDRMeshElementTriangles, 6, 2, 1, 1, 1)}) {
        auto other = ZDRGeometryCreate();
        ZDRGeometrySetMesh(other, mesh);
        ZDRNodeSetGeometry(character.node, other);
        ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node);
        ZDRNodeSetGeometry(character.node, own);
        ASSERT_TRUE(ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node));
        for (int i = 0; i < 4; i++) {
            ZDRVector3 atRest =
                ZDRVertexReader(ZDRMeshGetVertices(ZDRGeometryGetMesh(own))).vector3(i);
            expectNear(bentVertex(character, i), atRest + ZDRVector3{5, 0, 0});
        }
    }
}

// The positions are 64-bit numbers here, where the other tests use floats. They must be read by
// their type: (1, 2, 3) moved by 5 along x is (6, 2, 3).
TEST(ZDRSkinner, BendsPositionsOfAnyType)
{
    const double position[] = {1, 2, 3};
    auto data = HBDataCreate(position, sizeof position);
    auto doubles = ZDRMeshSourceCreate(data, kZDRMeshSemanticVertex, 1, 3, kHBNumberTypeDouble);
    Character character(makeMesh({doubles}, {}), 1, {{{0, 1.f}}});
    moveTo(character.joints[0], {5, 0, 0});
    expectNear(bentVertex(character), {6, 2, 3});
}

// The mesh object stays the same and just its positions are replaced, so the skinner cannot go by
// the mesh's identity. A box left from the first round would still be centred at 1.
TEST(ZDRSkinner, GrowsWithItsGeometry)
{
    Character character(oneVertex({1, 0, 0}), 1, {{{0, 1.f}}});
    ZDRAABB box;
    for (float x : {1, 7}) { // a sphere gets another radius
        auto positions = makeSource(kZDRMeshSemanticVertex, 3, {x, 0, 0});
        ZDRMeshSetSourceWithInputSet(ZDRGeometryGetMesh(character.node->geometry), positions, 0);
        ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node);
        ZDRNodeGetBoundingBox(character.node, true, &box);
        expectNear(box.center, {x, 0, 0});
    }
}

// The group holds both the mesh and the skeleton, so its scale cancels out in its own space and
// the centre is 1 + 5 = 6. The third round has the same scale as the first: whatever the round
// with size 0 left behind must not be taken for current.
TEST(ZDRSkinner, KnowsItsPlaceAgainAfterItHadNoSize)
{
    Character character(oneVertex({1, 0, 0}), 1, {{{0, 1.f}}});
    auto group = ZDRNodeCreate();
    ZDRNodeAddChildNode(group, character.node);
    ZDRNodeAddChildNode(group, character.skeleton);
    moveTo(character.joints[0], {5, 0, 0});
    ZDRAABB box;
    for (double size : {1, 0, 1}) {
        scale(group, {size, size, size});
        ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node);
        ZDRNodeGetBoundingBox(group, true, &box);
    }
    expectNear(box.center, {6, 0, 0});
}

// Documents often have a node there that turns and scales the whole skeleton.
TEST(ZDRSkinner, KeepsTheNodeAboveItsJoints)
{
    Character character(oneVertex({1, 0, 0}), 1, {{{0, 1.f}}});
    // The scale sits on the node above the joint and still reaches the vertex, 1 * 3 = 3. Nothing
    // but the skinner keeps that node once the fixture lets go.
    scale(character.skeleton, {3, 3, 3});
    EXPECT_TRUE(ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node));
    HBWeak<ZDRNode> skeleton = character.skeleton;
    character.skeleton = nullptr;
    ASSERT_TRUE(skeleton.get());
    expectNear(bentVertex(character), {3, 0, 0});

    // Inner get() makes a strong reference that lasts to the end of this statement. By then the
    // skinner must have let go of the skeleton, or skeleton, node and skinner would hold each
    // other.
    ZDRNodeAddChildNode(skeleton.get().get(), character.node); // now it would keep itself
    EXPECT_FALSE(skeleton.get());
}

// Its mesh was shown elsewhere, and then came back within a group.
TEST(ZDRSkinner, KeepsNoModelThatGoesBeforeTheNextFrame)
{
    HBWeak<ZDRNode> model;
    {
        Character character(oneVertex({1, 0, 0}), 1, {{{0, 1.f}}});
        auto scene = ZDRSceneCreate();
        auto root = ZDRNodeCreate(), above = ZDRNodeCreate(), group = ZDRNodeCreate();
        model = above;
        ZDRNodeAddChildNode(above, character.skeleton);
        ZDRNodeAddChildNode(group, character.node);
        ZDRNodeAddChildNode(root, above);
        ZDRNodeAddChildNode(root, group);
        ZDRSceneSetRootNode(scene, root);
        // At this update the skeleton is not above the mesh node, so the skinner may hold it. The
        // next line puts the node below the same ancestor with no update after it, and the whole
        // model must still go at the end of the block.
        ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node);
        ZDRNodeAddChildNode(above, group);
    }
    EXPECT_FALSE(model.get());
}

TEST(ZDRSkinner, TellsAGroupWhereItIsAlsoAfterATest)
{
    Character character(oneVertex({1, 0, 0}), 1, {{{0, 1.f}}});
    auto group = ZDRNodeCreate(); // without the skeleton
    ZDRNodeAddChildNode(group, character.node);
    auto centerOfGroup = [&] {
        ZDRAABB box;
        ZDRNodeGetBoundingBox(group, true, &box);
        return box.center;
    };
    expectNear(centerOfGroup(), {1, 0, 0});
    moveTo(character.joints[0], {5, 0, 0});
    // The pose is asked for before the update, which then finds the mesh already bent. It must
    // nevertheless tell the group that its box has changed, or the centre would stay at 1.
    bentVertex(character); // as a hit test asks for it
    ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node);
    expectNear(centerOfGroup(), {6, 0, 0});
}
