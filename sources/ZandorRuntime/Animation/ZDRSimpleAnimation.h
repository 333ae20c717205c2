#pragma once

#include "ZandorRuntime/Animation/ZDRAnimation.h"
#include "ZandorRuntime/Animation/ZDRKeyFrameInterpolator.h"

struct ZDRValue;

extern HBClass kZDRSimpleAnimationContextClass;

// Leads from one value to another. Set-up works out a missing one from the other two; what is still
// missing then is the current value of each frame.
struct ZDRSimpleAnimation : ZDRAnimation {
    static constexpr HBClass& kClass = kZDRSimpleAnimationContextClass;

    HBRef<ZDRValue> startValue;
    HBRef<ZDRValue> byValue; // the way from the start to the end
    HBRef<ZDRValue> endValue;
    bool fromIsCurrent = false;
    bool toIsCurrent = false; // plus the by value, if there is one
    bool retainsValues = false;
    ZDRKeyFrameInterpolator interpolator = nullptr; // chosen by set-up
};

uint32_t ZDRSimpleAnimationGetTypeID();
HBRef<ZDRSimpleAnimation> ZDRSimpleAnimationCreate();

// The values are copied.
ZDRValue* ZDRSimpleAnimationGetStartValue(const ZDRSimpleAnimation* animation);
ZDRValue* ZDRSimpleAnimationGetByValue(const ZDRSimpleAnimation* animation);
ZDRValue* ZDRSimpleAnimationGetEndValue(const ZDRSimpleAnimation* animation);
void ZDRSimpleAnimationSetStartValue(ZDRSimpleAnimation* animation, const ZDRValue* value);
void ZDRSimpleAnimationSetByValue(ZDRSimpleAnimation* animation, const ZDRValue* value);
void ZDRSimpleAnimationSetEndValue(ZDRSimpleAnimation* animation, const ZDRValue* value);
// For values that are addresses of objects. Can't be turned off again.
void ZDRSimpleAnimationSetRetainsValues(ZDRSimpleAnimation* animation, bool flag);

bool ZDRSimpleAnimationSetup(
    ZDRSimpleAnimation* animation, ZDRAnimationManager* manager, ZDRModelTarget* target);
bool ZDRSimpleAnimationEvaluate(
    ZDRSimpleAnimation* animation, bool reverse, void* valueBytes, double t);
void ZDRSimpleAnimationCopy(const ZDRSimpleAnimation* source, ZDRSimpleAnimation* destination);
