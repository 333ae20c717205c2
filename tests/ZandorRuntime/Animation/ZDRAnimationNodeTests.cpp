#include "ZandorRuntime/Animation/ZDRAnimationNode.h"

#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"

#include <gtest/gtest.h>

static HBRef<ZDRAnimationNode> makeNode(ZDRAnimation* animation, double startTime = 0)
{
    auto node = ZDRAnimationNodeCreate();
    ZDRAnimationNodeSetAnimation(node, animation);
    ZDRAnimationNodeSetStartTime(node, startTime);
    return node;
}

// Of one second, unless said otherwise.
struct Timing {
    float repeatCount = 0;
    bool autoreverses = false;
    double speed = 1;
    double offset = 0;
    uint16_t fill = kZDRFillModeNone;
    double startTime = 0;
    double duration = 1;

    HBRef<ZDRAnimation> create() const
    {
        auto animation = ZDRAnimationCreate();
        ZDRAnimationSetDuration(animation, duration);
        ZDRAnimationSetRepeatCount(animation, repeatCount);
        ZDRAnimationSetAutoreverses(animation, autoreverses);
        ZDRAnimationSetSpeed(animation, speed);
        ZDRAnimationSetTimeOffset(animation, offset);
        ZDRAnimationSetFillModeMask(animation, fill);
        return animation;
    }
};

struct TimeCase {
    const char* name;
    Timing timing;
    double time;
    double contentTime; // -1: inactive
    bool reverse = false;
    bool finished = false;
};

class AnimationTime : public testing::TestWithParam<TimeCase> { };

TEST_P(AnimationTime, IsAPlaceInTheCycle)
{
    const TimeCase& test = GetParam();
    auto animation = test.timing.create();
    auto node = makeNode(animation, test.timing.startTime);
    bool reverse, finished, active;
    double contentTime =
        ZDRAnimationNodeGetContentTimeForTime(node, &reverse, &finished, &active, test.time);
    EXPECT_NEAR(active ? contentTime : -1, test.contentTime, 1e-12);
    EXPECT_EQ(reverse, test.reverse);
    EXPECT_EQ(finished, test.finished);
}

static constexpr auto kForwards = kZDRFillModeForwards;
static constexpr auto kBackwards = kZDRFillModeBackwards;

