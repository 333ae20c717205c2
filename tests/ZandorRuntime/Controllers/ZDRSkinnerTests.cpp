#include "ZandorRuntime/Controllers/ZDRSkinner.h"

#include "GLProfiles.h"
#include "SceneRenderer.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"
#include "ZandorRuntime/Model/ZDRModelDescription.h"
#include "ZandorRuntime/Primitives/ZDRPrimitiveMeshes.h"
#include "ZandorRuntime/Utils/ZDRHitTest.h"

#include <algorithm>
#include <numbers>
#include <thread>

using Influences = std::vector<std::pair<int16_t, float>>; // joint and weight

static HBRef<ZDRSkin> makeSkin(
    ZDRGeometry* geometry, int16_t jointCount, const std::vector<Influences>& influences)
{
    int64_t count = 0;
    for (const Influences& vertex : influences)
        count += int64_t(vertex.size());
    auto skin = ZDRSkinCreateWith(geometry, jointCount, count);
    int64_t* starts;
    int16_t* joints;
    float* weights;
    ZDRSkinGetVertexWeightsPointers(skin, &starts, &joints, &weights);
    for (const Influences& vertex : influences) {
        for (auto [joint, weight] : vertex) {
            *joints++ = joint;
            *weights++ = weight;
        }
        starts[1] = *starts + int64_t(vertex.size());
        starts++;
    }
    return skin;
}

// Joints one below the other, and a node that they bend.
struct Character {
    HBRef<ZDRNode> node = ZDRNodeCreate(), skeleton = ZDRNodeCreate();
    std::vector<HBRef<ZDRNode>> joints;
    HBRef<ZDRSkin> skin;
    HBRef<ZDRSkinner> skinner;

    Character(
        const HBRef<ZDRMesh>& mesh, int16_t jointCount, const std::vector<Influences>& influences)
    {
        auto geometry = ZDRGeometryCreate();
        ZDRGeometrySetMesh(geometry, mesh);
        ZDRNodeSetGeometry(node, geometry);
        auto list = HBMutableArrayCreate();
        for (int16_t i = 0; i < jointCount; i++) {
            joints.push_back(ZDRNodeCreate());
            ZDRNodeAddChildNode(i ? joints[size_t(i) - 1] : skeleton, joints.back());
            list->append(joints.back());
        }
        skin = makeSkin(geometry, jointCount, influences);
        skinner = ZDRSkinnerCreateWith(skin);
        ZDRSkinnerSetSkeleton(skinner, skeleton);
        ZDRSkinnerSetJoints(skinner, list);
        ZDRNodeSetSkinner(node, skinner);
    }
};

static void turn(const HBRef<ZDRNode>& node, const ZDRVector3& angles)
{
    ZDRTransformsSetEulerRotation(node->transforms, angles);
    ZDRNodeTransformDidChange(node);
}

static void scale(const HBRef<ZDRNode>& node, const ZDRVector3& factors)
{
    ZDRTransformsSetScale(node->transforms, factors);
    ZDRNodeTransformDidChange(node);
}

static HBRef<ZDRMesh> oneVertex(const ZDRVector3& position)
{
    return makeMesh({makeSource(kZDRMeshSemanticVertex, 3,
                        {float(position.x), float(position.y), float(position.z)})},
        {makeElement(kZDRMeshElementPoints, {0})});
}

static ZDRVector3 bentVertex(const Character& character, int64_t vertex = 0)
{
    ZDRMesh* mesh = ZDRSkinnerGetSkinnedMesh(character.skinner, character.node);
    return ZDRVertexReader(ZDRMeshGetVertices(mesh)).vector3(vertex);
}

static void expectNear(const ZDRVector3& a, const ZDRVector3& b)
{
    EXPECT_NEAR(a.x, b.x, 1e-5);
    EXPECT_NEAR(a.y, b.y, 1e-5);
    EXPECT_NEAR(a.z, b.z, 1e-5);
}

static constexpr double kQuarter = std::numbers::pi / 2;

