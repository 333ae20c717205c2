/*
 * Native functions behind the properties, methods and constructors that scripts use, and behind
 * functions made from application blocks. A call to a member finds its VORJSBMember in the
 * callee's first reserved slot, checks that "this" stands for an object of the member's class, and
 * then reads, writes, sends a message or describes. Script values are converted on the way in and
 * results on the way out, and false tells the engine that the call has failed. A constructor makes
 * the native object first and then attaches it to a new script object. Functions made from blocks
 * have no VORJSBMember: their first slot holds an object that carries the block.
 */
#include "ZandorKit/js/VORJSBMembersInternal.h"

#include "Host/Base/HBNumber.h"
#include "ZandorKit/classes/VORAnimatable.h"
#include "ZandorKit/js/VORJSBConversionsInternal.h"
#include "ZandorKit/js/VORJSObject.h"
#include "ZandorKit/utils/VORLog.h"

#include <js/Conversions.h>
#include <jsfriendapi.h>

#include <cmath>

// Only for functions whose first slot holds a pointer to a VORJSBMember. One made by
// VORJSBFunctionWithBlock has an object there and must not come here.
static VORJSBMember& memberOf(JSObject& function)
{
    return *static_cast<VORJSBMember*>(js::GetFunctionNativeReserved(&function, 0).toPrivate());
}

// Scripts can call any function on any object.
static HBObject* objectOfCall(JSContext* cx, const JS::CallArgs& args, const HBClass& type)
{
    HBObject* object = args.thisv().isObject() ? VORJSBObjectOf(&args.thisv().toObject()) : nullptr;
    // This check is what lets the callers cast the result to VORObject: rows come only from the
    // tables of VORObject classes, and the member's type is the class whose prototype got the row.
    if (object && HBClassIsKindOf(object->objectClass(), &type))
        return object;
    VORJSBRefuse(cx, type);
    return nullptr;
}

// Runs a row or an exposed property: function(member, object) answers as VORJSBValueFromBlock says.
template <class Function>
static bool callMember(JSContext* cx, const JS::CallArgs& args, const Function& function)
{
    // The callee says which member is meant, since "this" is whatever the script has chosen.
    VORJSBMember& member = memberOf(args.callee());
    return VORJSBValueFromBlock(cx, member.realm, [&] {
        HBObject* object = objectOfCall(cx, args, *member.type);
        return object && function(member, object);
    });
}

bool VORJSBGetMember(JSContext* cx, unsigned count, JS::Value* values)
{
    auto args = JS::CallArgsFromVp(count, values);
    return callMember(cx, args, [&](VORJSBMember& member, HBObject* native) {
        HBRef<HBObject> value;
        if (member.property) {
            value = member.property->getter(native);
        } else {
            auto object = static_cast<VORObject*>(native);
            // A row without a getter keeps its value in the object under its own name; setRow
            // writes it to the same place.
            value =
                member.row->get ? member.row->get(object) : object->valueForKey(member.row->name);
        }
        return VORJSBToScript(cx, member.realm, value, args.rval());
    });
}

