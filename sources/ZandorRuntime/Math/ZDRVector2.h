#pragma once

// Two doubles.
//
// All value types of this folder start as zeros, have no padding and are at home in arrays, in raw
// bytes and behind key paths. Angles are in radians. Written arguments are pointers, and unless a
// function says otherwise they may be one of its inputs. `==` compares numbers, not bytes: -0
// equals 0 and NaN equals nothing.
struct ZDRVector2 {
    double x = 0, y = 0;
    bool operator==(const ZDRVector2&) const = default;
};

inline ZDRVector2 operator+(const ZDRVector2& a, const ZDRVector2& b)
{
    return {a.x + b.x, a.y + b.y};
}

inline ZDRVector2 operator-(const ZDRVector2& a, const ZDRVector2& b)
{
    return {a.x - b.x, a.y - b.y};
}

inline ZDRVector2 operator-(const ZDRVector2& vector)
{
    return {-vector.x, -vector.y};
}

inline ZDRVector2 operator*(const ZDRVector2& vector, double scalar)
{
    return {vector.x * scalar, vector.y * scalar};
}

inline void ZDRVector2Make(ZDRVector2* result, double x, double y)
{
    *result = {x, y};
}

inline ZDRVector2 ZDRMakeVector2(double x, double y)
{
    return {x, y};
}

inline bool ZDRVector2IsEqualToVector2(const ZDRVector2& a, const ZDRVector2& b)
{
    return a == b;
}

inline void ZDRVector2Add(const ZDRVector2& a, const ZDRVector2& b, ZDRVector2* result)
{
    *result = {a.x + b.x, a.y + b.y};
}

inline void ZDRVector2Sub(const ZDRVector2& a, const ZDRVector2& b, ZDRVector2* result)
{
    *result = {a.x - b.x, a.y - b.y};
}

inline void ZDRVector2MultFloat(const ZDRVector2& vector, ZDRVector2* result, double scalar)
{
    *result = {vector.x * scalar, vector.y * scalar};
}

inline void ZDRVector2Lerp(const ZDRVector2& a, const ZDRVector2& b, ZDRVector2* result, double t)
{
    *result = {a.x + (b.x - a.x) * t, a.y + (b.y - a.y) * t};
}

inline double ZDRVector2Dot(const ZDRVector2& a, const ZDRVector2& b)
{
    return a.x * b.x + a.y * b.y;
}

double ZDRVector2Length(const ZDRVector2& vector);
double ZDRVector2Distance(const ZDRVector2& a, const ZDRVector2& b);

// In place. A zero vector stays zero.
void ZDRVector2Rescale(ZDRVector2* vector, double length);
void ZDRVector2Normalize(ZDRVector2* vector);

// Counter-clockwise.
void ZDRVector2Rotate(const ZDRVector2& vector, ZDRVector2* result, double angle);

// From the x axis, -pi to pi.
double ZDRVector2GetAngle(const ZDRVector2& vector);

// The cosine of the angle between two vectors, 0 when one of them is zero, and the angle itself.
double ZDRVector2NormalizedDot(const ZDRVector2& a, const ZDRVector2& b);
double ZDRVector2Angle(const ZDRVector2& a, const ZDRVector2& b);
