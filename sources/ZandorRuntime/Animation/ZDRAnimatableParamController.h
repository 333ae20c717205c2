#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRAnimatableParamControllerContextClass;

struct ZDRAnimatableParamControllerCallbacks {
    // 0 when the key can't be animated. May name another object and key for the other two.
    ZDRBaseType (*describe)(
        HBObject* object, HBString* key, HBRef<HBObject>* otherObject, HBRef<HBString>* otherKey);
    void (*get)(HBObject* object, HBString* key, void* bytes, ZDRBaseType type);
    void (*set)(HBObject* object, HBString* key, const void* bytes, ZDRBaseType type);
};

// Makes the parameters of an object animatable that has no members of its own for them.
struct ZDRAnimatableParamController : HBObject {
    static constexpr HBClass& kClass = kZDRAnimatableParamControllerContextClass;

    HBRef<HBObject> object;
};

HBRef<ZDRAnimatableParamController> ZDRAnimatableParamControllerCreate(
    HBObject* object, const ZDRAnimatableParamControllerCallbacks& callbacks);
HBObject* ZDRAnimatableParamControllerGetObject(const ZDRAnimatableParamController* controller);
