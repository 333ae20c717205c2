#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRPlane.h"
#include "ZandorRuntime/Math/ZDRQuaternion.h"
#include "ZandorRuntime/Math/ZDRSphere.h"

#include <memory>

extern HBClass kZDRTransformsContextClass;
extern HBPool kZDRTransformsPool;

// Which forms of a transform are up to date. The position always is.
enum ZDRTransformsFlag : uint16_t {
    kZDRTransformsEffectiveMatrixValid = 0x1,
    kZDRTransformsMatrixValid = 0x2,
    kZDRTransformsScaleValid = 0x4,
    kZDRTransformsQuaternionValid = 0x8,
    kZDRTransformsAxisAngleValid = 0x10,
    kZDRTransformsEulerValid = 0x20,
    kZDRTransformsIdentity = 0x40, // the answer, when the next bit is set
    kZDRTransformsIdentityValid = 0x80,
    kZDRTransformsNotAnimatable = 0x100, // made from a document that can't be animated
    kZDRTransformsConstrained = 0x200,   // what constraints have made of it is shown
    kZDRTransformsShownAreValid = 0x400, // that has followed the last change
};

// Where a node stands, as a matrix and as position, rotation and scale. A setter writes one form,
// the getters bring the others up to date: reading needs the scene lock, too. Animations write the
// members by address through ZDRSetValue. While something animates a node, post changes: what is
// written directly may be lost.
struct ZDRTransforms : HBObject {
    static constexpr HBClass& kClass = kZDRTransformsContextClass;
    static constexpr HBPool& kPool = kZDRTransformsPool;

    // A rotation and scale about another place: the effective matrix is inverse(pivot) x matrix.
    struct Pivot {
        HBRef<ZDRTransforms> transforms;
        ZDRMatrix4x4 effectiveMatrix;
    };

    // What constraints make of a node's transforms. It is shown, and nothing of it comes back: who
    // sets, animates or saves a value goes on from the node's own.
    struct Constrained {
        HBRef<ZDRTransforms> transforms;
        ZDRMatrix4x4 start; // the node's own matrix that they belong to
    };

    // Apart, since most nodes only have a place. Their numbers hold where the flags say so.
    struct Parts {
        ZDRVector3 scale{1, 1, 1};
        ZDRQuaternion quaternion{0, 0, 0, 1};
        ZDRVector4 axisAngle; // the angle last, in radians
        ZDRVector3 euler;     // radians

        static void* operator new(size_t size) { return HBAllocateBlock(size); }
        static void operator delete(void* parts, size_t size) { HBFreeBlock(parts, size); }
    };

    HBObject* observer = nullptr; // told of every change through its value-did-change word
    std::unique_ptr<Pivot> pivot;
    std::unique_ptr<Constrained> constrained; // made for the first constraint, and stays
    // Made when one of them is first set, asked for or found by key path. They stay there.
    std::unique_ptr<Parts> parts;
    uint16_t flags = kZDRTransformsMatrixValid | kZDRTransformsScaleValid
        | kZDRTransformsQuaternionValid | kZDRTransformsIdentity | kZDRTransformsIdentityValid;

    ZDRMatrix4x4 matrix = kZDRMatrix4x4Identity; // elements 12 to 14 are the position

protected:
    ZDRTransforms() { } // not defaulted: that would write zeros over everything first
};

uint32_t ZDRTransformsGetTypeID();
HBRef<ZDRTransforms> ZDRTransformsCreate();
HBRef<ZDRTransforms> ZDRTransformsCreateCopy(const ZDRTransforms* transforms);
// The observer is neither copied nor told.
void ZDRTransformsCopy(const ZDRTransforms* source, ZDRTransforms* destination);

void ZDRTransformsResetToIdentity(ZDRTransforms* transforms); // also removes the pivot
void ZDRTransformsMakeWithAffineTransforms(ZDRTransforms* transforms, const ZDRVector3& position,
    const ZDRQuaternion& quaternion, const ZDRVector3& scale);
void ZDRTransformsSetTransformMatrix(ZDRTransforms* transforms, const ZDRMatrix4x4& matrix);
// Rotation and scale stay as they are known, and later changes go on from them: for a matrix that
// they make, but for its shear.
void ZDRTransformsSetMatrixOfParts(ZDRTransforms* transforms, const ZDRMatrix4x4& matrix);
void ZDRTransformsSetPosition(ZDRTransforms* transforms, const ZDRVector3& position);
void ZDRTransformsSetScale(ZDRTransforms* transforms, const ZDRVector3& scale);
void ZDRTransformsSetQuaternionRotation(ZDRTransforms* transforms, const ZDRQuaternion& rotation);
void ZDRTransformsSetAxisAngleRotation(ZDRTransforms* transforms, const ZDRVector4& rotation);
void ZDRTransformsSetEulerRotation(ZDRTransforms* transforms, const ZDRVector3& angles);

