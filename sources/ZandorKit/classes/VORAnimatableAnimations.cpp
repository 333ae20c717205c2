#include "Host/Base/HBQueue.h"
#include "ZandorKit/classes/VORAnimatableInternal.h"
#include "ZandorKit/classes/VORMorpher.h"
#include "ZandorKit/materials/VORMaterial.h"
#include "ZandorKit/utils/VORAnimationConversions.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"

enum : uint64_t { kAddAnimation = 0, kRemoveAnimation = 1, kRemoveAllAnimations = 2 };

// All that adding needs. The flush looks at no public object: its thread may be changing it.
struct NewAnimation {
    HBRef<HCAnimation> animation; // a copy that nobody changes
    HBRef<HBString> key, slot;
    HBRef<HBObject> client; // a box with the VORAddedAnimation
    std::vector<VORAnimationBinding> bindings = {};
};

// Keys
//
// A texture slot and its owner are one object of the runtime, for which "glow" of the slot is
// "glow (emission)". Older files have it as "glow". The slot's name is null for all other objects.

static HBRef<HBString> keyInRuntime(const HBRef<HBString>& key, const HBRef<HBString>& slot)
{
    return slot ? HBStringCreateWithFormat("%@ (%@)", key, slot) : key;
}

static bool isOfSlotInOlderFile(const ZDRAnimationChannel* channel, const HBString* slot)
{
    auto group = HBCast<ZDRAnimationGroup>(channel ? channel->animation : nullptr);
    if (!group || ZDRAnimationGetClientAnimation(group))
        return false;
    for (ZDRAnimationChannel* each : HBEach<ZDRAnimationChannel>(group->channels)) {
        if (each->targetPath && each->targetPath->contains(slot))
            return true;
    }
    return false;
}

// Under the lock of the scene.
static HBRef<HBString> findKeyInRuntime(
    HBObject* coreObject, const HBRef<HBString>& key, const HBRef<HBString>& slot)
{
    auto own = keyInRuntime(key, slot);
    auto entity = HBCast<ZDREntity>(coreObject);
    const HBDictionary* animations = slot && entity ? ZDREntityGetAnimations(entity) : nullptr;
    if (!animations || animations->contains(own))
        return own;
    return isOfSlotInOlderFile(animations->get<ZDRAnimationChannel>(key), slot) ? key : own;
}

// No public object stands for the samplers of files: their animations are the owner's.
static bool isOfPublicSlot(HBObject* coreObject, std::string_view key)
{
    size_t ending = key.rfind(" (");
    if (ending == key.npos || !key.ends_with(')'))
        return false;
    auto name = HBStringCreate(key.substr(ending + 2, key.size() - ending - 3));
    auto slot = HBCast<ZDREffectSlot>(ZDRHBTypeGetModelInfoAtPath(coreObject, name, false).owner);
    return slot && slot->property != kZDREffectSlotCustom;
}

// Null for what only the slot's owner or another slot knows. Under the lock of the scene.
static HBRef<HBString> keyInObject(
    HBObject* coreObject, const HBRef<HBString>& key, const HBRef<HBString>& slot)
{
    if (!slot)
        return isOfPublicSlot(coreObject, key->text()) ? nullptr : key;
    auto ending = HBStringCreateWithFormat(" (%@)", slot);
    if (key->hasSuffix(ending->text()))
        return HBStringCreate(key->text().substr(0, key->text().size() - ending->text().size()));
    return HBEqual(findKeyInRuntime(coreObject, key, slot), key) ? key : nullptr;
}

// The end of an animation

// None for all other keys.
static ZDRBaseType typeOfUniform(const HBRef<VORAnimatable>& object, const HBRef<HBString>& key)
{
    auto entity = HBCast<ZDREntity>(object->coreObject());
    ZDREntityLockScene lock(entity);
    return entity && HBCast<VORShadable>(object)
        ? ZDREntityGetShaderModifierUniformType(entity, key)
        : kZDRBaseTypeNone;
}

