/*
 * Makes numbers from various C++ types and checks as which others they can be read, when two are
 * equal and how they are written. A read converts the value or fails and leaves the target alone.
 * Comparison goes by exact value across integers and floating point, and equal numbers must have
 * equal hashes. Booleans and text are refused by the strict read and accepted by the lenient one.
 */
#include "Host/Base/HBNumber.h"

#include "Host/Base/HBFormat.h"

#include <gtest/gtest.h>

#include <cmath>
#include <optional>

template <class T> static std::optional<T> read(const HBObject* object)
{
    // A mark that a failed read must leave in place; it fits even int8_t.
    T value = 42;
    if (HBNumberGet(object, &value))
        return value;
    EXPECT_EQ(value, 42); // left alone
    return std::nullopt;
}

TEST(HBNumber, IsReadAsAnyKindThatHoldsIt)
{
    auto number = [](auto value) { return HBNumberCreate(value); };
    EXPECT_EQ(read<int8_t>(number(300).get()), std::nullopt);
    // The fraction is cut off before the range is checked: -128.9 becomes -128 and fits, while
    // 128.0 is one too many.
    EXPECT_EQ(read<int8_t>(number(-128.9).get()), -128);
    EXPECT_EQ(read<int8_t>(number(128.0).get()), std::nullopt);
    EXPECT_EQ(read<int16_t>(number(300).get()), 300);
    EXPECT_EQ(read<int32_t>(number(-2.9).get()), -2);
    EXPECT_EQ(read<int32_t>(number(1e10).get()), std::nullopt);
    EXPECT_EQ(read<int32_t>(number(1LL << 31).get()), std::nullopt);
    // 2^63 is one above INT64_MAX, but -2^63 is INT64_MIN itself. A double holds both exactly.
    EXPECT_EQ(read<int64_t>(number(0x1p63).get()), std::nullopt);
    EXPECT_EQ(read<int64_t>(number(-0x1p63).get()), INT64_MIN);
    EXPECT_EQ(read<int64_t>(number(NAN).get()), std::nullopt);
    EXPECT_EQ(read<float>(number(0.1).get()), 0.1f);
    // Losing digits is accepted, as with 0.1 above, but a finite number must not turn into
    // infinity. An infinity stays one.
    EXPECT_EQ(read<float>(number(1e300).get()), std::nullopt);
    EXPECT_EQ(read<float>(number(HUGE_VAL).get()), HUGE_VALF);
    EXPECT_EQ(read<double>(number(7).get()), 7.0);
    for (HBObject* other : {(HBObject*)nullptr, (HBObject*)kHBTrue, (HBObject*)"7"_hb})
        EXPECT_EQ(read<double>(other), std::nullopt);
}

TEST(HBNumber, RemembersItsKind)
{
    EXPECT_EQ(HBNumberCreate(int8_t(1))->numberType(), kHBNumberTypeChar);
    // Unsigned types get the next larger signed kind, which holds all their values: uint8_t goes
    // up to 255, int8_t only to 127.
    EXPECT_EQ(HBNumberCreate(uint8_t(1))->numberType(), kHBNumberTypeShort);
    EXPECT_EQ(HBNumberCreate(uint16_t(1))->numberType(), kHBNumberTypeInt);
    EXPECT_EQ(HBNumberCreate(1u)->numberType(), kHBNumberTypeLong);
    EXPECT_EQ(HBNumberCreate(1.f)->numberType(), kHBNumberTypeFloat);
    EXPECT_EQ(HBNumberCreate(1.0)->numberType(), kHBNumberTypeDouble);
    // The kind is only a label here and doesn't cut the value down to 8 bits.
    EXPECT_EQ(HBNumberCreateWithInteger(kHBNumberTypeChar, 300)->integer(), 300);
}

TEST(HBNumber, IsEqualByValueAcrossKinds)
{
    // 2^53 + 1 is the first whole number that a double can't hold. Converted to one it would
    // become 2^53 and seem equal to it, so the comparison can't simply go through double.
    constexpr int64_t kBig = (1LL << 53) + 1;
    struct Case {
        HBRef<HBObject> a, b;
        bool equal;
    };
    // 0.5 is exact in both precisions, while 0.1 is rounded differently in each and so differs.
    // NaN equals NaN here, unlike with the operator of C++.
    const Case cases[] = {
        {HBNumberCreate(1), HBNumberCreate(1.f), true},
        {HBNumberCreate(1.0), HBNumberCreate(int8_t(1)), true},
        {HBNumberCreate(0.5f), HBNumberCreate(0.5), true},
        {HBNumberCreate(0.1f), HBNumberCreate(0.1), false},
        {HBNumberCreate(0.0), HBNumberCreate(-0.0), true},
        {HBNumberCreate(NAN), HBNumberCreate(double(NAN)), true},
        {HBNumberCreate(NAN), HBNumberCreate(0), false},
        {HBNumberCreate(kBig), HBNumberCreate(0x1p53), false},
        {HBNumberCreate(kBig - 1), HBNumberCreate(0x1p53), true},
        {HBNumberCreate(INT64_MAX), HBNumberCreate(0x1p63), false},
        {HBNumberCreate(1), kHBTrue, false},
        {HBNumberCreate(0), kHBFalse, false},
    };
    for (const Case& expected : cases) {
        SCOPED_TRACE(HBFormat("%@ and %@", expected.a, expected.b));
        EXPECT_EQ(HBEqual(expected.a, expected.b), expected.equal);
        EXPECT_EQ(HBEqual(expected.b, expected.a), expected.equal);
        if (expected.equal) {
            // 0.0 and -0.0 have different bits but need the same hash.
            EXPECT_EQ(HBHash(expected.a), HBHash(expected.b));
        }
    }
}

TEST(HBNumber, IsDescribedByTheShortestTextThatReadsBack)
{
    EXPECT_EQ(HBFormat("%@ %@ %@ %@", HBNumberCreate(0.1), HBNumberCreate(0.1f),
                  HBNumberCreate(1.0), HBNumberCreate(INT64_MIN)),
        "0.1 0.1 1 -9223372036854775808");
}

TEST(HBNumber, IsReadLenientlyFromBooleansAndText)
{
    double value = 0;
    EXPECT_TRUE(HBNumberGetLenient(kHBTrue, &value));
    EXPECT_EQ(value, 1);
    // The space in front is skipped, and what follows the number is ignored.
    EXPECT_TRUE(HBNumberGetLenient(" 2.5 m"_hb, &value));
    EXPECT_EQ(value, 2.5);
    EXPECT_FALSE(HBNumberGetLenient(kHBNull, &value));
    EXPECT_FALSE(HBNumberGetLenient(nullptr, &value));
    EXPECT_EQ(value, 2.5);
}
