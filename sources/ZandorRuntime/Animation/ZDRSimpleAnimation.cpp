/*
 * Animates a property between two values, where either end may be given, worked out from a by
 * value, or read anew in each frame. The setters store copies; set-up then checks them against the
 * target's type, fills in what it can and chooses the interpolator. Evaluation needs that
 * interpolator and goes by the two flags that set-up raises for ends that are still missing. The
 * same buffer brings the current value in and takes the result out. The animation system reaches
 * these functions through the protocol table of the class.
 */
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"

#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

// Archives leave simple animations out.
static bool initWithPropertyList(HBObject*, HBObject*, HBDictionary*, HBRef<HBError>*)
{
    return true;
}

static HBRef<HBObject> copyPropertyList(HBObject*, ZDRLibrary*, HBDictionary*, HBRef<HBError>*)
{
    return nullptr;
}

// The flags are raised in set-up, so the answer is only settled after it.
static bool needsCurrentValue(const ZDRAnimation* animation)
{
    auto simple = static_cast<const ZDRSimpleAnimation*>(animation);
    return simple->fromIsCurrent || simple->toIsCurrent;
}

static constexpr ZDRProtocolWords protocols{
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
    .animation = &ZDRAnimationWordsOf<ZDRSimpleAnimation, ZDRSimpleAnimationSetup,
        ZDRSimpleAnimationEvaluate, ZDRSimpleAnimationCopy, needsCurrentValue>,
};

constinit HBClass kZDRSimpleAnimationContextClass{
    .name = "ZDRSimpleAnimation",
    .base = &kZDRAnimationContextClass,
    .create = HBCreateInstance<ZDRSimpleAnimation>,
    .protocols = &protocols,
};

uint32_t ZDRSimpleAnimationGetTypeID()
{
    return ZDRTypeRegister(kZDRSimpleAnimationContextClass);
}

HBRef<ZDRSimpleAnimation> ZDRSimpleAnimationCreate()
{
    return HBCreate<ZDRSimpleAnimation>();
}

// Values

static void set(ZDRSimpleAnimation* animation, HBRef<ZDRValue>& member, const ZDRValue* value)
{
    // The interpolator reads as many bytes as the values had that it was chosen for.
    if (member && !(value && ZDRValueGetLength(value) == ZDRValueGetLength(member)))
        animation->interpolator = nullptr;
    // A new value of the same length leaves the interpolator in place, so an animation that is
    // playing goes on with it without another set-up.
    member = ZDRValueCreateCopy(value);
    ZDRAnimationDidChange(animation);
}

ZDRValue* ZDRSimpleAnimationGetStartValue(const ZDRSimpleAnimation* animation)
{
    // After set-up this may also be a value that was worked out or read from the target, and not
    // one that was set.
    return animation->startValue;
}

void ZDRSimpleAnimationSetStartValue(ZDRSimpleAnimation* animation, const ZDRValue* value)
{
    set(animation, animation->startValue, value);
}

ZDRValue* ZDRSimpleAnimationGetByValue(const ZDRSimpleAnimation* animation)
{
    return animation->byValue;
}

void ZDRSimpleAnimationSetByValue(ZDRSimpleAnimation* animation, const ZDRValue* value)
{
    set(animation, animation->byValue, value);
}

ZDRValue* ZDRSimpleAnimationGetEndValue(const ZDRSimpleAnimation* animation)
{
    return animation->endValue;
}

void ZDRSimpleAnimationSetEndValue(ZDRSimpleAnimation* animation, const ZDRValue* value)
{
    set(animation, animation->endValue, value);
}

void ZDRSimpleAnimationSetRetainsValues(ZDRSimpleAnimation* animation, bool flag)
{
    // Values that are objects keep them anyway.
    if (animation->retainsValues && !flag) {
        ZDRLogErr("ZDRSimpleAnimationSetRetainsValues: setting true then false not supported yet");
        return;
    }
    // Turning it on twice is fine; only the way back from true is refused.
    animation->retainsValues = flag;
}

void ZDRSimpleAnimationCopy(const ZDRSimpleAnimation* source, ZDRSimpleAnimation* destination)
{
    // The flags for current values are not copied, as they are for the copy's own set-up to find.
    // Values that the source's set-up worked out do go along, like those that were given.
    destination->retainsValues = source->retainsValues;
    destination->startValue = ZDRValueCreateCopy(source->startValue);
    destination->byValue = ZDRValueCreateCopy(source->byValue);
    destination->endValue = ZDRValueCreateCopy(source->endValue);
    destination->interpolator = source->interpolator;
}

// Set-up

// by x start: a matrix says how to move on, all other values are added.
static void addBy(ZDRBaseType type, const void* start, const void* by, void* end)
{
    // The order of the operands counts for matrices, and subtractBy() has to undo exactly this
    // order.
    ZDRConcatBaseType(type, by, start, end);
}

