/*
 * Keeps the place of a value, its object, address, base type and semantic, in an object of its
 * own. It can be made from the separate parts or from the finding of a resolved key path.
 */
#include "ZandorRuntime/Model/ZDRModelTarget.h"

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
    // Takes over the address as it was found; the path isn't resolved again later.
    return ZDRModelTargetCreate(
        description->owner, description->address, description->baseType, description->typeSemantic);
}

HBObject* ZDRModelTargetGetTarget(const ZDRModelTarget* target)
{
    return target->target;
}

void ZDRModelTargetSetTarget(ZDRModelTarget* target, HBObject* object)
{
    // Leaves the address as it is, so a move to another object needs
    // ZDRModelTargetSetTargetAddress too. The new value must have the same type, as neither setter
    // touches it.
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
