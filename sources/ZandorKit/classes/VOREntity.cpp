/*
 * Gives named objects their name, identifier and custom values. Custom values live twice: as
 * objects in a dictionary of the model object, and as typed values in the runtime entity. Setting
 * one updates the dictionary at once and posts commands, which apply carries out on the runtime
 * entity. A presentation instance reads the runtime's values but passes writes on to its model.
 */
#include "ZandorKit/classes/VOREntityInternal.h"

#include "Host/Base/HBFormat.h"
#include "ZandorKit/materials/VORMaterialProperty.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Model/ZDRModelDescription.h"

// What the commands below are numbered by; that of the name stands in the table.
enum : uint32_t { kSetCustomValue = 1, kPrepareCustomValue = 2 };

static bool apply(HBObject*, uint64_t, HBObject*, HBString*, double);

static constexpr VORMember kMembers[] = {
    VORValue<&VOREntity::name, &VOREntity::setName, &VOREntityReserved::name, ZDREntityGetName,
        ZDREntitySetName>("name"_hb, 0, nullptr),
    VORMessage<&VOREntity::copy>("copy"_hb),
    VORProperty<&VOREntity::identifier, &VOREntity::setIdentifier>(
        "identifier"_hb, kVORMemberHidden),
};

constinit VORClass kVOREntityClass{{
    .name = "VOREntity",
    .base = &kVORAnimatableClass,
    .members = kMembers,
    .apply = apply,
}};

HBRef<HBString> VOREntity::name() const
{
    return get<&VOREntityReserved::name>();
}

void VOREntity::setName(const HBRef<HBString>& name)
{
    set<&VOREntityReserved::name>(name);
}

HBRef<HBString> VOREntity::identifier() const
{
    auto entity = HBCast<ZDREntity>(coreObject());
    // The scene stays locked until the result has been made, as the identifier is read from the
    // runtime entity directly and not through a command.
    ZDREntityLockScene lock(entity);
    return ZDREntityGetID(entity);
}

void VOREntity::setIdentifier(const HBRef<HBString>& identifier)
{
    auto entity = HBCast<ZDREntity>(coreObject());
    ZDREntityLockScene lock(entity);
    ZDREntitySetID(entity, identifier);
}

HBRef<HBString> VOREntity::description() const
{
    // An unnamed object, or one with an empty name, is described as any other object is.
    auto name = this->name();
    if (!name || name->isEmpty())
        return VORObject::description();
    return HBStringCreateWithFormat("<%s: %p '%@'>", objectClass()->name, this, name);
}

// What the copy has under the same key. A sampler's texture slot belongs to one object, and one
// that shows another property of the object shows that of the copy.
static HBRef<HBObject> copyCustomValue(
    HBObject* value, const VOREntity* entity, const VOREntity* copy)
{
    auto property = HBCast<VORMaterialProperty>(value);
    if (property && property->propertyType() == kVORMaterialPropertyCustom)
        return property->copy();
    // Only a property whose parent is this entity is looked up by slot name in the copy. Other
    // values are shared by both objects.
    return property && property->parent().get() == entity ? copy->valueForKey(property->slotName())
                                                          : HBRef(value);
}

void VOREntity::copyTo(VORAnimatable* copy) const
{
    auto entity = static_cast<VOREntity*>(copy);
    entity->setIdentifier(identifier());
    if (const HBDictionary* own = state<VOREntityReserved>().valuesForUndefinedKeys) {
        // The loop walks a snapshot, so calls made for a value can't change the dictionary under
        // it.
        auto values = HBDictionaryCreateCopy(own);
        // Goes through setValue, not just into the dictionary, so that the runtime entity of the
        // copy gets the values too.
        for (auto [key, value] : *values)
            entity->setValue(copyCustomValue(value, this, entity), static_cast<HBString*>(key));
    }
    VORAnimatable::copyTo(copy);
}

// Custom values

