/*
 * Builds, combines and takes apart transforms held as 16 doubles, four to a row: the first three
 * rows are the axes that x, y and z are sent to, and elements 12 to 14 are the translation. Code
 * that needs only the axes fetches them with ZDRMatrix4x4GetAxis and puts them back with setAxis,
 * which leaves the fourth column and the translation as they were. Taking apart divides by element
 * 15 and ends in a quaternion; rebuilding starts from the rotation, scales its rows and adds the
 * translation last. Nothing is kept between calls.
 */
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Math/ZDRQuaternion.h"

#include <algorithm>
#include <cmath>
#include <numbers>

// The fourth element of the row stays, so callers that start from an unset matrix must fill it
// themselves.
static void setRow(ZDRMatrix4x4* m, int row, const ZDRVector3& vector)
{
    m->m[4 * row] = vector.x;
    m->m[4 * row + 1] = vector.y;
    m->m[4 * row + 2] = vector.z;
}

static void setAxis(ZDRMatrix4x4* m, const ZDRVector3& x, const ZDRVector3& y, const ZDRVector3& z)
{
    setRow(m, 0, x);
    setRow(m, 1, y);
    setRow(m, 2, z);
}

void ZDRMatrix4x4Make(ZDRMatrix4x4* m, double m0, double m1, double m2, double m3, double m4,
    double m5, double m6, double m7, double m8, double m9, double m10, double m11, double m12,
    double m13, double m14, double m15)
{
    *m = {{m0, m1, m2, m3, m4, m5, m6, m7, m8, m9, m10, m11, m12, m13, m14, m15}};
}

void ZDRMatrix4x4MakeIdentity3x3(ZDRMatrix4x4* m)
{
    // Stops before element 12, so the translation and element 15 survive.
    for (int i = 0; i < 12; i++)
        m->m[i] = kZDRMatrix4x4Identity.m[i];
}

void ZDRMatrix4x4MakeZero3x3(ZDRMatrix4x4* m)
{
    setAxis(m, {}, {}, {});
}

void ZDRMatrix4x4Reset4thColumn(ZDRMatrix4x4* m)
{
    m->m[3] = m->m[7] = m->m[11] = 0;
    m->m[15] = 1;
}

void ZDRMatrix4x4MakeTranslation(ZDRMatrix4x4* m, const ZDRVector3& translation)
{
    *m = {{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, translation.x, translation.y, translation.z, 1}};
}

// Equals a product with a translation matrix on the right only while the fourth column is 0, 0, 0,
// 1, because the first three rows are not touched.
void ZDRMatrix4x4Translate(ZDRMatrix4x4* m, const ZDRVector3& translation)
{
    m->m[12] += translation.x;
    m->m[13] += translation.y;
    m->m[14] += translation.z;
}

void ZDRMatrix4x4MakeScale(ZDRMatrix4x4* m, const ZDRVector3& scale)
{
    *m = {{scale.x, 0, 0, 0, 0, scale.y, 0, 0, 0, 0, scale.z, 0, 0, 0, 0, 1}};
}

// The rows are the images of the axes: at a quarter turn c is 0 and s is 1, so y goes to (0, 0,
// 1), which is z.
void ZDRMatrix4x4MakeRotationX(ZDRMatrix4x4* m, double angle)
{
    double c = std::cos(angle), s = std::sin(angle);
    *m = {{1, 0, 0, 0, 0, c, s, 0, 0, -s, c, 0, 0, 0, 0, 1}};
}

void ZDRMatrix4x4MakeRotationY(ZDRMatrix4x4* m, double angle)
{
    double c = std::cos(angle), s = std::sin(angle);
    *m = {{c, 0, -s, 0, 0, 1, 0, 0, s, 0, c, 0, 0, 0, 0, 1}};
}

void ZDRMatrix4x4MakeRotationZ(ZDRMatrix4x4* m, double angle)
{
    double c = std::cos(angle), s = std::sin(angle);
    *m = {{c, s, 0, 0, -s, c, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}};
}

