/*
 * Passes dictionary calls on to the properties of a script object. It keeps no copy: count() and
 * allKeys() ask the value anew at each call.
 */
#include "ZandorKit/js/VORJSBDictionaryProxy.h"

#include "Host/Base/HBNumber.h"

constinit HBClass kVORJSBDictionaryProxyClass{.name = "VORJSBDictionaryProxy"};

HBRef<VORJSBDictionaryProxy> VORJSBDictionaryProxy::proxyWithValue(const HBRef<VORJSBValue>& value)
{
    return HBCreate<VORJSBDictionaryProxy>(value);
}

int64_t VORJSBDictionaryProxy::count() const
{
    return allKeys().count();
}

HBArrayOf<HBString> VORJSBDictionaryProxy::allKeys() const
{
    return value->allKeys();
}

HBRef<HBObject> VORJSBDictionaryProxy::objectForKey(const HBRef<HBString>& key) const
{
    auto found = value->valueForKey(key);
    if (!found)
        return nullptr;
    // A value without an object form answers kHBNull, so a null result here means only that
    // valueForKey found nothing for the key.
    auto object = found->objectValue();
    return object ? object : HBRef<HBObject>(kHBNull);
}

void VORJSBDictionaryProxy::setObject(const VORBoxed& object, const HBRef<HBString>& key)
{
    value->setValue(object, key);
}

void VORJSBDictionaryProxy::removeObjectForKey(const HBRef<HBString>& key)
{
    value->removeValueForKey(key);
}
