#include "ZandorRuntime/Core/ZDRMeshUtils.h"

#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Math/MathMatchers.h"

static ZDRMatrix4x4 makeScale(double x, double y, double z)
{
    ZDRMatrix4x4 matrix;
    ZDRMatrix4x4MakeScale(&matrix, {x, y, z});
    return matrix;
}

// The owner of the block is replaced, then the mesh that made it goes.
TEST(ZDRMeshUtils, KeepsTheOtherSourcesOfAnInterleavedBlockReadable)
{
    auto mesh = ZDRMeshCreateCopyWithInterleavedSources(makeQuad().get());
    ASSERT_TRUE(mesh);
    EXPECT_EQ(ZDRMeshGetNormals(mesh)->accessor->stride, 32);
    auto scaled = ZDRMeshCopyWithTransform(mesh, makeScale(0.01, 0.01, 0.01));
    mesh = nullptr;
    EXPECT_TRUE(isNear(
        ZDRVertexReader(ZDRMeshGetVertices(scaled)).vector3(2), ZDRVector3{0.01, 0.01, 0}, 1e-8));
    EXPECT_EQ(numbersOf(ZDRMeshGetNormals(scaled)), numbersOf(ZDRMeshGetNormals(makeQuad().get())));
    auto coordinates = ZDRMeshGetSourceWithSemanticAtIndex(scaled, kZDRMeshSemanticTexcoord, 0);
    EXPECT_EQ(numbersOf(coordinates), (Numbers{0, 0, 1, 0, 1, 1, 0, 1}));
    // Copying it once more does not spread the values.
    auto again = ZDRMeshCreateCopyWithInterleavedSources(scaled);
    EXPECT_EQ(ZDRMeshGetNormals(again)->accessor->stride, 32);
    EXPECT_EQ(numbersOf(ZDRMeshGetNormals(again)), numbersOf(ZDRMeshGetNormals(scaled)));
}

TEST(ZDRMeshUtils, DoesNotInterleaveSourcesOfDifferentCounts)
{
    auto mesh = makeQuad();
    auto normals = makeSource(kZDRMeshSemanticNormal, 3, {0, 0, 1});
    ZDRMeshSetSourceWithInputSet(mesh, normals, 0);
    EXPECT_FALSE(ZDRMeshCreateCopyWithInterleavedSources(mesh));
    EXPECT_TRUE(ZDRMeshCreateCopyWithInterleavedSources(ZDRMeshCreate().get())); // none differ
}

TEST(ZDRMeshUtils, MergesMeshesBehindEachOther)
{
    std::vector<float> zeros(40000 * 3);
    auto first = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, zeros)},
        {makeElement(kZDRMeshElementTriangles, {0, 1, 39999})});
    auto second = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, zeros)},
        {makeElement(kZDRMeshElementTriangleStrip, {0, 1, 2, 3}),
            makeElement(kZDRMeshElementTriangles, {0, 1, 50000, 4, 5, 6}),
            makeElement(kZDRMeshElementTriangleStrip, {7, 8, 9, 50000})});
    auto merged = ZDRMeshCreateByMergingMeshes(HBArrayCreate({first, second}).get());
    ASSERT_EQ(ZDRMeshGetElementsCount(merged), 4);
    EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetNormals(merged)), 80000);
    EXPECT_EQ(ZDRMeshGetElementAtIndex(merged, 0)->bytesPerIndex, 2u);
    ZDRMeshElement* strip = ZDRMeshGetElementAtIndex(merged, 1);
    EXPECT_EQ(strip->bytesPerIndex, 4u);
    EXPECT_EQ(strip->count, 2u);
    EXPECT_EQ(indexesOf(strip), (Indexes{40000, 40001, 40002, 40003}));
    // The triangles whose vertex was not there do not find one now.
    EXPECT_EQ(indexesOf(ZDRMeshGetElementAtIndex(merged, 2)), (Indexes{40004, 40005, 40006}));
    EXPECT_EQ(indexesOf(ZDRMeshGetElementAtIndex(merged, 3)), (Indexes{40007, 40008, 40009}));
}

TEST(ZDRMeshUtils, TransformsNormalsByTheNormalMatrix)
{
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {1, 2, 3}),
                             makeSource(kZDRMeshSemanticNormal, 3, {0.6f, 0.8f, 0})},
        {});
    auto copy = ZDRMeshCopyWithTransform(mesh, makeScale(2, 1, 1));
    EXPECT_EQ(numbersOf(ZDRMeshGetVertices(copy)), (Numbers{2, 2, 3}));
    double length = std::sqrt(0.3 * 0.3 + 0.8 * 0.8);
    ZDRVector3 expected{0.3 / length, 0.8 / length, 0};
    EXPECT_TRUE(isNear(ZDRVertexReader(ZDRMeshGetNormals(copy)).vector3(0), expected, 1e-6));

    auto flat = ZDRMeshCopyWithTransform(mesh, makeScale(1, 0, 1)); // has no normal matrix
    EXPECT_EQ(numbersOf(ZDRMeshGetNormals(flat)), numbersOf(ZDRMeshGetNormals(mesh)));
}

