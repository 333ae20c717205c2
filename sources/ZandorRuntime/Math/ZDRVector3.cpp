/*
 * Computes lengths, angles, rotations and projections of vectors in double precision. Functions
 * that must give a certain length find the direction first and then call ZDRVector3Rescale.
 * Vectors are rows multiplied from the left, and the translation in elements 12 to 14 of a matrix
 * stays out. Outputs are written after the inputs have been read, so both may be the same vector.
 */
#include "ZandorRuntime/Math/ZDRVector3.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

double ZDRVector3Length(const ZDRVector3& vector)
{
    return std::sqrt(ZDRVector3Dot(vector, vector));
}

void ZDRVector3Rescale(ZDRVector3* vector, double length)
{
    double current = ZDRVector3Length(*vector);
    // The first test avoids a division by zero, the second keeps a vector of the right length bit
    // for bit. (3, 4, 0) rescaled to 10 becomes (30, 40, 0) / 5 = (6, 8, 0).
    if (current != 0 && current != length)
        *vector = *vector * length / current;
}

void ZDRVector3Normalize(ZDRVector3* vector)
{
    ZDRVector3Rescale(vector, 1);
}

double ZDRVector3NormalizedDot(const ZDRVector3& a, const ZDRVector3& b)
{
    double lengths = ZDRVector3Length(a) * ZDRVector3Length(b);
    return lengths == 0 ? 0 : ZDRVector3Dot(a, b) / lengths;
}

double ZDRVector3Angle(const ZDRVector3& a, const ZDRVector3& b)
{
    // Rounding can push the cosine of parallel vectors just past 1, where acos gives NaN. A zero
    // vector has the cosine 0 and so the angle pi/2.
    return std::acos(std::clamp(ZDRVector3NormalizedDot(a, b), -1.0, 1.0));
}

void ZDRVector3RotateAndScale(const ZDRVector3& vector, const ZDRMatrix4x4& m, ZDRVector3* result)
{
    auto column = [&](int i) {
        return vector.x * m.m[i] + vector.y * m.m[4 + i] + vector.z * m.m[8 + i];
    };
    *result = {column(0), column(1), column(2)};
}

void ZDRVector3Rotate(const ZDRVector3& vector, const ZDRMatrix4x4& m, ZDRVector3* result)
{
    // Measured first, since the result may overwrite the vector.
    double length = ZDRVector3Length(vector);
    ZDRVector3RotateAndScale(vector, m, result);
    ZDRVector3Rescale(result, length);
}

void ZDRVector3EulerRotate(ZDRVector3* vector, const ZDRVector3& angles)
{
    ZDRMatrix4x4 rotation;
    ZDRMatrix4x4MakeEulerRotation(&rotation, angles);
    ZDRVector3RotateAndScale(*vector, rotation, vector);
}

void ZDRVector3EulerRotateWithCenter(
    ZDRVector3* vector, const ZDRVector3& center, const ZDRVector3& angles)
{
    ZDRVector3 fromCenter = *vector - center;
    ZDRVector3EulerRotate(&fromCenter, angles);
    *vector = fromCenter + center;
}

void ZDRVector3Project(const ZDRVector3& a, const ZDRVector3& b, ZDRVector3* result)
{
    // Negative beyond 90 degrees, which makes the rescaling turn b round: for a = (3, 4, 0) and b
    // = (-2, 0, 0) it is 5 * -0.6 = -3, and the result is (3, 0, 0).
    double length = ZDRVector3Length(a) * ZDRVector3NormalizedDot(b, a);
    *result = b;
    ZDRVector3Rescale(result, length);
}

bool ZDRVectorIsValid(const double* numbers, int64_t count)
{
    // Infinities pass, and so does an empty run.
    return std::none_of(numbers, numbers + count, [](double number) { return std::isnan(number); });
}

void ZDRVector3Print(const ZDRVector3& vector)
{
    std::string line = HBFormat("%f %f %f\n", float(vector.x), float(vector.y), float(vector.z));
    std::fputs(line.c_str(), stdout);
}