void ZDRMatrix4x4MakeEulerRotation(ZDRMatrix4x4* m, const ZDRVector3& angles)
{
    ZDRMatrix4x4 x, y, z;
    ZDRMatrix4x4MakeRotationX(&x, angles.x);
    ZDRMatrix4x4MakeRotationY(&y, angles.y);
    ZDRMatrix4x4MakeRotationZ(&z, angles.z);
    // The left factor applies first, so X must end up leftmost: y x z is formed, then x is put
    // before it. The second call reads and writes the same matrix and needs ZDRMatrix4x4Mult to
    // allow that.
    ZDRMatrix4x4Mult(y, z, m);
    ZDRMatrix4x4Mult(x, *m, m);
}

// The formula assumes unit length; other quaternions would bring in scale and shear. With z = w =
// 0.7071 the first row becomes (0, 1, 0), the quarter turn that ZDRMatrix4x4MakeRotationZ gives.
void ZDRMatrix4x4MakeRotation(ZDRMatrix4x4* m, const ZDRQuaternion& unitQuaternion)
{
    auto [x, y, z, w] = unitQuaternion;
    *m = {{1 - 2 * y * y - 2 * z * z, 2 * (x * y + z * w), 2 * (x * z - y * w), 0, //
        2 * (x * y - z * w), 1 - 2 * x * x - 2 * z * z, 2 * (y * z + x * w), 0,    //
        2 * (x * z + y * w), 2 * (y * z - x * w), 1 - 2 * x * x - 2 * y * y, 0,    //
        0, 0, 0, 1}};
}

void ZDRMatrix4x4MakeAxisAngleRotation(ZDRMatrix4x4* m, const ZDRVector3& axis, double angle)
{
    // Tested before normalizing, as a zero axis has no direction.
    if (ZDRVector3Length(axis) == 0) {
        ZDRMatrix4x4MakeIdentity(m);
        return;
    }
    ZDRVector3 unit = axis;
    ZDRVector3Normalize(&unit);
    auto [x, y, z] = unit;
    // The terms with s have the opposite signs to those in the other rotations: about z by a
    // quarter turn, the first row is (0, -1, 0), so x goes to -y.
    double c = std::cos(angle), s = std::sin(angle), t = 1 - c;
    *m = {{x * x * t + c, x * y * t - z * s, x * z * t + y * s, 0, //
        x * y * t + z * s, y * y * t + c, y * z * t - x * s, 0,    //
        x * z * t - y * s, y * z * t + x * s, z * z * t + c, 0,    //
        0, 0, 0, 1}};
}

void ZDRMatrix4x4MakeAffine(ZDRMatrix4x4* m, const ZDRVector3* translation,
    const ZDRQuaternion* rotation, const ZDRVector3* scale)
{
    if (rotation)
        ZDRMatrix4x4MakeRotation(m, *rotation);
    else
        ZDRMatrix4x4MakeIdentity(m);
    // Scaling has to come before the rotation, and in this layout that means multiplying whole
    // rows of the rotation, not columns. The translation is added afterwards and so stays
    // unscaled: with scale 2 and translation (5, 0, 0), the point (1, 0, 0) goes to (7, 0, 0).
    if (scale) {
        ZDRVector3 x, y, z;
        ZDRMatrix4x4GetAxis(*m, &x, &y, &z);
        setAxis(m, x * scale->x, y * scale->y, z * scale->z);
    }
    if (translation)
        ZDRMatrix4x4Translate(m, *translation);
}

// The viewer's axes go into the columns, so that multiplying a point gives its dot products with
// side, above and -forward. From eye (0, 0, 5) towards the origin with y up, the axes are those of
// the world and the target lands at (0, 0, -5), in front of the viewer.
void ZDRMatrix4x4MakeLookAt(
    ZDRMatrix4x4* m, const ZDRVector3& eye, const ZDRVector3& target, const ZDRVector3& up)
{
    ZDRVector3 forward = target - eye, above = up, side, origin;
    ZDRVector3Normalize(&forward);
    ZDRVector3Normalize(&above);
    ZDRVector3CrossProduct(forward, above, &side);
    ZDRVector3CrossProduct(side, forward, &above);
    *m = {{side.x, above.x, -forward.x, 0, //
        side.y, above.y, -forward.y, 0,    //
        side.z, above.z, -forward.z, 0,    //
        0, 0, 0, 1}};
    // The eye must land on the origin, so its negative is sent through the finished axes first and
    // only then added as the translation.
    ZDRVector3RotateAndScale(-eye, *m, &origin);
    ZDRMatrix4x4Translate(m, origin);
}