// The local matrix, and the effective one, which takes constraints and the pivot into account.
const ZDRMatrix4x4& ZDRTransformsGetTransformMatrix(ZDRTransforms* transforms);
const ZDRMatrix4x4& ZDRTransformsGetMatrix(ZDRTransforms* transforms);
void ZDRTransformsGetPosition(const ZDRTransforms* transforms, ZDRVector3* position);
const ZDRVector3& ZDRTransformsGetScale(ZDRTransforms* transforms);
const ZDRQuaternion& ZDRTransformsGetQuaternionRotation(ZDRTransforms* transforms);
const ZDRVector4& ZDRTransformsGetAxisAngleRotation(ZDRTransforms* transforms);
const ZDRVector3& ZDRTransformsGetEulerRotation(ZDRTransforms* transforms);
// The effective matrix. Never while constraints are at work: what is saved is the node's own.
bool ZDRTransformsIsIdentity(ZDRTransforms* transforms);
// Whether the local matrix alone says what rotation and scale are. It doesn't tell how something
// flat is turned, which sides are mirrored, unless all are, nor which way round an axis points.
bool ZDRTransformsPartsAreInMatrix(ZDRTransforms* transforms);

bool ZDRTransformsHasPivot(const ZDRTransforms* transforms);
void ZDRTransformsSetPivot(ZDRTransforms* transforms, ZDRTransforms* pivot); // null removes it
void ZDRTransformsResetPivot(ZDRTransforms* transforms);
ZDRTransforms* ZDRTransformsSetupPivotIfNeeded(ZDRTransforms* transforms); // an identity if missing
void ZDRTransformsSetPivotMatrix(ZDRTransforms* transforms, const ZDRMatrix4x4& matrix);
void ZDRTransformsSetPivotPosition(ZDRTransforms* transforms, const ZDRVector3& position);
void ZDRTransformsSetPivotQuaternionRotation(
    ZDRTransforms* transforms, const ZDRQuaternion& rotation);
void ZDRTransformsSetPivotScale(ZDRTransforms* transforms, const ZDRVector3& scale);
const ZDRMatrix4x4* ZDRTransformsGetPivotMatrix(ZDRTransforms* transforms); // null without pivot
void ZDRTransformsGetPivotPosition(ZDRVector3* position, const ZDRTransforms* transforms);
const ZDRVector3* ZDRTransformsGetPivotScale(ZDRTransforms* transforms); // null without pivot
bool ZDRTransformsPivotIsIdentity(ZDRTransforms* transforms);            // true without pivot

// Constraints write into transforms of their own, which in each frame start from the node's.
ZDRTransforms* ZDRTransformsGetConstrained(ZDRTransforms* transforms); // made if missing
void ZDRTransformsBeginConstraints(ZDRTransforms* transforms);
void ZDRTransformsEndConstraints(ZDRTransforms* transforms); // the node's own are shown again
bool ZDRTransformsAreConstrained(const ZDRTransforms* transforms);
// What is on screen: these, or what constraints have made of them. Between two frames that moves
// along with them.
ZDRTransforms* ZDRTransformsGetShown(ZDRTransforms* transforms);

// What leads from one pose of a node to another. It turns and scales the node in its own space, and
// moves it in that of its parent.
ZDRMatrix4x4 ZDRTransformsGetDifference(const ZDRMatrix4x4& from, const ZDRMatrix4x4& to);
ZDRMatrix4x4 ZDRTransformsAddDifference(const ZDRMatrix4x4& pose, const ZDRMatrix4x4& difference);

void ZDRTransformsSetParent(ZDRTransforms* transforms, HBObject* observer); // not retained
HBObject* ZDRTransformsGetParent(const ZDRTransforms* transforms);

// What is animated by address. None of these addresses ever changes.
ZDRTransforms::Parts* ZDRTransformsGetParts(ZDRTransforms* transforms); // made if missing
// The position has no member of its own: it is animated inside the matrix.
double* ZDRTransformGetPositionVirtualAddress(ZDRTransforms* transforms, int index);
int ZDRTransformGetIndexOfPositionVirtualAddress(
    const ZDRTransforms* transforms, const void* address); // -1 for any other address

void ZDRTransformsSetSourceIsNotAnimatable(ZDRTransforms* transforms, bool flag);
bool ZDRTransformsGetSourceIsNotAnimatable(const ZDRTransforms* transforms);

// The radius grows with the largest scale.
void ZDRTransformBoundingSphere(
    const ZDRSphere& sphere, ZDRTransforms* transforms, ZDRSphere* result);
// The box around a transformed box, both given by their corners.
void ZDRTransformBoundingBox(const ZDRVector3& minimum, const ZDRVector3& maximum,
    ZDRVector3* resultMinimum, ZDRVector3* resultMaximum, const ZDRMatrix4x4& matrix);
// One of the answers of ZDRFrustum.h for a transformed sphere. `hint`, if given, is the plane to
// test first and is set to the one that rejects the sphere.
int ZDRGetBoundingSphereRelativePositionAgainstFrustum(
    const ZDRSphere& sphere, ZDRTransforms* transforms, const ZDRPlane* planes, int* hint);
