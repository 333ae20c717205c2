/*
 * Carries animations from the application's HC objects to the runtime's ZDR objects and back, and
 * reads and writes the values of targets. On the way in, one Conversion walks the animation depth
 * first and takes a binding for each property animation it converts, so the bindings have to lie
 * in that same order. The channel comes first, since the type of its target decides how the values
 * are written, and the timing is set last. On the way back, an animation that an application has
 * added comes from its box as a detached copy. Others are rebuilt from the runtime's timing and
 * values, and keyframes keep their controller and path words so that a later conversion can use
 * them again.
 */
#include "ZandorKit/utils/VORAnimationConversions.h"

#include "Host/Base/HBLog.h"
#include "ZandorKit/classes/VORAnimationEvent.h"
#include "ZandorKit/materials/VORMaterialProperty.h"
#include "ZandorKit/utils/VORConversions.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationEvents.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Math/ZDRQuaternion.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// What applications have given

static void detach(HCAnimation* copy)
{
    // The copy must not call the application's delegate: createCopy() puts the delegate in again
    // where one is wanted.
    copy->delegate = nullptr;
    // New event objects take over the time and the block of the old ones, and a new array takes
    // the place of the old one, so that the copy shares neither with the animation it was made
    // from.
    if (copy->animationEvents) {
        std::vector<HBRef<HBObject>> events;
        for (VORAnimationEvent* event : HBArrayOf<VORAnimationEvent>(copy->animationEvents.get()))
            events.push_back(
                VORAnimationEvent::animationEventWithKeyTime(event->time(), event->eventBlock()));
        copy->animationEvents = HBArrayCreateWithVector(std::move(events));
    }
    // Members are changed in place, at any depth, so the copy of a group needs members that the
    // given group doesn't share.
    if (auto group = HBCast<HCAnimationGroup>(copy)) {
        for (HCAnimation* member : group->animations)
            detach(member);
    }
}

HBRef<HCAnimation> VORAnimationCopyDetached(const HCAnimation* animation)
{
    auto copy = animation->copy();
    detach(copy);
    return copy;
}

HBRef<HCAnimation> VORAddedAnimation::createCopy() const
{
    // The stored copy is itself copied, so that what a caller sets on the result doesn't reach the
    // state kept from when the animation was added. Only the delegate is read from the
    // application's object at the time of the call.
    auto result = VORAnimationCopyDetached(copy);
    result->delegate = given->delegate;
    return result;
}

// The runtime's events know what has been added, those of files the animation itself.
static HBRef<HCAnimation> givenAnimation(HBObject* client)
{
    // A box leads to the application's own object and not to the copy, so a block can compare the
    // animation it gets with the one that was added. Without a box the client is the animation
    // itself, or null if it is something else.
    auto added = HBBoxGet<VORAddedAnimation>(client);
    return added ? added->given : HBRef(HBCast<HCAnimation>(client));
}

// What files have given

static constinit HBClass kFiledAnimationClass{
    .name = "HCKeyframeAnimation", .base = &kHCKeyframeAnimationClass};

namespace {

// The host's animations have no curves for single ways, and IDs in their paths can't have dots.
struct FiledAnimation : HCKeyframeAnimation {
    static constexpr HBClass& kClass = kFiledAnimationClass;
    // Copying as the base class would drop the controller and the path words, and then a detached
    // copy could no longer play the runtime's very keys.
    HBRef<HCAnimation> copy() const override { return HBCreate<FiledAnimation>(*this); }

    bool hasItsKeys() const;

    // The runtime's own object, which convertKeyframes hands back as it is while hasItsKeys()
    // holds.
    HBRef<ZDRKeyframeController> controller;
    HBRef<HCKeyframeAnimation> given; // with the keys that stand for the controller
    HBRef<HBArray> pathWords;
    HBRef<HBString> givenPath; // the words with dots between them
};

} // namespace

bool FiledAnimation::hasItsKeys() const
{
    // Arrays are compared by identity, key times by their numbers. An application that sets a new
    // array has set keys of its own, even if the values in it are equal, and from then on the
    // public values count.
    return !path && values.get() == given->values.get() && keyTimes == given->keyTimes
        && timingFunctions.get() == given->timingFunctions.get()
        && HBEqual(calculationMode, given->calculationMode);
}

