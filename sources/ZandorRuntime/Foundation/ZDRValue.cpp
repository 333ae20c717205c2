/*
 * Keeps a run of values of one base type in a zeroed heap block and copies, combines, prints and
 * parses them by that type. Creation checks the type, count and size, so later calls can compute
 * lengths without checking again. With the semantic "object" the block's first slot holds a
 * counted reference, which initialization replaces and the destructor releases. Arithmetic is
 * passed on to the base type functions, with the storage of the operands and the result.
 */
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Foundation/ZDRStringScan.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

#include <cstdlib>
#include <cstring>

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto value = static_cast<ZDRValue*>(object);
    // The rows point into the value itself, so their addresses are good only while it lives. The
    // last row takes the value's own base type, so its contents are shown as what they are.
    return ZDRInstanceVariablesCreate({
        {"baseType"_hb, kZDRBaseTypeInt, &value->baseType},
        {"count"_hb, kZDRBaseTypeInt, &value->count},
        {"value"_hb, value->baseType, value->storage},
    });
}

static constexpr ZDRProtocolWords protocolWords{.copyInstanceVariables = copyInstanceVariables};

constinit HBClass kZDRValueContextClass{
    .name = "ZDRValue",
    .create = HBCreateInstance<ZDRValue>,
    .protocols = &protocolWords,
};

uint32_t ZDRValueGetTypeID()
{
    return ZDRTypeRegister(kZDRValueContextClass);
}

// Returns the slot by reference, so that ZDRValueInitFrom can exchange its content. It needs
// storage, which ZDRValueCreateWithSemantic ensures by asking for a pointer type and at least one
// value.
static HBObject*& objectIn(const ZDRValue* value)
{
    return *static_cast<HBObject**>(value->storage);
}

static int64_t sizeOfOne(const ZDRValue* value)
{
    return value->baseType == kZDRBaseTypeNone ? 0 : ZDRSizeOfBaseType(value->baseType);
}

ZDRValue::~ZDRValue()
{
    // The reference lies inside the storage, so it has to be released before the block is freed.
    if (semantic == kZDRTypeSemanticObject)
        HBRelease(objectIn(this));
    std::free(storage);
}

HBRef<ZDRValue> ZDRValueCreate(ZDRBaseType type, int64_t count)
{
    if (count <= 0)
        return nullptr;
    auto value = HBCreate<ZDRValue>();
    value->baseType = type;
    value->count = count;
    // Returned before the size check below, which would take a type without a size for a failure.
    if (type == kZDRBaseTypeNone)
        return value;
    int64_t size = ZDRSizeOfBaseType(type), length;
    // The product is checked before it is used: with a size of 16, a count of 2^60 would need 2^64
    // bytes and gives null here instead of a block that is too small.
    if (!size || __builtin_mul_overflow(size, count, &length))
        return nullptr;
    // The zeros matter for objects as well: the first ZDRValueInitFrom finds null as the old
    // reference, not garbage.
    value->storage = std::calloc(1, size_t(length));
    return value->storage ? value : nullptr;
}

HBRef<ZDRValue> ZDRValueCreateWithSemantic(
    ZDRBaseType type, ZDRTypeSemantic semantic, int64_t count)
{
    if (semantic == kZDRTypeSemanticObject && type != kZDRBaseTypePtr)
        return nullptr;
    auto value = ZDRValueCreate(type, count);
    // Set only once the storage exists. If allocation fails, the half-made value is destroyed as a
    // plain one, and its destructor doesn't look for an object in null storage.
    if (value)
        value->semantic = semantic;
    return value;
}

HBRef<ZDRValue> ZDRValueCreateCopy(const ZDRValue* value)
{
    if (!value)
        return nullptr;
    auto copy = ZDRValueCreateWithSemantic(value->baseType, value->semantic, value->count);
    if (copy) {
        // ZDRValueInitFrom expects the object itself for this semantic, and the address of the
        // bytes otherwise. The copy shares the object and holds its own reference to it.
        bool isObject = value->semantic == kZDRTypeSemanticObject;
        ZDRValueInitFrom(copy, isObject ? objectIn(value) : value->storage);
    }
    return copy;
}

ZDRBaseType ZDRValueGetType(const ZDRValue* value)
{
    return value->baseType;
}

ZDRTypeSemantic ZDRValueGetTypeSemantic(const ZDRValue* value)
{
    return value->semantic;
}

int64_t ZDRValueGetCount(const ZDRValue* value)
{
    return value->count;
}

