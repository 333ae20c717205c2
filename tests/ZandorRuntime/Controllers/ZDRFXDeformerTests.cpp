#include "ZandorRuntime/FXDeformer/ZDRFXDeformers.h"

#include "ZandorRuntime/Controllers/CharacterFixtures.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/FXDeformer/ZDRFXDeformerManager.h"

static HBRef<ZDRNode> makeTriangle()
{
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

    std::srand(3);
    int expected = std::rand();
    std::srand(3);
    ZDRFXDeformerManagerApply(manager);
    EXPECT_EQ(std::rand(), expected); // the application's own numbers go on

    ZDRMesh* mesh = meshOf(node);
    EXPECT_EQ(trianglesOf(ZDRMeshGetElementAtIndex(mesh, 0)).size(), 16u);
    auto positions = numbersOf(ZDRMeshGetVertices(mesh));
    auto coordinates =
        numbersOf(ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, 0));
    ASSERT_EQ(positions.size() / 3, coordinates.size() / 2);
    for (size_t i = 0; i < coordinates.size() / 2; i++) {
        EXPECT_NEAR(positions[i * 3], coordinates[i * 2], 0.1);
        EXPECT_NEAR(positions[i * 3 + 1], coordinates[i * 2 + 1], 0.1);
    }
    ZDRFXDeformerManagerApply(manager);
    EXPECT_EQ(numbersOf(ZDRMeshGetVertices(meshOf(node))), positions);
    ZDRFXDeformerNoiseSetSeed(noise, 8);
    ZDRFXDeformerManagerApply(manager);
    EXPECT_NE(numbersOf(ZDRMeshGetVertices(meshOf(node))), positions);
    ZDRFXDeformerNoiseSetSeed(noise, 7);
    ZDRFXDeformerManagerApply(manager);
    EXPECT_EQ(numbersOf(ZDRMeshGetVertices(meshOf(node))), positions);
}

TEST(ZDRFXDeformers, GoTowardsAnotherMesh)
{
    auto node = makeTriangle();
    auto morph = ZDRFXDeformerMorphCreate();
    ZDRFXDeformerMorphSetTarget(
        morph, makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 0, 3, 4, 0})}, {}).get());
    ZDRFXDeformerMorphSetAmount(morph, 0.5);
    auto manager = ZDRFXDeformerManagerCreate();
    ZDRFXDeformerManagerAddDeformer(manager, morph, node);
    ZDRFXDeformerManagerApply(manager);
    EXPECT_EQ(
        numbersOf(ZDRMeshGetVertices(meshOf(node))), (Numbers{0, 0, 0, 2, 2, 0, 1.5, 2.5, 0}));
    ZDRVector3 minimum, maximum;
    ZDRGetBoundingBox(meshOf(node), false, &minimum, &maximum);
    EXPECT_EQ(maximum, (ZDRVector3{2, 2.5, 0}));
}

TEST(ZDRFXDeformers, ComeBeforeTheSkeleton)
{
    Character character(oneVertex({1, 0, 0}), 1, {{{0, 1.f}}});
    moveTo(character.joints[0], {5, 0, 0});
    auto morph = ZDRFXDeformerMorphCreate();
    ZDRFXDeformerMorphSetTarget(morph, oneVertex({1, 4, 0}).get());
    auto manager = ZDRFXDeformerManagerCreate();
    ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node);
    ZDRFXDeformerManagerAddDeformer(manager, morph, character.node);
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
