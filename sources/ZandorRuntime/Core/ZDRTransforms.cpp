/*
 * Keeps one pose in several forms and converts between them on demand: a matrix, and beside it a
 * scale with the rotation as quaternion, axis and angle, or Euler angles. Bits in `flags` tell
 * which forms hold. A setter writes one form, clears the bits of those it outdates and tells the
 * observer; a getter first rebuilds what it needs. The position lives in the matrix alone and
 * holds even while the matrix's bit is clear. Pivot and constrained pose are transforms of their
 * own that report to their owner. Bounding volumes and a frustum test build on the resulting
 * matrix.
 */
#include "ZandorRuntime/Core/ZDRTransforms.h"

#include "Host/Base/HBPool.h"
#include "ZandorRuntime/Core/ZDRTransformsInternal.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Math/ZDRAABB.h"
#include "ZandorRuntime/Math/ZDRFrustum.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstring>

constinit HBPool kZDRTransformsPool;

// Three ways to write the same rotation. Whenever the matrix's bit is clear, the scale and at
// least one of these must be valid, or the pose can't be rebuilt.
static constexpr uint16_t kRotationForms =
    kZDRTransformsQuaternionValid | kZDRTransformsAxisAngleValid | kZDRTransformsEulerValid;
static constexpr uint16_t kDecomposedForms = kZDRTransformsScaleValid | kRotationForms;
// What holds no longer, whatever has changed.
static constexpr uint16_t kDerivedAnswers =
    kZDRTransformsEffectiveMatrixValid | kZDRTransformsIdentityValid | kZDRTransformsShownAreValid;

// The address passed on is the transforms object itself. Where the observer is the owner of a
// pivot or of a constrained pose, its `valueDidChange` recognises the sender by that address.
static void tellObserver(ZDRTransforms* transforms)
{
    if (transforms->observer)
        ZDRValueDidChange(transforms->observer, transforms);
}

// `set` is applied last, so it can put back a bit that is in `cleared` or among the derived
// answers. Calling this with 0 and 0 isn't idle: it drops the cached effective matrix, identity
// answer and shown pose.
static void setFlags(ZDRTransforms* transforms, uint16_t cleared, uint16_t set)
{
    transforms->flags = uint16_t((transforms->flags & ~(cleared | kDerivedAnswers)) | set);
}

// Parts are allocated on first need, so transforms that only ever have a matrix do without them.
// Once made they stay; a reset only overwrites their contents.
ZDRTransforms::Parts* ZDRTransformsGetParts(ZDRTransforms* transforms)
{
    if (!transforms->parts) [[unlikely]]
        transforms->parts = std::make_unique<ZDRTransforms::Parts>();
    return transforms->parts.get();
}

// The forms, each brought up to date from one that is

// False when more than one side has a length. The shortest turn leads to that one.
static bool takeApartLine(const ZDRMatrix4x4& matrix, ZDRTransforms::Parts* parts)
{
    // The three numbers of the scale are used as an array from here on.
    double* scale = &parts->scale.x;
    ZDRMatrix4x4GetScale(matrix, &parts->scale);
    // Three zeros fail here as well as none or one. The scale is already written by then, but
    // `takeApartFlat` overwrites it.
    if (std::count(scale, scale + 3, 0) != 2)
        return false;
    auto side = std::max_element(scale, scale + 3) - scale;
    ZDRVector3 sides[3], axis;
    ZDRMatrix4x4GetAxis(matrix, &sides[0], &sides[1], &sides[2]);
    (&axis.x)[side] = 1;
    ZDRQuaternionGetRotationBetweenVectors(&parts->quaternion, axis, sides[side]);
    // A side that points against its axis is taken as a negative scale, not as a half turn. With
    // an x side of (-2, 0, 0) and no others, the result is no rotation and a scale of (-2, 0, 0).
    if (parts->quaternion == ZDRQuaternion()) { // it is turned over
        ZDRQuaternionMakeIdentity(&parts->quaternion);
        scale[side] = -scale[side];
    }
    return true;
}

// A side without a length stands on the two others. Where these don't tell, either, nothing is
// turned.
static void takeApartFlat(const ZDRMatrix4x4& matrix, ZDRTransforms::Parts* parts)
{
    ZDRMatrix4x4 whole = matrix;
    ZDRVector3 sides[3];
    ZDRMatrix4x4GetAxis(matrix, &sides[0], &sides[1], &sides[2]);
    for (int i = 0; i < 3; i++) {
        ZDRVector3 side;
        // The cyclic order keeps the sides right-handed: x = y × z, y = z × x, z = x × y. The
        // product is used only where the side itself is zero.
        ZDRVector3CrossProduct(sides[(i + 1) % 3], sides[(i + 2) % 3], &side);
        if (sides[i] == ZDRVector3())
            std::copy_n(&side.x, 3, &whole.m[4 * i]);
    }
    ZDRMatrix4x4GetAffineTransforms(whole, nullptr, &parts->quaternion, nullptr);
    // The scale comes from the original matrix, not from the completed one. For x = (2, 0, 0), y =
    // (0, 3, 0) and no z, the filled-in z is (0, 0, 6), but the scale has to stay (2, 3, 0), or
    // the flat side would gain a thickness.
    ZDRMatrix4x4GetScale(matrix, &parts->scale);
}

