/*
 * Builds flat rectangles, with or without rounded corners, as triangles, lines or points, and
 * checks their vertices, indexes and area. Small planes are compared number by number; larger ones
 * by their counts and by areaOf(), which would show a gap or an overlap. The last tests ask for
 * planes without segments or size and for ones too large to index.
 */
#include "ZandorRuntime/Primitives/ZDRPlaneMesh.h"

#include "LogLines.h"
#include "ZandorRuntime/Core/MeshFixtures.h"

#include <algorithm>

static ZDRMeshElement* elementOf(const ZDRMesh* mesh)
{
    // The planes tested here have one element, which holds all of their indexes.
    return ZDRMeshGetElementAtIndex(mesh, 0);
}

// The signed area: triangles that turn clockwise count against the others.
static double areaOf(const ZDRMesh* mesh)
{
    ZDRVertexReader vertices(ZDRMeshGetVertices(mesh));
    double area = 0;
    for (auto [a, b, c] : trianglesOf(elementOf(mesh))) {
        ZDRVector3 normal;
        ZDRVector3CrossProduct(vertices.vector3(b) - vertices.vector3(a),
            vertices.vector3(c) - vertices.vector3(a), &normal);
        // A triangle without area fails here as well, not just one that faces away.
        EXPECT_GT(normal.z, 0);
        area += normal.z / 2;
    }
    return area;
}

TEST(ZDRPlaneMesh, IsTwoTrianglesWithoutSegmentsAndCorners)
{
    // Width 2 and height 4 around (10, 20) give x from 9 to 11 and y from 18 to 22. The nine
    // corner segments add nothing, as the radius is 0.
    auto mesh = ZDRMeshCreatePlaneWithOffset(kZDRMeshElementTriangles, 1, 1, 9, 2, 4, 0, 10, 20);
    EXPECT_EQ(indexesOf(elementOf(mesh)), (Indexes{0, 1, 3, 0, 3, 2}));
    EXPECT_EQ(
        numbersOf(ZDRMeshGetVertices(mesh)), (Numbers{9, 18, 0, 11, 18, 0, 9, 22, 0, 11, 22, 0}));
    EXPECT_EQ(numbersOf(ZDRMeshGetNormals(mesh)), (Numbers{0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1}));
    auto coordinates = ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, 0);
    // t is 1 at the bottom and 0 at the top.
    EXPECT_EQ(numbersOf(coordinates), (Numbers{0, 1, 1, 1, 0, 0, 1, 0}));
}

// As the engine wants it for pictures whose first row is the lowest.
TEST(ZDRPlaneMesh, IsTurnedOverByANegativeHeight)
{
    auto mesh = ZDRMeshCreatePlane(kZDRMeshElementTriangles, 1, 1, 0, 2, -2, 0);
    EXPECT_EQ(
        numbersOf(ZDRMeshGetVertices(mesh)), (Numbers{-1, 1, 0, 1, 1, 0, -1, -1, 0, 1, -1, 0}));
    // The coordinates are the same as for a positive height; only the positions changed sides, and
    // that turns the picture over.
    auto coordinates = ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, 0);
    EXPECT_EQ(numbersOf(coordinates), (Numbers{0, 1, 1, 1, 0, 0, 1, 0}));
}

struct PlaneCase {
    const char* name;
    int64_t columns, rows, cornerSegments;
    double width, height, radius;
    size_t vertices, triangles;
    double area;
};

class PlaneMesh : public testing::TestWithParam<PlaneCase> { };

// A corner with c segments lacks r² (1 - c/2 sin(90°/c)) of its square.
TEST_P(PlaneMesh, HasNoGapsAndFacesTheViewer)
{
    const PlaneCase& plane = GetParam();
    auto mesh = ZDRMeshCreatePlane(kZDRMeshElementTriangles, plane.columns, plane.rows,
        plane.cornerSegments, plane.width, plane.height, plane.radius);
    EXPECT_EQ(ZDRVertexReader(ZDRMeshGetVertices(mesh)).count(), int64_t(plane.vertices));
    EXPECT_EQ(trianglesOf(elementOf(mesh)).size(), plane.triangles);
    EXPECT_NEAR(areaOf(mesh), plane.area, 1e-6);
}

