/*
 * Edge data gives each vertex two numbers, and an edge counts as outer where one of the two is 0
 * at both of its ends. The tests switch the settings of a mesh on, have the cache updated and read
 * the resulting source back. They look at a square, at a plane with and without shared vertices,
 * and at a mesh whose element and positions are replaced after the data was first made.
 */
#include "ZandorRuntime/Core/ZDRMeshEdgeAntialiasing.h"

#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Primitives/ZDRPlaneMesh.h"

#include <cmath>

// Asking for the settings with true creates them if there are none. They have to be enabled before
// the update, which otherwise leaves no source to read.
static Numbers edgeData(const HBRef<ZDRMesh>& mesh)
{
    ZDRMeshGetEdgeAntialiasingSettings(mesh, true)->enabled = true;
    ZDRGeometryUpdateEdgeAntialiasingCacheIfNeeded(mesh);
    return numbersOf(ZDRMeshGetSourceWithSemanticAndInputSet(mesh, kZDRMeshSemanticEdgeAA, 0));
}

TEST(ZDRMeshEdgeAntialiasing, MarksTheEdgesOfASquare)
{
    auto mesh = makeQuad();
    EXPECT_FALSE(ZDRMeshGetEdgeAntialiasingSettings(mesh, false));
    // The pairs are 0 1, 0 0, 1 0 and 0 0. The side from vertex 0 to 1 has 0 first at both ends,
    // and the side from 1 to 2 has 0 second. On the diagonal from 0 to 2 both numbers differ
    // between the ends, so it is not marked.
    EXPECT_EQ(edgeData(mesh), (Numbers{0, 1, 0, 0, 1, 0, 0, 0}));

    // Disabling alone removes nothing; the source goes with the next update.
    ZDRMeshGetEdgeAntialiasingSettings(mesh, false)->enabled = false;
    ZDRGeometryUpdateEdgeAntialiasingCacheIfNeeded(mesh);
    EXPECT_FALSE(ZDRMeshContainsSourcesWithSemantic(mesh, kZDRMeshSemanticEdgeAA));
}

// The same plane with each triangle on vertices of its own has a seam along every inner edge.
static HBRef<ZDRMesh> withoutSharedVertices(const HBRef<ZDRMesh>& mesh)
{
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
    std::vector<float> numbers;
    std::vector<uint32_t> indexes;
    for (uint32_t corner : indexesOf(ZDRMeshGetElementAtIndex(mesh, 0))) {
        auto [x, y, z] = positions.vector3(corner);
        numbers.insert(numbers.end(), {float(x), float(y), float(z)});
        // The size before the push is the number of the corner just added, so the indices simply
        // count up.
        indexes.push_back(uint32_t(indexes.size()));
    }
    return makeMesh({makeSource(kZDRMeshSemanticVertex, 3, numbers)},
        {makeElement(kZDRMeshElementTriangles, indexes)});
}

TEST(ZDRMeshEdgeAntialiasing, LeavesInnerPointsAlone)
{
    // The plane is 2 by 2 around the origin, so its border lies at exactly -1 and 1 and can be
    // compared without a tolerance. Four sides of four segments give the 16 outer edges counted
    // below. That count also shows that the check inside the loop was reached.
    auto plane = ZDRMeshCreatePlane(kZDRMeshElementTriangles, 4, 4, 0, 2, 2, 0);
    for (const auto& mesh : {plane, withoutSharedVertices(plane)}) {
        Numbers data = edgeData(mesh);
        ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
        int64_t outerEdges = 0;
        auto isOuter = [](const ZDRVector3& a, const ZDRVector3& b) {
            return (a.x == b.x && std::fabs(a.x) == 1) || (a.y == b.y && std::fabs(a.y) == 1);
        };
        ZDRIndexReader(ZDRMeshGetElementAtIndex(mesh, 0), positions.count())
            .forEachTriangle([&](int64_t, uint32_t a, uint32_t b, uint32_t c) {
                for (auto [from, to] : {std::pair{a, b}, {b, c}, {c, a}}) {
                    if (!isOuter(positions.vector3(from), positions.vector3(to)))
                        continue;
                    outerEdges++;
                    // The numbers are not negative, so a sum of 0 means 0 at both ends.
                    EXPECT_TRUE(data[2 * from] + data[2 * to] == 0
                        || data[2 * from + 1] + data[2 * to + 1] == 0);
                }
            });
        EXPECT_EQ(outerEdges, 16);
        for (int64_t i = 0; i < positions.count(); i++) {
            auto [x, y, z] = positions.vector3(i);
            if (std::fabs(x) < 1 && std::fabs(y) < 1) {
                // A sum of 2 means 1 and 1: a point inside touches no outer edge, even where a
                // seam runs through it.
                EXPECT_EQ(data[size_t(2 * i)] + data[size_t(2 * i + 1)], 2) << x << ", " << y;
            }
        }
    }
}

TEST(ZDRMeshEdgeAntialiasing, FollowsTheMesh)
{
    auto mesh = makeQuad();
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, mesh);
    edgeData(mesh);

    // The second triangle names a vertex that there is not.
    ZDRMeshReplaceElementAtIndex(
        mesh, makeElement(kZDRMeshElementTriangles, {0, 1, 2, 0, 2, 9}).get(), 0);
    ZDRGeometryUpdateEdgeAntialiasingSettings(geometry);
    // The triangle with vertex 9 is left out. All three sides of the remaining one are outer, yet
    // none is marked, and vertex 3, which is in no triangle now, gets 1 1 as well.
    EXPECT_EQ(edgeData(mesh), (Numbers{1, 1, 1, 1, 1, 1, 1, 1})); // a triangle alone

    // Three vertices in place of four: six numbers show that the data was made anew, where the old
    // data would still have eight.
    auto far = makeSource(kZDRMeshSemanticVertex, 3, {5, 5, 5, 6, 5, 5, 6, 6, 5});
    ZDRMeshSetSourceWithInputSet(mesh, far, 0);
    ZDRGeometryUpdateEdgeAntialiasingSettings(geometry);
    EXPECT_EQ(edgeData(mesh).size(), 6u);
}
