/*
 * Tests the 4x4 matrix routines largely by what they do to points: matrices are built, multiplied,
 * inverted or taken apart, and the helper transform gives the image of a point. Points are rows
 * multiplied from the left, so the translation sits in elements 12 to 14 and the left factor of a
 * product acts first. Tests with random matrices seed their own generator with 1, so a failure
 * repeats. Where results must be exact they are compared by bits or with ==; the others allow for
 * rounding.
 */
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include "LogLines.h"
#include "MathMatchers.h"

#include "ZandorRuntime/Math/ZDRQuaternion.h"
#include "ZandorRuntime/Math/ZDRVector3Internal.h"

#include <cstring>
#include <random>

// Any bits at all: also infinities, NaNs and the smallest numbers.
static ZDRMatrix4x4 randomBits(std::mt19937_64& random)
{
    ZDRMatrix4x4 m;
    for (double& element : m.m) {
        uint64_t bits = random();
        // Copied as bytes, since a conversion would turn the integer into an ordinary number.
        std::memcpy(&element, &bits, sizeof bits);
    }
    return m;
}

static ZDRMatrix4x4 randomMatrix(std::mt19937_64& random)
{
    std::uniform_real_distribution<double> number(-10, 10);
    ZDRMatrix4x4 m;
    for (double& element : m.m)
        element = number(random);
    return m;
}

static ZDRMatrix4x4 randomAffine(std::mt19937_64& random)
{
    ZDRMatrix4x4 m = randomMatrix(random);
    ZDRMatrix4x4Reset4thColumn(&m);
    return m;
}

// The payloads of NaNs aside.
template <class T> static bool sameBits(const T& a, const T& b)
{
    auto x = reinterpret_cast<const double*>(&a), y = reinterpret_cast<const double*>(&b);
    for (size_t i = 0; i < sizeof(T) / sizeof(double); i++) {
        // memcmp tells 0 from -0, which == would not, while two NaNs pass whatever their bits.
        if (std::memcmp(&x[i], &y[i], sizeof(double)) && !(std::isnan(x[i]) && std::isnan(y[i])))
            return false;
    }
    return true;
}

static ZDRVector3 transform(const ZDRVector3& point, const ZDRMatrix4x4& m)
{
    ZDRVector3 result;
    ZDRVector3MultMatrix4x4(point, m, &result);
    return result;
}

static ZDRMatrix4x4 product(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b)
{
    ZDRMatrix4x4 result;
    ZDRMatrix4x4Mult(a, b, &result);
    return result;
}

TEST(ZDRMatrix4x4, BothRoutinesOfTheProductAgreeBitForBit)
{
    // The AVX routine cannot run on a processor that lacks these instructions.
    if (!__builtin_cpu_supports("avx"))
        GTEST_SKIP();
    std::mt19937_64 random(1);
    for (int i = 0; i < 100000; i++) {
        auto make = i % 2 ? randomMatrix : randomBits;
        ZDRMatrix4x4 a = make(random), b = make(random), expected;
        ZDRMatrix4x4Mult_C(a, b, &expected);
        for (auto multiply : {ZDRMatrix4x4Mult_C, ZDRMatrix4x4Mult_AVX}) {
            // The result may be written over either operand, so a routine must not store an
            // element whose old value it still needs.
            ZDRMatrix4x4 separate, overA = a, overB = b;
            multiply(a, b, &separate);
            multiply(overA, b, &overA);
            multiply(a, overB, &overB);
            ASSERT_TRUE(sameBits(separate, expected));
            ASSERT_TRUE(sameBits(overA, expected));
            ASSERT_TRUE(sameBits(overB, expected));
        }
    }
}

TEST(ZDRMatrix4x4, ProductAppliesTheFirstMatrixFirst)
{
    ZDRMatrix4x4 scale, move;
    ZDRMatrix4x4MakeScale(&scale, {2, 2, 2});
    ZDRMatrix4x4MakeTranslation(&move, {10, 0, 0});
    // Scaled first, 1 becomes 2 and then 12; moved first, it would be (1 + 10) * 2 = 22.
    EXPECT_EQ(transform({1, 1, 1}, product(scale, move)), (ZDRVector3{12, 2, 2}));
}

