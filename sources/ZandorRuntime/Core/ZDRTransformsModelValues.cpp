// What animated values ask of transforms.

#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

HBRef<ZDRTransforms> ZDRModelValueStorageCopyModelTransforms(
    const ZDRModelValueStorage* storage, ZDRTransforms* transforms)
{
    auto copy = HBCast<ZDRTransforms>(ZDRModelValueStorageCopyModelObject(storage, transforms));
    ZDRTransforms* pivot = transforms->pivot ? transforms->pivot->transforms.get() : nullptr;
    if (pivot && storage->itemsByObject.contains(pivot))
        ZDRTransformsSetPivot(copy, ZDRModelValueStorageCopyModelTransforms(storage, pivot).get());
    return copy;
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
