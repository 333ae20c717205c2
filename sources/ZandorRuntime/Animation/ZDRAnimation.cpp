/*
 * Holds what all kinds of animation have in common: timing, flags, fades, owner, copying and
 * archives. What differs between kinds is reached through the table of words in the object's
 * class, and a kind that lacks a word gets false or null. Most setters go through one helper,
 * which raises a counter shared by all animations when one that has played really changes. The
 * code that reads archives and copies timing writes many members directly and so passes that
 * counter by.
 */
#include "ZandorRuntime/Animation/ZDRAnimation.h"

#include "Host/Base/HBLock.h"
#include "ZandorRuntime/Animation/ZDRAnimationEvents.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"

// Fits the typed function to the protocol's signature. The error is never filled in.
static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>*)
{
    return ZDRAnimationCreatePropertyList(static_cast<ZDRAnimation*>(object), library, options);
}

static constexpr ZDRProtocolWords protocols{
    .initWithPropertyList = ZDRAnimationInitWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
    .joinsScenes = ZDRTrait::No,
};

// ZDRAnimationCreateCopy calls create on the class of its source, so a kind that can be copied
// needs one that makes that same kind.
constinit HBClass kZDRAnimationContextClass{
    .name = "ZDRAnimation",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRAnimation>,
    .protocols = &protocols,
};

uint32_t ZDRAnimationGetTypeID()
{
    return ZDRTypeRegister(kZDRAnimationContextClass);
}

HBRef<ZDRAnimation> ZDRAnimationCreate()
{
    return HBCreate<ZDRAnimation>();
}

// Uses the setters, so calling it on an animation that has already played counts as a change.
void ZDRAnimationCommonInit(ZDRAnimation* animation)
{
    ZDRAnimationSetSpeed(animation, 1);
    ZDRAnimationSetWeight(animation, 1);
    ZDRAnimationSetRemoveOnCompletion(animation, true);
}

// Members

static constinit std::atomic<uint64_t> revision = 0;

// Tells only that some animation has changed, not which one. The relaxed order keeps the count
// itself right but does not order other memory, so the changed members need their own protection.
uint64_t ZDRAnimationGetRevision()
{
    return revision.load(std::memory_order_relaxed);
}

void ZDRAnimationCountRevision()
{
    revision.fetch_add(1, std::memory_order_relaxed);
}

// Before its first playing an animation can be set up freely without raising the shared counter.
void ZDRAnimationDidChange(const ZDRAnimation* animation)
{
    if (animation->hasPlayed)
        ZDRAnimationCountRevision();
}

// T is taken from the member alone, so the value converts to the member's type. Setting an equal
// value changes nothing and is not counted. After the swap the old value lives on in the
// parameter, so an old object is let go only when the member already holds the new one.
template <class T>
static void set(ZDRAnimation* animation, T& member, std::type_identity_t<T> value)
{
    if (member == value)
        return;
    std::swap(member, value);
    ZDRAnimationDidChange(animation);
}

// Clears the bits of the mask and then adds the new ones, so flags must lie within the mask or
// they would set foreign bits that are never cleared here.
static void setFlags(ZDRAnimation* animation, uint16_t mask, int flags)
{
    set(animation, animation->flags, uint16_t((animation->flags & ~mask) | flags));
}

static constexpr uint16_t kFillModeMask = kZDRAnimationFillForwards | kZDRAnimationFillBackwards;
// Callers see the fill mode as a small number from bit 0 up, while the flags keep it 6 places
// higher: 3 is stored as 3 << 6 = 192. This has to agree with the places of the two fill flags.
static constexpr int kFillModeShift = 6;

double ZDRAnimationGetDuration(const ZDRAnimation* animation)
{
    return animation->duration;
}

void ZDRAnimationSetDuration(ZDRAnimation* animation, double seconds)
{
    set(animation, animation->duration, seconds);
}

float ZDRAnimationGetRepeatCount(const ZDRAnimation* animation)
{
    return animation->repeatCount;
}

void ZDRAnimationSetRepeatCount(ZDRAnimation* animation, float count)
{
    set(animation, animation->repeatCount, count);
}

