#pragma once

#include "Host/Base/HBObject.h"

#include <cstdint>

extern HBClass kHBNumberClass;
extern HBClass kHBBooleanClass;
extern HBClass kHBNullClass;

// One kind for each width. Unsigned values take the next wider one. There is none for those of 64
// bits: from 2^63 on they become negative.
enum HBNumberType : int32_t {
    kHBNumberTypeUnknown = -1,
    kHBNumberTypeNone = 0,
    kHBNumberTypeChar = 7,
    kHBNumberTypeShort = 8,
    kHBNumberTypeInt = 9,
    kHBNumberTypeLong = 10,
    kHBNumberTypeFloat = 12,
    kHBNumberTypeDouble = 13,
};

// A number that remembers its kind. Numbers of any kind are equal when their values are.
struct HBNumber : HBObject {
    static constexpr HBClass& kClass = kHBNumberClass;

    HBNumberType numberType() const { return kind; }
    bool isInteger() const { return kind <= kHBNumberTypeLong; }

    // The exact value when isInteger(), else 0.
    int64_t integer() const { return isInteger() ? whole : 0; }
    double doubleValue() const { return isInteger() ? double(whole) : real; }

protected:
    HBNumber(HBNumberType kind, int64_t value)
        : kind(kind)
        , whole(value)
    {
    }
    HBNumber(HBNumberType kind, double value)
        : kind(kind)
        , real(value)
    {
    }

private:
    HBNumberType kind;
    union {
        int64_t whole;
        double real;
    };
};

// An integer that its kind can't hold takes the first one that can.
HBRef<HBNumber> HBNumberCreateWithInteger(HBNumberType kind, int64_t value);
HBRef<HBNumber> HBNumberCreateWithDouble(HBNumberType kind, double value);

template <class T>
requires(std::is_arithmetic_v<T> && !std::is_same_v<T, bool>) HBRef<HBNumber> HBNumberCreate(
    T value)
{
    if constexpr (std::is_same_v<T, float>)
        return HBNumberCreateWithDouble(kHBNumberTypeFloat, value);
    else if constexpr (std::is_floating_point_v<T>)
        return HBNumberCreateWithDouble(kHBNumberTypeDouble, value);
    else
        return HBNumberCreateWithInteger(sizeof(T) + std::is_unsigned_v<T> <= 1 ? kHBNumberTypeChar
                : sizeof(T) + std::is_unsigned_v<T> <= 2                        ? kHBNumberTypeShort
                : sizeof(T) + std::is_unsigned_v<T> <= 4                        ? kHBNumberTypeInt
                                                                                : kHBNumberTypeLong,
            int64_t(value));
}

// Reads a stored value as a number of the output's type. False, with the output left alone, for
// null, for what is no number, and for a value that does not fit: integers must fit, floating
// values are cut toward zero and must fit, a double is rounded to a float unless it would become
// infinite.
bool HBNumberGet(const HBObject* object, int8_t* value);
bool HBNumberGet(const HBObject* object, int16_t* value);
bool HBNumberGet(const HBObject* object, int32_t* value);
bool HBNumberGet(const HBObject* object, int64_t* value);
bool HBNumberGet(const HBObject* object, float* value);
bool HBNumberGet(const HBObject* object, double* value);

// For values from applications and scripts: also a boolean as 0 or 1 and a text as its leading
// number.
bool HBNumberGetLenient(const HBObject* object, double* value);

// A type of its own: true is not the number 1.
struct HBBoolean : HBObject {
    static constexpr HBClass& kClass = kHBBooleanClass;
    const bool value;

protected:
    constexpr explicit HBBoolean(bool value)
        : HBObject(kHBBooleanTypeID)
        , value(value)
    {
    }
};

extern HBBoolean* const kHBTrue;
extern HBBoolean* const kHBFalse;

inline HBBoolean* HBBooleanFor(bool value)
{
    return value ? kHBTrue : kHBFalse;
}
inline bool HBIsTrue(const HBObject* object)
{
    return object == kHBTrue;
}

// Stands for "no value" inside collections.
struct HBNull : HBObject {
    static constexpr HBClass& kClass = kHBNullClass;

protected:
    constexpr HBNull()
        : HBObject(kHBNullTypeID)
    {
    }
};

extern HBNull* const kHBNull;