TEST(ZDRMatrix4x4, ManyPointsMoveLikeEachAlone)
{
    std::mt19937_64 random(1);
    // The small counts, 0 among them, cover the remainders of a loop that takes several points at
    // once. The last is 9, since results[count] must still exist.
    for (int64_t count = 0; count < 10; count++) {
        // The ten points take 30 of these 32 doubles: points 0 to 4 are ordinary numbers, and from
        // the Y of point 5 on they are raw bits.
        ZDRMatrix4x4 m = randomMatrix(random),
                     numbers[2] = {randomMatrix(random), randomBits(random)};
        ZDRVector3 points[10], results[10];
        std::memcpy(points, numbers, sizeof points);
        ZDRVector3MultMatrix4x4(points, count, m, results);
        for (int64_t i = 0; i < count; i++)
            EXPECT_TRUE(sameBits(results[i], transform(points[i], m)));
        ZDRVector3MultMatrix4x4(points, count, m, points);
        for (int64_t i = 0; i < count; i++)
            EXPECT_TRUE(sameBits(points[i], results[i]));
        // Nothing may be written past the last point asked for.
        EXPECT_EQ(results[count], ZDRVector3{});
    }
}

TEST(ZDRMatrix4x4, AffineScalesThenTurnsThenMoves)
{
    ZDRMatrix4x4 m;
    ZDRVector3 translation = {10, 0, 0}, scale = {2, 3, 4};
    ZDRQuaternion rotation;
    ZDRQuaternionMakeAxisAngle(&rotation, {0, 0, 1, kPi / 2});
    ZDRMatrix4x4MakeAffine(&m, &translation, &rotation, &scale);
    // (1, 0, 0) grows to (2, 0, 0), turns to (0, 2, 0) and moves to (10, 2, 0).
    EXPECT_TRUE(isNear(transform({1, 0, 0}, m), {10, 2, 0}));

    // A null part counts as no change, so three nulls make the identity.
    ZDRMatrix4x4MakeAffine(&m, nullptr, nullptr, nullptr);
    EXPECT_TRUE(ZDRMatrix4x4IsIdentity(m));
}

TEST(ZDRMatrix4x4, TakenApartItCanBeRebuilt)
{
    ZDRVector3 translation = {1, 2, 3}, readTranslation, readScale;
    ZDRQuaternion rotation = {0.5, -0.5, 0.5, 0.5}, readRotation;
    for (const ZDRVector3& scale : {ZDRVector3{1, 2, 3}, ZDRVector3{-1, 2, 3}}) {
        ZDRMatrix4x4 m, rebuilt;
        ZDRMatrix4x4MakeAffine(&m, &translation, &rotation, &scale);
        ASSERT_TRUE(
            ZDRMatrix4x4GetAffineTransforms(m, &readTranslation, &readRotation, &readScale));
        double sign = scale.x < 0 ? -1 : 1; // one negative scale comes back as three
        EXPECT_TRUE(isNear(readScale, ZDRVector3{1, 2, 3} * sign));
        // For the scale of -1, 2, 3 the rotation read back differs by half a turn about X, which
        // makes up for the two extra signs. The parts have changed, but their product has not.
        ZDRMatrix4x4MakeAffine(&rebuilt, &readTranslation, &readRotation, &readScale);
        EXPECT_TRUE(isNear(rebuilt, m));
    }
    ZDRMatrix4x4 half = kZDRMatrix4x4Identity;
    // A transformed point is divided by this last element, so 2 halves everything and the scale
    // reads as 0.5.
    half.m[15] = 2;
    ASSERT_TRUE(ZDRMatrix4x4GetAffineTransforms(half, nullptr, nullptr, &readScale));
    EXPECT_EQ(readScale, (ZDRVector3{0.5, 0.5, 0.5}));
}