double ZDRAnimationGetBeginTime(const ZDRAnimation* animation)
{
    return animation->beginTime;
}

void ZDRAnimationSetBeginTime(ZDRAnimation* animation, double seconds)
{
    set(animation, animation->beginTime, seconds);
}

double ZDRAnimationGetTimeOffset(const ZDRAnimation* animation)
{
    return animation->timeOffset;
}

void ZDRAnimationSetTimeOffset(ZDRAnimation* animation, double seconds)
{
    set(animation, animation->timeOffset, seconds);
}

double ZDRAnimationGetSpeed(const ZDRAnimation* animation)
{
    return animation->speed;
}

void ZDRAnimationSetSpeed(ZDRAnimation* animation, double speed)
{
    set(animation, animation->speed, speed);
}

double ZDRAnimationGetWeight(const ZDRAnimation* animation)
{
    return animation->weight;
}

void ZDRAnimationSetWeight(ZDRAnimation* animation, double weight)
{
    set(animation, animation->weight, weight);
}

double ZDRAnimationGetFadeInDuration(const ZDRAnimation* animation)
{
    return animation->fadeInDuration;
}

void ZDRAnimationSetFadeInDuration(ZDRAnimation* animation, double seconds)
{
    set(animation, animation->fadeInDuration, seconds);
}

double ZDRAnimationGetFadeOutDuration(const ZDRAnimation* animation)
{
    return animation->fadeOutDuration;
}

void ZDRAnimationSetFadeOutDuration(ZDRAnimation* animation, double seconds)
{
    set(animation, animation->fadeOutDuration, seconds);
}

bool ZDRAnimationGetAutoreverses(const ZDRAnimation* animation)
{
    return animation->flags & kZDRAnimationAutoreverses;
}

void ZDRAnimationSetAutoreverses(ZDRAnimation* animation, bool flag)
{
    setFlags(animation, kZDRAnimationAutoreverses, flag ? kZDRAnimationAutoreverses : 0);
}

bool ZDRAnimationGetAdditive(const ZDRAnimation* animation)
{
    return animation->flags & kZDRAnimationAdditive;
}

void ZDRAnimationSetAdditive(ZDRAnimation* animation, bool flag)
{
    setFlags(animation, kZDRAnimationAdditive, flag ? kZDRAnimationAdditive : 0);
}

bool ZDRAnimationGetCumulative(const ZDRAnimation* animation)
{
    return animation->flags & kZDRAnimationCumulative;
}

void ZDRAnimationSetCumulative(ZDRAnimation* animation, bool flag)
{
    setFlags(animation, kZDRAnimationCumulative, flag ? kZDRAnimationCumulative : 0);
}

bool ZDRAnimationGetIsSceneTimeBased(const ZDRAnimation* animation)
{
    return animation->flags & kZDRAnimationSceneTimeBased;
}

void ZDRAnimationSetIsSceneTimeBased(ZDRAnimation* animation, bool flag)
{
    setFlags(animation, kZDRAnimationSceneTimeBased, flag ? kZDRAnimationSceneTimeBased : 0);
}

bool ZDRAnimationGetRemoveOnCompletion(const ZDRAnimation* animation)
{
    return animation->flags & kZDRAnimationRemoveOnCompletion;
}

void ZDRAnimationSetRemoveOnCompletion(ZDRAnimation* animation, bool flag)
{
    setFlags(
        animation, kZDRAnimationRemoveOnCompletion, flag ? kZDRAnimationRemoveOnCompletion : 0);
}

bool ZDRAnimationGetCommitWhenDone(const ZDRAnimation* animation)
{
    return animation->flags & kZDRAnimationCommitWhenDone;
}

void ZDRAnimationSetCommitWhenDone(ZDRAnimation* animation, bool flag)
{
    setFlags(animation, kZDRAnimationCommitWhenDone, flag ? kZDRAnimationCommitWhenDone : 0);
}

bool ZDRAnimationGetIsImplicit(const ZDRAnimation* animation)
{
    return animation->flags & kZDRAnimationImplicit;
}

