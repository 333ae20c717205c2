/*
 * Moves the time of an animation from one value to another and checks which events lie between, in
 * which order and direction. Triggering puts the events into a list, and ZDRCallDueAnimationEvents
 * calls them afterwards.
 */
#include "ZandorRuntime/Animation/ZDRAnimationEvents.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"
#include "ZandorRuntime/Core/ZDRNode.h"

#include <gtest/gtest.h>

namespace {

struct PassCase {
    const char* name;
    bool wasReversed, isReversed;
    // The cases for a first look start from -1. Going forwards from there passes even the event at
    // 0.
    double previous, current;
    const char* fired; // "<" after those that are passed backwards
};

class AnimationEvents : public testing::TestWithParam<PassCase> { };

} // namespace

TEST_P(AnimationEvents, FireBetweenTwoTimes)
{
    auto [name, wasReversed, isReversed, previous, current, expected] = GetParam();
    std::string fired;
    // The count is no limit: four events go into a list created for one.
    auto events = ZDRAnimationEventsCreateWithEventCount(1);
    for (double time : {0.0, 0.25, 0.5, 0.9}) {
        // Copies the time, since the block is called after the loop has ended.
        auto note = [&fired, time](HBObject*, HBObject*, bool backwards) {
            fired += HBFormat(backwards ? "%g< " : "%g ", time);
        };
        ZDRAnimationEventsAddEvent(
            events, HBCallableCreate<ZDRAnimationEventBlock>(note).get(), time);
    }
    auto animation = ZDRSimpleAnimationCreate();
    std::vector<ZDRDueAnimationEvent> due;
    ZDRAnimationEventsTriggerEventsWithTimeChanges(
        events, wasReversed, isReversed, animation, previous, current, &due);
    EXPECT_EQ(fired, "");
    ZDRCallDueAnimationEvents(std::move(due));
    EXPECT_EQ(fired, expected);
}

// The start of a step is left out and its end counts: 0.2 to 0.5 fires 0.5, and 0.5 to 0.6 doesn't
// repeat it. A turn can pass an event twice, as from 0.8 up to 1 and back to 0.7.
INSTANTIATE_TEST_SUITE_P(ZDRAnimationEvents, AnimationEvents,
    testing::Values(PassCase{"First", false, false, -1, 0.1, "0 "},
        PassCase{"Forwards", false, false, 0.2, 0.5, "0.25 0.5 "},
        PassCase{"NotAgain", false, false, 0.5, 0.6, ""},
        PassCase{"NewCycle", false, false, 0.6, 0.3, "0.9 0.25 "},
        PassCase{"Backwards", true, true, 0.5, 0.2, "0.25< "},
        PassCase{"NewCycleBackwards", true, true, 0.3, 0.5, "0< 0.25< 0.5< 0.9< "},
        PassCase{"FirstBackwards", true, true, -1, 0.6, "0.9< "},
        PassCase{"FirstOnTheWayBack", false, true, -1, 0.6, "0 0.25 0.5 0.9 0.9< "},
        PassCase{"TurnsBack", false, true, 0.8, 0.7, "0.9 0.9< "},
        PassCase{"TurnsForth", true, false, 0.3, 0.1, "0< 0.25< "}),
    [](const auto& info) { return info.param.name; });