void* ZDRValueGetBytes(const ZDRValue* value)
{
    return value->storage;
}

int64_t ZDRValueGetLength(const ZDRValue* value)
{
    return sizeOfOne(value) * value->count;
}

void ZDRValueInitFrom(ZDRValue* value, const void* source)
{
    if (value->semantic == kZDRTypeSemanticObject) {
        auto object = static_cast<HBObject*>(const_cast<void*>(source));
        HBRetain(object); // first: the old object may be what keeps it
        HBRelease(std::exchange(objectIn(value), object));
    } else if (value->storage) {
        // The source must supply the full length of the value, not just one element. It may
        // overlap the storage.
        std::memmove(value->storage, source, size_t(ZDRValueGetLength(value)));
    }
}

int64_t ZDRValueCopyTo(const ZDRValue* value, void* destination)
{
    int64_t length = ZDRValueGetLength(value);
    // A value without storage has length 0 and is skipped. For objects the bare pointer is copied
    // without a new reference, so it is borrowed from the value.
    if (length)
        std::memcpy(destination, value->storage, size_t(length));
    return length;
}

void ZDRValueAdd(const ZDRValue* a, const ZDRValue* b, ZDRValue* result)
{
    // The base type of a alone selects the operation, here and in the functions below; the storage
    // of the others is read or written as that type.
    ZDRAddBaseType(a->baseType, a->storage, b->storage, result->storage);
}

void ZDRValueSub(const ZDRValue* a, const ZDRValue* b, ZDRValue* result)
{
    ZDRSubBaseType(a->baseType, a->storage, b->storage, result->storage);
}

void ZDRValueConcat(const ZDRValue* a, const ZDRValue* b, ZDRValue* result)
{
    ZDRConcatBaseType(a->baseType, a->storage, b->storage, result->storage);
}

void ZDRValueMultFloat(const ZDRValue* a, ZDRValue* result, float factor)
{
    ZDRMultBaseTypeWithFloat(a->baseType, a->storage, result->storage, factor);
}

static void setVector(ZDRValue* value, const HBString* text, std::string_view prefix)
{
    // Starts at zero, so a text without the prefix sets the whole vector to zeros. The array has
    // room for four components, the most that the callers' types need.
    double numbers[4] = {};
    int64_t count = ZDRBaseTypeGetComponentCount(value->baseType);
    if (auto arguments = ZDRStringCreateSubstringAfterPrefix(text, prefix))
        HBStringScanFloats(arguments->text(), numbers, count);
    std::memcpy(value->storage, numbers, size_t(count) * sizeof(double));
}

bool ZDRValueSetValueFromString(ZDRValue* value, const HBString* text)
{
    // True means that the base type is supported, not that the text was well formed. For other
    // types the value stays as it was.
    switch (value->baseType) {
    case kZDRBaseTypeFloat:
        *static_cast<float*>(value->storage) = float(text->doubleValue());
        return true;
    case kZDRBaseTypeVector2:
        setVector(value, text, "vec2(");
        return true;
    case kZDRBaseTypeVector3:
        setVector(value, text, "vec3(");
        return true;
    case kZDRBaseTypeVector4:
        setVector(value, text, "vec4(");
        return true;
    default:
        return false;
    }
}

HBRef<HBString> ZDRStringCreateFromValue(const ZDRValue* value)
{
    // Read only in the vector cases; a float is stored as float and gets its own cast.
    auto numbers = static_cast<const double*>(value->storage);
    switch (value->baseType) {
    case kZDRBaseTypeFloat:
        // %g keeps six significant digits, so 0.1234567 becomes "0.123457". The vector texts also
        // lack the "vec3(" style prefix that setVector looks for, so they are not input for
        // ZDRValueSetValueFromString.
        return HBStringCreateWithFormat("%g", *static_cast<const float*>(value->storage));
    case kZDRBaseTypeVector2:
    case kZDRBaseTypeIVector2:
        return HBStringCreateWithFormat("%g,%g", numbers[0], numbers[1]);
    case kZDRBaseTypeVector3:
    case kZDRBaseTypeIVector3:
        return HBStringCreateWithFormat("%g,%g,%g", numbers[0], numbers[1], numbers[2]);
    case kZDRBaseTypeVector4:
    case kZDRBaseTypeIVector4:
        return HBStringCreateWithFormat(
            "%g,%g,%g,%g", numbers[0], numbers[1], numbers[2], numbers[3]);
    default:
        return nullptr;
    }
}