// The tangent of half the field of view of one axis.
static double halfExtent(double fov, double otherFov, const char* axis)
{
    constexpr double kFallback = 0.5578517393521941; // 58.3 degrees
    // Dividing by 360 both halves the angle and turns degrees into radians: 90 gives pi / 4 and a
    // tangent of 1. When both fields are 0 the tangent is 0, which would be divided by later, so
    // the fallback steps in.
    double tangent = std::tan(std::numbers::pi * (fov != 0 ? fov : otherFov) / 360);
    if (tangent != 0)
        return tangent;
    ZDRLogErr("ZDRMatrix4x4MakePerspective : bad fov %s", axis);
    return kFallback;
}

// The -1 in the third row makes w the distance in front of the viewer. After the division by w,
// depth runs from -1 at zNear to 1 at zFar: for 1 and 3 the two depth elements are -2 and -3, so z
// = -1 gives -1 / 1 and z = -3 gives 3 / 3.
void ZDRMatrix4x4MakePerspective(
    ZDRMatrix4x4* m, double fovX, double fovY, double zNear, double zFar)
{
    double y = halfExtent(fovY, fovX, "Y");
    double x = halfExtent(fovX, fovY, "X");
    double depth = zNear - zFar;
    if (depth == 0) {
        ZDRLogErr("ZDRMatrix4x4MakePerspective : bad znear / zfar");
        depth = 1;
    }
    *m = {{1 / x, 0, 0, 0,                //
        0, 1 / y, 0, 0,                   //
        0, 0, (zNear + zFar) / depth, -1, //
        0, 0, 2 * zFar * zNear / depth, 0}};
}

bool ZDRMatrix4x4MakeOrtho(ZDRMatrix4x4* m, double left, double right, double bottom, double top,
    double zNear, double zFar)
{
    double width = right - left, height = top - bottom, depth = zFar - zNear;
    // Only exact equality is refused; swapped limits pass and mirror that axis. For left 0 and
    // right 4 the x elements are 0.5 and -1, which sends 0 to -1 and 4 to 1.
    if (width == 0 || height == 0 || depth == 0) {
        ZDRLogErr("ZDRMatrix4x4MakeOrtho - bad projection info");
        return false;
    }
    *m = {{2 / width, 0, 0, 0, //
        0, 2 / height, 0, 0,   //
        0, 0, -2 / depth, 0,   //
        -(left + right) / width, -(bottom + top) / height, -(zNear + zFar) / depth, 1}};
    return true;
}

void ZDRMatrix4x4GetTranslation(const ZDRMatrix4x4& m, ZDRVector3* translation)
{
    *translation = {m.m[12], m.m[13], m.m[14]};
}

void ZDRMatrix4x4GetAxis(const ZDRMatrix4x4& m, ZDRVector3* x, ZDRVector3* y, ZDRVector3* z)
{
    *x = {m.m[0], m.m[1], m.m[2]};
    *y = {m.m[4], m.m[5], m.m[6]};
    *z = {m.m[8], m.m[9], m.m[10]};
}

// Lengths have no sign, so a mirror cannot be seen here; ZDRMatrix4x4GetAffineTransforms adds the
// sign from the determinant.
void ZDRMatrix4x4GetScale(const ZDRMatrix4x4& m, ZDRVector3* scale)
{
    ZDRVector3 x, y, z;
    ZDRMatrix4x4GetAxis(m, &x, &y, &z);
    *scale = {ZDRVector3Length(x), ZDRVector3Length(y), ZDRVector3Length(z)};
}

void ZDRMatrix4x4GetColumn(const ZDRMatrix4x4& m, int index, ZDRVector4* row)
{
    // The index must be from 0 to 3, and the four elements are neighbours in memory.
    const double* from = m.m + 4 * index;
    *row = {from[0], from[1], from[2], from[3]};
}

void ZDRMatrix4x4GetRotation(const ZDRMatrix4x4& m, ZDRQuaternion* rotation)
{
    ZDRQuaternionMakeFromMatrix4x4(rotation, m);
}

