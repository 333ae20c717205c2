#include "ZandorRuntime/Model/ZDRModelTarget.h"

#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"

constinit HBClass kZDRModelTargetContextClass{.name = "ZDRModelTarget"};

uint32_t ZDRModelTargetGetTypeID()
{
    return ZDRTypeRegister(kZDRModelTargetContextClass);
}

HBRef<ZDRModelTarget> ZDRModelTargetCreate(
    HBObject* target, void* address, ZDRBaseType baseType, ZDRTypeSemantic semantic)
{
    auto made = HBCreate<ZDRModelTarget>();
    made->target = target;
    made->targetAddress = address;
    made->baseType = baseType;
    made->typeSemantic = semantic;
    return made;
}

HBRef<ZDRModelTarget> ZDRModelTargetCreateWithModelDescription(const ZDRModelInfo* description)
{
    return ZDRModelTargetCreate(
        description->owner, description->address, description->baseType, description->typeSemantic);
}

HBObject* ZDRModelTargetGetTarget(const ZDRModelTarget* target)
{
    return target->target;
}

void ZDRModelTargetSetTarget(ZDRModelTarget* target, HBObject* object)
{
    target->target = object;
}

void* ZDRModelTargetGetTargetAddress(const ZDRModelTarget* target)
{
    return target->targetAddress;
}

void ZDRModelTargetSetTargetAddress(ZDRModelTarget* target, void* address)
{
    target->targetAddress = address;
}

ZDRBaseType ZDRModelTargetGetBaseType(const ZDRModelTarget* target)
{
    return target->baseType;
}

ZDRTypeSemantic ZDRModelTargetGetTypeSemantic(const ZDRModelTarget* target)
{
    return target->typeSemantic;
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
