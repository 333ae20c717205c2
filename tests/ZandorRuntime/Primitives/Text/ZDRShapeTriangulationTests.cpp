/*
 * Cuts outlines into triangles and judges the result by two numbers, how many triangles there are
 * and what area they cover. component() wraps the outlines, triangulate() runs the code under test
 * and adds up its triangles, and areaOf() gives the area to compare with. Fixed cases cover holes,
 * touching corners and input that has to be refused; random outlines then look for what nobody
 * thought of.
 */
#include "ZandorRuntime/Primitives/Text/ZDRShapeTriangulation.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>

using Outline = std::vector<ZDRVector2>;

static ZDRShapeConnectedComponent component(const std::vector<Outline>& outlines)
{
    ZDRShapeConnectedComponent result;
    for (const Outline& outline : outlines) {
        auto& vertices = result.boundaries.emplace_back().vertices;
        for (const ZDRVector2& position : outline)
            vertices.push_back({.position = position});
    }
    return result;
}

// Positive when the way turns left.
static double turn(const ZDRVector2& a, const ZDRVector2& b, const ZDRVector2& c)
{
    // This is twice the signed area of the triangle: for (0, 0), (10, 0), (10, 10) it is 10 * 10 -
    // 0 * 10 = 100. It is zero when the three points lie on one line.
    return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

static double areaOf(const Outline& outline)
{
    // Adds up a fan of triangles from the first corner. Those that turn right count as negative,
    // so bends come out right, and a clockwise outline gives a negative sum.
    double sum = 0;
    for (size_t i = 2; i < outline.size(); i++)
        sum += turn(outline[0], outline[i - 1], outline[i]) / 2;
    return sum;
}

// How many triangles there are and what they cover. All of them must run counter-clockwise.
struct Cover {
    size_t count = 0;
    double area = 0;
};

static Cover triangulate(const std::vector<Outline>& outlines)
{
    auto shape = component(outlines);
    Cover cover;
    for (const ZDRShapeTriangle& triangle : ZDRShapeConnectedComponentTriangulate(shape)) {
        auto [a, b, c] = triangle.vertices;
        double area = areaOf({a->position, b->position, c->position});
        EXPECT_GT(area, 0);
        cover.area += area;
        cover.count++;
    }
    return cover;
}

static const Outline kSquare = {{0, 0}, {10, 0}, {10, 10}, {0, 10}};

TEST(ZDRShapeTriangulation, FillsOutlinesAndLeavesHoles)
{
    struct Case {
        const char* name;
        std::vector<Outline> outlines;
        size_t count;
        double area;
    };
    // An outline with n corners takes n - 2 triangles, and a separate hole adds its corners and
    // two more: 4 + 4 + 2 - 2 = 8. A hole that touches a corner makes one outline of 7 corners,
    // hence 5; one on an edge splits that edge, which makes 8 corners and 6 triangles. The tiny
    // triangle is only eight steps of a double wide at 1e9. Input that crosses itself, has no area
    // or is not finite gives no triangles.
    const Case cases[] = {
        {"a square", {kSquare}, 2, 100},
        {"the other way round", {{{0, 10}, {10, 10}, {10, 0}, {0, 0}}}, 2, 100},
        {"a hole", {kSquare, {{3, 3}, {7, 3}, {7, 7}, {3, 7}}}, 8, 84},
        {"many bends",
            {{{4, 7}, {5, 7}, {8, 2}, {9, 4}, {9, 0}, {6, 2}, {1, 6}, {5, 4}, {2, 8}, {3, 7},
                {8, 1}}},
            9, 14},
        {"a hole that touches a corner", {kSquare, {{0, 0}, {5, 2}, {2, 5}}}, 5, 89.5},
        {"a hole on an edge", {kSquare, {{5, 0}, {7, 5}, {3, 5}}}, 6, 90},
        {"a hole that is reached by a cut",
            {{{0, 0}, {3, 3}, {3, 7}, {7, 7}, {7, 3}, {3, 3}, {0, 0}, {10, 0}, {10, 10}, {0, 10}}},
            8, 84},
        {"the same corner twice", {{{0, 0}, {10, 0}, {10, 0}, {10, 10}, {0, 10}}}, 2, 100},
        {"far away and small", {{{1e9, 1e9}, {1e9 + 0x1p-20, 1e9}, {1e9, 1e9 + 0x1p-20}}}, 1,
            0x1p-41},
        {"edges that cross", {{{0, 0}, {10, 10}, {10, 0}, {0, 10}}}, 0, 0},
        {"a hole that crosses its outline", {kSquare, {{5, 5}, {15, 5}, {5, 7}}}, 0, 0},
        {"a line", {{{0, 0}, {10, 0}, {5, 0}}}, 0, 0},
        {"a slanted line", {{{0, 0}, {9, 3}, {3, 1}}}, 0, 0},
        {"a point", {{{1, 1}}}, 0, 0},
        {"nothing", {}, 0, 0},
        {"no numbers", {{{0, 0}, {NAN, 0}, {1, 1}}}, 0, 0},
        {"no end", {{{0, 0}, {INFINITY, 0}, {1, 1}}}, 0, 0},
    };
    for (const Case& each : cases) {
        Cover cover = triangulate(each.outlines);
        EXPECT_EQ(cover.count, each.count) << each.name;
        // Where no area is expected the tolerance is zero too, so the sum has to be exactly 0.
        EXPECT_NEAR(cover.area, each.area, each.area * 1e-3) << each.name;
    }
}

static bool cross(
    const ZDRVector2& a, const ZDRVector2& b, const ZDRVector2& c, const ZDRVector2& d)
{
    // The ends of each line must lie strictly on both sides of the other. Lines that merely touch
    // or share a corner give a product of 0 and do not count, which lets an edge be held against
    // its neighbours and itself.
    return turn(a, b, c) * turn(a, b, d) < 0 && turn(c, d, a) * turn(c, d, b) < 0;
}

static bool crossesAnyEdge(const ZDRVector2& a, const ZDRVector2& b, const Outline& outline)
{
    for (size_t i = 0; i < outline.size(); i++) {
        if (cross(a, b, outline[i], outline[(i + 1) % outline.size()]))
            return true;
    }
    return false;
}

// Grows a triangle by corners anywhere, each between two others to which nothing bars the way.
static Outline randomOutline(size_t corners, std::mt19937& random)
{
    std::uniform_real_distribution<> anywhere(-10, 10);
    auto corner = [&] { return ZDRVector2{anywhere(random), anywhere(random)}; };
    Outline outline{corner(), corner(), corner()};
    while (outline.size() < corners) {
        // The edge between these two is replaced by two edges through the new corner. When before
        // is the last corner, after is 0 and the new one goes to the end.
        size_t before = random() % outline.size(), after = (before + 1) % outline.size();
        ZDRVector2 added = corner();
        // A corner that is barred is thrown away and the next round draws another, so the loop
        // ends only when enough have fitted.
        if (!crossesAnyEdge(outline[before], added, outline)
            && !crossesAnyEdge(added, outline[after], outline))
            outline.insert(outline.begin() + std::ptrdiff_t(before) + 1, added);
    }
    return outline;
}

TEST(ZDRShapeTriangulation, FillsAnyOutlineThatDoesNotCrossItself)
{
    // Each run takes another seed. The trace shows it with a failure, so that the run can be
    // repeated with that number.
    unsigned seed = std::random_device()();
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    int crossed = 0;
    // Stops at the first outline that fails, as the later ones would only bury it.
    for (int i = 0; i < 3000 && !HasFailure(); i++) {
        size_t corners = 5 + random() % 116;
        Outline outline = randomOutline(corners, random);
        // Random outlines may run either way round, but the triangles are counter-clockwise in
        // both cases.
        double area = std::abs(areaOf(outline));
        Cover cover = triangulate({outline});
        EXPECT_EQ(cover.count, corners - 2);
        EXPECT_NEAR(cover.area, area, 1e-9);

        // Exchanging two corners makes most larger outlines cross themselves. If both draws hit
        // the same corner, the outline stays as it was and must be filled again.
        std::swap(outline[random() % corners], outline[random() % corners]);
        bool crosses = false;
        for (size_t k = 0; k < corners && !crosses; k++)
            crosses = crossesAnyEdge(outline[k], outline[(k + 1) % corners], outline);
        crossed += crosses;
        EXPECT_EQ(triangulate({outline}).count, crosses ? 0 : corners - 2);
    }
    // Guards the test itself: without enough crossed outlines the refusal would hardly have been
    // tried.
    EXPECT_GT(crossed, 1000);
}