// Takes scale and quaternion out of the matrix if that is the only form that holds. Without a
// valid matrix there is nothing to do, since the scale and some form of the rotation must then
// hold already. The general way is tried first, then a single remaining side, then a flat or
// wholly collapsed matrix.
static void updateDecomposition(ZDRTransforms* t)
{
    if (!(t->flags & kZDRTransformsMatrixValid) || (t->flags & kZDRTransformsScaleValid))
        return;
    ZDRTransforms::Parts* parts = ZDRTransformsGetParts(t);
    *parts = {};
    if (!ZDRMatrix4x4GetAffineTransforms(t->matrix, nullptr, &parts->quaternion, &parts->scale)
        && !takeApartLine(t->matrix, parts))
        takeApartFlat(t->matrix, parts);
    // The flags are written directly because the pose is the same as before: cached answers stay
    // good and no observer needs to hear of it. Axis and angle and Euler angles were reset above,
    // so their bits must go.
    t->flags = uint16_t(
        (t->flags & ~kDecomposedForms) | kZDRTransformsScaleValid | kZDRTransformsQuaternionValid);
}

static void updateQuaternion(ZDRTransforms* t)
{
    if (t->flags & kZDRTransformsQuaternionValid)
        return;
    // If only the matrix holds, this already yields the quaternion; hence the second look at the
    // flag. Otherwise it comes from the one form in which the rotation was last written.
    updateDecomposition(t);
    if (t->flags & kZDRTransformsQuaternionValid)
        return;
    ZDRTransforms::Parts* parts = ZDRTransformsGetParts(t);
    if (t->flags & kZDRTransformsEulerValid) {
        auto [x, y, z] = parts->euler;
        ZDRQuaternionMakeEuler(&parts->quaternion, x, y, z);
    } else if (t->flags & kZDRTransformsAxisAngleValid) {
        ZDRQuaternionMakeAxisAngle(&parts->quaternion, parts->axisAngle);
    } else {
        // No form of the rotation holds. The bit stays clear, so the next request comes here
        // again, and the quaternion keeps its old numbers.
        ZDRLogErr("_updateQuaternionRotationIfNeeded: inconsistent transform");
        return;
    }
    t->flags |= kZDRTransformsQuaternionValid;
}

// The member stays as it is: an animation may write one number of it at a time.
static ZDRQuaternion unitQuaternion(const ZDRTransforms::Parts* parts)
{
    // The formulas of the matrix describe a pure rotation only for a quaternion of length 1, while
    // setters store whatever they are given. A copy is normalized each time.
    ZDRQuaternion quaternion = parts->quaternion;
    ZDRQuaternionNormalize(&quaternion);
    return quaternion;
}

static void updateAxisAngle(ZDRTransforms* t)
{
    if (t->flags & kZDRTransformsAxisAngleValid)
        return;
    updateQuaternion(t);
    ZDRTransforms::Parts* parts = ZDRTransformsGetParts(t);
    ZDRQuaternionGetAxisAngle(unitQuaternion(parts), &parts->axisAngle);
    t->flags |= kZDRTransformsAxisAngleValid;
}

static void updateEuler(ZDRTransforms* t)
{
    if (t->flags & kZDRTransformsEulerValid)
        return;
    updateQuaternion(t);
    ZDRTransforms::Parts* parts = ZDRTransformsGetParts(t);
    ZDRQuaternionGetEuler(parts->quaternion, &parts->euler);
    t->flags |= kZDRTransformsEulerValid;
}

// Writes the rotation and the scale; the position is there already.
static void updateMatrix(ZDRTransforms* t)
{
    // Builds the matrix from quaternion and scale, one scaled side per group of four numbers. For
    // a quarter turn about z, z and w are both √½: m[0] = sx · (1 - 2 · ½) = 0 and m[1] = 2 · sx ·
    // ½ = sx, so the x side becomes (0, sx, 0). The fourth numbers are set to 0, 0, 0 and 1, so
    // anything else that an earlier matrix had there is gone.
    if (t->flags & kZDRTransformsMatrixValid)
        return;
    updateQuaternion(t);
    const ZDRTransforms::Parts* parts = ZDRTransformsGetParts(t);
    auto [x, y, z, w] = unitQuaternion(parts);
    auto [sx, sy, sz] = parts->scale;
    double* m = t->matrix.m;
    m[0] = sx * (1 - 2 * (y * y + z * z));
    m[1] = 2 * sx * (x * y + w * z);
    m[2] = 2 * sx * (x * z - w * y);
    m[3] = 0;
    m[4] = 2 * sy * (x * y - w * z);
    m[5] = sy * (1 - 2 * (x * x + z * z));
    m[6] = 2 * sy * (y * z + w * x);
    m[7] = 0;
    m[8] = 2 * sz * (x * z + w * y);
    m[9] = 2 * sz * (y * z - w * x);
    m[10] = sz * (1 - 2 * (x * x + y * y));
    m[11] = 0;
    m[15] = 1;
    // The parts stay valid next to the matrix; both now describe the same pose.
    t->flags |= kZDRTransformsMatrixValid;
}

static void updateEffectiveMatrix(ZDRTransforms* t)
{
    if (t->flags & kZDRTransformsEffectiveMatrixValid)
        return;
    ZDRMatrix4x4 inverse = kZDRMatrix4x4Identity; // holds for a pivot without one
    // The pivot's inverse comes first and the shown pose second; the order matters as soon as one
    // of them turns or scales. With a pivot at (1, 0, 0) and a position of (5, 0, 0), both
    // unturned, the result lies at (4, 0, 0).
    ZDRMatrix4x4Invert(ZDRTransformsGetTransformMatrix(t->pivot->transforms), &inverse);
    ZDRMatrix4x4Mult(inverse, ZDRTransformsGetTransformMatrix(ZDRTransformsGetShown(t)),
        &t->pivot->effectiveMatrix);
    t->flags |= kZDRTransformsEffectiveMatrixValid;
}