HBRef<HBObject> VOREntity::valueForUndefinedKey(const HBRef<HBString>& key) const
{
    if (!isPresentationInstance()) {
        const HBDictionary* values = state<VOREntityReserved>().valuesForUndefinedKeys;
        return values ? values->get(key) : nullptr;
    }
    auto entity = HBCast<ZDREntity>(coreObject());
    ZDREntityLockScene lock(entity);
    // What isn't a typed value in the runtime, or isn't there, reads as null.
    auto value = HBCast<ZDRValue>(ZDREntityGetValueForKey(entity, key));
    return value ? VORHKValueFromTypedBytes(ZDRValueGetBytes(value), value->baseType) : nullptr;
}

// Objects and 16-bit numbers have no typed bytes. The runtime doesn't know such properties.
static bool canTake(const VORClass& type, const HBString* key, const HBObject* value)
{
    const VORMember* member = VORClassGetMember(type, key);
    // A member with a class of its own is decided by that class alone. Null skips this test and is
    // accepted below.
    if (value && member && member->valueClass)
        return HBClassIsKindOf(value->objectClass(), member->valueClass);
    ZDRBaseType baseType = VORBaseTypeOfPeerProperty(type, key);
    // Scratch space for a trial conversion. Only its success counts; the bytes are dropped.
    alignas(16) char bytes[sizeof(HCTransform3D)];
    return !value || baseType == kZDRBaseTypeNone || baseType == kZDRBaseTypeShort
        || VORWriteValueToTypedBytes(value, bytes, baseType);
}

// The runtime has to know the old state of a custom property before the new one can be animated.
void VOREntity::setValueForUndefinedKey(const HBRef<HBObject>& value, const HBRef<HBString>& key)
{
    if (isPresentationInstance())
        return model<VOREntity>()->setValueForUndefinedKey(value, key);
    // Refused before anything is changed, so the old value stays in both places.
    if (!canTake(publicClass(), key, value))
        return VORKitLogErr("can't set %@ of %@ to %@", key, this, value);
    auto& values = state<VOREntityReserved>().valuesForUndefinedKeys;
    // Must be found out before the dictionary is written: afterwards the key is there and the old
    // value can no longer be read. For a key set to 1 and then to 2, only the first call reads an
    // old value.
    bool isFirst = !values || !values->contains(key);
    auto old = isFirst ? VORCopyValueFromPeerProperty(this, key) : nullptr;
    if (!values)
        values = HBMutableDictionaryCreate();
    // A copy, so that a mutable string of the caller can't change a key that is in use.
    auto ownKey = HBStringCreateCopy(key);
    values->set(ownKey, value);

    // Posted ahead of the new value, so that the runtime holds the old one when that command
    // arrives.
    if (old)
        post<VOREntity>(kPrepareCustomValue, HBArrayCreate({ownKey, old}).get());
    // Without a typed form there is no command, and the value stays in the dictionary alone.
    if (auto state = VORCopyValueFromPeerProperty(this, key)) {
        // The key travels at the end of the path, from which apply splits it off again.
        auto path = HBFormat("%@.%@", kZDRModelPathEntityCustomAttribute, key);
        post<VOREntity>(kSetCustomValue, state, HBStringCreate(path).get());
    }
    didChangeValueForKey(key);
}

static bool apply(
    HBObject* object, uint64_t commandID, HBObject* arguments, HBString* keyPath, double)
{
    auto entity = HBCast<ZDREntity>(static_cast<VOREntity*>(object)->coreObject());
    if (commandID == kPrepareCustomValue) {
        auto list = static_cast<HBArray*>(arguments);
        auto key = list->at<HBString>(0);
        // A value that the runtime already has is kept; the old state only fills a gap.
        if (!ZDREntityGetValueForKey(entity, key))
            ZDREntitySetValueForKey(entity, key, list->at(1));
    } else if (commandID == kSetCustomValue) {
        HBRef<HBString> prefix, key;
        VORKitSplitKVCPath(keyPath, &prefix, &key);
        // Animations drive the bytes of the value that is there.
        auto value = static_cast<ZDRValue*>(arguments);
        auto known = HBCast<ZDRValue>(ZDREntityGetValueForKey(entity, key));
        // With equal types the bytes are written into the existing value, so it remains the same
        // object. A change of type, say from float to double, needs a new one.
        if (known && known->baseType == value->baseType)
            ZDRValueInitFrom(known, ZDRValueGetBytes(value));
        else
            ZDREntitySetValueForKey(entity, key, value);
    }
    return true;
}