static void setModelValue(const HBRef<VORAnimatable>& object, const HBRef<HBString>& keyPath,
    const HBRef<HBObject>& value);

// Of a morpher: "weights[2]".
static void setWeight(VORMorpher* morpher, const HBString* key, const HBObject* value)
{
    HBRef<HBString> rest;
    int64_t index = 0;
    double weight = 0;
    if (!VORKitSplitIndexedKey(key->text(), "weights[", &index, &rest))
        return;
    VORUnboxNumber(value, &weight);
    morpher->setWeightForTargetAtIndex(weight, index);
}

// What no table lists: a weight, a node such as "children[0]", and values of the application's own.
static void setUnlistedValue(VORAnimatable* object, const HBRef<HBString>& key,
    const HBRef<HBString>& rest, const HBRef<HBObject>& value)
{
    if (auto morpher = HBCast<VORMorpher>(object))
        return setWeight(morpher, key, value);
    auto known = HBCast<VOREntity>(object) ? object->valueForKeyPath(key) : nullptr;
    if (!rest && known)
        object->setValue(value, key);
    else if (auto next = HBCast<VORAnimatable>(known); next && rest)
        setModelValue(next, rest, value);
}

// The property itself, or one component of it as in "position.x". What the path names no property
// for stays.
static void setModelValue(const HBRef<VORAnimatable>& object, const HBRef<HBString>& keyPath,
    const HBRef<HBObject>& value)
{
    auto material = HBCast<VORMaterial>(object); // whose colour is that of a slot
    if (material
        && HBEqual(material->animationTargetForKeyPath(keyPath).keyPath, "diffuse.color"_hb))
        return material->diffuse()->setValue(value, "color"_hb);
    HBRef<HBString> key, rest;
    VORKitSplitKVCPath(keyPath, &key, &rest);
    const VORMember* member =
        VORClassGetMember(static_cast<const VORClass&>(*object->objectClass()), key);
    ZDRBaseType type = member ? member->baseType : typeOfUniform(object, key);
    if (!member && type == kZDRBaseTypeNone)
        return setUnlistedValue(object, key, rest, value);
    if (!rest)
        return object->setValue(value, key);
    if (member && member->valueClass == &kHGColorClass)
        type = kZDRBaseTypeColor4;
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
    HBRef<HCAnimation> given =
        HBBoxGet<VORAddedAnimation>(ZDRAnimationGetClientAnimation(animation))->given;
    if (HBRef<HCAnimationDelegate> delegate = given->delegate)
        onMainThread([=] { delegate->animationDidStart(given); });
}

// What the runtime has made the model value. The animation still has its place in the manager.
static HBRef<HBObject> committedValue(
    ZDRAnimationManager* manager, ZDREntity* owner, ZDRAnimation* animation, const HBString* key)
{
    auto nodes = ZDRAnimationManagerGetAnimationsForObject(manager, owner);
    auto node = nodes ? nodes->find(key) : nullptr;
    if (!node || (*node)->animation != animation || !(*node)->committedValue)
        return nullptr;
    const ZDRValue* value = (*node)->committedValue;
    return VORHKValueFromTypedBytes(ZDRValueGetBytes(value), value->baseType);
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
    HBRef<HBObject> client = ZDRAnimationGetClientAnimation(animation);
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
    bool isRemoved = ZDRAnimationGetRemoveOnCompletion(animation);
    if (owner && finished) {
        object = HBBoxGet<VORAddedAnimation>(client)->object.get();
        if (!object) // another one may stand for the same since
            object = HBCast<VORAnimatable>(ZDREntityGetPeerWrapper(owner));
        if (ZDRAnimationGetCommitWhenDone(animation)) {
            ZDREntityLockScene lock(scene);
            value = committedValue(manager, owner, animation, key);
        }
        ZDREntityLockScene lock(owner);
        if (isRemoved)
            removeFromEntity(owner, animation, key);
    }
    onMainThread([=] {
        if (object && isRemoved)
            object->forgetAnimation(client);
        auto added = HBBoxGet<VORAddedAnimation>(client);
        auto property = HBCast<HCPropertyAnimation>(added->copy);
        if (object && value && property) {
            VORTransactionScope scope;
            VORTransaction::setDisableActions(true);
            setModelValue(object, property->keyPath, value);
        }
        if (HBRef<HCAnimationDelegate> delegate = added->given->delegate)
            delegate->animationDidStop(added->given, finished);
    });
}