// Creation and copies

uint32_t ZDRTransformsGetTypeID()
{
    return ZDRTypeRegister(kZDRTransformsContextClass);
}

HBRef<ZDRTransforms> ZDRTransformsCreate()
{
    return HBCreate<ZDRTransforms>();
}

HBRef<ZDRTransforms> ZDRTransformsCreateCopy(const ZDRTransforms* transforms)
{
    auto copy = ZDRTransformsCreate();
    ZDRTransformsCopy(transforms, copy);
    return copy;
}

static void disownPivot(ZDRTransforms* transforms)
{
    // The pivot may meanwhile have been given to other transforms, which then are its observer;
    // their link must not be cut.
    if (transforms->pivot && transforms->pivot->transforms->observer == transforms)
        transforms->pivot->transforms->observer = nullptr;
}

// Without telling the observer.
static void replacePivot(ZDRTransforms* transforms, HBRef<ZDRTransforms> pivot)
{
    // The old pivot is let go first. If the same object is set again, its observer is cleared here
    // and set anew below, which would fail in the opposite order.
    disownPivot(transforms);
    if (pivot) {
        pivot->observer = transforms;
        transforms->pivot =
            std::make_unique<ZDRTransforms::Pivot>(std::move(pivot), kZDRMatrix4x4Identity);
    } else {
        transforms->pivot = nullptr;
    }
    // The new effective matrix starts as identity but counts as outdated, so it is computed on the
    // first request.
    setFlags(transforms, 0, 0);
}

// Copies the pose, the parts and the mark for not animatable. Observer and constraints of the
// destination remain its own, and the observer isn't told.
void ZDRTransformsCopy(const ZDRTransforms* source, ZDRTransforms* destination)
{
    static constexpr uint16_t copied =
        kZDRTransformsMatrixValid | kDecomposedForms | kZDRTransformsNotAnimatable;
    setFlags(destination, copied, source->flags & copied);
    // Copied even when its bit is clear, because the position is in it.
    destination->matrix = source->matrix;
    if (source->parts || destination->parts)
        *ZDRTransformsGetParts(destination) =
            source->parts ? *source->parts : ZDRTransforms::Parts();
    // The pivot is copied too, not shared: a pivot has room for one observer only.
    replacePivot(
        destination, source->pivot ? ZDRTransformsCreateCopy(source->pivot->transforms) : nullptr);
}

// Others may still hold the pivot or the constrained transforms. Their way back to this object has
// to be cut, or their next change would be reported to freed memory.
static void finalize(HBObject* object)
{
    auto transforms = static_cast<ZDRTransforms*>(object);
    disownPivot(transforms);
    if (transforms->constrained)
        transforms->constrained->transforms->observer = nullptr;
}

// Setters

void ZDRTransformsResetToIdentity(ZDRTransforms* transforms)
{
    replacePivot(transforms, nullptr);
    transforms->matrix = kZDRMatrix4x4Identity;
    if (transforms->parts)
        *transforms->parts = {};
    // Scale and quaternion are declared valid whether or not parts exist. This rests on newly made
    // `Parts` standing for no scaling and no turn.
    setFlags(transforms, kDecomposedForms,
        kZDRTransformsMatrixValid | kZDRTransformsScaleValid | kZDRTransformsQuaternionValid
            | kZDRTransformsIdentity | kZDRTransformsIdentityValid);
    tellObserver(transforms);
}

// Writes the numbers only; clearing flags and telling the observer is left to the callers.
static void setPosition(ZDRTransforms* transforms, const ZDRVector3& position)
{
    transforms->matrix.m[12] = position.x;
    transforms->matrix.m[13] = position.y;
    transforms->matrix.m[14] = position.z;
}

// Scale and rotation are both replaced, so unlike in the setters of a single part nothing has to
// be saved from the matrix first.
void ZDRTransformsMakeWithAffineTransforms(ZDRTransforms* transforms, const ZDRVector3& position,
    const ZDRQuaternion& quaternion, const ZDRVector3& scale)
{
    setPosition(transforms, position);
    ZDRTransforms::Parts* parts = ZDRTransformsGetParts(transforms);
    parts->quaternion = quaternion;
    parts->scale = scale;
    setFlags(transforms, kZDRTransformsMatrixValid | kDecomposedForms,
        kZDRTransformsScaleValid | kZDRTransformsQuaternionValid);
    tellObserver(transforms);
}

void ZDRTransformsSetTransformMatrix(ZDRTransforms* transforms, const ZDRMatrix4x4& matrix)
{
    transforms->matrix = matrix;
    setFlags(transforms, kDecomposedForms, kZDRTransformsMatrixValid);
    tellObserver(transforms);
}

// Unlike `ZDRTransformsSetTransformMatrix`, this keeps the parts that are valid. The caller must
// make sure that they describe the same pose as the matrix, since the getters go on returning them
// unchanged.
void ZDRTransformsSetMatrixOfParts(ZDRTransforms* transforms, const ZDRMatrix4x4& matrix)
{
    transforms->matrix = matrix;
    setFlags(transforms, 0, kZDRTransformsMatrixValid);
    tellObserver(transforms);
}

void ZDRTransformsSetPosition(ZDRTransforms* transforms, const ZDRVector3& position)
{
    setPosition(transforms, position);
    setFlags(transforms, 0, 0);
    tellObserver(transforms);
}

