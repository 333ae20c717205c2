/*
 * Tests where rays, lines and segments meet planes, triangles, quads, boxes and spheres, and the
 * helpers for triangles and rays next to them. A ray is an origin and a direction of any length, a
 * segment its two end points. Most cases lie on borders, since those decide whether edges, ends
 * and tangents count. The output points are checked on misses too, because the functions differ in
 * whether they write one then.
 */
#include "ZandorRuntime/Math/ZDRIntersection.h"

#include "MathMatchers.h"

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <random>

TEST(ZDRIntersection, RaysMeetPlanesAheadOfThemFromBothSides)
{
    const ZDRPlane floor = {0, 0, 1, -2}; // z = 2
    struct Case {
        ZDRRay3 ray;
        bool rayMeets, lineMeets;
    };
    const Case cases[] = {
        {{{1, 1, 0}, {0, 0, 3}}, true, true}, {{{1, 1, 5}, {0, 0, -3}}, true, true},
        {{{1, 1, 2}, {0, 0, 1}}, true, true},   // starts on the plane
        {{{1, 1, 3}, {0, 0, 1}}, false, true},  // leaves it behind
        {{{1, 1, 2}, {1, 0, 0}}, false, false}, // lies in it
    };
    for (const Case& c : cases) {
        // Both points start out as the expected one, because a miss must leave them as they were.
        ZDRVector3 point = {1, 1, 2}, linePoint = {1, 1, 2};
        EXPECT_EQ(ZDRIntersectionRay3Plane(c.ray, floor, &point), c.rayMeets);
        EXPECT_EQ(ZDRIntersectionLinePlane(c.ray, floor, &linePoint), c.lineMeets);
        EXPECT_EQ(point, (ZDRVector3{1, 1, 2}));
        EXPECT_EQ(linePoint, (ZDRVector3{1, 1, 2}));
    }
    ZDRVector3 point;
    EXPECT_TRUE(ZDRIntersectionSegment3Plane({{0, 0, 0}, {0, 0, 4}}, floor, &point));
    EXPECT_EQ(point, (ZDRVector3{0, 0, 2}));
    // Both ends belong to the segment: this one ends on the plane and the next one starts on it.
    // The point is optional.
    EXPECT_TRUE(ZDRIntersectionSegment3Plane({{0, 0, 0}, {0, 0, 2}}, floor, nullptr));
    EXPECT_TRUE(ZDRIntersectionSegment3Plane({{0, 0, 2}, {0, 0, 4}}, floor, nullptr));
    EXPECT_FALSE(ZDRIntersectionSegment3Plane({{0, 0, 0}, {0, 0, 1.9}}, floor, nullptr));
}

TEST(ZDRIntersection, RaysMeetTrianglesWithTheirEdgesFromBothSides)
{
    const ZDRTriangle3 triangle = {{{0, 0, 0}, {4, 0, 0}, {0, 4, 0}}};
    struct Case {
        double x, y;
        bool meets;
    };
    // The slanted edge is x + y = 4: (2, 2) lies on it and counts, (2.01, 2) is just beyond.
    const Case cases[] = {{1, 1, true}, {0, 0, true}, {4, 0, true}, {0, 4, true}, {2, 0, true},
        {0, 2, true}, {2, 2, true}, {2.01, 2, false}, {-0.01, 2, false}, {2, -0.01, false}};
    for (const Case& c : cases) {
        ZDRVector3 through = {c.x, c.y, 0};
        EXPECT_EQ(ZDRTriangle3ContainsPoint(triangle, through), c.meets);
        // Every case is run from below and from above, so the triangle has no back that rays pass
        // through.
        for (double side : {-1, 1}) {
            const ZDRVector3 start = {c.x, c.y, side}, untouched = {9, 9, 9};
            ZDRVector3 point = untouched, linePoint = untouched;
            ZDRVector3 expected = c.meets ? through : untouched;
            // The direction is twice the way to the plane, so the hit lies in the middle of it and
            // not at its end.
            EXPECT_EQ(ZDRIntersectionRay3Triangle3({start, {0, 0, -2 * side}}, triangle, &point),
                c.meets);
            EXPECT_EQ(point, expected);
            // This direction leads away from the triangle. A line still meets it, as it extends to
            // both sides, but the ray with the same values below does not.
            EXPECT_EQ(
                ZDRIntersectionLineTriangle3({start, {0, 0, side}}, triangle, &linePoint), c.meets);
            EXPECT_EQ(linePoint, expected);
            EXPECT_FALSE(ZDRIntersectionRay3Triangle3({start, {0, 0, side}}, triangle, nullptr));
            // The segment ends exactly on the triangle, which counts; the next one stops halfway
            // and misses.
            EXPECT_EQ(
                ZDRIntersectionSegment3Triangle3({start, through}, triangle, nullptr), c.meets);
            EXPECT_FALSE(
                ZDRIntersectionSegment3Triangle3({start, {c.x, c.y, side / 2}}, triangle, nullptr));
        }
    }
    EXPECT_TRUE(ZDRIntersectionRay3Triangle3({{1, 1, 0}, {0, 0, 1}}, triangle, nullptr));   // on it
    EXPECT_FALSE(ZDRIntersectionRay3Triangle3({{-1, 1, 0}, {1, 0, 0}}, triangle, nullptr)); // in it
    // A triangle without area is never met and doesn't even contain its own corner.
    const ZDRTriangle3 point = {{{1, 1, 1}, {1, 1, 1}, {1, 1, 1}}};
    EXPECT_FALSE(ZDRIntersectionRay3Triangle3({{1, 1, 0}, {0, 0, 1}}, point, nullptr));
    EXPECT_FALSE(ZDRTriangle3ContainsPoint(point, {1, 1, 1}));
}

