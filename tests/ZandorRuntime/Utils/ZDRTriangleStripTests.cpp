/*
 * Checks the conversion of triangle lists into a single strip. Small cases go through makeStrip
 * and compare exact indices; the random test compares the triangles read back from list and strip,
 * and the grid test bounds the strip's length. The rest cover the warning for crowded edges, the
 * index width and empty input.
 */
#include "ZandorRuntime/Utils/ZDRTriangleStrip.h"

#include "LogLines.h"
#include "ZandorRuntime/Core/MeshFixtures.h"

#include <random>

static HBRef<ZDRMeshElement> makeStrip(const Indexes& triangles)
{
    auto element = makeElement(kZDRMeshElementTriangles, triangles, 4);
    return ZDRMeshElementCreateTriangleStrip(element);
}

struct StripCase {
    // Becomes part of the GoogleTest name, so it must be unique and free of spaces.
    const char* name;
    Indexes triangles, strip;
};

class SmallStrips : public testing::TestWithParam<StripCase> { };

TEST_P(SmallStrips, FollowEdgesAndAreJoined)
{
    auto strip = makeStrip(GetParam().triangles);
    EXPECT_EQ(indexesOf(strip), GetParam().strip);
    // Every index after the first two counts as a triangle, joins included: "Strangers" has 9
    // indices and a count of 7, though only 2 triangles have area.
    EXPECT_EQ(strip->count, GetParam().strip.size() - 2);
    EXPECT_EQ(strip->bytesPerIndex, 2u);
}

// A strip flips the winding of every second triangle, so a join must also keep parity. In
// "Strangers" the third 5 puts 5, 3, 4 at offset 6, an even place, where it faces as 3, 4, 5 does;
// with two 5s it would be turned over.
INSTANTIATE_TEST_SUITE_P(ZDRTriangleStrip, SmallStrips,
    testing::Values(StripCase{"One", {0, 1, 2}, {2, 0, 1}},
        StripCase{"Neighbours", {0, 1, 2, 2, 1, 3}, {0, 1, 2, 3}},
        StripCase{"Strangers", {0, 1, 2, 3, 4, 5}, {2, 0, 1, 1, 5, 5, 5, 3, 4}},
        // Both run from 1 to 2, so they face opposite sides.
        StripCase{"OppositeWinding", {0, 1, 2, 1, 2, 3}, {2, 0, 1, 1, 3, 3, 3, 1, 2}}),
    [](const auto& info) { return info.param.name; });

// Random triangles among few vertices: edges with many triangles and every mixture of windings.
TEST(ZDRTriangleStrip, HoldsExactlyTheTrianglesWithTheirFacing)
{
    LogLines warnings; // thousands
    std::mt19937 random(1);
    for (uint32_t vertexCount : {5u, 9u, 30u, 1000u}) {
        Indexes triangles;
        while (triangles.size() < 900) {
            // With 1000 vertices, three random corners would hardly ever share an edge, so c
            // follows a there. The fixed seed repeats the same triangles on each run.
            uint32_t a = random() % vertexCount, b = random() % vertexCount,
                     c = (vertexCount < 1000 ? random() % vertexCount : (a + 1) % vertexCount);
            if (a != b && b != c && a != c)
                triangles.insert(triangles.end(), {a, b, c});
        }
        auto list = makeElement(kZDRMeshElementTriangles, triangles, 4);
        auto strip = ZDRMeshElementCreateTriangleStrip(list);
        EXPECT_EQ(trianglesOf(strip), trianglesOf(list)) << vertexCount;
    }
}

TEST(ZDRTriangleStrip, RunsAlongTheRowsOfAGrid)
{
    constexpr uint32_t kSide = 50;
    Indexes triangles;
    for (uint32_t y = 0; y < kSide; y++) {
        for (uint32_t x = 0; x < kSide; x++) {
            // Rows hold kSide + 1 vertices, so c lies directly below a, and d below b.
            uint32_t a = y * (kSide + 1) + x, b = a + 1, c = b + kSide, d = c + 1;
            triangles.insert(triangles.end(), {a, b, c, b, d, c});
        }
    }
    auto strip = makeStrip(triangles);
    EXPECT_EQ(trianglesOf(strip).size(), triangles.size() / 3);
    // A row of 100 triangles needs 102 indices as one strip, which leaves 4 per row for joins.
    EXPECT_LE(indexesOf(strip).size(), size_t(kSide * (2 * kSide + 6)));
}

TEST(ZDRTriangleStrip, WarnsOfAnEdgeWithThreeTriangles)
{
    LogLines log;
    // All three triangles use the edge between 0 and 1; they must survive even though the edge is
    // reported.
    auto strip = makeStrip({0, 1, 2, 1, 0, 3, 0, 1, 4});
    EXPECT_EQ(log.take(),
        std::vector<std::string>{
            "Vorlane: warning, FOUND an edge shared by more than 2 triangles"});
    EXPECT_EQ(trianglesOf(strip).size(), 3u);
}

TEST(ZDRTriangleStrip, WidensIndicesWhenItMust)
{
    EXPECT_EQ(makeStrip({0, 1, 65535})->bytesPerIndex, 2u);
    EXPECT_EQ(makeStrip({0, 1, 65536})->bytesPerIndex, 4u);
    // An index above the signed 32-bit range must come through unchanged.
    EXPECT_EQ(indexesOf(makeStrip({0, 1, 4000000000})), (Indexes{4000000000, 0, 1}));
    EXPECT_FALSE(ZDRMeshElementCreateTriangleStrip(ZDRMeshElementGetEmptyElement()));
}