TEST(ZDRMatrix4x4, InterpolatesTheParts)
{
    ZDRMatrix4x4 a, b, flat = {}, result;
    ZDRVector3 translationA = {2, 0, 0}, translationB = {4, 0, 0};
    // A quaternion holds half the angle, so pi / 4 here makes a quarter turn.
    ZDRQuaternion turned = {0, 0, std::sin(kPi / 4), std::cos(kPi / 4)};
    ZDRMatrix4x4MakeAffine(&a, &translationA, nullptr, nullptr);
    ZDRMatrix4x4MakeAffine(&b, &translationB, &turned, nullptr);
    ZDRMatrix4x4Interpolate(a, b, &result, 0.5);
    double s = std::sqrt(0.5);
    // Halfway, the move is 3 and the turn an eighth, which takes (1, 0, 0) to (s, s, 0) with s
    // about 0.707.
    EXPECT_TRUE(isNear(transform({1, 0, 0}, result), {3 + s, s, 0}));

    // The all-zero matrix has no parts to blend, so one input comes back whole: the first at 0.5,
    // the second at 1.
    ZDRMatrix4x4Interpolate(flat, b, &result, 0.5);
    EXPECT_EQ(result, flat);
    ZDRMatrix4x4Interpolate(flat, b, &result, 1);
    EXPECT_EQ(result, b);

    // The first two rows are not perpendicular and the determinant is -9, so a rotation and a
    // scale along the axes cannot describe this matrix; its shear has to survive as well.
    ZDRMatrix4x4 sheared{{2, 1, 0, 0, 1, 2, 1, 0, 0, 0, -3, 0, 4, 5, 6, 1}};
    ZDRMatrix4x4Interpolate(sheared, sheared, &result, 0.3);
    EXPECT_TRUE(isNear(result, sheared));
}

TEST(ZDRMatrix4x4, PerspectiveTakesAMissingFieldOfViewFromTheOtherAxis)
{
    ZDRMatrix4x4 m;
    ZDRMatrix4x4MakePerspective(&m, 0, 60, 1, 100);
    // The cotangent of half of 60 degrees, 1.732, serves both axes as X is given as 0. The depth
    // terms are (1 + 100) / (1 - 100) = -1.0202 and 2 * 1 * 100 / (1 - 100) = -2.0202.
    EXPECT_TRUE(isNear(m,
        {{1.7320508, 0, 0, 0, 0, 1.7320508, 0, 0, 0, 0, -1.0202020, -1, 0, 0, -2.0202020, 0}},
        1e-7));
    ZDRVector3 projected;
    ASSERT_TRUE(ZDRMatrix4x4Project(m, {1, 2, -4}, &projected));
    // The divisor is -z = 4, so X is 1.7320508 / 4 = 0.4330127 and Z is (4 * 1.020202 - 2.020202)
    // / 4 = 0.5151515.
    EXPECT_TRUE(isNear(projected, {0.4330127, 0.8660254, 0.5151515}, 1e-7));
    EXPECT_FALSE(ZDRMatrix4x4Project(m, {1, 2, 0}, &projected)); // in the eye's plane
    ASSERT_TRUE(ZDRMatrix4x4Project(m, {0, 0, -3}, &projected));
    // The reciprocal of the divisor is rounded to single precision before it is multiplied in, and
    // the exact comparison pins that down.
    EXPECT_EQ(projected.z, (m.m[14] - 3 * m.m[10]) * double(1 / 3.f));

    ZDRMatrix4x4MakePerspective(&m, 90, 60, 1, 100);
    EXPECT_NEAR(m.m[0], 1, 1e-12);
    EXPECT_NEAR(m.m[5], std::sqrt(3), 1e-12);
}

