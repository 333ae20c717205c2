// How our objects look to scripts: a prototype for each class, with the rows of the class's table.

#include "ZandorKit/classes/VORObject.h"
#include "ZandorKit/js/VORJSBConversionsInternal.h"
#include "ZandorKit/js/VORJSBMembersInternal.h"

#include <js/PropertyAndElement.h>
#include <jsfriendapi.h>

static JSObject* createFunction(JSContext* cx, VORJSBMember member, JSNative function,
    size_t argumentCount, JS::HandleId name, unsigned flags = 0)
{
    JS::RootedObject object(cx,
        JS_GetFunctionObject(
            js::NewFunctionByIdWithReserved(cx, function, unsigned(argumentCount), flags, name)));
    if (!object)
        return nullptr;
    VORJSBRealm& realm = member.realm;
    // The slot points at this copy of the member, so realm.members must not move its elements when
    // it grows.
    js::SetFunctionNativeReserved(object, 0, JS::PrivateValue(&realm.members.emplace_back(member)));
    // Keeps the realm, and with it the member above, for as long as the function can be reached.
    js::SetFunctionNativeReserved(object, 1, JS::ObjectValue(*realm.anchor));
    return object;
}

static bool defineProperty(JSContext* cx, JS::HandleObject prototype, const VORJSBMember& member,
    JS::HandleId key, bool isReadOnly, unsigned attributes)
{
    JS::RootedObject getter(cx, createFunction(cx, member, VORJSBGetMember, 0, key));
    JS::RootedObject setter(
        cx, isReadOnly ? nullptr : createFunction(cx, member, VORJSBSetMember, 1, key));
    // A null setter is right for a read-only property but means a failure for any other, so both
    // cases are told apart here.
    return getter && (setter || isReadOnly)
        && JS_DefinePropertyById(cx, prototype, key, getter, setter, JSPROP_PERMANENT | attributes);
}

// Scripts can neither replace nor delete a method, nor hide it by a plain assignment to an object,
// because the read-only property is inherited. Without JSPROP_ENUMERATE, for...in leaves it out.
static constexpr unsigned kFunctionAttributes = JSPROP_PERMANENT | JSPROP_READONLY;

static bool defineRow(JSContext* cx, JS::HandleObject prototype, VORJSBMember member)
{
    const VORMember& row = *member.row;
    JS::RootedId key(cx);
    if (!VORJSBCreateKey(cx, row.name, &key))
        return false;
    if (!row.call) {
        // A getter without a setter makes a row read-only. A row with neither stays writable, as
        // its value is kept in the object by name.
        bool isReadOnly = (row.get && !row.set) || row.flags & kVORMemberReadOnlyForScripts;
        return defineProperty(cx, prototype, member, key, isReadOnly, JSPROP_ENUMERATE);
    }
    JS::RootedObject function(
        cx, createFunction(cx, member, VORJSBSendMessage, row.argumentClasses.size(), key));
    return function && JS_DefinePropertyById(cx, prototype, key, function, kFunctionAttributes);
}

static constexpr std::string_view kConstructor = "constructor";

static const VORMember* constructorOf(const HBClass& type)
{
    // Only VORObject classes have a table of rows, so the cast below needs this check.
    if (!HBClassIsKindOf(&type, &kVORObjectClass))
        return nullptr;
    // Just the class's own table is searched: a subclass without such a row does not get the
    // constructor row of its base, but a plain new object from createInstance.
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
        // The constructor row goes to VORJSBConstruct by way of createClass, and "constructor" on
        // the prototype is set when the two are linked.
        if (row.flags & kVORMemberHidden || row.name->equals(kConstructor))
            continue;
        // An inherited row is looked up by name through the class, but still defined on this
        // prototype and with this type, so its function accepts only objects of this class.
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
            // Without a setter the property is read-only, and VORJSBSetMember can therefore call
            // the setter unchecked.
            if (!defineProperty(cx, prototype, {realm, &type, nullptr, property}, key,
                    !property->setter, property->isEnumerable ? JSPROP_ENUMERATE : 0))
                return false;
            continue;
        }
        // Unlike the functions of rows, this one does not check "this" but hands it to the block
        // as it is.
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
        cx, createFunction(cx, {realm, &type, nullptr, nullptr}, VORJSBDescribe, 0, key));
    return function && JS_DefinePropertyById(cx, prototype, key, function, kFunctionAttributes);
}

static VORJSBRealm::ClassObjects* createClass(JSContext* cx, VORJSBRealm& realm, HBClass& type)
{
    // The prototype of the base comes first, so asking for one class makes all those above it as
    // well. A class without a base hangs below the realm's Object prototype.
    JS::RootedObject parent(cx,
        type.base ? VORJSBPrototypeFor(cx, realm, *type.base) : JS::GetRealmObjectPrototype(cx));
    if (!parent)
        return nullptr;
    JS::RootedObject prototype(cx, JS_NewObjectWithGivenProto(cx, nullptr, parent));
    JS::RootedId name(cx);
    if (!prototype || !VORJSBCreateKey(cx, HBStringCreate(type.name).get(), &name))
        return nullptr;
    JS::RootedObject constructor(cx,
        createFunction(cx, {realm, &type, constructorOf(type), nullptr}, VORJSBConstruct, 0, name,
            JSFUN_CONSTRUCTOR));
    // toString is defined only where the chain starts, and the other classes inherit it.
    if (!constructor || !JS_LinkConstructorAndPrototype(cx, constructor, prototype)
        || (!type.base && !defineDescription(cx, prototype, realm, type))
        || (HBClassIsKindOf(&type, &kVORObjectClass)
            && !defineRows(cx, prototype, realm, static_cast<VORClass&>(type)))
        || !defineExposed(cx, prototype, realm, type))
        return nullptr;
    // Entered only when all has succeeded: after a failure the next request starts afresh and
    // finds no half-made class. From here on traceAnchor keeps both objects alive, which until now
    // were held by the roots above.
    auto& made = realm.classes[&type];
    made.prototype = prototype;
    made.constructor = constructor;
    return &made;
}

static VORJSBRealm::ClassObjects* classFor(JSContext* cx, VORJSBRealm& realm, HBClass& type)
{
    // Each class is made once for a realm, so its constructor stays the same object and instanceof
    // works.
    auto known = realm.classes.find(&type);
    return known != realm.classes.end() ? &known->second : createClass(cx, realm, type);
}

JSObject* VORJSBPrototypeFor(JSContext* cx, VORJSBRealm& realm, HBClass& type)
{
    // Null when the class could not be made.
    auto known = classFor(cx, realm, type);
    return known ? known->prototype.get() : nullptr;
}

JSObject* VORJSBConstructorFor(JSContext* cx, VORJSBRealm& realm, HBClass& type)
{
    auto known = classFor(cx, realm, type);
    return known ? known->constructor.get() : nullptr;
}
