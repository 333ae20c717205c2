/*
 * Converts rotations between quaternions, axis and angle, Euler angles and matrices, and does the
 * arithmetic on quaternions. Conversions meet in the form with half angles, where q and -q stand
 * for the same rotation; slerp makes use of that, while the comparison and the arithmetic treat
 * the two as different. Special cases are caught before a division or an arc cosine would turn
 * them into NaN.
 */
#include "ZandorRuntime/Math/ZDRQuaternion.h"

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <cmath>
#include <numbers>

bool ZDRQuaternionIsApproximativelyEqualToQuaternion(const ZDRQuaternion& a, const ZDRQuaternion& b)
{
    // An absolute difference, so q and -q do not match although they rotate alike. A NaN component
    // gives false.
    auto near = [](double a, double b) { return std::abs(a - b) < 1e-5; };
    return near(a.x, b.x) && near(a.y, b.y) && near(a.z, b.z) && near(a.w, b.w);
}

void ZDRQuaternionMakeAxisAngle(ZDRQuaternion* q, const ZDRVector4& axisAngle)
{
    ZDRVector3 axis = {axisAngle.x, axisAngle.y, axisAngle.z};
    double length = ZDRVector3Length(axis);
    if (length == 0) {
        ZDRQuaternionMakeIdentity(q);
        return;
    }
    // Half the angle, because a rotation applies the quaternion twice, on both sides of a vector.
    // The axis (0, 0, 2) with the angle pi gives (0, 0, 1, 0) but for rounding.
    double s = std::sin(axisAngle.w / 2);
    *q = {axis.x / length * s, axis.y / length * s, axis.z / length * s, std::cos(axisAngle.w / 2)};
}

void ZDRQuaternionGetAxisAngle(const ZDRQuaternion& q, ZDRVector4* axisAngle)
{
    constexpr double kTiny = 1e-6;
    ZDRQuaternion unit = q;
    if (std::abs(q.w) > 1) // has no arc cosine; rounding brings it about after a full turn
        ZDRQuaternionNormalize(&unit);
    // Holds for unit length, where the sine of the half angle is the length of (x, y, z). Other
    // lengths are corrected only when w lies outside -1 to 1.
    double sine = std::sqrt(1 - unit.w * unit.w);
    // Near the identity the sine is too small to divide by, so x, y and z are passed on as they
    // are.
    double divisor = sine < kTiny ? 1 : sine;
    *axisAngle = {unit.x / divisor, unit.y / divisor, unit.z / divisor, 2 * std::acos(unit.w)};
}

void ZDRQuaternionMakeEuler(ZDRQuaternion* q, double x, double y, double z)
{
    // The result is the product of three quaternions, Z times Y times X, multiplied out; each
    // contributes the sine and cosine of its half angle.
    double cx = std::cos(x / 2), sx = std::sin(x / 2);
    double cy = std::cos(y / 2), sy = std::sin(y / 2);
    double cz = std::cos(z / 2), sz = std::sin(z / 2);
    *q = {sx * cy * cz - cx * sy * sz, cx * sy * cz + sx * cy * sz, cx * cy * sz - sx * sy * cz,
        cx * cy * cz + sx * sy * sz};
}

