#include "ZandorRuntime/Core/ZDRMeshNormals.h"

#include "LogLines.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Math/MathMatchers.h"
#include "ZandorRuntime/Primitives/ZDRPlaneMesh.h"

#include <sys/resource.h>

// Two triangles that face x, one of them four times as large, and one that faces y.
TEST(ZDRMeshNormals, CountEachTriangleOnce)
{
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 3,
                             {0, 0, 0, 0, 1, 0, 0, 0, 1, 0, -2, 0, 0, 0, -2, 1, 0, 0})},
        {makeElement(kZDRMeshElementTriangles, {0, 1, 2, 0, 3, 4}),
            makeElement(kZDRMeshElementTriangles, {0, 2, 5}),
            makeElement(kZDRMeshElementLines, {0, 1})});
    auto normals = ZDRCreateNormalsWithMesh(mesh);
    ASSERT_TRUE(normals);
    EXPECT_FALSE(ZDRMeshSourceIsMutable(normals));
    ZDRVector3 expected{2 / std::sqrt(5), 1 / std::sqrt(5), 0};
    EXPECT_TRUE(isNear(ZDRVertexReader(normals).vector3(0), expected, 1e-6));

    // In place, as morphs do it, and in bytes.
    auto bytes =
        makeSource<int8_t>(kZDRMeshSemanticNormal, 3, kZDRBaseTypeChar, std::vector<int8_t>(18, 5));
    ZDRMeshAddSource(mesh, ZDRMeshSourceCreateMutableCopy(bytes).get());
    ZDRMeshUnifyNormals(mesh);
    EXPECT_TRUE(isNear(ZDRVertexReader(ZDRMeshGetNormals(mesh)).vector3(0), expected, 1.0 / 127));
}

TEST(ZDRMeshNormals, FollowTheWindingOfStrips)
{
    auto mesh =
        makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 0, 1, 0, 0, 0, 1, 0, 1, 1, 0})},
            {makeElement(kZDRMeshElementTriangleStrip, {0, 1, 2, 3})});
    EXPECT_EQ(
        numbersOf(ZDRCreateNormalsWithMesh(mesh)), (Numbers{0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1}));
}

TEST(ZDRMeshTangents, FollowTheTexture)
{
    auto mesh = makeQuad();
    auto mirrored = makeSource(kZDRMeshSemanticTexcoord, 2, {0, 0, 1, 0, 1, -1, 0, -1});
    ZDRMeshAddSource(mesh, mirrored);
    ZDRMeshAppendElement(mesh, ZDRMeshElementCreate().get()); // the last one may be empty
    EXPECT_TRUE(ZDRMeshCreateTextureTangentsIfNeeded(mesh));
    for (int64_t set : {0, 1}) {
        auto tangents = ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexTangent, set);
        ASSERT_TRUE(tangents);
        for (int64_t i = 0; i < 4; i++)
            EXPECT_EQ(
                ZDRVertexReader(tangents).vector4(i), (ZDRVector4{1, 0, 0, set ? -1.0 : 1.0}));
    }
    EXPECT_FALSE(ZDRMeshCreateTextureTangentsIfNeeded(mesh));
}

// The first triangle has no area in the texture; vertex 0 belongs to it alone, and its normal is no
// unit vector.
TEST(ZDRMeshTangents, AreDefinedWhereTheTextureSaysNothing)
{
    auto mesh =
        makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0}),
                     makeSource(kZDRMeshSemanticNormal, 3, {2, 1, 0, 0, 0, 1, 0, 0, 1, 0, 0, 1}),
                     makeSource(kZDRMeshSemanticTexcoord, 2, {2, -1, 0, -1, 1, -1, 1, 0})},
            {makeElement(kZDRMeshElementTriangles, {0, 1, 2, 1, 2, 3})});
    ASSERT_TRUE(ZDRMeshCreateTextureTangentsIfNeeded(mesh));
    ZDRVertexReader tangents(
        ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexTangent, 0));
    auto [x, y, z, w] = tangents.vector4(0);
    EXPECT_NEAR(2 * x + y, 0, 1e-6);
    EXPECT_NEAR(x * x + y * y + z * z, 1, 1e-6);
    EXPECT_TRUE(isNear(tangents.vector4(1), ZDRVector4{0, 1, 0, 1}, 1e-6));
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST(ZDRMeshTangentsAlone, AreLeftOutWithoutMemory)
{
    auto mesh = ZDRMeshCreatePlane(kZDRMeshElementTriangles, 2000, 2000, 1, 1, 1, 0);
    rlimit limit;
    getrlimit(RLIMIT_AS, &limit);
    limit.rlim_cur = 1 << 20; // less than is in use
    setrlimit(RLIMIT_AS, &limit);
    LogLines log;
    bool isMade = ZDRMeshCreateTextureTangentsIfNeeded(mesh);
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_AS, &limit);
    EXPECT_FALSE(isMade);
    EXPECT_EQ(log.take().size(), 1);
    EXPECT_TRUE(ZDRMeshCreateTextureTangentsIfNeeded(mesh));
}
#endif

TEST(ZDRMeshTangents, AreMadeForGeometriesWithANormalMap)
{
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, makeQuad().get());
    auto material = ZDRMaterialCreate();
    ZDRGeometryAppendMaterial(geometry, material);
    EXPECT_FALSE(ZDRGeometryCreateTextureTangentsIfNeeded(geometry));
    ZDREffectCommonProfileSetImage(ZDRMaterialGetCommonProfile(material), kZDREffectPropertyNormal,
        ZDRImageCreateWithType(kZDRImageTypeCube).get());
    EXPECT_TRUE(ZDRGeometryCreateTextureTangentsIfNeeded(geometry));
}