TEST(ZDRMatrix4x4, SenselessProjectionsAreReported)
{
    LogLines log;
    ZDRMatrix4x4 m;
    ZDRMatrix4x4MakePerspective(&m, 0, 0, 3, 3);
    EXPECT_EQ(log.take(),
        (std::vector<std::string>{
            "Vorlane: error, ZDRMatrix4x4MakePerspective : bad fov Y",
            "Vorlane: error, ZDRMatrix4x4MakePerspective : bad fov X",
            "Vorlane: error, ZDRMatrix4x4MakePerspective : bad znear / zfar",
        }));
    // The matrix is filled in despite the three errors. With both planes at 3 the depth terms are
    // 3 + 3 = 6 and 2 * 3 * 3 = 18, as if the zero difference had been replaced by a divisor of 1.
    EXPECT_EQ(m.m[0], 1 / 0.5578517393521941);
    EXPECT_EQ(m.m[10], 6);
    EXPECT_EQ(m.m[14], 18);

    m = kZDRMatrix4x4Identity;
    // Left equals right, so the box has no width to divide by. Unlike the perspective, this call
    // refuses and leaves the matrix as it was.
    EXPECT_FALSE(ZDRMatrix4x4MakeOrtho(&m, 1, 1, 0, 1, 0, 1));
    EXPECT_TRUE(ZDRMatrix4x4IsIdentity(m));
    EXPECT_EQ(log.take().size(), 1u);
}

TEST(ZDRMatrix4x4, OrthoMapsItsBoxToTheCube)
{
    ZDRMatrix4x4 m;
    ASSERT_TRUE(ZDRMatrix4x4MakeOrtho(&m, -2, 4, 1, 5, 1, 10));
    // Near and far are distances along negative Z: near 1 is z = -1 and maps to -1, far 10 is z =
    // -10 and maps to 1.
    EXPECT_TRUE(isNear(transform({-2, 1, -1}, m), {-1, -1, -1}));
    EXPECT_TRUE(isNear(transform({4, 5, -10}, m), {1, 1, 1}));
}

TEST(ZDRMatrix4x4, LookAtPutsTheTargetAheadOfTheEye)
{
    ZDRMatrix4x4 m;
    ZDRMatrix4x4MakeLookAt(&m, {5, 1, 0}, {2, 1, 0}, {0, 2, 0});
    EXPECT_TRUE(isNear(transform({5, 1, 0}, m), {0, 0, 0}));
    EXPECT_TRUE(isNear(transform({2, 1, 0}, m), {0, 0, -3}));
    // Looking along -X with Y up, the right side is -Z, so one step up and one along -Z reads as
    // (1, 1, 0). The up vector of length 2 does not stretch it.
    EXPECT_TRUE(isNear(transform({5, 2, -1}, m), {1, 1, 0}));
}

TEST(ZDRMatrix4x4, EulerAnglesReadBackAsTheSameRotation)
{
    struct Case {
        ZDRVector3 angles, read;
    };
    // At Y = pi / 2, X and Z turn about one axis and only their difference counts: 0.3 - 0.1 = 0.2
    // goes to X, and Z is 0. At -pi / 2 it is the sum, 0.4. The last rotation could also be
    // written with Y = pi - 3 and X and Z half a turn off, but Y = 3 is what comes back.
    const Case cases[] = {
        {{0.3, 0.2, -0.1}, {0.3, 0.2, -0.1}},
        {{0.3, kPi / 2, 0.1}, {0.2, kPi / 2, 0}},
        {{0.3, -kPi / 2, 0.1}, {0.4, -kPi / 2, 0}},
        {{0.3, 3, 0.1}, {0.3, 3, 0.1}},
    };
    for (const Case& c : cases) {
        ZDRMatrix4x4 m;
        ZDRVector3 angles;
        ZDRMatrix4x4MakeEulerRotation(&m, c.angles);
        ZDRMatrix4x4Euler(m, &angles);
        EXPECT_TRUE(isNear(angles, c.read));
    }
}

TEST(ZDRMatrix4x4, RotationsTurnCounterClockwise)
{
    ZDRMatrix4x4 x, y, z, all;
    ZDRMatrix4x4MakeRotationX(&x, kPi / 2);
    ZDRMatrix4x4MakeRotationY(&y, kPi / 2);
    ZDRMatrix4x4MakeRotationZ(&z, kPi / 2);
    EXPECT_TRUE(isNear(transform({0, 1, 0}, x), {0, 0, 1}));
    EXPECT_TRUE(isNear(transform({0, 0, 1}, y), {1, 0, 0}));
    EXPECT_TRUE(isNear(transform({1, 0, 0}, z), {0, 1, 0}));
    ZDRMatrix4x4MakeEulerRotation(&all, {kPi / 2, kPi / 2, kPi / 2});
    // The combined rotation turns about X, then Y, then Z.
    EXPECT_TRUE(isNear(all, product(product(x, y), z)));
}