TEST(ZDRMeshUtils, TurnsTangentsWithTheSurface)
{
    ZDRMatrix4x4 turn;
    ZDRMatrix4x4MakeRotationZ(&turn, kPi / 2);
    auto mesh = makeQuad();
    for (float side : {1.f, -1.f}) {
        std::vector<float> tangents;
        for (int i = 0; i < 4; i++)
            tangents.insert(tangents.end(), {side, 0, 0, side});
        ZDRMeshAddSource(mesh, makeSource(kZDRMeshSemanticTexTangent, 4, tangents).get());
    }
    auto tangent = [](const HBRef<ZDRMesh>& mesh, int64_t inputSet) {
        return ZDRVertexReader(
            ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexTangent, inputSet))
            .vector4(3);
    };
    auto turned = ZDRMeshCopyWithTransform(mesh, turn);
    EXPECT_TRUE(isNear(tangent(turned, 0), ZDRVector4{0, 1, 0, 1}, 1e-6));
    EXPECT_TRUE(isNear(tangent(turned, 1), ZDRVector4{0, -1, 0, -1}, 1e-6));
    EXPECT_EQ(tangent(mesh, 0), (ZDRVector4{1, 0, 0, 1}));
    auto mirrored = ZDRCreateTransformedGeometry(mesh, makeScale(1, 1, -1));
    EXPECT_EQ(tangent(mirrored, 0), (ZDRVector4{1, 0, 0, -1}));
}

TEST(ZDRMeshUtils, TransformsWhatAShortSourceHolds)
{
    auto vertices = makeSource(kZDRMeshSemanticVertex, 3, {1, 2, 3, 4, 5, 6});
    ZDRSourceAccessorSetCount(vertices->accessor, 3);
    auto copy = ZDRMeshCopyWithTransform(makeMesh({vertices}, {}).get(), makeScale(2, 2, 2));
    EXPECT_EQ(numbersOf(ZDRMeshGetVertices(copy)), (Numbers{2, 4, 6, 8, 10, 12}));
}

TEST(ZDRMeshUtils, TransformsBytesAndPairs)
{
    ZDRMatrix4x4 turn;
    ZDRMatrix4x4MakeRotationZ(&turn, kPi / 2);
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 2, {1, 0, 0, 1}),
                             makeSource<int8_t>(kZDRMeshSemanticNormal, 3, kZDRBaseTypeChar,
                                 {127, 0, 0, 0, 0, 127})},
        {});
    for (auto copy :
        {ZDRMeshCopyWithTransform(mesh, turn), ZDRCreateTransformedGeometry(mesh, turn)}) {
        auto positions = numbersOf(ZDRMeshGetVertices(copy));
        EXPECT_NEAR(positions[1], 1, 1e-6);
        EXPECT_NEAR(positions[2], -1, 1e-6);
        EXPECT_EQ(numbersOf(ZDRMeshGetNormals(copy)), (Numbers{0, 1, 0, 0, 0, 1}));
    }
}

TEST(ZDRMeshUtils, AppendsTransformedValuesWhereTheyFit)
{
    ZDRMatrix4x4 turn;
    ZDRMatrix4x4MakeRotationZ(&turn, kPi / 2);
    ZDRMatrix4x4Translate(&turn, {5, 5, 5});
    auto all =
        ZDRMeshSourceCreateMutable(nullptr, kZDRMeshSemanticTexTangent, 2, 4, kHBNumberTypeFloat);
    auto one = makeSource(kZDRMeshSemanticTexTangent, 4, {1, 0, 0, -1});
    EXPECT_TRUE(ZDRTransformAndAppendMeshSource(all, one, &turn, 1));
    EXPECT_FALSE(ZDRTransformAndAppendMeshSource(all, one, &turn, 2));
    EXPECT_EQ(ZDRVertexReader(all).vector4(0), ZDRVector4());
    EXPECT_TRUE(isNear(ZDRVertexReader(all).vector4(1), ZDRVector4{0, 1, 0, -1}, 1e-6));
}

TEST(ZDRMeshUtils, FindsTheMiddleAndTheBox)
{
    ZDRVector3 center, minimum, maximum;
    EXPECT_TRUE(ZDRMeshBarycenter(makeQuad().get(), &center));
    EXPECT_EQ(center, (ZDRVector3{0.5, 0.5, 0}));
    auto empty = ZDRMeshCreate();
    EXPECT_FALSE(ZDRMeshBarycenter(empty, &center));
    EXPECT_EQ(center, ZDRVector3());
    EXPECT_FALSE(ZDRMeshComputeBoundingBox(empty, &minimum, &maximum));
    EXPECT_EQ(minimum.x, 3.4028234663852886e38);
    EXPECT_EQ(maximum.x, -3.4028234663852886e38);
}

TEST(ZDRMeshUtils, StoresNormalsAndColorsInBytes)
{
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {1, 2, 3}),
                             makeSource(kZDRMeshSemanticNormal, 3, {0, -1, 0}),
                             makeSource(kZDRMeshSemanticColor, 4, {0, 1, 0, 1}),
                             makeSource(kZDRMeshSemanticColor, 3, {1, 0, 0})},
        {});
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, mesh);
    ZDRGeometryMakeSourcesCheaperWhenRelevant(geometry, nullptr);
    auto typeOf = [&mesh](ZDRMeshSourceSemantic semantic, int64_t inputSet) {
        return ZDRMeshGetSourceWithSemanticAtIndex(mesh, semantic, inputSet)->accessor->baseType;
    };
    EXPECT_EQ(typeOf(kZDRMeshSemanticVertex, 0), kZDRBaseTypeFloat);
    EXPECT_EQ(typeOf(kZDRMeshSemanticNormal, 0), kZDRBaseTypeChar);
    EXPECT_EQ(typeOf(kZDRMeshSemanticColor, 0), kZDRBaseTypeUChar);
    EXPECT_EQ(typeOf(kZDRMeshSemanticColor, 1), kZDRBaseTypeUChar);
    EXPECT_EQ(numbersOf(ZDRMeshGetNormals(mesh)), (Numbers{0, -1, 0}));
    auto second = ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticColor, 1);
    EXPECT_EQ(numbersOf(second), (Numbers{1, 0, 0}));
}
