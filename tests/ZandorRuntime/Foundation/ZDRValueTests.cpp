/*
 * Tests a container for one or more values of a base type: when it can be created, how it holds
 * objects, how two of them are combined, and how it is read from shader text and shown to an
 * inspector. Values are filled from raw memory, or directly from an object pointer if the semantic
 * says so, and then read back as bytes or text.
 */
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include "LogLines.h"
#include "ZandorRuntime/Foundation/ZDRType.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(ZDRValue, IsNullWithoutRoomForItsValues)
{
    LogLines log;
    EXPECT_EQ(ZDRValueCreate(kZDRBaseTypeFloat, 0), nullptr);
    EXPECT_EQ(ZDRValueCreate(kZDRBaseTypeFloat, -1), nullptr);
    EXPECT_EQ(ZDRValueCreate(kZDRBaseTypeMatrix3x3, 1), nullptr);
    // Even at 64 bytes a matrix, 2^57 of them need 2^63 bytes, one more than an int64_t can hold.
    // The product has to be checked before allocating.
    EXPECT_EQ(ZDRValueCreate(kZDRBaseTypeMatrix4x4, int64_t(1) << 57), nullptr);
    // An object needs a pointer to be stored in, so this semantic is refused for an integer.
    EXPECT_EQ(ZDRValueCreateWithSemantic(kZDRBaseTypeInt, kZDRTypeSemanticObject, 1), nullptr);
    // A value without a base type can be created, but its length is 0 whatever count is asked for.
    EXPECT_EQ(ZDRValueGetLength(ZDRValueCreate(kZDRBaseTypeNone, 3).get()), 0);
}

TEST(ZDRValue, KeepsItsObjectAndTheOneThatReplacesIt)
{
    auto value = ZDRValueCreateWithSemantic(kZDRBaseTypePtr, kZDRTypeSemanticObject, 1);
    auto array = HBMutableArrayCreate();
    // The old object holds the only other reference to the new one.
    HBWeak<HBArray> weak;
    {
        auto inner = HBArrayCreate({kHBTrue});
        weak = inner;
        array->append(inner);
    }
    HBObject* inner = array->at(0);
    // With the object semantic the object itself is passed, not the address of a variable that
    // holds it.
    ZDRValueInitFrom(value, array.get());
    array = nullptr;
    // The array in the value is now all that keeps inner alive. The new object has to be retained
    // before the old one is released, or inner would be destroyed before it is stored.
    ZDRValueInitFrom(value, inner);
    EXPECT_EQ(weak.get(), inner);

    // A copy holds a reference of its own, so the object survives the first value and goes away
    // with the copy.
    auto copy = ZDRValueCreateCopy(value);
    value = nullptr;
    EXPECT_EQ(weak.get(), inner);
    copy = nullptr;
    EXPECT_EQ(weak.get(), nullptr);
}

TEST(ZDRValue, StacksMatricesByProductAndNumbersBySum)
{
    ZDRMatrix4x4 scale, move;
    ZDRMatrix4x4MakeScale(&scale, {2, 2, 2});
    ZDRMatrix4x4MakeTranslation(&move, {1, 0, 0});
    auto a = ZDRValueCreate(kZDRBaseTypeMatrix4x4, 1), b = ZDRValueCreateCopy(a);
    ZDRValueInitFrom(a, &move);
    ZDRValueInitFrom(b, &scale);
    // Here a is operand and result at once, so the product can't be written while a is still being
    // read. The move comes first and is then scaled: its 1 becomes 2 in m[12], where the other
    // order would leave 1.
    ZDRValueConcat(a, b, a);
    auto result = static_cast<const ZDRMatrix4x4*>(ZDRValueGetBytes(a));
    EXPECT_EQ(result->m[0], 2);
    EXPECT_EQ(result->m[12], 2);

    float number = 1.5f;
    auto c = ZDRValueCreate(kZDRBaseTypeFloat, 1);
    ZDRValueInitFrom(c, &number);
    ZDRValueConcat(c, c, c);
    // The return value is the number of bytes copied, one float of four bytes.
    EXPECT_EQ(ZDRValueCopyTo(c, &number), 4);
    EXPECT_EQ(number, 3);
}

struct TextCase {
    ZDRBaseType type;
    const char *text, *result;
};

TEST(ZDRValue, IsReadFromTheTextsOfShaders)
{
    // Vectors are read from the parenthesis on, so "1 2 3" gives zeros and whatever precedes it is
    // skipped. One number fills the vector, absent ones become 0 and surplus ones are dropped.
    // Hexadecimal works too: 0x1p3 is 1 * 2^3 = 8.
    const TextCase cases[] = {
        {kZDRBaseTypeVector3, "vec3(1, 2)", "1,2,0"},
        {kZDRBaseTypeVector3, "vec3(5)", "5,5,5"},
        {kZDRBaseTypeVector3, "1 2 3", "0,0,0"},
        {kZDRBaseTypeVector3, "vec3(", "0,0,0"},
        {kZDRBaseTypeVector2, " = vec2(-.5 , 0x1p3, 9)", "-0.5,8"},
        {kZDRBaseTypeVector4, "vec4(1e1,+2,3,4)", "10,2,3,4"},
        {kZDRBaseTypeFloat, "0.25f", "0.25"},
    };
    for (const auto& [type, text, result] : cases) {
        auto value = ZDRValueCreate(type, 1);
        // True only says that the type can be read from text; it is also returned where no number
        // is found.
        EXPECT_TRUE(ZDRValueSetValueFromString(value, HBStringCreate(text).get()));
        EXPECT_EQ(ZDRStringCreateFromValue(value)->text(), result) << text;
    }
    auto number = ZDRValueCreate(kZDRBaseTypeInt, 1);
    EXPECT_FALSE(ZDRValueSetValueFromString(number, "1"_hb));
    EXPECT_EQ(ZDRStringCreateFromValue(number), nullptr);
}

TEST(ZDRValue, TellsTheInspectorItsTypeCountAndStorage)
{
    auto value = ZDRValueCreateWithSemantic(kZDRBaseTypeVector4, kZDRTypeSemanticQuaternion, 2);
    auto variables = ZDRCopyInstanceVariables(value);
    const std::pair<HBString*, int> cases[] = {
        {"baseType"_hb, kZDRBaseTypeVector4}, {"count"_hb, 2}};
    for (int i = 0; i < 2; i++) {
        auto variable = variables->at<HBDictionary>(i);
        int32_t shown;
        // The description only gives an address, so the bytes are copied into a variable of the
        // expected size.
        std::memcpy(&shown, ZDRInstanceVariableDescriptionGetAddress(variable), sizeof shown);
        EXPECT_TRUE(HBEqual(variable->get("name"_hb), cases[i].first));
        EXPECT_EQ(shown, cases[i].second);
    }
    // The third variable points to the storage itself, so an inspector sees the current values and
    // not a copy.
    EXPECT_EQ(ZDRInstanceVariableDescriptionGetAddress(variables->at<HBDictionary>(2)),
        ZDRValueGetBytes(value));
}
