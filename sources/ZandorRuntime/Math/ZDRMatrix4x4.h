#pragma once

#include "Host/Compositor/HCTransform3D.h"
#include "ZandorRuntime/Math/ZDRVector4.h"

struct ZDRQuaternion;

// The transforms of the host's compositor. The product a x b applies a first: world = local x
// parent's world. Read in column-major order, as OpenGL does, the same numbers are the transform of
// column vectors.
using ZDRMatrix4x4 = HCTransform3D;

inline constexpr const ZDRMatrix4x4& kZDRMatrix4x4Identity = kHCTransform3DIdentity;

inline const ZDRMatrix4x4& ZDRMatrix4x4GetIdentity()
{
    return kZDRMatrix4x4Identity;
}

void ZDRMatrix4x4Make(ZDRMatrix4x4* m, double m0, double m1, double m2, double m3, double m4,
    double m5, double m6, double m7, double m8, double m9, double m10, double m11, double m12,
    double m13, double m14, double m15);

inline void ZDRMatrix4x4MakeIdentity(ZDRMatrix4x4* m)
{
    *m = kZDRMatrix4x4Identity;
}

inline void ZDRMatrix4x4MakeZero(ZDRMatrix4x4* m)
{
    *m = {};
}

void ZDRMatrix4x4MakeIdentity3x3(ZDRMatrix4x4* m); // the first three rows
void ZDRMatrix4x4MakeZero3x3(ZDRMatrix4x4* m);     // their first three elements
void ZDRMatrix4x4Reset4thColumn(ZDRMatrix4x4* m);  // to that of an affine matrix

void ZDRMatrix4x4MakeTranslation(ZDRMatrix4x4* m, const ZDRVector3& translation);
void ZDRMatrix4x4Translate(ZDRMatrix4x4* m, const ZDRVector3& translation); // in place, afterwards
void ZDRMatrix4x4MakeScale(ZDRMatrix4x4* m, const ZDRVector3& scale);

// Counter-clockwise when seen from the positive axis. Euler angles apply about X, then Y, then Z.
void ZDRMatrix4x4MakeRotationX(ZDRMatrix4x4* m, double angle);
void ZDRMatrix4x4MakeRotationY(ZDRMatrix4x4* m, double angle);
void ZDRMatrix4x4MakeRotationZ(ZDRMatrix4x4* m, double angle);
void ZDRMatrix4x4MakeEulerRotation(ZDRMatrix4x4* m, const ZDRVector3& angles);
void ZDRMatrix4x4MakeRotation(ZDRMatrix4x4* m, const ZDRQuaternion& unitQuaternion);

// Turns by minus the angle, unlike all others. A zero axis gives the identity.
void ZDRMatrix4x4MakeAxisAngleRotation(ZDRMatrix4x4* m, const ZDRVector3& axis, double angle);

// Scale, then rotation, then translation; each may be null.
void ZDRMatrix4x4MakeAffine(ZDRMatrix4x4* m, const ZDRVector3* translation,
    const ZDRQuaternion* rotation, const ZDRVector3* scale);

// From the world to a viewer who looks along -z. `up` must be perpendicular to the line of sight:
// nothing corrects the lengths of the axes.
void ZDRMatrix4x4MakeLookAt(
    ZDRMatrix4x4* m, const ZDRVector3& eye, const ZDRVector3& target, const ZDRVector3& up);

// Fields of view are full angles in degrees; an axis with 0 takes the other's. Senseless values are
// logged and replaced.
void ZDRMatrix4x4MakePerspective(
    ZDRMatrix4x4* m, double fovX, double fovY, double zNear, double zFar);

// False, with an error logged and the matrix left alone, when two limits coincide.
bool ZDRMatrix4x4MakeOrtho(ZDRMatrix4x4* m, double left, double right, double bottom, double top,
    double zNear, double zFar);

void ZDRMatrix4x4GetTranslation(const ZDRMatrix4x4& m, ZDRVector3* translation);
void ZDRMatrix4x4GetAxis(const ZDRMatrix4x4& m, ZDRVector3* x, ZDRVector3* y, ZDRVector3* z);
void ZDRMatrix4x4GetScale(const ZDRMatrix4x4& m, ZDRVector3* scale); // lengths of the axes
void ZDRMatrix4x4GetColumn(const ZDRMatrix4x4& m, int index, ZDRVector4* row); // m[4 index]...