// Grid has 4 * 3 vertices and 2 * 3 * 2 triangles. Rounded lacks 0.0625 * (1 - 2 * sin(22.5°)) =
// 0.014665 at each corner, and 2 - 4 * 0.014665 = 1.941342. Its five rectangles give 10 triangles
// and its corners 4 each, 26 in all. A negative radius counts as none.
INSTANTIATE_TEST_SUITE_P(ZDRPlaneMesh, PlaneMesh,
    testing::Values(PlaneCase{"Grid", 3, 2, 5, 6, 1, 0, 12, 12, 6},
        PlaneCase{"Rounded", 1, 1, 4, 2, 1, 0.25, 24, 26, 1.941342},
        PlaneCase{"RoundedGrid", 3, 2, 1, 2, 1, 0.25, 26, 36, 1.875},
        PlaneCase{"NegativeRadius", 1, 1, 4, 2, 1, -3, 4, 2, 2}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRPlaneMesh, DrawsEachLineOnce)
{
    auto mesh = ZDRMeshCreatePlane(kZDRMeshElementLines, 2, 1, 3, 2, 1, 0.25);
    // This is 43. The first three terms are the 2 by 1 grid inside, with 4 lines across and 3
    // upright; the others belong to the rim and its rounded corners.
    EXPECT_EQ(ZDRMeshElementGetCount(elementOf(mesh)), 2 + 1 + 2 * 2 * 1 + 8 * 3 + 4 * (2 + 1));
    auto indexes = indexesOf(elementOf(mesh));
    std::vector<std::pair<uint32_t, uint32_t>> lines;
    for (size_t i = 0; i < indexes.size(); i += 2)
        lines.push_back(std::minmax(indexes[i], indexes[i + 1]));
    std::sort(lines.begin(), lines.end());
    EXPECT_EQ(std::adjacent_find(lines.begin(), lines.end()), lines.end());
}

TEST(ZDRPlaneMesh, HasIndicesOnlyForTypesThatItKnows)
{
    auto points = ZDRMeshCreatePlane(kZDRMeshElementPoints, 1, 1, 1, 1, 1, 0);
    EXPECT_EQ(indexesOf(elementOf(points)), (Indexes{0, 1, 2, 3}));
    // Other types still give a mesh with its four vertices, but nothing to draw.
    for (auto type : {kZDRMeshElementTriangleStrip, ZDRMeshElementType(4)}) {
        auto empty = ZDRMeshCreatePlane(type, 1, 1, 1, 1, 1, 0);
        EXPECT_EQ(ZDRMeshElementGetCount(elementOf(empty)), 0);
        EXPECT_EQ(ZDRVertexReader(ZDRMeshGetVertices(empty)).count(), 4);
    }
}

TEST(ZDRPlaneMesh, HasFinitePositionsWithoutSegmentsOrSize)
{
    auto flat = ZDRMeshCreatePlane(kZDRMeshElementTriangles, -5, 0, 1, 2, 0, 0);
    // Only one vertex is left, and a division by the missing segments or height would show up as
    // numbers that are not finite.
    EXPECT_EQ(numbersOf(ZDRMeshGetVertices(flat)), (Numbers{-1, 0, 0}));
    auto coordinates = ZDRMeshGetSourceWithSemanticAtIndex(flat, kZDRMeshSemanticTexcoord, 0);
    EXPECT_EQ(numbersOf(coordinates), (Numbers{0, 0.5}));
}

TEST(ZDRPlaneMesh, RefusesWhatCanNotBeIndexed)
{
    LogLines log;
    // (2^20 + 1)² vertices are far more than 32 bits can number, and with INT64_MAX even adding
    // one for the last row overflows. Both have to end in null and one line in the log.
    for (int64_t segments : {int64_t(1) << 20, INT64_MAX}) {
        EXPECT_FALSE(
            ZDRMeshCreatePlane(kZDRMeshElementTriangles, segments, segments, 1, 1, 1, 0.1));
        EXPECT_EQ(log.take().size(), 1u);
    }
}
