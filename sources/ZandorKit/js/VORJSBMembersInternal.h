#pragma once

#include <js/CallArgs.h>

// What scripts call: the functions behind a prototype. Each has a VORJSBMember in its first
// reserved slot and the anchor of its realm in the second one.

bool VORJSBGetMember(JSContext* cx, unsigned count, JS::Value* values);
bool VORJSBSetMember(JSContext* cx, unsigned count, JS::Value* values);
bool VORJSBSendMessage(JSContext* cx, unsigned count, JS::Value* values);
bool VORJSBDescribe(JSContext* cx, unsigned count, JS::Value* values);
bool VORJSBConstruct(JSContext* cx, unsigned count, JS::Value* values);
