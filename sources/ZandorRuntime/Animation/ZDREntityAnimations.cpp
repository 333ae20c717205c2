/*
 * Keeps the animations of an entity by key and starts or stops them in the scene's animation
 * manager. The dictionary under kZDRAnimationsKey is the lasting record, from key to channel, and
 * each channel holds its animation; the manager knows only what plays. An entity outside a scene
 * just collects channels, which start when it enters one. Leaving the scene stops them but keeps
 * the dictionary, so they can start again. An animation's owner is set on adding and cleared on
 * removal.
 */
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Animation/ZDRTransactionAnimations.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

static void startChannel(
    ZDREntity* entity, ZDRScene* scene, ZDRAnimationChannel* channel, HBString* key)
{
    ZDRAnimationManager* manager = ZDRSceneGetAnimationManager(scene);
    if (!manager)
        return;
    ZDRAnimation* animation = ZDRAnimationChannelGetAnimation(channel);
    // The target read below comes from this step. Both callers make the channel relative only
    // after it has been started.
    ZDRAnimationChannelComputeTargetsIfNeeded(channel, entity);
    // A group is added for the entity as a whole and needs no target of its own. A single
    // animation without a target is logged and not started, though its channel stays in the
    // entity's dictionary.
    if (auto group = HBCast<ZDRAnimationGroup>(animation)) {
        ZDRAnimationManagerAddAnimationGroupForKey(manager, group, entity, key);
    } else if (ZDRModelTarget* target = ZDRAnimationChannelGetTarget(channel)) {
        ZDRAnimationManagerAddAnimationForKey(manager, animation, target, entity, key, channel);
    } else {
        ZDRLogErr("failed to re-resove animation path");
    }
}

void ZDREntityAddAnimationForKey(
    ZDREntity* entity, ZDRAnimation* animation, ZDRAnimationChannel* channel, HBString* key)
{
    // Both may be held only by what the key names now.
    HBRef<ZDRAnimation> keptAnimation = animation;
    HBRef<ZDRAnimationChannel> keptChannel = channel;
    // Immediate, so that an emptied dictionary stays in place for the new channel.
    ZDREntityRemoveAnimationForKey(entity, key, true);

    // Only after the removal: if the same animation is added again under its key, removing it
    // clears the owner.
    ZDRAnimationSetOwner(animation, entity);
    if (!keptChannel)
        keptChannel = ZDRAnimationChannelCreate();
    ZDRAnimationChannelSetAnimation(keptChannel, animation);
    ZDREntityGetSubAttributeDictionary(entity, kZDRAnimationsKey, true)->set(key, keptChannel);
    if (auto scene = ZDRGetScene(entity))
        startChannel(entity, scene, keptChannel, key);
    ZDRAnimationChannelMakeRelative(keptChannel);
}

// A copy of the entity may have taken the animation over.
static void disownAnimation(ZDREntity* entity, HBObject* channel)
{
    auto animation = ZDRAnimationChannelGetAnimation(static_cast<ZDRAnimationChannel*>(channel));
    if (animation && ZDRAnimationGetOwner(animation) == entity)
        ZDRAnimationSetOwner(animation, nullptr);
}

void ZDREntityRemoveAnimationForKey(ZDREntity* entity, HBString* key, bool immediate)
{
    // Without a dictionary the manager isn't asked at all. With one it is, even if the key is not
    // in it.
    HBRef<HBMutableDictionary> animations = ZDREntityGetAnimations(entity);
    if (!animations)
        return;
    // Held here because the channel is still needed for disowning after the manager has let go of
    // it.
    HBRef<HBObject> channel = animations->get(key);
    auto scene = ZDRGetScene(entity);
    if (auto manager = scene ? ZDRSceneGetAnimationManager(scene) : nullptr)
        ZDRAnimationManagerRemoveAnimationForKey(manager, entity, key);
    if (channel)
        disownAnimation(entity, channel);
    animations->remove(key);
    if (!immediate && !animations->count())
        ZDREntitySetAttribute(entity, kZDRAnimationsKey, nullptr);
}

void ZDREntityRemoveAllAnimations(ZDREntity* entity)
{
    auto scene = ZDRGetScene(entity);
    if (auto manager = scene ? ZDRSceneGetAnimationManager(scene) : nullptr)
        ZDRAnimationManagerRemoveAnimationsForObject(manager, entity);
    HBRef<HBMutableDictionary> animations = ZDREntityGetAnimations(entity);
    if (!animations)
        return;
    // Before the attribute is cleared, which is what drops the channels from the entity.
    for (auto [key, channel] : *animations)
        disownAnimation(entity, channel);
    ZDREntitySetAttribute(entity, kZDRAnimationsKey, nullptr);
}

// A transaction that brings an object into a scene doesn't wait for a movement without an end.
static void letTransactionEnd(ZDREntity* entity, ZDRScene* scene, HBString* key)
{
    const ZDRAnimationManager* manager = ZDRSceneGetAnimationManager(scene);
    auto playing = manager ? ZDRAnimationManagerGetAnimationsForObject(manager, entity) : nullptr;
    // Finds only what startChannel has really started, so this has to run after it. Without a
    // manager or a playing node there is nothing to complete.
    auto node = playing ? playing->find(key) : nullptr;
    if (node && ZDRAnimationIsEndless((*node)->animation))
        ZDRTransactionAnimationDidComplete(*node);
}

void ZDREntityAddAnimationsIntoScene(ZDREntity* entity, ZDRScene* scene)
{
    if (!ZDREntityGetAnimations(entity))
        return;
    // A copy, so that a change to the entity's animations during a start can't disturb the loop.
    auto animations = HBDictionaryCreateCopy(ZDREntityGetAnimations(entity));
    for (auto [key, value] : *animations) {
        auto channel = static_cast<ZDRAnimationChannel*>(value);
        startChannel(entity, scene, channel, static_cast<HBString*>(key));
        letTransactionEnd(entity, scene, static_cast<HBString*>(key));
        ZDRAnimationChannelMakeRelative(channel);
    }
}

void ZDREntityRemoveAnimationsFromScene(ZDREntity* entity, ZDRScene* scene)
{
    // Owners and dictionary stay as they are, ready for ZDREntityAddAnimationsIntoScene.
    if (ZDRAnimationManager* manager = ZDRSceneGetAnimationManager(scene))
        ZDRAnimationManagerRemoveAnimationsForObject(manager, entity, true);
}
