// How our objects look to scripts: a prototype for each class, whose functions call the rows of the
// class's table.

#include "Host/Base/HBNumber.h"
#include "ZandorKit/classes/VORAnimatable.h"
#include "ZandorKit/js/VORJSBConversionsInternal.h"
#include "ZandorKit/js/VORJSObject.h"
#include "ZandorKit/utils/VORLog.h"

#include <js/Conversions.h>
#include <js/MemoryFunctions.h>
#include <js/PropertyAndElement.h>
#include <jsfriendapi.h>

#include <cmath>

// Script objects

enum : uint32_t {
    kObjectSlot,
    kSizeSlot, // what the collector has been told
    kSlotCount,
};

// A property of its own makes a script object worth keeping.
static bool keepObject(JSContext*, JS::HandleObject object, JS::HandleId, JS::HandleValue)
{
    VORJSBEngine* engine = VORJSBEngine::known();
    HBObject* native = VORJSBObjectOf(object);
    for (VORJSBRealm* realm : engine->realms) {
        if (auto known = realm->objects.find(native); known && known->object == object)
            known->isKept = true;
    }
    return true;
}

void VORJSBFinalize(JS::GCContext*, JSObject* object)
{
    auto native = HBRef<HBObject>::adopt(VORJSBObjectOf(object));
    if (!native)
        return;
    JS::RemoveAssociatedMemory(
        object, JS::GetReservedSlot(object, kSizeSlot).toInt32(), JS::MemoryUse::Embedding1);
    if (VORJSBEngine* engine = VORJSBEngine::known())
        engine->finalized.push_back(std::move(native));
}

static constexpr JSClassOps kObjectOperations{keepObject, nullptr, nullptr, nullptr, nullptr,
    nullptr, VORJSBFinalize, nullptr, nullptr, nullptr};
const JSClass kVORJSBObjectClass{"Object",
    JSCLASS_HAS_RESERVED_SLOTS(kSlotCount) | JSCLASS_FOREGROUND_FINALIZE, &kObjectOperations,
    nullptr, nullptr, nullptr};

HBObject* VORJSBObjectOf(JSObject* object)
{
    const JSClass* type = JS::GetClass(object);
    return type == &kVORJSBObjectClass || type == &kVORJSBCollectionClass
        ? JS::GetMaybePtrFromReservedSlot<HBObject>(object, kObjectSlot)
        : nullptr;
}

void VORJSBAttach(VORJSBRealm& realm, JSObject* object, HBObject* native)
{
    // The collector sees a few bytes where a node has thousands.
    const int32_t size = HBCast<VORAnimatable>(native) ? 2048 : 256;
    JS::SetReservedSlot(object, kObjectSlot, JS::PrivateValue(HBRef(native).leak()));
    JS::SetReservedSlot(object, kSizeSlot, JS::Int32Value(size));
    JS::AddAssociatedMemory(object, size, JS::MemoryUse::Embedding1);
    realm.objects.set(native, {object});
}

// Prototypes

static VORJSBMember& memberOf(JSObject& function)
{
    return *static_cast<VORJSBMember*>(js::GetFunctionNativeReserved(&function, 0).toPrivate());
}

// Scripts can call any function on any object.
static HBObject* objectOfCall(JSContext* cx, const JS::CallArgs& args, const HBClass& type)
{
    HBObject* object = args.thisv().isObject() ? VORJSBObjectOf(&args.thisv().toObject()) : nullptr;
    if (object && HBClassIsKindOf(object->objectClass(), &type))
        return object;
    VORJSBRefuse(cx, type);
    return nullptr;
}

// Runs a row or an exposed property: function(member, object) answers as VORJSBValueFromBlock says.
template <class Function>
static bool callMember(JSContext* cx, const JS::CallArgs& args, const Function& function)
{
    VORJSBMember& member = memberOf(args.callee());
    return VORJSBValueFromBlock(cx, member.realm, [&] {
        HBObject* object = objectOfCall(cx, args, *member.type);
        return object && function(member, object);
    });
}

