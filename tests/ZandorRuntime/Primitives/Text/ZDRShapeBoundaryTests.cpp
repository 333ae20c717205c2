/*
 * Turns paths into boundaries, lists of vertices that carry a position and the normals of the
 * lines before and after them, and compares them with values worked out by hand. Paths come from
 * polygon() or from calls on the path itself, and most tests send them through flatten(), which
 * hands back the vertices of the one boundary it expects. Two settings steer the result: how far a
 * curve may stray from its pieces, and how long a piece may be.
 */
#include "ZandorRuntime/Primitives/Text/ZDRShapeBoundary.h"

#include "Host/Graphics/HGPath.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>

static std::vector<ZDRShapeVertex> flatten(
    const HBRef<HGPath>& path, double flatness = 0.6, double length = 0)
{
    auto boundaries = ZDRShapeBoundaryMakeWithHGPath(path, flatness, length);
    // A wrong number of boundaries fails the test but does not stop it; the caller goes on with
    // the first boundary, or with no vertices at all.
    EXPECT_EQ(boundaries.size(), 1);
    return boundaries.empty() ? std::vector<ZDRShapeVertex>() : boundaries[0].vertices;
}

static HBRef<HGPath> polygon(std::initializer_list<HGPoint> points, bool close = true)
{
    auto path = HGPathCreate();
    for (HGPoint point : points)
        path->lineTo(point);
    if (close)
        path->close();
    return path;
}

TEST(ZDRShapeBoundary, ReturnsToItsFirstVertexOnce)
{
    EXPECT_EQ(flatten(polygon({{0, 0}, {9, 0}, {9, 9}, {0, 9}})).size(), 4);
    EXPECT_EQ(flatten(polygon({{0, 0}, {9, 0}, {9, 9}, {0, 9}, {0, 0}}, false)).size(), 4);
    // Six points become four: (9, 0.005) is too near to (9, 0) to count, and (0, 0.005) too near
    // to the first point, across the closing line.
    EXPECT_EQ(flatten(polygon({{0, 0}, {9, 0}, {9, 0.005}, {9, 9}, {0, 9}, {0, 0.005}})).size(), 4);
}

TEST(ZDRShapeBoundary, IsAsRoundInSmallPathsAsInLargeOnes)
{
    auto circle = [](double size) {
        auto path = HGPathCreate();
        path->addEllipse({0, 0, size, size});
        return path;
    };
    // 0.01 is a thousandth of the size 10, the same ratio as in the loop below, so the number of
    // vertices must not change with the scale.
    size_t expected = flatten(circle(10), 0.01).size();
    EXPECT_GT(expected, 30);
    for (double size : {1000., 1., 0.015, 1e-6})
        EXPECT_EQ(flatten(circle(size), 0.001 * size).size(), expected) << size;
    EXPECT_EQ(flatten(circle(0)).size(), 1);
    // Beside something large, one as small as that is a speck.
    auto path = circle(0.009);
    path->addRect({50, 50, 10, 10});
    EXPECT_EQ(ZDRShapeBoundaryMakeWithHGPath(path, 1e-5, 0)[0].vertices.size(), 1);
}

TEST(ZDRShapeBoundary, CutsLongLines)
{
    auto vertices = flatten(polygon({{0, 0}, {10, 0}, {5, 1}}), 0.6, 3);
    // The sides are 10, 5.1 and 5.1 long. With at most 3 for a piece that takes 4, 2 and 2 pieces,
    // and the first side is cut at every 2.5.
    ASSERT_EQ(vertices.size(), 8); // pieces: 4, 2 and 2
    for (size_t i = 0; i < 5; i++)
        EXPECT_DOUBLE_EQ(vertices[i].position.x, 2.5 * double(i));
    // A length that is zero, negative, infinite or no number turns the cutting off.
    for (double none : {0., -1., double(NAN), double(INFINITY)})
        EXPECT_EQ(flatten(polygon({{0, 0}, {10, 0}, {5, 1}}), 0.6, none).size(), 3) << none;
}

