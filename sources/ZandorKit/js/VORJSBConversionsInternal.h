#pragma once

#include "ZandorKit/js/VORJSBCollectionsInternal.h"
#include "ZandorKit/js/VORJSBRunInternal.h"

#include <typeinfo>

// Between scripts and our objects. What answers false or null has left an exception pending.

bool VORJSBToScript(
    JSContext* cx, VORJSBRealm& realm, HBObject* object, JS::MutableHandleValue value);

// Of the wanted class, or any when that is null. Arrays, sets and plain objects of scripts are
// copied.
bool VORJSBToNative(JSContext* cx, VORJSBRealm& realm, JS::HandleValue value, HBClass* type,
    HBRef<HBObject>* object);
bool VORJSBRefuse(JSContext* cx, const HBClass& type); // "Unable to convert value to %@"; false

// Structures, by the type in a box. Encoding leaves the value undefined, and decoding the box null,
// when nothing is registered for it.
bool VORJSBEncodeStruct(
    JSContext* cx, VORJSBRealm& realm, HBBox* box, JS::MutableHandleValue value);
HBRef<HBBox> VORJSBDecodeStruct(const VORJSBValue* value, const std::type_info& type);

JSString* VORJSBCreateString(JSContext* cx, const HBString* string);
bool VORJSBCreateKey(JSContext* cx, const HBString* string, JS::MutableHandleId key);
HBRef<HBString> VORJSBCopyString(JSContext* cx, JS::HandleValue value);
HBRef<HBString> VORJSBCopyKey(JSContext* cx, JS::HandleId key);

// Script objects that stand for ours

const JSClass* VORJSBObjectClass(const VORJSBRealm& realm); // but see VORJSBCollectionsInternal.h

// The object behind one, or null.
HBObject* VORJSBObjectOf(JSObject* object);
// The one script object for it in this realm.
JSObject* VORJSBObjectFor(JSContext* cx, VORJSBRealm& realm, HBObject* native);
void VORJSBAttach(VORJSBRealm& realm, JSObject* object, HBObject* native);

HBClass* VORJSBClassOf(JSObject* constructor); // null for what is none of ours
JSObject* VORJSBPrototypeFor(JSContext* cx, VORJSBRealm& realm, HBClass& type);
JSObject* VORJSBConstructorFor(JSContext* cx, VORJSBRealm& realm, HBClass& type);
JSObject* VORJSBFunctionWithBlock(
    JSContext* cx, VORJSBRealm& realm, const HBString* name, VORJSBBlock block);