// By the way through the triangle's plane.
TEST(ZDRIntersection, TrianglesAreMetWhereTheirPlaneIsMetInsideThem)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<double> number(-1, 1);
    auto point = [&] { return ZDRVector3{number(random), number(random), number(random)}; };
    int hits = 0;
    for (int i = 0; i < 30000; i++) {
        ZDRTriangle3 triangle = {{point(), point(), point()}};
        // Origins are kept near the middle of the random triangles, which makes hits more
        // frequent.
        ZDRRay3 ray = {point() * 0.3, point()};
        ZDRPlane plane;
        ZDRVector3 expected, hit;
        ZDRPlaneMakeWithTriangle(&plane, triangle);
        // The order matters: expected is only set when the plane is met, so it must not be read
        // before that is known.
        bool meets = ZDRIntersectionRay3Plane(ray, plane, &expected)
            && ZDRTriangle3ContainsPoint(triangle, expected);
        ASSERT_EQ(ZDRIntersectionRay3Triangle3(ray, triangle, &hit), meets);
        if (meets) {
            ASSERT_TRUE(isNear(hit, expected, 1e-9));
        }
        hits += meets;
    }
    // Guards against a run in which hardly any ray hits and the points are hardly ever compared.
    EXPECT_GT(hits, 1000);
}

TEST(ZDRIntersection, QuadsAreMetInBothHalvesAndReportTheirPlane)
{
    const ZDRVector3 p1 = {0, 0, 0}, p2 = {2, 0, 0}, p3 = {2, 2, 0}, p4 = {0, 2, 0};
    struct Case {
        double x, y;
        bool meets;
    };
    // The diagonal from p1 to p3 splits the quad: (1.9, 0.1) lies in one half, (0.1, 1.9) in the
    // other and (1, 1) on the border.
    for (Case c : {Case{1, 1, true}, {1.9, 0.1, true}, {0.1, 1.9, true}, {3, 1, false}}) {
        ZDRVector3 point, segmentPoint, expected = {c.x, c.y, 0};
        EXPECT_EQ(
            ZDRIntersectsRay3Quad({{c.x, c.y, 1}, {0, 0, -1}}, p1, p2, p3, p4, &point), c.meets);
        EXPECT_EQ(ZDRIntersectsSegment3Quad(
                      {{c.x, c.y, 1}, {c.x, c.y, -1}}, p1, p2, p3, p4, &segmentPoint),
            c.meets);
        // The point is that of the plane and is written even for (3, 1), which is beside the quad.
        // Callers have to rely on the return value.
        EXPECT_EQ(point, expected);
        EXPECT_EQ(segmentPoint, expected);
    }
    // With its corners folded together the quad has no area, so a ray through its remaining edge
    // meets nothing.
    EXPECT_FALSE(ZDRIntersectsRay3Quad({{1, 0, 1}, {0, 0, -1}}, p1, p2, p2, p1, nullptr));
}

