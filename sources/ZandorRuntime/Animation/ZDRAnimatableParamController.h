#pragma once

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Model/ZDRModelDescription.h"

extern HBClass kZDRAnimatableParamControllerContextClass;

struct ZDRAnimatableParamControllerCallbacks {
    // 0 when the key can't be animated. May name another object and key for the other two.
    ZDRBaseType (*describe)(
        HBObject* object, HBString* key, HBRef<HBObject>* otherObject, HBRef<HBString>* otherKey);
    void (*get)(HBObject* object, HBString* key, void* bytes, ZDRBaseType type);
    void (*set)(HBObject* object, HBString* key, const void* bytes, ZDRBaseType type);
};

// Makes the parameters of an object animatable that has no members of its own for them. Their
// addresses are tokens: nothing lies there.
struct ZDRAnimatableParamController : HBObject {
    static constexpr HBClass& kClass = kZDRAnimatableParamControllerContextClass;

    struct Parameter {
        HBRef<ZDRModelDescription> description;
        HBRef<HBObject> object; // for the callbacks
        HBRef<HBString> key;
    };

    HBRef<HBObject> object;
    ZDRAnimatableParamControllerCallbacks callbacks{};
    HBTable<HBRef<HBObject>, Parameter, HBObjectsByValue> parameters; // by the key asked for
    HBTable<const void*, HBRef<HBString>> keysByToken;
};

uint32_t ZDRAnimatableParamControllerGetTypeID();
HBRef<ZDRAnimatableParamController> ZDRAnimatableParamControllerCreate(
    HBObject* object, const ZDRAnimatableParamControllerCallbacks& callbacks);
HBObject* ZDRAnimatableParamControllerGetObject(const ZDRAnimatableParamController* controller);
// Null when the object has no such parameter.
ZDRModelDescription* ZDRAnimatableParamControllerGetParamDescription(
    ZDRAnimatableParamController* controller, HBString* key);