void ZDRTransformsSetScale(ZDRTransforms* transforms, const ZDRVector3& scale)
{
    // Must come before the matrix is declared outdated. If only a matrix was set, the rotation
    // exists nowhere else and would be lost with it.
    updateDecomposition(transforms);
    ZDRTransformsGetParts(transforms)->scale = scale;
    setFlags(transforms, kZDRTransformsMatrixValid, 0);
    tellObserver(transforms);
}

// One form of the rotation has been written after the decomposition was up to date.
static void rotationDidChange(ZDRTransforms* transforms, uint16_t validForm)
{
    // The new form outdates the two others and the matrix, but not the scale.
    setFlags(transforms, kZDRTransformsMatrixValid | kRotationForms, validForm);
    tellObserver(transforms);
}

void ZDRTransformsSetQuaternionRotation(ZDRTransforms* transforms, const ZDRQuaternion& rotation)
{
    // Here it is the scale that has to be saved from the matrix; the rotation found along with it
    // is overwritten at once. The same holds for the two setters below.
    updateDecomposition(transforms);
    ZDRTransformsGetParts(transforms)->quaternion = rotation;
    rotationDidChange(transforms, kZDRTransformsQuaternionValid);
}

void ZDRTransformsSetAxisAngleRotation(ZDRTransforms* transforms, const ZDRVector4& rotation)
{
    updateDecomposition(transforms);
    ZDRTransformsGetParts(transforms)->axisAngle = rotation;
    rotationDidChange(transforms, kZDRTransformsAxisAngleValid);
}

void ZDRTransformsSetEulerRotation(ZDRTransforms* transforms, const ZDRVector3& angles)
{
    updateDecomposition(transforms);
    ZDRTransformsGetParts(transforms)->euler = angles;
    rotationDidChange(transforms, kZDRTransformsEulerValid);
}

// Getters

const ZDRMatrix4x4& ZDRTransformsGetTransformMatrix(ZDRTransforms* transforms)
{
    // This is the transforms' own pose, without pivot and constraints; `ZDRTransformsGetMatrix`
    // includes both.
    updateMatrix(transforms);
    return transforms->matrix;
}

const ZDRMatrix4x4& ZDRTransformsGetMatrix(ZDRTransforms* transforms)
{
    if (!transforms->pivot)
        return ZDRTransformsGetTransformMatrix(ZDRTransformsGetShown(transforms));
    updateEffectiveMatrix(transforms);
    return transforms->pivot->effectiveMatrix;
}

void ZDRTransformsGetPosition(const ZDRTransforms* transforms, ZDRVector3* position)
{
    // Needs no update, which is why the transforms can be const here.
    ZDRMatrix4x4GetTranslation(transforms->matrix, position);
}

const ZDRVector3& ZDRTransformsGetScale(ZDRTransforms* transforms)
{
    updateDecomposition(transforms);
    return ZDRTransformsGetParts(transforms)->scale;
}

const ZDRQuaternion& ZDRTransformsGetQuaternionRotation(ZDRTransforms* transforms)
{
    updateQuaternion(transforms);
    return ZDRTransformsGetParts(transforms)->quaternion;
}

const ZDRVector4& ZDRTransformsGetAxisAngleRotation(ZDRTransforms* transforms)
{
    updateAxisAngle(transforms);
    return ZDRTransformsGetParts(transforms)->axisAngle;
}

const ZDRVector3& ZDRTransformsGetEulerRotation(ZDRTransforms* transforms)
{
    updateEuler(transforms);
    return ZDRTransformsGetParts(transforms)->euler;
}

// The answer is kept in one bit and its validity in another. It is about the matrix with the
// pivot: a position of (1, 0, 0) with a pivot at (1, 0, 0) counts as identity. Constrained
// transforms don't, wherever they are at the moment.
bool ZDRTransformsIsIdentity(ZDRTransforms* transforms)
{
    if (!(transforms->flags & kZDRTransformsIdentityValid)) {
        bool identity = !ZDRTransformsAreConstrained(transforms)
            && ZDRMatrix4x4IsIdentity(ZDRTransformsGetMatrix(transforms));
        transforms->flags = uint16_t((transforms->flags & ~kZDRTransformsIdentity)
            | (identity ? kZDRTransformsIdentity : 0) | kZDRTransformsIdentityValid);
    }
    return transforms->flags & kZDRTransformsIdentity;
}

// Whether the matrix leads to the same axis and angle, also in the single precision of archives. It
// may lead to the opposite axis, with the rest of the full turn.
static bool turnIsInMatrix(const ZDRTransforms* transforms)
{
    static constexpr double kTiny = 1e-6, kNear = 1e-4;
    // Unless the rotation is at hand as axis and angle, there is no particular turn that could be
    // lost.
    if (!transforms->parts || !(transforms->flags & kZDRTransformsAxisAngleValid))
        return true;
    auto [x, y, z, angle] = transforms->parts->axisAngle;
    ZDRVector3 axis{x, y, z};
    // An axis without a length has no direction to compare.
    if (ZDRVector3Length(axis) < kTiny)
        return true;
    ZDRVector3Normalize(&axis);

    // Reads the matrix as it is, so the caller has to bring it up to date first. Each number goes
    // through float to see what would be left of the turn after archiving.
    ZDRMatrix4x4 matrix = transforms->matrix;
    for (double& number : matrix.m)
        number = float(number);
    ZDRQuaternion rotation;
    ZDRVector4 found;
    ZDRMatrix4x4GetAffineTransforms(matrix, nullptr, &rotation, nullptr);
    ZDRQuaternionNormalize(&rotation);
    ZDRQuaternionGetAxisAngle(rotation, &found);
    // A turn of more than a full circle fails here, since a matrix can't tell it from the shorter
    // one.
    return ZDRVector3Length(ZDRVector3{found.x, found.y, found.z} - axis) < kNear
        && std::abs(found.w - angle) < kNear;
}

