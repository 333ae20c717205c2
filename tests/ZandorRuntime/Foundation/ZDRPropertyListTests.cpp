#include "ZandorRuntime/Foundation/ZDRPropertyList.h"

#include "LogLines.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRType.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <gtest/gtest.h>

TEST(ZDRPropertyList, MatricesAreReadWithinTheirSixteenNumbers)
{
    double numbers[20] = {1, 2, 3};
    auto long20 = ZDRCreatePropertyListFromZDRFloatBuffer(numbers, 20);
    auto short3 = ZDRCreatePropertyListFromZDRFloatBuffer(numbers, 3);
    ZDRMatrix4x4 matrix = kZDRMatrix4x4Identity;
    HBRef<HBError> error;
    LogLines log;
    EXPECT_FALSE(ZDRInitZDRFloatArrayWithPropertyList(long20, matrix.m, 16, &error));
    EXPECT_EQ(matrix, kZDRMatrix4x4Identity);
    EXPECT_EQ(error->code, -5);
    EXPECT_TRUE(HBEqual(error->domain, "VORKitErrorDomain"_hb));
    EXPECT_EQ(log.take().size(), 1u);

    EXPECT_TRUE(ZDRInitZDRFloatArrayWithPropertyList(short3, matrix.m, 16, nullptr));
    EXPECT_EQ(matrix.m[2], 3);
    EXPECT_EQ(matrix.m[5], 1);
}

TEST(ZDRPropertyList, OnlyArraysOfNumbersFillFloats)
{
    float numbers[2] = {7, 7};
    LogLines log;
    EXPECT_TRUE(ZDRInitFloatArrayWithPropertyList("text"_hb, numbers, 2, nullptr));
    EXPECT_EQ(numbers[0], 7);
    auto mixed = HBArrayCreate({HBNumberCreate(1).get(), kHBTrue});
    auto huge = HBArrayCreate({HBNumberCreate(1e300).get()});
    EXPECT_FALSE(ZDRInitFloatArrayWithPropertyList(mixed, numbers, 2, nullptr));
    EXPECT_FALSE(ZDRInitFloatArrayWithPropertyList(huge, numbers, 2, nullptr));
    EXPECT_FALSE(ZDRInitFloatArrayWithPropertyList(nullptr, numbers, 2, nullptr));
    const std::string prefix = "Vorlane: error, Could not deserialize a number ";
    EXPECT_EQ(log.take(),
        (std::vector<std::string>{prefix + "array (unexpected type)",
            prefix + "(1e+300) in a number array",
            prefix + "array (nil buffer or serialized data)"}));
}

TEST(ZDRPropertyList, NumbersUnderKeysHaveDefaults)
{
    auto dictionary = HBMutableDictionaryCreate();
    EXPECT_TRUE(ZDRSerializeFloatAsNumber(dictionary, "width"_hb, 0.5f));
    EXPECT_TRUE(ZDRSerializeIndexAsNumber(dictionary, "id"_hb, int64_t(1) << 40));
    EXPECT_FALSE(ZDRSerializeFloatAsNumber(nullptr, "width"_hb, 1));
    dictionary->set("on"_hb, kHBTrue);
    EXPECT_EQ(dictionary->get<HBNumber>("width"_hb)->numberType(), kHBNumberTypeFloat);
    EXPECT_EQ(dictionary->get<HBNumber>("id"_hb)->integer(), int64_t(1) << 40);
    EXPECT_EQ(ZDRDictionaryFloatValueForKey(dictionary, "width"_hb, 3), 0.5f);
    EXPECT_EQ(ZDRDictionaryFloatValueForKey(dictionary, "on"_hb, 3), 3);
    EXPECT_EQ(ZDRDictionaryFloatValueForKey(nullptr, "on"_hb, 3), 3);
    EXPECT_TRUE(ZDRDictionaryBooleanValueForKey(dictionary, "on"_hb, false));
    EXPECT_TRUE(ZDRDictionaryBooleanValueForKey(dictionary, "width"_hb, true));
}

static HBRef<HBObject> copyName(HBObject*, ZDRLibrary*, HBDictionary* options, HBRef<HBError>*)
{
    return options ? "node"_hb : nullptr;
}

static constexpr ZDRProtocolWords words{.copyPropertyList = copyName};
static constinit HBClass archivableClass{.name = "Archivable", .protocols = &words};
static constinit HBClass transientClass{.name = "Transient"};

namespace {

struct Archivable : HBObject {
    static constexpr HBClass& kClass = archivableClass;
};
struct Transient : HBObject {
    static constexpr HBClass& kClass = transientClass;
};

} // namespace

TEST(ZDRPropertyList, CollectionsKeepWhatHasAnArchiveForm)
{
    auto archivable = HBCreate<Archivable>();
    auto transient = HBCreate<Transient>();
    auto array = HBArrayCreate({archivable, transient, "text"_hb, kHBFalse});
    auto attributes = HBDictionaryCreate({{"defaultLight"_hb, kHBTrue}, {"nodes"_hb, array},
        {"transient"_hb, transient}, {kHBTrue, "no text key"_hb}, {"node"_hb, archivable}});

    auto options = HBDictionaryCreate();
    auto list = ZDRCreatePropertyListFromDictionary(attributes, options, nullptr);
    auto elements = HBArrayCreate({"node"_hb, "text"_hb, kHBFalse});
    auto expected = HBDictionaryCreate(
        {{"defaultLight"_hb, kHBTrue}, {"nodes"_hb, elements}, {"node"_hb, "node"_hb}});
    EXPECT_TRUE(HBEqual(list, expected));
    // An object that gives no list is left out.
    EXPECT_EQ(ZDRCreatePropertyListFromArray(array, nullptr, nullptr)->count(), 2);
}
