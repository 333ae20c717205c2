#pragma once

#include <js/Class.h>
#include <js/Proxy.h>

// Arrays and dictionaries of ours as script objects that are live. The engine asks the handler of
// such an object, which calls these functions; the anchor leads to the realm. What answers false
// has left an exception pending.

extern const JSClass kVORJSBCollectionClass;

JSObject* VORJSBCreateCollection(
    JSContext* cx, JS::HandleObject anchor, JS::HandleObject prototype, bool isList);

bool VORJSBCollectionGet(JSContext* cx, JS::HandleObject collection, JS::HandleId key,
    JS::MutableHandleValue value, bool* isThere);
bool VORJSBCollectionSet(
    JSContext* cx, JS::HandleObject collection, JS::HandleId key, JS::HandleValue value);
bool VORJSBCollectionRemove(JSContext* cx, JS::HandleObject collection, JS::HandleId key);
bool VORJSBCollectionKeys(
    JSContext* cx, JS::HandleObject collection, JS::MutableHandleIdVector keys);
void VORJSBFinalize(JS::GCContext*, JSObject* object);

// False, with a RangeError, for a list that would fill the memory.
bool VORJSBCheckLength(JSContext* cx, double length);