TEST(ZDRIntersection, BoxesAreMetThroughAFace)
{
    const ZDRVector3 minimum = {-1, -1, -1}, maximum = {1, 1, 1};
    auto ray = [&](ZDRVector3 origin, ZDRVector3 direction) {
        return ZDRIntersectsRay3BoundingBox({origin, direction}, minimum, maximum);
    };
    EXPECT_TRUE(ray({0, 0, 5}, {0, 0, -1}));
    EXPECT_TRUE(ray({0, 0, 0}, {1, 2, 3})); // from the inside
    // It runs exactly through the corner (1, 1, 1), which counts as a hit.
    EXPECT_TRUE(ray({3, 3, 3}, {-1, -1, -1}));
    EXPECT_FALSE(ray({0, 0, 5}, {0, 0, 1}));
    EXPECT_FALSE(ray({0, 1.01, 5}, {0, 0, -1}));
    // Without a direction no face is reached, although the origin is inside.
    EXPECT_FALSE(ray({0, 0, 0}, {0, 0, 0}));
    // A flat box has two faces.
    EXPECT_TRUE(ZDRIntersectsRay3BoundingBox({{0, 0, 5}, {0, 0, -1}}, {-1, -1, 0}, {1, 1, 0}));
    // Seen from its edge the flat box isn't met: the ray lies in the two large faces, and the
    // others have no area.
    EXPECT_FALSE(ZDRIntersectsRay3BoundingBox({{-5, 0, 0}, {1, 0, 0}}, {-1, -1, 0}, {1, 1, 0}));

    ZDRVector3 point;
    // Lying wholly inside, the segment crosses no face, so this is false. Containment is a
    // question of its own, and there an end on the face is allowed.
    EXPECT_FALSE(
        ZDRIntersectsSegment3BoundingBox({{0, 0, 0}, {0.5, 0, 0}}, minimum, maximum, &point));
    EXPECT_TRUE(ZDRBoundingBoxContainsSegment3(minimum, maximum, {{0, 0, 0}, {1, 0, 0}}));
    // It enters at the largest x, but the face at the smallest x comes first.
    EXPECT_TRUE(
        ZDRIntersectsSegment3BoundingBox({{3, 0, 0}, {-3, 0, 0}}, minimum, maximum, &point));
    EXPECT_EQ(point, (ZDRVector3{-1, 0, 0}));
    // Ending at the centre, the segment reaches only the face at x = 1, so that one is reported.
    EXPECT_TRUE(ZDRIntersectsSegment3BoundingBox({{3, 0, 0}, {0, 0, 0}}, minimum, maximum, &point));
    EXPECT_EQ(point, (ZDRVector3{1, 0, 0}));
}

TEST(ZDRIntersection, SpheresAreEnteredAndLeft)
{
    const ZDRSphere sphere = {{0, 0, 0}, 1};
    const ZDRVector3 none = {9, 9, 9}, below = {0, 0, -1}, above = {0, 0, 1};
    struct SegmentCase {
        ZDRSegment3 segment;
        int count;
        ZDRVector3 first, second;
    };
    // A lone meeting point is always stored in first, whether the sphere is entered or left there,
    // and second stays untouched. A segment that only grazes the sphere, as at height 1, has one
    // point, and one that is wholly inside has none.
    const SegmentCase segments[] = {
        {{{0, 0, -2}, {0, 0, 2}}, 2, below, above},
        {{{0, 0, 0}, {0, 0, 2}}, 1, none, above},
        {{{0, 0, -2}, {0, 0, 0}}, 1, below, none},
        {{{0, 0, -0.5}, {0, 0, 0.5}}, 0, none, none},
        {{{0, 0, -2}, {0, 0, -1}}, 1, below, none}, // the end belongs to it,
        {{{0, 0, 1}, {0, 0, 2}}, 0, none, none},    // the start does not
        {{{-1, 0, 1}, {1, 0, 1}}, 1, above, none},
        {{{-1, 0, 1.1}, {1, 0, 1.1}}, 0, none, none},
    };
    for (const SegmentCase& c : segments) {
        ZDRVector3 first = none, second = none;
        EXPECT_EQ(ZDRIntersectionSegment3Sphere(c.segment, sphere, &first, &second), c.count);
        EXPECT_EQ(first, c.first);
        EXPECT_EQ(second, c.second);
        EXPECT_EQ(ZDRIntersectionSegment3Sphere(c.segment, sphere, nullptr, nullptr), c.count);
    }

    struct RayCase {
        ZDRVector3 origin;
        int count;
        ZDRVector3 first, second;
    };
    // Points behind the origin don't count: from the centre only the upper one is left and moves
    // to first. At x = 1 the ray is a tangent with a single point.
    const RayCase rays[] = {{{0, 0, -2}, 2, below, above}, {{0, 0, 0}, 1, above, none},
        {{0, 0, 2}, 0, none, none}, {{1, 0, -2}, 1, {1, 0, 0}, none}};
    for (const RayCase& c : rays) {
        ZDRVector3 first = none, second = none;
        EXPECT_EQ(
            ZDRIntersectionRay3Sphere({c.origin, {0, 0, 1}}, sphere, &first, &second), c.count);
        EXPECT_EQ(first, c.first);
        EXPECT_EQ(second, c.second);
    }
    // A negative radius means no sphere. Its square alone would be 1 and give two points.
    EXPECT_EQ(ZDRIntersectionRay3Sphere({{0, 0, -2}, {0, 0, 1}}, {{}, -1}, nullptr, nullptr), 0);
}