// Tells whether the matrix alone is enough to get the parts back. It isn't if it can't be taken
// apart, if the turn comes out differently, or if the signs of the scale are mixed.
bool ZDRTransformsPartsAreInMatrix(ZDRTransforms* transforms)
{
    if (!transforms->parts && ZDRTransformsIsIdentity(transforms))
        return true; // as in all new nodes
    const ZDRMatrix4x4& matrix = ZDRTransformsGetTransformMatrix(transforms);
    if (!ZDRMatrix4x4GetAffineTransforms(matrix, nullptr, nullptr, nullptr)
        || !turnIsInMatrix(transforms))
        return false;
    if (!transforms->parts || !(transforms->flags & kZDRTransformsScaleValid))
        return true;
    auto [x, y, z] = transforms->parts->scale;
    // A matrix doesn't show which sides were negative: a scale of (-1, -1, 1) looks just like a
    // half turn about z. Hence (2, 3, 4) and (-2, -3, -4) pass, while (-2, 3, 4) doesn't.
    return (x < 0) == (y < 0) && (y < 0) == (z < 0);
}

// The pivot

bool ZDRTransformsHasPivot(const ZDRTransforms* transforms)
{
    return transforms->pivot != nullptr;
}

// The given object itself becomes the pivot, not a copy, so changing it later changes these
// transforms. Null removes the pivot.
void ZDRTransformsSetPivot(ZDRTransforms* transforms, ZDRTransforms* pivot)
{
    replacePivot(transforms, pivot);
    tellObserver(transforms);
}

void ZDRTransformsResetPivot(ZDRTransforms* transforms)
{
    replacePivot(transforms, nullptr);
    // The parts are saved before the matrix is given up. It is then rebuilt from them, so whatever
    // scale and rotation can't express, such as a shear, disappears with the pivot.
    updateDecomposition(transforms);
    setFlags(transforms, kZDRTransformsMatrixValid, 0);
    tellObserver(transforms);
}

// A pivot made here changes nothing about the pose, so the observer isn't told. The setters below
// then write to the pivot, whose own report comes back to these transforms and goes on from there
// to their observer.
ZDRTransforms* ZDRTransformsSetupPivotIfNeeded(ZDRTransforms* transforms)
{
    if (!transforms->pivot)
        replacePivot(transforms, ZDRTransformsCreate());
    return transforms->pivot->transforms;
}

void ZDRTransformsSetPivotMatrix(ZDRTransforms* transforms, const ZDRMatrix4x4& matrix)
{
    ZDRTransformsSetTransformMatrix(ZDRTransformsSetupPivotIfNeeded(transforms), matrix);
}

void ZDRTransformsSetPivotPosition(ZDRTransforms* transforms, const ZDRVector3& position)
{
    ZDRTransformsSetPosition(ZDRTransformsSetupPivotIfNeeded(transforms), position);
}

void ZDRTransformsSetPivotQuaternionRotation(
    ZDRTransforms* transforms, const ZDRQuaternion& rotation)
{
    ZDRTransformsSetQuaternionRotation(ZDRTransformsSetupPivotIfNeeded(transforms), rotation);
}

void ZDRTransformsSetPivotScale(ZDRTransforms* transforms, const ZDRVector3& scale)
{
    ZDRTransformsSetScale(ZDRTransformsSetupPivotIfNeeded(transforms), scale);
}

// Null means that there is no pivot; the position below is zero in that case.
const ZDRMatrix4x4* ZDRTransformsGetPivotMatrix(ZDRTransforms* transforms)
{
    return transforms->pivot ? &ZDRTransformsGetTransformMatrix(transforms->pivot->transforms)
                             : nullptr;
}

void ZDRTransformsGetPivotPosition(ZDRVector3* position, const ZDRTransforms* transforms)
{
    *position = {};
    if (transforms->pivot)
        ZDRTransformsGetPosition(transforms->pivot->transforms, position);
}

const ZDRVector3* ZDRTransformsGetPivotScale(ZDRTransforms* transforms)
{
    return transforms->pivot ? &ZDRTransformsGetScale(transforms->pivot->transforms) : nullptr;
}

bool ZDRTransformsPivotIsIdentity(ZDRTransforms* transforms)
{
    return !transforms->pivot || ZDRTransformsIsIdentity(transforms->pivot->transforms);
}

// Constraints

ZDRTransforms* ZDRTransformsGetConstrained(ZDRTransforms* transforms)
{
    // Made on first need and kept afterwards, also across `ZDRTransformsEndConstraints`. Being its
    // observer, these transforms learn of each change that a setter makes to it.
    if (!transforms->constrained) {
        transforms->constrained = std::make_unique<ZDRTransforms::Constrained>(
            ZDRTransformsCreate(), kZDRMatrix4x4Identity);
        transforms->constrained->transforms->observer = transforms;
    }
    return transforms->constrained->transforms;
}

void ZDRTransformsBeginConstraints(ZDRTransforms* transforms)
{
    ZDRTransforms* constrained = ZDRTransformsGetConstrained(transforms);
    // Constraints start from the transforms' own pose, with no difference to it yet. `start`
    // remembers the pose from which the constrained one departs.
    constrained->matrix = transforms->constrained->start =
        ZDRTransformsGetTransformMatrix(transforms);
    setFlags(constrained, kDecomposedForms, kZDRTransformsMatrixValid);
    // The shown pose has just been written. Its bit has to be passed in `set`, as `setFlags` would
    // otherwise clear it.
    setFlags(transforms, 0, kZDRTransformsConstrained | kZDRTransformsShownAreValid);
    tellObserver(transforms);
}

