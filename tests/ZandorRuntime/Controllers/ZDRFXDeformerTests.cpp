/*
 * Checks deformers, which change the mesh of a node when their manager is applied. The manager
 * runs them in the order in which they were added, and repeated calls start again from the
 * undeformed mesh, so changes don't pile up. The tests set up a node, add deformers, apply the
 * manager and then fetch the mesh again to see the result. Some compare numbers and one compares
 * pictures, while the last puts a skeleton after the deformer.
 */
#include "ZandorRuntime/FXDeformer/ZDRFXDeformers.h"

#include "PictureFiles.h"
#include "ZandorRuntime/Controllers/CharacterFixtures.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/FXDeformer/ZDRFXDeformerManager.h"

static HBRef<ZDRNode> makeTriangle()
{
    // The texture coordinates equal x and y, so after a deformation they still tell where a point
    // was.
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 0, 1, 0, 0, 0, 1, 0}),
                             makeSource(kZDRMeshSemanticNormal, 3, {0, 0, 1, 0, 0, 1, 0, 0, 1}),
                             makeSource(kZDRMeshSemanticTexcoord, 2, {0, 0, 1, 0, 0, 1})},
        {makeElement(kZDRMeshElementTriangles, {0, 1, 2})});
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, mesh);
    auto node = ZDRNodeCreate();
    ZDRNodeSetGeometry(node, geometry);
    return node;
}

static ZDRMesh* meshOf(const HBRef<ZDRNode>& node)
{
    return ZDRGeometryGetMesh(ZDRNodeGetGeometry(node));
}

TEST(ZDRFXDeformers, MoveAndDivideInTheirOrder)
{
    auto node = makeTriangle();
    auto noise = ZDRFXDeformerNoiseCreate();
    ZDRFXDeformerNoiseSetAmount(noise, 0.1);
    ZDRFXDeformerNoiseSetSeed(noise, 7);
    auto subdivide = ZDRFXDeformerSubdivideCreate();
    ZDRFXDeformerSubdivideSetIteration(subdivide, 2);
    auto manager = ZDRFXDeformerManagerCreate();
    ZDRFXDeformerManagerAddDeformer(manager, noise, node);
    ZDRFXDeformerManagerAddDeformer(manager, subdivide, node);

    // Both calls of srand start the same sequence. If the noise took numbers from std::rand, the
    // next one would no longer be the first of that sequence.
    std::srand(3);
    int expected = std::rand();
    std::srand(3);
    ZDRFXDeformerManagerApply(manager);
    EXPECT_EQ(std::rand(), expected); // the application's own numbers go on

    ZDRMesh* mesh = meshOf(node);
    // Each iteration splits a triangle into four, so two of them give 4 * 4 = 16.
    EXPECT_EQ(trianglesOf(ZDRMeshGetElementAtIndex(mesh, 0)).size(), 16u);
    auto positions = numbersOf(ZDRMeshGetVertices(mesh));
    auto coordinates =
        numbersOf(ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, 0));
    ASSERT_EQ(positions.size() / 3, coordinates.size() / 2);
    for (size_t i = 0; i < coordinates.size() / 2; i++) {
        // The noise comes first and moves only the three corners. The new points lie between
        // these, so they too stay within 0.1 of their texture coordinates.
        EXPECT_NEAR(positions[i * 3], coordinates[i * 2], 0.1);
        EXPECT_NEAR(positions[i * 3 + 1], coordinates[i * 2 + 1], 0.1);
    }
    ZDRFXDeformerManagerApply(manager);
    EXPECT_EQ(numbersOf(ZDRMeshGetVertices(meshOf(node))), positions);
    // Another seed has to give other positions, and going back to 7 has to restore the first ones
    // exactly, with nothing left over from seed 8.
    ZDRFXDeformerNoiseSetSeed(noise, 8);
    ZDRFXDeformerManagerApply(manager);
    EXPECT_NE(numbersOf(ZDRMeshGetVertices(meshOf(node))), positions);
    ZDRFXDeformerNoiseSetSeed(noise, 7);
    ZDRFXDeformerManagerApply(manager);
    EXPECT_EQ(numbersOf(ZDRMeshGetVertices(meshOf(node))), positions);
}

// Red grows along the first texture coordinate, green along the second.
static HBRef<ZDRMaterial> makeGradient()
{
    std::vector<uint8_t> pixels;
    // The largest value is 31 * 8 = 248, which fits into a byte. Blue is 0 throughout, and that
    // tells the triangle from the white background when the pixels are counted.
    for (int i = 0; i < 32 * 32; i++)
        pixels.insert(pixels.end(), {uint8_t(i % 32 * 8), uint8_t(i / 32 * 8), 0, 255});
    auto file = encodePicture("png", 32, 32, 4, pixels);
    auto image = ZDRImageCreateWithData(HBDataCreate(file.data(), int64_t(file.size())).get());
    auto material = makeMaterial({1, 1, 1, 1});
    ZDREffectCommonProfileSetImage(
        ZDRMaterialGetCommonProfile(material), kZDREffectPropertyDiffuse, image);
    return material;
}

