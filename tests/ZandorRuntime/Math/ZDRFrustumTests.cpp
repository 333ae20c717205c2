/*
 * Tests how boxes are sorted into inside, intersecting and outside against six planes, whose
 * positive side is the inner one. Hand-made cases use a cube, random ones compare the fast answer
 * with a plane by plane judgement. Oriented boxes can also carry a hint, the index of the plane to
 * start with, which is updated to the plane that rejected the box.
 */
#include "ZandorRuntime/Math/ZDRFrustum.h"

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

// The cube from -1 to 1. The planes look inwards.
static const ZDRPlane kCube[6] = {
    {-1, 0, 0, 1}, {1, 0, 0, 1}, {0, 1, 0, 1}, {0, -1, 0, 1}, {0, 0, -1, 1}, {0, 0, 1, 1}};

TEST(ZDRFrustum, BoxesThatTouchAPlaneAreCut)
{
    const ZDRVector3 half = {0.5, 0.5, 0.5};
    // With half extent 0.5 the box touches the cube's face from within at 0.5 and from outside at
    // 1.5; both count as intersecting. At 2 it spans 1.5 to 2.5 and is outside.
    const std::pair<double, int> cases[] = {{0, kZDRFrustumInside}, {0.5, kZDRFrustumIntersects},
        {1, kZDRFrustumIntersects}, {1.5, kZDRFrustumIntersects}, {2, kZDRFrustumOutside},
        {-2, kZDRFrustumOutside}};
    for (auto [place, expected] : cases) {
        for (ZDRVector3 center : {ZDRVector3{place, 0, 0}, {0, place, 0}, {0, 0, place}}) {
            EXPECT_EQ(ZDRFrustumClassifyBox(kCube, {center, half}), expected);
            ZDRMatrix4x4 m;
            ZDRMatrix4x4MakeTranslation(&m, center);
            // The same box, now centred at the origin and carried to its place by the matrix, must
            // get the same answer.
            EXPECT_EQ(ZDRFrustumClassifyLocalBox(kCube, {{}, half}, m), expected);
        }
    }
}

TEST(ZDRFrustum, ABoxIsJudgedByItsSideOfEachPlane)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<double> number(-1, 1), size(0, 0.5);
    // Indexed by the result, so the three constants have to be 0, 1 and 2.
    int counts[3] = {};
    for (int i = 0; i < 10000; i++) {
        ZDRPlane planes[6];
        for (ZDRPlane& plane : planes)
            plane = {number(random), number(random), number(random), 0.8};
        ZDRAABB box = {{number(random), number(random), number(random)},
            {size(random), size(random), size(random)}};
        int expected = kZDRFrustumInside;
        for (const ZDRPlane& plane : planes) {
            double side = ZDRPlaneBoxClassify(plane, box);
            // One plane with the whole box behind it settles the matter, and later planes can't
            // take that back: a cut only changes the answer while it is still inside.
            if (side < 0)
                expected = kZDRFrustumOutside;
            else if (side == 0 && expected == kZDRFrustumInside)
                expected = kZDRFrustumIntersects;
        }
        ASSERT_EQ(ZDRFrustumClassifyBox(planes, box), expected);
        counts[expected]++;
    }
    // Makes sure that the random boxes really cover all three answers, as agreement on a single
    // one would prove little.
    EXPECT_GT(std::min({counts[0], counts[1], counts[2]}), 500);
}

TEST(ZDRFrustum, TurnedBoxesAreTestedFromTheHintOnAndLeaveOne)
{
    // Outside of planes 1 and 3: the first of them that is tested rejects the box.
    struct Case {
        int hint, rejecting;
    };
    const ZDRVector3 minimum = {-4, 4, 0}, maximum = {-3, 5, 0.5};
    // The search wraps around after plane 5: from hint 4 it passes 4, 5 and 0 and is rejected by
    // 1, while from hint 2 it gets to 3 first.
    for (Case c : {Case{0, 1}, {1, 1}, {2, 3}, {3, 3}, {4, 1}, {5, 1}}) {
        int hint = c.hint;
        EXPECT_EQ(ZDRGetOBBRelativePositionAgainstFrustum(
                      minimum, maximum, kZDRMatrix4x4Identity, kCube, &hint),
            kZDRFrustumOutside);
        EXPECT_EQ(hint, c.rejecting);
    }

    ZDRMatrix4x4 turned;
    ZDRMatrix4x4MakeRotationZ(&turned, 0.78539816339744831);
    auto classify = [&](double size) {
        return ZDRGetOBBRelativePositionAgainstFrustum(
            {-size, -size, -size}, {size, size, size}, turned, kCube, nullptr);
    };
    // Turned by 45 degrees, the box reaches size * 1.414 along x and y: 0.7 gives 0.99 and stays
    // in the cube, 0.72 gives 1.02 and sticks out. The hint may be null.
    EXPECT_EQ(classify(0.7), kZDRFrustumInside);
    EXPECT_EQ(classify(0.72), kZDRFrustumIntersects);
}