// An integer as the properties of that width keep it.
static int64_t integerFrom(double number, ZDRBaseType type)
{
    // Converting a double beyond the range of int64_t is undefined, so such numbers become 0, and
    // so does NaN, which fails the comparison. Others lose their fraction and then their upper
    // bits: 300.7 is 300 here, and 44 as kZDRBaseTypeUChar.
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

// Null means that the type is no vector, by which setRow chooses between vectorFrom and
// convertValue.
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

// " (Flower.js:3)", or nothing when no script is running.
static std::string placeOfCall(JSContext* cx)
{
    JS::AutoFilename file;
    // The line stays 0 when no script is running, and VORJSBCreatePlace then gives null.
    unsigned line = 0;
    JS::DescribeScriptedCaller(cx, &file, &line);
    auto place = VORJSBCreatePlace(file.get(), line);
    return place ? HBFormat(" (%@)", place) : "";
}

// Null, with a line that says so, for all but the wanted vector: rows take null for zero.
static HBRef<HBObject> vectorFrom(
    JSContext* cx, const VORJSBMember& member, JS::HandleValue value, const std::type_info& wanted)
{
    // The value has to be a script object of ours that stands for a VORJSObject, whose hostObject
    // is a box of exactly the wanted type. Nothing is converted: a VORVector4 does not pass for a
    // VORVector3.
    auto given =
        HBCast<VORJSObject>(value.isObject() ? VORJSBObjectOf(&value.toObject()) : nullptr);
    auto vector = given ? given->hostObject() : nullptr;
    auto box = HBCast<HBBox>(vector);
    if (box && box->valueType() == wanted)
        return vector;
    std::string name(member.row->name->text());
    // The message names the setter, so "position" is shown as "setPosition". The cast is there
    // because toupper is undefined for negative chars.
    name[0] = char(std::toupper(uint8_t(name[0])));
    VORKitLogErr(
        "error in %s::set%s - invalid argument%s", member.type->name, name, placeOfCall(cx));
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
        // The type of the present box tells which struct to decode. When there is no getter, no
        // present box or no such struct in the value, the general conversion below decides.
        auto present = HBCast<HBBox>(row.get ? row.get(object) : nullptr);
        if (present)
            *result = VORJSBDecodeStruct(member.realm.wrap(value).get(), present->valueType());
        return *result || VORJSBToNative(cx, member.realm, value, nullptr, result);
    }
    // Undefined needs its own case for a Bool row: as a number it is NaN, which is not equal to 0
    // and would come out as true.
    if (value.isBoolean() || (value.isUndefined() && row.baseType == kZDRBaseTypeBool)) {
        *result = HBBooleanFor(value.isTrue());
        return true;
    }
    double number;
    // This can run code of the script, such as valueOf, and fails when that throws or when the
    // value is a symbol.
    if (!JS::ToNumber(cx, value, &number))
        return false;
    switch (row.baseType) {
    // The number decides and not the script's idea of truth: the string "0" becomes false, while
    // "abc" is NaN and becomes true.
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
        boxed = vectorFrom(cx, member, value, *wanted);
        // A wrong vector is not an error for the script. It has been logged, the property keeps
        // its value and the script goes on.
        if (!boxed)
            return true;
    } else if (!convertValue(cx, member, object, value, &boxed)) {
        return false;
    }
    // The counterpart of VORJSBGetMember. With a getter, row.set can be called unchecked, because
    // defineRow gives no setter function to a row that has a getter alone.
    if (!row.get) {
        object->setValue(boxed, row.name);
    } else if (!row.set(object, boxed)) {
        JS_ReportErrorUTF8(
            cx, "%s", HBFormat("can't set %@ of %@ to %@", row.name, object, boxed).c_str());
        return false;
    }
    return true;
}

bool VORJSBSetMember(JSContext* cx, unsigned count, JS::Value* values)
{
    auto args = JS::CallArgsFromVp(count, values);
    bool hasFinished = callMember(cx, args, [&](VORJSBMember& member, HBObject* native) {
        // Without a row it is an exposed property, whose setter takes the wrapped script value
        // unconverted. args.get(0) is undefined when the script has passed nothing.
        if (member.row)
            return setRow(cx, member, static_cast<VORObject*>(native), args.get(0));
        member.property->setter(native, member.realm.wrap(args.get(0)));
        return true;
    });
    // The engine keeps the return value in the place of the callee, so it may be set only after
    // callMember has read the member from there.
    args.rval().setUndefined();
    return hasFinished;
}

// Calls a message with the arguments that it knows. The object is null for a constructor.
static bool sendMessage(JSContext* cx, VORJSBRealm& realm, const VORMember& row, VORObject* object,
    const JS::CallArgs& args, HBRef<HBObject>* result)
{
    // Surplus arguments are dropped and lacking ones are not filled in: with two argument classes,
    // a call with three arguments passes two, and a call with one passes one.
    std::vector<HBRef<HBObject>> given(std::min<size_t>(args.length(), row.argumentClasses.size()));
    std::vector<HBObject*> arguments;
    for (size_t i = 0; i < given.size(); i++) {
        if (!VORJSBToNative(cx, realm, args[i], row.argumentClasses[i], &given[i]))
            return false;
        // These are bare pointers. The references in "given" keep the objects alive until the
        // message returns.
        arguments.push_back(given[i]);
    }
    *result = row.call(object, arguments);
    return true;
}

bool VORJSBSendMessage(JSContext* cx, unsigned count, JS::Value* values)
{
    auto args = JS::CallArgsFromVp(count, values);
    return callMember(cx, args, [&](VORJSBMember& member, HBObject* native) {
        HBRef<HBObject> result;
        return sendMessage(
                   cx, member.realm, *member.row, static_cast<VORObject*>(native), args, &result)
            && VORJSBToScript(cx, member.realm, result, args.rval());
    });
}

