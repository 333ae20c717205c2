/*
 * Checks planes made from three points and projection on a plane, which is kept as a normal and an
 * offset that add up to 0 for its points.
 */
#include "ZandorRuntime/Math/ZDRPlane.h"

#include "MathMatchers.h"

TEST(ZDRPlane, PointsCounterClockwiseFaceThePositiveSide)
{
    ZDRPlane plane;
    ASSERT_TRUE(ZDRPlaneMakeWithPoints(&plane, {0, 0, 0}, {1, 0, 0}, {0, 1, 0}));
    EXPECT_EQ(plane, (ZDRPlane{0, 0, 1, 0}));

    // A small triangle far away keeps its place.
    ASSERT_TRUE(
        ZDRPlaneMakeWithPoints(&plane, {1e6, 1e6, 5}, {1e6 + 1, 1e6, 5}, {1e6, 1e6 + 1, 5}));
    EXPECT_EQ(plane, (ZDRPlane{0, 0, 1, -5}));

    EXPECT_FALSE(ZDRPlaneMakeWithPoints(&plane, {0, 0, 0}, {1, 1, 1}, {3, 3, 3}));
    // Points on one line span no plane, and the earlier result is cleared.
    EXPECT_EQ(plane, ZDRPlane{});
}

TEST(ZDRPlane, ProjectsAPointOnItself)
{
    ZDRPlane plane = {0, 0, 2, -6};
    // The offset is scaled too, giving {0, 0, 1, -3}.
    ZDRPlaneNormalize(&plane);
    ZDRVector3 point;
    ZDRPlaneProjectVector3(plane, {1, 2, 10}, &point);
    EXPECT_EQ(point, (ZDRVector3{1, 2, 3}));
}
