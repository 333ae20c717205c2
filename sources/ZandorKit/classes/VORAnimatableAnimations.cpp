#include "Host/Base/HBQueue.h"
#include "ZandorKit/classes/VORAnimatableInternal.h"
#include "ZandorKit/utils/VORAnimationConversions.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

enum : uint64_t { kAddAnimation = 0, kRemoveAnimation = 1, kRemoveAllAnimations = 2 };

// All that adding needs. The flush looks at no public object: its thread may be changing it.
struct AddedAnimation {
    HBRef<HCAnimation> animation; // a copy that nobody else has
    HBRef<HCAnimation> client;    // as the application gave it
    HBRef<HBString> key;
    std::vector<VORAnimationBinding> bindings = {};
};

// The end of an animation

// The property itself, or one component of it as in "position.x". What the path names no property
// for stays.
static void setModelValue(const HBRef<VORAnimatable>& object, const HBRef<HBString>& keyPath,
    const HBRef<HBObject>& value)
{
    HBRef<HBString> key, rest;
    VORKitSplitKVCPath(keyPath, &key, &rest);
    const VORMember* member =
        VORClassGetMember(static_cast<const VORClass&>(*object->objectClass()), key);
    if (!member)
        return;
    if (!rest)
        return object->setValue(value, key);
    ZDRBaseType type = member->valueClass == &kHGColorClass ? kZDRBaseTypeColor4 : member->baseType;
    if (type == kZDRBaseTypePtr) {
        if (auto next = HBCast<VORAnimatable>(object->valueForKey(key)))
            setModelValue(next, rest, value);
        return;
    }
    alignas(16) char bytes[sizeof(HCTransform3D)] = {};
    ZDRModelInfo component;
    if (!VORWriteValueToTypedBytes(object->valueForKey(key).get(), bytes, type))
        return;
    ZDRResolveValuePath(
        bytes, type, kZDRTypeSemanticPlain, ZDRModelPath(rest->text(), false), &component);
    if (component.address
        && VORWriteValueToTypedBytes(value, component.address, component.baseType))
        object->setValue(VORHKValueFromTypedBytes(bytes, type), key);
}

static void onMainThread(HBTask task)
{
    if (HBIsMainThread())
        task();
    else
        HBMainQueueAsync(std::move(task));
}

static void animationDidStart(ZDRAnimation* animation)
{
    auto client = HBCast<HCAnimation>(ZDRAnimationGetClientAnimation(animation));
    HBRef<HCAnimationDelegate> delegate = client ? client->delegate : nullptr;
    if (delegate)
        onMainThread([=, client = HBRef(client)] { delegate->animationDidStart(client); });
}

// What the runtime has made the model value. The animation still has its place in the manager.
static HBRef<HBObject> committedValue(
    ZDRAnimationManager* manager, ZDREntity* owner, ZDRAnimation* animation, const HBString* key)
{
    auto nodes = ZDRAnimationManagerGetAnimationsForObject(manager, owner);
    auto node = nodes ? nodes->find(key) : nullptr;
    if (!node || (*node)->animation != animation || !(*node)->stack)
        return nullptr;
    // Not that of its model value, which it may share with a stack of the whole vector.
    const ZDRModelTarget* target = (*node)->stack->target;
    ZDRModelInfo place{
        target->target, target->targetAddress, target->baseType, target->typeSemantic};
    auto value = ZDRModelValueStorageCopyModelValue(manager->modelValueStorage, &place);
    return value ? VORHKValueFromTypedBytes(ZDRValueGetBytes(value), target->baseType) : nullptr;
}

// Unless another animation has taken the key.
static void removeFromEntity(ZDREntity* owner, const ZDRAnimation* animation, HBString* key)
{
    const HBDictionary* animations = ZDREntityGetAnimations(owner);
    auto channel = animations ? animations->get<ZDRAnimationChannel>(key) : nullptr;
    if (channel && ZDRAnimationChannelGetAnimation(channel) == animation)
        ZDREntityRemoveAnimationForKey(owner, key, true);
}

