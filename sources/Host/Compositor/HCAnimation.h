#pragma once

#include "Host/Base/HBArrayOf.h"
#include "Host/Compositor/HCMediaTimingFunction.h"

// What an application says about a motion. These objects are plain data: an object that is to be
// animated takes a copy of them.

struct HCAnimation;

extern HBClass kHCAnimationClass;
extern HBClass kHCAnimationDelegateClass;
extern HBClass kHCBasicAnimationClass;
extern HBClass kHCKeyframeAnimationClass;
extern HBClass kHCAnimationGroupClass;
extern HBClass kHCPropertyAnimationClass;

// Hears on the main thread what becomes of an animation: after the frame when that is drawn there,
// else from the main loop. A program with a loop of its own calls HBMainQueueRun() in it.
struct HCAnimationDelegate : HBObject {
    static constexpr HBClass& kClass = kHCAnimationDelegateClass;
    virtual void animationDidStart(HCAnimation*) { }
    // `finished` is false when the animation was removed before its end.
    virtual void animationDidStop(HCAnimation*, bool finished) { (void)finished; }
};

// What is shown before the first and after the last value. The last one stays only as long as the
// animation does: without removedOnCompletion, or on the clock of the scene.
extern HBString* const kHCFillModeRemoved;
extern HBString* const kHCFillModeForwards;  // the last value stays
extern HBString* const kHCFillModeBackwards; // the first value is there already
extern HBString* const kHCFillModeBoth;

// Seconds, unless said otherwise.
struct HCAnimationTiming {
    double duration = 0; // of one cycle; 0: that of the transaction
    float repeatCount = 0;
    double repeatDuration = 0; // in place of a count
    bool autoreverses = false; // each cycle is followed by one that runs backwards
    // On the clock of HBClockNow, where 0 is at once, or on that of the scene, where 0 is the
    // scene's beginning unless startTime says otherwise. In a group, it counts from the group's
    // beginning.
    double beginTime = 0;
    double timeOffset = 0;
    float speed = 1;
    bool removedOnCompletion = true;
    HBRef<HBString> fillMode = kHCFillModeRemoved;
    HBRef<HCMediaTimingFunction> timingFunction; // null: linear
    HBRef<HCAnimationDelegate> delegate;

    bool usesSceneTimeBase = false; // runs on the clock of the scene instead
    double fadeInDuration = 0;      // in which it gains its full influence
    double fadeOutDuration = 0;     // in which it loses it, unless it stays or never ends
    // Its last value becomes that of the property, even if that has been sent elsewhere in the
    // meantime, with or without a transaction. Whoever wants it to stay there also calls
    // removeAnimationForKey(). The main thread sets the value, as it calls delegates: no other
    // thread may be using the object then. An additive one must not stay after that, or it counts
    // twice. On the clock of the scene nothing ends, and the last value is only shown.
    bool commitsOnCompletion = false;
    HBRef<HBArray> animationEvents; // of VORAnimationEvent
};

struct HCAnimation : HBObject, HCAnimationTiming {
    static constexpr HBClass& kClass = kHCAnimationClass;
    virtual HBRef<HCAnimation> copy() const; // of the same class

protected:
    HCAnimation() = default;
    HCAnimation(const HCAnimation& other)
        : HBObject()
        , HCAnimationTiming(other)
    {
    }
};

struct HCPropertyAnimation : HCAnimation {
    static constexpr HBClass& kClass = kHCPropertyAnimationClass;

    HBRef<HBString> keyPath;
    bool additive = false;   // added to what the property has anyway
    bool cumulative = false; // each cycle begins where the one before has ended
};

// From one value to another. Numbers are HBNumbers, colours HGColors, all other values HBBoxes.
// Pictures can't be animated.
struct HCBasicAnimation : HCPropertyAnimation {
    static constexpr HBClass& kClass = kHCBasicAnimationClass;
    HBRef<HCAnimation> copy() const override;

    HBRef<HBObject> fromValue; // null: the value of the property
    HBRef<HBObject> toValue;
    HBRef<HBObject> byValue;
};

// How one gets from key to key. Paced: at an even pace, whatever the times of the keys.
extern HBString* const kHCCalculationModeLinear;
extern HBString* const kHCCalculationModeDiscrete;
extern HBString* const kHCCalculationModePaced;
extern HBString* const kHCCalculationModeCubic;
extern HBString* const kHCCalculationModeCubicPaced;

// Through a list of values.
struct HCKeyframeAnimation : HCPropertyAnimation {
    static constexpr HBClass& kClass = kHCKeyframeAnimationClass;
    HBRef<HCAnimation> copy() const override;

    HBArrayOf<HBObject> values;
    std::vector<double> keyTimes; // parts of the last one, which is the end; empty: evenly spread
    HBArrayOf<HCMediaTimingFunction> timingFunctions; // from each key to the next one
    HBRef<HBString> calculationMode = kHCCalculationModeLinear;
    // Of cubic curves, for each key. What is missing is 0.
    std::vector<double> tensionValues, continuityValues, biasValues;
    HBRef<HBObject> path; // not supported: an animation that has one is refused
};

// Animations that run side by side within the time of the group, and on its clock. Only the group's
// own delegate hears of them, and no value is committed. A copy has copies of them.
struct HCAnimationGroup : HCAnimation {
    static constexpr HBClass& kClass = kHCAnimationGroupClass;
    HBRef<HCAnimation> copy() const override;

    HBArrayOf<HCAnimation> animations;
};

HBRef<HCBasicAnimation> HCBasicAnimationCreate(const HBRef<HBString>& keyPath = nullptr);
HBRef<HCKeyframeAnimation> HCKeyframeAnimationCreate(const HBRef<HBString>& keyPath = nullptr);
HBRef<HCAnimationGroup> HCAnimationGroupCreate();