TEST(ZDRSkinner, MovesVerticesByTheWeightsOfTheirJoints)
{
    Character half(oneVertex({0, 1, 0}), 2, {{{0, 0.5f}, {1, 0.5f}}});
    turn(half.joints[1], {0, 0, kQuarter});
    expectNear(bentVertex(half), {-0.5, 0.5, 0});

    Character bound(oneVertex({2, 0, 0}), 1, {{{0, 1.f}}});
    ZDRMatrix4x4MakeTranslation(ZDRSkinGetInverseBindMatricesPtr(bound.skin), {-1, 0, 0});
    moveTo(bound.joints[0], {1, 0, 0});
    turn(bound.joints[0], {0, 0, kQuarter});
    expectNear(bentVertex(bound), {1, 1, 0});

    Character shaped(oneVertex({0, 0, 0}), 1, {{{0, 1.f}}});
    ZDRMatrix4x4 shape;
    ZDRMatrix4x4MakeTranslation(&shape, {0, 1, 0});
    ZDRSkinSetDefaultShapeMatrix(shaped.skin, shape);
    moveTo(shaped.node, {7, 0, 0}); // its picture stays where the joints are
    turn(shaped.joints[0], {0, 0, kQuarter});
    expectNear(bentVertex(shaped), {-8, 0, 0});

    Character loose(oneVertex({2, 0, 0}), 1, {{{0, 0.5f}}});
    expectNear(bentVertex(loose), {1, 0, 0});
}

TEST(ZDRSkinner, IsPickedWhereItsJointsAre)
{
    auto square =
        makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0}),
                     makeSource(kZDRMeshSemanticTexcoord, 2, {0, 0, 1, 0, 1, 1, 0, 1})},
            {makeElement(kZDRMeshElementTriangles, {0, 1, 2, 0, 2, 3})});
    Character character(square, 1, {{{0, 1.f}}, {{0, 1.f}}, {{0, 1.f}}, {{0, 1.f}}});
    moveTo(character.joints[0], {5, 0, 0});
    auto hitAt = [&](double x) {
        auto hits = ZDRNodeCreateHitTestResultsWithSegment(
            character.node, {{x, 0, 5}, {x, 0, -5}}, nullptr);
        return HBRef<ZDRHitTestResult>(
            hits->count() ? HBCast<ZDRHitTestResult>(hits->at(0)) : nullptr);
    };
    EXPECT_FALSE(hitAt(0));
    auto hit = hitAt(5.5);
    ASSERT_TRUE(hit);
    moveTo(character.joints[0], {0, 3, 0}); // it keeps its place on the surface
    hitAt(0);
    ZDRVector2 place = ZDRHitTestResultGetTextureCoordinate(hit, 0);
    EXPECT_NEAR(place.x, 0.75, 1e-6);
    EXPECT_NEAR(place.y, 0.5, 1e-6);
}

TEST(ZDRSkinner, KeepsItsPoseWhileAnotherThreadHasTheSceneOfItsJoints)
{
    Character character(oneVertex({1, 0, 0}), 1, {{{0, 1.f}}});
    auto theirs = makeScene({character.joints[0]}), own = makeScene({character.node});
    moveTo(character.joints[0], {5, 0, 0});
    expectNear(bentVertex(character), {6, 0, 0});
    moveTo(character.joints[0], {7, 0, 0});
    ZDRSceneLock(theirs);
    std::thread([&] { expectNear(bentVertex(character), {6, 0, 0}); }).join();
    ZDRSceneUnlock(theirs);
    expectNear(bentVertex(character), {8, 0, 0});
}

TEST(ZDRSkinner, MovesItsJointsToACopyOfTheSkeleton)
{
    Character character(oneVertex({1, 0, 0}), 3, {{{2, 1.f}}});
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
    auto other = ZDRNodeCreateCopy(clone, false);
    EXPECT_FALSE(ZDRSkinnerTransposeSkeleton(skinner, other));
    EXPECT_EQ(ZDRSkinnerGetSkeleton(skinner), clone);

    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, oneVertex({3, 0, 0}).get());
    ZDRNodeSetGeometry(twin, geometry);
    expectNear(bentVertex(character), {1, 0, 0});
}