TEST(ZDRFXDeformers, DivideWithoutAnyoneSeeingIt)
{
    // The noise moves the corners before they are divided, so both pictures start from the same
    // flat triangle. Dividing it must not shift its outline or its texture. In the other order
    // each new point would get noise of its own.
    auto draw = [](uint32_t iterations) {
        auto node = makeTriangle();
        ZDRGeometryAppendMaterial(node->geometry, makeGradient().get());
        scale(node, {3, 3, 1});
        auto noise = ZDRFXDeformerNoiseCreate();
        ZDRFXDeformerNoiseSetAmount(noise, 0.1);
        auto subdivide = ZDRFXDeformerSubdivideCreate();
        ZDRFXDeformerSubdivideSetIteration(subdivide, iterations);
        auto manager = ZDRFXDeformerManagerCreate();
        ZDRFXDeformerManagerAddDeformer(manager, noise, node);
        ZDRFXDeformerManagerAddDeformer(manager, subdivide, node);
        ZDRFXDeformerManagerApply(manager);
        SceneRenderer renderer(kHGLProfile3_2Core, makeScene({node}));
        renderer.frame();
        std::vector<Pixel> pixels;
        for (int i = 0; i < 64 * 64; i++)
            pixels.push_back(renderer.at(i % 64, i / 64));
        return pixels;
    };
    auto whole = draw(0), divided = draw(2);
    EXPECT_EQ(draw(2), divided);
    int seen = 0, different = 0;
    for (size_t i = 0; i < whole.size(); i++) {
        seen += whole[i][2] == 0;
        for (size_t c = 0; c < 4; c++)
            different += std::abs(whole[i][c] - divided[i][c]) > 1;
    }
    // With sides of 3 units the triangle covers 4.5 * 64 = 288 pixels before the noise, so this
    // rules out two empty pictures that agree.
    EXPECT_GT(seen, 200);
    EXPECT_LT(different, 6); // on the edge
}

TEST(ZDRFXDeformers, GoTowardsAnotherMesh)
{
    auto node = makeTriangle();
    auto morph = ZDRFXDeformerMorphCreate();
    // The target has two vertices for the triangle's three. The third goes towards the last one as
    // well: (0, 1) half way to (3, 4) is (1.5, 2.5).
    ZDRFXDeformerMorphSetTarget(
        morph, makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 0, 3, 4, 0})}, {}).get());
    ZDRFXDeformerMorphSetAmount(morph, 0.5);
    auto manager = ZDRFXDeformerManagerCreate();
    ZDRFXDeformerManagerAddDeformer(manager, morph, node);
    ZDRFXDeformerManagerApply(manager);
    EXPECT_EQ(
        numbersOf(ZDRMeshGetVertices(meshOf(node))), (Numbers{0, 0, 0, 2, 2, 0, 1.5, 2.5, 0}));
    ZDRVector3 minimum, maximum;
    // The box must be that of the moved mesh, with x = 2 from the second vertex and y = 2.5 from
    // the third.
    ZDRGetBoundingBox(meshOf(node), false, &minimum, &maximum);
    EXPECT_EQ(maximum, (ZDRVector3{2, 2.5, 0}));
}

TEST(ZDRFXDeformers, LeaveNodesAloneThatHaveLeftTheScene)
{
    auto node = makeTriangle();
    auto scene = makeScene({node});
    ZDRFXDeformerManager* manager = ZDRSceneGetFXDeformerManager(scene);
    auto noise = ZDRFXDeformerNoiseCreate();
    ZDRFXDeformerManagerAddDeformer(manager, noise, node);
    for (bool isInScene : {true, false, true}) {
        if (isInScene)
            ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), node);
        else
            ZDRNodeRemoveFromParentNode(node);
        // The flag is cleared by hand, so finding it set afterwards means that the manager has run
        // this deformer.
        noise->upToDate = false;
        ZDRFXDeformerManagerApply(manager);
        EXPECT_EQ(noise->upToDate, isInScene);
    }
}

TEST(ZDRFXDeformers, ComeBeforeTheSkeleton)
{
    Character character(oneVertex({1, 0, 0}), 1, {{{0, 1.f}}});
    moveTo(character.joints[0], {5, 0, 0});
    auto morph = ZDRFXDeformerMorphCreate();
    ZDRFXDeformerMorphSetTarget(morph, oneVertex({1, 4, 0}).get());
    auto manager = ZDRFXDeformerManagerCreate();
    // The skinner makes a bent mesh before the deformer is added, so it has to notice later that
    // this mesh is out of date.
    ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node);
    ZDRFXDeformerManagerAddDeformer(manager, morph, character.node);
    // y becomes 0.25 * 4 = 1 and then 0.5 * 4 = 2, both counted from the first mesh, and the joint
    // adds 5 to x. A deformer that came after the skeleton would pull x from 6 towards 1 and give
    // 4.75 in the first round.
    for (double amount : {0.25, 0.5}) {
        ZDRFXDeformerMorphSetAmount(morph, amount);
        ZDRFXDeformerManagerApply(manager);
        ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node);
        ZDRMesh* shown = ZDRNodeGetPresentationMesh(character.node);
        expectNear(ZDRVertexReader(ZDRMeshGetVertices(shown)).vector3(0), {6, amount * 4, 0});
        ZDRAABB box;
        ZDRNodeGetBoundingBox(character.node, true, &box);
        expectNear(box.center, {6, amount * 4, 0});
    }
}
