#pragma once

#include "ZandorKit/classes/VORClass.h"

#include <functional>
#include <memory>

struct VORObjectReserved;
struct ZDRValue;

extern VORClass kVORObjectClass;

// The root of the public classes. What all of them promise:
//
// Objects are given as HBRef and returned as HBRef. One object, and a tree of nodes, is used by one
// thread at a time; frames are drawn meanwhile. Setters change the object at once and the picture
// with the next flush of the transaction (VORTransaction). Nearly every property and most messages
// can also be reached by name.
struct VORObject : HBObject {
    static constexpr VORClass& kClass = kVORObjectClass;

    // Properties by name:  ship->setValue(3.5, "mass"_hb);  ship->valueForKey<double>("mass"_hb)
    // A value of another kind than the property's reads as 0 or null, and is refused with an error
    // line when it is set. Texts that are no numbers count as 0.
    HBRef<HBObject> valueForKey(const HBRef<HBString>& key) const;
    void setValue(const VORBoxed& value, const HBRef<HBString>& key);
    template <class T> T valueForKey(const HBRef<HBString>& key) const
    {
        T value{};
        VORUnbox(valueForKey(key).get(), &value);
        return value;
    }

    // Through the objects on the way: "geometry.name". Only animations reach parts of plain values:
    // "position.x" throws an HBException here.
    virtual HBRef<HBObject> valueForKeyPath(const HBRef<HBString>& keyPath) const;
    virtual void setValueForKeyPath(const VORBoxed& value, const HBRef<HBString>& keyPath);

    // For keys that the class doesn't know, and for custom properties. Throw an HBException here.
    virtual HBRef<HBObject> valueForUndefinedKey(const HBRef<HBString>& key) const;
    virtual void setValueForUndefinedKey(const HBRef<HBObject>& value, const HBRef<HBString>& key);

    // The block is called after each change of that property, on the thread that makes it. It lives
    // as long as the observer, which is not kept. Nothing tells of parents, world transforms,
    // identifiers and the contents of materials.
    void addObserver(
        const HBRef<HBObject>& observer, const HBRef<HBString>& key, std::function<void()> block);
    void removeObserver(const HBRef<HBObject>& observer, const HBRef<HBString>& key);

    virtual HBRef<HBString> description() const; // what %@ prints
    virtual HBRef<HBObject> coreObject() const;  // the runtime's, null when there is none

    // Another object of the same class, or null where there is nothing to copy. VORCopy(ship) says
    // which class that is.
    HBRef<VORObject> copy() const { return createCopy(); }

protected:
    VORObject();
    explicit VORObject(std::unique_ptr<VORObjectReserved> reserved); // for a class with a state
    ~VORObject();

    virtual HBRef<VORObject> createCopy() const;
    // Calls the observers of the key. A property that others follow from tells of them, too.
    virtual void didChangeValueForKey(const HBString* key);

    VORClass& publicClass() const { return static_cast<VORClass&>(*objectClass()); }

    // The companion, which holds all the object's state: state<VORCameraReserved>().
    template <class T> T& state() const { return static_cast<T&>(*reserved); }

    template <class T> friend HBRef<T> VORCopy(const T* object);

    const std::unique_ptr<VORObjectReserved> reserved;
};

// The value of a property in its own layout, for the runtime. Null for objects and unknown keys.
HBRef<ZDRValue> VORCopyValueFromPeerProperty(const VORObject* object, const HBRef<HBString>& key);

template <class T> HBRef<T> VORCopy(const T* object)
{
    return HBCast<T>(static_cast<const VORObject*>(object)->createCopy());
}
