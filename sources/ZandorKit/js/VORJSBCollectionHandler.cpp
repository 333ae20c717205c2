// The engine's library has no type information for the class that handlers derive from, so this
// file is compiled without any.

#include "ZandorKit/js/VORJSBCollectionsInternal.h"

#include <js/PropertyDescriptor.h>
#include <js/String.h>
#include <jsfriendapi.h>

const JSClass kVORJSBCollectionClass = PROXY_CLASS_DEF("Object", JSCLASS_HAS_RESERVED_SLOTS(2));

namespace {

// Answers the engine's basic questions about a live collection; the base class builds others, such
// as reading a property or testing for one, on getOwnPropertyDescriptor. Whatever answers false
// without filling in a result has left an exception pending.
class CollectionHandler : public js::BaseProxyHandler {
public:
    constexpr explicit CollectionHandler(bool isList)
        : BaseProxyHandler(&kVORJSBCollectionClass) // null is the family of web pages
        , isList(isList)
    {
    }

    bool getOwnPropertyDescriptor(JSContext* cx, JS::HandleObject proxy, JS::HandleId key,
        JS::MutableHandle<mozilla::Maybe<JS::PropertyDescriptor>> descriptor) const override
    {
        JS::RootedValue value(cx);
        bool isThere = false;
        if (!VORJSBCollectionGet(cx, proxy, key, &value, &isThere))
            return false;
        // With the descriptor left empty, the engine goes on to the prototype, which is how
        // methods are found.
        if (!isThere)
            return true;
        const bool isLength = isList && key.isString()
            && JS_LinearStringEqualsLiteral(JS_ASSERT_STRING_IS_LINEAR(key.toString()), "length");
        // As with the arrays of the language, length can be written but is neither enumerable nor
        // configurable, so a loop over the keys of a list of two yields 0 and 1.
        JS::PropertyAttributes attributes{JS::PropertyAttribute::Writable};
        if (!isLength)
            attributes += {JS::PropertyAttribute::Enumerable, JS::PropertyAttribute::Configurable};
        descriptor.set(mozilla::Some(JS::PropertyDescriptor::Data(value, attributes)));
        return true;
    }

    bool defineProperty(JSContext* cx, JS::HandleObject proxy, JS::HandleId key,
        JS::Handle<JS::PropertyDescriptor> descriptor, JS::ObjectOpResult& result) const override
    {
        // The native collection stores values and has no place for a getter or setter.
        if (descriptor.isAccessorDescriptor())
            return result.failInvalidDescriptor();
        return (!descriptor.hasValue() || VORJSBCollectionSet(cx, proxy, key, descriptor.value()))
            && result.succeed();
    }

    // Also over what the prototype has: any text is a key.
    bool set(JSContext* cx, JS::HandleObject proxy, JS::HandleId key, JS::HandleValue value,
        JS::HandleValue receiver, JS::ObjectOpResult& result) const override
    {
        // The receiver is another object when the collection is merely its prototype; the write
        // then belongs to that object, and the base class sees to it.
        if (!receiver.isObject() || &receiver.toObject() != proxy)
            return BaseProxyHandler::set(cx, proxy, key, value, receiver, result);
        return VORJSBCollectionSet(cx, proxy, key, value) && result.succeed();
    }

    bool delete_(JSContext* cx, JS::HandleObject proxy, JS::HandleId key,
        JS::ObjectOpResult& result) const override
    {
        // A key that isn't there counts as deleted too, as the language has it.
        return VORJSBCollectionRemove(cx, proxy, key) && result.succeed();
    }

    bool ownPropertyKeys(
        JSContext* cx, JS::HandleObject proxy, JS::MutableHandleIdVector keys) const override
    {
        return VORJSBCollectionKeys(cx, proxy, keys);
    }

    bool getPrototypeIfOrdinary(JSContext*, JS::HandleObject proxy, bool* isOrdinary,
        JS::MutableHandleObject prototype) const override
    {
        *isOrdinary = true;
        prototype.set(js::GetStaticPrototype(proxy));
        return true;
    }

    // Native code can change the collection at any time, so it can't promise a fixed set of keys;
    // Object.freeze throws.
    bool preventExtensions(JSContext*, JS::HandleObject, JS::ObjectOpResult& result) const override
    {
        return result.failCantPreventExtensions();
    }

    bool isExtensible(JSContext*, JS::HandleObject, bool* isExtensible) const override
    {
        *isExtensible = true;
        return true;
    }

    // Array.isArray and JSON.stringify go by this answer.
    bool isArray(JSContext*, JS::HandleObject, JS::IsArrayAnswer* answer) const override
    {
        *answer = isList ? JS::IsArrayAnswer::Array : JS::IsArrayAnswer::NotArray;
        return true;
    }

    const char* className(JSContext*, JS::HandleObject) const override
    {
        return isList ? "Array" : "Object";
    }

    // Keeps the finalizer off the engine's background threads.
    bool finalizeInBackground(const JS::Value&) const override { return false; }
    void finalize(JS::GCContext* context, JSObject* proxy) const override
    {
        VORJSBFinalize(context, proxy);
    }

private:
    const bool isList;
};

} // namespace

JSObject* VORJSBCreateCollection(
    JSContext* cx, JS::HandleObject anchor, JS::HandleObject prototype, bool isList)
{
    // Proxies keep a bare pointer to their handler, so the two are static and shared by all
    // collections.
    static constexpr CollectionHandler kList(true), kDictionary(false);
    // The anchor becomes the private value of the proxy, where the functions for collections look
    // for the realm.
    JS::RootedValue owner(cx, JS::ObjectValue(*anchor));
    js::ProxyOptions options;
    options.setClass(&kVORJSBCollectionClass);
    // Null, with an exception pending, when the engine can't make the object.
    return js::NewProxyObject(cx, isList ? &kList : &kDictionary, owner, prototype, options);
}
