/*
 * Carries values between native code and scripts. VORJSBToScript turns simple values into those of
 * the language and wraps other objects, first exchanging some classes of the host for the ones
 * scripts know. VORJSBToNative goes the other way with a Copying that lives for one call: objects
 * that are native already are passed on or unwrapped, and script objects are copied with their
 * contents. A class may be asked for, or null for whatever suits the value. When either fails, it
 * answers false with an exception pending.
 */
#include "ZandorKit/js/VORJSBConversionsInternal.h"

#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBSet.h"
#include "ZandorKit/js/VORHKColor.h"
#include "ZandorKit/js/VORJSAnimation.h"
#include "ZandorKit/js/VORJSBCollectionsInternal.h"
#include "ZandorKit/js/VORJSTimingFunction.h"
#include "ZandorKit/js/VORMatrix4x4Object.h"
#include "ZandorKit/js/VORVectorObject.h"

#include <js/Array.h>
#include <js/Conversions.h>
#include <js/Date.h>
#include <js/ForOfIterator.h>
#include <js/MapAndSet.h>
#include <js/friend/StackLimits.h>

// Texts

JSString* VORJSBCreateString(JSContext* cx, const HBString* string)
{
    // The length goes along, so a zero character inside the text doesn't end it.
    auto text = string->text();
    return JS_NewStringCopyUTF8N(cx, JS::UTF8Chars(text.data(), text.size()));
}

bool VORJSBCreateKey(JSContext* cx, const HBString* string, JS::MutableHandleId key)
{
    // Rooted because making the key may run the collector, which can move or free the string.
    JS::RootedString text(cx, VORJSBCreateString(cx, string));
    return text && JS_StringToId(cx, text, key);
}

HBRef<HBString> VORJSBCopyString(JSContext* cx, JS::HandleValue value)
{
    // May run a script's own toString, and throws for a symbol.
    JS::RootedString string(cx, JS::ToString(cx, value));
    if (!string)
        return nullptr;
    // A UTF-16 unit takes at most three bytes, and a pair of surrogates four for its two units.
    // "a€" reserves 6 and fills 1 + 3 = 4; the rest is cut off below.
    std::string text(JS_GetStringLength(string) * 3, 0); // what a unit may take
    auto written = JS_EncodeStringToUTF8BufferPartial(cx, string, text);
    if (!written) {
        JS_ReportOutOfMemory(cx);
        return nullptr;
    }
    return HBStringCreate(std::string_view(text).substr(0, mozilla::Get<1>(*written)));
}

HBRef<HBString> VORJSBCopyKey(JSContext* cx, JS::HandleId key)
{
    JS::RootedValue value(cx);
    // A numeric key becomes its digits, so index 3 arrives as "3".
    return JS_IdToValue(cx, key, &value) ? VORJSBCopyString(cx, value) : nullptr;
}

// The classes that scripts have in place of others

static constexpr struct {
    // An object matches a row when its class is this one or derives from it, and the first match
    // wins. The table serves both for wrapping and for the names in error messages.
    HBClass* host;
    VORClass* script;
    HBRef<HBObject> (*wrap)(HBObject* host);
} kScriptClasses[] = {
    {&kHGColorClass, &kVORHKColorClass,
        [](HBObject* host) -> HBRef<HBObject> {
            return VORHKColor::colorWithColor(static_cast<HGColor*>(host));
        }},
    {&kHCMediaTimingFunctionClass, &kVORJSTimingFunctionClass,
        [](HBObject* host) -> HBRef<HBObject> {
            return VORJSTimingFunction::timingFunctionWithFunction(
                static_cast<HCMediaTimingFunction*>(host));
        }},
    {&kHCBasicAnimationClass, &kVORJSAnimationClass,
        [](HBObject* host) -> HBRef<HBObject> {
            return HBCreate<VORJSAnimation>(static_cast<HCBasicAnimation*>(host));
        }},
    {&kHCKeyframeAnimationClass, &kVORJSKeyframeAnimationClass,
        [](HBObject* host) -> HBRef<HBObject> {
            return HBCreate<VORJSKeyframeAnimation>(static_cast<HCKeyframeAnimation*>(host));
        }},
    {&kHCAnimationGroupClass, &kVORJSAnimationGroupClass,
        [](HBObject* host) -> HBRef<HBObject> {
            return HBCreate<VORJSAnimationGroup>(static_cast<HCAnimationGroup*>(host));
        }},
};

// Null for a box with some other struct inside; the caller then hands over the box itself.
static HBRef<HBObject> wrapBox(HBBox* box)
{
    if (auto vector = HBBoxGet<VORVector3>(box))
        return VORVector3Object::vectorObjectWithVector(*vector);
    if (auto vector = HBBoxGet<VORVector4>(box))
        return VORVector4Object::vectorObjectWithVector(*vector);
    if (auto transform = HBBoxGet<HCTransform3D>(box))
        return VORMatrix4x4Object::matrixObjectWithMatrix(*transform);
    if (auto vector = HBBoxGet<ZDRVector2>(box))
        return VORVector2Object::vectorObjectWithVector(*vector);
    return nullptr;
}

