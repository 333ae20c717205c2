#pragma once

#include "ZandorKit/classes/VORAnimatable.h"

#include <functional>

extern VORClass kVORAnimationEventClass;

// The animation, the public object that it drives, and whether it plays backwards.
using VORAnimationEventBlock = std::function<void(
    const HBRef<HCAnimation>& animation, const HBRef<VORAnimatable>& object, bool playsBackwards)>;

// Something that an animation calls when it passes a time, from 0 to 1 in each cycle.
struct VORAnimationEvent : VORObject {
    static constexpr VORClass& kClass = kVORAnimationEventClass;

    static HBRef<VORAnimationEvent> animationEventWithKeyTime(
        double time, VORAnimationEventBlock block);

    double time() const;
    void setTime(double time);
    VORAnimationEventBlock eventBlock() const;
    void setEventBlock(VORAnimationEventBlock block);

protected:
    VORAnimationEvent();
};