HBRef<HBArray> VORAnimationCopyPathWords(const HCPropertyAnimation* animation)
{
    auto filed = HBCast<FiledAnimation>(animation);
    // The words are good for as long as the key path is the joined string they came with. Another
    // key path set by the application makes them stale, and null sends the caller to that key path
    // instead.
    return filed && HBEqual(filed->keyPath, filed->givenPath) ? filed->pathWords : nullptr;
}

// Timing

static uint16_t fillModeMask(const HBString* mode)
{
    // No mode at all counts as the removed one.
    if (!mode || HBEqual(mode, kHCFillModeRemoved))
        return kZDRFillModeNone;
    if (HBEqual(mode, kHCFillModeForwards))
        return kZDRFillModeForwards;
    // Whatever is none of the three modes named here fills both ways, so an unknown string does so
    // too.
    return HBEqual(mode, kHCFillModeBackwards) ? kZDRFillModeBackwards : kZDRFillModeBoth;
}

static HBString* fillMode(uint16_t mask)
{
    // The mask is the index, so the order of the table has to match the values of the masks: none
    // at 0, forwards at 1, backwards at 2 and both, their union, at 3. Masking with both keeps
    // other bits from reaching past the end.
    HBString* const modes[] = {
        kHCFillModeRemoved, kHCFillModeForwards, kHCFillModeBackwards, kHCFillModeBoth};
    return modes[mask & kZDRFillModeBoth];
}

static float repeatCount(const HCAnimationTiming& timing)
{
    // A count that is given wins over a repeat duration. A duration of 0 ends here too, as it
    // would be the divisor below.
    if (timing.repeatCount != 0 || timing.repeatDuration == 0 || timing.duration == 0)
        return timing.repeatCount;
    // A repeat duration of 6 with a duration of 2 makes 3 cycles. With autoreverses a cycle goes
    // there and back and takes 4, so the count is 1.5.
    auto count = float(timing.repeatDuration / timing.duration);
    return timing.autoreverses ? count / 2 : count;
}

static HBRef<ZDRAnimationEvents> createEvents(const HBArray* events)
{
    std::vector<HBRef<VORAnimationEvent>> sorted;
    for (HBObject* event : *events) {
        // Objects of other classes in the array are passed over.
        if (auto known = HBCast<VORAnimationEvent>(event))
            sorted.push_back(known);
    }
    // The runtime gets the events in the order of their times. The sort is stable, so events at
    // the same time stay in the order in which the application listed them.
    std::stable_sort(sorted.begin(), sorted.end(),
        [](const auto& a, const auto& b) { return a->time() < b->time(); });
    auto result = ZDRAnimationEventsCreateWithEventCount(int64_t(sorted.size()));
    for (const auto& event : sorted) {
        // The block is taken out of the event now, so a later change to the event object doesn't
        // reach the runtime. When called, it gets the application's animation in place of the
        // runtime's client object.
        auto call = [block = event->eventBlock()](
                        HBObject* animation, HBObject* object, bool playsBackwards) {
            if (block)
                block(givenAnimation(animation), HBCast<VORAnimatable>(object), playsBackwards);
        };
        ZDRAnimationEventsAddEvent(
            result, HBCallableCreate<ZDRAnimationEventBlock>(call).get(), event->time());
    }
    return result;
}

static void setUpTiming(ZDRAnimation* animation, const HCAnimationTiming& timing)
{
    ZDRAnimationSetDuration(animation, timing.duration);
    // The runtime is given a count alone: a repeat duration has been turned into one by
    // repeatCount().
    ZDRAnimationSetRepeatCount(animation, repeatCount(timing));
    ZDRAnimationSetAutoreverses(animation, timing.autoreverses);
    ZDRAnimationSetBeginTime(animation, timing.beginTime);
    ZDRAnimationSetTimeOffset(animation, timing.timeOffset);
    ZDRAnimationSetSpeed(animation, timing.speed);
    ZDRAnimationSetRemoveOnCompletion(animation, timing.removedOnCompletion);
    ZDRAnimationSetFadeInDuration(animation, timing.fadeInDuration);
    ZDRAnimationSetFadeOutDuration(animation, timing.fadeOutDuration);
    ZDRAnimationSetCommitWhenDone(animation, timing.commitsOnCompletion);
    ZDRAnimationSetIsSceneTimeBased(animation, timing.usesSceneTimeBase);
    ZDRAnimationSetFillModeMask(animation, fillModeMask(timing.fillMode));
    if (timing.animationEvents && timing.animationEvents->count())
        ZDRAnimationSetAnimationEvents(animation, createEvents(timing.animationEvents).get());
    ZDRAnimationSetTimingFunction(
        animation, VORTimingFunctionFromHCMediaTimingFunction(timing.timingFunction).get());
}