void ZDRTransformsEndConstraints(ZDRTransforms* transforms)
{
    if (!ZDRTransformsAreConstrained(transforms))
        return;
    setFlags(transforms, kZDRTransformsConstrained, 0);
    tellObserver(transforms);
}

bool ZDRTransformsAreConstrained(const ZDRTransforms* transforms)
{
    return transforms->flags & kZDRTransformsConstrained;
}

// Gives the pose to display: the own one, or while constrained the one that constraints have
// moved. If the own pose has changed since, the constraints' effect is carried over. With a start
// at 0, a shown pose at x = 2 and an own pose now at x = 5, the difference is 2 and the shown pose
// moves to x = 7.
ZDRTransforms* ZDRTransformsGetShown(ZDRTransforms* transforms)
{
    if (!ZDRTransformsAreConstrained(transforms))
        return transforms;
    auto& [shown, start] = *transforms->constrained;
    if (!(transforms->flags & kZDRTransformsShownAreValid)) {
        ZDRMatrix4x4 difference =
            ZDRTransformsGetDifference(start, ZDRTransformsGetTransformMatrix(shown));
        // Only now may `start` be replaced; the difference above is measured from the old one.
        start = ZDRTransformsGetTransformMatrix(transforms);
        shown->matrix = ZDRTransformsAddDifference(start, difference);
        // Flags are set without a report, since a report from inside a getter would look like
        // another change.
        setFlags(shown, kDecomposedForms, kZDRTransformsMatrixValid);
        transforms->flags |= kZDRTransformsShownAreValid;
    }
    return shown;
}

static ZDRMatrix4x4 movedTo(ZDRMatrix4x4 matrix, const ZDRVector3& position)
{
    matrix.m[12] = position.x;
    matrix.m[13] = position.y;
    matrix.m[14] = position.z;
    return matrix;
}

// Positions are kept apart from turn and scale: the position of the result is simply the way from
// one to the other, and the rest is `to` times the inverse of `from`. From a scale of 2 to one of
// 6 that gives 3.
ZDRMatrix4x4 ZDRTransformsGetDifference(const ZDRMatrix4x4& from, const ZDRMatrix4x4& to)
{
    ZDRVector3 start, end;
    ZDRMatrix4x4GetTranslation(from, &start);
    ZDRMatrix4x4GetTranslation(to, &end);
    ZDRMatrix4x4 inverse, difference = kZDRMatrix4x4Identity; // holds for a pose without a size
    if (ZDRMatrix4x4Invert(movedTo(from, {}), &inverse))
        ZDRMatrix4x4Mult(movedTo(to, {}), inverse, &difference);
    return movedTo(difference, end - start);
}

// The counterpart of `ZDRTransformsGetDifference`, with the operands in matching order: adding the
// difference to the pose it was measured from leads to the other pose, if the first could be
// inverted. A difference of 3 in scale turns 5 into 15.
ZDRMatrix4x4 ZDRTransformsAddDifference(const ZDRMatrix4x4& pose, const ZDRMatrix4x4& difference)
{
    ZDRVector3 start, way;
    ZDRMatrix4x4GetTranslation(pose, &start);
    ZDRMatrix4x4GetTranslation(difference, &way);
    ZDRMatrix4x4 result;
    ZDRMatrix4x4Mult(movedTo(difference, {}), movedTo(pose, {}), &result);
    return movedTo(result, start + way);
}

void ZDRTransformsSetParent(ZDRTransforms* transforms, HBObject* observer)
{
    transforms->observer = observer;
}

HBObject* ZDRTransformsGetParent(const ZDRTransforms* transforms)
{
    return transforms->observer;
}

void ZDRTransformsSetSourceIsNotAnimatable(ZDRTransforms* transforms, bool flag)
{
    // Written without `setFlags`, because the mark has no influence on the pose and the cached
    // answers stay good.
    transforms->flags = uint16_t((transforms->flags & ~kZDRTransformsNotAnimatable)
        | (flag ? kZDRTransformsNotAnimatable : 0));
}

bool ZDRTransformsGetSourceIsNotAnimatable(const ZDRTransforms* transforms)
{
    return transforms->flags & kZDRTransformsNotAnimatable;
}

// Members by address

double* ZDRTransformGetPositionVirtualAddress(ZDRTransforms* transforms, int index)
{
    // `index` runs from 0 to 2. Writing through the address touches no flags, so the change has to
    // be reported by `valueDidChange`.
    return &transforms->matrix.m[12 + index];
}

int ZDRTransformGetIndexOfPositionVirtualAddress(
    const ZDRTransforms* transforms, const void* address)
{
    for (int i = 0; i < 3; i++) {
        if (address == &transforms->matrix.m[12 + i])
            return i;
    }
    return -1;
}

// Finds out whether an address lies in the pivot object or in its separately allocated parts. The
// address of the pivot object itself counts too; that is how its own reports arrive.
static ZDRTransforms* pivotAt(ZDRTransforms* transforms, const void* address)
{
    ZDRTransforms* pivot = transforms->pivot ? transforms->pivot->transforms.get() : nullptr;
    bool isThere = pivot
        && (ZDRMemberHolds(*pivot, address)
            || (pivot->parts && ZDRMemberHolds(*pivot->parts, address)));
    return isThere ? pivot : nullptr;
}

