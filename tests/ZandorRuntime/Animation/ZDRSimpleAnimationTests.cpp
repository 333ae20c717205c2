/*
 * Checks animations that go from a start to an end, either of which may be left out or given by a
 * difference, and the settings that animations have in common. A target found by a path, such as
 * "alpha", links an animation to a property of a node. Set-up has to come before evaluation: it
 * checks that the values fit the target and completes the missing ones. Evaluation then takes the
 * current value in its output variable and replaces it with the result. What set-up has found
 * belongs to one animation and isn't taken along by a copy.
 */
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"

#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

#include <gtest/gtest.h>

#include <cmath>
#include <optional>

static HBRef<ZDRValue> floatValue(float number)
{
    auto value = ZDRValueCreate(kZDRBaseTypeFloat, 1);
    ZDRValueInitFrom(value, &number);
    return value;
}

static HBRef<ZDRModelTarget> targetOf(HBObject* object, const char* path)
{
    ZDRModelInfo description = ZDRHBTypeGetModelInfoAtPath(object, HBStringCreate(path).get());
    return ZDRModelTargetCreateWithModelDescription(&description);
}

namespace {

struct ValuesCase {
    const char* name;
    // An empty one is left unset on the animation, which is not the same as setting it to 0.
    std::optional<float> start, by, end;
    float half; // on a current value of 10, which was 8 at set-up
};

class SimpleAnimationValues : public testing::TestWithParam<ValuesCase> { };

} // namespace

TEST_P(SimpleAnimationValues, AreCompletedBySetUp)
{
    auto [name, start, by, end, half] = GetParam();
    auto node = ZDRNodeCreate();
    // Has to happen before set-up, which reads the alpha from the node.
    ZDRNodeSetAlpha(node, 8);
    auto animation = ZDRSimpleAnimationCreate();
    if (start)
        ZDRSimpleAnimationSetStartValue(animation, floatValue(*start).get());
    if (by)
        ZDRSimpleAnimationSetByValue(animation, floatValue(*by).get());
    if (end)
        ZDRSimpleAnimationSetEndValue(animation, floatValue(*end).get());
    ASSERT_TRUE(ZDRAnimationSetup(animation, nullptr, targetOf(node, "alpha").get()));
    // The middle is the same point in both directions, so playing backwards must not change the
    // result.
    for (bool reverse : {false, true}) {
        // Filled anew in each round, because evaluation overwrites the current value that some
        // cases start from or end at.
        float value = 10;
        EXPECT_TRUE(ZDRAnimationEvaluate(animation, reverse, &value, 0.5));
        EXPECT_EQ(value, half);
    }
}

// With a start and an end, the difference of 100 is ignored. "StartBy" goes from 2 to 2 + 4,
// "ByEnd" from 20 - 4 to 20. A missing side is the current value: "Start" goes from 2 to 10, "End"
// from 10 to 20, "By" from 10 to 14. With nothing given it goes from the 8 of set-up to the
// current 10, which makes 9.
INSTANTIATE_TEST_SUITE_P(ZDRSimpleAnimation, SimpleAnimationValues,
    testing::Values(ValuesCase{"StartEnd", 2, {}, 4, 3}, ValuesCase{"All", 2, 100, 4, 3},
        ValuesCase{"StartBy", 2, 4, {}, 4}, ValuesCase{"ByEnd", {}, 4, 20, 18},
        ValuesCase{"Start", 2, {}, {}, 6}, ValuesCase{"End", {}, {}, 20, 15},
        ValuesCase{"By", {}, 4, {}, 12}, ValuesCase{"None", {}, {}, {}, 9}),
    [](const auto& info) { return info.param.name; });

static HBRef<ZDRValue> translation(double x)
{
    ZDRMatrix4x4 matrix;
    ZDRMatrix4x4MakeTranslation(&matrix, {x, 0, 0});
    auto value = ZDRValueCreate(kZDRBaseTypeMatrix4x4, 1);
    ZDRValueInitFrom(value, &matrix);
    return value;
}

TEST(ZDRSimpleAnimation, MovesMatricesOnByAMatrix)
{
    auto target = targetOf(ZDRNodeCreate().get(), "transform");
    ZDRMatrix4x4 value;
    auto forth = ZDRSimpleAnimationCreate();
    // For matrices the difference is multiplied and not added by element: translations by 5 and 1
    // make one by 6, and the end is reached at fraction 1.
    ZDRSimpleAnimationSetStartValue(forth, translation(5).get());
    ZDRSimpleAnimationSetByValue(forth, translation(1).get());
    ASSERT_TRUE(ZDRAnimationSetup(forth, nullptr, target));
    ZDRAnimationEvaluate(forth, false, &value, 1);
    EXPECT_EQ(value.m[12], 6);

    auto back = ZDRSimpleAnimationCreate();
    // With an end and a difference, the start is the end with the difference undone: 5 - 1 = 4 at
    // fraction 0.
    ZDRSimpleAnimationSetEndValue(back, translation(5).get());
    ZDRSimpleAnimationSetByValue(back, translation(1).get());
    ASSERT_TRUE(ZDRAnimationSetup(back, nullptr, target));
    ZDRAnimationEvaluate(back, false, &value, 0);
    EXPECT_EQ(value.m[12], 4);

    auto singular = ZDRSimpleAnimationCreate();
    ZDRSimpleAnimationSetEndValue(singular, translation(5).get());
    // This matrix has no inverse, so no start can be worked out from the end and set-up has to
    // fail.
    ZDRSimpleAnimationSetByValue(singular, ZDRValueCreate(kZDRBaseTypeMatrix4x4, 1).get());
    EXPECT_FALSE(ZDRAnimationSetup(singular, nullptr, target));
}