void ZDRQuaternionGetEuler(const ZDRQuaternion& q, ZDRVector3* angles)
{
    constexpr double kPole = 1e-8;
    auto [x, y, z, w] = q;
    // The squared length. Dividing by it makes the angles independent of the quaternion's length;
    // arc tangents of two terms with the same factor don't need it.
    double norm = x * x + y * y + z * z + w * w;
    if (norm == 0) {
        *angles = {};
        return;
    }
    double sinY = 2 * (w * y - x * z) / norm; // too coarse where it is nearly 1
    double sinZ = 2 * (x * y + w * z),
           cosZ = w * w + x * x - y * y - z * z; // times the cosine of Y
    // Taken from the Z terms, which both contain the cosine of Y. The arc tangent of sine and
    // cosine stays exact near the poles, where an arc sine would not. As this is never negative, Y
    // lies between -pi/2 and pi/2.
    double cosY = std::hypot(sinZ, cosZ) / norm;
    // At Y = 90 degrees only the difference of X and Z can be known: X = 50 and Z = 20 come back
    // as X = 30 and Z = 0. At -90 degrees it is their sum.
    if (cosY < kPole) { // X and Z turn about the same axis: all of it is given to X
        *angles = {2 * std::atan2(x, w), std::copysign(std::numbers::pi / 2, sinY), 0};
        return;
    }
    *angles = {std::atan2(2 * (y * z + x * w), w * w - x * x - y * y + z * z),
        std::atan2(sinY, cosY), std::atan2(sinZ, cosZ)};
}

void ZDRQuaternionMakeFromMatrix4x4(ZDRQuaternion* q, const ZDRMatrix4x4& matrix)
{
    // The largest component is found from the diagonal, the others from it, so that nothing is
    // divided by a small number.
    const double* m = matrix.m;
    // For a rotation the trace is 4 w w - 1, so here w is at least one half in size and s, which
    // is 2 w, at least 1.
    if (m[0] + m[5] + m[10] >= 0) {
        double s = std::sqrt(m[0] + m[5] + m[10] + 1), f = 0.5 / s;
        *q = {(m[6] - m[9]) * f, (m[8] - m[2]) * f, (m[1] - m[4]) * f, s / 2};
    } else if (m[0] >= m[5] && m[0] >= m[10]) {
        // With a negative trace the largest of x, y and z exceeds one half, so s is above 1 here
        // and in the branches below. A half turn about X has the diagonal (1, -1, -1): s = 2 and x
        // = 1.
        double s = std::sqrt(m[0] - (m[5] + m[10]) + 1), f = 0.5 / s;
        *q = {s / 2, (m[4] + m[1]) * f, (m[2] + m[8]) * f, (m[6] - m[9]) * f};
    } else if (m[5] >= m[10]) {
        double s = std::sqrt(m[5] - (m[0] + m[10]) + 1), f = 0.5 / s;
        *q = {(m[4] + m[1]) * f, s / 2, (m[9] + m[6]) * f, (m[8] - m[2]) * f};
    } else {
        double s = std::sqrt(m[10] - (m[0] + m[5]) + 1), f = 0.5 / s;
        *q = {(m[2] + m[8]) * f, (m[9] + m[6]) * f, s / 2, (m[1] - m[4]) * f};
    }
}

void ZDRQuaternionGetMatrix4x4(const ZDRQuaternion& q, ZDRMatrix4x4* m)
{
    ZDRMatrix4x4MakeRotation(m, q);
}

static ZDRQuaternion* makeHalfWay(
    ZDRQuaternion* q, const ZDRVector3& from, const ZDRVector3& to, double lengths)
{
    constexpr double kOpposite = 1e-8; // what is left then comes from rounding
    ZDRVector3 axis;
    // The cross product carries the sine of the full angle and w gets 1 plus its cosine, both
    // times the lengths. Normalized, that is the quaternion of half the angle: from X to Y it is
    // (0, 0, 1, 1), then (0, 0, 0.707, 0.707), a quarter turn about Z.
    ZDRVector3CrossProduct(from, to, &axis);
    *q = {axis.x, axis.y, axis.z, lengths + ZDRVector3Dot(from, to)};
    if (ZDRQuaternionNorm(*q) < kOpposite * lengths)
        *q = {};
    ZDRQuaternionNormalize(q);
    return q;
}

ZDRQuaternion* ZDRQuaternionGetRotationBetweenVectors(
    ZDRQuaternion* q, const ZDRVector3& from, const ZDRVector3& to)
{
    return makeHalfWay(q, from, to, ZDRVector3Length(from) * ZDRVector3Length(to));
}

