/*
 * Checks the wireframe boxes: the length of their edges, the sharing of one unit cube between
 * colored copies, and reading their bounds from two threads. Copies have the mesh of the shared
 * cube but a material of their own, so a color set on one must not show on the other.
 */
#include "ZandorRuntime/Utils/ZDRDebugGeometry.h"

#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"

#include <thread>

TEST(ZDRDebugGeometry, DrawsTheEdgesOfABox)
{
    auto cube = ZDRCreateWireFrameCube(2, 4, 6);
    ZDRMesh* mesh = ZDRGeometryGetMesh(cube);
    ZDRVertexReader vertices(ZDRMeshGetVertices(mesh));
    Indexes edges = indexesOf(ZDRMeshGetElementAtIndex(mesh, 0));
    // Twelve edges of two indices each; the loop below reads them in pairs.
    ASSERT_EQ(edges.size(), 24u);
    double length = 0;
    for (size_t i = 0; i < edges.size(); i += 2)
        length += ZDRVector3Length(vertices.vector3(edges[i]) - vertices.vector3(edges[i + 1]));
    // Four edges run along each axis, 48 in all. Whole lengths allow an exact comparison.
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

// Each on its own thread, as views draw them.
TEST(ZDRDebugGeometry, HasCopiesInSeveralScenesAtOnce)
{
    auto readBoxes = [] {
        auto cube = ZDRCreateUnitWireframeCubeWithColor(nullptr);
        ZDRVector3 minimum, maximum;
        ZDRSphere sphere;
        EXPECT_TRUE(ZDRGetBoundingBox(cube, false, &minimum, &maximum));
        EXPECT_EQ(maximum, (ZDRVector3{0.5, 0.5, 0.5}));
        EXPECT_TRUE(ZDRGetBoundingSphere(cube, false, &sphere));
        // This overwrites the bounds of the geometry with those of the mesh's first element, which
        // must agree.
        ZDRMeshGetElementBBoxAtIndex(ZDRGeometryGetMesh(cube), 0, &minimum, &maximum);
        EXPECT_EQ(minimum, (ZDRVector3{-0.5, -0.5, -0.5}));
        EXPECT_FALSE(ZDRMeshHasMutableSources(ZDRGeometryGetMesh(cube)));
    };
    std::thread other(readBoxes);
    // The same reads run here while the other thread is at work, each on its own copy over the
    // shared mesh.
    readBoxes();
    other.join();
}