void VORAnimatable::animationDidStop(
    ZDRAnimation* animation, bool finished, ZDRAnimationManager* manager, HBString* givenKey)
{
    HBRef<HCAnimation> client = HBCast<HCAnimation>(ZDRAnimationGetClientAnimation(animation));
    HBRef<HBString> key = givenKey;
    // The owner may be leaving the scene whose manager this is, or be giving the key to another
    // one.
    auto scene = ZDRSceneGetSceneWithSceneID(manager->sceneID);
    HBRef<ZDREntity> owner;
    {
        ZDREntityLockScene lock(scene);
        owner = ZDRAnimationGetOwner(animation);
    }
    HBRef<HBObject> value;
    HBRef<VORAnimatable> object;
    if (owner && ZDRAnimationGetRemoveOnCompletion(animation)) {
        object = HBCast<VORAnimatable>(ZDREntityGetPeerWrapper(owner));
        if (finished && ZDRAnimationGetCommitWhenDone(animation)) {
            ZDREntityLockScene lock(scene);
            value = committedValue(manager, owner, animation, key);
        }
        ZDREntityLockScene lock(owner);
        if (finished)
            removeFromEntity(owner, animation, key);
    }
    onMainThread([=] {
        if (object && finished)
            object->forgetAnimation(client, key);
        if (auto property = HBCast<HCPropertyAnimation>(client); object && value && property) {
            VORTransactionScope scope;
            VORTransaction::setDisableActions(true);
            setModelValue(object, property->keyPath, value);
        }
        if (client && client->delegate)
            client->delegate->animationDidStop(client, finished);
    });
}

// Commands

static void add(ZDREntity* entity, const AddedAnimation& added)
{
    VORConvertedAnimation converted =
        HCAnimationToVORAnimation(added.animation, entity, added.bindings);
    ZDRAnimation* animation = converted.animation;
    if (!animation)
        return;
    if (!ZDRAnimationGetIsSceneTimeBased(animation) && added.animation->beginTime != 0)
        ZDRAnimationSetBeginTime(
            animation, added.animation->beginTime - ZDRTransactionGetAnimationStartTime());
    ZDRAnimationSetClientAnimation(animation, added.client);
    *ZDRAnimationGetAnimationCallbacks(animation) = {
        animationDidStart, VORAnimatable::animationDidStop};
    ZDREntityAddAnimationForKey(entity, animation, converted.channel, added.key);
}

static bool applyAnimationCommand(
    HBObject* object, uint64_t commandID, HBObject* arguments, HBString*, double)
{
    auto entity = HBCast<ZDREntity>(static_cast<VORAnimatable*>(object)->coreObject());
    if (!entity)
        return true;
    if (commandID == kAddAnimation)
        add(entity, *HBBoxGet<AddedAnimation>(arguments));
    else if (commandID == kRemoveAnimation)
        ZDREntityRemoveAnimationForKey(entity, static_cast<HBString*>(arguments));
    else
        ZDREntityRemoveAllAnimations(entity);
    return true;
}

// The table of the public object
//
// Under each key it has the animation as the application gave it, or the runtime's channel of one
// that no application has made.

// The main queue takes out what has ended, beside the thread that uses the object. What leaves a
// table is released after the lock: delegates are the application's.
static constinit HBMutex tablesMutex{"animations of public objects"};

// Null takes the animation away.
static void setKnown(HBMutableDictionary* table, HBString* key, HBObject* animation)
{
    HBRef<HBObject> previous;
    std::lock_guard lock(tablesMutex);
    previous = table->get(key);
    table->set(key, animation);
}

static void setTable(HBRef<HBMutableDictionary>* place, HBRef<HBMutableDictionary> table)
{
    std::lock_guard lock(tablesMutex);
    std::swap(*place, table);
}

void VORAnimatable::forgetAnimation(const HBRef<HCAnimation>& animation, const HBRef<HBString>& key)
{
    std::lock_guard lock(tablesMutex);
    HBMutableDictionary* animations = state<VORAnimatableReserved>().animations;
    if (animations && animations->get(key) == animation)
        animations->remove(key); // the caller keeps it
}

HBRef<HBMutableDictionary> VORAnimatable::knownAnimations() const
{
    HBRef<HBMutableDictionary>& known = state<VORAnimatableReserved>().animations;
    if (std::lock_guard lock(tablesMutex); known)
        return known;
    auto entity = HBCast<ZDREntity>(coreObject());
    auto made = HBMutableDictionaryCreate();
    ZDREntityLockScene sceneLock(entity); // what ends meanwhile is forgotten after this
    if (const HBDictionary* animations = entity ? ZDREntityGetAnimations(entity) : nullptr) {
        for (auto [key, value] : *animations) {
            auto channel = static_cast<ZDRAnimationChannel*>(value);
            const ZDRAnimation* animation = ZDRAnimationChannelGetAnimation(channel);
            HBObject* client = animation ? ZDRAnimationGetClientAnimation(animation) : nullptr;
            made->set(const_cast<HBObject*>(key), client ? client : channel);
        }
    }
    setTable(&known, made);
    return made;
}

