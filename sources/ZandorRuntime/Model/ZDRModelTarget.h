#pragma once

#include "ZandorRuntime/Model/ZDRModelDescription.h"

extern HBClass kZDRModelTargetContextClass;

// A value inside an object, which it keeps: what an animation or a constraint drives.
struct ZDRModelTarget : HBObject {
    static constexpr HBClass& kClass = kZDRModelTargetContextClass;

    HBRef<HBObject> target;
    void* targetAddress = nullptr;
    ZDRBaseType baseType = kZDRBaseTypeNone;
    ZDRTypeSemantic typeSemantic = kZDRTypeSemanticPlain;
};

uint32_t ZDRModelTargetGetTypeID();
HBRef<ZDRModelTarget> ZDRModelTargetCreate(
    HBObject* target, void* address, ZDRBaseType baseType, ZDRTypeSemantic semantic);
HBRef<ZDRModelTarget> ZDRModelTargetCreateWithModelDescription(const ZDRModelInfo* description);

HBObject* ZDRModelTargetGetTarget(const ZDRModelTarget* target);
void ZDRModelTargetSetTarget(ZDRModelTarget* target, HBObject* object);
void* ZDRModelTargetGetTargetAddress(const ZDRModelTarget* target);
void ZDRModelTargetSetTargetAddress(ZDRModelTarget* target, void* address);
ZDRBaseType ZDRModelTargetGetBaseType(const ZDRModelTarget* target);
ZDRTypeSemantic ZDRModelTargetGetTypeSemantic(const ZDRModelTarget* target);

// Documents write angles in degrees. The kind is 4 when only the fourth number is one, else 1.
bool ZDRModelTargetsARotationAngle(const ZDRModelTarget* target, int32_t* kind);