// Which form an address belongs to, as the flag that says that it is up to date; 0 for others.
static uint16_t formAt(const ZDRTransforms* t, const void* address)
{
    // The position lies in the matrix as well, so callers that treat it differently have to ask
    // for it first.
    if (ZDRMemberHolds(t->matrix, address))
        return kZDRTransformsMatrixValid;
    const ZDRTransforms::Parts* parts = t->parts.get();
    if (!parts || !ZDRMemberHolds(*parts, address))
        return 0;
    if (ZDRMemberHolds(parts->scale, address))
        return kZDRTransformsScaleValid;
    if (ZDRMemberHolds(parts->quaternion, address))
        return kZDRTransformsQuaternionValid;
    // Whatever lies in the parts but in none of the three members before counts as Euler angles.
    return ZDRMemberHolds(parts->axisAngle, address) ? kZDRTransformsAxisAngleValid
                                                     : kZDRTransformsEulerValid;
}

static void valueDidChange(HBObject* object, const void* address)
{
    auto t = static_cast<ZDRTransforms*>(object);
    ZDRTransforms* pivot = pivotAt(t, address);
    // A member of the pivot outdates other forms in the pivot, not here. The inner call sees to
    // that and reports to these transforms with the pivot's own address, which then takes the path
    // below. Going on without returning would handle the change twice.
    if (pivot && address != pivot) {
        valueDidChange(pivot, address); // which comes back with the pivot itself
        return;
    }
    uint16_t form = formAt(t, address);
    // What the change outdates depends on the member. A constrained pose that was just written is
    // itself the shown one and stays valid. Pivot and position touch only the derived answers. A
    // matrix outdates all parts, a form of the rotation outdates the matrix and the two other
    // forms, and a scale only the matrix.
    if (t->constrained && address == t->constrained->transforms)
        setFlags(t, 0, kZDRTransformsShownAreValid);
    else if (pivot || ZDRTransformGetIndexOfPositionVirtualAddress(t, address) >= 0)
        setFlags(t, 0, 0);
    else if (form == kZDRTransformsMatrixValid)
        setFlags(t, kDecomposedForms, form);
    else if (form & kRotationForms)
        setFlags(t, kZDRTransformsMatrixValid | kRotationForms, form);
    else
        setFlags(t, kZDRTransformsMatrixValid, 0);
    tellObserver(t);
}

// A member may be written or read in part: the rest of it must be up to date.
static void prepareMember(ZDRTransforms* t, const void* address)
{
    uint16_t form = formAt(t, address);
    if (form == kZDRTransformsMatrixValid) {
        updateMatrix(t);
        return;
    }
    // Also needed when only the scale is written: the matrix is outdated afterwards, and the
    // rotation must have been taken out of it by then.
    updateDecomposition(t);
    if (form == kZDRTransformsAxisAngleValid)
        updateAxisAngle(t);
    else if (form == kZDRTransformsQuaternionValid)
        updateQuaternion(t);
    else if (form == kZDRTransformsEulerValid)
        updateEuler(t);
}

static void setValue(HBObject* object, void* address, const void* bytes, int64_t length)
{
    auto transforms = static_cast<ZDRTransforms*>(object);
    if (ZDRTransformGetIndexOfPositionVirtualAddress(transforms, address) >= 0) {
        // What most animations write. It is always up to date, and no other form changes with it.
        std::memcpy(address, bytes, size_t(length));
        setFlags(transforms, 0, 0);
        tellObserver(transforms);
        return;
    }
    // The order matters. Bringing the member up to date after the copy could overwrite the new
    // bytes, and reporting before it would mark old bytes as valid.
    ZDRTransforms* pivot = pivotAt(transforms, address);
    prepareMember(pivot ? pivot : transforms, address);
    std::memcpy(address, bytes, size_t(length));
    valueDidChange(transforms, address);
}

static void getValue(HBObject* object, const void* address, void* bytes, int64_t length)
{
    auto transforms = static_cast<ZDRTransforms*>(object);
    ZDRTransforms* pivot = pivotAt(transforms, address);
    prepareMember(pivot ? pivot : transforms, address);
    std::memcpy(bytes, address, size_t(length));
}

static int32_t getValueSharedGroup(HBObject* object, const void* address)
{
    // 1 for addresses in the matrix or the parts of these transforms, 0 for others, such as those
    // in the pivot.
    return formAt(static_cast<ZDRTransforms*>(object), address) != 0;
}

static bool valuesAreLinked(HBObject* object, const void* a, const void* b)
{
    enum Member { None, Rows, Position, Scale, Rotation };
    auto t = static_cast<ZDRTransforms*>(object);
    auto memberAt = [t](const void* address) {
        // The start of the matrix falls in here, and it stands for the whole matrix as well as for
        // its first number. Such an address is therefore linked with everything, the position
        // included.
        if (address >= &t->matrix && address < &t->matrix.m[12])
            return Rows;
        if (ZDRTransformGetIndexOfPositionVirtualAddress(t, address) >= 0)
            return Position;
        uint16_t form = formAt(t, address);
        if (form == kZDRTransformsScaleValid)
            return Scale;
        return form & kRotationForms ? Rotation : None;
    };
    Member first = memberAt(a), second = memberAt(b);
    // Quaternion and Euler angles are linked, being the same rotation; scale and position aren't,
    // as each can be written without changing the other.
    return first == Rows || second == Rows || (first == second && first != None);
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto t = static_cast<ZDRTransforms*>(object);
    // Allocates the parts if there are none, so that their members have addresses to list.
    const ZDRTransforms::Parts* parts = ZDRTransformsGetParts(t);
    auto own = ZDRInstanceVariablesCreate({
        {"matrix"_hb, kZDRBaseTypeMatrix4x4, &t->matrix},
        {"scale"_hb, kZDRBaseTypeVector3, &parts->scale},
        {"quaternion"_hb, kZDRBaseTypeVector4, &parts->quaternion, kZDRTypeSemanticQuaternion},
        {"axisAngle"_hb, kZDRBaseTypeVector4, &parts->axisAngle, kZDRTypeSemanticAxisAngle},
        {"euler"_hb, kZDRBaseTypeVector3, &parts->euler},
    });
    if (!t->pivot)
        return own;
    auto pivot = ZDRInstanceVariablesCreate({
        {"pivot"_hb, kZDRBaseTypePtr, t->pivot->transforms.get(), kZDRTypeSemanticObject},
        {"pivot_combinedMatrix"_hb, kZDRBaseTypeMatrix4x4, &t->pivot->effectiveMatrix},
    });
    auto all = HBArrayCreateMutableCopy(own);
    all->appendArray(pivot);
    return all;
}