void ZDRAnimationSetIsImplicit(ZDRAnimation* animation, bool flag)
{
    setFlags(animation, kZDRAnimationImplicit, flag ? kZDRAnimationImplicit : 0);
}

uint16_t ZDRAnimationGetFillModeMask(const ZDRAnimation* animation)
{
    return (animation->flags & kFillModeMask) >> kFillModeShift;
}

void ZDRAnimationSetFillModeMask(ZDRAnimation* animation, uint16_t mask)
{
    // The shift binds before the &, so the mask is moved first and then cut. Bits beyond the fill
    // mode can't reach neighbouring flags.
    setFlags(animation, kFillModeMask, mask << kFillModeShift & kFillModeMask);
}

ZDRTimingFunction* ZDRAnimationGetTimingFunction(const ZDRAnimation* animation)
{
    return animation->timingFunction;
}

void ZDRAnimationSetTimingFunction(ZDRAnimation* animation, ZDRTimingFunction* function)
{
    set(animation, animation->timingFunction, HBRef<ZDRTimingFunction>(function));
}

ZDRTimingFunction* ZDRAnimationGetFadeInCurve(const ZDRAnimation* animation)
{
    return animation->fadeInCurve;
}

void ZDRAnimationSetFadeInCurve(ZDRAnimation* animation, ZDRTimingFunction* curve)
{
    set(animation, animation->fadeInCurve, HBRef<ZDRTimingFunction>(curve));
}

ZDRTimingFunction* ZDRAnimationGetFadeOutCurve(const ZDRAnimation* animation)
{
    return animation->fadeOutCurve;
}

void ZDRAnimationSetFadeOutCurve(ZDRAnimation* animation, ZDRTimingFunction* curve)
{
    set(animation, animation->fadeOutCurve, HBRef<ZDRTimingFunction>(curve));
}

ZDRAnimationEvents* ZDRAnimationGetAnimationEvents(const ZDRAnimation* animation)
{
    return animation->events;
}

void ZDRAnimationSetAnimationEvents(ZDRAnimation* animation, ZDRAnimationEvents* events)
{
    set(animation, animation->events, HBRef<ZDRAnimationEvents>(events));
}

HBObject* ZDRAnimationGetClientAnimation(const ZDRAnimation* animation)
{
    return animation->clientAnimation;
}

void ZDRAnimationSetClientAnimation(ZDRAnimation* animation, HBObject* clientAnimation)
{
    set(animation, animation->clientAnimation, HBRef<HBObject>(clientAnimation));
}

void* ZDRAnimationGetDelegate(const ZDRAnimation* animation)
{
    return animation->delegate;
}

// A plain pointer that is not retained: whoever sets it must clear it before the delegate goes
// away. The change is not counted.
void ZDRAnimationSetDelegate(ZDRAnimation* animation, void* delegate)
{
    animation->delegate = delegate;
}

// An object that has gone to another scene takes its animations along, while callbacks of the first
// one still ask whose they are: the two have no lock in common.
static constinit HBMutex ownerMutex{"owners of animations"};

HBRef<ZDREntity> ZDRAnimationGetOwner(const ZDRAnimation* animation)
{
    // The returned reference is made before the lock is released, so a change of owner on another
    // thread can't come between reading the pointer and retaining it.
    std::lock_guard lock(ownerMutex);
    return animation->owner.get();
}

void ZDRAnimationSetOwner(ZDRAnimation* animation, ZDREntity* owner)
{
    std::lock_guard lock(ownerMutex);
    animation->owner = owner;
}

// Gives access to the member itself, so changes made through the pointer are not counted.
ZDRAnimationCallbacks* ZDRAnimationGetAnimationCallbacks(ZDRAnimation* animation)
{
    return &animation->callbacks;
}

HBString* ZDRAnimationGetName(const ZDRAnimation* animation)
{
    return ZDREntityGetName(animation);
}

void ZDRAnimationSetName(ZDRAnimation* animation, HBString* name)
{
    ZDREntitySetName(animation, name);
}

// Playing

bool ZDRAnimationIsEndless(const ZDRAnimation* animation)
{
    return animation->repeatCount >= kZDRForever;
}

