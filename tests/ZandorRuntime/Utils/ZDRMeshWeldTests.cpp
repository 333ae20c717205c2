/*
 * Welds cubes with and without normals and checks the vertices that remain and the maps between
 * old and new numbers. Vertices become one only if they agree in all sources.
 */
#include "ZandorRuntime/Utils/ZDRMeshWeld.h"

#include "ZandorRuntime/Core/MeshFixtures.h"

// Each side of the cube has its own four corners.
static HBRef<ZDRMesh> makeCube(bool withNormals)
{
    std::vector<float> positions, normals;
    Indexes indexes;
    for (int side = 0; side < 6; side++) {
        auto first = uint32_t(positions.size() / 3);
        for (int corner = 0; corner < 4; corner++) {
            float point[3], normal[3] = {};
            // Half the side number is the axis and its last bit the direction, so side 3 is y = 1.
            // The two bits of the corner place it along the other two axes.
            point[side / 2] = normal[side / 2] = side % 2 ? 1 : -1;
            point[(side / 2 + 1) % 3] = corner & 1 ? 1 : -1;
            point[(side / 2 + 2) % 3] = corner & 2 ? 1 : -1;
            positions.insert(positions.end(), point, point + 3);
            normals.insert(normals.end(), normal, normal + 3);
        }
        indexes.insert(
            indexes.end(), {first, first + 1, first + 2, first + 1, first + 3, first + 2});
    }
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, positions)},
        {makeElement(kZDRMeshElementTriangles, indexes)});
    if (withNormals)
        ZDRMeshAddSource(mesh, makeSource(kZDRMeshSemanticNormal, 3, normals).get());
    return mesh;
}

static std::vector<ZDRVector3> cornersOf(const ZDRMesh* mesh)
{
    std::vector<ZDRVector3> corners;
    for (uint32_t vertex : indexesOf(ZDRMeshGetElementAtIndex(mesh, 0)))
        corners.push_back(ZDRVertexReader(ZDRMeshGetVertices(mesh)).vector3(vertex));
    return corners;
}

TEST(ZDRMeshWeld, MakesEqualVerticesOne)
{
    auto mesh = makeCube(false);
    // The copy shows that welding gives the mesh new sources and elements instead of changing
    // those it shares: the copy still has 24 vertices afterwards.
    auto other = ZDRMeshCreateCopy(mesh); // shares the sources and elements
    auto maps = ZDRMeshWeldVertices(mesh);
    EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(mesh)), 8);
    EXPECT_EQ(cornersOf(mesh), cornersOf(other));
    EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(other)), 24);
    ASSERT_EQ(maps.newFromOld.size(), 24u);
    // The first side and the four corners opposite to it, by first appearance.
    EXPECT_EQ(maps.oldFromNew, (Indexes{0, 1, 2, 3, 4, 5, 6, 7}));
    // Going from a new number to the old one and back must end where it began. Later duplicates
    // map there too: old vertex 8, the first corner of side 2, is (-1, -1, -1) again and becomes
    // 0.
    for (uint32_t i = 0; i < 8; i++)
        EXPECT_EQ(maps.newFromOld[maps.oldFromNew[i]], i);
}

TEST(ZDRMeshWeld, KeepsVerticesThatDifferInOneSource)
{
    auto mesh = makeCube(true);
    ZDRMeshWeldVertices(mesh);
    // Three sides meet at each place, but their normals differ, so nothing can be welded.
    EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(mesh)), 24);
    EXPECT_EQ(ZDRMeshWeldVertices(ZDRMeshCreate().get()).newFromOld.size(), 0u);
}