static bool getMember(JSContext* cx, unsigned count, JS::Value* values)
{
    auto args = JS::CallArgsFromVp(count, values);
    return callMember(cx, args, [&](VORJSBMember& member, HBObject* native) {
        HBRef<HBObject> value;
        if (member.property) {
            value = member.property->getter(native);
        } else {
            auto object = static_cast<VORObject*>(native);
            value =
                member.row->get ? member.row->get(object) : object->valueForKey(member.row->name);
        }
        return VORJSBToScript(cx, member.realm, value, args.rval());
    });
}

// An integer as the properties of that width keep it.
static int64_t integerFrom(double number, ZDRBaseType type)
{
    int64_t whole = std::abs(number) < 0x1p63 ? int64_t(number) : 0;
    switch (type) {
    case kZDRBaseTypeChar:
        return int8_t(whole);
    case kZDRBaseTypeUChar:
        return uint8_t(whole);
    case kZDRBaseTypeShort:
        return int16_t(whole);
    default:
        return int32_t(whole);
    }
}

static const std::type_info* vectorType(ZDRBaseType type)
{
    switch (type) {
    case kZDRBaseTypeVector2:
        return &typeid(ZDRVector2);
    case kZDRBaseTypeVector3:
        return &typeid(VORVector3);
    case kZDRBaseTypeVector4:
        return &typeid(VORVector4);
    case kZDRBaseTypeMatrix4x4:
        return &typeid(HCTransform3D);
    default:
        return nullptr;
    }
}

// Null, with a line that says so, for all but the wanted vector: rows take null for zero.
static HBRef<HBObject> vectorFrom(
    const VORJSBMember& member, JS::HandleValue value, const std::type_info& wanted)
{
    auto given =
        HBCast<VORJSObject>(value.isObject() ? VORJSBObjectOf(&value.toObject()) : nullptr);
    auto vector = given ? given->hostObject() : nullptr;
    auto box = HBCast<HBBox>(vector);
    if (box && box->valueType() == wanted)
        return vector;
    std::string name(member.row->name->text());
    name[0] = char(std::toupper(uint8_t(name[0])));
    VORKitLogErr("error in %s::set%s - invalid argument", member.type->name, name);
    return nullptr;
}

// As the row takes it.
static bool convertValue(JSContext* cx, const VORJSBMember& member, VORObject* object,
    JS::HandleValue value, HBRef<HBObject>* result)
{
    const VORMember& row = *member.row;
    if (row.baseType == kZDRBaseTypePtr)
        return VORJSBToNative(cx, member.realm, value, row.valueClass, result);
    if (row.baseType == kZDRBaseTypeNone) { // found by the type of the present value
        auto present = HBCast<HBBox>(row.get ? row.get(object) : nullptr);
        if (present)
            *result = VORJSBDecodeStruct(member.realm.wrap(value).get(), present->valueType());
        return *result || VORJSBToNative(cx, member.realm, value, nullptr, result);
    }
    if (value.isBoolean() || (value.isUndefined() && row.baseType == kZDRBaseTypeBool)) {
        *result = HBBooleanFor(value.isTrue());
        return true;
    }
    double number;
    if (!JS::ToNumber(cx, value, &number))
        return false;
    switch (row.baseType) {
    case kZDRBaseTypeBool:
        *result = HBBooleanFor(number != 0);
        break;
    case kZDRBaseTypeFloat:
    case kZDRBaseTypeDouble:
    case kZDRBaseTypeHGFloat:
        *result = HBNumberCreate(number);
        break;
    default:
        *result = HBNumberCreate(integerFrom(number, row.baseType));
    }
    return true;
}

static bool setRow(JSContext* cx, VORJSBMember& member, VORObject* object, JS::HandleValue value)
{
    const VORMember& row = *member.row;
    HBRef<HBObject> boxed;
    if (auto wanted = vectorType(row.baseType)) {
        boxed = vectorFrom(member, value, *wanted);
        if (!boxed)
            return true;
    } else if (!convertValue(cx, member, object, value, &boxed)) {
        return false;
    }
    if (!row.get) {
        object->setValue(boxed, row.name);
    } else if (!row.set(object, boxed)) {
        JS_ReportErrorUTF8(
            cx, "%s", HBFormat("can't set %@ of %@ to %@", row.name, object, boxed).c_str());
        return false;
    }
    return true;
}

