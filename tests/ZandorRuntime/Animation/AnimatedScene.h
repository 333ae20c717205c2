/*
 * Gives animation tests a scene with a single node and a clock they set themselves. makeValue()
 * and makeAnimation() build what is to be played, add() attaches it under a key and fixes its
 * start, and evaluate() or frame() applies it for a given system time. The position is then read
 * from the node's transform. Nothing here waits for real time.
 */
#pragma once

#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Animation/ZDRDelegatedAnimation.h"
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <gtest/gtest.h>

// The value is filled from the address of bytes, so T must have the size and layout of the given
// base type. The overloads below keep such pairs together.
template <class T> HBRef<ZDRValue> makeValue(ZDRBaseType type, const T& bytes)
{
    auto value = ZDRValueCreate(type, 1);
    ZDRValueInitFrom(value, &bytes);
    return value;
}

// The type of the argument picks the base type: 1.0 and 1.0f give different ones. A plain int is
// ambiguous between double, float and bool and doesn't compile.
inline HBRef<ZDRValue> makeValue(double number)
{
    return makeValue(kZDRBaseTypeHGFloat, number);
}

inline HBRef<ZDRValue> makeValue(float number)
{
    return makeValue(kZDRBaseTypeFloat, number);
}

inline HBRef<ZDRValue> makeValue(const ZDRVector3& vector)
{
    return makeValue(kZDRBaseTypeVector3, vector);
}

inline HBRef<ZDRValue> makeValue(bool flag)
{
    return makeValue(kZDRBaseTypeBool, flag);
}

// From one value to another, linearly, in one second.
template <class T> HBRef<ZDRSimpleAnimation> makeAnimation(const T& from, const T& to)
{
    auto animation = ZDRSimpleAnimationCreate();
    ZDRSimpleAnimationSetStartValue(animation, makeValue(from).get());
    ZDRSimpleAnimationSetEndValue(animation, makeValue(to).get());
    ZDRAnimationSetDuration(animation, 1);
    return animation;
}

// A scene with one node, and what a renderer does with it.
struct AnimatedScene : testing::Test {
    HBRef<ZDRScene> scene = ZDRSceneCreate();
    HBRef<ZDRNode> node = ZDRNodeCreate();
    // Initialised from scene, so it has to be declared after it.
    HBRef<ZDRAnimationManager> manager = ZDRSceneGetAnimationManager(scene);
    // Handed to the manager beside the system time; it stays 0 unless a test changes it.
    double sceneTime = 0;

    AnimatedScene() { ZDRSceneSetRootNode(scene, node); }

    // Applies the animations without telling anyone. Tests that expect callbacks use frame(),
    // which triggers them once the values are written.
    void evaluate(double systemTime)
    {
        ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
        ZDRAnimationManagerApply(manager, systemTime, sceneTime);
    }
    void frame(double systemTime)
    {
        evaluate(systemTime);
        ZDRAnimationManagerTriggerCallbacks(manager);
    }

    // Static, so that tests without this fixture can use it, too. The path is split into
    // components before the channel gets it.
    static HBRef<ZDRAnimationChannel> makeChannel(
        const HBRef<ZDRAnimation>& animation, const char* path)
    {
        auto channel = ZDRAnimationChannelCreate();
        ZDRAnimationChannelSetAnimation(channel, animation);
        ZDRAnimationChannelSetTargetPath(
            channel, ZDRCreatePathComponentsFromString(HBStringCreate(path).get()).get());
        return channel;
    }
    // Starts at the system time 0.
    void add(const HBRef<ZDRAnimation>& animation, const char* path, HBString* key)
    {
        ZDREntityAddAnimationForKey(node, animation, makeChannel(animation, path).get(), key);
        start(key);
    }
    void add(const HBRef<ZDRAnimationGroup>& group, HBString* key)
    {
        // No channel is passed for the group itself; the animations inside it bring their own.
        ZDREntityAddAnimationForKey(node, group, nullptr, key);
        start(key);
    }
    // Replaces the start time by the animation's begin time, so one that begins at 2 starts when
    // evaluate() is given 2. The key must have been added to the node before, as the result of
    // find() is dereferenced at once.
    void start(HBString* key)
    {
        ZDRAnimationNode* playing =
            *ZDRAnimationManagerGetAnimationsForObject(manager, node)->find(key);
        ZDRAnimationNodeSetStartTime(playing, ZDRAnimationGetBeginTime(playing->animation));
    }

    ZDRVector3 position() const
    {
        ZDRVector3 position;
        ZDRTransformsGetPosition(ZDRNodeGetTransform(node), &position);
        return position;
    }
    double x() const { return position().x; }
    void moveTo(const ZDRVector3& position)
    {
        ZDRTransformsSetPosition(ZDRNodeGetTransform(node), position);
    }
};
