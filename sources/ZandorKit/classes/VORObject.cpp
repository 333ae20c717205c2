/*
 * Lets properties be read, set and observed by name. A key is looked up in the table of the
 * object's class, whose getter or setter does the work; keys without one end in
 * valueForUndefinedKey or setValueForUndefinedKey, which throw unless a subclass overrides them.
 * Paths are followed object by object, each answering for its own part. Observers are kept in a
 * list in the companion, made for the first of them and guarded by a mutex of its own.
 */
#include "ZandorKit/classes/VORObjectInternal.h"

#include "Host/Base/HBException.h"
#include "Host/Base/HBFormat.h"
#include "ZandorKit/utils/VORConversions.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <algorithm>
#include <iterator>

static constexpr VORMember kMembers[] = {VORMessage<&VORObject::description>("description"_hb)};

constinit VORClass kVORObjectClass{{.name = "VORObject", .members = kMembers}};

VORObject::VORObject()
    : VORObject(std::make_unique<VORObjectReserved>())
{
}

VORObject::VORObject(std::unique_ptr<VORObjectReserved> reserved)
    : reserved(std::move(reserved))
{
}

VORObject::~VORObject() = default;

HBRef<HBObject> VORObject::coreObject() const
{
    return nullptr;
}

HBRef<VORObject> VORObject::createCopy() const
{
    return nullptr;
}

HBRef<HBString> VORObject::description() const
{
    return HBStringCreateWithFormat("<%@: %p>", objectClass()->name, this);
}

HBRef<HBString> VORObjectCopyDescription(const HBObject* object)
{
    return static_cast<const VORObject*>(object)->description();
}

// Key-value coding

bool VORIsKey(const HBString* key, const VORObject* object)
{
    if (!key)
        VORKitLogErr("attempt to use a null key with %@", object);
    return key;
}

HBRef<HBObject> VORObject::valueForKey(const HBRef<HBString>& key) const
{
    if (!VORIsKey(key, this))
        return nullptr;
    const VORMember* member = VORClassGetMember(publicClass(), key);
    return member && member->get ? member->get(const_cast<VORObject*>(this))
                                 : valueForUndefinedKey(key);
}

void VORObject::setValue(const VORBoxed& value, const HBRef<HBString>& key)
{
    if (!VORIsKey(key, this))
        return;
    const VORMember* member = VORClassGetMember(publicClass(), key);
    // The getter decides whether a key is known, so a property without a setter gives an error
    // line, not an exception. A setter that refuses the value gives the same line. Observers
    // aren't told here: that is left to the setter.
    if (!member || !member->get)
        setValueForUndefinedKey(value.object, key);
    else if (!member->set || !member->set(this, value.object))
        VORKitLogErr("can't set %@ of %@ to %@", key, this, value.object);
}

[[noreturn]] static void throwUndefinedKey(const VORObject* object, const HBString* key)
{
    throw HBException(
        "undefined key"_hb, HBStringCreateWithFormat("%@ has no property %@", object, key));
}

// The next object on a path; null when there is none. Parts of plain values aren't reached.
static HBRef<VORObject> nextOnPath(
    const VORObject* object, const HBRef<HBString>& head, const HBRef<HBString>& keyPath)
{
    auto value = object->valueForKey(head);
    auto next = HBCast<VORObject>(value);
    // Null passes as the end of the path, while a value that is no VORObject throws. The message
    // names the path only from this object on, as it was given.
    if (value && !next)
        throwUndefinedKey(object, keyPath);
    return next;
}

HBRef<HBObject> VORObject::valueForKeyPath(const HBRef<HBString>& keyPath) const
{
    HBRef<HBString> head, rest;
    // Without a further part the whole text is a plain key. "geometry.name" is split: this object
    // gives its geometry, which is then asked for the name.
    if (!VORKitSplitKVCPath(keyPath, &head, &rest))
        return valueForKey(keyPath);
    auto object = nextOnPath(this, head, keyPath);
    return object ? object->valueForKeyPath(rest) : nullptr;
}

