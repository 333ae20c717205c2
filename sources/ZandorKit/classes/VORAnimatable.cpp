/*
 * Ties an application's object to the runtime object that is drawn and animated, and keeps copies
 * of the runtime object's plain values. The member tables of the classes steer the work: their
 * stored rows say which values to sync, which commands to apply and which runtime key paths to
 * animate. An object either makes its runtime object or is made around an existing one, and begin
 * fills in the values under the scene's lock before the object is entered as the wrapper. When it
 * goes, a command in the current transaction releases the runtime object.
 */
#include "ZandorKit/classes/VORAnimatableInternal.h"

#include "ZandorKit/classes/VORScene.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <bit>

// addAnimation stands here twice: with a key from the caller, and with null in the key's place.
static constexpr VORMember kMembers[] = {
    VORMessage<&VORAnimatable::addAnimation>("addAnimationForKey"_hb),
    VORMessage<&VORAnimatable::addAnimation, nullptr>("addAnimation"_hb),
    VORMessage<&VORAnimatable::removeAllAnimations>("removeAllAnimations"_hb),
    VORMessage<&VORAnimatable::removeAnimationForKey>("removeAnimationForKey"_hb),
    VORMessage<&VORAnimatable::animationKeys>("animationKeys"_hb),
    VORMessage<&VORAnimatable::animationForKey>("animationForKey"_hb),
    VORMessage<&VORAnimatable::pauseAnimationForKey>("pauseAnimationForKey"_hb),
    VORMessage<&VORAnimatable::resumeAnimationForKey>("resumeAnimationForKey"_hb),
};

constinit VORClass kVORAnimatableClass{
    {.name = "VORAnimatable", .base = &kVORObjectClass, .members = kMembers}};

// Plain values

// Calls the function for each row of a plain value, those of the bases first.
template <class Function> static void forEachStoredMember(const VORClass& type, Function&& function)
{
    if (type.superclass())
        forEachStoredMember(*type.superclass(), function);
    // Each set bit names a row, and rows & (rows - 1) clears the lowest one: 0b1010 gives row 1,
    // then row 3, then ends. Stored rows must therefore be among the first 64 of a class.
    for (uint64_t rows = type.storedMembers; rows; rows &= rows - 1)
        function(type.members[std::countr_zero(rows)]);
}

// The field has to be that of a stored member of this class or one of its bases, as the result is
// a reference and can't say that nothing was found.
const VORMember& VORAnimatable::storedMember(const void* field) const
{
    const VORMember* found = nullptr;
    forEachStoredMember(publicClass(), [&](const VORMember& member) {
        if (member.stored->field == field)
            found = &member;
    });
    return *found;
}

void VORAnimatable::readStored(const VORMember& member, void* value) const
{
    HBObject* coreObject = state<VORAnimatableReserved>().coreObject;
    ZDREntityLockScene lock(coreObject);
    member.stored->read(coreObject, value);
}

// What is on screen is not what the application has set while the value is animated.
static void readModelValue(
    const ZDRModelValueStorage* storage, HBObject* coreObject, const VORMember& member, void* value)
{
    // This way out, like a place without an address below, leaves the value as the caller has
    // filled it.
    if (!member.keyPath)
        return;
    ZDRModelInfo place = ZDRHBTypeGetModelInfoAtPath(coreObject, member.keyPath);
    if (place.address) {
        auto model = ZDRModelValueStorageCopyModelValue(storage, &place);
        member.stored->readArguments(model, value);
    }
}

// The caller holds the scene's lock, as begin and VORSyncPeerModel do, so that all values come
// from the same moment.
void VORAnimatable::syncPeerModel()
{
    HBObject* coreObject = state<VORAnimatableReserved>().coreObject;
    auto scene = sceneRef();
    const ZDRModelValueStorage* storage = scene ? ZDRSceneGetModelValueStorage(scene) : nullptr;
    bool isAnimated = storage && storage->itemsByObject.find(coreObject);
    state<VORAnimatableReserved>().wasMadeAmongAnimations = storage && !storage->items.empty();
    forEachStoredMember(publicClass(), [&](const VORMember& member) {
        void* field = member.stored->fieldOf(reserved.get());
        member.stored->read(coreObject, field);
        // Replaces the value just read by the one the application has set. If it set 1 and an
        // animation is halfway to 0, the runtime object may hold 0.5, but the field gets 1.
        if (isAnimated)
            readModelValue(storage, coreObject, member, field);
    });
}

