#pragma once

#include "ZandorRuntime/Animation/ZDRAnimation.h"

struct ZDRKeyframeController;

extern HBClass kZDRKeyframedAnimationContextClass;

// Plays the keys of a controller, stretched to the animation's duration.
struct ZDRKeyframedAnimation : ZDRAnimation {
    static constexpr HBClass& kClass = kZDRKeyframedAnimationContextClass;

    HBRef<ZDRKeyframeController> controller; // shared with copies of the animation
};

uint32_t ZDRKeyframedAnimationGetTypeID();
HBRef<ZDRKeyframedAnimation> ZDRKeyframedAnimationCreate();

ZDRKeyframeController* ZDRKeyframedAnimationGetController(const ZDRKeyframedAnimation* animation);
// A duration of 0 becomes that of the controller.
void ZDRKeyframedAnimationSetController(
    ZDRKeyframedAnimation* animation, ZDRKeyframeController* controller);

bool ZDRKeyframedAnimationSetup(
    ZDRKeyframedAnimation* animation, ZDRAnimationManager* manager, ZDRModelTarget* target);
bool ZDRKeyframedAnimationEvaluate(
    ZDRKeyframedAnimation* animation, bool reverse, void* valueBytes, double t);
void ZDRKeyframedAnimationCopy(
    const ZDRKeyframedAnimation* source, ZDRKeyframedAnimation* destination);
