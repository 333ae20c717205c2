/*
 * Lets a plain function supply the values of an animation. The protocol words hand this class's
 * setup, evaluate and copy functions to the generic animation code. Evaluation passes the
 * animation itself to the callback, which gets its context back through
 * ZDRDelegatedAnimationGetUserInfo. Reading from a property list is left to ZDRAnimation.
 */
#include "ZandorRuntime/Animation/ZDRDelegatedAnimation.h"

#include "ZandorRuntime/Animation/ZDRTimingFunction.h"

static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>*)
{
    auto animation = static_cast<ZDRAnimation*>(object);
    auto list = ZDRAnimationCreatePropertyList(animation, library, options);
    // Set after the base has filled the list, so that this type replaces one written there. The
    // callback and userInfo are addresses in this process and are not added.
    list->set("type"_hb, "delegatedAnimation"_hb);
    return list;
}

static constexpr ZDRProtocolWords protocols{
    .initWithPropertyList = ZDRAnimationInitWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
    .animation = &ZDRAnimationWordsOf<ZDRDelegatedAnimation, ZDRDelegatedAnimationSetup,
        ZDRDelegatedAnimationEvaluate, ZDRDelegatedAnimationCopy>,
};

constinit HBClass kZDRDelegatedAnimationContextClass{
    .name = "ZDRDelegatedAnimation",
    .base = &kZDRAnimationContextClass,
    .create = HBCreateInstance<ZDRDelegatedAnimation>,
    .protocols = &protocols,
};

uint32_t ZDRDelegatedAnimationGetTypeID()
{
    return ZDRTypeRegister(kZDRDelegatedAnimationContextClass);
}

HBRef<ZDRDelegatedAnimation> ZDRDelegatedAnimationCreate()
{
    return HBCreate<ZDRDelegatedAnimation>();
}

ZDRDelegatedAnimationCallback ZDRDelegatedAnimationGetCallback(
    const ZDRDelegatedAnimation* animation)
{
    return animation->callback;
}

void ZDRDelegatedAnimationSetCallback(
    ZDRDelegatedAnimation* animation, ZDRDelegatedAnimationCallback callback)
{
    animation->callback = callback;
}

void* ZDRDelegatedAnimationGetUserInfo(const ZDRDelegatedAnimation* animation)
{
    return animation->userInfo;
}

void ZDRDelegatedAnimationSetUserInfo(ZDRDelegatedAnimation* animation, void* userInfo)
{
    animation->userInfo = userInfo;
}

bool ZDRDelegatedAnimationSetup(ZDRDelegatedAnimation*, ZDRAnimationManager*, ZDRModelTarget*)
{
    // Nothing to prepare: the callback is read at each evaluation, so it may be set or replaced
    // after setup.
    return true;
}

bool ZDRDelegatedAnimationEvaluate(
    ZDRDelegatedAnimation* animation, bool, void* valueBytes, double t)
{
    // Without a callback valueBytes stays untouched. The direction is not passed on, the callback
    // sees t alone.
    return animation->callback && animation->callback(animation, valueBytes, t);
}

void ZDRDelegatedAnimationCopy(
    const ZDRDelegatedAnimation* source, ZDRDelegatedAnimation* destination)
{
    // Both animations share one userInfo from here on.
    destination->callback = source->callback;
    destination->userInfo = source->userInfo;
}