// Pictures

class Skins : public testing::TestWithParam<int32_t> { };
INSTANTIATE_TEST_SUITE_P(
    , Skins, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

// A tube over thirty joints, which needs several parts on the GPU.
static Character makeTube()
{
    auto mesh = ZDRMeshCreateCylinder(kZDRMeshElementTriangles, 24, 60, 0.5, 6, 1);
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
    std::vector<Influences> influences;
    for (int64_t i = 0; i < positions.count(); i++) {
        double place = std::clamp((positions.vector3(i).y + 3) / 6 * 29, 0., 28.999);
        auto joint = int16_t(place);
        auto part = float(place - joint);
        influences.push_back({{joint, 1 - part}, {int16_t(joint + 1), part}});
    }
    Character tube(mesh, 30, influences);
    for (int i = 0; i < 30; i++) {
        double height = -3 + i * 6 / 29.;
        ZDRMatrix4x4MakeTranslation(
            ZDRSkinGetInverseBindMatricesPtr(tube.skin) + i, {0, -height, 0});
        moveTo(tube.joints[size_t(i)], {0, i ? 6 / 29. : -3, 0});
    }
    auto colored = [](const ZDRColor4& color) {
        return makeMaterial(color, kZDRLightingModelLambert);
    };
    ZDRGeometryAppendMaterial(tube.node->geometry, colored({1, 0.5, 0.25, 1}).get());
    ZDRGeometryAppendMaterial(tube.node->geometry, colored({0, 0, 1, 1}).get());
    return tube;
}

TEST_P(Skins, LookTheSameFromTheGPUAndTheProcessor)
{
    Character tube = makeTube();
    auto light = makeLight(kZDRLightTypeDirectional);
    turn(light, {-0.3, 0.4, 0});
    auto scene = makeScene({tube.node, tube.skeleton, light});
    SceneRenderer renderer(GetParam(), scene);
    for (size_t i = 1; i < 30; i++)
        turn(tube.joints[i], {0, 0, 0.05});
    scale(tube.joints[12], {1.5, 1, 0.6});
    renderer.frame();
    EXPECT_FALSE(ZDRSkinnerUsesSoftwareRendering(tube.skinner));
    EXPECT_GT(ZDRMeshGetElementsCount(ZDRSkinnerGetShownMesh(tube.skinner)), 3);
    std::vector<Pixel> onGPU;
    int seen = 0;
    for (int i = 0; i < 64 * 64; i++) {
        onGPU.push_back(renderer.at(i % 64, i / 64));
        seen += onGPU.back()[0] != 255;
    }
    EXPECT_GT(seen, 500);
    ZDRSkinnerSetForcesSoftwareRendering(tube.skinner, true);
    renderer.frame();
    int different = 0;
    for (int i = 0; i < 64 * 64; i++) {
        Pixel pixel = renderer.at(i % 64, i / 64);
        for (size_t c = 0; c < 3; c++)
            different += std::abs(pixel[c] - onGPU[size_t(i)][c]) > 1;
    }
    EXPECT_LT(different, 12);
}

// Morphs

static HBRef<ZDRGeometry> shape(float x, int vertices = 1)
{
    std::vector<float> positions;
    for (int i = 0; i < vertices; i++)
        positions.insert(positions.end(), {x, 0, 0});
    auto geometry = ZDRGeometryCreate();
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, positions)}, {});
    ZDRGeometrySetMesh(geometry, mesh);
    return geometry;
}