static HBRef<HBArray> publicEvents(const ZDRAnimationEvents* events)
{
    std::vector<HBRef<HBObject>> result;
    for (const ZDRAnimationEvents::Event& event : events->events) {
        // The other way round from createEvents: the runtime's block is wrapped in one that an
        // application can call. If the callable is of another type, the wrapper does nothing.
        auto call = [kept = event.block](const HBRef<HCAnimation>& animation,
                        const HBRef<VORAnimatable>& object, bool playsBackwards) {
            if (auto block = HBCallableGet<ZDRAnimationEventBlock>(kept))
                (*block)(animation, object, playsBackwards);
        };
        result.push_back(VORAnimationEvent::animationEventWithKeyTime(event.time, call));
    }
    return HBArrayCreateWithVector(std::move(result));
}

static void setUpTiming(HCAnimationTiming* timing, const ZDRAnimation* animation)
{
    timing->duration = ZDRAnimationGetDuration(animation);
    // Nothing is written to the repeat duration, since a count read here already stands for the
    // whole length.
    timing->repeatCount = ZDRAnimationGetRepeatCount(animation);
    timing->autoreverses = ZDRAnimationGetAutoreverses(animation);
    timing->beginTime = ZDRAnimationGetBeginTime(animation);
    timing->timeOffset = ZDRAnimationGetTimeOffset(animation);
    timing->speed = float(ZDRAnimationGetSpeed(animation));
    timing->fadeInDuration = ZDRAnimationGetFadeInDuration(animation);
    timing->fadeOutDuration = ZDRAnimationGetFadeOutDuration(animation);
    timing->removedOnCompletion = ZDRAnimationGetRemoveOnCompletion(animation);
    timing->commitsOnCompletion = ZDRAnimationGetCommitWhenDone(animation);
    timing->usesSceneTimeBase = ZDRAnimationGetIsSceneTimeBased(animation);
    timing->fillMode = fillMode(ZDRAnimationGetFillModeMask(animation));
    if (const ZDRAnimationEvents* events = ZDRAnimationGetAnimationEvents(animation))
        timing->animationEvents = publicEvents(events);
    timing->timingFunction =
        HCMediaTimingFunctionFromVORTimingFunction(ZDRAnimationGetTimingFunction(animation));
}

// To the runtime

namespace {

// Serves one call of HCAnimationToVORAnimation. Its state is the place in the bindings, which
// moves on with each property animation, so an object can't be used for a second animation. The
// bindings are held by reference and have to outlive it.
class Conversion {
public:
    Conversion(HBObject* entity, const std::vector<VORAnimationBinding>& bindings);

    VORConvertedAnimation convert(const HCAnimation* animation, bool isMember);

    int64_t channelCount = 0; // made for all that is converted

private:
    HBRef<ZDRAnimationGroup> convertGroup(const HCAnimationGroup* group);
    HBRef<ZDRAnimationChannel> nextChannel(bool isMember);

    HBObject* entity;
    const std::vector<VORAnimationBinding>& bindings;
    size_t bindingCount = 0; // used up
    bool isStandIn = false;  // the entity moves in place of the one that the paths name
};

} // namespace

// Whether the path begins at an object that is there. One without an ID begins at the entity.
static bool hasStart(const VORAnimationBinding& binding)
{
    bool hasID;
    // The call fills in hasID, which has no value before, so it has to stand to the left of the
    // test that reads it.
    return ZDRModelDescriptionResolveRootComponentInPath(
               binding.pathWords, binding.target.object, nullptr, &hasID)
        || !hasID;
}

// The animation of a door opens any other one. That of a character moves the joints that are there:
// the others would all move the character itself.
Conversion::Conversion(HBObject* entity, const std::vector<VORAnimationBinding>& bindings)
    : entity(entity)
    , bindings(bindings)
{
    // Ends up true only if no path finds its start and all of them begin with the same ID. Two
    // paths that both begin at a missing "door" let the entity stand in for it. With a missing
    // "hip" and a missing "knee", the second name differs from the first and the result is false.
    // One path that finds its start also settles it as false. Bindings without path words have no
    // say, and with none but these it stays false.
    const HBObject* first = nullptr;
    for (const VORAnimationBinding& binding : bindings) {
        if (!binding.pathWords)
            continue;
        const HBObject* name = binding.pathWords->at(0);
        isStandIn = (!first || HBEqual(name, first)) && !hasStart(binding);
        if (!isStandIn)
            return;
        first = name;
    }
}