// In the order in which the conversion meets them.
static void findTargets(const VORAnimatable* object, const HCAnimation* animation,
    std::vector<VORAnimationBinding>* bindings)
{
    if (auto group = HBCast<HCAnimationGroup>(animation)) {
        for (HCAnimation* member : group->animations)
            findTargets(object, member, bindings);
    }
    auto property = HBCast<HCPropertyAnimation>(animation);
    if (!property || !property->keyPath)
        return;
    if (auto words = VORAnimationCopyPathWords(property)) {
        bindings->push_back({{object->coreObject(), property->keyPath}, words, nullptr, nullptr});
        return;
    }
    bindings->push_back({object->animationTargetForKeyPath(property->keyPath), nullptr,
        property->keyPath, VORCopyValueFromPeerProperty(object, property->keyPath)});
}

static HBRef<HBString> createKey(const VORAnimatable* object)
{
    static std::atomic<int32_t> count = 0;
    return HBStringCreateWithFormat("%p-%d", object, count++);
}

void VORAnimatable::addAnimation(
    const HBRef<HCAnimation>& animation, const HBRef<HBString>& givenKey)
{
    if (isPresentationInstance())
        return model<VORAnimatable>()->addAnimation(animation, givenKey);
    if (!animation)
        return VORKitLogErr("attempt to add a null animation on %@", this);
    auto property = HBCast<HCPropertyAnimation>(animation);
    if (!property && !HBCast<HCAnimationGroup>(animation))
        return VORKitLogErr("can't add an abstract animation to %@", this);
    if (property && !property->keyPath)
        return VORKitLogErr("can'add an animation with no path");
    if (!HBCast<ZDREntity>(coreObject()))
        return VORKitLogErr("%@ has no values that can be animated", this);

    static constexpr double kDefaultDuration = 0.25;
    AddedAnimation added{.animation = animation->copy(), .client = animation, .key = givenKey};
    if (!added.key)
        added.key = createKey(this);
    double& duration = added.animation->duration;
    if (duration == 0)
        duration = VORTransaction::animationDuration();
    if (duration == 0)
        duration = kDefaultDuration;
    findTargets(this, added.animation, &added.bindings);
    setKnown(knownAnimations().get(), added.key, animation);
    VORTransaction::postCommandWithContext(nullptr, this, kAddAnimation,
        HBBoxCreate(std::move(added)).get(), nullptr, applyAnimationCommand);
}

void VORAnimatable::removeAllAnimations()
{
    if (isPresentationInstance())
        return model<VORAnimatable>()->removeAllAnimations();
    setTable(&state<VORAnimatableReserved>().animations, HBMutableDictionaryCreate());
    VORTransaction::postCommandWithContext(
        nullptr, this, kRemoveAllAnimations, nullptr, nullptr, applyAnimationCommand);
}

void VORAnimatable::removeAnimationForKey(const HBRef<HBString>& key)
{
    if (isPresentationInstance())
        return model<VORAnimatable>()->removeAnimationForKey(key);
    if (!key)
        return;
    setKnown(knownAnimations().get(), key, nullptr);
    VORTransaction::postCommandWithContext(
        nullptr, this, kRemoveAnimation, key, nullptr, applyAnimationCommand);
}

HBArrayOf<HBString> VORAnimatable::animationKeys() const
{
    if (isPresentationInstance())
        return model<VORAnimatable>()->animationKeys();
    auto known = knownAnimations();
    std::lock_guard lock(tablesMutex);
    return HBArrayOf<HBString>(HBDictionaryCreateKeyArray(known).get());
}

HBRef<HCAnimation> VORAnimatable::animationForKey(const HBRef<HBString>& key) const
{
    if (isPresentationInstance())
        return model<VORAnimatable>()->animationForKey(key);
    if (!key)
        return nullptr;
    HBRef<HBObject> known;
    {
        auto table = knownAnimations();
        std::lock_guard lock(tablesMutex);
        known = table->get(key);
    }
    if (auto channel = HBCast<ZDRAnimationChannel>(known)) {
        ZDREntityLockScene lock(coreObject().get());
        return VORAnimationToHCAnimation(channel);
    }
    auto animation = HBCast<HCAnimation>(known);
    return animation ? animation->copy() : nullptr;
}