// Endless animations return kZDRForever itself, without multiplying. Speed is not considered here;
// the result is in the animation's own time.
double ZDRAnimationGetTotalDuration(const ZDRAnimation* animation)
{
    if (ZDRAnimationIsEndless(animation))
        return kZDRForever;
    // A count of 0 means one cycle. Going back doubles each cycle: a duration of 2 with 3 repeats
    // and autoreverse gives 3 * 2 * 2 = 12, and with 0 repeats 1 * 2 * 2 = 4.
    double cycles = animation->repeatCount == 0 ? 1 : animation->repeatCount;
    return cycles * animation->duration * (animation->flags & kZDRAnimationAutoreverses ? 2 : 1);
}

// A class without animation words gets an empty table, so callers need only test the one word they
// want.
static const ZDRAnimationWords& wordsOf(const ZDRAnimation* animation)
{
    static constexpr ZDRAnimationWords kNone;
    auto words = animation->objectClass()->protocols->animation;
    return words ? *words : kNone;
}

// An additive animation needs a value to add to, whatever its kind. For the others the kind
// decides, and without a word for it the answer is no.
bool ZDRAnimationNeedsCurrentValue(const ZDRAnimation* animation)
{
    if (animation->flags & kZDRAnimationAdditive)
        return true;
    auto needsCurrentValue = wordsOf(animation).needsCurrentValue;
    return needsCurrentValue && needsCurrentValue(animation);
}

// False also for a kind that has no setup, so callers can't tell this from a setup that failed.
bool ZDRAnimationSetup(
    ZDRAnimation* animation, ZDRAnimationManager* manager, ZDRModelTarget* target)
{
    auto setup = wordsOf(animation).setup;
    return setup && setup(animation, manager, target);
}

// When this returns false because the kind can't evaluate, valueBytes has not been touched.
bool ZDRAnimationEvaluate(ZDRAnimation* animation, bool reverse, void* valueBytes, double t)
{
    auto evaluate = wordsOf(animation).evaluate;
    return evaluate && evaluate(animation, reverse, valueBytes, t);
}

// Writes the members directly, so no change is counted even if the destination has played.
void ZDRAnimationCopyTiming(const ZDRAnimation* source, ZDRAnimation* destination)
{
    destination->duration = source->duration;
    destination->repeatCount = source->repeatCount;
    destination->timingFunction = source->timingFunction;
    // Replaces all flags of the destination, including those it had set itself. Only the implicit
    // mark is left behind, so a copy of an implicit animation counts as an explicit one.
    destination->flags = source->flags & ~kZDRAnimationImplicit;
    destination->beginTime = source->beginTime;
    destination->timeOffset = source->timeOffset;
    destination->speed = source->speed;
}

// The kind copies its own members first, then come those of the entity and those shared by all
// animations, so the shared timing wins over what the kind's word may have set. Null for a kind
// without a copy word.
HBRef<ZDRAnimation> ZDRAnimationCreateCopy(ZDRAnimation* animation)
{
    auto copyMembers = wordsOf(animation).copy;
    if (!copyMembers)
        return nullptr;
    auto copy = HBCast<ZDRAnimation>(animation->objectClass()->create());
    copyMembers(animation, copy);
    ZDREntityCopyTo(animation, copy);
    ZDRAnimationCopyTiming(animation, copy);
    copy->delegate = animation->delegate;
    copy->clientAnimation = animation->clientAnimation;
    copy->callbacks = animation->callbacks;
    return copy;
}

// Archives

namespace {

struct ArchivedFlag {
    HBString* key;
    ZDRAnimationFlag flag;
};

// Reader and writer both go through this table, so a flag added here is archived and restored
// alike.
constexpr ArchivedFlag kArchivedFlags[] = {
    {"autoreverses"_hb, kZDRAnimationAutoreverses},
    {"isAnimationClip"_hb, kZDRAnimationIsClip},
    {"additive"_hb, kZDRAnimationAdditive},
    {"cumulative"_hb, kZDRAnimationCumulative},
};

} // namespace