TEST(ZDRTriangle3, WeightsOfTheCornersGiveThePoint)
{
    const ZDRTriangle3 triangle = {{{1, 0, 5}, {0, 1, 5}, {4, 4, 2}}};
    const auto& p = triangle.points;
    ZDRVector3 weights;
    ASSERT_TRUE(ZDRTriangle3BarycentricCoordinates(
        triangle, p[0] * 0.2 + p[1] * 0.3 + p[2] * 0.5, &weights));
    EXPECT_TRUE(isNear(weights, {0.2, 0.3, 0.5}));

    // The weights don't depend on size. A fixed limit for the area would take the tiny triangle,
    // with an area of about 1e-15, for a degenerate one.
    for (double size : {1e-8, 1e8}) {
        ZDRTriangle3 other = {{p[0] * size, p[1] * size, p[2] * size}};
        ZDRVector3 middle = (other.points[0] + other.points[1] + other.points[2]) / 3;
        ASSERT_TRUE(ZDRTriangle3BarycentricCoordinates(other, middle, &weights)) << size;
        EXPECT_TRUE(isNear(weights, {1.0 / 3, 1.0 / 3, 1.0 / 3}));
    }

    const ZDRTriangle3 point = {{{1, 1, 1}, {1, 1, 1}, {1, 1, 1}}};
    // On failure the weights are set to zero, replacing the thirds left from the loop.
    EXPECT_FALSE(ZDRTriangle3BarycentricCoordinates(point, {1, 1, 1}, &weights));
    EXPECT_EQ(weights, ZDRVector3{});
}

TEST(ZDRTriangle3, IsBounded)
{
    const ZDRTriangle3 triangle = {{{3, 0, 0}, {0, 3, 0}, {0, 0, 3}}};
    ZDRVector3 minimum, maximum;
    ZDRSphere sphere;
    ZDRTriangle3BoundingBox(triangle, &minimum, &maximum);
    ZDRTriangle3BoundingSphere(triangle, &sphere);
    EXPECT_EQ(minimum, ZDRVector3{});
    EXPECT_EQ(maximum, (ZDRVector3{3, 3, 3}));
    // The centre is the mean of the corners, (1, 1, 1), and the radius its distance to (3, 0, 0):
    // the root of 4 + 1 + 1.
    EXPECT_TRUE(isNear(sphere, {{1, 1, 1}, std::sqrt(6)}));
}

TEST(ZDRRay3, KeepsItsLengthUnderAMatrix)
{
    ZDRMatrix4x4 m;
    ZDRVector3 translation = {1, 2, 3}, scale = {4, 4, 4};
    ZDRMatrix4x4MakeAffine(&m, &translation, nullptr, &scale);
    ZDRRay3 ray = {{1, 1, 1}, {0, 2, 0}};
    // The ray is changed in place. Its origin becomes 4 * (1, 1, 1) + (1, 2, 3) = (5, 6, 7), while
    // the direction, scaled to length 8, is brought back to 2.
    ZDRRay3MultMatrix4x4(ray, m, &ray);
    EXPECT_EQ(ray, (ZDRRay3{{5, 6, 7}, {0, 2, 0}}));
}
