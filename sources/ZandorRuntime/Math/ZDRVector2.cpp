/*
 * Measures, rescales and turns plane vectors; lengths and angles rest on the dot product, except
 * the angle from the x axis.
 */
#include "ZandorRuntime/Math/ZDRVector2.h"

#include <algorithm>
#include <cmath>

double ZDRVector2Length(const ZDRVector2& vector)
{
    return std::sqrt(ZDRVector2Dot(vector, vector));
}

double ZDRVector2Distance(const ZDRVector2& a, const ZDRVector2& b)
{
    return ZDRVector2Length({a.x - b.x, a.y - b.y});
}

void ZDRVector2Rescale(ZDRVector2* vector, double length)
{
    double current = ZDRVector2Length(*vector);
    // A zero vector has no direction to keep. (3, 4) rescaled to 10 becomes (6, 8); a negative
    // length turns the vector round.
    if (current != 0 && current != length)
        *vector = {vector->x * length / current, vector->y * length / current};
}

void ZDRVector2Normalize(ZDRVector2* vector)
{
    ZDRVector2Rescale(vector, 1);
}

void ZDRVector2Rotate(const ZDRVector2& vector, ZDRVector2* result, double angle)
{
    double c = std::cos(angle), s = std::sin(angle);
    *result = {c * vector.x - s * vector.y, s * vector.x + c * vector.y};
}

double ZDRVector2GetAngle(const ZDRVector2& vector)
{
    return std::atan2(vector.y, vector.x);
}

double ZDRVector2NormalizedDot(const ZDRVector2& a, const ZDRVector2& b)
{
    double lengths = ZDRVector2Length(a) * ZDRVector2Length(b);
    return lengths == 0 ? 0 : ZDRVector2Dot(a, b) / lengths;
}

double ZDRVector2Angle(const ZDRVector2& a, const ZDRVector2& b)
{
    // Rounding can push the cosine of parallel vectors just past 1, where the arc cosine is NaN.
    // The angle has no sign, and a zero vector gives pi/2.
    return std::acos(std::clamp(ZDRVector2NormalizedDot(a, b), -1.0, 1.0));
}
