#pragma once

#include "ZandorKit/classes/VORAnimatable.h"

extern VORClass kVOREntityClass;

// A public object with a name.
struct VOREntity : VORAnimatable {
    static constexpr VORClass& kClass = kVOREntityClass;

    HBRef<HBString> name() const;
    void setName(const HBRef<HBString>& name);

    // What scene files know the object by. Not part of transactions.
    HBRef<HBString> identifier() const;
    void setIdentifier(const HBRef<HBString>& identifier);

    // Keeps values for all keys that the class doesn't know. Those of custom properties reach the
    // runtime and can be animated.
    HBRef<HBObject> valueForUndefinedKey(const HBRef<HBString>& key) const override;
    void setValueForUndefinedKey(const HBRef<HBObject>& value, const HBRef<HBString>& key) override;

    HBRef<HBString> description() const override;

protected:
    using VORAnimatable::VORAnimatable;

    void copyTo(VORAnimatable* copy) const override;
};