TEST(ZDRMatrix4x4, AxisAngleTurnsTheOtherWay)
{
    ZDRMatrix4x4 m, expected;
    // A positive angle here matches a negative one in ZDRMatrix4x4MakeRotationZ and in the
    // quaternion below. The axis need not have unit length.
    ZDRMatrix4x4MakeAxisAngleRotation(&m, {0, 0, 2}, 0.7);
    ZDRMatrix4x4MakeRotationZ(&expected, -0.7);
    EXPECT_TRUE(isNear(m, expected));

    ZDRQuaternion q;
    ZDRMatrix4x4MakeAxisAngleRotation(&m, {1, 2, 3}, 0.7);
    ZDRQuaternionMakeAxisAngle(&q, {1, 2, 3, -0.7});
    ZDRMatrix4x4MakeRotation(&expected, q);
    EXPECT_TRUE(isNear(m, expected));

    ZDRMatrix4x4MakeAxisAngleRotation(&m, {}, 0.7);
    EXPECT_TRUE(ZDRMatrix4x4IsIdentity(m));
}

// How far the product of a matrix with its inverse is from the identity, for the size of both.
static double errorOfInverse(const ZDRMatrix4x4& m)
{
    ZDRMatrix4x4 inverse, inPlace = m;
    // Infinity is above the bounds of the test, so a refused inversion, or one that differs when
    // done in place, fails it.
    if (!ZDRMatrix4x4Invert(m, &inverse) || !ZDRMatrix4x4Invert(inPlace, &inPlace)
        || inPlace != inverse)
        return INFINITY;
    return ZDRMatrix4x4Distance(product(m, inverse), kZDRMatrix4x4Identity)
        / (ZDRMatrix4x4Length(m) * ZDRMatrix4x4Length(inverse));
}

TEST(ZDRMatrix4x4, InverseUndoesTheMatrix)
{
    std::mt19937_64 random(1);
    for (int i = 0; i < 10000; i++) {
        ASSERT_LT(errorOfInverse(randomMatrix(random)), 1e-14);
        ASSERT_LT(errorOfInverse(randomAffine(random)), 1e-14);
        ZDRMatrix4x4 nearlyFlat = randomAffine(random);
        // The third row becomes the sum of the first two plus a billionth of its old self: nearly
        // singular, yet still to be inverted.
        for (int j = 0; j < 3; j++)
            nearlyFlat.m[8 + j] =
                nearlyFlat.m[j] + nearlyFlat.m[4 + j] + nearlyFlat.m[8 + j] * 1e-9;
        ASSERT_LT(errorOfInverse(nearlyFlat), 1e-14);
    }
    // At 1e-30 the determinant is 1e-90, so a small determinant alone must not count as singular.
    for (double size : {1e-30, 1e-15, 1e25}) {
        ZDRMatrix4x4 scale, inverse;
        ZDRMatrix4x4MakeScale(&scale, {size, size, size});
        ASSERT_TRUE(ZDRMatrix4x4Invert(scale, &inverse));
        EXPECT_NEAR(inverse.m[5] * size, 1, 1e-15);
    }
    // The diagonal is all zeros, so elimination has to swap rows; with only zeros and ones no
    // rounding excuses an error.
    EXPECT_EQ(errorOfInverse({{0, 1, 0, 0, 0, 0, 0, 1, 1, 0, 0, 0, 0, 0, 1, 0}}), 0); // pivots
}