void VORObject::setValueForKeyPath(const VORBoxed& value, const HBRef<HBString>& keyPath)
{
    HBRef<HBString> head, rest;
    // When an object on the way is null, nothing is set and nothing thrown.
    if (!VORKitSplitKVCPath(keyPath, &head, &rest))
        setValue(value, keyPath);
    else if (auto object = nextOnPath(this, head, keyPath))
        object->setValueForKeyPath(value, rest);
}

HBRef<HBObject> VORObject::valueForUndefinedKey(const HBRef<HBString>& key) const
{
    throwUndefinedKey(this, key);
}

void VORObject::setValueForUndefinedKey(const HBRef<HBObject>&, const HBRef<HBString>& key)
{
    throwUndefinedKey(this, key);
}

HBRef<ZDRValue> VORCopyValueFromPeerProperty(const VORObject* object, const HBRef<HBString>& key)
{
    ZDRBaseType type =
        VORBaseTypeOfPeerProperty(static_cast<const VORClass&>(*object->objectClass()), key);
    // Leaving here keeps keys without a type from valueForKey, which throws for those that the
    // class doesn't know.
    if (type == kZDRBaseTypeNone)
        return nullptr;
    auto value = ZDRValueCreate(type, 1);
    auto boxed = object->valueForKey(key);
    // A matrix that is null is given out as the identity. For other types null returns the value
    // just as ZDRValueCreate made it.
    if (!boxed && type == kZDRBaseTypeMatrix4x4)
        ZDRValueInitFrom(value, &kHCTransform3DIdentity);
    if (!boxed || VORWriteValueToTypedBytes(boxed, ZDRValueGetBytes(value), type))
        return value;
    VORKitLogErr("unexpected returned value for property %@ of object %@", key, object);
    return nullptr;
}

// Observing

void VORObject::addObserver(
    const HBRef<HBObject>& observer, const HBRef<HBString>& key, std::function<void()> block)
{
    if (!VORIsKey(key, this))
        return;
    if (!reserved->observers)
        reserved->observers = new VORObjectReserved::Observers;
    VORObjectReserved::Observers& observers = *reserved->observers;
    // The key is copied, so that a string changed later can't alter what is observed. Adding the
    // same observer and key twice makes two entries: both blocks are called, and one
    // removeObserver takes out both.
    VORObjectReserved::Observer added{observer, HBStringCreateCopy(key), std::move(block)};
    std::lock_guard lock(observers.mutex);
    observers.list.push_back(std::move(added));
}

void VORObject::removeObserver(const HBRef<HBObject>& observer, const HBRef<HBString>& key)
{
    VORObjectReserved::Observers* observers = reserved->observers;
    if (!observers)
        return;
    std::vector<VORObjectReserved::Observer> removed; // released after the lock
    std::lock_guard lock(observers->mutex);
    // Those whose objects have gone go, too.
    auto first = std::stable_partition(observers->list.begin(), observers->list.end(),
        [&](const VORObjectReserved::Observer& each) {
            auto object = each.object.get();
            return object && (object != observer || !HBEqual(each.key, key));
        });
    // The partition has put those to go behind the others, which keep their order. Destroying a
    // block can run code that comes back to this list, which must not happen under the mutex.
    removed.assign(std::make_move_iterator(first), std::make_move_iterator(observers->list.end()));
    observers->list.erase(first, observers->list.end());
}

void VORObject::didChangeValueForKey(const HBString* key)
{
    VORObjectReserved::Observers* observers = reserved->observers;
    if (!observers)
        return;
    std::vector<VORObjectReserved::Observer> told; // a block may add and remove some
    {
        std::lock_guard lock(observers->mutex);
        for (const VORObjectReserved::Observer& each : observers->list) {
            if (each.key->equals(key))
                told.push_back(each);
        }
    }
    for (const VORObjectReserved::Observer& each : told) {
        // The lock is released by now. A block that an earlier one has just removed is still
        // called in this round, as told is a copy, unless its observer has gone.
        if (auto observer = each.object.get())
            each.block();
    }
}
