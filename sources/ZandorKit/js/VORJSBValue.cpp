#include "ZandorKit/js/VORJSBValue.h"

#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"
#include "ZandorKit/js/VORJSBConversionsInternal.h"

#include <js/Array.h>
#include <js/CallAndConstruct.h>
#include <js/Conversions.h>
#include <js/Date.h>
#include <js/Equality.h>
#include <js/PropertyAndElement.h>
#include <jsfriendapi.h>

#include <cmath>
#include <map>
#include <typeindex>

// Errors and logs consist of this, so it raises none: not when the value's own toString fails, nor
// on a thread that can't ask it.
static HBRef<HBString> copyDescription(const HBObject* object)
{
    auto value = static_cast<const VORJSBValue*>(object);
    if (!VORJSBEntry::isPossible(value))
        return nullptr;
    VORJSBEntry entry(value);
    auto text = entry ? VORJSBCopyString(entry.cx, entry.value()) : nullptr;
    if (entry && !text)
        JS_ClearPendingException(entry.cx);
    return text;
}

constinit HBClass kVORJSBValueClass{.name = "VORJSBValue", .copyDescription = copyDescription};
constinit HBClass kVORJSBFunctionValueClass{
    .name = "VORJSBFunctionValue", .base = &kVORJSBValueClass};

VORJSBValue::VORJSBValue(const HBRef<VORJSBGlobalContext>& context, VORJSBRootPointer root)
    : owner(context)
    , root(std::move(root))
{
}

// Runs function(entry, value) in the realm of the value. False, also after an error, when it hasn't
// finished.
template <class Function> static bool with(const VORJSBValue* value, const Function& function)
{
    VORJSBEntry entry(value);
    if (!entry)
        return false;
    if (function(entry, entry.value()))
        return true;
    entry.fail();
    return false;
}

// The same with what it is as an object.
template <class Function> static bool withObject(const VORJSBValue* value, const Function& function)
{
    return with(value, [&](VORJSBEntry& entry, JS::HandleValue value) {
        JS::RootedObject object(entry.cx, JS::ToObject(entry.cx, value));
        return object && function(entry, object);
    });
}

template <class Function>
static bool withKey(const VORJSBValue* value, const HBRef<HBString>& name, const Function& function)
{
    return withObject(value, [&](VORJSBEntry& entry, JS::HandleObject object) {
        JS::RootedId key(entry.cx);
        return !name || (VORJSBCreateKey(entry.cx, name, &key) && function(entry, object, key));
    });
}

// What it is

VORJSBType VORJSBValue::type() const
{
    VORJSBType type = kVORJSBTypeUndefined;
    with(this, [&](VORJSBEntry&, JS::HandleValue value) {
        if (value.isNull())
            type = kVORJSBTypeNull;
        else if (value.isBoolean())
            type = kVORJSBTypeBoolean;
        else if (value.isNumber())
            type = kVORJSBTypeNumber;
        else if (value.isString())
            type = kVORJSBTypeString;
        else if (value.isObject())
            type = kVORJSBTypeObject;
        return true;
    });
    return type;
}

uint64_t VORJSBValue::JSValue() const
{
    uint64_t bits = JS::UndefinedValue().asRawBits();
    with(this, [&](VORJSBEntry&, JS::HandleValue value) {
        bits = value.get().asRawBits();
        return true;
    });
    return bits;
}

HBRef<HBObject> VORJSBValue::object() const
{
    HBRef<HBObject> native;
    with(this, [&](VORJSBEntry&, JS::HandleValue value) {
        if (value.isObject())
            native = VORJSBObjectOf(&value.toObject());
        return true;
    });
    return native;
}

bool VORJSBValue::isObject() const
{
    return type() == kVORJSBTypeObject;
}

bool VORJSBValue::isFunction() const
{
    return HBCast<VORJSBFunctionValue>(this) && isObject();
}

bool VORJSBValue::isArray() const
{
    bool isArray = false;
    with(this, [&](VORJSBEntry& entry, JS::HandleValue value) {
        return JS::IsArrayObject(entry.cx, value, &isArray);
    });
    return isArray || HBCast<HBArray>(object());
}

bool VORJSBValue::isDate() const
{
    bool isDate = false;
    with(this, [&](VORJSBEntry& entry, JS::HandleValue value) {
        JS::RootedObject object(entry.cx, value.isObject() ? &value.toObject() : nullptr);
        return !object || JS::ObjectIsDate(entry.cx, object, &isDate);
    });
    return isDate;
}

bool VORJSBValue::isInstanceOfValue(const HBRef<VORJSBValue>& constructor) const
{
    bool isInstance = false;
    with(this, [&](VORJSBEntry& entry, JS::HandleValue value) {
        JS::RootedValue type(entry.cx);
        if (!VORJSBToScript(entry.cx, *entry.realm, constructor, &type))
            return false;
        JS::RootedObject object(entry.cx, type.isObject() ? &type.toObject() : nullptr);
        if (object && JS::IsConstructor(object)
            && !JS_HasInstance(entry.cx, object, value, &isInstance))
            JS_ClearPendingException(entry.cx);
        return true;
    });
    return isInstance;
}