static bool setMember(JSContext* cx, unsigned count, JS::Value* values)
{
    auto args = JS::CallArgsFromVp(count, values);
    bool hasFinished = callMember(cx, args, [&](VORJSBMember& member, HBObject* native) {
        if (member.row)
            return setRow(cx, member, static_cast<VORObject*>(native), args.get(0));
        member.property->setter(native, member.realm.wrap(args.get(0)));
        return true;
    });
    args.rval().setUndefined();
    return hasFinished;
}

// Calls a message with the arguments that it knows. The object is null for a constructor.
static bool sendMessage(JSContext* cx, VORJSBRealm& realm, const VORMember& row, VORObject* object,
    const JS::CallArgs& args, HBRef<HBObject>* result)
{
    std::vector<HBRef<HBObject>> given(std::min<size_t>(args.length(), row.argumentClasses.size()));
    std::vector<HBObject*> arguments;
    for (size_t i = 0; i < given.size(); i++) {
        if (!VORJSBToNative(cx, realm, args[i], row.argumentClasses[i], &given[i]))
            return false;
        arguments.push_back(given[i]);
    }
    *result = row.call(object, arguments);
    return true;
}

static bool callRow(JSContext* cx, unsigned count, JS::Value* values)
{
    auto args = JS::CallArgsFromVp(count, values);
    return callMember(cx, args, [&](VORJSBMember& member, HBObject* native) {
        HBRef<HBObject> result;
        return sendMessage(
                   cx, member.realm, *member.row, static_cast<VORObject*>(native), args, &result)
            && VORJSBToScript(cx, member.realm, result, args.rval());
    });
}

static bool describe(JSContext* cx, unsigned count, JS::Value* values)
{
    auto args = JS::CallArgsFromVp(count, values);
    return callMember(cx, args, [&](VORJSBMember& member, HBObject* native) {
        return VORJSBToScript(cx, member.realm, HBCopyDescription(native).get(), args.rval());
    });
}

// Constructors

static bool hasCoreObject(const VORClass* type)
{
    for (; type; type = type->superclass()) {
        if (type->createCoreObject)
            return true;
    }
    return false;
}

// Without a row "constructor" it is a new object, which has no arguments.
static HBRef<HBObject> createInstance(HBClass* type)
{
    const bool isAnimatable = HBClassIsKindOf(type, &kVORAnimatableClass);
    if (isAnimatable && hasCoreObject(static_cast<VORClass*>(type)))
        return VORCreateWithClass(static_cast<VORClass&>(*type));
    if (!isAnimatable && type->create && HBClassIsKindOf(type, &kVORObjectClass))
        return type->create();
    return nullptr;
}

static bool construct(JSContext* cx, unsigned count, JS::Value* values)
{
    auto args = JS::CallArgsFromVp(count, values);
    VORJSBMember& member = memberOf(args.callee());
    return VORJSBValueFromBlock(cx, member.realm, [&] {
        if (!args.isConstructing()) {
            JS_ReportErrorUTF8(
                cx, "Constructor for %s called without new operator", member.type->name);
            return false;
        }
        HBRef<HBObject> native;
        if (!member.row)
            native = createInstance(member.type);
        else if (!sendMessage(cx, member.realm, *member.row, nullptr, args, &native))
            return false;
        if (!native) {
            JS_ReportErrorUTF8(cx, "%s has no constructor", member.type->name);
            return false;
        }
        JSObject* object = JS_NewObjectForConstructor(cx, &kVORJSBObjectClass, args);
        if (!object)
            return false;
        VORJSBAttach(member.realm, object, native);
        if (&args.newTarget().toObject() != &args.callee()) // of the script's own class
            member.realm.objects.find(native.get())->isKept = true;
        args.rval().setObject(*object);
        return true;
    });
}

HBClass* VORJSBClassOf(JSObject* constructor)
{
    return JS_IsNativeFunction(constructor, construct) ? memberOf(*constructor).type : nullptr;
}

// Functions

static JSObject* createFunction(JSContext* cx, VORJSBMember member, JSNative function,
    size_t argumentCount, JS::HandleId name, unsigned flags = 0)
{
    JS::RootedObject object(cx,
        JS_GetFunctionObject(
            js::NewFunctionByIdWithReserved(cx, function, unsigned(argumentCount), flags, name)));
    if (!object)
        return nullptr;
    VORJSBRealm& realm = member.realm;
    js::SetFunctionNativeReserved(object, 0, JS::PrivateValue(&realm.members.emplace_back(member)));
    js::SetFunctionNativeReserved(object, 1, JS::ObjectValue(*realm.anchor));
    return object;
}