// Commands

static void add(ZDREntity* entity, const NewAnimation& added)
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
    if (added.slot) // an older file may have it under another key
        ZDREntityRemoveAnimationForKey(
            entity, findKeyInRuntime(entity, added.key, added.slot).get(), true);
    auto key = keyInRuntime(added.key, added.slot);
    ZDREntityAddAnimationForKey(entity, animation, converted.channel, key);
}

static void remove(ZDREntity* entity, const HBArray* keyAndSlot)
{
    auto key = findKeyInRuntime(
        entity, HBCast<HBString>(keyAndSlot->at(0)), HBCast<HBString>(keyAndSlot->at(1)));
    ZDREntityRemoveAnimationForKey(entity, key);
}

// Transitions have no keys that an object knows. The owner of slots ends theirs, too.
static void endTransitions(ZDREntity* entity)
{
    auto scene = ZDRGetScene(entity);
    ZDRAnimationManager* manager = scene ? ZDRSceneGetAnimationManager(scene) : nullptr;
    auto playing = manager ? ZDRAnimationManagerGetAnimationsForObject(manager, entity) : nullptr;
    if (!playing)
        return;
    std::vector<HBRef<HBString>> keys;
    for (auto [key, node] : *playing) {
        if (ZDRAnimationGetIsImplicit(node->animation))
            keys.push_back(key);
    }
    for (const auto& key : keys)
        ZDRAnimationManagerRemoveAnimationForKey(manager, entity, key);
}

// Those that the runtime alone has been given. Texture slots keep theirs.
static void removeUnlisted(ZDREntity* entity)
{
    auto animations = HBDictionaryCreateCopy(ZDREntityGetAnimations(entity));
    for (auto [name, channel] : *animations) {
        auto key = static_cast<HBString*>(name);
        const ZDRAnimation* animation = static_cast<ZDRAnimationChannel*>(channel)->animation;
        if (!(animation && ZDRAnimationGetClientAnimation(animation))
            && keyInObject(entity, key, nullptr))
            ZDREntityRemoveAnimationForKey(entity, key);
    }
}

static void removeAll(ZDREntity* entity, const HBArray* keysAndSlot)
{
    auto slot = HBCast<HBString>(keysAndSlot->at(1));
    for (HBString* key : HBEach<HBString>(keysAndSlot->at<HBArray>(0)))
        ZDREntityRemoveAnimationForKey(entity, findKeyInRuntime(entity, key, slot).get());
    if (slot)
        return;
    if (ZDREntityGetAnimations(entity))
        removeUnlisted(entity);
    endTransitions(entity);
}

static bool applyAnimationCommand(
    HBObject* object, uint64_t commandID, HBObject* arguments, HBString*, double)
{
    auto entity = HBCast<ZDREntity>(static_cast<VORAnimatable*>(object)->coreObject());
    if (!entity)
        return true;
    if (commandID == kAddAnimation)
        add(entity, *HBBoxGet<NewAnimation>(arguments));
    else if (commandID == kRemoveAnimation)
        remove(entity, static_cast<HBArray*>(arguments));
    else
        removeAll(entity, static_cast<HBArray*>(arguments));
    return true;
}

// The table of the public object
//
// Under each key it has a box with the VORAddedAnimation of the application, or the runtime's
// channel of one that no application has made.

// The main queue takes out what has ended, beside the thread that uses the object. What leaves a
// table is released after the lock: delegates are the application's.
static constinit HBMutex tablesMutex{"animations of public objects"};

