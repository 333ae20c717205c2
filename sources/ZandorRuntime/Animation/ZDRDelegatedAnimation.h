/*
 * Declares an animation that gets its values from a callback, with an untyped pointer for the
 * callback's own data. The callback receives the animation, not the pointer, and asks the
 * animation for it. So set userInfo before a callback that relies on it.
 */
#pragma once

#include "ZandorRuntime/Animation/ZDRAnimation.h"

extern HBClass kZDRDelegatedAnimationContextClass;

struct ZDRDelegatedAnimation;

// Writes the value at t, from 0 to 1 in the cycle. False when there is none.
using ZDRDelegatedAnimationCallback = bool (*)(
    ZDRDelegatedAnimation* animation, void* valueBytes, double t);

// Asks a function for its values.
struct ZDRDelegatedAnimation : ZDRAnimation {
    static constexpr HBClass& kClass = kZDRDelegatedAnimationContextClass;

    // Null means there is no value: evaluation gives false.
    ZDRDelegatedAnimationCallback callback = nullptr;
    // Must stay valid while this animation or a copy of it can still call the callback, as copies
    // get the same pointer.
    void* userInfo = nullptr; // not retained
};

uint32_t ZDRDelegatedAnimationGetTypeID();
HBRef<ZDRDelegatedAnimation> ZDRDelegatedAnimationCreate();

ZDRDelegatedAnimationCallback ZDRDelegatedAnimationGetCallback(
    const ZDRDelegatedAnimation* animation);
void ZDRDelegatedAnimationSetCallback(
    ZDRDelegatedAnimation* animation, ZDRDelegatedAnimationCallback callback);
void* ZDRDelegatedAnimationGetUserInfo(const ZDRDelegatedAnimation* animation);
void ZDRDelegatedAnimationSetUserInfo(ZDRDelegatedAnimation* animation, void* userInfo);

bool ZDRDelegatedAnimationSetup(
    ZDRDelegatedAnimation* animation, ZDRAnimationManager* manager, ZDRModelTarget* target);
bool ZDRDelegatedAnimationEvaluate(
    ZDRDelegatedAnimation* animation, bool reverse, void* valueBytes, double t);
void ZDRDelegatedAnimationCopy(
    const ZDRDelegatedAnimation* source, ZDRDelegatedAnimation* destination);
