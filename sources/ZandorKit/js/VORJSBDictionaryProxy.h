/*
 * Declares a dictionary whose entries live in a VORJSBValue, so that native code can read and
 * change a script object by string keys.
 */
#pragma once

#include "ZandorKit/js/VORJSBValue.h"

extern HBClass kVORJSBDictionaryProxyClass;

// A script object as a dictionary that can be changed.
struct VORJSBDictionaryProxy : HBObject {
    static constexpr HBClass& kClass = kVORJSBDictionaryProxyClass;

    static HBRef<VORJSBDictionaryProxy> proxyWithValue(const HBRef<VORJSBValue>& value);
    HBRef<VORJSBValue> proxiedValue() const { return value; }

    int64_t count() const;
    HBArrayOf<HBString> allKeys() const;
    HBRef<HBObject> objectForKey(const HBRef<HBString>& key) const; // kHBNull for null, undefined
    void setObject(const VORBoxed& object, const HBRef<HBString>& key);
    void removeObjectForKey(const HBRef<HBString>& key);

protected:
    explicit VORJSBDictionaryProxy(const HBRef<VORJSBValue>& value)
        : value(value)
    {
    }

private:
    // Held by reference count and never exchanged: the script value stays referenced as long as
    // the proxy does.
    const HBRef<VORJSBValue> value;
};
