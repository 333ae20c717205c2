#pragma once

#include "ZandorRuntime/Animation/ZDRAnimation.h"

extern HBClass kZDRAnimationGroupContextClass;

struct ZDRAnimationGroup : ZDRAnimation {
    static constexpr HBClass& kClass = kZDRAnimationGroupContextClass;
};