// Inverts ZDRMatrix4x4MakeEulerRotation, whose first row is (cosY cosZ, cosY sinZ, -sinY) and
// whose elements 6 and 10 are sinX cosY and cosX cosY.
void ZDRMatrix4x4Euler(const ZDRMatrix4x4& matrix, ZDRVector3* angles)
{
    const double* m = matrix.m;
    constexpr double kPole = 1e-8;
    double cosY = std::hypot(m[0], m[1]); // element 2 is too coarse where it is nearly 1
    if (cosY < kPole) { // X and Z turn about the same axis: all of it is given to X
        *angles = {std::atan2(-m[9], m[5]), std::copysign(std::numbers::pi / 2, -m[2]), 0};
        return;
    }
    // Two sets of angles describe each rotation. Taking the negative cosine here keeps X and Z
    // within a quarter turn: 120 degrees about Y comes back as (0, 120, 0) and not as (180, 60,
    // 180), in degrees. The divisions below carry the sign into both arguments of atan2 and must
    // stay.
    if (m[0] < 0 && m[10] < 0)
        cosY = -cosY;
    *angles = {std::atan2(m[6] / cosY, m[10] / cosY), std::atan2(-m[2], cosY),
        std::atan2(m[1] / cosY, m[0] / cosY)};
}

// Along the first column, which makes it exactly 0 when two axes are the same.
static double determinant3x3(const ZDRMatrix4x4& matrix)
{
    const double* m = matrix.m;
    return m[0] * (m[5] * m[10] - m[6] * m[9]) - m[4] * (m[1] * m[10] - m[2] * m[9])
        + m[8] * (m[1] * m[6] - m[2] * m[5]);
}

bool ZDRMatrix4x4GetAffineTransforms(
    const ZDRMatrix4x4& m, ZDRVector3* translation, ZDRQuaternion* rotation, ZDRVector3* scale)
{
    if (m.m[15] == 0)
        return false;
    ZDRMatrix4x4 affine;
    // Element 15 scales the whole transform, so it is divided out before anything is measured.
    for (int i = 0; i < 16; i++)
        affine.m[i] = m.m[i] / m.m[15];
    double determinant = determinant3x3(affine);
    // Past this test no axis has length 0, which the divisions by the lengths below depend on.
    if (determinant == 0)
        return false;
    if (translation)
        ZDRMatrix4x4GetTranslation(affine, translation);

    ZDRVector3 lengths;
    ZDRMatrix4x4GetScale(affine, &lengths);
    if (determinant < 0) // a mirror becomes a rotation when all three axes are negated
        lengths = -lengths;
    if (scale)
        *scale = lengths;
    if (rotation) {
        ZDRVector3 x, y, z;
        ZDRMatrix4x4GetAxis(affine, &x, &y, &z);
        // For a scale of (-1, 1, 1) the lengths are (-1, -1, -1), and the divided axes are x, -y
        // and -z: a half turn about X, which a quaternion can hold.
        setAxis(&affine, x / lengths.x, y / lengths.y, z / lengths.z);
        ZDRQuaternionMakeFromMatrix4x4(rotation, affine);
    }
    return true;
}

namespace {

// An affine matrix as a scale with its shear, then a rotation, then a translation.
struct AffineParts {
    ZDRVector3 x, y, z; // the axes before the rotation; without shear each lies on its own
    ZDRQuaternion rotation;
    ZDRVector3 translation;
};

} // namespace