void VORSyncPeerModel(VORAnimatable* object)
{
    // Declared before the lock, so the runtime object outlives it.
    HBRef<HBObject> coreObject = object->coreObject();
    ZDREntityLockScene lock(coreObject);
    object->syncPeerModel();
}

bool VORApplyCommand(const VORClass& type, HBObject* object, uint64_t commandID,
    HBObject* arguments, HBString* keyPath, double duration)
{
    // Searches the rows of this class only, not those of its bases, so the type must be the one
    // that the command's number belongs to. Stored members come first; what they don't know goes
    // to the class's own apply function.
    for (uint64_t rows = type.storedMembers; rows; rows &= rows - 1) {
        const VORMember& member = type.members[std::countr_zero(rows)];
        if (member.commandID != commandID)
            continue;
        auto coreObject = static_cast<VORObject*>(object)->coreObject();
        member.stored->apply(coreObject, arguments);
        return true;
    }
    bool isKnown = type.apply && type.apply(object, commandID, arguments, keyPath, duration);
    if (!isKnown && type.applyName)
        VORKitLogErr(
            "%s unkwnon command ID %d send to object %@", type.applyName, commandID, object);
    return true;
}

// The runtime object

HBRef<HBObject> VORAnimatable::coreObject() const
{
    return state<VORAnimatableReserved>().coreObject;
}

HBRef<ZDRScene> VORAnimatable::sceneRef() const
{
    return ZDRGetScene(state<VORAnimatableReserved>().coreObject);
}

HBRef<VORScene> VORAnimatable::scene() const
{
    return VORWithCoreObject<VORScene>(sceneRef().get());
}

HBRef<ZDRAnimationManager> VORAnimatable::animationManager() const
{
    auto scene = sceneRef();
    return scene ? ZDRSceneGetAnimationManager(scene) : nullptr;
}

void VORAnimatable::begin(HBObject* coreObject)
{
    // Set first, because syncPeerModel reads from it.
    state<VORAnimatableReserved>().coreObject = coreObject;
    ZDREntityLockScene lock(coreObject);
    syncPeerModel();
}

void VORAnimatable::beginWithNewCoreObject()
{
    // The nearest class that can make a runtime object does so; a class without its own function
    // relies on a base that has one.
    VORClass* type = &publicClass();
    while (!type->createCoreObject)
        type = type->superclass();
    auto coreObject = type->createCoreObject();
    begin(coreObject);
    // Entered only after begin, so whoever finds this object through the runtime object sees its
    // values filled in.
    ZDREntitySetPeerWrapper(static_cast<ZDREntity*>(coreObject.get()), this);
}

static HBRef<VORAnimatable> createInstance(const VORClass& type)
{
    const HBClass* creating = &type;
    while (!creating->create)
        creating = creating->base;
    // Leak and adopt pass on the one reference that creating gave.
    return HBRef<VORAnimatable>::adopt(static_cast<VORAnimatable*>(creating->create().leak()));
}

HBRef<VORAnimatable> VORCreateWithClass(const VORClass& type)
{
    auto object = createInstance(type);
    object->beginWithNewCoreObject();
    return object;
}