static HBRef<ZDRAnimationChannel> createChannel(const VORAnimationBinding& binding)
{
    HBObject* object = binding.target.object;
    if (!binding.pathWords)
        return ZDRCreateAnimationChannelWithObjectAndPath(object, binding.target.keyPath);
    // The target can only be computed once the path and the root are set.
    auto channel = ZDRAnimationChannelCreate();
    ZDRAnimationChannelSetTargetPath(channel, binding.pathWords);
    ZDRAnimationChannelSetTargetRoot(channel, object);
    ZDRAnimationChannelComputeTargetsIfNeeded(channel, object);
    // A channel that found no target counts as none, because convert() reads the type of the
    // target without a further test.
    return channel->target ? channel : nullptr;
}

// The channel to the next target. A custom property is handed over when it is first animated.
HBRef<ZDRAnimationChannel> Conversion::nextChannel(bool isMember)
{
    // The place moves on before anything can fail. Otherwise a member without a target would leave
    // its binding to the next one, and all later members would drive the wrong properties.
    const VORAnimationBinding& binding = bindings[bindingCount++];
    if (binding.pathWords && !isStandIn && !hasStart(binding))
        return nullptr;
    if (auto channel = createChannel(binding)) {
        channelCount++;
        return channel;
    }
    // What follows is for custom properties of an entity, and for an animation that stands alone:
    // members of groups without a target are dropped.
    auto owner = HBCast<ZDREntity>(entity);
    if (isMember || !binding.customValue || !owner)
        return nullptr;
    // A value that the entity already has under this key stays. The one in the binding merely
    // gives the runtime something to animate, without which the path below would lead nowhere.
    if (!ZDREntityGetValueForKey(owner, binding.customKey))
        ZDREntitySetValueForKey(owner, binding.customKey, binding.customValue);
    auto path = HBFormat("%@.%@", kZDRModelPathEntityCustomAttribute, binding.customKey);
    return ZDRCreateAnimationChannelWithObjectAndPath(owner, HBStringCreate(path).get());
}

// Turns may have any length, but the way between two is only even at length 1. What is added keeps
// its own.
static void bringToUnitLength(
    void* value, const ZDRModelTarget* target, const HCPropertyAnimation* animation)
{
    if (target->typeSemantic == kZDRTypeSemanticQuaternion && !animation->additive)
        ZDRQuaternionNormalize(static_cast<ZDRQuaternion*>(value));
}

static HBRef<ZDRAnimation> convertBasic(
    const HCBasicAnimation* animation, const ZDRModelTarget* target)
{
    ZDRBaseType type = target->baseType;
    auto result = ZDRSimpleAnimationCreate();
    // One value serves the three ends in turn and is written anew for each.
    auto value = ZDRValueCreate(type, 1);
    using Setter = void (*)(ZDRSimpleAnimation*, const ZDRValue*);
    const std::pair<const HBRef<HBObject>&, Setter> ends[] = {
        {animation->toValue, ZDRSimpleAnimationSetEndValue},
        {animation->fromValue, ZDRSimpleAnimationSetStartValue},
        {animation->byValue, ZDRSimpleAnimationSetByValue}};
    for (auto& [end, set] : ends) {
        // An end that is missing, or that can't be written as the target's type, stays unset in
        // the result.
        if (!end || !VORWriteValueToTypedBytes(end, ZDRValueGetBytes(value), type))
            continue;
        // The by value is a step and not a place to be at, so it keeps its length even for turns.
        if (set != ZDRSimpleAnimationSetByValue)
            bringToUnitLength(ZDRValueGetBytes(value), target, animation);
        set(result, value);
    }
    return result;
}

static float at(const std::vector<double>& values, size_t index)
{
    // Tension, continuity and bias are optional and may be shorter than the values: a key without
    // an entry gets 0.
    return index < values.size() ? float(values[index]) : 0;
}

