/*
 * Checks the edge list of a mesh and the tables that link its vertices, edges and faces. Each mesh
 * comes from a plain index list, its edge array is made from the mesh, and the triangulation info
 * from both. Edges are named by their place in that array, so the expected numbers depend on its
 * order.
 */
#include "ZandorRuntime/Core/ZDRTriangulationInfo.h"

#include "LogLines.h"
#include "ZandorRuntime/Core/MeshFixtures.h"

using Edges = std::vector<ZDREdge>;
using Faces = std::vector<int64_t>;

void PrintTo(const ZDREdge& edge, std::ostream* out)
{
    *out << edge.first << "-" << edge.second;
}

static Faces facesOf(const ZDRIndexSet* set)
{
    Faces faces(size_t(ZDRIndexSetGetCount(set)));
    ZDRIndexSetGetIndexes(set, faces.data(), int64_t(faces.size()));
    return faces;
}

static HBRef<ZDRMesh> makeTriangles(const Indexes& indexes)
{
    return makeMesh({makeSource(kZDRMeshSemanticVertex, 1, std::vector<float>(8))},
        {makeElement(kZDRMeshElementTriangles, indexes)});
}

TEST(ZDREdgeArray, ListsEachEdgeOnceInOrder)
{
    // The six sides 0-1, 1-2, 2-0, 2-1, 1-3 and 3-2 give five edges: the smaller index comes first
    // and 1-2 is shared.
    auto edges = ZDREdgeArrayCreateFromMeshElement(makeTriangles({0, 1, 2, 2, 1, 3}).get(), 0);
    EXPECT_EQ(edges->edges, (Edges{{0, 1}, {0, 2}, {1, 2}, {1, 3}, {2, 3}}));
    EXPECT_EQ(
        ZDREdgeArrayGetCount(ZDREdgeArrayCreateFromMeshElement(makeTriangles({}).get(), 0).get()),
        0);

    LogLines log;
    auto small = ZDREdgeArrayCreateMutableWithCapacity(1);
    ZDREdgeArrayAddEdge(small, 4, 5);
    // The capacity is a limit: this edge is dropped and one line is logged.
    ZDREdgeArrayAddEdge(small, 6, 7);
    EXPECT_EQ(small->edges, (Edges{{4, 5}}));
    EXPECT_EQ(log.take().size(), 1u);
}

TEST(ZDRTriangulationInfo, KnowsTheFacesOfVerticesAndEdges)
{
    auto mesh = makeTriangles({0, 1, 2, 2, 1, 3});
    auto edges = ZDREdgeArrayCreateFromMeshElement(mesh, 0);
    auto info = ZDRTriangulationInfoCreateFromMeshElement(
        ZDRMeshGetElementAtIndex(mesh, 0), ZDRMeshGetVertices(mesh), edges);
    EXPECT_EQ(facesOf(ZDRTriangulationInfoGetFacesAtVertexIndex(info, 1)), (Faces{0, 1}));
    EXPECT_FALSE(ZDRTriangulationInfoGetFacesAtVertexIndex(info, 7));
    // Edge 2 is 1-2, which both faces share. Edge 4 is 2-3, which belongs to face 1 alone.
    EXPECT_EQ(facesOf(ZDRTriangulationInfoGetFacesAtEdgeIndex(info, 2)), (Faces{0, 1}));
    EXPECT_EQ(facesOf(ZDRTriangulationInfoGetFacesAtEdgeIndex(info, 4)), (Faces{1}));
    EXPECT_EQ(info->edgesAtFace[1], (std::array<uint64_t, 3>{2, 3, 4}));

    // Edges 0 and 4 name each other, and -1 means no partner. They had face 0 and face 1, so both
    // end up with the two.
    int64_t map[] = {4, -1, -1, -1, 0};
    ZDRTriangulationInfoMergeEdgesWithEquivalenceMapTable(info, map);
    EXPECT_EQ(facesOf(ZDRTriangulationInfoGetFacesAtEdgeIndex(info, 0)), (Faces{0, 1}));
    EXPECT_EQ(facesOf(ZDRTriangulationInfoGetFacesAtEdgeIndex(info, 4)), (Faces{0, 1}));
}

// The face 1 1 2 has an edge from 1 to itself, which is no edge of the other faces at 1.
TEST(ZDRTriangulationInfo, GivesAPointEdgeOnlyToItsOwnFace)
{
    auto mesh = makeTriangles({0, 1, 2, 1, 1, 2, 2, 1, 3});
    auto edges = ZDREdgeArrayCreateFromMeshElement(mesh, 0);
    EXPECT_EQ(edges->edges[2], (ZDREdge{1, 1}));
    auto info = ZDRTriangulationInfoCreateFromMeshElement(
        ZDRMeshGetElementAtIndex(mesh, 0), ZDRMeshGetVertices(mesh), edges);
    EXPECT_EQ(facesOf(ZDRTriangulationInfoGetFacesAtEdgeIndex(info, 2)), (Faces{1}));
    // Ascending, not in the order of the sides: 0-1, 1-2 and 2-0 are the edges 0, 3 and 1.
    EXPECT_EQ(info->edgesAtFace[0], (std::array<uint64_t, 3>{0, 1, 3}));
    EXPECT_EQ(info->edgesAtFace[2], (std::array<uint64_t, 3>{3, 4, 5}));
}