// Two threads may make one at the same time. The first one holds.
HBRef<VORAnimatable> VORAnimatable::withCoreObject(VORClass& type, HBObject* coreObject)
{
    if (!coreObject)
        return nullptr;
    auto entity = static_cast<ZDREntity*>(coreObject);
    // A runtime object that already has a wrapper gets the same one back, so the application sees
    // one identity.
    if (auto known = ZDREntityGetPeerWrapper(entity))
        return HBCast<VORAnimatable>(std::move(known));
    // The runtime object may call for a more special class than the one asked for.
    VORClass* special = type.classForCoreObject ? type.classForCoreObject(coreObject) : nullptr;
    auto made = createInstance(special ? *special : type);
    // The values are read before other threads can find the new object. If one of them was faster,
    // its object is returned and this one is dropped.
    made->begin(coreObject);
    return HBCast<VORAnimatable>(ZDREntitySetPeerWrapperUnlessOneLives(entity, made));
}

static bool releaseArguments(HBObject*, uint64_t, HBObject*, HBString*, double)
{
    return true; // the command itself has kept them
}

VORAnimatable::~VORAnimatable()
{
    HBObject* coreObject = state<VORAnimatableReserved>().coreObject;
    // A presentation instance only borrows the runtime object of another and was never entered as
    // its wrapper, so it has nothing to clear or release.
    if (!coreObject || isPresentationInstance())
        return;
    if (auto entity = HBCast<ZDREntity>(coreObject))
        ZDREntityClearPeerWrapper(entity, this);
    // It goes in a flush, behind the commands that were posted before, also in immediate mode.
    static constexpr uint64_t kRelease = 3;
    ZDRTransactionAddCommand(ZDRTransactionGetCurrent(), nullptr, nullptr, nullptr, kRelease,
        coreObject, nullptr, false, releaseArguments);
}

// Presentation

bool VORAnimatable::isPresentationInstance() const
{
    return state<VORAnimatableReserved>().isPresentationInstance;
}

HBRef<VORAnimatable> VORAnimatable::presentationInstance() const
{
    // The presentation of a presentation instance is itself.
    if (isPresentationInstance())
        return const_cast<VORAnimatable*>(this);
    // Shares this object's runtime object but skips begin: no values are synced, and the wrapper
    // on record stays the original.
    auto presentation = createInstance(publicClass());
    auto& presented = presentation->state<VORAnimatableReserved>();
    presented.coreObject = state<VORAnimatableReserved>().coreObject;
    presented.isPresentationInstance = true;
    return presentation;
}

HBRef<HBString> VORAnimatable::slotName() const
{
    return nullptr;
}

// Copies

HBRef<VORObject> VORAnimatable::createCopy() const
{
    auto copy = VORCreateWithClass(publicClass());
    VORImmediateTransactionScope scope;
    copyTo(copy);
    copyAnimationsTo(copy);
    return copy;
}

void VORAnimatable::copyTo(VORAnimatable* copy) const
{
    // Goes through getters and setters instead of the fields, bases first. Members without a
    // setter or marked as not copied keep the values of the new object.
    forEachStoredMember(publicClass(), [&](const VORMember& member) {
        if (member.set && !(member.flags & kVORMemberNotCopied))
            member.set(copy, member.get(const_cast<VORAnimatable*>(this)).get());
    });
}

// Key paths

VORAnimationTarget VORAnimatable::animationTargetForKeyPath(const HBRef<HBString>& keyPath) const
{
    const VORMember* member = VORClassGetMember(publicClass(), keyPath);
    // The whole path names a member with a runtime path of its own, which replaces the public
    // name.
    if (member && member->keyPath)
        return {coreObject(), member->keyPath};
    HBRef<HBString> head, rest;
    VORKitSplitKVCPath(keyPath, &head, &rest);
    member = rest ? VORClassGetMember(publicClass(), head) : nullptr;
    // For "a.b", where a is a member that holds an animatable object, that object is asked for
    // "b". The target is then its runtime object, not this one's.
    if (member && member->baseType == kZDRBaseTypePtr && member->get) {
        if (auto object = HBCast<VORAnimatable>(member->get(const_cast<VORAnimatable*>(this))))
            return object->animationTargetForKeyPath(rest);
    }
    // Everything else goes to this object's runtime object with the path unchanged.
    return {coreObject(), keyPath};
}