TEST(ZDRMatrix4x4, SingularMatricesLeaveTheResultAlone)
{
    // The second column of the three axes is zero, and with it the determinant.
    const ZDRMatrix4x4 flat = {{1, 0, 3, 0, 4, 0, 6, 0, 7, 0, 10, 0, 1, 2, 3, 1}};
    const ZDRMatrix4x4 before = {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}};
    ZDRMatrix4x4 result = before;
    EXPECT_FALSE(ZDRMatrix4x4Invert(flat, &result));
    ZDRMatrix4x4InverseTranspose(flat, &result);
    ZDRMatrix4x4ComputeNormalMatrix(flat, &result);
    ZDRVector3 translation = {1, 1, 1};
    EXPECT_FALSE(ZDRMatrix4x4GetAffineTransforms(flat, &translation, nullptr, nullptr));
    EXPECT_EQ(result, before);
    EXPECT_EQ(translation, (ZDRVector3{1, 1, 1}));

    std::mt19937_64 random(1);
    for (int i = 0; i < 1000; i++) {
        ZDRMatrix4x4 m = randomAffine(random);
        // Doubling is exact in binary, so the two rows are truly parallel and rounding is no
        // excuse for finding an inverse.
        for (int j = 0; j < 3; j++)
            m.m[8 + j] = m.m[4 + j] * 2;
        ASSERT_FALSE(ZDRMatrix4x4Invert(m, &result));
    }
}

TEST(ZDRMatrix4x4, NormalMatrixKeepsNormalsPerpendicular)
{
    std::mt19937_64 random(1);
    ZDRMatrix4x4 m = randomAffine(random), normalMatrix, inverse;
    ZDRMatrix4x4ComputeNormalMatrix(m, &normalMatrix);
    // These are perpendicular, 1 * 3 - 3 * 1 = 0. Moving the tangent by m and the normal by the
    // inverse transpose keeps that product at 0.
    ZDRVector3 tangent = {1, 2, 3}, normal = {3, 0, -1};
    ZDRVector3RotateAndScale(tangent, m, &tangent);
    ZDRVector3RotateAndScale(normal, normalMatrix, &normal);
    EXPECT_NEAR(ZDRVector3Dot(tangent, normal), 0, 1e-12);

    ZDRMatrix4x4InverseTranspose(m, &inverse);
    // Transposing puts the inverse's translation into the fourth column, which the normal matrix
    // does not carry.
    ZDRMatrix4x4Reset4thColumn(&inverse);
    EXPECT_TRUE(isNear(normalMatrix, inverse));
}

TEST(ZDRMatrix4x4, ProductOfTheAxesLeavesTheRest)
{
    std::mt19937_64 random(1);
    ZDRMatrix4x4 a = randomAffine(random), b = randomAffine(random), result = a;
    ZDRMatrix4x4Mult3x3(result, b, &result);
    ZDRMatrix4x4 expected = product(a, b);
    // The fourth column and the translation stay those of a, which is also what result held before
    // the call.
    for (int i : {3, 7, 11, 12, 13, 14, 15})
        expected.m[i] = a.m[i];
    EXPECT_TRUE(isNear(result, expected));
}

TEST(ZDRMatrix4x4, RowsAreNormalizedWithTheTranslation)
{
    const ZDRMatrix4x4 m = {{0, 2, 0, 5, 3, 0, 0, 6, 0, 0, 4, 7, 0, 0, 0, 8}};
    ZDRMatrix4x4 result;
    // A row is divided by its squared length: 2 / 4, 3 / 9 and 4 / 16. The last row has length 0,
    // so the call fails there without copying the 8, when the first three rows are already
    // written.
    EXPECT_FALSE(ZDRMatrix4x4InvertScale(m, &result)); // stops at the last row
    EXPECT_EQ(result, (ZDRMatrix4x4{{0, 0.5, 0, 5, 3. / 9, 0, 0, 6, 0, 0, 0.25, 7, 0, 0, 0, 0}}));
    // Here rows are divided by their length, and the zero row is kept along with its 8.
    ZDRMatrix4x4Normalize(m, &result);
    EXPECT_EQ(result, (ZDRMatrix4x4{{0, 1, 0, 5, 1, 0, 0, 6, 0, 0, 1, 7, 0, 0, 0, 8}}));
}
