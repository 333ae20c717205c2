/*
 * Tests quaternions mainly through the matrices they make, since matrixOf lets a rotation be
 * compared with the matrix routines or applied to a vector. Angles, axes and matrices are turned
 * into quaternions and read back, with extra care for the places where a formula degenerates: the
 * poles of the Euler angles, half turns, opposite vectors and quaternions without length. In
 * contrast to the matrix product, the right factor of a quaternion product acts first.
 */
#include "ZandorRuntime/Math/ZDRQuaternion.h"

#include "MathMatchers.h"

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

static ZDRMatrix4x4 matrixOf(const ZDRQuaternion& q)
{
    ZDRMatrix4x4 m;
    ZDRQuaternionGetMatrix4x4(q, &m);
    return m;
}

TEST(ZDRQuaternion, EulerAnglesReadBackAsTheSameRotation)
{
    constexpr double kDegree = kPi / 180;
    struct Case {
        ZDRVector3 angles, read;
    };
    // At the poles X and Z share an axis, so Z reads as 0 and X takes the difference 0.3 - 0.1 at
    // pi / 2 or the sum 0.3 + 0.1 at -pi / 2. At 87 degrees the two must still be told apart.
    const Case cases[] = {
        {{0.3, 0.2, -0.1}, {0.3, 0.2, -0.1}},
        {{0.3, 87 * kDegree, 0.1}, {0.3, 87 * kDegree, 0.1}},
        {{0.3, kPi / 2, 0.1}, {0.2, kPi / 2, 0}},
        {{0.3, -kPi / 2, 0.1}, {0.4, -kPi / 2, 0}},
    };
    for (const Case& c : cases) {
        ZDRQuaternion q;
        ZDRVector3 angles;
        ZDRQuaternionMakeEuler(&q, c.angles.x, c.angles.y, c.angles.z);
        ZDRQuaternionGetEuler(q, &angles);
        EXPECT_TRUE(isNear(angles, c.read));
        ZDRMatrix4x4 m;
        ZDRMatrix4x4MakeEulerRotation(&m, c.angles);
        EXPECT_TRUE(isNear(matrixOf(q), m));
    }
    ZDRVector3 angles = {1, 1, 1};
    // A quaternion without a rotation overwrites the old angles with zeros.
    ZDRQuaternionGetEuler({}, &angles);
    EXPECT_EQ(angles, ZDRVector3{});
}

// All the way to the pole, where the sine of Y grows coarse.
TEST(ZDRQuaternion, EulerAnglesRebuildTheRotationNearThePole)
{
    // The first distances are too small to change pi / 2 at all; growing by a tenth each time,
    // they pass through the range where a reader must switch to its treatment of the pole.
    for (double distance = 1e-17; distance < 0.1; distance *= 1.1) {
        for (double sign : {-1, 1}) {
            ZDRQuaternion x, y, q, rebuilt;
            ZDRVector3 angles;
            ZDRQuaternionMakeAxisAngle(&x, {1, 0, 0, 1});
            ZDRQuaternionMakeAxisAngle(&y, {0, 1, 0, sign * (kPi / 2 - distance)});
            // The turn about X acts first and the one about Y second, as in the Euler order.
            ZDRQuaternionMult(y, x, &q);
            ZDRQuaternionGetEuler(q, &angles);
            ZDRQuaternionMakeEuler(&rebuilt, angles.x, angles.y, angles.z);
            // The sine of Y is about 1 - distance * distance / 2, so distances near 1e-8 vanish in
            // rounding, and the tolerance has to allow for that.
            ASSERT_TRUE(isNear(matrixOf(rebuilt), matrixOf(q), 1e-7)) << distance;

            ZDRMatrix4x4 fromMatrix;
            ZDRMatrix4x4Euler(matrixOf(q), &angles);
            ZDRMatrix4x4MakeEulerRotation(&fromMatrix, angles);
            ASSERT_TRUE(isNear(fromMatrix, matrixOf(q), 1e-7)) << distance;
        }
    }
}

TEST(ZDRQuaternion, AxisAndAngleReadBack)
{
    struct Case {
        ZDRQuaternion q;
        ZDRVector4 axisAngle;
    };
    // The angle is twice the arc cosine of w, so cos(0.35) gives 0.7. A w just below -1 has to
    // count as -1, giving 2 * pi, and 3 as 1, giving 0; outside that range the arc cosine is NaN.
    // Without a vector part the axis is zero.
    const Case cases[] = {
        {{0, 0, std::sin(0.35), std::cos(0.35)}, {0, 0, 1, 0.7}},
        {{0, 0, 0, 1}, {0, 0, 0, 0}},
        {{0, 0, 0, -1.0000000000000002}, {0, 0, 0, 2 * kPi}},
        {{0, 0, 0, 3}, {0, 0, 0, 0}},
    };
    for (const Case& c : cases) {
        ZDRVector4 axisAngle;
        ZDRQuaternionGetAxisAngle(c.q, &axisAngle);
        EXPECT_TRUE(isNear(axisAngle, c.axisAngle));
    }
}

TEST(ZDRQuaternion, AxisAngleTurnsCounterClockwise)
{
    ZDRQuaternion q;
    ZDRMatrix4x4 m;
    ZDRQuaternionMakeAxisAngle(&q, {0, 0, 2, 0.7});
    ZDRMatrix4x4MakeRotationZ(&m, 0.7);
    EXPECT_TRUE(isNear(matrixOf(q), m));
    // A zero axis gives no direction to turn about, so the angle is ignored.
    ZDRQuaternionMakeAxisAngle(&q, {0, 0, 0, 0.7});
    EXPECT_TRUE(ZDRQuaternionIsIdentity(q));
}

