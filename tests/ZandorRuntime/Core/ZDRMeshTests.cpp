#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Math/MathMatchers.h"

#include <thread>

TEST(ZDRMesh, NumbersTheSourcesOfASemantic)
{
    auto mesh = makeQuad();
    auto second = makeSource(kZDRMeshSemanticTexcoord, 2, {0, 0});
    EXPECT_EQ(ZDRMeshAddSource(mesh, second), 1);
    EXPECT_EQ(ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, 1), second.get());
    EXPECT_FALSE(ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, 2));

    auto color = makeSource(kZDRMeshSemanticColor, 3, {1, 1, 1});
    EXPECT_FALSE(ZDRMeshSetSourceWithInputSet(mesh, color, 1));
    EXPECT_TRUE(ZDRMeshSetSourceWithInputSet(mesh, color, 0));
    EXPECT_FALSE(ZDRMeshSetSourceWithInputSet(mesh, color, 2));
    EXPECT_EQ(ZDRMeshComputeClientStateMask(mesh), 0xFu);
    ZDRMeshRemoveSource(mesh, color);
    EXPECT_FALSE(ZDRMeshContainsSourcesWithSemantic(mesh, kZDRMeshSemanticColor));
    color->semantic = kZDRMeshSemanticUnknown;
    EXPECT_EQ(ZDRMeshAddSource(mesh, color), -1);
}

TEST(ZDRMesh, KeepsItsBoxUntilPositionsAreSet)
{
    ZDRVector3 minimum, maximum;
    auto mesh = makeQuad();
    ASSERT_TRUE(ZDRGetBoundingBox(mesh, false, &minimum, &maximum));
    EXPECT_EQ(maximum, (ZDRVector3{1, 1, 0}));
    ZDRSphere sphere;
    ASSERT_TRUE(ZDRGetBoundingSphere(mesh, false, &sphere));
    EXPECT_TRUE(isNear(sphere, ZDRSphere{{0.5, 0.5, 0}, float(std::sqrt(0.5))}));
    ZDRMeshGetElementBBoxAtIndex(mesh, 0, &minimum, &maximum);
    EXPECT_EQ(maximum, (ZDRVector3{1, 1, 0}));

    auto other = makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 5, 1, 0, 5, 0, 3, 5});
    ZDRMeshSetSourceWithInputSet(mesh, other, 0);
    ASSERT_TRUE(ZDRGetBoundingBox(mesh, false, &minimum, &maximum));
    EXPECT_EQ(maximum, (ZDRVector3{1, 3, 5}));
    ZDRMeshGetElementBBoxAtIndex(mesh, 0, &minimum, &maximum);
    EXPECT_EQ(minimum, (ZDRVector3{0, 0, 5}));
}

TEST(ZDRMesh, KnowsTheBoxesOfElementsThatItShares)
{
    auto mesh = makeQuad();
    auto flat = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, std::vector<float>(12))},
        {ZDRMeshGetElementAtIndex(mesh, 0)});
    for (double size : {1, 0, 1}) {
        ZDRVector3 minimum, maximum;
        ZDRMeshGetElementBBoxAtIndex(size ? mesh : flat, 0, &minimum, &maximum);
        EXPECT_EQ(maximum, (ZDRVector3{size, size, 0}));
    }
}

TEST(ZDRMesh, HasNoBoxWithoutPositionData)
{
    ZDRVector3 minimum, maximum{1, 1, 1};
    auto mesh = ZDRMeshCreate();
    EXPECT_TRUE(ZDRGetBoundingBox(mesh, false, &minimum, &maximum));
    EXPECT_EQ(maximum, ZDRVector3());
    auto source = ZDRMeshSourceCreate(nullptr, kZDRMeshSemanticVertex, 3, 3, kHBNumberTypeFloat);
    ZDRMeshAddSource(mesh, source);
    EXPECT_FALSE(ZDRGetBoundingBox(mesh, false, &minimum, &maximum));
}

