/*
 * Checks the defaults of a new animation, that a copy keeps its class and values apart from the
 * original, and that timing functions are found by name.
 */
#include "Host/Compositor/HCAnimation.h"

#include "Host/Base/HBNumber.h"

#include <gtest/gtest.h>

TEST(HCAnimation, CopiesHaveTheClassAndAllValues)
{
    auto animation = HCKeyframeAnimationCreate("position.x"_hb);
    EXPECT_EQ(animation->speed, 1);
    EXPECT_TRUE(animation->removedOnCompletion);
    EXPECT_EQ(animation->fillMode, kHCFillModeRemoved);
    animation->values = {HBNumberCreate(1), HBNumberCreate(2.5)};
    animation->keyTimes = {0, 1};
    animation->delegate = HBCreate<HCAnimationDelegate>();
    animation->duration = 3;

    HBRef<HCAnimation> general = animation;
    // Copying through the general type must still give a keyframe animation with its own fields.
    auto copied = general->copy();
    auto copy = HBCast<HCKeyframeAnimation>(copied);
    ASSERT_TRUE(copy);
    animation->duration = 4;
    animation->keyTimes.clear();
    EXPECT_EQ(copy->duration, 3);
    EXPECT_EQ(copy->keyTimes.size(), 2u);
    EXPECT_TRUE(HBEqual(copy->values.at(1), HBNumberCreate(2.5)));
    // The delegate is shared by both, not copied along.
    EXPECT_EQ(copy->delegate, animation->delegate);
    EXPECT_EQ(copy->keyPath, "position.x"_hb);
}

TEST(HCMediaTimingFunction, IsFoundByTheTextOfItsName)
{
    const std::pair<const char*, float> cases[] = {
        {"default", 0.25f}, {"easeIn", 0.42f}, {"easeOut", 0}, {"linear", 0}};
    for (auto [name, c1x] : cases) {
        // The name is a string made at run time, so a lookup by the address of a constant would
        // miss it.
        auto function = HCMediaTimingFunctionCreateWithName(HBStringCreate(name).get());
        EXPECT_EQ(function->c1x, c1x) << name;
    }
}