// Without times the keys are evenly spread; those past the given times take the last one.
static double keyTime(const HCKeyframeAnimation* animation, size_t index)
{
    // Given times are parts of the duration. Times of 0, 0.25 and 1 with a duration of 4 put the
    // keys at 0, 1 and 4, and a fourth key would be at 4 as well.
    const std::vector<double>& times = animation->keyTimes;
    double part = times.empty() ? double(index) / double(animation->values.count())
                                : times[std::min(index, times.size() - 1)];
    return part * animation->duration;
}

static HBRef<ZDRAnimation> convertKeyframes(
    const HCKeyframeAnimation* animation, const ZDRModelTarget* target)
{
    ZDRBaseType type = target->baseType;
    auto filed = HBCast<FiledAnimation>(animation);
    // Keys that nobody has changed go back as the runtime's own controller, with no loss from the
    // way through objects. That needs a target of the same type as the keys; for another type they
    // are converted again from the public values below.
    if (filed && filed->hasItsKeys()
        && ZDRKeyframeControllerGetKeyframeType(filed->controller) == type) {
        auto result = ZDRKeyframedAnimationCreate();
        ZDRKeyframedAnimationSetController(result, filed->controller);
        return result;
    }
    static constexpr size_t kLargestValue = 136;
    // The loop below writes each key into a buffer of this size on the stack, so larger types have
    // to be turned away before it. A type of exactly 136 bytes is refused too.
    if (ZDRSizeOfBaseType(type) >= int64_t(kLargestValue)) {
        VORKitLogErr("HCKeyframeAnimationToVORAnimation :: too large value to animate : %d bytes",
            ZDRSizeOfBaseType(type));
        return nullptr;
    }
    if (animation->path) {
        HBLogLine("HCKeyframeAnimation based on HGPath are not supported");
        return nullptr;
    }
    const HBString* calculation = animation->calculationMode;
    // The cubic paced mode is in both tests: it makes the controller a cubic one and also gives it
    // the paced calculation after the keys are in.
    bool isPaced = HBEqual(calculation, kHCCalculationModePaced)
        || HBEqual(calculation, kHCCalculationModeCubicPaced);
    auto mode = VORInterpolationModeFromHCCalculationMode(calculation);
    bool isCubic = HBEqual(calculation, kHCCalculationModeCubic)
        || HBEqual(calculation, kHCCalculationModeCubicPaced);
    auto controller = ZDRKeyframeControllerCreateWithCapacity(animation->values.count(), type,
        false, !animation->timingFunctions.isEmpty(), isCubic, isCubic);
    // The zeros are what the first key gets if it can't be written, as there is none before it.
    alignas(16) char value[kLargestValue] = {}; // one that can't be written repeats the one before
    for (size_t i = 0; i < size_t(animation->values.count()); i++) {
        VORWriteValueToTypedBytes(animation->values.at(int64_t(i)), value, type);
        bringToUnitLength(value, target, animation);
        auto timing =
            VORTimingFunctionFromHCMediaTimingFunction(animation->timingFunctions.at(int64_t(i)));
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, int64_t(i), value, mode, timing,
            nullptr, nullptr, keyTime(animation, i), at(animation->tensionValues, i),
            at(animation->continuityValues, i), at(animation->biasValues, i));
    }
    ZDRKeyframeControllerSetDefaultInterpolationMode(controller, mode);
    if (isPaced)
        ZDRKeyframeControllerSetCalculationMode(controller, kZDRKeyframeCalculationPaced);
    auto result = ZDRKeyframedAnimationCreate();
    ZDRKeyframedAnimationSetController(result, controller);
    return result;
}

// Members without a duration play as long as the group.
HBRef<ZDRAnimationGroup> Conversion::convertGroup(const HCAnimationGroup* group)
{
    auto result = ZDRAnimationGroupCreate();
    for (HCAnimation* member : group->animations) {
        // The duration is filled in on a copy, so the application's member keeps its 0. Nested
        // groups pass it on: in a group of 3 seconds, a group without a duration gets 3, and so do
        // its members without one.
        auto copy = member->copy();
        if (copy->duration == 0)
            copy->duration = group->duration;
        auto property = HBCast<HCPropertyAnimation>(member);
        // A member that is skipped here takes no binding, so the list must not have one for it.
        if (property && !property->keyPath) {
            VORKitLogErr("sub-animation %@ of %@ has no keyPath - ignoring", member, result);
            continue;
        }
        VORConvertedAnimation converted = convert(copy, true);
        // A group has no channel of its own and is added as it is, while other animations go in by
        // the channel that knows their target. Members that gave nothing are left out and the rest
        // still plays.
        if (auto subGroup = HBCast<ZDRAnimationGroup>(converted.animation))
            ZDRAnimationGroupAppendSubGroup(result, subGroup);
        else if (converted.animation)
            ZDRAnimationGroupAppendAnimationChannel(result, converted.channel);
    }
    return result;
}

