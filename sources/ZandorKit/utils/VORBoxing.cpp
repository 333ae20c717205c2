/*
 * Turns typed bytes into objects and objects back into typed bytes, with a ZDRBaseType to say how
 * the bytes are laid out. Reading copies the bytes into a C++ value and hands that to VORBoxValue
 * or, for colours, to HGColorCreateWithZDRColor4. Writing picks a helper for the kind of type;
 * numbers go on through VORUnbox to the two unboxing functions here, which also accept looser
 * forms. Each helper fills a local value first and copies it out last, so a refused object leaves
 * the target bytes as they were.
 */
#include "ZandorKit/utils/VORBoxing.h"

#include "ZandorKit/utils/VORConversions.h"
#include "ZandorRuntime/Foundation/ZDRStringScan.h"

#include <cmath>
#include <cstring>

// The direct read comes first because a double holds whole numbers exactly only up to 2^53. What
// it refuses goes through the lenient read and loses its fraction: 2.7 becomes 2 and -2.7 becomes
// -2.
bool VORUnboxInteger(const HBObject* object, int64_t* value)
{
    if (HBNumberGet(object, value))
        return true;
    double number;
    // The comparison is negated so that NaN fails as well. Casting a NaN or a number of 2^63 or
    // more to int64_t would be undefined.
    if (!VORUnboxNumber(object, &number) || !(std::abs(number) < 0x1p63))
        return false;
    *value = int64_t(number);
    return true;
}

bool VORUnboxNumber(const HBObject* object, double* value)
{
    return HBNumberGetLenient(object, value);
}

// Copies instead of casting the pointer, so the bytes may lie at any alignment.
template <class T> static T read(const void* bytes)
{
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

HBRef<HBObject> VORHKValueFromTypedBytes(const void* bytes, ZDRBaseType type)
{
    switch (type) {
    case kZDRBaseTypeFloat:
        return VORBoxValue(read<float>(bytes));
    case kZDRBaseTypeInt:
        return VORBoxValue(read<int32_t>(bytes));
    case kZDRBaseTypeBool:
        // Read as a number and compared, since a bool that holds a byte other than 0 or 1 is
        // undefined.
        return VORBoxValue(read<int8_t>(bytes) != 0);
    case kZDRBaseTypeChar:
        return VORBoxValue(read<int8_t>(bytes));
    case kZDRBaseTypePtr:
        // A const void* does not convert to HBObject*, so VORBoxValue puts the bare address in an
        // HBBox and does not treat it as an object.
        return VORBoxValue(read<const void*>(bytes));
    case kZDRBaseTypeDouble:
    case kZDRBaseTypeHGFloat:
        return VORBoxValue(read<double>(bytes));
    case kZDRBaseTypeVector2:
        return VORBoxValue(read<ZDRVector2>(bytes));
    case kZDRBaseTypeVector3:
        return VORBoxValue(read<VORVector3>(bytes));
    case kZDRBaseTypeVector4:
        return VORBoxValue(read<VORVector4>(bytes));
    case kZDRBaseTypeMatrix4x4:
        return VORBoxValue(read<HCTransform3D>(bytes));
    case kZDRBaseTypeColor4:
        return HGColorCreateWithZDRColor4(read<ZDRColor4>(bytes));
    case kZDRBaseTypeUChar:
        return VORBoxValue(read<uint8_t>(bytes));
    default:
        return nullptr;
    }
}

// VORUnbox checks the range of whole numbers, so 300 for a uint8_t gives false and is not cut to
// 44. A bool goes through double, where 0.5 is true.
template <class T> static bool writeNumber(const HBObject* object, void* bytes)
{
    T value;
    if (!VORUnbox(const_cast<HBObject*>(object), &value))
        return false;
    std::memcpy(bytes, &value, sizeof value);
    return true;
}

// Looks into the box with HBBoxGet and must not call VORUnbox, which for these types comes back
// here through VORWriteValueToTypedBytes and would never end. The count of numbers follows from
// the size of T, so x has to come first and the components have to lie side by side without
// padding.
template <class T> static bool writeVector(const HBObject* object, void* bytes)
{
    T value;
    if (auto text = HBCast<HBString>(object))
        HBStringScanFloats(text->text(), &value.x, sizeof value / sizeof value.x);
    else if (auto boxed = HBBoxGet<T>(const_cast<HBObject*>(object)))
        value = *boxed;
    else if (object)
        return false;
    std::memcpy(bytes, &value, sizeof value);
    return true;
}

static bool writePoint(const HBObject* object, void* bytes)
{
    auto text = HBCast<HBString>(object);
    if (!text)
        return object && writeVector<ZDRVector2>(object, bytes);
    double numbers[2];
    HBStringScanHGFloats(text->text(), numbers, 2);
    std::memcpy(bytes, numbers, sizeof numbers);
    return true;
}

static bool writeTransform(const HBObject* object, void* bytes)
{
    // A box with something else in it counts as another kind and is refused; null passes and gives
    // HCTransform3D().
    auto boxed = HBBoxGet<HCTransform3D>(const_cast<HBObject*>(object));
    if (object && !boxed)
        return false;
    HCTransform3D transform = boxed ? *boxed : HCTransform3D();
    std::memcpy(bytes, &transform, sizeof transform);
    return true;
}

static bool writeColor(const HBObject* object, void* bytes)
{
    ZDRColor4 color;
    if (auto text = HBCast<HBString>(object)) {
        double numbers[4];
        HBStringScanFloats(text->text(), numbers, 4);
        color = {float(numbers[0]), float(numbers[1]), float(numbers[2]), float(numbers[3])};
    } else if (auto known = HBCast<HGColor>(object)) {
        color = HGColorGetZDRColor4(known);
    } else {
        return false;
    }
    std::memcpy(bytes, &color, sizeof color);
    return true;
}

// The caller must provide room for the whole type, as nothing here knows the size of the buffer.
// Types without a case, such as kZDRBaseTypePtr, are refused.
bool VORWriteValueToTypedBytes(const HBObject* object, void* bytes, ZDRBaseType type)
{
    switch (type) {
    case kZDRBaseTypeFloat:
        return writeNumber<float>(object, bytes);
    case kZDRBaseTypeInt:
        return writeNumber<int32_t>(object, bytes);
    case kZDRBaseTypeBool:
        return writeNumber<bool>(object, bytes);
    case kZDRBaseTypeChar:
        return writeNumber<int8_t>(object, bytes);
    case kZDRBaseTypeDouble:
    case kZDRBaseTypeHGFloat:
        return writeNumber<double>(object, bytes);
    case kZDRBaseTypeVector2:
    case kZDRBaseTypeIVector2:
        return writePoint(object, bytes);
    case kZDRBaseTypeVector3:
    case kZDRBaseTypeIVector3:
        return writeVector<VORVector3>(object, bytes);
    case kZDRBaseTypeVector4:
    case kZDRBaseTypeIVector4:
        return writeVector<VORVector4>(object, bytes);
    case kZDRBaseTypeMatrix4x4:
        return writeTransform(object, bytes);
    case kZDRBaseTypeColor4:
        return writeColor(object, bytes);
    case kZDRBaseTypeUChar:
        return writeNumber<uint8_t>(object, bytes);
    default:
        return false;
    }
}