TEST(ZDRShapeBoundary, CutsCurvesAsFineAsNeeded)
{
    auto straight = HGPathCreate(), bent = HGPathCreate();
    straight->moveTo({0, 0});
    straight->curveTo({5, 5}, {10, 10});
    bent->moveTo({0, 0});
    bent->curveTo({10, 20}, {30, -5});
    EXPECT_EQ(flatten(straight).size(), 2);
    auto vertices = flatten(bent);
    ASSERT_EQ(vertices.size(), 9);
    // Eight pieces put vertex 4 at the middle of the curve: x = 10 / 2 + 30 / 4 = 12.5 and y = 20
    // / 2 - 5 / 4 = 8.75.
    EXPECT_NEAR(vertices[4].position.x, 12.5, 1e-12);
    EXPECT_NEAR(vertices[4].position.y, 8.75, 1e-12);
    // The tangent there is that between the ends.
    EXPECT_NEAR(vertices[4].normalIn.x, 5 / std::hypot(5, 30), 1e-12);
    EXPECT_FALSE(vertices[4].hasTwoNormals);
}

TEST(ZDRShapeBoundary, KnowsTheNormalsOfCurvesWhoseControlPointsLieOnTheirEnds)
{
    auto path = HGPathCreate();
    path->moveTo({0, 0});
    // Both control points lie on the ends, so the derivative is zero there and the direction has
    // to come from the points further on: (10, 10), whose left normal is (-half, half).
    path->curveTo({0, 0}, {10, 10}, {10, 10});
    path->lineTo({10, 0});
    auto vertices = flatten(path);
    const double half = std::sqrt(0.5);
    EXPECT_NEAR(vertices[0].normalOut.x, -half, 1e-12);
    EXPECT_NEAR(vertices[0].normalOut.y, half, 1e-12);
    EXPECT_NEAR(vertices[vertices.size() - 2].normalIn.x, -half, 1e-12);
}

// Left normals of a clockwise square point outwards, also after it has been turned twice.
TEST(ZDRShapeBoundary, TurnsWithItsNormals)
{
    auto boundary =
        ZDRShapeBoundaryMakeWithHGPath(polygon({{0, 0}, {0, 2}, {2, 2}, {2, 0}}).get(), 0.6, 0)[0];
    EXPECT_EQ(ZDRShapeBoundaryGetArea(boundary), -4);
    EXPECT_EQ(boundary.vertices[0].normalOut, (ZDRVector2{-1, 0}));
    EXPECT_EQ(boundary.vertices[0].normalIn, (ZDRVector2{0, -1}));
    ZDRShapeBoundaryReverse(boundary);
    EXPECT_EQ(ZDRShapeBoundaryGetArea(boundary), 4);
    // Turned round, the corner (0, 0) comes last. Its way out now leads to (2, 0), with the left
    // normal (0, 1).
    EXPECT_EQ(boundary.vertices[3].normalOut, (ZDRVector2{0, 1})); // inwards, like all lefts
    EXPECT_EQ(boundary.vertices[3].normalIn, (ZDRVector2{1, 0}));
}

TEST(ZDRShapeBoundary, EndsForAnyNumbers)
{
    const double infinity = std::numeric_limits<double>::infinity();
    auto circle = HGPathCreate();
    circle->addEllipse({0, 0, 100, 100});
    for (double flatness : {0., -1., 1e-30, 1e30, infinity, double(NAN)}) {
        // Each pair of settings has to end with a bounded number of vertices, also where a
        // division by them would give infinity or no number.
        for (double length : {0., -1., 1e-30, 1e30, infinity, double(NAN)})
            EXPECT_LT(flatten(circle, flatness, length).size(), 50000);
    }
    // 1e38 is finite but counts as too large as well. One such coordinate drops its whole outline
    // and leaves the others alone.
    for (double bad : {infinity, -infinity, double(NAN), 1e38}) {
        auto path = polygon({{0, 0}, {bad, 0}, {5, 5}});
        path->addRect({0, 0, 1, 1});
        path->moveTo({0, 0});
        path->curveTo({5, bad}, {5, 5});
        EXPECT_EQ(flatten(path).size(), 4) << bad; // the rectangle alone
    }
}