static bool callBlock(JSContext* cx, unsigned count, JS::Value* values)
{
    auto args = JS::CallArgsFromVp(count, values);
    auto& holder = js::GetFunctionNativeReserved(&args.callee(), 0).toObject();
    auto& anchor = js::GetFunctionNativeReserved(&args.callee(), 1).toObject();
    auto block = HBBoxGet<VORJSBBlock>(VORJSBObjectOf(&holder));
    VORJSBRealm& realm = *VORJSBRealm::ofAnchor(&anchor);
    return VORJSBValueFromBlock(cx, realm, [&] {
        std::vector<HBRef<VORJSBValue>> arguments;
        for (unsigned i = 0; i < args.length(); i++)
            arguments.push_back(realm.wrap(args[i]));
        auto result = (*block)(realm.wrap(args.thisv()), HBArrayOf<VORJSBValue>(arguments));
        return VORJSBToScript(cx, realm, result, args.rval());
    });
}

JSObject* VORJSBFunctionWithBlock(
    JSContext* cx, VORJSBRealm& realm, const HBString* name, VORJSBBlock block)
{
    JS::RootedObject function(
        cx, JS_GetFunctionObject(js::NewFunctionWithReserved(cx, callBlock, 0, 0, name->utf8())));
    JS::RootedObject holder(cx, JS_NewObjectWithGivenProto(cx, &kVORJSBObjectClass, nullptr));
    if (!function || !holder)
        return nullptr;
    VORJSBAttach(realm, holder, HBBoxCreate(std::move(block)).get());
    js::SetFunctionNativeReserved(function, 0, JS::ObjectValue(*holder));
    js::SetFunctionNativeReserved(function, 1, JS::ObjectValue(*realm.anchor));
    return function;
}

// Prototypes

static bool defineProperty(JSContext* cx, JS::HandleObject prototype, const VORJSBMember& member,
    JS::HandleId key, bool isReadOnly, unsigned attributes)
{
    JS::RootedObject getter(cx, createFunction(cx, member, getMember, 0, key));
    JS::RootedObject setter(
        cx, isReadOnly ? nullptr : createFunction(cx, member, setMember, 1, key));
    return getter && (setter || isReadOnly)
        && JS_DefinePropertyById(cx, prototype, key, getter, setter, JSPROP_PERMANENT | attributes);
}

static constexpr unsigned kFunctionAttributes = JSPROP_PERMANENT | JSPROP_READONLY;

static bool defineRow(JSContext* cx, JS::HandleObject prototype, VORJSBMember member)
{
    const VORMember& row = *member.row;
    JS::RootedId key(cx);
    if (!VORJSBCreateKey(cx, row.name, &key))
        return false;
    if (!row.call) {
        bool isReadOnly = (row.get && !row.set) || row.flags & kVORMemberReadOnlyForScripts;
        return defineProperty(cx, prototype, member, key, isReadOnly, JSPROP_ENUMERATE);
    }
    JS::RootedObject function(
        cx, createFunction(cx, member, callRow, row.argumentClasses.size(), key));
    return function && JS_DefinePropertyById(cx, prototype, key, function, kFunctionAttributes);
}

static constexpr std::string_view kConstructor = "constructor";

static const VORMember* constructorOf(const HBClass& type)
{
    if (!HBClassIsKindOf(&type, &kVORObjectClass))
        return nullptr;
    for (const VORMember& row : static_cast<const VORClass&>(type).members) {
        if (row.name->equals(kConstructor))
            return &row;
    }
    return nullptr;
}

static bool defineRows(
    JSContext* cx, JS::HandleObject prototype, VORJSBRealm& realm, VORClass& type)
{
    for (const VORMember& row : type.members) {
        if (row.flags & kVORMemberHidden || row.name->equals(kConstructor))
            continue;
        const VORMember* shown =
            row.flags & kVORMemberInherited ? VORClassGetMember(type, row.name) : &row;
        if (!defineRow(cx, prototype, {realm, &type, shown, nullptr}))
            return false;
    }
    return true;
}