TEST(ZDRMorpher, BlendsShapesByTheirWeights)
{
    struct Case {
        int32_t mode;
        float first, second;
        int secondCount;
        double x;
    };
    for (const Case& test : {Case{0, 0.25f, 0, 1, 3}, Case{1, 0.25f, 0, 1, 3.5},
             Case{0, 0.25f, 0.5f, 1, 7}, Case{0, 0.25f, 0.5f, 2, 3}}) {
        auto morph = ZDRMorphCreate();
        auto targets = HBArrayCreateWithVector({shape(6), shape(10, test.secondCount)});
        ZDRMorphSetTargets(morph, targets);
        ZDRMorphSetCalculationMode(morph, test.mode);
        ZDRMorphSetWeightAtIndex(morph, 0, test.first);
        ZDRMorphSetWeightAtIndex(morph, 1, test.second);
        auto morpher = ZDRMorpherCreateWith(morph);
        auto node = ZDRNodeCreate();
        ZDRNodeSetGeometry(node, shape(2).get());
        ZDRNodeSetMorpher(node, morpher);
        ZDRMorpherUpdateIfNeeded(morpher, node);
        ZDRMesh* mesh = ZDRMorpherGetMorphedMesh(morpher);
        EXPECT_NEAR(ZDRVertexReader(ZDRMeshGetVertices(mesh)).vector3(0).x, test.x, 1e-5);
        ZDRNodeSetGeometry(node, shape(4, 3).get()); // other vertices: no target fits
        ZDRMorpherUpdateIfNeeded(morpher, node);
        mesh = ZDRMorpherGetMorphedMesh(morpher);
        EXPECT_EQ(ZDRVertexReader(ZDRMeshGetVertices(mesh)).vector3(2).x, 4);
    }
}

TEST(ZDRMorpher, FeedsTheSkinnerOfItsNode)
{
    Character character(oneVertex({0, 0, 0}), 1, {{{0, 1.f}}});
    moveTo(character.joints[0], {2, 0, 0});
    auto morph = ZDRMorphCreate();
    auto higher = ZDRGeometryCreate();
    ZDRGeometrySetMesh(higher, oneVertex({0, 1, 0}).get());
    auto targets = HBArrayCreateWithVector({higher});
    ZDRMorphSetTargets(morph, targets);
    ZDRMorphSetWeightAtIndex(morph, 0, 0.25f);
    ZDRNodeSetMorpher(character.node, ZDRMorpherCreateWith(morph).get());
    ZDRMorpherUpdateIfNeeded(ZDRNodeGetMorpher(character.node), character.node);
    EXPECT_TRUE(ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node));
    EXPECT_TRUE(ZDRSkinnerUsesSoftwareRendering(character.skinner));
    expectNear(bentVertex(character), {2, 0.25, 0});
    auto twin = ZDRNodeCreateCopy(character.node, false);
    ZDRMorphSetWeightAtIndex(ZDRMorpherGetMorph(ZDRNodeGetMorpher(twin)), 0, 1);
    expectNear(bentVertex(character), {2, 0.25, 0});
    ZDRNodeSetMorpher(character.node, nullptr);
    EXPECT_TRUE(ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node));
    EXPECT_FALSE(ZDRSkinnerUsesSoftwareRendering(character.skinner));
}

TEST(ZDRMorph, HasKeyPathsForItsWeights)
{
    auto node = ZDRNodeCreate();
    auto morph = ZDRMorphCreate();
    ZDRNodeSetGeometry(node, shape(0).get());
    auto targets = HBArrayCreateWithVector({shape(1), shape(2), shape(3)});
    ZDRMorphSetTargets(morph, targets);
    ZDRNodeSetMorpher(node, ZDRMorpherCreateWith(morph).get());
    auto first = ZDRHBTypeGetModelInfoAtPath(morph, "weights"_hb);
    auto third = ZDRHBTypeGetModelInfoAtPath(morph, "weights(2)"_hb);
    auto second = ZDRHBTypeGetModelInfoAtPath(node, "morpher.weights[1]"_hb);
    ASSERT_TRUE(first.address);
    EXPECT_EQ(static_cast<char*>(second.address) - static_cast<char*>(first.address), 4);
    EXPECT_EQ(static_cast<char*>(third.address) - static_cast<char*>(first.address), 8);
    EXPECT_FALSE(ZDRHBTypeGetModelInfoAtPath(morph, "weights[3]"_hb).address);
    float weight = 0.5;
    ZDRSetValue(second.owner, second.address, &weight, sizeof weight);
    EXPECT_EQ(ZDRMorphGetWeightAtIndex(morph, 1), 0.5f);
}