// Makes the axes perpendicular one after the other (Gram-Schmidt). The rotation gets the resulting
// directions, and each original axis is then measured along them. With x = (2, 0, 0) and y = (1,
// 1, 0), second is (0, 1, 0) and parts->y is (1, 1, 0), whose first element is the shear.
static bool takeApart(const ZDRMatrix4x4& m, AffineParts* parts)
{
    if (m.m[15] == 0 || determinant3x3(m) == 0)
        return false;
    ZDRVector3 x, y, z;
    ZDRMatrix4x4GetAxis(m, &x, &y, &z);
    ZDRVector3 first = x, second, third;
    ZDRVector3Normalize(&first);
    second = y - first * ZDRVector3Dot(y, first);
    ZDRVector3Normalize(&second);
    // A cross product keeps the three directions right-handed, as a quaternion needs. A mirror
    // therefore shows up as an opposite sign in the last element of parts->z.
    ZDRVector3CrossProduct(first, second, &third);
    double scale = 1 / m.m[15];
    parts->x = {ZDRVector3Dot(x, first) * scale, 0, 0};
    parts->y = {ZDRVector3Dot(y, first) * scale, ZDRVector3Dot(y, second) * scale, 0};
    parts->z = {ZDRVector3Dot(z, first) * scale, ZDRVector3Dot(z, second) * scale,
        ZDRVector3Dot(z, third) * scale};
    // Starts from the identity because setAxis fills only nine elements.
    ZDRMatrix4x4 rotation = kZDRMatrix4x4Identity;
    setAxis(&rotation, first, second, third);
    ZDRQuaternionMakeFromMatrix4x4(&parts->rotation, rotation);
    parts->translation = ZDRVector3{m.m[12], m.m[13], m.m[14]} * scale;
    return true;
}

void ZDRMatrix4x4Interpolate(
    const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result, double t)
{
    AffineParts parts, partsB;
    // Comes before any taking apart, so b is returned exactly even when a flattens space.
    if (t == 1) {
        *result = b;
        return;
    }
    if (t == 0 || !takeApart(a, &parts) || !takeApart(b, &partsB)) {
        *result = a;
        return;
    }
    // Both matrices are fully read by now, so the result may be one of them. Each blend overwrites
    // the parts of a.
    ZDRVector3Lerp(parts.x, partsB.x, &parts.x, t);
    ZDRVector3Lerp(parts.y, partsB.y, &parts.y, t);
    ZDRVector3Lerp(parts.z, partsB.z, &parts.z, t);
    ZDRQuaternionSlerp(parts.rotation, partsB.rotation, &parts.rotation, t);
    ZDRVector3Lerp(parts.translation, partsB.translation, &parts.translation, t);

    ZDRVector3 x, y, z;
    ZDRMatrix4x4MakeRotation(result, parts.rotation);
    ZDRMatrix4x4GetAxis(*result, &x, &y, &z);
    // Multiplies the blended scale and shear by the rotation, the reverse of takeApart. The
    // rotation must be in the result first, and the translation must follow, since
    // ZDRMatrix4x4MakeRotation clears it.
    setAxis(result, x * parts.x.x, x * parts.y.x + y * parts.y.y,
        x * parts.z.x + y * parts.z.y + z * parts.z.z);
    ZDRMatrix4x4Translate(result, parts.translation);
}

// Sends each axis of a through b as a direction. The result is written last and may be a or b.
void ZDRMatrix4x4Mult3x3(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result)
{
    ZDRVector3 x, y, z;
    ZDRMatrix4x4GetAxis(a, &x, &y, &z);
    ZDRVector3RotateAndScale(x, b, &x);
    ZDRVector3RotateAndScale(y, b, &y);
    ZDRVector3RotateAndScale(z, b, &z);
    setAxis(result, x, y, z);
}

// Element 15 is scaled too: twice the identity has 2 there, and ZDRMatrix4x4GetAffineTransforms
// divides it out again.
void ZDRMatrix4x4MultFloat(const ZDRMatrix4x4& m, ZDRMatrix4x4* result, double scalar)
{
    for (int i = 0; i < 16; i++)
        result->m[i] = m.m[i] * scalar;
}

void ZDRMatrix4x4Add(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result)
{
    for (int i = 0; i < 16; i++)
        result->m[i] = a.m[i] + b.m[i];
}

void ZDRMatrix4x4Sub(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, ZDRMatrix4x4* result)
{
    for (int i = 0; i < 16; i++)
        result->m[i] = a.m[i] - b.m[i];
}

// The root of the sum of all 16 squares, which is 2 for the identity.
double ZDRMatrix4x4Length(const ZDRMatrix4x4& m)
{
    double squares = 0;
    for (double element : m.m)
        squares += element * element;
    return std::sqrt(squares);
}

double ZDRMatrix4x4Distance(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b)
{
    ZDRMatrix4x4 difference;
    ZDRMatrix4x4Sub(a, b, &difference);
    return ZDRMatrix4x4Length(difference);
}