// Of a pure rotation: scale is not removed.
void ZDRMatrix4x4GetRotation(const ZDRMatrix4x4& m, ZDRQuaternion* rotation);
void ZDRMatrix4x4Euler(const ZDRMatrix4x4& m, ZDRVector3* angles);

// Translation, rotation and scale of an affine matrix; each output may be null. Shear stays in the
// rotation, and one negative scale comes back as three. False, with nothing written, for a matrix
// that flattens space.
bool ZDRMatrix4x4GetAffineTransforms(
    const ZDRMatrix4x4& m, ZDRVector3* translation, ZDRQuaternion* rotation, ZDRVector3* scale);

// Blends translations, rotations, and scales with their shear. The ends give the very matrices;
// when one of them flattens space, the result is a.
void ZDRMatrix4x4Interpolate(
    const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result, double t);

// a x b. The first call chooses between the two routines, which agree bit for bit.
void ZDRMatrix4x4Mult(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result);
void ZDRMatrix4x4Mult_C(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result);
void ZDRMatrix4x4Mult_AVX(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result);

// Only the first three rows and columns; the other elements of the result stay.
void ZDRMatrix4x4Mult3x3(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result);

// Element by element.
void ZDRMatrix4x4MultFloat(const ZDRMatrix4x4& m, ZDRMatrix4x4* result, double scalar);
void ZDRMatrix4x4Add(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result);
void ZDRMatrix4x4Sub(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result);
double ZDRMatrix4x4Length(const ZDRMatrix4x4& m);
double ZDRMatrix4x4Distance(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b);

inline bool ZDRMatrix4x4IsEqualToMatrix4x4(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b)
{
    return a == b;
}

bool ZDRMatrix4x4IsApproximativelyEqualToMatrix4x4(
    const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, double epsilon);

inline bool ZDRMatrix4x4IsIdentity(const ZDRMatrix4x4& m)
{
    return m == kZDRMatrix4x4Identity;
}

inline bool ZDRMatrix4x4IsZero(const ZDRMatrix4x4& m)
{
    return m == ZDRMatrix4x4{};
}

// The determinant of the first three rows and columns; the second in single precision.
double ZDRMatrix4x4Dot(const ZDRMatrix4x4& m);
float ZDRMatrix4x4Determinant3x3(const ZDRMatrix4x4& m);

void ZDRMatrix4x4Transpose(const ZDRMatrix4x4& m, ZDRMatrix4x4* result);

// A singular matrix leaves the result alone.
bool ZDRMatrix4x4Invert(const ZDRMatrix4x4& m, ZDRMatrix4x4* result);
void ZDRMatrix4x4InverseTranspose(const ZDRMatrix4x4& m, ZDRMatrix4x4* result);
void ZDRMatrix4x4ComputeNormalMatrix(const ZDRMatrix4x4& m, ZDRMatrix4x4* result); // for normals

// Divide the first three elements of each of the four rows, the translation too, by the sum of
// their squares or by their length. The first stops with false at a row of zeros, with the rows
// before it written; the second copies it.
bool ZDRMatrix4x4InvertScale(const ZDRMatrix4x4& m, ZDRMatrix4x4* result);
void ZDRMatrix4x4Normalize(const ZDRMatrix4x4& m, ZDRMatrix4x4* result);

// A point with the division by w, for which 1 / w is rounded to a float. False, with nothing
// written, when w is 0.
bool ZDRMatrix4x4Project(const ZDRMatrix4x4& m, const ZDRVector3& point, ZDRVector3* result);

void ZDRMatrix4x4PrintMatrix(const ZDRMatrix4x4& m); // does nothing

// As for ZDRVector3.
HBRef<HBArray> ZDRMatrix4x4CopyPropertyList(const ZDRMatrix4x4* m);
bool ZDRMatrix4x4InitWithPropertyList(
    ZDRMatrix4x4* m, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
