/*
 * Tests the vector routines on small cases worked out by hand, with matrices brought in to check
 * directions and rotations. Zero vectors, parallel vectors and products rounded past 1 get special
 * attention, since a division or an inverse sine or cosine would turn them into NaN. Several calls
 * write over their own input.
 */
#include "MathMatchers.h"

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

TEST(ZDRVector, ComparesNumbersAndNotBytes)
{
    EXPECT_EQ((ZDRVector3{0, 1, 2}), (ZDRVector3{-0.0, 1, 2}));
    EXPECT_FALSE((ZDRVector3{NAN, 1, 2}) == (ZDRVector3{NAN, 1, 2}));
    EXPECT_FALSE((ZDRVector4{1, 2, 3, 4}) == (ZDRVector4{1, 2, 3, 5}));
}

TEST(ZDRVector, RescalesUnlessZero)
{
    struct Case {
        ZDRVector3 vector;
        double length;
        ZDRVector3 result;
    };
    // In doubles 49 * (1. / 49) comes out just below 1, so the exact 1 tells a division from a
    // multiplication by the reciprocal. The zero vector stays as it is.
    const Case cases[] = {
        {{0, 3, 4}, 1, {0, 0.6, 0.8}},
        {{3, 4, 0}, 10, {6, 8, 0}},
        {{0, 0, 49}, 1, {0, 0, 1}},
        {{0, 0, 0}, 1, {0, 0, 0}},
    };
    for (Case c : cases) {
        ZDRVector3Rescale(&c.vector, c.length);
        EXPECT_EQ(c.vector, c.result);
    }
    ZDRVector2 plane = {3, 4}, zero;
    ZDRVector2Rescale(&plane, 10);
    ZDRVector2Normalize(&zero);
    EXPECT_EQ(plane, (ZDRVector2{6, 8}));
    EXPECT_EQ(zero, ZDRVector2{});
}

TEST(ZDRVector, AnglesAreNumbersForAllVectors)
{
    ZDRVector3 a = {0.1, 0.7, 0.3}; // its normalized product with itself is above 1
    // A product above 1 must count as 1, or the arc cosine would be NaN. Against the zero vector
    // the angle is that of a product of 0, a quarter turn.
    EXPECT_EQ(ZDRVector3Angle(a, a * 3), 0);
    EXPECT_EQ(ZDRVector3Angle(a, a * -3), kPi);
    EXPECT_EQ(ZDRVector3Angle(a, {}), kPi / 2);
    EXPECT_NEAR(ZDRVector2Angle({1, 0}, {1, 1}), kPi / 4, 1e-15);
}

TEST(ZDRVector, DirectionsIgnoreTheTranslation)
{
    ZDRMatrix4x4 m;
    ZDRVector3 translation = {5, 5, 5}, scale = {2, 2, 2}, vector = {0, 3, 4}, result;
    ZDRMatrix4x4MakeAffine(&m, &translation, nullptr, &scale);
    ZDRVector3RotateAndScale(vector, m, &result);
    // Scaled by 2 but not moved by 5; ZDRVector3Rotate below drops the scale as well.
    EXPECT_EQ(result, (ZDRVector3{0, 6, 8}));
    ZDRVector3Rotate(vector, m, &vector);
    EXPECT_EQ(vector, (ZDRVector3{0, 3, 4}));
}

TEST(ZDRVector, TurnsAboutACenter)
{
    ZDRVector3 vector = {2, 1, 0};
    // The offset from the centre, (1, 0, 0), turns to (0, 1, 0) and is added back, giving (1, 2,
    // 0). Scaling then triples that offset.
    ZDRVector3EulerRotateWithCenter(&vector, {1, 1, 0}, {0, 0, kPi / 2});
    EXPECT_TRUE(isNear(vector, {1, 2, 0}));
    ZDRVector3ScaleWithCenter(&vector, {1, 1, 0}, 3);
    EXPECT_TRUE(isNear(vector, {1, 4, 0}));
}

TEST(ZDRVector, ProjectsOnADirection)
{
    ZDRVector3 result;
    ZDRVector3Project({-2, 5, 0}, {4, 0, 0}, &result);
    // The product -8 over the squared length 16 is -0.5, times 4 is -2, so the length of the
    // direction does not matter.
    EXPECT_TRUE(isNear(result, {-2, 0, 0}));
    ZDRVector3Project({-2, 5, 0}, {}, &result);
    EXPECT_EQ(result, ZDRVector3{});
}

TEST(ZDRVector, FourComponentsAreScaledInSinglePrecision)
{
    ZDRVector4 result;
    ZDRVector4MultFloat({1, 2, 3, 4}, &result, 0.1);
    // 0.1f is not quite 0.1, and multiplying by 4 is exact, so the difference shows.
    EXPECT_EQ(result.w, 4 * double(0.1f));
}

TEST(ZDRVector, PrintsALine)
{
    testing::internal::CaptureStdout();
    ZDRVector3Print({0.5, -2, 1e6});
    ZDRVector4Print({1, 2, 3, 0.1});
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
        "0.500000 -2.000000 1000000.000000\n1.000000 2.000000 3.000000 0.100000\n");
}

TEST(ZDRVector, AxisAnglesTurnOneVectorIntoTheOther)
{
    // The sine of these perpendicular unit vectors comes out above 1.
    ZDRVector3 a = {3, 2, 1}, b = {-1, 1, 1};
    ZDRVector3Normalize(&a);
    ZDRVector3Normalize(&b);
    ZDRVector4 rotation;
    ZDRVector4GetAxisAngleRotationBetweenVectors(&rotation, a, b);
    // The arc sine is steep near 1, so a tiny rounding of the sine moves the angle far more; hence
    // the wide tolerance.
    EXPECT_NEAR(rotation.w, kPi / 2, 1e-7);

    ZDRVector4GetAxisAngleRotationBetweenVectors(&rotation, {1, 0, 0}, {0.6, 0.8, 0});
    EXPECT_TRUE(isNear(rotation, {0, 0, 1, std::asin(0.8)}));
    // Equal vectors have no axis between them, and all four numbers are 0.
    ZDRVector4GetAxisAngleRotationBetweenVectors(&rotation, a, a);
    EXPECT_EQ(rotation, ZDRVector4{});
}

TEST(ZDRVector, EulerAnglesOfAnAxisAngleTurnAboutXThenZThenY)
{
    ZDRVector4 axisAngle = {2. / 3, -1. / 3, 2. / 3, 0.8};
    ZDRVector3 angles;
    ZDRVector4GetEuler(axisAngle, &angles);
    ZDRMatrix4x4 m, x, y, z;
    // The fields do not follow their names: z is the angle about X, y the one about Z and x the
    // one about Y.
    ZDRMatrix4x4MakeRotationX(&x, angles.z);
    ZDRMatrix4x4MakeRotationZ(&z, angles.y);
    ZDRMatrix4x4MakeRotationY(&y, angles.x);
    ZDRMatrix4x4Mult(x, z, &m);
    ZDRMatrix4x4Mult(m, y, &m);
    ZDRMatrix4x4 expected;
    // The matrix routine turns the other way, hence the minus sign; {2, -1, 2} has length 3 and is
    // the same axis as above.
    ZDRMatrix4x4MakeAxisAngleRotation(&expected, {2, -1, 2}, -0.8);
    EXPECT_TRUE(isNear(m, expected));

    // At a quarter turn about Z the turns about X and Y share an axis, and both must read as 0.
    ZDRVector4GetEuler({0, 0, 1, -kPi / 2}, &angles);
    EXPECT_TRUE(isNear(angles, {0, -kPi / 2, 0}));
}