// False when the way can't be gone back.
static bool subtractBy(ZDRBaseType type, const void* end, const void* by, void* start)
{
    // For numbers, an end of 5 and a by of 3 give a start of 2.
    if (type != kZDRBaseTypeMatrix4x4) {
        ZDRSubBaseType(type, end, by, start);
        return true;
    }
    ZDRMatrix4x4 back;
    // As end = by x start, the start is the inverse of by, on the left, times end. A matrix that
    // can't be inverted, such as a scale of 0, makes set-up fail.
    if (!ZDRMatrix4x4Invert(*static_cast<const ZDRMatrix4x4*>(by), &back))
        return false;
    ZDRMatrix4x4Mult(
        back, *static_cast<const ZDRMatrix4x4*>(end), static_cast<ZDRMatrix4x4*>(start));
    return true;
}

static bool fits(const ZDRValue* value, ZDRBaseType type)
{
    // Only the length is compared, since the arithmetic and the interpolator read that many bytes.
    // A missing value fits.
    return !value || ZDRValueGetLength(value) == ZDRSizeOfBaseType(type);
}

// Works out the start or the end from the others, where both are known.
static bool completeValues(ZDRSimpleAnimation* animation, ZDRBaseType type)
{
    // There is nothing to do if both ends are there or both are missing. A start of 2 and a by of
    // 3 store an end of 5. From then on that end counts as given, and another set-up doesn't work
    // it out again.
    if (!animation->byValue || !animation->startValue == !animation->endValue)
        return true;
    auto made = ZDRValueCreate(type, 1);
    const void* by = ZDRValueGetBytes(animation->byValue);
    if (animation->startValue) {
        addBy(type, ZDRValueGetBytes(animation->startValue), by, ZDRValueGetBytes(made));
        animation->endValue = made;
        return true;
    }
    if (!subtractBy(type, ZDRValueGetBytes(animation->endValue), by, ZDRValueGetBytes(made)))
        return false;
    animation->startValue = made;
    return true;
}

// Without any value it leads back from the present one.
static bool takePresentValue(ZDRSimpleAnimation* animation, const ZDRModelTarget* target)
{
    // Read once, during set-up, and kept as the start. The end stays missing, so the animation
    // leads from this value to whatever is current in each frame.
    if (!target->target || !target->targetAddress)
        return false;
    auto value = ZDRValueCreate(target->baseType, 1);
    ZDRGetValue(
        target->target, target->targetAddress, ZDRValueGetBytes(value), ZDRValueGetLength(value));
    animation->startValue = value;
    return true;
}

bool ZDRSimpleAnimationSetup(
    ZDRSimpleAnimation* animation, ZDRAnimationManager*, ZDRModelTarget* target)
{
    ZDRBaseType type = target->baseType;
    auto interpolator = ZDRKeyFrameInterpolatorForType(type, target->typeSemantic);
    // The order matters: completeValues() computes with whole values of the type, so the lengths
    // have to be checked before it runs.
    bool isComplete = interpolator && fits(animation->startValue, type)
        && fits(animation->byValue, type) && fits(animation->endValue, type)
        && completeValues(animation, type);
    bool isEmpty = !animation->startValue && !animation->byValue && !animation->endValue;
    // It may be driving another target, and goes on with that.
    if (!isComplete || (isEmpty && !takePresentValue(animation, target)))
        return false;
    // Each failure returns before anything in the animation has changed, which lets it go on as it
    // was.
    animation->interpolator = interpolator;
    // What is still missing now comes from each frame. With only a by value both flags are raised,
    // and the way leads from the current value to the current value plus by.
    animation->fromIsCurrent |= !animation->startValue;
    animation->toIsCurrent |= !animation->endValue;
    return true;
}

// Evaluation

static const void* bytesOf(const ZDRValue* value)
{
    return value ? ZDRValueGetBytes(value) : nullptr;
}

bool ZDRSimpleAnimationEvaluate(
    ZDRSimpleAnimation* animation, bool reverse, void* valueBytes, double t)
{
    if (!animation->interpolator) {
        ZDRLogErr("ZDRSimpleAnimationEvaluate - invalid evaluation function");
        return false;
    }
    // Room for an end that is worked out in this frame, up to the size of a matrix.
    alignas(ZDRMatrix4x4) uint8_t end[sizeof(ZDRMatrix4x4)];
    // A copy has the interpolator of a set-up that it still lacks, and maybe not both values.
    const void* from = animation->fromIsCurrent ? valueBytes : bytesOf(animation->startValue);
    // On entry valueBytes holds the current value, which serves as the end unless there is a fixed
    // one or a by value.
    const void* to = valueBytes;
    if (!animation->toIsCurrent) {
        to = bytesOf(animation->endValue);
    } else if (animation->byValue) {
        const ZDRValue* by = animation->byValue;
        // With a current value of 4 and a by of 3, this frame leads to 7.
        addBy(ZDRValueGetType(by), valueBytes, ZDRValueGetBytes(by), end);
        to = end;
    }
    // From 0 to 10 at 0.3, going back is from 10 to 0 at 0.7, which is 3 again for plain numbers.
    // What changes is which end the interpolator takes as the first.
    if (reverse) {
        std::swap(from, to);
        t = 1 - t;
    }
    // The destination may be the same memory as `from` or `to`, so the interpolator has to read
    // its input before it overwrites it.
    return animation->interpolator(from, to, kZDRKeyframeInterpolationLinear, nullptr, nullptr,
        animation->flags & kZDRAnimationAdditive, valueBytes, t);
}
