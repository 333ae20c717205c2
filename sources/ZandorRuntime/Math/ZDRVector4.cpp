/*
 * Measures and transforms four-component vectors, and converts rotations between forms.
 * ZDRVector4GetEuler turns an axis and angle into three angles, while
 * ZDRVector4GetAxisAngleRotationBetweenVectors finds the axis and angle from two directions. Both
 * rely on unit lengths that they don't check.
 */
#include "ZandorRuntime/Math/ZDRVector4.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>

double ZDRVector4Length(const ZDRVector4& vector)
{
    return std::sqrt(ZDRVector4Dot(vector, vector));
}

double ZDRVector4Distance(const ZDRVector4& a, const ZDRVector4& b)
{
    return ZDRVector4Length({a.x - b.x, a.y - b.y, a.z - b.z, a.w - b.w});
}

void ZDRVector4MultMatrix4x4(const ZDRVector4& vector, const ZDRMatrix4x4& m, ZDRVector4* result)
{
    // The fourth component scales the translation: 1 moves the vector as a point, 0 leaves it a
    // direction.
    auto column = [&](int i) {
        return vector.x * m.m[i] + vector.y * m.m[4 + i] + vector.z * m.m[8 + i]
            + vector.w * m.m[12 + i];
    };
    *result = {column(0), column(1), column(2), column(3)};
}

void ZDRVector4GetEuler(const ZDRVector4& axisAngle, ZDRVector3* angles)
{
    constexpr double kPole = 0.998; // nearer to it, heading and bank can't be told apart
    auto [x, y, z, angle] = axisAngle;
    double s = std::sin(angle), c = std::cos(angle), t = 1 - c;
    double sinAttitude = x * y * t + z * s;
    // Within about 3.6 degrees of the pole the attitude becomes exactly pi/2 or -pi/2, and the
    // heading takes the whole remaining turn. This branch also catches a sine that rounding has
    // lifted above 1, which asin below would turn into NaN.
    if (std::abs(sinAttitude) > kPole) {
        double sign = sinAttitude > 0 ? 1 : -1;
        double heading = 2 * std::atan2(x * std::sin(angle / 2), std::cos(angle / 2));
        *angles = {sign * heading, sign * std::numbers::pi / 2, 0};
        return;
    }
    *angles = {std::atan2(y * s - x * z * t, 1 - (y * y + z * z) * t), std::asin(sinAttitude),
        std::atan2(x * s - y * z * t, 1 - (x * x + z * z) * t)};
}

void ZDRVector4GetAxisAngleRotationBetweenVectors(
    ZDRVector4* axisAngle, const ZDRVector3& a, const ZDRVector3& b)
{
    ZDRVector3 axis;
    ZDRVector3CrossProduct(a, b, &axis);
    // The cross product's length is the sine only because both vectors have length 1.
    double sine = ZDRVector3Length(axis);
    // Without a cross product there is no axis to divide out.
    if (sine == 0) {
        *axisAngle = {};
        return;
    }
    // Rounding makes the sine of perpendicular vectors slightly more than 1.
    *axisAngle = {axis.x / sine, axis.y / sine, axis.z / sine, std::asin(std::min(sine, 1.0))};
}

void ZDRVector4Print(const ZDRVector4& vector)
{
    std::string line = HBFormat(
        "%f %f %f %f\n", float(vector.x), float(vector.y), float(vector.z), float(vector.w));
    std::fputs(line.c_str(), stdout);
}
