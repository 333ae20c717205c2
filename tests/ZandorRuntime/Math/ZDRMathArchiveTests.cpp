/*
 * Checks that vectors, a colour and a matrix survive a trip through a property list, with one
 * typed test run for each of the four types. Archive binds a type to its element count and its
 * pair of C functions; the test reads a list of known numbers, writes it back and compares. The
 * same value and error then meet lists that are short, too long or of the wrong kind, so the later
 * steps build on the first read.
 */
#include "LogLines.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBError.h"
#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Math/ZDRColor4.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <gtest/gtest.h>

// Halves are exact in single precision, so 0.5, 1.5 and so on come back equal and not merely near.
static HBRef<HBMutableArray> makeList(int count)
{
    auto list = HBMutableArrayCreate();
    for (int i = 0; i < count; i++)
        list->append(HBNumberCreate(i + 0.5f));
    return list;
}

// Left undefined, so a type without a specialization does not compile.
template <class Value> struct Archive;

template <> struct Archive<ZDRVector3> {
    static constexpr int kCount = 3;
    static constexpr auto copy = ZDRVector3CopyPropertyList;
    static constexpr auto init = ZDRVector3InitWithPropertyList;
};
template <> struct Archive<ZDRVector4> {
    static constexpr int kCount = 4;
    static constexpr auto copy = ZDRVector4CopyPropertyList;
    static constexpr auto init = ZDRVector4InitWithPropertyList;
};
template <> struct Archive<ZDRColor4> {
    static constexpr int kCount = 4;
    static constexpr auto copy = ZDRColor4CopyPropertyList;
    static constexpr auto init = ZDRColor4InitWithPropertyList;
};
template <> struct Archive<ZDRMatrix4x4> {
    static constexpr int kCount = 16;
    static constexpr auto copy = ZDRMatrix4x4CopyPropertyList;
    static constexpr auto init = ZDRMatrix4x4InitWithPropertyList;
};

template <class Value> class ZDRMathArchive : public testing::Test {
};
using Values = testing::Types<ZDRVector3, ZDRVector4, ZDRColor4, ZDRMatrix4x4>;
TYPED_TEST_SUITE(ZDRMathArchive, Values);

TYPED_TEST(ZDRMathArchive, ReadsWhatItWritesAndNothingTooLong)
{
    using Form = Archive<TypeParam>;
    LogLines log;
    TypeParam value;
    HBRef<HBError> error;
    auto list = makeList(Form::kCount);
    ASSERT_TRUE(Form::init(&value, list, nullptr, &error));
    auto written = Form::copy(&value);
    EXPECT_TRUE(HBEqual(written, list));
    EXPECT_EQ(written->template at<HBNumber>(0)->numberType(), kHBNumberTypeFloat);
    EXPECT_EQ(error, nullptr);

    TypeParam before = value;
    auto tooShort = makeList(1), tooLong = makeList(Form::kCount + 1);
    EXPECT_TRUE(Form::init(&value, tooShort, nullptr, &error)); // the others stay
    EXPECT_EQ(value, before);

    EXPECT_FALSE(Form::init(&value, tooLong, nullptr, &error));
    ASSERT_NE(error, nullptr);
    EXPECT_EQ(error->code, kZDRErrorMalformedDocument);
    // The good 9 comes first: a reader that stored numbers as it went would change the value
    // before it met the text. Two entries are not too many for any of the types, so the length is
    // not what fails.
    auto spoilt = HBMutableArrayCreate();
    spoilt->append(HBNumberCreate(9.f));
    spoilt->append("text"_hb);
    EXPECT_FALSE(Form::init(&value, spoilt, nullptr, nullptr));
    EXPECT_EQ(value, before);

    EXPECT_FALSE(Form::init(&value, nullptr, nullptr, nullptr));
    EXPECT_EQ(Form::copy(nullptr), nullptr);
}