bool VORJSBValue::isInstanceOfConstructor(const HBRef<HBString>& name) const
{
    return isObject() && isInstanceOfValue(owner->globalValue()->valueForKey(name));
}

// Conversions

bool VORJSBValue::boolValue() const
{
    bool boolean = false;
    with(this, [&](VORJSBEntry&, JS::HandleValue value) {
        boolean = JS::ToBoolean(value);
        return true;
    });
    return boolean;
}

double VORJSBValue::numberValue() const
{
    double number = std::nan("");
    with(this, [&](VORJSBEntry& entry, JS::HandleValue value) {
        return JS::ToNumber(entry.cx, value, &number);
    });
    return number;
}

HBRef<HBString> VORJSBValue::stringValue() const
{
    HBRef<HBString> string;
    with(this, [&](VORJSBEntry& entry, JS::HandleValue value) {
        string = VORJSBCopyString(entry.cx, value);
        return string != nullptr;
    });
    return string;
}

static HBRef<HBObject> convert(const VORJSBValue* value, HBClass* type)
{
    HBRef<HBObject> object;
    with(value, [&](VORJSBEntry& entry, JS::HandleValue value) {
        return VORJSBToNative(entry.cx, *entry.realm, value, type, &object);
    });
    return object;
}

HBRef<HBObject> VORJSBValue::objectValue() const
{
    return convert(this, nullptr);
}

HBRef<HBObject> VORJSBValue::objectValueOfClass(HBClass& type) const
{
    return convert(this, &type);
}

HBRef<HBDate> VORJSBValue::dateValue() const
{
    return objectValueOfClass<HBDate>();
}

HBRef<HBArray> VORJSBValue::arrayValue() const
{
    return isArray() ? objectValueOfClass<HBArray>() : nullptr;
}

HBRef<HBDictionary> VORJSBValue::dictionaryValue() const
{
    return isObject() ? objectValueOfClass<HBDictionary>() : nullptr;
}

HBClass* VORJSBValue::classValue() const
{
    HBClass* type = nullptr;
    with(this, [&](VORJSBEntry& entry, JS::HandleValue value) {
        type = value.isObject() ? VORJSBClassOf(&value.toObject()) : nullptr;
        if (!type)
            JS_ReportErrorASCII(entry.cx, "A non-constructor cannot be converted to a Class");
        return type != nullptr;
    });
    return type;
}

// Structures

struct VORJSBStructType {
    VORJSBValue::Encoder encoder;
    VORJSBValue::Decoder decoder;
};

static constinit HBMutex structMutex{"structures of scripts"};

static auto& structTypes()
{
    static auto& types = *new std::map<std::type_index, std::shared_ptr<const VORJSBStructType>>;
    return types;
}

static std::shared_ptr<const VORJSBStructType> structType(const std::type_info& type)
{
    std::lock_guard lock(structMutex);
    auto known = structTypes().find(type);
    return known != structTypes().end() ? known->second : nullptr;
}

void VORJSBValue::registerStructType(const std::type_info& type, Encoder encoder, Decoder decoder)
{
    auto added = std::make_shared<VORJSBStructType>(
        VORJSBStructType{std::move(encoder), std::move(decoder)});
    std::lock_guard lock(structMutex);
    structTypes()[type] = std::move(added);
}

bool VORJSBEncodeStruct(JSContext* cx, VORJSBRealm& realm, HBBox* box, JS::MutableHandleValue value)
{
    auto type = structType(box->valueType());
    if (!type)
        return true;
    value.setObjectOrNull(JS_NewPlainObject(cx));
    if (value.isObject())
        type->encoder(realm.wrap(value).get(), box);
    return value.isObject();
}

HBRef<HBBox> VORJSBDecodeStruct(const VORJSBValue* value, const std::type_info& type)
{
    auto known = structType(type);
    return known ? known->decoder(value) : nullptr;
}

HBRef<HBBox> VORJSBValue::structValueOfType(const std::type_info& type) const
{
    auto box = VORJSBDecodeStruct(this, type);
    if (!box) {
        owner->throwException(
            "Unable to decode value %@ into a struct of type: %s", this, type.name());
    }
    return box;
}

// Properties

HBRef<VORJSBValue> VORJSBValue::valueForKey(const HBRef<HBString>& key) const
{
    HBRef<VORJSBValue> found;
    withKey(this, key, [&](VORJSBEntry& entry, JS::HandleObject object, JS::HandleId key) {
        bool isThere;
        JS::RootedValue value(entry.cx);
        if (!JS_HasPropertyById(entry.cx, object, key, &isThere)
            || (isThere && !JS_GetPropertyById(entry.cx, object, key, &value)))
            return false;
        if (isThere)
            found = entry.realm->wrap(value);
        return true;
    });
    return found;
}

