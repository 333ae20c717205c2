#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"

extern HBClass kZDRAnimationContextClass;

struct ZDRAnimation : ZDREntity {
    static constexpr HBClass& kClass = kZDRAnimationContextClass;

    ZDREntity* owner = nullptr; // what it was added to; not retained
};

void ZDRAnimationSetOwner(ZDRAnimation* animation, ZDREntity* owner);
ZDREntity* ZDRAnimationGetOwner(const ZDRAnimation* animation);
