#pragma once

#include "ZandorRuntime/Math/ZDRVector4.h"

// A rotation by an angle about a unit axis n: (n sin(angle / 2), cos(angle / 2)), counter-clockwise
// when seen from the axis's tip. The identity is (0, 0, 0, 1). Nothing keeps a quaternion at unit
// length: only functions that say so normalize.
struct ZDRQuaternion {
    double x = 0, y = 0, z = 0, w = 0;
    bool operator==(const ZDRQuaternion&) const = default;
};

inline void ZDRQuaternionMake(ZDRQuaternion* q, double x, double y, double z, double w)
{
    *q = {x, y, z, w};
}

inline void ZDRQuaternionMakeIdentity(ZDRQuaternion* q)
{
    *q = {0, 0, 0, 1};
}

inline void ZDRQuaternionMakeZero(ZDRQuaternion* q)
{
    *q = {};
}

inline bool ZDRQuaternionIsIdentity(const ZDRQuaternion& q)
{
    return q == ZDRQuaternion{0, 0, 0, 1};
}

inline bool ZDRQuaternionIsEqualToQuaternion(const ZDRQuaternion& a, const ZDRQuaternion& b)
{
    return a == b;
}

// Every component within 1e-5.
bool ZDRQuaternionIsApproximativelyEqualToQuaternion(
    const ZDRQuaternion& a, const ZDRQuaternion& b);

// The axis has any length; a zero axis gives the identity. Back, near the identity, the axis is the
// quaternion's own tiny one, or zero.
void ZDRQuaternionMakeAxisAngle(ZDRQuaternion* q, const ZDRVector4& axisAngle);
void ZDRQuaternionGetAxisAngle(const ZDRQuaternion& q, ZDRVector4* axisAngle);

// About X first, then Y, then Z, as in matrices.
void ZDRQuaternionMakeEuler(ZDRQuaternion* q, double x, double y, double z);
void ZDRQuaternionGetEuler(const ZDRQuaternion& q, ZDRVector3* angles);

// From a pure rotation: scale is not removed.
void ZDRQuaternionMakeFromMatrix4x4(ZDRQuaternion* q, const ZDRMatrix4x4& m);
void ZDRQuaternionGetMatrix4x4(const ZDRQuaternion& q, ZDRMatrix4x4* m);

// Shortest arc. Opposite vectors have none: the result is then four zeros. Both return q.
ZDRQuaternion* ZDRQuaternionGetRotationBetweenVectors(
    ZDRQuaternion* q, const ZDRVector3& from, const ZDRVector3& to);
ZDRQuaternion* ZDRQuaternionGetRotationBetweenNormalizedVectors(
    ZDRQuaternion* q, const ZDRVector3& from, const ZDRVector3& to);

double ZDRQuaternionNorm(const ZDRQuaternion& q); // the length

// In place. Zero stays zero.
void ZDRQuaternionNormalize(ZDRQuaternion* q);
void ZDRQuaternionConjugate(ZDRQuaternion* q);
void ZDRQuaternionInvert(ZDRQuaternion* q); // the conjugate at unit length

void ZDRQuaternionAdd(const ZDRQuaternion& a, const ZDRQuaternion& b, ZDRQuaternion* result);
void ZDRQuaternionSub(const ZDRQuaternion& a, const ZDRQuaternion& b, ZDRQuaternion* result);
void ZDRQuaternionMultFloat(const ZDRQuaternion& q, ZDRQuaternion* result, double scalar);
double ZDRQuaternionDot(const ZDRQuaternion& a, const ZDRQuaternion& b);

// The Hamilton product a b: it applies b first, other than the product of matrices.
void ZDRQuaternionMult(const ZDRQuaternion& a, const ZDRQuaternion& b, ZDRQuaternion* result);

// x, y and z as a point; w stays.
void ZDRQuaternionMultMatrix4x4(
    const ZDRQuaternion& q, const ZDRMatrix4x4& m, ZDRQuaternion* result);

// Along the shorter arc, t from 0 to 1.
void ZDRQuaternionSlerp(
    const ZDRQuaternion& a, const ZDRQuaternion& b, ZDRQuaternion* result, double t);