// Whole cycles; the largest number stands for "for ever".
static int32_t archiveRepeatCount(float count)
{
    // As a float, INT32_MAX rounds up to 2^31. Every float below that fits an int32_t, so the cast
    // further down can't overflow at this end.
    if (count >= float(INT32_MAX))
        return INT32_MAX;
    // Fractions are cut off: 2.5 becomes 2, and 0.5 becomes 0, which plays as one cycle. NaN fails
    // the comparison and gives 0. The smallest number itself is kept out as well, because
    // unarchiveRepeatCount would read it as "for ever".
    return count > float(INT32_MIN) ? int32_t(count) : 0;
}

// Others have written the smallest number for it.
static float unarchiveRepeatCount(int64_t count)
{
    return count >= INT32_MAX || count == INT32_MIN ? kZDRForever : float(count);
}

// Starts from the entity's list and adds to it, so a key used there would be overwritten here.
HBRef<HBMutableDictionary> ZDRAnimationCreatePropertyList(
    ZDRAnimation* animation, ZDRLibrary* library, HBDictionary* options)
{
    auto list = ZDREntityCopyPropertyList(animation, library, options);
    list->set("duration"_hb, HBNumberCreate(animation->duration));
    list->set("repeatCount"_hb, HBNumberCreate(archiveRepeatCount(animation->repeatCount)));
    for (auto [key, flag] : kArchivedFlags) {
        int32_t value = animation->flags & flag ? 1 : 0;
        // Flags are written even when they are off, except isAnimationClip, which appears only
        // when set.
        if (value || flag != kZDRAnimationIsClip)
            list->set(key, HBNumberCreate(value));
    }
    // Older readers pass over these.
    if (int32_t mask = ZDRAnimationGetFillModeMask(animation))
        list->set("fillMode"_hb, HBNumberCreate(mask));
    if (animation->timeOffset != 0)
        list->set("timeOffset"_hb, HBNumberCreate(animation->timeOffset));
    if (animation->beginTime != 0)
        list->set("beginTime"_hb, HBNumberCreate(animation->beginTime));
    return list;
}

// A value that is no dictionary is no error: the animation stays as it was created and the result
// is still true.
bool ZDRAnimationInitWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary*, HBRef<HBError>*)
{
    auto animation = static_cast<ZDRAnimation*>(object);
    auto list = HBCast<HBDictionary>(value);
    if (!list)
        return true;
    ZDREntityInitWithPropertyList(animation, list);
    HBNumberGet(list->get("duration"_hb), &animation->duration);
    // Serves as a buffer for each optional key in turn, and is read only after HBNumberGet has
    // reported success.
    int64_t number;
    if (HBNumberGet(list->get("repeatCount"_hb), &number))
        animation->repeatCount = unarchiveRepeatCount(number);
    for (auto [key, flag] : kArchivedFlags) {
        // Only the lowest bit counts, so 1 switches the flag on and 2 switches it off. A missing
        // key leaves the flag as it was.
        if (HBNumberGet(list->get(key), &number))
            setFlags(animation, flag, number & 1 ? flag : 0);
    }
    // Bits outside kZDRFillModeBoth are dropped before the number is narrowed to 16 bits.
    if (HBNumberGet(list->get("fillMode"_hb), &number))
        ZDRAnimationSetFillModeMask(animation, uint16_t(number & kZDRFillModeBoth));
    HBNumberGet(list->get("timeOffset"_hb), &animation->timeOffset);
    HBNumberGet(list->get("beginTime"_hb), &animation->beginTime);
    return true;
}

// The "type" entry decides which kind is made before anything else is read. Null for a value that
// is no dictionary and for a type that is missing or unknown, so callers have to test the result.
HBRef<ZDRAnimation> ZDRAnimationCreateWithPropertyList(HBObject* value)
{
    auto list = HBCast<HBDictionary>(value);
    auto type = list ? list->get<HBString>("type"_hb) : nullptr;
    HBRef<ZDRAnimation> animation;
    if (type && type->equals("simpleAnimation"))
        animation = ZDRSimpleAnimationCreate();
    else if (type && type->equals("keyframedAnimation"))
        animation = ZDRKeyframedAnimationCreate();
    if (animation)
        ZDRInitWithPropertyList(animation, list, nullptr, nullptr);
    return animation;
}
