#pragma once

#include "Host/Base/HBObject.h"

struct HBArray;
struct HBDictionary;
struct HBError;
struct HCTransform3D;
using ZDRMatrix4x4 = HCTransform3D;

// Three doubles: a point, a direction, a scale, or angles about X, Y and Z. What holds for all
// value types stands in ZDRVector2.h.
struct ZDRVector3 {
    double x = 0, y = 0, z = 0;
    bool operator==(const ZDRVector3&) const = default;
};

inline ZDRVector3 operator+(const ZDRVector3& a, const ZDRVector3& b)
{
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}

inline ZDRVector3 operator-(const ZDRVector3& a, const ZDRVector3& b)
{
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}

inline ZDRVector3 operator-(const ZDRVector3& vector)
{
    return {-vector.x, -vector.y, -vector.z};
}

inline ZDRVector3 operator*(const ZDRVector3& vector, double scalar)
{
    return {vector.x * scalar, vector.y * scalar, vector.z * scalar};
}

inline ZDRVector3 operator/(const ZDRVector3& vector, double scalar)
{
    return {vector.x / scalar, vector.y / scalar, vector.z / scalar};
}

inline double ZDRVector3Dot(const ZDRVector3& a, const ZDRVector3& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

inline ZDRVector3* ZDRMakeVector3(ZDRVector3* result, double x, double y, double z)
{
    *result = {x, y, z};
    return result;
}

inline void ZDRVector3MakeWithBuffer(ZDRVector3* result, const double* numbers)
{
    *result = {numbers[0], numbers[1], numbers[2]};
}

inline bool ZDRVector3IsZero(const ZDRVector3& vector)
{
    return vector == ZDRVector3{};
}

inline bool ZDRVector3IsEqualToVector3(const ZDRVector3& a, const ZDRVector3& b)
{
    return a == b;
}

inline void ZDRVector3CrossProduct(const ZDRVector3& a, const ZDRVector3& b, ZDRVector3* result)
{
    *result = {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

inline void ZDRVector3MidVector(const ZDRVector3& a, const ZDRVector3& b, ZDRVector3* result)
{
    *result = (a + b) * 0.5;
}

inline void ZDRVector3Lerp(const ZDRVector3& a, const ZDRVector3& b, ZDRVector3* result, double t)
{
    *result = a + (b - a) * t;
}

// a s + b t
inline void ZDRVector3Combine(
    const ZDRVector3& a, const ZDRVector3& b, ZDRVector3* result, double s, double t)
{
    *result = a * s + b * t;
}

double ZDRVector3Length(const ZDRVector3& vector);

// In place. A zero vector stays zero.
void ZDRVector3Rescale(ZDRVector3* vector, double length);
void ZDRVector3Normalize(ZDRVector3* vector);

// The cosine of the angle between two vectors, 0 when one of them is zero, and the angle itself.
double ZDRVector3NormalizedDot(const ZDRVector3& a, const ZDRVector3& b);
double ZDRVector3Angle(const ZDRVector3& a, const ZDRVector3& b);

// As a point, translation included. Loops over many points use ZDRVector3Internal.h.
void ZDRVector3MultMatrix4x4(const ZDRVector3& point, const ZDRMatrix4x4& m, ZDRVector3* result);

// As a direction, without the translation; the second keeps the length.
void ZDRVector3RotateAndScale(const ZDRVector3& vector, const ZDRMatrix4x4& m, ZDRVector3* result);
void ZDRVector3Rotate(const ZDRVector3& vector, const ZDRMatrix4x4& m, ZDRVector3* result);

// In place, about X first, then Y, then Z.
void ZDRVector3EulerRotate(ZDRVector3* vector, const ZDRVector3& angles);
void ZDRVector3EulerRotateWithCenter(
    ZDRVector3* vector, const ZDRVector3& center, const ZDRVector3& angles);

inline void ZDRVector3ScaleWithCenter(ZDRVector3* vector, const ZDRVector3& center, double scalar)
{
    *vector = (*vector - center) * scalar + center;
}

// Projection of a on the direction of b; zero when b is.
void ZDRVector3Project(const ZDRVector3& a, const ZDRVector3& b, ZDRVector3* result);

// Whether none of the numbers is a NaN.
bool ZDRVectorIsValid(const double* numbers, int64_t count);

void ZDRVector3Print(const ZDRVector3& vector); // a line on standard output

// The archive form, an array of numbers; null for null. Reading leaves components alone for which
// the array has no number, and refuses an array with more numbers than components.
HBRef<HBArray> ZDRVector3CopyPropertyList(const ZDRVector3* vector);
bool ZDRVector3InitWithPropertyList(
    ZDRVector3* vector, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