// Pausing

static void setIsPaused(const VORAnimatable* object, const HBRef<HBString>& key, bool isPaused)
{
    auto core = object->coreObject();
    auto manager = object->animationManager();
    if (!core || !manager || !key)
        return;
    {
        ZDREntityLockScene lock(core);
        ZDRAnimationManagerPauseAnimationForKey(manager, core, key, isPaused);
    }
    if (!isPaused)
        ZDRNotificationCenterPostNotification(
            ZDRNotificationCenterGetSharedInstance(), kZDRSystemTimeBasedAnimationStarted, manager);
}

void VORAnimatable::pauseAnimationForKey(const HBRef<HBString>& key)
{
    setIsPaused(this, key, true);
}

void VORAnimatable::resumeAnimationForKey(const HBRef<HBString>& key)
{
    setIsPaused(this, key, false);
}

bool VORAnimatable::isAnimationForKeyPaused(const HBRef<HBString>& key) const
{
    auto core = coreObject();
    auto manager = animationManager();
    ZDREntityLockScene lock(core);
    return core && manager && key
        && ZDRAnimationManagerGetAnimationForKeyIsPaused(manager, core, key);
}

// Copies

// What no application has made keeps its curves, which the host's animations don't have.
static void copyChannel(const ZDRAnimationChannel* channel, ZDREntity* entity, HBString* key)
{
    auto copy = ZDRAnimationChannelCreateCopy(channel);
    ZDREntityLockScene lock(entity);
    if (ZDRAnimation* animation = ZDRAnimationChannelGetAnimation(copy))
        ZDREntityAddAnimationForKey(entity, animation, copy, key);
}

// Null unless this very animation of the application plays under the key.
static HBRef<ZDRAnimationChannel> playingChannel(
    const ZDREntity* entity, const HBString* key, const HBObject* client)
{
    ZDREntityLockScene lock(entity);
    const HBDictionary* animations = ZDREntityGetAnimations(entity);
    auto channel = animations ? animations->get<ZDRAnimationChannel>(key) : nullptr;
    ZDRAnimation* animation = channel ? ZDRAnimationChannelGetAnimation(channel) : nullptr;
    return animation && ZDRAnimationGetClientAnimation(animation) == client ? channel : nullptr;
}

// Not when a texture slot of the object has got the animation: its path begins at the slot, and
// only the runtime knows the whole way.
static bool canAddAgain(
    const VORAnimatable* object, const HCAnimation* animation, const ZDRAnimationChannel* channel)
{
    std::vector<VORAnimationBinding> bindings;
    findTargets(object, animation, &bindings);
    return std::ranges::any_of(bindings, [channel](const VORAnimationBinding& binding) {
        if (binding.pathWords || binding.customValue)
            return true;
        HBObject* start = binding.target.object;
        ZDREntityLockScene lock(start);
        ZDRModelInfo place = ZDRHBTypeGetModelInfoAtPath(start, binding.target.keyPath, false);
        const ZDRModelTarget* target = channel->target;
        return place.address && (!target || target->targetAddress == place.address);
    });
}

void VORAnimatable::copyAnimationsTo(VORAnimatable* copy) const
{
    auto entity = HBCast<ZDREntity>(coreObject()), copied = HBCast<ZDREntity>(copy->coreObject());
    if (!entity || !copied)
        return;
    HBRef<HBDictionary> animations;
    {
        auto table = knownAnimations();
        std::lock_guard lock(tablesMutex);
        animations = HBDictionaryCreateCopy(table);
    }
    for (auto [name, value] : *animations) {
        auto key = static_cast<HBString*>(name);
        auto animation = HBCast<HCAnimation>(value);
        if (animation && playingChannel(copied, key, animation))
            continue; // a texture slot has brought it along
        HBRef<ZDRAnimationChannel> channel = animation ? playingChannel(entity, key, animation)
                                                       : HBRef(HBCast<ZDRAnimationChannel>(value));
        if (animation && (!channel || canAddAgain(this, animation, channel)))
            copy->addAnimation(animation, key);
        else
            copyChannel(channel, copied, key);
    }
    // Known again when it is asked for.
    setTable(&copy->state<VORAnimatableReserved>().animations, nullptr);
}