TEST(ZDRMesh, KnowsWhetherASourceCanBeChanged)
{
    auto mesh = makeQuad();
    EXPECT_FALSE(ZDRMeshHasMutableSources(mesh));
    HBRef<ZDRMeshSource> fixed = ZDRMeshGetVertices(mesh);
    ZDRMeshMakeSourcesMutable(mesh);
    EXPECT_TRUE(ZDRMeshHasMutableSources(mesh));
    ZDRMeshSourceSetValueAtIndexAsVector3(ZDRMeshGetVertices(mesh), {9, 9, 9}, 0);
    EXPECT_EQ(numbersOf(fixed)[0], 0);
    ZDRMeshMakeSourcesImmutable(mesh);
    EXPECT_FALSE(ZDRMeshHasMutableSources(mesh));
}

struct MeshTypeCase {
    const char* name;
    ZDRMeshElementType type;
    Indexes indexes;
    uint32_t count;
};

class MeshElementType : public testing::TestWithParam<MeshTypeCase> { };

TEST_P(MeshElementType, ShowsTrianglesAsLinesOrPoints)
{
    auto mesh = makeMesh({}, {makeElement(kZDRMeshElementTriangles, {0, 1, 2, 2, 1, 3})});
    ZDRMeshSetElementType(mesh, GetParam().type);
    ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, 0);
    EXPECT_EQ(indexesOf(element), GetParam().indexes);
    EXPECT_EQ(element->count, GetParam().count);
    ZDRMeshSetElementType(mesh, kZDRMeshElementPoints); // only from triangles
    EXPECT_EQ(element->type, GetParam().type);
}

INSTANTIATE_TEST_SUITE_P(ZDRMesh, MeshElementType,
    testing::Values(
        MeshTypeCase{"Lines", kZDRMeshElementLines, {0, 1, 1, 2, 2, 0, 2, 1, 1, 3, 3, 2}, 6},
        MeshTypeCase{"Points", kZDRMeshElementPoints, {0, 1, 2, 2, 1, 3}, 6}),
    [](const auto& info) { return info.param.name; });

// Normals in bytes too, and in strips.
TEST(ZDRMesh, MakesOneNormalForEachTriangle)
{
    std::vector<int8_t> normals{0, 0, 127, 0, 127, 0, 0, 127, 0, 0, 127, 0};
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticNormal, 3, kZDRBaseTypeChar, normals)},
        {makeElement(kZDRMeshElementTriangleStrip, {0, 1, 2, 3}),
            makeElement(kZDRMeshElementLines, {0, 1})});
    const ZDRMeshSource* made = ZDRMeshGetElementPrimitiveNormalsAtIndex(mesh, 0);
    ASSERT_TRUE(made);
    ZDRVertexReader reader(made);
    ASSERT_EQ(reader.count(), 2);
    EXPECT_TRUE(isNear(reader.vector3(0), ZDRVector3{0, 2 / std::sqrt(5), 1 / std::sqrt(5)}, 1e-6));
    EXPECT_TRUE(isNear(reader.vector3(1), ZDRVector3{0, 1, 0}, 1e-6));
    EXPECT_EQ(ZDRMeshGetElementPrimitiveNormalsAtIndex(mesh, 0), made);
    EXPECT_FALSE(ZDRMeshGetElementPrimitiveNormalsAtIndex(mesh, 1));
}