// Null for what scripts get as it is.
static HBRef<HBObject> copyScriptObject(HBObject* object)
{
    const HBClass* type = object->objectClass();
    for (auto& each : kScriptClasses) {
        if (HBClassIsKindOf(type, each.host))
            return each.wrap(object);
    }
    return nullptr;
}

// To scripts

static bool valueToScript(
    JSContext* cx, VORJSBRealm& realm, VORJSBValue* given, JS::MutableHandleValue value)
{
    // The raw bits of a value mean something only in the context it belongs to.
    if (given->context() == realm.contextObject()) {
        value.set(JS::Value::fromRawBits(given->JSValue()));
        return true;
    }
    // Of another context: what it stands for.
    auto object = given->objectValue();
    // What comes out can be a script value again, as it is for functions; converting that would
    // lead straight back here.
    if (HBCast<VORJSBValue>(object)) {
        JS_ReportErrorASCII(cx, "this function belongs to another context");
        return false;
    }
    return VORJSBToScript(cx, realm, object, value);
}

static bool boxToScript(JSContext* cx, VORJSBRealm& realm, HBBox* box, JS::MutableHandleValue value)
{
    if (!VORJSBEncodeStruct(cx, realm, box, value))
        return false;
    // Still undefined means that VORJSBEncodeStruct left the box to the wrappers here. This relies
    // on the caller having set the value to undefined first.
    if (value.isUndefined()) {
        auto known = wrapBox(box);
        value.setObjectOrNull(VORJSBObjectFor(cx, realm, known ? known.get() : box));
    }
    return value.isObject();
}

bool VORJSBToScript(
    JSContext* cx, VORJSBRealm& realm, HBObject* object, JS::MutableHandleValue value)
{
    // A null pointer is undefined to scripts, while the object kHBNull below is null.
    value.setUndefined();
    if (!object)
        return true;
    if (auto number = HBCast<HBNumber>(object)) {
        value.setNumber(number->doubleValue());
        return true;
    }
    if (auto boolean = HBCast<HBBoolean>(object)) {
        value.setBoolean(boolean->value);
        return true;
    }
    if (object == kHBNull) {
        value.setNull();
        return true;
    }
    if (auto string = HBCast<HBString>(object)) {
        JSString* text = VORJSBCreateString(cx, string);
        if (text)
            value.setString(text);
        return text;
    }
    if (auto box = HBCast<HBBox>(object))
        return boxToScript(cx, realm, box, value);
    if (auto given = HBCast<VORJSBValue>(object))
        return valueToScript(cx, realm, given, value);
    if (auto date = HBCast<HBDate>(object)) {
        // Host dates count seconds from 2001 and script dates milliseconds from 1970, so 0 seconds
        // becomes the start of 2001. TimeClip turns a time beyond the language's range into an
        // invalid date.
        auto time = JS::TimeClip((date->seconds + kHBSecondsFrom1970To2001) * 1000);
        value.setObjectOrNull(JS::NewDateObject(cx, time));
    } else if (auto scripts = copyScriptObject(object)) {
        value.setObjectOrNull(VORJSBObjectFor(cx, realm, scripts));
    } else {
        value.setObjectOrNull(VORJSBObjectFor(cx, realm, object));
    }
    // setObjectOrNull turns a failed creation into null, which isn't an object, so the failure is
    // reported here for the branches above.
    return value.isObject();
}

// From scripts

// As scripts know it.
static const char* nameOf(const HBClass& type)
{
    if (&type == &kHBArrayClass)
        return "Array";
    for (auto& each : kScriptClasses) {
        // Runs from the row's host class up to the type, so a type that is a base of several hosts
        // takes the name of the first.
        if (HBClassIsKindOf(each.host, &type))
            return each.script->name;
    }
    return type.name;
}

// Answers false so that callers can return it directly.
bool VORJSBRefuse(JSContext* cx, const HBClass& type)
{
    JS_ReportErrorUTF8(cx, "Unable to convert value to %s", nameOf(type));
    return false;
}

namespace {

// Copies script objects with all that is in them.
class Copying {
public:
    Copying(JSContext* cx, VORJSBRealm& realm)
        : cx(cx)
        , realm(realm)
        , places(cx)
    {
    }