bool VORJSBDescribe(JSContext* cx, unsigned count, JS::Value* values)
{
    // The member has neither row nor property here. Its type is a class without a base, so objects
    // of all classes derived from it pass the check.
    auto args = JS::CallArgsFromVp(count, values);
    return callMember(cx, args, [&](VORJSBMember& member, HBObject* native) {
        return VORJSBToScript(cx, member.realm, HBCopyDescription(native).get(), args.rval());
    });
}

// Constructors

static bool hasCoreObject(const VORClass* type)
{
    // A createCoreObject anywhere up the chain is enough.
    for (; type; type = type->superclass()) {
        if (type->createCoreObject)
            return true;
    }
    return false;
}

// Without a row "constructor" it is a new object, which has no arguments.
static HBRef<HBObject> createInstance(HBClass* type)
{
    // An animatable class needs a core object, and another VORObject class needs its create
    // function. Null for the rest becomes the error "has no constructor" in VORJSBConstruct.
    const bool isAnimatable = HBClassIsKindOf(type, &kVORAnimatableClass);
    if (isAnimatable && hasCoreObject(static_cast<VORClass*>(type)))
        return VORCreateWithClass(static_cast<VORClass&>(*type));
    if (!isAnimatable && type->create && HBClassIsKindOf(type, &kVORObjectClass))
        return type->create();
    return nullptr;
}

bool VORJSBConstruct(JSContext* cx, unsigned count, JS::Value* values)
{
    auto args = JS::CallArgsFromVp(count, values);
    VORJSBMember& member = memberOf(args.callee());
    return VORJSBValueFromBlock(cx, member.realm, [&] {
        // The steps below read new.target as an object, which it is only in a call with "new".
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
        // The prototype comes from new.target, so an object of a script class that extends ours
        // gets the prototype of that script class.
        JSObject* object = JS_NewObjectForConstructor(cx, VORJSBObjectClass(member.realm), args);
        if (!object)
            return false;
        VORJSBAttach(member.realm, object, native);
        // VORJSBObjectFor could not make such an object again, since it would use the prototype of
        // the native class. The entry looked up here is the one that VORJSBAttach has just made.
        // The callee has to be read before the return value takes its place.
        if (&args.newTarget().toObject() != &args.callee()) // of the script's own class
            member.realm.objects.find(native.get())->isKept = true;
        args.rval().setObject(*object);
        return true;
    });
}

HBClass* VORJSBClassOf(JSObject* constructor)
{
    // The check comes first because other functions have something else in the slot, or no such
    // slot at all.
    return JS_IsNativeFunction(constructor, VORJSBConstruct) ? memberOf(*constructor).type
                                                             : nullptr;
}

// Functions of applications

static bool callBlock(JSContext* cx, unsigned count, JS::Value* values)
{
    auto args = JS::CallArgsFromVp(count, values);
    auto& holder = js::GetFunctionNativeReserved(&args.callee(), 0).toObject();
    auto& anchor = js::GetFunctionNativeReserved(&args.callee(), 1).toObject();
    // The block lives in the box that the holder stands for, and the function's slot keeps the
    // holder alive.
    auto block = HBBoxGet<VORJSBBlock>(VORJSBObjectOf(&holder));
    VORJSBRealm& realm = *VORJSBRealm::ofAnchor(&anchor);
    return VORJSBValueFromBlock(cx, realm, [&] {
        std::vector<HBRef<VORJSBValue>> arguments;
        // A block gets all arguments, however many, as wrapped values without conversion.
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
    // Scripts never see this object. It makes the collector own the block: when the function goes,
    // the holder goes too, and VORJSBFinalize gives up the box.
    JS::RootedObject holder(cx, JS_NewObjectWithGivenProto(cx, VORJSBObjectClass(realm), nullptr));
    if (!function || !holder)
        return nullptr;
    VORJSBAttach(realm, holder, HBBoxCreate(std::move(block)).get());
    js::SetFunctionNativeReserved(function, 0, JS::ObjectValue(*holder));
    // The realm is taken apart when its anchor is collected, so a function that is still reachable
    // must hold the anchor.
    js::SetFunctionNativeReserved(function, 1, JS::ObjectValue(*realm.anchor));
    return function;
}
