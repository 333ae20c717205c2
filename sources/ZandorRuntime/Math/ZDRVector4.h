#pragma once

#include "ZandorRuntime/Math/ZDRVector3.h"

// Four doubles. As an axis-angle rotation: the axis in x, y, z and the angle in w.
struct ZDRVector4 {
    double x = 0, y = 0, z = 0, w = 0;
    bool operator==(const ZDRVector4&) const = default;
};

inline void ZDRVector4Make(ZDRVector4* result, double x, double y, double z, double w)
{
    *result = {x, y, z, w};
}

inline bool ZDRVector4IsEqualToVector4(const ZDRVector4& a, const ZDRVector4& b)
{
    return a == b;
}

inline void ZDRVector4Add(const ZDRVector4& a, const ZDRVector4& b, ZDRVector4* result)
{
    *result = {a.x + b.x, a.y + b.y, a.z + b.z, a.w + b.w};
}

inline void ZDRVector4Sub(const ZDRVector4& a, const ZDRVector4& b, ZDRVector4* result)
{
    *result = {a.x - b.x, a.y - b.y, a.z - b.z, a.w - b.w};
}

// The scalar has single precision, also where callers hold a double.
inline void ZDRVector4MultFloat(const ZDRVector4& vector, ZDRVector4* result, float scalar)
{
    *result = {vector.x * scalar, vector.y * scalar, vector.z * scalar, vector.w * scalar};
}

inline void ZDRVector4Lerp(const ZDRVector4& a, const ZDRVector4& b, ZDRVector4* result, double t)
{
    *result = {
        a.x + (b.x - a.x) * t, a.y + (b.y - a.y) * t, a.z + (b.z - a.z) * t, a.w + (b.w - a.w) * t};
}

// Over all four components.
inline double ZDRVector4Dot(const ZDRVector4& a, const ZDRVector4& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}
double ZDRVector4Length(const ZDRVector4& vector);
double ZDRVector4Distance(const ZDRVector4& a, const ZDRVector4& b);

void ZDRVector4MultMatrix4x4(const ZDRVector4& vector, const ZDRMatrix4x4& m, ZDRVector4* result);

// Angles of an axis-angle rotation with a unit axis. Unlike everywhere else they apply about X,
// then Z, then Y, and the result holds them as (about Y, about Z, about X).
void ZDRVector4GetEuler(const ZDRVector4& axisAngle, ZDRVector3* angles);

// From a to b, both of unit length. The angle is never above pi/2, and parallel vectors, opposite
// ones too, give four zeros.
void ZDRVector4GetAxisAngleRotationBetweenVectors(
    ZDRVector4* axisAngle, const ZDRVector3& a, const ZDRVector3& b);

void ZDRVector4Print(const ZDRVector4& vector); // a line on standard output

// As for ZDRVector3.
HBRef<HBArray> ZDRVector4CopyPropertyList(const ZDRVector4* vector);
bool ZDRVector4InitWithPropertyList(
    ZDRVector4* vector, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