TEST(ZDRSimpleAnimation, DrivesOnlyWhatItsValuesFit)
{
    auto node = ZDRNodeCreate();
    auto animation = ZDRSimpleAnimationCreate();
    ZDRSimpleAnimationSetEndValue(animation, floatValue(1).get());
    // One float can't fill a matrix, so the types are compared before anything is linked.
    EXPECT_FALSE(ZDRAnimationSetup(animation, nullptr, targetOf(node, "transform").get()));
    EXPECT_TRUE(ZDRAnimationSetup(animation, nullptr, targetOf(node, "alpha").get()));
    auto image = ZDRModelTargetCreate(node, &node->geometry, kZDRBaseTypePtr, {});
    // A pointer can't be blended. The failed set-up must leave the earlier one in place, which the
    // evaluation below relies on.
    EXPECT_FALSE(ZDRAnimationSetup(animation, nullptr, image));
    float value = 0;
    EXPECT_TRUE(ZDRAnimationEvaluate(animation, false, &value, 1)); // alpha still moves
    EXPECT_EQ(value, 1);
}

TEST(ZDRSimpleAnimation, IsSetUpAnewAfterItIsCopied)
{
    auto target = targetOf(ZDRNodeCreate().get(), "alpha");
    auto animation = ZDRSimpleAnimationCreate();
    ZDRSimpleAnimationSetEndValue(animation, floatValue(20).get());
    ASSERT_TRUE(ZDRAnimationSetup(animation, nullptr, target));
    // The copy keeps the end of 20 but not the outcome of the set-up, so it needs one of its own.
    // After that it goes from the current 10 to 20, with 15 in the middle.
    auto copy = ZDRAnimationCreateCopy(animation);
    float value = 10;
    EXPECT_FALSE(ZDRAnimationEvaluate(copy, false, &value, 0.5)); // it knows no start
    ASSERT_TRUE(ZDRAnimationSetup(copy, nullptr, target));
    EXPECT_TRUE(ZDRAnimationEvaluate(copy, false, &value, 0.5));
    EXPECT_EQ(value, 15);
}

TEST(ZDRAnimation, CountsItsCycles)
{
    auto animation = ZDRSimpleAnimationCreate();
    EXPECT_EQ(ZDRAnimationGetTotalDuration(animation), 0);
    ZDRAnimationSetDuration(animation, 2);
    EXPECT_EQ(ZDRAnimationGetTotalDuration(animation), 2);
    ZDRAnimationSetRepeatCount(animation, 2.5f);
    // Playing back doubles each cycle: 2 seconds * 2.5 cycles * 2 ways = 10.
    ZDRAnimationSetAutoreverses(animation, true);
    EXPECT_EQ(ZDRAnimationGetTotalDuration(animation), 10);
    // Both ways to say endless have to give the same constant, so that callers can compare with it
    // and needn't test for infinity as well.
    for (float forEver : {kZDRForever, INFINITY}) {
        ZDRAnimationSetRepeatCount(animation, forEver);
        EXPECT_EQ(ZDRAnimationGetTotalDuration(animation), kZDRForever);
    }
}

TEST(ZDRAnimation, LeavesItsWeightAndFadesOutOfCopies)
{
    auto animation = ZDRSimpleAnimationCreate();
    ZDRAnimationSetName(animation, "spin"_hb);
    // The weight, the fade and the implicit flag are set to something other than their defaults,
    // so that a copy that took them along would show it. Name, duration, fill mode and end value
    // have to come along.
    ZDRAnimationSetWeight(animation, 0.5);
    ZDRAnimationSetFadeInDuration(animation, 1);
    ZDRAnimationSetDuration(animation, 3);
    ZDRAnimationSetIsImplicit(animation, true);
    ZDRAnimationSetFillModeMask(animation, kZDRFillModeForwards);
    ZDRSimpleAnimationSetEndValue(animation, floatValue(7).get());
    auto copy = HBCast<ZDRSimpleAnimation>(ZDRAnimationCreateCopy(animation));
    // Stops the test here if the copy is of another class, as the lines below use it.
    ASSERT_TRUE(copy);
    EXPECT_TRUE(ZDREqual(ZDRAnimationGetName(copy), "spin"_hb));
    EXPECT_EQ(ZDRAnimationGetWeight(copy), 1);
    EXPECT_EQ(ZDRAnimationGetFadeInDuration(copy), 0);
    EXPECT_EQ(ZDRAnimationGetDuration(copy), 3);
    EXPECT_FALSE(ZDRAnimationGetIsImplicit(copy));
    EXPECT_EQ(ZDRAnimationGetFillModeMask(copy), kZDRFillModeForwards);
    float value = 0;
    ZDRValueCopyTo(ZDRSimpleAnimationGetEndValue(copy), &value);
    EXPECT_EQ(value, 7);
}
