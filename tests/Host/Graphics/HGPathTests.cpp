/*
 * Builds paths and checks the elements they consist of, mostly through typesOf, which writes a
 * path as one letter per element. Curves are checked by geometry: middleOf gives the point halfway
 * along a cubic, which must lie on the ellipse or circle that the curve stands for. The remaining
 * tests cover the bounding box and the independence of copies.
 */
#include "Host/Graphics/HGPath.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numbers>

static std::string typesOf(const HGPath* path)
{
    std::string types;
    // The number of the type picks the letter, so the order of the enumeration must stay move,
    // line, quadratic curve, cubic curve, close.
    for (const HGPathElement& element : path->elements())
        types += "MLQC."[int(element.type)];
    return types;
}

TEST(HGPath, BeginsEachOutlineWithAMove)
{
    auto path = HGPathCreate();
    path->close();
    path->lineTo({1, 2});
    path->lineTo({3, 4});
    path->close();
    path->close();
    path->curveTo({5, 5}, {6, 6});
    path->moveTo({7, 7});
    path->moveTo({8, 8});
    path->curveTo({8, 9}, {9, 9}, {9, 8});
    // The first close has no outline and the third follows another close, so both vanish. The
    // first line has no start and becomes the move. The curve after the close gets a move of its
    // own, and of two moves in a row the last one stays.
    EXPECT_EQ(typesOf(path), "ML.MQMC");
    EXPECT_EQ(path->elements()[2].end, (HGPoint{1, 2}));
    EXPECT_EQ(path->elements()[3].end, (HGPoint{1, 2})); // where the closed outline began
    EXPECT_EQ(path->elements()[5].end, (HGPoint{8, 8}));
}

TEST(HGPath, HasABoxAroundAllPoints)
{
    auto path = HGPathCreate();
    EXPECT_EQ(path->boundingBox(), HGRect());
    path->addRect({1, 2, 3, 4});
    EXPECT_EQ(path->boundingBox(), (HGRect{1, 2, 3, 4}));
    // The control points at x 0 and 10 count, although the curve itself reaches neither.
    path->curveTo({0, 2}, {10, 2}, {5, 2});
    EXPECT_EQ(path->boundingBox(), (HGRect{0, 2, 10, 4}));
}

TEST(HGPath, CopiesStayAsTheyAre)
{
    auto path = HGPathCreate();
    path->flatness = 0.1;
    path->lineTo({1, 1});
    auto copy = HGPathCreateCopy(path);
    path->lineTo({2, 2});
    // The one line drawn before the copy was made has become a move, as the path was empty.
    EXPECT_EQ(typesOf(copy), "M");
    EXPECT_EQ(copy->flatness, 0.1);
    EXPECT_FALSE(HBEqual(copy, path));
}

// The middle of a cubic curve.
static HGPoint middleOf(const HGPoint& start, const HGPathElement& curve)
{
    // At the halfway point a cubic weighs its four points with 1, 3, 3 and 1 eighths.
    auto [a, b] = curve.controls;
    return {(start.x + 3 * a.x + 3 * b.x + curve.end.x) / 8,
        (start.y + 3 * a.y + 3 * b.y + curve.end.y) / 8};
}

TEST(HGPath, DrawsEllipses)
{
    auto path = HGPathCreate();
    path->addEllipse({10, 20, 6, 2});
    EXPECT_EQ(typesOf(path), "MCCCC.");
    // The ellipse has its centre at (13, 21) and radii of 3 and 1. Dividing x by 3 turns it into a
    // unit circle, so the distance must be 1. Cubics only come near a circle, hence the tolerance
    // of 3e-4.
    for (size_t i = 1; i <= 4; i++) {
        HGPoint start = path->elements()[i - 1].end;
        for (HGPoint point : {start, middleOf(start, path->elements()[i])})
            EXPECT_NEAR(std::hypot((point.x - 13) / 3, point.y - 21), 1, 3e-4);
    }
    HGRect box = path->boundingBox();
    EXPECT_NEAR(box.x, 10, 1e-12);
    EXPECT_NEAR(box.height, 2, 1e-12);
}

TEST(HGPath, RoundsCornersWithArcs)
{
    struct Case {
        HGPoint corner, end;
        double radius;
        HGPoint touch, centre, touchAgain;
    };
    const double root = std::numbers::sqrt2;
    // At a right angle the arc touches both lines at a distance of one radius from the corner. The
    // last case has an angle of 45 degrees, where the distance is 1 / tan(22.5°) = 1 + root, about
    // 2.41, so the arc begins at x 7.59.
    const Case cases[] = {
        {{10, 0}, {10, 10}, 3, {7, 0}, {7, 3}, {10, 3}},
        {{10, 0}, {10, -10}, 3, {7, 0}, {7, -3}, {10, -3}},
        {{10, 0}, {0, 10}, 1, {10 - 1 - root, 0}, {10 - 1 - root, 1},
            {10 - 1 / root - 1, 1 / root + 1}},
    };
    for (const Case& each : cases) {
        auto path = HGPathCreate();
        path->moveTo({0, 0});
        path->addArc(each.corner, each.end, each.radius);
        const auto& elements = path->elements();
        EXPECT_NEAR(elements[1].end.x, each.touch.x, 1e-12);
        EXPECT_NEAR(elements.back().end.x, each.touchAgain.x, 1e-12);
        EXPECT_NEAR(elements.back().end.y, each.touchAgain.y, 1e-12);
        // Elements 0 and 1 are the move and the line up to the arc. Measuring from the centre also
        // catches an arc that bulges to the wrong side.
        for (size_t i = 2; i < elements.size(); i++) {
            HGPoint middle = middleOf(elements[i - 1].end, elements[i]);
            EXPECT_NEAR(std::hypot(middle.x - each.centre.x, middle.y - each.centre.y), each.radius,
                each.radius * 3e-4);
        }
    }
    // No corner, or no room for a circle.
    for (HGPoint end : {HGPoint{20, 0}, HGPoint{10, 0}, HGPoint{0, 0}}) {
        auto path = HGPathCreate();
        path->moveTo({0, 0});
        path->addArc({10, 0}, end, 1);
        EXPECT_EQ(typesOf(path), "ML");
        EXPECT_EQ(path->elements()[1].end, (HGPoint{10, 0}));
    }
}