bool ZDRMatrix4x4IsApproximativelyEqualToMatrix4x4(
    const ZDRMatrix4x4& a, const ZDRMatrix4x4& b, double epsilon)
{
    for (int i = 0; i < 16; i++) {
        // Written as a negation so that a NaN counts as different. The tolerance is absolute and
        // inclusive.
        if (!(std::abs(a.m[i] - b.m[i]) <= epsilon))
            return false;
    }
    return true;
}

double ZDRMatrix4x4Dot(const ZDRMatrix4x4& m)
{
    return determinant3x3(m);
}

float ZDRMatrix4x4Determinant3x3(const ZDRMatrix4x4& m)
{
    // Rounding can turn a tiny determinant into 0: a uniform scale of 1e-20 gives 1e-60, below the
    // range of a float.
    return float(determinant3x3(m));
}

void ZDRMatrix4x4Transpose(const ZDRMatrix4x4& matrix, ZDRMatrix4x4* result)
{
    // The whole list is evaluated before the assignment, so the result may be the matrix itself,
    // as ZDRMatrix4x4InverseTranspose requires.
    const double* m = matrix.m;
    *result = {{m[0], m[4], m[8], m[12], m[1], m[5], m[9], m[13], m[2], m[6], m[10], m[14], m[3],
        m[7], m[11], m[15]}};
}

void ZDRMatrix4x4InverseTranspose(const ZDRMatrix4x4& m, ZDRMatrix4x4* result)
{
    if (ZDRMatrix4x4Invert(m, result))
        ZDRMatrix4x4Transpose(*result, result);
}

// The cofactors divided by the determinant are the inverse transpose of the axes, which keeps
// normals perpendicular to their surfaces. A scale of (2, 1, 1) gives (0.5, 1, 1). Lengths are not
// restored to 1, and a zero determinant leaves the result as it was.
void ZDRMatrix4x4ComputeNormalMatrix(const ZDRMatrix4x4& m, ZDRMatrix4x4* result)
{
    double determinant = determinant3x3(m);
    if (determinant == 0)
        return;
    ZDRVector3 x, y, z, cofactorsX, cofactorsY, cofactorsZ;
    ZDRMatrix4x4GetAxis(m, &x, &y, &z);
    ZDRVector3CrossProduct(y, z, &cofactorsX);
    ZDRVector3CrossProduct(z, x, &cofactorsY);
    ZDRVector3CrossProduct(x, y, &cofactorsZ);
    ZDRMatrix4x4MakeIdentity(result);
    setAxis(result, cofactorsX / determinant, cofactorsY / determinant, cofactorsZ / determinant);
}

bool ZDRMatrix4x4InvertScale(const ZDRMatrix4x4& m, ZDRMatrix4x4* result)
{
    for (int i = 0; i < 4; i++) {
        const double* from = m.m + 4 * i;
        ZDRVector3 row = {from[0], from[1], from[2]};
        double squares = ZDRVector3Dot(row, row);
        if (squares == 0)
            return false;
        // Keeps the direction and inverts the length: (2, 0, 0) has squares 4 and becomes (0.5, 0,
        // 0).
        setRow(result, i, row / squares);
        result->m[4 * i + 3] = from[3];
    }
    return true;
}

void ZDRMatrix4x4Normalize(const ZDRMatrix4x4& m, ZDRMatrix4x4* result)
{
    *result = m;
    for (int i = 0; i < 4; i++) {
        const double* from = result->m + 4 * i;
        ZDRVector3 row = {from[0], from[1], from[2]};
        ZDRVector3Normalize(&row);
        setRow(result, i, row);
    }
}

bool ZDRMatrix4x4Project(const ZDRMatrix4x4& m, const ZDRVector3& point, ZDRVector3* result)
{
    ZDRVector4 projected;
    ZDRVector4MultMatrix4x4({point.x, point.y, point.z, 1}, m, &projected);
    // Only an exact 0 is refused. Under a perspective matrix, points behind the viewer have a
    // negative w and come out mirrored.
    if (projected.w == 0)
        return false;
    double factor = float(1 / projected.w);
    *result = {projected.x * factor, projected.y * factor, projected.z * factor};
    return true;
}

void ZDRMatrix4x4PrintMatrix(const ZDRMatrix4x4&) { }
