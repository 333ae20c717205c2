/*
 * Lets callbacks stand in for members, so that values an object keeps elsewhere can be animated by
 * key. Asking for a description registers the key and gives it a made-up address. The runtime
 * later passes that address back to setValue or getValue, which find the key by it, then the
 * parameter, and call the callback with the object and key stored there. A token must therefore
 * come from ZDRAnimatableParamControllerGetParamDescription; others are ignored.
 */
#include "ZandorRuntime/Animation/ZDRAnimatableParamController.h"

#include "ZandorRuntime/Model/ZDRModelPath.h"

// The parameter behind a token, or null.
static const ZDRAnimatableParamController::Parameter* parameterAt(
    HBObject* object, const void* token)
{
    auto controller = static_cast<ZDRAnimatableParamController*>(object);
    auto key = controller->keysByToken.find(token);
    return key ? controller->parameters.find(key->get()) : nullptr;
}

// Neither this nor getValue tests its callback for null, so a controller whose describe accepts
// keys needs both set and get.
static void setValue(HBObject* controller, void* token, const void* bytes, int64_t)
{
    if (auto parameter = parameterAt(controller, token)) {
        static_cast<ZDRAnimatableParamController*>(controller)
            ->callbacks.set(
                parameter->object, parameter->key, bytes, parameter->description->baseType);
    }
}

static void getValue(HBObject* controller, const void* token, void* bytes, int64_t)
{
    if (auto parameter = parameterAt(controller, token)) {
        static_cast<ZDRAnimatableParamController*>(controller)
            ->callbacks.get(
                parameter->object, parameter->key, bytes, parameter->description->baseType);
    }
}

static int32_t getValueSharedGroup(HBObject*, const void*)
{
    return 0;
}

static bool valuesAreLinked(HBObject*, const void*, const void*)
{
    return false;
}

// The rest of the path is one key.
static void resolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    auto controller = static_cast<ZDRAnimatableParamController*>(object);
    auto key = HBStringCreate(path.joined());
    if (auto description = ZDRAnimatableParamControllerGetParamDescription(controller, key))
        *result = *description;
    else
        path.logUnknownWord("_ZDRModelPathResolveDynamicParameter");
}

static constexpr ZDRProtocolWords protocols{
    .setValue = setValue,
    .getValue = getValue,
    .getValueSharedGroup = getValueSharedGroup,
    .valuesAreLinked = valuesAreLinked,
    .resolveModelPath = resolveModelPath,
};

constinit HBClass kZDRAnimatableParamControllerContextClass{
    .name = "ZDRAnimatableParamController",
    .protocols = &protocols,
};

uint32_t ZDRAnimatableParamControllerGetTypeID()
{
    return ZDRTypeRegister(kZDRAnimatableParamControllerContextClass);
}

HBRef<ZDRAnimatableParamController> ZDRAnimatableParamControllerCreate(
    HBObject* object, const ZDRAnimatableParamControllerCallbacks& callbacks)
{
    auto controller = HBCreate<ZDRAnimatableParamController>();
    controller->object = object;
    controller->callbacks = callbacks;
    return controller;
}

HBObject* ZDRAnimatableParamControllerGetObject(const ZDRAnimatableParamController* controller)
{
    return controller->object;
}

ZDRModelDescription* ZDRAnimatableParamControllerGetParamDescription(
    ZDRAnimatableParamController* controller, HBString* key)
{
    // A key is described once and keeps its description and token from then on. The table holds
    // the reference, so the caller only borrows the pointer.
    if (auto known = controller->parameters.find(key))
        return known->description;
    HBRef<HBObject> otherObject;
    HBRef<HBString> otherKey;
    auto describe = controller->callbacks.describe;
    ZDRBaseType type =
        describe ? describe(controller->object, key, &otherObject, &otherKey) : kZDRBaseTypeNone;
    // A refusal is not remembered: the same key is put to the callback again next time.
    if (type == kZDRBaseTypeNone)
        return nullptr;

    auto description = ZDRModelDescriptionCreate();
    description->owner = controller;
    // The count of parameters makes each token different: the first is the controller's own
    // address, the second lies one byte further. It must be taken before the new entry is added,
    // and holds only as long as entries are never removed.
    description->address = reinterpret_cast<char*>(controller) + controller->parameters.size();
    description->baseType = type;
    controller->keysByToken.set(description->address, key);
    // Object and key are replaced separately, so a callback that names only another key keeps the
    // controller's object.
    controller->parameters.set(key,
        {description, otherObject ? otherObject : controller->object,
            otherKey ? otherKey : HBRef<HBString>(key)});
    return description;
}
