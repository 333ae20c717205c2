#pragma once

#include "Host/Base/HBString.h"
#include "ZandorRuntime/Foundation/ZDRBaseType.h"

extern HBClass kZDRValueContextClass;

// An array of values of one base type. It carries command arguments, animation values and uniforms
// through code that does not know their layout.
struct ZDRValue : HBObject {
    static constexpr HBClass& kClass = kZDRValueContextClass;

    ZDRBaseType baseType = kZDRBaseTypeNone; // shown by the inspector as 32 bits
    alignas(4) ZDRTypeSemantic semantic = kZDRTypeSemanticPlain;
    void* storage = nullptr; // with the semantic "object": one reference, which the value keeps
    int64_t count = 0;

protected:
    ~ZDRValue();
};

uint32_t ZDRValueGetTypeID();

// Zeros. Null for no values, for a base type without a size (kZDRBaseTypeNone gives a value without
// storage) and for more than fits in memory. An object needs kZDRBaseTypePtr.
HBRef<ZDRValue> ZDRValueCreate(ZDRBaseType type, int64_t count);
HBRef<ZDRValue> ZDRValueCreateWithSemantic(
    ZDRBaseType type, ZDRTypeSemantic semantic, int64_t count);
HBRef<ZDRValue> ZDRValueCreateCopy(const ZDRValue* value);

ZDRBaseType ZDRValueGetType(const ZDRValue* value);
ZDRTypeSemantic ZDRValueGetTypeSemantic(const ZDRValue* value);
int64_t ZDRValueGetCount(const ZDRValue* value);
void* ZDRValueGetBytes(const ZDRValue* value);
int64_t ZDRValueGetLength(const ZDRValue* value); // in bytes

// Copies from the source; with the semantic "object" the source is the object itself, or null.
void ZDRValueInitFrom(ZDRValue* value, const void* source);
int64_t ZDRValueCopyTo(const ZDRValue* value, void* destination); // the number of bytes

// On the first value of each, which have one base type.
void ZDRValueAdd(const ZDRValue* a, const ZDRValue* b, ZDRValue* result);
void ZDRValueSub(const ZDRValue* a, const ZDRValue* b, ZDRValue* result);
void ZDRValueConcat(const ZDRValue* a, const ZDRValue* b, ZDRValue* result);
void ZDRValueMultFloat(const ZDRValue* a, ZDRValue* result, float factor);

// A float, or "vec2(...)" to "vec4(...)"; false for other base types.
bool ZDRValueSetValueFromString(ZDRValue* value, const HBString* text);
// "1,2,3", without the name of the type. Null for base types that are no floats or vectors.
HBRef<HBString> ZDRStringCreateFromValue(const ZDRValue* value);
