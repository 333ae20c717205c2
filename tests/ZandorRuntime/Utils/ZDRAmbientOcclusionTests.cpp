/*
 * Bakes ambient occlusion into meshes and checks the light left at their vertices, which is stored
 * as a color: 1 is open sky, less is partly hidden. One scene has a known answer at several sizes,
 * and the other is a sphere, which hides nothing from itself. Both go through bake, which runs the
 * setup and reads the colors back.
 */
#include "ZandorRuntime/Utils/ZDRAmbientOcclusion.h"

#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

#include <gtest/gtest.h>

static std::vector<double> bake(ZDRGeometry* geometry)
{
    // The setup gives the geometry another mesh, so the mesh must be fetched after this call; one
    // taken before has no colors.
    ZDRFXAmbientOcclusionSetupGeometry(geometry);
    ZDRVertexReader colors(ZDRMeshGetSourceWithSemanticAndInputSet(
        ZDRGeometryGetMesh(geometry), kZDRMeshSemanticColor, 0));
    std::vector<double> light;
    for (int64_t i = 0; i < colors.count(); i++) {
        EXPECT_EQ(colors.vector4(i).w, 1);
        light.push_back(colors.vector3(i).x);
    }
    return light;
}

// A small triangle that looks up, and a plate of 2 x 2 whose lower side is one above it. Seen from
// below, that hides a third of the light.
TEST(ZDRAmbientOcclusion, IsTheShareOfTheSkyThatIsHidden)
{
    // The share of hidden sky is an angle, so the size of the scene must not change it.
    for (double scale : {1.0, 10.0, 0.01}) {
        auto box = VORBox::boxWithWidth(2, 0.1, 2, 0);
        box->setWidthSegmentCount(16);
        box->setLengthSegmentCount(16);
        // The segment counts are set before the flush and the geometry is read after it.
        VORTransaction::flush();
        HBRef<ZDRMesh> plate = ZDRGeometryGetMesh(box->geometryRef().get());
        ZDRVertexReader places(
            ZDRMeshGetSourceWithSemanticAtIndex(plate, kZDRMeshSemanticVertex, 0));
        ZDRVertexReader normals(
            ZDRMeshGetSourceWithSemanticAtIndex(plate, kZDRMeshSemanticNormal, 0));
        // The first three vertices are the triangle, so small that each of them lies practically
        // below the middle of the plate.
        std::vector<float> positions = {0, 0, 0, 1e-3f, 0, 0, 0, 0, -1e-3f}, directions;
        for (int i = 0; i < 3; i++)
            directions.insert(directions.end(), {0, 1, 0});
        for (int64_t i = 0; i < places.count(); i++) {
            ZDRVector3 place = places.vector3(i), normal = normals.vector3(i);
            positions.insert(
                positions.end(), {float(place.x), float(place.y + 1.05), float(place.z)});
            directions.insert(
                directions.end(), {float(normal.x), float(normal.y), float(normal.z)});
        }
        // Only positions are scaled; the normals must keep their length of one.
        for (float& number : positions)
            number *= float(scale);
        std::vector<uint32_t> indexes = {0, 1, 2};
        for (int64_t i = 0; i < ZDRMeshGetElementsCount(plate); i++) {
            auto triangles = ZDRPrimitiveIndexesCreateEnumeratorForMeshElement(
                ZDRMeshGetElementAtIndex(plate, i));
            int64_t corners[3];
            while (ZDRPrimitiveIndexesEnumeratorNextPrimitiveIndexes(triangles.get(), corners)) {
                // The plate's vertices follow the three of the triangle, so its index 0 becomes 3.
                for (int64_t corner : corners)
                    indexes.push_back(uint32_t(corner + 3));
            }
        }
        auto mesh = ZDRMeshCreate();
        for (auto [semantic, numbers] : {std::pair(kZDRMeshSemanticVertex, &positions),
                 std::pair(kZDRMeshSemanticNormal, &directions)}) {
            auto data = HBDataCreate(numbers->data(), int64_t(numbers->size() * 4));
            ZDRMeshAddSource(mesh,
                ZDRMeshSourceCreate(
                    data, semantic, int64_t(numbers->size() / 3), 3, kHBNumberTypeFloat)
                    .get());
        }
        ZDRMeshAppendElement(
            mesh, ZDRMeshElementCreateWithIndexes(kZDRMeshElementTriangles, indexes, 4).get());
        // Both geometries share one mesh, which shows that baking the first changes neither the
        // twin nor the mesh itself.
        auto geometry = ZDRGeometryCreate(), twin = ZDRGeometryCreate();
        ZDRGeometrySetMesh(geometry, mesh);
        ZDRGeometrySetMesh(twin, mesh);
        // Seen from the triangle, the lower side is like one face of a cube of side 2 around it: a
        // sixth of all directions, thus a third of the upper half, which leaves 2/3.
        EXPECT_NEAR(bake(geometry).at(0), 2 / 3.0, 0.01) << scale;
        EXPECT_EQ(ZDRGeometryGetMesh(twin), mesh);
        EXPECT_EQ(ZDRMeshGetSourcesCountForSemantic(mesh, kZDRMeshSemanticColor), 0);
    }
}

TEST(ZDRAmbientOcclusion, LeavesRoundThingsAlone)
{
    auto sphere = VORSphere::sphereWithRadius(2);
    VORTransaction::flush();
    // The assertion ends the test at the first dark vertex instead of reporting each one.
    for (double light : bake(sphere->geometryRef().get()))
        ASSERT_EQ(light, 1);
}
