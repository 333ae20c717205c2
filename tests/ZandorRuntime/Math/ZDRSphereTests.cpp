/*
 * Checks merging and transforming of spheres, and the union of rectangles. A negative radius marks
 * an empty sphere, which adds nothing to a merge.
 */
#include "ZandorRuntime/Math/ZDRSphere.h"

#include "MathMatchers.h"

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRRect.h"

TEST(ZDRSphere, MergesToTheSmallestAroundBoth)
{
    const ZDRSphere unit = {{0, 0, 0}, 1}, aside = {{4, 0, 0}, 1}, around = {{1, 0, 0}, 5};
    const ZDRSphere empty = {{9, 9, 9}, -1}, otherEmpty = {{8, 8, 8}, -2};
    struct Case {
        ZDRSphere a, b, result;
    };
    // The first two reach from x = -1 to x = 5, so the result has its centre at 2 and radius 3. A
    // sphere that holds the other is returned as it is, and of two empty ones the second comes
    // back.
    const Case cases[] = {
        {unit, aside, {{2, 0, 0}, 3}},
        {unit, around, around},
        {around, unit, around},
        {unit, unit, unit},
        {unit, empty, unit},
        {empty, unit, unit},
        {empty, otherEmpty, otherEmpty},
    };
    for (Case c : cases) {
        ZDRSphere result;
        ZDRSphereMakeByMergingSpheres(&result, c.a, c.b);
        EXPECT_TRUE(isNear(result, c.result));
        // The result may replace an input, which is why the loop works on a copy of the case.
        ZDRSphereMakeByMergingSpheres(&c.b, c.a, c.b);
        EXPECT_EQ(c.b, result);
    }
}

TEST(ZDRSphere, GrowsWithTheLongestAxis)
{
    ZDRMatrix4x4 m;
    ZDRVector3 translation = {1, 1, 1}, scale = {0.1, 0.3, 0.2};
    ZDRMatrix4x4MakeAffine(&m, &translation, nullptr, &scale);
    ZDRSphere sphere = {{10, 10, 10}, 2};
    ZDRSphereXFormMatrix4x4(sphere, m, &sphere);
    // Each axis is scaled and then moved by 1: 10 * 0.1 + 1 = 2, 10 * 0.3 + 1 = 4 and 10 * 0.2 + 1
    // = 3.
    EXPECT_TRUE(isNear(sphere.center, {2, 4, 3}));
    EXPECT_EQ(sphere.radius, 2 * double(0.3f)); // in single precision
}

TEST(ZDRRect, UnionHoldsBoth)
{
    ZDRRect a = {0, 0, 1, 1}, b = {2, 2, 1, 1}, both;
    ZDRRectUnion(a, b, &both);
    EXPECT_EQ(both, (ZDRRect{0, 0, 3, 3}));
    EXPECT_TRUE(ZDRRectContainsRect(both, b));
    // Shared edges count as inside, so a rectangle contains itself.
    EXPECT_TRUE(ZDRRectContainsRect(b, b));
    EXPECT_FALSE(ZDRRectContainsRect(b, both));
}