VORConvertedAnimation Conversion::convert(const HCAnimation* animation, bool isMember)
{
    VORConvertedAnimation result;
    if (auto group = HBCast<HCAnimationGroup>(animation)) {
        result.animation = convertGroup(group);
    } else if (auto property = HBCast<HCPropertyAnimation>(animation)) {
        // The channel has to come first: the type of its target decides into which bytes the
        // values are converted. It also uses up the binding, even if the animation then fails.
        result.channel = nextChannel(isMember);
        if (!result.channel) {
            // A member without a target is dropped silently, as animations from files often name
            // objects that this entity doesn't have. The caller reports it if none was found.
            if (!isMember)
                VORKitLogErr("%@ is not an animatable path (from %@)", property->keyPath, entity);
            return {};
        }
        const ZDRModelTarget* target = result.channel->target;
        if (auto basic = HBCast<HCBasicAnimation>(animation))
            result.animation = convertBasic(basic, target);
        else if (auto keyframes = HBCast<HCKeyframeAnimation>(animation))
            result.animation = convertKeyframes(keyframes, target);
        if (!result.animation) {
            VORKitLogErr("Error while converting a HCAnimation to a VORAnimation");
            return {};
        }
        ZDRAnimationSetAdditive(result.animation, property->additive);
        ZDRAnimationSetCumulative(result.animation, property->cumulative);
        ZDRAnimationChannelSetAnimation(result.channel, result.animation);
    }
    if (result.animation)
        setUpTiming(result.animation, *animation);
    // This has to follow setUpTiming, which has just written the member's own setting.
    if (result.animation && isMember) // nobody would tell the property
        ZDRAnimationSetCommitWhenDone(result.animation, false);
    return result;
}

VORConvertedAnimation HCAnimationToVORAnimation(const HCAnimation* animation, HBObject* entity,
    const std::vector<VORAnimationBinding>& bindings)
{
    Conversion conversion(entity, bindings);
    VORConvertedAnimation result = conversion.convert(animation, false);
    // A group whose members were all dropped is still a group, and the caller gets it. The count
    // of channels is what shows that it moves nothing.
    bool isFiled = std::ranges::any_of(
        bindings, [](const VORAnimationBinding& binding) { return binding.pathWords != nullptr; });
    if (result.animation && isFiled && !conversion.channelCount)
        VORKitLogErr("%@ has nothing that %@ moves", entity, animation);
    return result;
}

// From the runtime

static HBRef<HBObject> boxedValue(const ZDRValue* value, const char* name)
{
    // An end that the runtime doesn't have is no failure and needs no warning.
    if (!value)
        return nullptr;
    auto boxed = VORHKValueFromTypedBytes(ZDRValueGetBytes(value), value->baseType);
    if (!boxed)
        VORKitLogWarn("VORSimpleAnimationToHCBasicAnimation - can't convert %s", name);
    return boxed;
}

static HBRef<HCAnimation> publicBasic(const ZDRSimpleAnimation* animation)
{
    auto result = HCBasicAnimationCreate();
    result->fromValue = boxedValue(ZDRSimpleAnimationGetStartValue(animation), "startValue");
    result->toValue = boxedValue(ZDRSimpleAnimationGetEndValue(animation), "endValue");
    return result;
}

