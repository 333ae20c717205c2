/*
 * Plays the keys of a shared keyframe controller as one kind of animation. The class record at the
 * top connects the archive functions and the setup, evaluate and copy functions to the runtime.
 * Setup lets the controller work out what it derives and checks that the keys fit the target; each
 * evaluation then takes the controller's current block of keys and maps the animation's progress
 * onto it. Copies point to the same controller, whose own functions do the locking.
 */
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"

#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto animation = static_cast<ZDRKeyframedAnimation*>(object);
    auto list = ZDRAnimationCreatePropertyList(animation, library, options);
    list->set("type"_hb, "keyframedAnimation"_hb);
    // Without a controller the key is left out. Reading such a list back logs an error but still
    // restores the rest of the animation.
    if (animation->controller) {
        list->set("keyframeController"_hb,
            ZDRCopyPropertyList(animation->controller, library, options, error));
    }
    return list;
}

static bool initWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary* options, HBRef<HBError>* error)
{
    auto list = HBCast<HBDictionary>(value);
    if (auto archived = list ? list->get<HBDictionary>("keyframeController"_hb) : nullptr) {
        auto controller = ZDRKeyframeControllerCreateWithPropertyList(archived, options, error);
        // Done before the base reads the list, because setting a controller can fill in the
        // duration; whatever the base reads is applied after that.
        ZDRKeyframedAnimationSetController(static_cast<ZDRKeyframedAnimation*>(object), controller);
    } else {
        ZDRLogErr("_ZDRKeyframedAnimationInitWithPropertyList plist invalid");
    }
    return ZDRAnimationInitWithPropertyList(object, value, options, error);
}

static constexpr ZDRProtocolWords protocols{
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
    .animation = &ZDRAnimationWordsOf<ZDRKeyframedAnimation, ZDRKeyframedAnimationSetup,
        ZDRKeyframedAnimationEvaluate, ZDRKeyframedAnimationCopy>,
};

constinit HBClass kZDRKeyframedAnimationContextClass{
    .name = "ZDRKeyframedAnimation",
    .base = &kZDRAnimationContextClass,
    .create = HBCreateInstance<ZDRKeyframedAnimation>,
    .protocols = &protocols,
};

uint32_t ZDRKeyframedAnimationGetTypeID()
{
    return ZDRTypeRegister(kZDRKeyframedAnimationContextClass);
}

HBRef<ZDRKeyframedAnimation> ZDRKeyframedAnimationCreate()
{
    return HBCreate<ZDRKeyframedAnimation>();
}

ZDRKeyframeController* ZDRKeyframedAnimationGetController(const ZDRKeyframedAnimation* animation)
{
    return animation->controller;
}

void ZDRKeyframedAnimationSetController(
    ZDRKeyframedAnimation* animation, ZDRKeyframeController* controller)
{
    animation->controller = controller;
    // Only a duration of 0 is replaced. With keys up to time 4 it becomes 4, while a duration of 2
    // stays and the keys play twice as fast.
    if (animation->duration == 0 && controller)
        animation->duration = ZDRKeyframeControllerGetDuration(controller);
    ZDRAnimationDidChange(animation);
}

// Keys are written as they are, whatever they are written into.
static bool haveSameLayout(ZDRBaseType a, ZDRBaseType b)
{
    // Size alone isn't enough: a float and a 32-bit integer both have 4 bytes and one component,
    // and only the last test tells them apart.
    return ZDRSizeOfBaseType(a) == ZDRSizeOfBaseType(b)
        && ZDRBaseTypeGetComponentCount(a) == ZDRBaseTypeGetComponentCount(b)
        && ZDRBaseTypeIsFloatingValue(a) == ZDRBaseTypeIsFloatingValue(b);
}

bool ZDRKeyframedAnimationSetup(
    ZDRKeyframedAnimation* animation, ZDRAnimationManager*, ZDRModelTarget* target)
{
    ZDRKeyframeController* controller = animation->controller;
    // Having no controller is no failure here; ZDRKeyframedAnimationEvaluate returns false for it
    // instead.
    if (!controller)
        return true;
    // Comes before the block is taken, so that the block is made from the paced times and computed
    // tangents.
    ZDRKeyframeControllerSetup(controller);
    auto keys = ZDRKeyframeControllerCopyKeyframes(controller);
    // A block without keys is accepted whatever its type, since there is nothing in it to write.
    if (!keys->count || haveSameLayout(keys->baseType, target->baseType))
        return true;
    ZDRLogErr("keys of ZDRBaseType %d can't animate a value of ZDRBaseType %d", keys->baseType,
        target->baseType);
    return false;
}

bool ZDRKeyframedAnimationEvaluate(
    ZDRKeyframedAnimation* animation, bool reverse, void* valueBytes, double t)
{
    if (!animation->controller)
        return false;
    // The reference keeps this block alive during the evaluation, even if the controller makes a
    // new one meanwhile. Keys that last 4 are evaluated at 2 when t is 0.5.
    auto keys = ZDRKeyframeControllerCopyKeyframes(animation->controller);
    return ZDRKeyframesEvaluate(
        keys, reverse, animation->flags & kZDRAnimationAdditive, valueBytes, t * keys->duration);
}

// Assigns the member directly, because ZDRKeyframedAnimationSetController may ask the controller
// for its duration.
void ZDRKeyframedAnimationCopy(
    const ZDRKeyframedAnimation* source, ZDRKeyframedAnimation* destination)
{
    // Another scene may be setting the controller up, so nothing is read from it.
    destination->controller = source->controller;
    ZDRAnimationDidChange(destination);
}