// Half turns and more about each axis reach every way to find the largest component.
TEST(ZDRQuaternion, ReadsTheMatrixThatItMakes)
{
    // At an angle of 0.5, w is largest, cos(0.25) = 0.97. At 3 it is only cos(1.5) = 0.07, and the
    // 5 makes X, Y and Z the largest in turn.
    for (ZDRVector4 axisAngle : {ZDRVector4{1, 2, 3, 0.5}, ZDRVector4{5, 1, 2, 3},
             ZDRVector4{1, 5, 2, 3}, ZDRVector4{1, 2, 5, 3}, ZDRVector4{1, 0, 0, kPi}}) {
        ZDRQuaternion q, read;
        ZDRQuaternionMakeAxisAngle(&q, axisAngle);
        ZDRQuaternionMakeFromMatrix4x4(&read, matrixOf(q));
        EXPECT_TRUE(isNear(read, q));
    }
}

TEST(ZDRQuaternion, ProductAppliesTheSecondFirst)
{
    ZDRQuaternion x, z, both;
    ZDRQuaternionMakeAxisAngle(&x, {1, 0, 0, kPi / 2});
    ZDRQuaternionMakeAxisAngle(&z, {0, 0, 1, kPi / 2});
    ZDRQuaternionMult(z, x, &both);
    ZDRVector3 vector;
    // In the other order Z would take (0, 1, 0) to (-1, 0, 0), where X leaves it, so the expected
    // vector settles the order.
    ZDRVector3RotateAndScale({0, 1, 0}, matrixOf(both), &vector); // to z, where it stays
    EXPECT_TRUE(isNear(vector, {0, 0, 1}));
}

TEST(ZDRQuaternion, InterpolatesAlongTheShorterArc)
{
    ZDRQuaternion identity = {0, 0, 0, 1}, quarter, eighth, result;
    ZDRQuaternionMakeAxisAngle(&quarter, {0, 0, 1, kPi / 2});
    ZDRQuaternionMakeAxisAngle(&eighth, {0, 0, 1, kPi / 4});
    ZDRQuaternionSlerp(identity, quarter, &result, 0.5);
    EXPECT_TRUE(isNear(result, eighth));
    // A negated quaternion is the same rotation, so the halfway point must not change; blending
    // without a flip of sign would go the long way round.
    ZDRQuaternionMultFloat(quarter, &quarter, -1);
    ZDRQuaternionSlerp(identity, quarter, &result, 0.5);
    EXPECT_TRUE(isNear(result, eighth));
    // Once the sign is flipped both ends coincide, and the usual division by the sine of the arc
    // would be 0 / 0.
    ZDRQuaternionSlerp(identity, {0, 0, 0, -1}, &result, 0.3);
    EXPECT_TRUE(isNear(result, identity));
}

TEST(ZDRQuaternion, TurnsOneVectorIntoTheOther)
{
    ZDRVector3 from = {0, 2, 0}, to = {0, 0, 5}, turned;
    ZDRQuaternion q;
    EXPECT_EQ(ZDRQuaternionGetRotationBetweenVectors(&q, from, to), &q);
    ZDRVector3RotateAndScale(from, matrixOf(q), &turned);
    // Only the direction changes: the length stays 2 and does not become the 5 of the target.
    EXPECT_TRUE(isNear(turned, {0, 0, 2}));
    ZDRQuaternionGetRotationBetweenNormalizedVectors(&q, {0, 1, 0}, {0, 0, 1});
    ZDRVector3RotateAndScale(from, matrixOf(q), &turned);
    EXPECT_TRUE(isNear(turned, {0, 0, 2}));
}

// Their lengths and products are rounded in many ways.
TEST(ZDRQuaternion, HasNoWayBetweenOppositeVectors)
{
    for (ZDRVector3 vector :
        {ZDRVector3{0, 2, 0}, {1, 1, 0}, {0.1, -0.7, 3e5}, {1e-9, 2e-9, 3e-9}}) {
        ZDRQuaternion q;
        ZDRQuaternionGetRotationBetweenVectors(&q, vector, vector * -3);
        EXPECT_EQ(q, ZDRQuaternion{});
        ZDRVector3Normalize(&vector);
        ZDRQuaternionGetRotationBetweenNormalizedVectors(&q, vector, -vector);
        EXPECT_EQ(q, ZDRQuaternion{});
    }
    // Just short of opposite there is a way again. The tolerance is tighter than the offset of
    // 1e-7, so a plain half turn to (-1, 0, 0) would not pass.
    ZDRVector3 nearly = {-1, 1e-7, 0}, turned;
    ZDRQuaternion q;
    ZDRQuaternionGetRotationBetweenVectors(&q, {1, 0, 0}, nearly);
    ZDRVector3RotateAndScale({1, 0, 0}, matrixOf(q), &turned);
    EXPECT_TRUE(isNear(turned, nearly, 1e-8));
}

TEST(ZDRQuaternion, InverseHasUnitLength)
{
    ZDRQuaternion q = {0, 0, 2, 0}, zero;
    ZDRQuaternionInvert(&q);
    ZDRQuaternionInvert(&zero);
    // The vector part changes sign and is divided by the length, -2 / 2 = -1. Dividing by the
    // squared length, as for a true inverse, would give -0.5.
    EXPECT_EQ(q, (ZDRQuaternion{0, 0, -1, 0}));
    EXPECT_EQ(zero, ZDRQuaternion{});
}