static HBRef<HBObject> createCopy(HBObject* object)
{
    return ZDRTransformsCreateCopy(static_cast<ZDRTransforms*>(object));
}

static void* getAddressInCopy(HBObject* object, HBObject* copy, const void* address)
{
    // Carries the byte offset within one object over to another of the same type.
    auto sameIn = [address](const auto& original, auto* other) {
        auto offset = static_cast<const char*>(address) - reinterpret_cast<const char*>(&original);
        return reinterpret_cast<char*>(other) + offset;
    };
    auto transforms = static_cast<const ZDRTransforms*>(object);
    auto copied = static_cast<ZDRTransforms*>(copy);
    // Parts are an allocation of their own, so their offset has to be taken from their own start.
    // The address must lie in the parts or in the object itself.
    if (transforms->parts && ZDRMemberHolds(*transforms->parts, address))
        return sameIn(*transforms->parts, ZDRTransformsGetParts(copied));
    return sameIn(*transforms, copied);
}

static constexpr ZDRProtocolWords protocols{
    .setValue = setValue,
    .getValue = getValue,
    .getValueSharedGroup = getValueSharedGroup,
    .valuesAreLinked = valuesAreLinked,
    .valueDidChange = valueDidChange,
    .resolveModelPath = ZDRTransformsResolveModelPath,
    .copyInstanceVariables = copyInstanceVariables,
    .initWithPropertyList = ZDRTransformsInitWithPropertyList,
    .copyPropertyList = ZDRTransformsCopyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
    .createCopy = createCopy,
    .getAddressInCopy = getAddressInCopy,
};

constinit HBClass kZDRTransformsContextClass{
    .name = "ZDRTransforms",
    .create = HBCreateInstance<ZDRTransforms>,
    .finalize = finalize,
    .protocols = &protocols,
};

// Bounding volumes

void ZDRTransformBoundingSphere(
    const ZDRSphere& sphere, ZDRTransforms* transforms, ZDRSphere* result)
{
    auto [x, y, z] = ZDRTransformsGetScale(ZDRTransformsGetShown(transforms));
    // The result is a sphere again and has room for one factor only, so the greatest is taken,
    // without its sign. A scale of (1, -3, 2) turns a radius of 2 into 6.
    float factor = float(std::max({std::fabs(x), std::fabs(y), std::fabs(z)}));
    ZDRVector3 center;
    ZDRVector3MultMatrix4x4(sphere.center, ZDRTransformsGetMatrix(transforms), &center);
    *result = {center, sphere.radius * factor};
}

void ZDRTransformBoundingBox(const ZDRVector3& minimum, const ZDRVector3& maximum,
    ZDRVector3* resultMinimum, ZDRVector3* resultMaximum, const ZDRMatrix4x4& matrix)
{
    ZDRAABB box;
    // The extrema are read before any result is written, so the results may point to the same
    // vectors.
    ZDRAABBCreateFromExtrema(&box, minimum, maximum);
    ZDRAABBXFormMatrix4x4(box, matrix, &box);
    ZDRAABBGetExtrema(box, resultMinimum, resultMaximum);
}

int ZDRGetBoundingSphereRelativePositionAgainstFrustum(
    const ZDRSphere& sphere, ZDRTransforms* transforms, const ZDRPlane* planes, int* hint)
{
    ZDRSphere moved;
    ZDRTransformBoundingSphere(sphere, transforms, &moved);
    double nearest = FLT_MAX;
    // The plane that last shut a sphere out is tried first, as it often does so again. A hint of 4
    // gives the order 4, 5, 0, 1, 2, 3; it has to start out between 0 and 5.
    int first = hint ? *hint : 0;
    for (int i = 0; i < 6; i++) {
        int index = (first + i) % 6;
        const ZDRPlane& plane = planes[index];
        float distance = float(ZDRVector3Dot(plane.normal(), moved.center) + plane.d);
        // Being wholly behind one plane, or touching it from there, settles the matter. The
        // normals must point inwards and have length 1, or the distance can't be compared with the
        // radius.
        if (-moved.radius >= distance) {
            if (hint)
                *hint = index;
            return kZDRFrustumOutside;
        }
        nearest = std::min(nearest, double(distance));
    }
    // With a radius of 2, a nearest distance of 3 means inside and one of 1 means intersecting.
    // The latter can also come out for a sphere just beyond an edge of the frustum that isn't
    // wholly behind any single plane.
    return nearest >= moved.radius ? kZDRFrustumInside : kZDRFrustumIntersects;
}