void VORJSBValue::setValue(const VORBoxed& value, const HBRef<HBString>& key, uint32_t attributes)
{
    withKey(this, key, [&](VORJSBEntry& entry, JS::HandleObject object, JS::HandleId key) {
        JS::RootedValue converted(entry.cx);
        if (!VORJSBToScript(entry.cx, *entry.realm, value.object, &converted))
            return false;
        if (!attributes)
            return JS_SetPropertyById(entry.cx, object, key, converted);
        unsigned flags = attributes & kVORJSBAttributeDontEnum ? 0 : JSPROP_ENUMERATE;
        if (attributes & kVORJSBAttributeReadOnly)
            flags |= JSPROP_READONLY;
        if (attributes & kVORJSBAttributeDontDelete)
            flags |= JSPROP_PERMANENT;
        return JS_DefinePropertyById(entry.cx, object, key, converted, flags);
    });
}

void VORJSBValue::setConstantValue(const VORBoxed& value, const HBRef<HBString>& key)
{
    setValue(value, key, kVORJSBAttributeReadOnly | kVORJSBAttributeDontDelete);
}

void VORJSBValue::removeValueForKey(const HBRef<HBString>& key)
{
    withKey(this, key, [](VORJSBEntry& entry, JS::HandleObject object, JS::HandleId key) {
        JS::ObjectOpResult result;
        return JS_DeletePropertyById(entry.cx, object, key, result);
    });
}

bool VORJSBValue::hasValueForKey(const HBRef<HBString>& key) const
{
    bool isThere = false;
    withKey(this, key, [&](VORJSBEntry& entry, JS::HandleObject object, JS::HandleId key) {
        return JS_HasPropertyById(entry.cx, object, key, &isThere);
    });
    return isThere;
}

HBArrayOf<HBString> VORJSBValue::allKeys() const
{
    std::vector<HBRef<HBString>> names;
    withObject(this, [&](VORJSBEntry& entry, JS::HandleObject object) {
        JS::RootedIdVector keys(entry.cx);
        if (!js::GetPropertyKeys(entry.cx, object, 0, &keys))
            return false;
        JS::RootedId key(entry.cx);
        for (size_t i = 0; i < keys.length(); i++) {
            key = keys[i];
            names.push_back(VORJSBCopyKey(entry.cx, key));
            if (!names.back())
                return false;
        }
        return true;
    });
    return HBArrayOf<HBString>(names);
}

// Calls

HBRef<VORJSBValue> VORJSBFunctionValue::callWithThis(
    const HBRef<HBObject>& self, const HBArrayOf<HBObject>& arguments)
{
    VORJSBEntry entry(this);
    if (!entry)
        return nullptr;
    JSContext* cx = entry.cx;
    JS::RootedValue object(cx), converted(cx);
    JS::RootedValueVector given(cx);
    bool isReady = VORJSBToScript(cx, *entry.realm, self, &object);
    for (auto each = arguments.begin(); isReady && each != arguments.end(); ++each) {
        isReady = VORJSBToScript(cx, *entry.realm, *each, &converted) && given.append(converted);
    }
    if (!isReady) {
        entry.fail();
        return nullptr;
    }
    return VORJSBRun(entry, [&](JS::MutableHandleValue result) {
        return JS::Call(cx, object, entry.value(), given, result);
    });
}

HBRef<VORJSBValue> VORJSBValue::callMethod(
    const HBRef<HBString>& name, const HBArrayOf<HBObject>& arguments)
{
    if (auto function = HBCast<VORJSBFunctionValue>(valueForKey(name)))
        return function->callWithThis(this, arguments);
    owner->throwException("%@ has no method named %@", this, name);
    return nullptr;
}

// Script arrays as lists

int64_t VORJSBValue::countOfSelf() const
{
    auto length = isObject() ? valueForKey("length"_hb) : nullptr;
    double count = length ? length->numberValue() : 0;
    return count > 0 && count < 0x1p53 ? int64_t(count) : 0;
}

static HBRef<HBObject> orNull(HBRef<HBObject> object)
{
    return object ? object : HBRef<HBObject>(kHBNull);
}

HBRef<HBObject> VORJSBValue::objectInSelfAtIndex(int64_t index) const
{
    auto element = valueForKey(HBStringCreateWithFormat("%d", index));
    return orNull(element ? element->objectValue() : nullptr);
}

void VORJSBValue::insertObjectInSelfAtIndex(const VORBoxed& object, int64_t index)
{
    callMethod("splice"_hb, {HBNumberCreate(index), HBNumberCreate(0), orNull(object.object)});
}

void VORJSBValue::replaceObjectInSelfAtIndex(int64_t index, const VORBoxed& object)
{
    callMethod("splice"_hb, {HBNumberCreate(index), HBNumberCreate(1), orNull(object.object)});
}

void VORJSBValue::removeObjectFromSelfAtIndex(int64_t index)
{
    callMethod("splice"_hb, {HBNumberCreate(index), HBNumberCreate(1)});
}
