// What animated values ask of transforms.

#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <algorithm>
#include <cmath>
#include <cstring>

HBRef<ZDRTransforms> ZDRModelValueStorageCopyModelTransforms(
    const ZDRModelValueStorage* storage, ZDRTransforms* transforms)
{
    auto copy = HBCast<ZDRTransforms>(ZDRModelValueStorageCopyModelObject(storage, transforms));
    ZDRTransforms* pivot = transforms->pivot ? transforms->pivot->transforms.get() : nullptr;
    if (pivot && storage->itemsByObject.contains(pivot))
        ZDRTransformsSetPivot(copy, ZDRModelValueStorageCopyModelTransforms(storage, pivot).get());
    return copy;
}

static void copyPosition(const ZDRTransforms* source, ZDRTransforms* destination)
{
    ZDRVector3 position, present;
    ZDRTransformsGetPosition(source, &position);
    ZDRTransformsGetPosition(destination, &present);
    if (position != present)
        ZDRTransformsSetPosition(destination, position);
}

// Each form is brought up to date when it is read.
static const ZDRTransforms::Parts& partsInAllForms(ZDRTransforms* transforms)
{
    ZDRTransformsGetScale(transforms);
    ZDRTransformsGetAxisAngleRotation(transforms);
    ZDRTransformsGetEulerRotation(transforms);
    return *transforms->parts;
}

// The rotation comes in all its forms, and the matrix when all that it holds does: no form tells
// all that has been set. A quaternion has no axis for the angle 0, and a matrix doesn't say which
// sides are mirrored.
static void copyParts(
    ZDRTransforms* source, ZDRTransforms* destination, bool withRotation, bool withScale)
{
    static constexpr uint16_t kRotationForms =
        kZDRTransformsQuaternionValid | kZDRTransformsAxisAngleValid | kZDRTransformsEulerValid;
    auto areEqual = [](const auto& a, const auto& b) { return !std::memcmp(&a, &b, sizeof a); };
    const ZDRTransforms::Parts& all = partsInAllForms(source);
    ZDRTransformsGetScale(destination);
    ZDRTransforms::Parts& parts = *destination->parts;

    ZDRTransforms::Parts result = withRotation ? all : parts;
    result.scale = withScale ? all.scale : parts.scale;
    uint16_t forms = withRotation ? kRotationForms : destination->flags & kRotationForms;
    bool isThere = areEqual(result, parts) && (destination->flags & forms) == forms;
    bool isWhole = areEqual(result, all) && forms == kRotationForms;
    ZDRMatrix4x4 matrix;
    if (isWhole) {
        matrix = ZDRTransformsGetTransformMatrix(source);
        std::copy_n(&destination->matrix.m[12], 3, &matrix.m[12]);
        isThere = isThere && destination->flags & kZDRTransformsMatrixValid
            && areEqual(matrix, destination->matrix);
    }
    if (isThere)
        return;
    parts = result;
    destination->flags |= forms;
    if (isWhole)
        ZDRTransformsSetMatrixOfParts(destination, matrix);
    else
        ZDRTransformsSetScale(destination, result.scale); // from which the matrix follows
}

void ZDRModelValueStorageCopyLinkedMembers(
    HBObject* source, HBObject* destination, const void* address)
{
    auto from = static_cast<ZDRTransforms*>(source), to = static_cast<ZDRTransforms*>(destination);
    bool isPosition = ZDRTransformGetIndexOfPositionVirtualAddress(to, address) >= 0;
    bool isInMatrix = ZDRMemberHolds(to->matrix, address);
    bool isScale = to->parts && ZDRMemberHolds(to->parts->scale, address);
    if (isInMatrix)
        copyPosition(from, to);
    if (!isPosition)
        copyParts(from, to, !isScale, isScale || isInMatrix);
}

static bool areNear(const ZDRQuaternion& a, const ZDRQuaternion& b)
{
    static constexpr double kTiny = 1e-12;
    return std::abs(a.x - b.x) < kTiny && std::abs(a.y - b.y) < kTiny && std::abs(a.z - b.z) < kTiny
        && std::abs(a.w - b.w) < kTiny;
}

// Where a matrix or a quaternion tells the same rotation as before, this keeps its axis and angle.
// So do public nodes, which get what an animation has committed, too.
void ZDRModelValueStorageSetLinkedMember(
    HBObject* model, void* address, const void* bytes, int64_t length)
{
    auto transforms = static_cast<ZDRTransforms*>(model);
    if (ZDRTransformGetIndexOfPositionVirtualAddress(transforms, address) >= 0)
        return ZDRSetValue(model, address, bytes, length);
    ZDRVector4 axisAngle = ZDRTransformsGetAxisAngleRotation(transforms);
    ZDRQuaternion rotation = ZDRTransformsGetQuaternionRotation(transforms);
    ZDRSetValue(model, address, bytes, length);
    ZDRTransformsGetAxisAngleRotation(transforms); // so that it is valid
    if (areNear(rotation, ZDRTransformsGetQuaternionRotation(transforms))
        && !ZDRMemberHolds(transforms->parts->axisAngle, address))
        transforms->parts->axisAngle = axisAngle;
}

bool ZDRModelTargetsARotationAngle(const ZDRModelTarget* target, int32_t* kind)
{
    *kind = 1;
    auto transforms = HBCast<ZDRTransforms>(target->target);
    const ZDRTransforms::Parts* parts = transforms ? transforms->parts.get() : nullptr;
    if (!parts)
        return false;
    bool isWhole = target->baseType == kZDRBaseTypeVector4;
    if (ZDRMemberHolds(parts->axisAngle, target->targetAddress)
        && (isWhole || ZDRMemberHolds(parts->axisAngle.w, target->targetAddress))) {
        *kind = isWhole ? 4 : 1;
        return true;
    }
    return ZDRMemberHolds(parts->euler, target->targetAddress);
}