ZDRQuaternion* ZDRQuaternionGetRotationBetweenNormalizedVectors(
    ZDRQuaternion* q, const ZDRVector3& from, const ZDRVector3& to)
{
    // Saves two square roots. With vectors of other lengths the angle would come out wrong.
    return makeHalfWay(q, from, to, 1);
}

double ZDRQuaternionNorm(const ZDRQuaternion& q)
{
    return std::sqrt(ZDRQuaternionDot(q, q));
}

void ZDRQuaternionNormalize(ZDRQuaternion* q)
{
    double norm = ZDRQuaternionNorm(*q);
    if (norm != 0 && norm != 1)
        *q = {q->x / norm, q->y / norm, q->z / norm, q->w / norm};
}

void ZDRQuaternionConjugate(ZDRQuaternion* q)
{
    *q = {-q->x, -q->y, -q->z, q->w};
}

void ZDRQuaternionInvert(ZDRQuaternion* q)
{
    if (ZDRQuaternionNorm(*q) == 0)
        return;
    // For a quaternion of another length this is not the reciprocal: (0, 0, 0, 2) becomes (0, 0,
    // 0, 1), not (0, 0, 0, 0.5).
    ZDRQuaternionConjugate(q);
    ZDRQuaternionNormalize(q);
}

void ZDRQuaternionAdd(const ZDRQuaternion& a, const ZDRQuaternion& b, ZDRQuaternion* result)
{
    *result = {a.x + b.x, a.y + b.y, a.z + b.z, a.w + b.w};
}

void ZDRQuaternionSub(const ZDRQuaternion& a, const ZDRQuaternion& b, ZDRQuaternion* result)
{
    *result = {a.x - b.x, a.y - b.y, a.z - b.z, a.w - b.w};
}

void ZDRQuaternionMultFloat(const ZDRQuaternion& q, ZDRQuaternion* result, double scalar)
{
    *result = {q.x * scalar, q.y * scalar, q.z * scalar, q.w * scalar};
}

double ZDRQuaternionDot(const ZDRQuaternion& a, const ZDRQuaternion& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}

void ZDRQuaternionMult(const ZDRQuaternion& a, const ZDRQuaternion& b, ZDRQuaternion* result)
{
    *result = {a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y,
        a.w * b.y + a.y * b.w + a.z * b.x - a.x * b.z,
        a.w * b.z + a.z * b.w + a.x * b.y - a.y * b.x,
        a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z};
}

void ZDRQuaternionMultMatrix4x4(
    const ZDRQuaternion& q, const ZDRMatrix4x4& m, ZDRQuaternion* result)
{
    ZDRVector3 point;
    ZDRVector3MultMatrix4x4({q.x, q.y, q.z}, m, &point);
    *result = {point.x, point.y, point.z, q.w};
}

void ZDRQuaternionSlerp(
    const ZDRQuaternion& a, const ZDRQuaternion& b, ZDRQuaternion* result, double t)
{
    constexpr double kNearlyEqual = 0.001f;
    double dot = ZDRQuaternionDot(a, b), sign = 1;
    // A negative dot product means that -b, the same rotation, is nearer to a. The sign goes into
    // b's weight, so at t = 1 the result is then -b.
    if (dot < 0) {
        dot = -dot;
        sign = -1;
    }
    double weightA = 1 - t, weightB = t;
    // Close together, the sine would approach 0 and the plain weights 1 - t and t are good enough.
    // This also keeps a dot product rounded above 1 away from the arc cosine.
    if (1 - dot > kNearlyEqual) {
        double angle = std::acos(dot), sine = std::sin(angle);
        weightA = std::sin(weightA * angle) / sine;
        weightB = std::sin(weightB * angle) / sine;
    }
    weightB *= sign;
    *result = {a.x * weightA + b.x * weightB, a.y * weightA + b.y * weightB,
        a.z * weightA + b.z * weightB, a.w * weightA + b.w * weightB};
}