static bool defineExposed(
    JSContext* cx, JS::HandleObject prototype, VORJSBRealm& realm, HBClass& type)
{
    for (auto property : VORJSBClass::classForNativeClass(type).properties()) {
        JS::RootedId key(cx);
        if (!VORJSBCreateKey(cx, property->key, &key))
            return false;
        if (!property->function) {
            if (!defineProperty(cx, prototype, {realm, &type, nullptr, property}, key,
                    !property->setter, property->isEnumerable ? JSPROP_ENUMERATE : 0))
                return false;
            continue;
        }
        JS::RootedObject function(
            cx, VORJSBFunctionWithBlock(cx, realm, property->key, property->function));
        if (!function || !JS_DefinePropertyById(cx, prototype, key, function, kFunctionAttributes))
            return false;
    }
    return true;
}

// What every object of ours has.
static bool defineDescription(
    JSContext* cx, JS::HandleObject prototype, VORJSBRealm& realm, HBClass& type)
{
    JS::RootedId key(cx);
    if (!VORJSBCreateKey(cx, "toString"_hb, &key))
        return false;
    JS::RootedObject function(
        cx, createFunction(cx, {realm, &type, nullptr, nullptr}, describe, 0, key));
    return function && JS_DefinePropertyById(cx, prototype, key, function, kFunctionAttributes);
}

static VORJSBRealm::ClassObjects* createClass(JSContext* cx, VORJSBRealm& realm, HBClass& type)
{
    JS::RootedObject parent(cx,
        type.base ? VORJSBPrototypeFor(cx, realm, *type.base) : JS::GetRealmObjectPrototype(cx));
    if (!parent)
        return nullptr;
    JS::RootedObject prototype(cx, JS_NewObjectWithGivenProto(cx, nullptr, parent));
    JS::RootedId name(cx);
    if (!prototype || !VORJSBCreateKey(cx, HBStringCreate(type.name).get(), &name))
        return nullptr;
    JS::RootedObject constructor(cx,
        createFunction(cx, {realm, &type, constructorOf(type), nullptr}, construct, 0, name,
            JSFUN_CONSTRUCTOR));
    if (!constructor || !JS_LinkConstructorAndPrototype(cx, constructor, prototype)
        || (!type.base && !defineDescription(cx, prototype, realm, type))
        || (HBClassIsKindOf(&type, &kVORObjectClass)
            && !defineRows(cx, prototype, realm, static_cast<VORClass&>(type)))
        || !defineExposed(cx, prototype, realm, type))
        return nullptr;
    auto& made = realm.classes[&type];
    made.prototype = prototype;
    made.constructor = constructor;
    return &made;
}

static VORJSBRealm::ClassObjects* classFor(JSContext* cx, VORJSBRealm& realm, HBClass& type)
{
    auto known = realm.classes.find(&type);
    return known != realm.classes.end() ? &known->second : createClass(cx, realm, type);
}

JSObject* VORJSBPrototypeFor(JSContext* cx, VORJSBRealm& realm, HBClass& type)
{
    auto known = classFor(cx, realm, type);
    return known ? known->prototype.get() : nullptr;
}

JSObject* VORJSBConstructorFor(JSContext* cx, VORJSBRealm& realm, HBClass& type)
{
    auto known = classFor(cx, realm, type);
    return known ? known->constructor.get() : nullptr;
}

JSObject* VORJSBObjectFor(JSContext* cx, VORJSBRealm& realm, HBObject* native)
{
    if (auto known = realm.objects.find(native)) {
        JS::ExposeObjectToActiveJS(known->object);
        return known->object;
    }
    HBClass& type = *native->objectClass();
    const bool isList = HBClassIsKindOf(&type, &kHBArrayClass);
    const bool isCollection = isList || HBClassIsKindOf(&type, &kHBDictionaryClass);
    JS::RootedObject prototype(
        cx, isList ? JS::GetRealmArrayPrototype(cx) : VORJSBPrototypeFor(cx, realm, type));
    if (!prototype)
        return nullptr;
    JS::RootedObject anchor(cx, realm.anchor);
    JSObject* object = isCollection
        ? VORJSBCreateCollection(cx, anchor, prototype, isList)
        : JS_NewObjectWithGivenProto(cx, &kVORJSBObjectClass, prototype);
    if (object)
        VORJSBAttach(realm, object, native);
    return object;
}