static HBRef<HCAnimation> publicKeyframes(const ZDRKeyframedAnimation* animation)
{
    ZDRKeyframeController* controller = ZDRKeyframedAnimationGetController(animation);
    if (!controller)
        return nullptr;
    auto keys = ZDRKeyframeControllerCopyKeyframes(controller);
    auto result = HBCreate<FiledAnimation>();
    std::vector<HBRef<HBObject>> values;
    std::vector<HBRef<HCMediaTimingFunction>> functions; // one for each interval
    for (int64_t i = 0; i < keys->count; i++) {
        const uint8_t* key = keys->key(i);
        values.push_back(VORHKValueFromTypedBytes(key + keys->layout.value, keys->baseType));
        // One key that has no form as an object gives up the whole animation, since leaving it out
        // would shift the values against their times.
        if (!values.back())
            return nullptr;
        // The reverse of keyTime(): keys at 0, 1 and 4 in a duration of 4 become 0, 0.25 and 1.
        // Without a duration they are all 0, which also avoids the division.
        result->keyTimes.push_back(keys->duration > 0 ? keys->times()[i] / keys->duration : 0);
        // The last key begins no interval, so 4 keys give 3 functions.
        if (!keys->layout.hasCurves || i + 1 == keys->count)
            continue;
        double points[4];
        // The keys are raw bytes with offsets, so the four numbers are copied out rather than read
        // through a pointer that might not be aligned for them.
        std::memcpy(points, key + keys->layout.curve, sizeof points);
        functions.push_back(HCMediaTimingFunctionCreate(
            float(points[0]), float(points[1]), float(points[2]), float(points[3])));
    }
    result->values = HBArrayOf<HBObject>(values);
    if (!functions.empty())
        result->timingFunctions = HBArrayOf<HCMediaTimingFunction>(functions);
    result->controller = controller;
    // Taken after the values, times and functions are set, so that it holds the same arrays that
    // hasItsKeys() compares. It is of the base class and so has no controller of its own.
    result->given = HBCreate<HCKeyframeAnimation>(*result);
    return result;
}

static HBRef<HCAnimation> publicGroup(const ZDRAnimationGroup* group)
{
    std::vector<HBRef<HCAnimation>> members;
    for (ZDRAnimationChannel* channel :
        HBEach<ZDRAnimationChannel>(ZDRAnimationGroupGetAnimationChannels(group))) {
        // What can't be expressed is left out, so the result may have fewer members than the
        // runtime's group, or none.
        if (auto member = VORAnimationToHCAnimation(channel))
            members.push_back(member);
    }
    for (ZDRAnimation* subGroup : HBEach<ZDRAnimation>(ZDRAnimationGroupGetSubGroups(group))) {
        if (auto member = VORAnimationToHCAnimation(subGroup))
            members.push_back(member);
    }
    auto result = HCAnimationGroupCreate();
    result->animations = HBArrayOf<HCAnimation>(members);
    return result;
}

// Groups in archives may have no duration: they play until all their members have ended, which say
// what is shown then.
static void endWithMembers(HCAnimationGroup* group)
{
    uint16_t fills = fillModeMask(group->fillMode);
    for (const HCAnimation* member : group->animations) {
        // A count of 0 means one cycle. A member that begins at 1 with a duration of 2, 3 cycles,
        // autoreverses and a speed of 2 runs for 12 / 2 and ends at 7. The sign of the speed
        // doesn't matter for the length.
        double cycles = member->repeatCount == 0 ? 1 : member->repeatCount;
        double total = cycles * member->duration * (member->autoreverses ? 2 : 1);
        double end = member->beginTime + total / std::abs(member->speed);
        // The latest end wins, and the upper limit keeps members that repeat without end from
        // giving an infinite duration.
        group->duration = std::min<double>(std::max(group->duration, end), kZDRForever);
        // Masks add up: one member that fills forwards and another that fills backwards make a
        // group that does both, so neither loses what it shows outside its time.
        fills |= fillModeMask(member->fillMode);
    }
    group->fillMode = fillMode(fills);
}

// A clip begins in the middle of what it plays. As the offset of a group, that would be played to
// its end and then from its beginning.
static void beginInTheMiddle(HCAnimationGroup* clip)
{
    for (HCAnimation* member : clip->animations) {
        // In a clip with an offset of 2 and a duration of 3, a member without a duration gets 5.
        // Moved to begin at -2, it is 2 seconds in when the clip starts and ends together with it.
        if (member->duration == 0)
            member->duration = clip->timeOffset + clip->duration;
        member->beginTime -= clip->timeOffset;
    }
    // Cleared only after the loop, which needs it for each member. If it stayed, the start would
    // be moved twice.
    clip->timeOffset = 0;
}