    // A null type means any. True with a null result isn't a failure: that is what null and
    // undefined give.
    bool copy(JS::HandleValue value, HBClass* type, HBRef<HBObject>* result);

private:
    bool copyAny(JS::HandleValue value, HBRef<HBObject>* result);
    bool copyObject(JS::HandleObject object, HBClass* type, HBRef<HBObject>* result);
    bool copyElements(JS::HandleObject object, bool isSet, HBRef<HBMutableArray>* elements);
    bool copyProperties(JS::HandleObject object, HBRef<HBMutableDictionary>* properties);

    JSContext* const cx;
    VORJSBRealm& realm;
    // Addresses can't serve as keys in a C++ table, since the collector moves objects; a Map goes
    // by identity.
    JS::RootedObject places;             // a script's Map from each object to the place of its copy
    std::vector<HBRef<HBObject>> copies; // null while one is being made
    double count = 0;                    // of what is in all of them
};

} // namespace

// Keeps the place of null and undefined inside collections: [1, undefined] is copied with two
// elements.
static HBObject* orNull(const HBRef<HBObject>& object)
{
    return object ? object.get() : kHBNull;
}

bool Copying::copyElements(JS::HandleObject object, bool isSet, HBRef<HBMutableArray>* elements)
{
    *elements = HBMutableArrayCreate();
    JS::RootedValue element(cx);
    HBRef<HBObject> copied;
    if (isSet) {
        JS::RootedValue set(cx, JS::ObjectValue(*object));
        JS::ForOfIterator iterator(cx);
        bool isDone = false;
        if (!iterator.init(set))
            return false;
        // An exception ends the loop with isDone still false, which makes the answer below right
        // in both cases.
        while (iterator.next(&element, &isDone) && !isDone) {
            if (!VORJSBCheckLength(cx, ++count) || !copy(element, nullptr, &copied))
                return false;
            (*elements)->append(orNull(copied));
        }
        return isDone;
    }
    uint32_t length;
    // The whole length is counted before any element is read, so a huge empty array is refused at
    // once. The count runs over all nested objects: two inner arrays of 10 million each fail at
    // the second.
    if (!JS::GetArrayLength(cx, object, &length) || !VORJSBCheckLength(cx, count += length))
        return false;
    for (uint32_t i = 0; i < length; i++) {
        // Reading can run a getter and throw; a hole in the array reads as undefined.
        if (!JS_GetElement(cx, object, i, &element) || !copy(element, nullptr, &copied))
            return false;
        (*elements)->append(orNull(copied));
    }
    return true;
}

bool Copying::copyProperties(JS::HandleObject object, HBRef<HBMutableDictionary>* properties)
{
    *properties = HBMutableDictionaryCreate();
    JS::Rooted<JS::IdVector> keys(cx, JS::IdVector(cx));
    // Takes the object's own enumerable keys, without symbols.
    if (!JS_Enumerate(cx, object, &keys) || !VORJSBCheckLength(cx, count += double(keys.length())))
        return false;
    JS::RootedId key(cx);
    JS::RootedValue value(cx);
    HBRef<HBObject> copied;
    for (size_t i = 0; i < keys.length(); i++) {
        key = keys[i];
        auto name = VORJSBCopyKey(cx, key);
        if (!name || !JS_GetPropertyById(cx, object, key, &value) || !copy(value, nullptr, &copied))
            return false;
        (*properties)->set(name, orNull(copied));
    }
    return true;
}

bool Copying::copyObject(JS::HandleObject object, HBClass* type, HBRef<HBObject>* result)
{
    // Nested objects come back here through copy(), so very deep ones get an exception instead of
    // running out of stack.
    js::AutoCheckRecursionLimit recursion(cx);
    if (!recursion.check(cx))
        return false;
    JS::RootedValue key(cx, JS::ObjectValue(*object)), place(cx);
    if (!places)
        places = JS::NewMapObject(cx);
    if (!places || !JS::MapGet(cx, places, key, &place))
        return false;
    // Met before. In [o, o] the list has place 0 and o place 1, so the second o gets the copy of
    // the first. In a list that holds itself, place 0 is still null, which gives the error.
    if (place.isInt32()) {
        *result = copies[place.toInt32()];
        if (!*result)
            JS_ReportErrorASCII(cx, "an object that contains itself can't be copied");
        return *result != nullptr;
    }
    // Claimed before the contents are copied, or a ring would go round until the stack gave out.
    place.setInt32(int32_t(copies.size()));
    copies.emplace_back();
    js::ESClass kind;
    if (!JS::MapSet(cx, places, key, place) || !JS::GetBuiltinClass(cx, object, &kind))
        return false;
    // Arrays and sets stand in for each other: [1, 2] will do where an HBSet is wanted, and a Set
    // where an array is. Without a type the kind of the script object decides.
    const bool isList = kind == js::ESClass::Array || kind == js::ESClass::Set;
    const bool wantsSet = type ? HBClassIsKindOf(type, &kHBSetClass) : kind == js::ESClass::Set;
    const bool wantsList = wantsSet || (type ? HBClassIsKindOf(type, &kHBArrayClass) : isList);
    bool isCopied = false;
    if (wantsList && isList) {
        HBRef<HBMutableArray> elements;
        isCopied = copyElements(object, kind == js::ESClass::Set, &elements);
        if (wantsSet)
            *result = HBSetCreateWithArray(elements);
        else if (type == &kHBMutableArrayClass)
            *result = elements;
        else
            *result = HBArrayCreateCopy(elements);
    } else if (!type || HBClassIsKindOf(type, &kHBDictionaryClass)) {
        HBRef<HBMutableDictionary> properties;
        isCopied = copyProperties(object, &properties);
        if (type == &kHBMutableDictionaryClass)
            *result = properties;
        else
            *result = HBDictionaryCreateCopy(properties);
    } else {
        VORJSBRefuse(cx, *type);
    }
    // Filled in once the copy is complete, since null at this place stands for one still being
    // made.
    if (isCopied)
        copies[place.toInt32()] = *result;
    return isCopied;
}

