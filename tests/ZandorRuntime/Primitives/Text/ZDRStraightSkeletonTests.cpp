/*
 * Moves the edges of outlines inwards by a radius, or less if they meet before, and checks where
 * each corner ends up and how far its edges went. component() builds the shape, the call writes
 * the inset position and distance into its vertices, and the tests read them back by the same
 * indexes. A second entry point gives the ways of the corners as arcs instead.
 */
#include "ZandorRuntime/Primitives/Text/ZDRStraightSkeleton.h"

#include <cmath>
#include <gtest/gtest.h>

using Outline = std::vector<ZDRVector2>;

// Outer outlines run clockwise, holes the other way.
static ZDRShapeConnectedComponent component(const std::vector<Outline>& outlines, double scale)
{
    ZDRShapeConnectedComponent result;
    for (const Outline& outline : outlines) {
        auto& vertices = result.boundaries.emplace_back().vertices;
        // The inset starts at the position itself, so a corner that is not moved can be told by
        // both being equal.
        for (const ZDRVector2& position : outline)
            vertices.push_back({.position = position * scale, .insetPosition = position * scale});
    }
    return result;
}

TEST(ZDRStraightSkeleton, MovesEdgesInwardsUntilTheyMeet)
{
    const Outline square = {{0, 0}, {0, 10}, {10, 10}, {10, 0}};
    const Outline foot = {{0, 0}, {0, 1}, {3, 2}, {3, 20}, {8, 20}, {8, 2}, {11, 1}, {11, 0}};
    // The upper edge of the foot rises by 1 in 3, so moving it by 1 lowers it by root / 3. It then
    // meets the moved bottom, y = 1, at x = root and the moved stem, x = 4, at y = 1 + 4/3 - root
    // / 3 = slope.
    const double root = std::sqrt(10), slope = (7 - root) / 3;
    // The hole's tips start 1 from the centre and move outwards by sqrt(2) for each unit of its
    // edges. They meet the outline when 5 - (1 + t * sqrt(2)) = t, which is at about 1.66, before
    // the radius of 3 is used up.
    const double t = 4 / (1 + std::sqrt(2)), tip = 1 + t * std::sqrt(2);
    struct Case {
        const char* name;
        std::vector<Outline> outlines;
        double radius, distance;
        std::vector<Outline> insets;
    };
    const Case cases[] = {
        {"no radius", {square}, 0, 0, {square}},
        {"a square", {square}, 1, 1, {{{1, 1}, {1, 9}, {9, 9}, {9, 1}}}},
        {"a square that vanishes", {square}, 7, 5, {{{5, 5}, {5, 5}, {5, 5}, {5, 5}}}},
        {"a bar", {{{0, 0}, {0, 2}, {10, 2}, {10, 0}}}, 3, 1, {{{1, 1}, {1, 1}, {9, 1}, {9, 1}}}},
        {"a hole that reaches the outline", {square, {{5, 4}, {6, 5}, {5, 6}, {4, 5}}}, 3, t,
            {{{t, t}, {t, 10 - t}, {10 - t, 10 - t}, {10 - t, t}},
                {{5, 5 - tip}, {5 + tip, 5}, {5, 5 + tip}, {5 - tip, 5}}}},
        // Its low ends vanish before, and what is left of them goes on.
        {"the foot of a letter", {foot}, 1, 1,
            {{{root, 1}, {root, 1}, {4, slope}, {4, 19}, {7, 19}, {7, slope}, {11 - root, 1},
                {11 - root, 1}}}},
        {"two corners in one place",
            {{{0, 0}, {0, 4}, {4, 4}, {4, 8}, {8, 8}, {8, 4}, {4, 4}, {4, 0}}}, 1, 1,
            {{{1, 1}, {1, 3}, {4, 4}, {5, 7}, {7, 7}, {7, 5}, {4, 4}, {3, 1}}}},
        {"no area", {{{0, 0}, {5, 0}, {10, 0}}}, 1, 0, {{{0, 0}, {5, 0}, {10, 0}}}},
    };
    // Radius and results are scaled alike, so the tolerance means the same share of the shape each
    // time.
    for (double scale : {1., 0.1, 1000.}) {
        for (const Case& each : cases) {
            SCOPED_TRACE(each.name);
            auto shape = component(each.outlines, scale);
            ZDRShapeConnectedComponentSkeletonize(shape, each.radius * scale);
            for (size_t i = 0; i < each.insets.size(); i++) {
                for (size_t k = 0; k < each.insets[i].size(); k++) {
                    const ZDRShapeVertex& vertex = shape.boundaries[i].vertices[k];
                    EXPECT_NEAR(vertex.insetPosition.x / scale, each.insets[i][k].x, 1e-9) << k;
                    EXPECT_NEAR(vertex.insetPosition.y / scale, each.insets[i][k].y, 1e-9) << k;
                    // Corners that stay where they are carry distance 0, such as the two at (4, 4)
                    // that block each other.
                    bool isFixed = vertex.insetPosition == vertex.position;
                    EXPECT_NEAR(vertex.insetDistance / scale, isFixed ? 0 : each.distance, 1e-9);
                }
            }
        }
    }
}

TEST(ZDRStraightSkeleton, DrawsTheWaysOfCorners)
{
    auto bar = component({{{0, 0}, {0, 2}, {10, 2}, {10, 0}}}, 1);
    auto arcs = ZDRShapeConnectedComponentSkeletonizationCreateArcs(bar, 3);
    ASSERT_EQ(arcs.size(), 4);
    for (const ZDRStraightSkeletonArc& arc : arcs) {
        EXPECT_NEAR(std::abs(arc.end.x - arc.start.x), 1, 1e-9);
        EXPECT_NEAR(arc.end.y, 1, 1e-9);
    }
    // Making arcs must leave the shape alone: this corner lies at the origin, and its inset would
    // be (1, 1) had it been moved.
    EXPECT_EQ(bar.boundaries[0].vertices[0].insetPosition, ZDRVector2());
}