// The last one that is added comes last, as in the runtime: it covers the others. Null takes the
// animation away.
static void setKnown(HBMutableDictionary* table, HBString* key, HBObject* animation)
{
    HBRef<HBObject> previous;
    std::lock_guard lock(tablesMutex);
    previous = table->get(key);
    table->remove(key);
    table->set(key, animation);
}

static void setTable(HBRef<HBMutableDictionary>* place, HBRef<HBMutableDictionary> table)
{
    std::lock_guard lock(tablesMutex);
    std::swap(*place, table);
}

void VORAnimatable::forgetAnimation(const HBRef<HBObject>& added)
{
    const HBString* key = HBBoxGet<VORAddedAnimation>(added)->key;
    std::lock_guard lock(tablesMutex);
    HBMutableDictionary* animations = state<VORAnimatableReserved>().animations;
    if (animations && animations->get(key) == added)
        animations->remove(key); // the caller keeps it
}

HBRef<HBMutableDictionary> VORAnimatable::knownAnimations() const
{
    HBRef<HBMutableDictionary>& known = state<VORAnimatableReserved>().animations;
    if (std::lock_guard lock(tablesMutex); known)
        return known;
    auto entity = HBCast<ZDREntity>(coreObject());
    auto made = HBMutableDictionaryCreate();
    auto slot = slotName();
    std::vector<HBRef<VORAnimatable>> objects; // go after the lock
    ZDREntityLockScene sceneLock(entity);      // what ends meanwhile is forgotten after this
    if (const HBDictionary* animations = entity ? ZDREntityGetAnimations(entity) : nullptr) {
        for (auto [key, value] : *animations) {
            auto channel = static_cast<ZDRAnimationChannel*>(value);
            const ZDRAnimation* animation = ZDRAnimationChannelGetAnimation(channel);
            HBObject* client = animation ? ZDRAnimationGetClientAnimation(animation) : nullptr;
            auto added = HBBoxGet<VORAddedAnimation>(client);
            objects.push_back(added ? added->object.get() : nullptr);
            if (objects.back() && objects.back() != this)
                continue; // of a texture slot, or of its owner
            if (auto own = keyInObject(entity, static_cast<HBString*>(key), slot))
                made->set(own, client ? client : channel);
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
    VORAddedAnimation added{animation, VORAnimationCopyDetached(animation), animation->duration,
        givenKey ? givenKey : createKey(this), this};
    if (added.duration == 0)
        added.duration = VORTransaction::animationDuration();
    if (added.duration == 0)
        added.duration = kDefaultDuration;
    playAnimation(std::move(added));
}

void VORAnimatable::playAnimation(VORAddedAnimation added)
{
    HBRef<HCAnimation> animation = added.copy;
    if (animation->duration != added.duration) {
        animation = animation->copy();
        animation->duration = added.duration;
    }
    NewAnimation arguments{.animation = animation,
        .key = added.key,
        .slot = slotName(),
        .client = HBBoxCreate(std::move(added))};
    findTargets(this, animation, &arguments.bindings);
    setKnown(knownAnimations().get(), arguments.key, arguments.client);
    VORTransaction::postCommandWithContext(nullptr, this, kAddAnimation,
        HBBoxCreate(std::move(arguments)).get(), nullptr, applyAnimationCommand);
}

void VORAnimatable::removeAllAnimations()
{
    if (isPresentationInstance())
        return model<VORAnimatable>()->removeAllAnimations();
    stopAnimations(this);
    setTable(&state<VORAnimatableReserved>().animations, HBMutableDictionaryCreate());
}

// In the runtime's object of the given one, whose texture slot this may be.
void VORAnimatable::stopAnimations(VORAnimatable* owner) const
{
    auto keys = animationKeys();
    VORTransaction::postCommandWithContext(nullptr, owner, kRemoveAllAnimations,
        HBArrayCreate({keys.get(), slotName()}).get(), nullptr, applyAnimationCommand);
}

void VORAnimatable::removeAnimationForKey(const HBRef<HBString>& key)
{
    if (isPresentationInstance())
        return model<VORAnimatable>()->removeAnimationForKey(key);
    if (!key)
        return;
    setKnown(knownAnimations().get(), key, nullptr);
    VORTransaction::postCommandWithContext(nullptr, this, kRemoveAnimation,
        HBArrayCreate({key, slotName()}).get(), nullptr, applyAnimationCommand);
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
    auto added = HBBoxGet<VORAddedAnimation>(known);
    return added ? added->createCopy() : nullptr;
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
        auto own = findKeyInRuntime(core, key, object->slotName());
        ZDRAnimationManagerPauseAnimationForKey(manager, core, own, isPaused);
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
        && ZDRAnimationManagerGetAnimationForKeyIsPaused(
            manager, core, findKeyInRuntime(core, key, slotName()).get());
}

// Copies

static HBRef<HBDictionary> copyTable(const HBRef<HBMutableDictionary>& table)
{
    std::lock_guard lock(tablesMutex);
    return HBDictionaryCreateCopy(table);
}

// What no application has made keeps its curves, which the host's animations don't have. The result
// is for the table of the object.
static HBRef<HBObject> copyChannel(
    const ZDRAnimationChannel* channel, VORAnimatable* object, ZDREntity* entity, HBString* key)
{
    auto copy = ZDRAnimationChannelCreateCopy(channel);
    ZDREntityLockScene lock(entity);
    ZDRAnimation* animation = ZDRAnimationChannelGetAnimation(copy);
    if (!animation)
        return nullptr;
    HBRef<HBObject> known = copy;
    if (auto client = HBBoxGet<VORAddedAnimation>(ZDRAnimationGetClientAnimation(animation))) {
        VORAddedAnimation added = *client;
        added.object = object;
        known = HBBoxCreate(std::move(added));
        ZDRAnimationSetClientAnimation(animation, known);
    }
    ZDREntityAddAnimationForKey(entity, animation, copy, key);
    return known;
}

// Null unless this very animation of the application plays under the key.
static HBRef<ZDRAnimationChannel> playingChannel(
    const ZDREntity* entity, const HBString* key, const HBObject* client)
{
    ZDREntityLockScene lock(entity);
    const HBDictionary* animations = entity ? ZDREntityGetAnimations(entity) : nullptr;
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

// The owner of a texture slot copies what an older file has under one key for both, too.
static HBRef<HBString> keyInCopy(
    const VORAnimatable* object, const VORAnimatable* copy, const HBRef<HBString>& key)
{
    if (!copy->slotName())
        return key;
    auto entity = object->coreObject();
    ZDREntityLockScene lock(entity);
    bool isShared = HBEqual(findKeyInRuntime(entity, key, object->slotName()), key);
    return isShared ? key : keyInRuntime(key, copy->slotName());
}

// A texture slot without an owner keeps them until it has one.
void VORAnimatable::copyAnimationsTo(VORAnimatable* copy) const
{
    auto entity = HBCast<ZDREntity>(coreObject()), copied = HBCast<ZDREntity>(copy->coreObject());
    auto animations = copyTable(knownAnimations());
    for (auto [name, value] : *animations) {
        auto key = static_cast<HBString*>(name);
        if (!copied) {
            setKnown(copy->knownAnimations().get(), key, value);
            continue;
        }
        auto added = HBBoxGet<VORAddedAnimation>(value);
        HBRef<ZDRAnimationChannel> channel = added
            ? playingChannel(entity, keyInRuntime(key, slotName()).get(), value)
            : HBRef(HBCast<ZDRAnimationChannel>(value));
        if (added && (!channel || canAddAgain(this, added->copy, channel)))
            copy->playAnimation({added->given, added->copy, added->duration, key, copy});
        else if (HBRef<HBObject> known =
                     copyChannel(channel, copy, copied, keyInCopy(this, copy, key).get()))
            setKnown(copy->knownAnimations().get(), key, known);
    }
}
