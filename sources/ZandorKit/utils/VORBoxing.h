#pragma once

#include "Host/Base/HBArrayOf.h"
#include "Host/Base/HBBox.h"
#include "Host/Base/HBNumber.h"
#include "ZandorKit/utils/VORTypes.h"
#include "ZandorRuntime/Foundation/ZDRBaseType.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

#include <utility>

// Values as objects, for all that does not know their C++ types: keys, scripts, animations. Numbers
// are HBNumbers, vectors and transforms HBBoxes, colours HGColors.

// Null for a type that has no such form.
HBRef<HBObject> VORHKValueFromTypedBytes(const void* bytes, ZDRBaseType type);
// Also reads texts, such as "1 2 3", where one number alone fills all places. Null is zero in
// vectors and matrices. False, with nothing written, for an object of another kind.
bool VORWriteValueToTypedBytes(const HBObject* object, void* bytes, ZDRBaseType type);

// The same for C++ types.

template <class T> struct VORObjectType {
    using Type = void;
};
template <class T> struct VORObjectType<HBRef<T>> {
    using Type = T;
};
template <class T> struct VORObjectType<HBArrayOf<T>> {
    using Type = HBArray;
};
template <class T>
inline constexpr bool kVORIsObject = !std::is_void_v<typename VORObjectType<T>::Type>;

// Objects are kZDRBaseTypePtr. Types that are none of these have no base type.
template <class T> constexpr ZDRBaseType VORBaseTypeOf()
{
    if (std::is_same_v<T, bool>)
        return kZDRBaseTypeBool;
    if (std::is_integral_v<T> || std::is_enum_v<T>)
        return sizeof(T) == 1 ? kZDRBaseTypeChar
            : sizeof(T) == 2  ? kZDRBaseTypeShort
                              : kZDRBaseTypeInt;
    if (std::is_floating_point_v<T>)
        return sizeof(T) == 4 ? kZDRBaseTypeFloat : kZDRBaseTypeDouble;
    if (std::is_same_v<T, ZDRVector2>)
        return kZDRBaseTypeVector2;
    if (std::is_same_v<T, VORVector3>)
        return kZDRBaseTypeVector3;
    if (std::is_same_v<T, VORVector4>)
        return kZDRBaseTypeVector4;
    if (std::is_same_v<T, HCTransform3D>)
        return kZDRBaseTypeMatrix4x4;
    return kVORIsObject<T> ? kZDRBaseTypePtr : kZDRBaseTypeNone;
}

template <class T> HBRef<HBObject> VORBoxValue(const T& value)
{
    if constexpr (std::is_same_v<T, bool>)
        return HBBooleanFor(value);
    else if constexpr (std::is_enum_v<T>)
        return HBNumberCreate(std::underlying_type_t<T>(value));
    else if constexpr (std::is_arithmetic_v<T>)
        return HBNumberCreate(value);
    else if constexpr (kVORIsObject<T>)
        return value.get();
    else if constexpr (std::is_convertible_v<T, HBObject*>)
        return static_cast<HBObject*>(value);
    else
        return HBBoxCreate(value);
}

// Numbers may also come as booleans or texts.
bool VORUnboxInteger(const HBObject* object, int64_t* value);
bool VORUnboxNumber(const HBObject* object, double* value);

// False, with the value left alone, for an object of another kind.
template <class T> bool VORUnbox(HBObject* object, T* value)
{
    if constexpr (std::is_same_v<T, HBRef<HBObject>>) {
        *value = object;
        return true;
    } else if constexpr (kVORIsObject<T>) {
        auto cast = HBCast<typename VORObjectType<T>::Type>(object);
        if (object && !cast)
            return false;
        *value = T(cast);
        return true;
    } else if constexpr (std::is_floating_point_v<T> || std::is_same_v<T, bool>) {
        double number;
        if (!VORUnboxNumber(object, &number))
            return false;
        *value = T(number);
        return true;
    } else if constexpr (std::is_enum_v<T>) {
        std::underlying_type_t<T> number;
        if (!VORUnbox(object, &number))
            return false;
        *value = T(number);
        return true;
    } else if constexpr (std::is_integral_v<T>) {
        int64_t number;
        if (!VORUnboxInteger(object, &number) || !std::in_range<T>(number))
            return false;
        *value = T(number);
        return true;
    } else if constexpr (VORBaseTypeOf<T>() != kZDRBaseTypeNone) {
        return VORWriteValueToTypedBytes(object, value, VORBaseTypeOf<T>());
    } else {
        T* boxed = HBBoxGet<T>(object);
        if (boxed)
            *value = *boxed;
        return boxed;
    }
}

// An argument that takes any value, as an object.
struct VORBoxed {
    template <class T>
    VORBoxed(const T& value)
        : object(VORBoxValue(value))
    {
    }
    VORBoxed(std::nullptr_t) { }

    HBRef<HBObject> object;
};