static HBRef<HBObject> copyDate(JSContext* cx, JS::HandleValue value)
{
    double milliseconds;
    // A Date gives its milliseconds since 1970, and a plain number is taken as such; the start of
    // 2001 becomes 0.
    if (!JS::ToNumber(cx, value, &milliseconds))
        return nullptr;
    return HBDateCreate(milliseconds / 1000 - kHBSecondsFrom1970To2001);
}

bool Copying::copyAny(JS::HandleValue value, HBRef<HBObject>* result)
{
    if (value.isBoolean()) {
        *result = HBBooleanFor(value.toBoolean());
    } else if (value.isNumber()) {
        *result = HBNumberCreate(value.toNumber());
    } else if (!value.isObject()) {
        *result = VORJSBCopyString(cx, value);
    } else {
        JS::RootedObject object(cx, &value.toObject());
        js::ESClass kind;
        if (!JS::GetBuiltinClass(cx, object, &kind))
            return false;
        // A function can't be copied, so it stays a script value that native code can hold.
        if (JS::IsCallable(object))
            *result = realm.wrap(value);
        else if (kind == js::ESClass::Date)
            *result = copyDate(cx, value);
        else
            return copyObject(object, nullptr, result);
    }
    return *result != nullptr;
}

bool Copying::copy(JS::HandleValue value, HBClass* type, HBRef<HBObject>* result)
{
    *result = nullptr;
    // Comes before the test for null, because here even undefined is wanted as a wrapped value.
    if (type && HBClassIsKindOf(type, &kVORJSBValueClass)) {
        *result = realm.wrap(value);
        return HBClassIsKindOf((*result)->objectClass(), type) || VORJSBRefuse(cx, *type);
    }
    if (value.isNullOrUndefined())
        return true;
    // The object has a native one behind it, which is passed on itself and not copied.
    if (HBObject* native = value.isObject() ? VORJSBObjectOf(&value.toObject()) : nullptr) {
        auto isWanted = [&](const HBRef<HBObject>& object) {
            return object && type && HBClassIsKindOf(object->objectClass(), type);
        };
        *result = native;
        if (isWanted(*result))
            return true;
        // With no type asked for, a VORHKColor turns into its HGColor here, so that is what a
        // collection stores. When the VORHKColor class itself is asked for, the test above has
        // already kept it.
        if (auto scripts = HBCast<VORJSObject>(native))
            *result = scripts->hostObject();
        if (!type || !*result || isWanted(*result))
            return true;
        *result = nullptr;
    }
    if (!type)
        return copyAny(value, result);
    if (type == &kHBNumberClass) {
        double number;
        // Follows the rules of the language: "3" gives 3 and "x" gives NaN, while a symbol throws.
        if (!JS::ToNumber(cx, value, &number))
            return false;
        *result = HBNumberCreate(number);
    } else if (type == &kHBStringClass) {
        *result = VORJSBCopyString(cx, value);
    } else if (type == &kHBBooleanClass) {
        *result = HBBooleanFor(JS::ToBoolean(value));
    } else if (type == &kHBDateClass) {
        *result = copyDate(cx, value);
    } else if (value.isObject() && !VORJSBObjectOf(&value.toObject())) {
        JS::RootedObject object(cx, &value.toObject());
        return copyObject(object, type, result);
    } else {
        return VORJSBRefuse(cx, *type);
    }
    return *result != nullptr;
}

bool VORJSBToNative(JSContext* cx, VORJSBRealm& realm, JS::HandleValue value, HBClass* type,
    HBRef<HBObject>* object)
{
    // A new Copying for each call, so the limit on the count and the sharing of copies hold within
    // one value and not between two.
    return Copying(cx, realm).copy(value, type, object);
}