HBRef<HCAnimation> VORAnimationToHCAnimation(const ZDRAnimation* animation)
{
    // What an application has added comes back from the kept copy and isn't rebuilt, so nothing of
    // it is lost in the conversion.
    if (auto added = HBBoxGet<VORAddedAnimation>(ZDRAnimationGetClientAnimation(animation)))
        return added->createCopy();
    HBRef<HCAnimation> result;
    if (auto simple = HBCast<ZDRSimpleAnimation>(animation))
        result = publicBasic(simple);
    else if (auto group = HBCast<ZDRAnimationGroup>(animation))
        result = publicGroup(group);
    else if (auto keyframed = HBCast<ZDRKeyframedAnimation>(animation))
        result = publicKeyframes(keyframed);
    else
        VORKitLogErr("VORAnimationToHCAnimation: unsupported animation");
    if (!result)
        return nullptr;
    // Has to come before the work on groups below, which reads the duration, offset and fill mode
    // set here.
    setUpTiming(result, animation);
    if (auto property = HBCast<HCPropertyAnimation>(result)) {
        property->additive = ZDRAnimationGetAdditive(animation);
        property->cumulative = ZDRAnimationGetCumulative(animation);
    }
    if (auto group = HBCast<HCAnimationGroup>(result)) {
        // The missing duration is found before a clip is shifted: endWithMembers reads the begin
        // times that beginInTheMiddle changes, and the latter needs the duration.
        if (group->duration == 0)
            endWithMembers(group);
        if (ZDRAnimationGroupIsAnimationClip(static_cast<const ZDRAnimationGroup*>(animation)))
            beginInTheMiddle(group);
    }
    return result;
}

HBRef<HCAnimation> VORAnimationToHCAnimation(const ZDRAnimationChannel* channel)
{
    const ZDRAnimation* animation = ZDRAnimationChannelGetAnimation(channel);
    auto result = animation ? VORAnimationToHCAnimation(animation) : nullptr;
    auto property = HBCast<HCPropertyAnimation>(result);
    // A key path that is already there came with the application's own copy and stays. Groups and
    // null have nothing to name and return here as well.
    if (!property || property->keyPath)
        return result;
    if (HBArray* path = ZDRAnimationChannelGetTargetPath(channel)) {
        std::string joined;
        // The words a, b and c become "a.b.c". An ID with a dot in it can't be told apart in this
        // string, which is why the words are kept beside it.
        for (HBString* word : HBEach<HBString>(path))
            joined += (joined.empty() ? "" : ".") + std::string(word->text());
        property->keyPath = HBStringCreate(joined);
        if (auto filed = HBCast<FiledAnimation>(result)) {
            // VORAnimationCopyPathWords compares the two later: as long as they are equal, the
            // words stand for the path.
            filed->givenPath = filed->keyPath;
            filed->pathWords = path;
        }
    } else {
        VORKitLogWarn("VORAnimationGroupToHCAnimationGroup - no target path");
    }
    return result;
}

// Targets

static constexpr size_t kLargestTarget = sizeof(HCTransform3D);

HBRef<HBObject> VORAnimationTargetGetValue(const ZDRModelTarget* target)
{
    if (!target)
        return nullptr;
    alignas(16) char bytes[kLargestTarget];
    ZDRGetValue(target->target, target->targetAddress, bytes, ZDRSizeOfBaseType(target->baseType));
    // An object slot holds a pointer, so its bytes are taken as one and not converted by type.
    if (target->typeSemantic == kZDRTypeSemanticObjectSlot) {
        HBObject* image;
        std::memcpy(&image, bytes, sizeof image);
        return image;
    }
    auto value = VORHKValueFromTypedBytes(bytes, target->baseType);
    if (!value)
        VORKitLogErr("VORAnimationTargetGetValue unknown type (%d)", target->baseType);
    return value;
}

void VORAnimationTargetSetValue(const ZDRModelTarget* target, const HBRef<HBObject>& value)
{
    if (!target)
        return;
    alignas(16) char bytes[kLargestTarget];
    // Declared out here because the bytes hold a bare pointer to the image: this reference has to
    // keep it alive until ZDRSetValue has read them.
    HBRef<ZDRImage> image;
    if (target->typeSemantic == kZDRTypeSemanticObjectSlot) {
        image = VORMaterialProperty::copyZDRImageFromImage(value);
        // What can't become an image returns before anything is written, so the slot keeps the one
        // it has. The same goes for values of a wrong type below.
        if (!image)
            return;
        HBObject* object = image;
        std::memcpy(bytes, &object, sizeof object);
    } else if (!VORWriteValueToTypedBytes(value, bytes, target->baseType)) {
        return;
    }
    ZDRSetValue(target->target, target->targetAddress, bytes, ZDRSizeOfBaseType(target->baseType));
}