// The copies share the elements of the original.
TEST(ZDRMesh, KeepsItsElementsAndNormalsFromThoseOfItsCopies)
{
    auto mesh = makeQuad();
    ZDRMeshSetElementType(ZDRMeshCreateCopy(mesh).get(), kZDRMeshElementLines);
    EXPECT_EQ(indexesOf(ZDRMeshGetElementAtIndex(mesh, 0)), (Indexes{0, 1, 2, 0, 2, 3}));

    auto firstNormal = [](ZDRMesh* mesh) {
        return ZDRVertexReader(ZDRMeshGetElementPrimitiveNormalsAtIndex(mesh, 0)).vector3(0);
    };
    EXPECT_EQ(firstNormal(mesh), (ZDRVector3{0, 0, 1}));
    ZDRMatrix4x4 turn;
    ZDRMatrix4x4MakeRotationX(&turn, kPi / 2);
    auto turned = ZDRMeshCopyWithTransform(mesh, turn);
    EXPECT_TRUE(isNear(firstNormal(turned), ZDRVector3{0, -1, 0}, 1e-6));
    EXPECT_EQ(firstNormal(mesh), (ZDRVector3{0, 0, 1}));

    ZDRMeshSetSourceWithInputSet(turned, ZDRMeshGetNormals(mesh), 0);
    EXPECT_EQ(firstNormal(turned), (ZDRVector3{0, 0, 1}));
    ZDRMeshMakeSourcesMutable(mesh);
    EXPECT_EQ(firstNormal(mesh), (ZDRVector3{0, 0, 1}));
    for (int64_t i = 0; i < 4; i++)
        ZDRMeshSourceSetValueAtIndexAsVector3(ZDRMeshGetNormals(mesh), {1, 0, 0}, i);
    EXPECT_EQ(firstNormal(mesh), (ZDRVector3{1, 0, 0}));
}

TEST(ZDRMesh, SharesNoDataThatCanChangeWithADeepCopy)
{
    auto mesh = makeQuad();
    ZDRMeshMakeSourcesMutable(mesh);
    auto copy = ZDRMeshCreateDeepCopy(mesh);
    ZDRMeshSourceSetValueAtIndexAsVector3(ZDRMeshGetVertices(mesh), {9, 9, 9}, 0);
    EXPECT_EQ(numbersOf(ZDRMeshGetVertices(copy)), numbersOf(ZDRMeshGetVertices(makeQuad().get())));
}

// Threads that don't share a lock have scenes of their own.
TEST(ZDRMesh, IsShownInSeveralScenesAtOnce)
{
    auto mesh = makeQuad();
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([&mesh] {
            for (int turn = 0; turn < 500; turn++) {
                auto geometry = ZDRGeometryCreate();
                ZDRGeometrySetMesh(geometry, mesh);
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_TRUE(mesh->geometries.empty());
}

// Debug builds end when locks are taken in the wrong order.
TEST(ZDRMesh, MakesNormalsAnewWhileScenesShareThings)
{
    HBRef<ZDRScene> scenes[] = {ZDRSceneCreate(), ZDRSceneCreate()};
    auto shared = makeQuad();
    for (const auto& scene : scenes)
        ZDRSetIsInScene(shared, ZDRGetSceneID(scene), true);
    auto mesh = makeQuad();
    ZDRMeshMakeSourcesMutable(mesh);
    for (int i = 0; i < 2; i++)
        EXPECT_TRUE(ZDRMeshGetElementPrimitiveNormalsAtIndex(mesh, 0));
}

// It is in many meshes at once.
TEST(ZDRMesh, LeavesTheEmptyElementAsItIs)
{
    ZDRMeshElement* empty = ZDRMeshElementGetEmptyElement();
    auto mesh = makeQuad();
    ZDRMeshInsertElementAtIndex(mesh, empty, 0);
    EXPECT_FALSE(ZDRMeshGetElementPrimitiveNormalsAtIndex(mesh, 0));
    ZDRMeshSetElementType(mesh, kZDRMeshElementLines);
    EXPECT_EQ(empty->type, kZDRMeshElementTriangles);
    EXPECT_FALSE(empty->indexes);
    EXPECT_EQ(ZDRMeshGetElementAtIndex(mesh, 1)->type, kZDRMeshElementLines);
}

#ifndef NDEBUG

TEST(ZDRMeshDeathTest, OtherObjectsAmongTheElementsEndADebugBuild)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    auto mesh = makeQuad();
    auto elements = HBArrayCreate({ZDRMeshGetElementAtIndex(mesh, 0), "element"_hb});
    EXPECT_DEATH(ZDRMeshSetMeshElements(mesh, elements), "ZDRMeshElement");
}

#endif