INSTANTIATE_TEST_SUITE_P(ZDRAnimationNode, AnimationTime,
    testing::Values(TimeCase{"Once", {}, 0.25, 0.25},
        TimeCase{"AtTheEnd", {}, 1, 1, false, true}, //
        TimeCase{"PastTheEnd", {}, 1.5, -1, false, true},
        TimeCase{"HeldAtTheEnd", {.fill = kForwards}, 1.5, 1, false, true},
        TimeCase{"BeforeTheStart", {.startTime = 1}, 0.5, -1},
        TimeCase{"HeldAtTheStart", {.fill = kBackwards, .startTime = 1}, 0.5, 0},
        // Where a scene in its own time comes to rest.
        TimeCase{"AtTheEndOfTheFirstCycle", {.repeatCount = kZDRForever}, 1, 1},
        TimeCase{"ASecondCycle", {.repeatCount = 3}, 1.25, 0.25},
        TimeCase{"AtTheEndOfThreeCycles", {.repeatCount = 3}, 3, 1, false, true},
        // 0.3 / 0.1 is more than 3.
        TimeCase{"AtARoundedEnd", {.repeatCount = 3, .duration = 0.1}, 0.1 + 0.1 + 0.1, 0.1, false,
            true},
        TimeCase{"HeldAfterThreeCycles", {.repeatCount = 3, .fill = kForwards}, 5, 1, false, true},
        TimeCase{"APartOfACycle", {.repeatCount = 2.5f}, 2.2, 0.2},
        TimeCase{"HeldInACycle", {.repeatCount = 2.5f, .fill = kForwards}, 4, 0.5, false, true},
        TimeCase{"ForEver", {.repeatCount = kZDRForever}, 7.25, 0.25},
        TimeCase{"There", {.autoreverses = true}, 0.25, 0.25},
        TimeCase{"AtTheTurn", {.autoreverses = true}, 1, 1, true},
        TimeCase{"AndBack", {.autoreverses = true}, 1.25, 0.75, true},
        TimeCase{
            "HeldBackAtTheStart", {.autoreverses = true, .fill = kForwards}, 2.5, 0, false, true},
        TimeCase{"Backwards", {.speed = -1}, 0.25, 0.75, true},
        TimeCase{"Fast", {.speed = 2}, 0.25, 0.5}, //
        TimeCase{"Shifted", {.offset = 0.25}, 0, 0.25},
        TimeCase{"ShiftedAroundTheEnd", {.offset = 0.25}, 0.8, 0.05},
        TimeCase{"WithoutDuration", {.startTime = 1, .duration = 0}, 4, 3}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRAnimationNode, TimesMembersInsideTheirGroup)
{
    auto group = Timing{.repeatCount = 2, .speed = 2, .duration = 4}.create();
    auto member = Timing{.fill = kForwards}.create();
    auto endless = Timing{.repeatCount = kZDRForever}.create();
    ZDRAnimationSetBeginTime(member, 1);
    ZDRAnimationSetFillModeMask(group, kForwards);
    auto groupNode = makeNode(group), memberNode = makeNode(member),
         endlessNode = makeNode(endless);
    ZDRAnimationNodeAddChild(groupNode, memberNode);
    ZDRAnimationNodeAddChild(groupNode, endlessNode);
    auto timeAt = [](ZDRAnimationNode* node, double time) {
        bool active;
        double found = ZDRAnimationNodeGetContentTimeForTime(node, nullptr, nullptr, &active, time);
        return active ? found : -1;
    };
    EXPECT_EQ(timeAt(memberNode, 0.25), -1);
    EXPECT_EQ(timeAt(memberNode, 0.75), 0.5);
    EXPECT_EQ(timeAt(memberNode, 1.5), 1);
    EXPECT_EQ(timeAt(memberNode, 2.75), 0.5); // in the group's second cycle
    EXPECT_EQ(timeAt(endlessNode, 1.25), 0.5);
    EXPECT_EQ(timeAt(endlessNode, 9), 0); // at the held end of the group
}

TEST(ZDRAnimationNode, FollowsItsAnimationAtTheSameTime)
{
    auto animation = Timing{}.create();
    auto node = makeNode(animation);
    animation->hasPlayed = true;
    auto contentTime = [&] {
        return ZDRAnimationNodeGetContentTimeForTime(node, nullptr, nullptr, nullptr, 0.5);
    };
    EXPECT_EQ(contentTime(), 0.5);
    ZDRAnimationSetSpeed(animation, 0.5);
    EXPECT_EQ(contentTime(), 0.25);
    ZDRAnimationNodeSetStartTime(node, 0.25);
    EXPECT_EQ(contentTime(), 0.125);
    ZDRAnimationNodeSetPaused(node, true);
    ZDRAnimationNodeSetPauseTime(node, 1.25);
    EXPECT_EQ(contentTime(), 0.5);
}

TEST(ZDRAnimationNode, FadesInAndOut)
{
    auto animation = Timing{}.create();
    ZDRAnimationSetWeight(animation, 0.5);
    ZDRAnimationSetFadeInDuration(animation, 0.5);
    ZDRAnimationSetFadeOutDuration(animation, 0.25);
    auto node = makeNode(animation);
    EXPECT_EQ(ZDRAnimationNodeGetWeightAtTime(node, 0), 0);
    EXPECT_EQ(ZDRAnimationNodeGetWeightAtTime(node, 0.25), 0.25);
    EXPECT_EQ(ZDRAnimationNodeGetWeightAtTime(node, 0.5), 0.5);
    EXPECT_EQ(ZDRAnimationNodeGetWeightAtTime(node, 0.875), 0.25);
    ZDRAnimationSetRemoveOnCompletion(animation, false); // it stays as it is
    EXPECT_EQ(ZDRAnimationNodeGetWeightAtTime(node, 0.9), 0.5);
}
