#include "Host/Base/HBNumber.h"

#include "Host/Base/HBString.h"
#include "Host/Base/HBTable.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>

// The whole number that a floating value is exactly, or nothing.
static std::optional<int64_t> wholeValue(double value)
{
    if (value < -0x1p63 || value >= 0x1p63 || value != std::trunc(value))
        return std::nullopt;
    return int64_t(value);
}

// Whole numbers meet as integers, so that no digit is lost above 2^53. A value that is no number
// equals another such value, or it could never be found again as a key.
static bool equalNumbers(const HBObject* a, const HBObject* b)
{
    auto first = static_cast<const HBNumber*>(a);
    auto second = static_cast<const HBNumber*>(b);
    if (first->isInteger() && second->isInteger())
        return first->integer() == second->integer();
    if (first->isInteger())
        return wholeValue(second->doubleValue()) == first->integer();
    if (second->isInteger())
        return wholeValue(first->doubleValue()) == second->integer();
    double one = first->doubleValue(), other = second->doubleValue();
    return one == other || (std::isnan(one) && std::isnan(other));
}

static size_t hashNumber(const HBObject* object)
{
    auto number = static_cast<const HBNumber*>(object);
    if (number->isInteger())
        return HBByValue::mix(uint64_t(number->integer()));
    double value = number->doubleValue();
    if (std::isnan(value))
        return 1;
    if (auto whole = wholeValue(value))
        return HBByValue::mix(uint64_t(*whole));
    return HBByValue::mix(std::bit_cast<uint64_t>(value));
}

// The shortest text that reads back to the same value.
static HBRef<HBString> describeNumber(const HBObject* object)
{
    auto number = static_cast<const HBNumber*>(object);
    char text[32];
    char* end = std::end(text);
    if (number->isInteger())
        end = std::to_chars(text, end, number->integer()).ptr;
    else if (number->numberType() == kHBNumberTypeFloat)
        end = std::to_chars(text, end, float(number->doubleValue())).ptr;
    else
        end = std::to_chars(text, end, number->doubleValue()).ptr;
    return HBStringCreate({text, end});
}

constinit HBClass kHBNumberClass{
    .name = "HBNumber",
    .equal = equalNumbers,
    .hash = hashNumber,
    .copyDescription = describeNumber,
};

static HBNumberType kindHolding(int64_t value)
{
    return std::in_range<int8_t>(value) ? kHBNumberTypeChar
        : std::in_range<int16_t>(value) ? kHBNumberTypeShort
        : std::in_range<int32_t>(value) ? kHBNumberTypeInt
                                        : kHBNumberTypeLong;
}

HBRef<HBNumber> HBNumberCreateWithInteger(HBNumberType kind, int64_t value)
{
    if (kind > kHBNumberTypeLong)
        return HBNumberCreateWithDouble(kind, double(value));
    return HBCreate<HBNumber>(std::max(kind, kindHolding(value)), value);
}

HBRef<HBNumber> HBNumberCreateWithDouble(HBNumberType kind, double value)
{
    if (kind == kHBNumberTypeFloat)
        return HBCreate<HBNumber>(kind, double(float(value)));
    return HBCreate<HBNumber>(kHBNumberTypeDouble, value);
}

template <class T> static bool getInteger(const HBObject* object, T* value)
{
    auto number = HBCast<HBNumber>(object);
    if (!number)
        return false;
    if (number->isInteger()) {
        if (!std::in_range<T>(number->integer()))
            return false;
        *value = T(number->integer());
        return true;
    }
    constexpr double kLimit = -double(std::numeric_limits<T>::min());
    double cut = std::trunc(number->doubleValue());
    if (!(cut >= -kLimit && cut < kLimit))
        return false;
    *value = T(cut);
    return true;
}

bool HBNumberGet(const HBObject* object, int8_t* value)
{
    return getInteger(object, value);
}

bool HBNumberGet(const HBObject* object, int16_t* value)
{
    return getInteger(object, value);
}

bool HBNumberGet(const HBObject* object, int32_t* value)
{
    return getInteger(object, value);
}

bool HBNumberGet(const HBObject* object, int64_t* value)
{
    return getInteger(object, value);
}

bool HBNumberGet(const HBObject* object, float* value)
{
    double exact;
    if (!HBNumberGet(object, &exact))
        return false;
    auto rounded = float(exact);
    if (std::isinf(rounded) && !std::isinf(exact))
        return false;
    *value = rounded;
    return true;
}

bool HBNumberGet(const HBObject* object, double* value)
{
    auto number = HBCast<HBNumber>(object);
    if (number)
        *value = number->doubleValue();
    return number != nullptr;
}

bool HBNumberGetLenient(const HBObject* object, double* value)
{
    if (auto boolean = HBCast<HBBoolean>(object))
        *value = boolean->value;
    else if (auto string = HBCast<HBString>(object))
        *value = string->doubleValue();
    else
        return HBNumberGet(object, value);
    return true;
}

constinit HBClass kHBBooleanClass{
    .name = "HBBoolean",
    .copyDescription =
        [](const HBObject* object) {
            return HBRef<HBString>(
                static_cast<const HBBoolean*>(object)->value ? "true"_hb : "false"_hb);
        },
    .typeID = kHBBooleanTypeID,
};

constinit HBClass kHBNullClass{.name = "HBNull", .typeID = kHBNullTypeID};

namespace {

struct ConstantBoolean : HBBoolean {
    constexpr explicit ConstantBoolean(bool value)
        : HBBoolean(value)
    {
    }
};

struct ConstantNull : HBNull { };

constinit ConstantBoolean constantTrue(true);
constinit ConstantBoolean constantFalse(false);
constinit ConstantNull constantNull;

} // namespace

HBBoolean* const kHBTrue = &constantTrue;
HBBoolean* const kHBFalse = &constantFalse;
HBNull* const kHBNull = &constantNull;
