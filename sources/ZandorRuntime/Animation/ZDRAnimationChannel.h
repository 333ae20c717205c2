#pragma once

#include "ZandorRuntime/Animation/ZDRAnimation.h"

struct ZDRModelTarget;

extern HBClass kZDRAnimationChannelContextClass;

// Binds an animation to what it drives.
struct ZDRAnimationChannel : HBObject {
    static constexpr HBClass& kClass = kZDRAnimationChannelContextClass;

    HBRef<ZDRAnimation> animation;
};

HBRef<ZDRAnimationChannel> ZDRAnimationChannelCreate();
ZDRAnimation* ZDRAnimationChannelGetAnimation(const ZDRAnimationChannel* channel);
void ZDRAnimationChannelSetAnimation(ZDRAnimationChannel* channel, ZDRAnimation* animation);
ZDRModelTarget* ZDRAnimationChannelGetTarget(const ZDRAnimationChannel* channel);

void ZDRAnimationChannelComputeTargetsIfNeeded(ZDRAnimationChannel* channel, HBObject* root);
void ZDRAnimationChannelMakeRelative(ZDRAnimationChannel* channel);
