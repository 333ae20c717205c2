#include "ZandorRuntime/Utils/ZDRDebugGeometry.h"

#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Utils/ZDRMaterialUtils.h"

TEST(ZDRDebugGeometry, DrawsTheEdgesOfABox)
{
    auto cube = ZDRCreateWireFrameCube(2, 4, 6);
    ZDRMesh* mesh = ZDRGeometryGetMesh(cube);
    ZDRVertexReader vertices(ZDRMeshGetVertices(mesh));
    Indexes edges = indexesOf(ZDRMeshGetElementAtIndex(mesh, 0));
    ASSERT_EQ(edges.size(), 24u);
    double length = 0;
    for (size_t i = 0; i < edges.size(); i += 2)
        length += ZDRVector3Length(vertices.vector3(edges[i]) - vertices.vector3(edges[i + 1]));
    EXPECT_EQ(length, 4 * (2 + 4 + 6));
}

TEST(ZDRDebugGeometry, PaintsCopiesOfTheSharedCube)
{
    ZDRColor4 red{1, 0, 0, 1};
    auto cube = ZDRCreateUnitWireframeCubeWithColor(&red);
    ZDRGeometry* shared = ZDRSharedUnitWireframeCube();
    EXPECT_EQ(shared, ZDRSharedUnitWireframeCube());
    EXPECT_EQ(ZDRGeometryGetMesh(cube), ZDRGeometryGetMesh(shared));
    auto colorOf = [](ZDRGeometry* geometry) {
        return *ZDRMaterialGetColor(
            ZDRGeometryGetMaterialAtIndex(geometry, 0), kZDREffectPropertyDiffuse);
    };
    EXPECT_EQ(colorOf(cube), red);
    EXPECT_EQ(colorOf(shared), (ZDRColor4{1, 1, 1, 1}));
}
