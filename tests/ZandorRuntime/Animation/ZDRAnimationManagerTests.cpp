/*
 * Plays animations on the nodes of an AnimatedScene at chosen times, and checks the values that
 * they show, the events and callbacks that they fire and what stays in the manager. A test adds an
 * animation under a key and then asks for frames. Where evaluate is used instead of frame, ends
 * and events wait for ZDRAnimationManagerTriggerCallbacks, which lets a test act in between. Model
 * values, which the application has set, must come back once nothing animates them. Several tests
 * ask for one more frame after an end before they look at what is left.
 */
#include "ZandorRuntime/Animation/AnimatedScene.h"

#include "Host/Base/HBClock.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Math/MathMatchers.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>

static HBString* const kFirst = "first"_hb;
static HBString* const kSecond = "second"_hb;

using AnimationManager = AnimatedScene;

// Blending

TEST_F(AnimationManager, BlendsByWeightOnTheModelValue)
{
    auto below = makeAnimation(4.0, 4.0), above = makeAnimation(8.0, 8.0);
    for (ZDRAnimation* animation : {below.get(), above.get()}) {
        ZDRAnimationSetRepeatCount(animation, kZDRForever);
        ZDRAnimationSetWeight(animation, 0.5);
    }
    add(below, "translation.x", kFirst);
    add(above, "translation.x", kSecond);
    // The frames must not build on each other. If the second one started from the 5 of the first
    // instead of the model value 0, it would give 4 + 1 + 1.25 = 6.25.
    for (int i = 0; i < 100; i++) {
        frame(i * 0.01);
        EXPECT_EQ(x(), 5); // 0.5 x 8 + 0.25 x 4 + 0.25 x 0
    }
}

TEST_F(AnimationManager, AddsToTheModelValueOnceInEachFrame)
{
    moveTo({10, 20, 0});
    auto first = makeAnimation(2.0, 2.0), second = makeAnimation(3.0, 3.0);
    for (ZDRAnimation* animation : {first.get(), second.get()}) {
        ZDRAnimationSetRepeatCount(animation, kZDRForever);
        ZDRAnimationSetAdditive(animation, true);
    }
    add(first, "translation.x", kFirst);
    add(second, "translation.y", kSecond);
    for (int i = 0; i < 100; i++) {
        frame(i * 0.01);
        // x is 10 + 2 and y is 20 + 3. If a frame added to what the last one had written, x would
        // go on to 14 and 16.
        EXPECT_EQ(position(), (ZDRVector3{12, 23, 0}));
    }
}

TEST_F(AnimationManager, FadesWhatIsBelowAFadingNode)
{
    auto child = ZDRNodeCreate();
    ZDRNodeAddChildNode(node, child);
    add(makeAnimation(1.f, 0.f), "alpha", kFirst);
    for (double time : {0.25, 0.75}) {
        frame(time);
        // The child has no animation of its own, so its world alpha must be computed again because
        // its parent's has changed: 0.75 after a quarter of the second.
        EXPECT_FLOAT_EQ(ZDRNodeGetWorldAlpha(child), float(1 - time));
    }
}

// The vector and its x lie at one address. Writing x leaves y and z as the last frame has made
// them.
TEST_F(AnimationManager, AddsToAVectorWhoseXIsAnimatedApart)
{
    moveTo({10, 20, 30});
    auto part = makeAnimation(5.0, 5.0);
    auto whole = makeAnimation(ZDRVector3{1, 1, 1}, ZDRVector3{1, 1, 1});
    ZDRAnimationSetAdditive(whole, true);
    add(part, "translation.x", kFirst);
    add(whole, "translation", kSecond);
    for (int i = 0; i < 3; i++) {
        frame(i * 0.1);
        // x is 5 from the first animation plus 1, and the model value 10 is covered. y and z are
        // the model values plus 1; if they weren't put back before adding, y would be 22 in the
        // second frame.
        EXPECT_EQ(position(), (ZDRVector3{6, 21, 31}));
    }
}

TEST_F(AnimationManager, AddsUpTheCyclesOfACumulativeAnimation)
{
    moveTo({100, 0, 0});
    auto animation = makeAnimation(0.0, 10.0);
    ZDRAnimationSetAdditive(animation, true);
    ZDRAnimationSetCumulative(animation, true);
    ZDRAnimationSetRepeatCount(animation, 3);
    ZDRAnimationSetFillModeMask(animation, kZDRFillModeForwards);
    ZDRAnimationSetRemoveOnCompletion(animation, false);
    add(animation, "translation.x", kFirst);
    // Each finished cycle adds 10. At 2.5 two cycles make 20 and the running one 5, on a model
    // value of 100. At 3 the last cycle stands at its end and not at the start of a fourth, and
    // the fill mode holds that value at 10.
    for (auto [time, expected] : {std::pair{0.5, 105}, {1, 110}, {2.5, 125}, {3, 130}, {10, 130}}) {
        frame(time);
        EXPECT_EQ(x(), expected) << time;
    }
}

TEST_F(AnimationManager, HidesWhatLiesUnderAnOpaqueAnimation)
{
    int evaluationCount = 0;
    auto hidden = ZDRDelegatedAnimationCreate();
    ZDRDelegatedAnimationSetUserInfo(hidden, &evaluationCount);
    // The callback captures nothing, so the address of the counter goes through userInfo. The
    // counter must live as long as frames are played.
    ZDRDelegatedAnimationSetCallback(hidden, [](ZDRDelegatedAnimation* animation, void*, double) {
        ++*static_cast<int*>(animation->userInfo);
        return false;
    });
    ZDRAnimationSetDuration(hidden, 1);
    add(hidden, "translation.x", kFirst);
    auto opaque = makeAnimation(0.0, 10.0);
    ZDRAnimationSetDuration(opaque, 3);
    add(opaque, "translation.x", kSecond);
    frame(0.75);
    // The upper animation takes 3 seconds, so 0.75 is a quarter of its way from 0 to 10.
    EXPECT_EQ(x(), 2.5);
    frame(1.5);
    frame(1.6);
    EXPECT_EQ(evaluationCount, 0);
    // It ended all the same.
    EXPECT_EQ(ZDRAnimationManagerGetAnimationForKey(manager, node, kFirst), nullptr);
}

// Linked values

static ZDRModelInfo find(HBObject* object, HBString* path)
{
    return ZDRHBTypeGetModelInfoAtPath(object, path);
}

// A node without a rotation has no numbers for it yet.
TEST_F(AnimationManager, KeepsWritingWhereItFoundTheRotation)
{
    auto turn = makeAnimation(0.0, kPi / 2);
    ZDRAnimationSetFillModeMask(turn, kZDRFillModeForwards);
    ZDRAnimationSetRemoveOnCompletion(turn, false);
    add(turn, "rotation.euler.z", kFirst);
    // The address is taken before the first frame. Setting the whole matrix and copying the node
    // must not move these numbers, or the manager would write to a place that the node no longer
    // uses.
    const void* address = find(node, "rotation.euler.z"_hb).address;
    frame(0.5);
    ZDRMatrix4x4 shift;
    ZDRMatrix4x4MakeTranslation(&shift, {1, 2, 3});
    ZDRTransformsSetTransformMatrix(ZDRNodeGetTransform(node), shift);
    auto copy = ZDRNodeCreateCopy(node, false);
    EXPECT_NE(find(copy, "rotation.euler.z"_hb).address, address);
    frame(1);
    EXPECT_EQ(find(node, "rotation.euler.z"_hb).address, address);
    // A quarter turn around z takes the x axis to the y axis. Looking at a turned vector shows
    // that the written angle reaches the world matrix, and the position shows that the shift set
    // in between is kept.
    ZDRVector3 axis;
    ZDRVector3RotateAndScale({1, 0, 0}, ZDRNodeGetWorldMatrix(node), &axis);
    EXPECT_TRUE(isNear(axis, {0, 1, 0}));
    EXPECT_EQ(position(), (ZDRVector3{1, 2, 3}));
}

TEST_F(AnimationManager, GivesTheModelPoseBackUnderAConstraint)
{
    moveTo({1, 2, 3});
    ZDRModelInfo pose = find(node, "transform"_hb);
    ZDRModelValueStorage* storage = ZDRSceneGetModelValueStorage(scene);
    auto tracked = ZDRModelValueStorageAddAndRetainModelValue(
        storage, ZDRModelTargetCreateWithModelDescription(&pose).get());
    // Takes the place of frame, to put the update of the tracked pose between the evaluation and
    // the callbacks. The tracked value is the whole transform, while the animations write just the
    // position and one angle of it.
    auto constrainedFrame = [&](double time) {
        evaluate(time);
        ZDRModelValueStorageUpdatePresentationValueInNeeded(storage, tracked);
        ZDRAnimationManagerTriggerCallbacks(manager);
    };
    add(makeAnimation(ZDRVector3{0, 0, 0}, ZDRVector3{10, 0, 0}), "translation", kFirst);
    add(makeAnimation(0.0, 2.0), "rotation.euler.y", kSecond);
    constrainedFrame(0.5);
    EXPECT_EQ(x(), 5);
    EXPECT_NEAR(ZDRTransformsGetEulerRotation(ZDRNodeGetTransform(node)).y, 1, 1e-12);
    constrainedFrame(1.5);
    constrainedFrame(1.6);
    EXPECT_TRUE(ZDRAnimationManagerIsEmpty(manager));
    ZDRMatrix4x4 model;
    ZDRMatrix4x4MakeTranslation(&model, {1, 2, 3});
    // The rotation must be gone as well as the translation. A pose tracked while it was animated
    // must not have become the model pose.
    EXPECT_TRUE(isNear(ZDRTransformsGetMatrix(ZDRNodeGetTransform(node)), model, 1e-12));
}

TEST_F(AnimationManager, LeavesARunningAnimationOfTheWholeVectorAlone)
{
    auto whole = makeAnimation(ZDRVector3{0, 0, 0}, ZDRVector3{10, 20, 0});
    ZDRAnimationSetDuration(whole, 10);
    add(whole, "translation", kFirst);
    add(makeAnimation(50.0, 60.0), "translation.y", kSecond);
    frame(0.5);
    EXPECT_EQ(position(), (ZDRVector3{0.5, 55, 0})); // the later one wins
    // The animation of y has ended after its second, and the vector's own y shows again: at 2 it
    // is 20 x 2 / 10 = 4. It must neither stay at 60 nor fall back to the model value 0.
    for (double time : {2, 3, 4}) {
        frame(time);
        EXPECT_EQ(position(), (ZDRVector3{time, 2 * time, 0}));
    }
}

// Groups

struct GroupCase {
    const char* name;
    // What the member shows once its 1 second is over, while the group's cycle goes on to 4
    // seconds.
    uint16_t memberFill;
    double groupBeginTime;
    double time, x; // on a model value of -1
};

class AnimationGroups : public AnimatedScene, public testing::WithParamInterface<GroupCase> { };

TEST_P(AnimationGroups, PlayTheirMembersInEachCycle)
{
    moveTo({-1, 0, 0});
    auto member = makeAnimation(0.0, 10.0);
    ZDRAnimationSetFillModeMask(member, GetParam().memberFill);
    auto group = ZDRAnimationGroupCreate();
    ZDRAnimationGroupAppendAnimationChannel(group, makeChannel(member, "translation.x").get());
    ZDRAnimationSetDuration(group, 4);
    ZDRAnimationSetRepeatCount(group, 2);
    ZDRAnimationSetBeginTime(group, GetParam().groupBeginTime);
    add(group, kFirst);
    // Plays the whole way up to the time instead of jumping there, so that a second cycle starts
    // from what the first has left.
    for (int i = 0; i * 0.25 <= GetParam().time; i++) {
        frame(i * 0.25);
        EXPECT_TRUE(ZDRAnimationManagerNeedsRedraw(manager));
    }
    EXPECT_EQ(x(), GetParam().x);
    // Two cycles of 4 seconds and a begin time of at most 1 end by 9. After another frame the
    // model value is back, and neither the animation nor the node of the group is left in the
    // manager.
    frame(9.5);
    frame(9.6);
    EXPECT_EQ(x(), -1);
    EXPECT_TRUE(ZDRAnimationManagerIsEmpty(manager));
    EXPECT_TRUE(manager->groupNodes.empty());
}

// At 4.5 the second cycle is half a second old, which gives 5 again. With a begin time of 1 the
// member is as far at 1.5, and at 0.5 the model value still shows.
INSTANTIATE_TEST_SUITE_P(ZDRAnimationManager, AnimationGroups,
    testing::Values(GroupCase{"InTheMember", kZDRFillModeNone, 0, 0.5, 5},
        GroupCase{"AfterTheMember", kZDRFillModeNone, 0, 2, -1},
        GroupCase{"HeldAfterTheMember", kZDRFillModeForwards, 0, 2, 10},
        GroupCase{"InTheSecondCycle", kZDRFillModeNone, 0, 4.5, 5},
        GroupCase{"BeforeTheGroup", kZDRFillModeNone, 1, 0.5, -1},
        GroupCase{"InALaterGroup", kZDRFillModeNone, 1, 1.5, 5}),
    [](const auto& info) { return info.param.name; });

// Events

struct EventLog {
    std::vector<std::pair<double, bool>> fired; // the time and whether it plays backwards

    HBRef<ZDRAnimationEvents> createEvents(std::initializer_list<double> times, HBObject* object)
    {
        auto events = ZDRAnimationEventsCreateWithEventCount(int64_t(times.size()));
        for (double time : times) {
            // The block keeps a plain pointer to this log and to the object, so both must outlive
            // the animation's last frame.
            auto block = HBCallableCreate<ZDRAnimationEventBlock>(
                [=, this](HBObject*, HBObject* animated, bool backwards) {
                    EXPECT_EQ(animated, object);
                    fired.emplace_back(time, backwards);
                });
            ZDRAnimationEventsAddEvent(events, block, time);
        }
        return events;
    }
};

TEST_F(AnimationManager, FiresEachEventOnceInEachCycle)
{
    HBRef<HBObject> wrapper = HBMutableArrayCreate();
    // Events are called with the wrapper in place of the node, which createEvents checks.
    ZDREntitySetPeerWrapper(node, wrapper);
    EventLog log;
    auto animation = makeAnimation(0.0, 10.0);
    ZDRAnimationSetRepeatCount(animation, 2);
    ZDRAnimationSetAnimationEvents(animation, log.createEvents({0.2, 0.5, 0.99}, wrapper).get());
    add(animation, "translation.x", kFirst);
    ZDRModelInfo place = find(node, "translation.x"_hb);
    auto target = ZDRModelTargetCreateWithModelDescription(&place);
    for (int i = 0; i < 25; i++) {
        frame(0.05 + i * 0.1);
        if (i == 4) { // a change of the value looks at it, and the next frames come late
            // The last frame was at 0.45. Looking at 0.52 goes past the event at 0.5, and the
            // frame at 0.51 then steps back behind that look. The event must be fired by a frame,
            // and once.
            ZDRAnimationManagerSetSystemTime(manager, 0.52);
            ZDRAnimationManagerApplyAnimationsForTarget(manager, target);
            frame(0.51);
        }
    }
    using Fired = decltype(log.fired);
    EXPECT_EQ(log.fired,
        (Fired{
            {0.2, false}, {0.5, false}, {0.99, false}, {0.2, false}, {0.5, false}, {0.99, false}}));

    log.fired.clear();
    // The same animation plays again under another key, from its end to its start. The events come
    // in falling order and are marked as backwards.
    ZDRAnimationSetSpeed(animation, -1);
    ZDRAnimationSetRepeatCount(animation, 1);
    add(animation, "translation.x", kSecond);
    for (int i = 0; i < 12; i++)
        frame(0.05 + i * 0.1);
    EXPECT_EQ(log.fired, (Fired{{0.99, true}, {0.5, true}, {0.2, true}}));
    // Takes the wrapper off before the test lets go of it.
    ZDREntitySetPeerWrapper(node, nullptr);
}

struct MissedCase {
    const char* name;
    bool sceneTimeBased, autoreverses;
    double beginTime;
    std::vector<double> frames;
    size_t eventCount;
};

class MissedAnimations : public AnimatedScene, public testing::WithParamInterface<MissedCase> { };

TEST_P(MissedAnimations, FireTheirEvents)
{
    const MissedCase& test = GetParam();
    EventLog log;
    auto animation = makeAnimation(0.0, 10.0);
    ZDRAnimationSetDuration(animation, 0.25);
    ZDRAnimationSetAutoreverses(animation, test.autoreverses);
    ZDRAnimationSetIsSceneTimeBased(animation, test.sceneTimeBased);
    ZDRAnimationSetBeginTime(animation, test.beginTime);
    ZDRAnimationSetAnimationEvents(animation, log.createEvents({0.5}, nullptr).get());
    add(animation, "translation.x", kFirst);
    for (double time : test.frames) {
        // Both clocks get the same time, so one list of frames serves animations by system time
        // and by scene time.
        sceneTime = time;
        frame(time);
    }
    EXPECT_EQ(log.fired.size(), test.eventCount);
}

// The animation takes 0.25 seconds and its event lies in the middle, 0.125 after the begin. There
// and back takes 0.5 and passes it at 0.125 and 0.375, so a first frame at 0.6 owes two calls.
// Nothing is owed when the end came before the animation was added, or when the first frame in
// scene time is already behind it.
INSTANTIATE_TEST_SUITE_P(ZDRAnimationManager, MissedAnimations,
    testing::Values(MissedCase{"BeforeTheFirstFrame", false, false, 0, {0.3, 0.4}, 1},
        MissedCase{"BetweenTwoFrames", false, false, 1, {0.3, 0.4, 1.5, 1.6}, 1},
        MissedCase{"ThereAndBack", false, true, 0, {0.6, 0.7}, 2},
        MissedCase{"OnTheWayBack", false, true, 0, {0.45, 0.6}, 2},
        MissedCase{"AddedAfterItsEnd", false, false, -1, {0.1, 0.2}, 0},
        MissedCase{"BetweenTwoFramesOfTheScene", true, false, 1, {0.3, 1.5, 1.6}, 1},
        MissedCase{"BeforeTheSceneWasShown", true, false, 0, {7, 8}, 0}),
    [](const auto& info) { return info.param.name; });

// The group takes 2 seconds, and its member plays from 0.5 to 0.75.
struct MemberCase {
    const char* name;
    bool autoreverses;
    // A step of 1.9 puts one frame into each 2 second cycle, at 1.9, 3.8 and 5.7. All three lie
    // behind the end of the inner group, so the member is not playing in any of them.
    double step, end;  // of the frames
    std::string calls; // f: forwards, b: backwards
};

class MembersOfGroups : public AnimatedScene, public testing::WithParamInterface<MemberCase> { };

TEST_P(MembersOfGroups, FireTheirEventsInEachCycle)
{
    const MemberCase& test = GetParam();
    EventLog log;
    auto member = makeAnimation(0.0, 10.0);
    ZDRAnimationSetBeginTime(member, 0.5);
    ZDRAnimationSetDuration(member, 0.25);
    ZDRAnimationSetAnimationEvents(member, log.createEvents({0.1}, nullptr).get());
    auto inner = ZDRAnimationGroupCreate();
    ZDRAnimationGroupAppendAnimationChannel(inner, makeChannel(member, "translation.x").get());
    ZDRAnimationSetDuration(inner, 1);
    auto group = ZDRAnimationGroupCreate();
    ZDRAnimationGroupAppendSubGroup(group, inner);
    ZDRAnimationSetDuration(group, 2);
    ZDRAnimationSetRepeatCount(group, 3);
    ZDRAnimationSetAutoreverses(group, test.autoreverses);
    add(group, kFirst);
    std::string calls;
    // Multiplies instead of adding up the step, so that rounding errors don't gather over hundreds
    // of frames.
    for (int i = 0; i * test.step <= test.end; i++)
        frame(i * test.step);
    for (auto [time, isBackwards] : log.fired)
        calls += isBackwards ? 'b' : 'f';
    EXPECT_EQ(calls, test.calls);
}

// The event lies at 0.5 + 0.1 x 0.25 = 0.525 seconds of a cycle. The third cycle would pass it at
// 4.525, so frames up to 4.25 give two calls. With the way back a cycle takes 4 seconds, and three
// of them end at 12, before the last frame.
INSTANTIATE_TEST_SUITE_P(ZDRAnimationManager, MembersOfGroups,
    testing::Values(MemberCase{"InManyFrames", false, 1. / 32, 7, "fff"},
        MemberCase{"BetweenTwoFrames", false, 0.9, 7, "fff"},
        MemberCase{"WithOneFrameInEachCycle", false, 1.9, 7, "fff"},
        MemberCase{"BeforeTheirEnd", false, 1. / 32, 4.25, "ff"},
        MemberCase{"ThereAndBack", true, 1. / 32, 13, "fbfbfb"},
        MemberCase{"ThereAndBackBetweenTwoFrames", true, 0.9, 13, "fbfbfb"}),
    [](const auto& info) { return info.param.name; });

TEST_F(AnimationManager, LetsAnEventChangeTheAnimations)
{
    auto animation = makeAnimation(0.0, 10.0);
    auto events = ZDRAnimationEventsCreateWithEventCount(1);
    // Adds four animations and removes the one whose event is being called. The manager must not
    // go on with a list or an animation that it looked up before the call.
    auto block = HBCallableCreate<ZDRAnimationEventBlock>([&](HBObject*, HBObject*, bool) {
        for (HBString* key : {"a"_hb, "b"_hb, "c"_hb, "d"_hb})
            add(makeAnimation(1.0f, 0.0f), "alpha", key);
        ZDREntityRemoveAnimationForKey(node, kFirst);
    });
    ZDRAnimationEventsAddEvent(events, block, 0.1);
    ZDRAnimationSetAnimationEvents(animation, events);
    add(animation, "translation.x", kFirst);
    frame(0.25);
    frame(0.5);
    // The animation has removed itself, so x is the model value, while the last alpha animation
    // that the event has added is already playing.
    EXPECT_EQ(x(), 0);
    EXPECT_EQ(ZDRNodeGetAlpha(node), 0.5f);
}

// Callbacks that change the animations while they are evaluated

struct ChangingCallback : AnimatedScene {
    // Runs inside the evaluation, when the animation from makeDelegated is asked for its value. It
    // is empty again afterwards.
    std::function<void()> change;
    HBRef<ZDRNode> child = ZDRNodeCreate();

    ChangingCallback() { ZDRNodeAddChildNode(node, child); }

    // Makes 3 after the change, once.
    HBRef<ZDRAnimation> makeDelegated()
    {
        // The animation holds a plain pointer to the fixture, so no frame may be played after the
        // fixture has gone.
        auto animation = ZDRDelegatedAnimationCreate();
        ZDRDelegatedAnimationSetUserInfo(animation, this);
        ZDRDelegatedAnimationSetCallback(
            animation, [](ZDRDelegatedAnimation* animation, void* value, double) {
                auto self = static_cast<ChangingCallback*>(animation->userInfo);
                *static_cast<double*>(value) = 3;
                // Empties the member before the call. A change that makes the manager ask for the
                // value again would otherwise run itself without end.
                if (auto change = std::exchange(self->change, nullptr))
                    change();
                return true;
            });
        ZDRAnimationSetRepeatCount(animation, kZDRForever);
        return animation;
    }
    void addToChild(const HBRef<ZDRAnimation>& animation, HBString* key)
    {
        ZDREntityAddAnimationForKey(
            child, animation, makeChannel(animation, "translation.x").get(), key);
    }
    double childX() const { return ZDRTransformsGetMatrix(ZDRNodeGetTransform(child)).m[12]; }
};

static HBRef<ZDRAnimation> makeLasting(double value)
{
    auto animation = makeAnimation(value, value);
    ZDRAnimationSetRepeatCount(animation, kZDRForever);
    // In scene time its begin doesn't depend on the moment when it is added, so a change made
    // during a frame needs no start time.
    ZDRAnimationSetIsSceneTimeBased(animation, true);
    return animation;
}

TEST_F(ChangingCallback, AddsManyAnimations)
{
    std::vector<HBRef<ZDRNode>> others;
    change = [&] {
        // Sixty new nodes are enough to make the manager's tables grow while it goes through them.
        // It still has to reach the child, whose animation was added before.
        for (int i = 0; i < 60; i++) {
            ZDRNode* other = others.emplace_back(ZDRNodeCreate());
            ZDRNodeAddChildNode(node, other);
            auto animation = makeLasting(i);
            ZDREntityAddAnimationForKey(
                other, animation, makeChannel(animation, "translation.x").get(), kFirst);
        }
    };
    auto x = [&](int i) { return ZDRTransformsGetMatrix(ZDRNodeGetTransform(others[i])).m[12]; };
    add(makeDelegated(), "translation.x", kFirst);
    addToChild(makeLasting(5), kFirst);
    frame(0.1);
    EXPECT_EQ(childX(), 5);
    // What is added during a frame waits for the next one, so the last node still has its model
    // value.
    EXPECT_EQ(x(59), 0);
    frame(0.2);
    EXPECT_EQ(x(59), 59);
}

TEST_F(ChangingCallback, ReplacesAnimations)
{
    add(makeDelegated(), "translation.x", kFirst);
    addToChild(makeLasting(5), kFirst);
    // Both keys are taken over while the old animations are in use: that of the node is running
    // its callback, and that of the child has its turn later in the same frame.
    change = [&] {
        add(makeLasting(7), "translation.x", kFirst);
        addToChild(makeLasting(8), kFirst);
    };
    frame(0.1);
    EXPECT_EQ(std::pair(x(), childX()), std::pair(3.0, 5.0)); // what is new waits for a frame
    for (double time : {0.2, 0.3}) {
        frame(time);
        EXPECT_EQ(std::pair(x(), childX()), std::pair(7.0, 8.0));
    }
    ZDRModelInfo place = find(node, "translation.x"_hb);
    auto target = ZDRModelTargetCreateWithModelDescription(&place);
    // The replaced animation must have gone from the target, not just be covered by the new one.
    EXPECT_EQ(ZDRAnimationManagerGetCountOfAnimationsWithTarget(manager, target), 1);
}

TEST_F(ChangingCallback, TakesNodesOutOfTheScene)
{
    ZDREntitySetID(child, "child"_hb);
    // The animation first belongs to the child that is taken out, then to the parent that stays.
    // In both rounds it reaches the child by its ID.
    for (ZDRNode* owner : {child.get(), node.get()}) {
        auto animation = makeDelegated();
        ZDREntityAddAnimationForKey(
            owner, animation, makeChannel(animation, "/child.translation.x").get(), kFirst);
        // The animation starts by the system clock when it is added, so the frames take their
        // times from that clock.
        frame(HBClockNow());
        EXPECT_EQ(childX(), 3);
        change = [&] { ZDRNodeRemoveFromParentNode(child); };
        frame(HBClockNow());
        // The callback has written 3 before it removes the child. The frame must not put that
        // value on a node that has left the scene.
        EXPECT_EQ(childX(), 0);
        ZDREntityRemoveAllAnimations(owner);
        ZDRNodeAddChildNode(node, child);
    }
}

// With another animation of the same value, be it in a frame or when the last value is kept.
TEST_F(ChangingCallback, TakesItsNodeOutOfTheScene)
{
    // In the first round the change runs in a frame at half time. In the second the end at 1
    // second is passed while change is still empty, so it runs when the callbacks fetch the last
    // value to commit it.
    for (bool hasEnded : {false, true}) {
        auto animation = makeDelegated();
        ZDRAnimationSetRepeatCount(animation, 1);
        ZDRAnimationSetDuration(animation, 1);
        ZDRAnimationSetCommitWhenDone(animation, true);
        auto added = makeAnimation(5.0, 5.0);
        ZDRAnimationSetAdditive(added, true);
        ZDRAnimationSetCommitWhenDone(added, true);
        addToChild(animation, kFirst);
        addToChild(added, kSecond);
        double start = HBClockNow();
        frame(start);
        // The delegated animation gives 3 and the one above it adds 5.
        EXPECT_EQ(childX(), 8);
        if (hasEnded)
            evaluate(start + 2);
        change = [&] { ZDRNodeRemoveFromParentNode(child); };
        if (!hasEnded)
            evaluate(start + 0.5);
        ZDRAnimationManagerTriggerCallbacks(manager);
        // An empty member shows that the change did run, and at the intended point.
        EXPECT_FALSE(change);
        EXPECT_TRUE(ZDRAnimationManagerIsEmpty(manager));
        ZDREntityRemoveAllAnimations(child);
        ZDRNodeAddChildNode(node, child);
    }
}

TEST_F(ChangingCallback, PausesItselfAndAsksForItsValue)
{
    add(makeDelegated(), "translation.x", kFirst);
    ZDRModelInfo place = find(node, "translation.x"_hb);
    auto target = ZDRModelTargetCreateWithModelDescription(&place);
    change = [&] {
        // Asking for the value inside the callback that computes it is refused. Otherwise the
        // animation would be evaluated within its own evaluation.
        EXPECT_FALSE(ZDRAnimationManagerApplyAnimationsForTarget(manager, target));
        ZDRAnimationManagerPauseAnimationForKey(manager, node, kFirst, true);
    };
    frame(0.1);
    frame(0.2);
    EXPECT_EQ(x(), 3);
    EXPECT_FALSE(ZDRAnimationManagerNeedsRedraw(manager));
}

// Ends

TEST_F(AnimationManager, ReplacesARunningAnimationUnderItsKey)
{
    // The callback captures nothing, so it needs a static list. Clearing it keeps the results of a
    // repeated run apart.
    static std::vector<bool> stops;
    stops.clear();
    for (bool hasCallback : {false, true}) {
        auto old = makeAnimation(0.0, 10.0), successor = makeAnimation(100.0, 200.0);
        if (hasCallback) {
            ZDRAnimationGetAnimationCallbacks(old)->didStop =
                [](ZDRAnimation*, bool finished, ZDRAnimationManager*, HBString* key) {
                    EXPECT_EQ(key, kFirst);
                    stops.push_back(finished);
                };
        }
        add(old, "translation.x", kFirst);
        frame(0.25);
        add(successor, "translation.x", kFirst);
        frame(0.5);
        frame(0.75);
        EXPECT_EQ(x(), 175);
        ZDRModelInfo place = find(node, "translation.x"_hb);
        auto target = ZDRModelTargetCreateWithModelDescription(&place);
        EXPECT_EQ(ZDRAnimationManagerGetCountOfAnimationsWithTarget(manager, target), 1);
    }
    // One entry, since the callback is set in the second round, on the old animation. It is false
    // because the animation was replaced at a quarter of its time and didn't finish.
    EXPECT_EQ(stops, std::vector{false});
}

TEST_F(AnimationManager, PlaysAnAnimationAgainThatOnlyItsKeyHolds)
{
    add(makeAnimation(0.0, 10.0), "translation.x", kFirst);
    ZDRAnimation* animation = ZDRAnimationManagerGetAnimationForKey(manager, node, kFirst);
    frame(0.5);
    // The key holds the last reference to both the animation and its channel. If the manager
    // dropped the old entry before it had taken hold of the new one, it would add objects that no
    // longer exist.
    ZDREntityAddAnimationForKey(
        node, animation, ZDREntityGetAnimations(node)->get<ZDRAnimationChannel>(kFirst), kFirst);
    // It starts again from 0, so at 0.75 it stands at 7.5.
    start(kFirst);
    frame(0.75);
    EXPECT_EQ(x(), 7.5);
}

TEST_F(AnimationManager, MakesTheLastValueTheModelValue)
{
    for (bool isDrawn : {false, true}) {
        auto animation = makeAnimation(0.0, 10.0);
        ZDRAnimationSetCommitWhenDone(animation, true);
        // The round before has made 10 the model value, so it is put back to 0.
        moveTo({});
        add(animation, "translation.x", kFirst);
        frame(0.5);
        // Passes the end at 1 without calling the callbacks. The commit is now pending, and the
        // steps below try to disturb it.
        evaluate(1.5);
        // A change elsewhere looks at the value before the end is told.
        ZDRModelInfo place = find(node, "translation.x"_hb);
        ZDRAnimationManagerApplyAnimationsForTarget(
            manager, ZDRModelTargetCreateWithModelDescription(&place).get());
        // Another renderer has taken its time before, or is asked what its last frame has shown.
        if (isDrawn)
            evaluate(0.75);
        else
            EXPECT_TRUE(ZDRAnimationManagerReturnToFrame(manager, -1, sceneTime));
        // Going back in time shows 7.5 or the value from before the animation. Neither may become
        // the model value: the commit still has to write the 10 of the end.
        EXPECT_EQ(x(), isDrawn ? 7.5 : 0);
        ZDRAnimationManagerTriggerCallbacks(manager);
        frame(1.6);
        EXPECT_TRUE(ZDRAnimationManagerIsEmpty(manager));
        EXPECT_EQ(x(), 10);
    }
}

TEST_F(AnimationManager, BringsOneComponentUpToDateBetweenFrames)
{
    add(makeAnimation(ZDRVector3{1, 1, 1}, ZDRVector3{1, 1, 1}), "translation", kFirst);
    add(makeAnimation(0.0, 10.0), "translation.x", kSecond);
    frame(0.25);
    EXPECT_EQ(position(), (ZDRVector3{2.5, 1, 1}));
    ZDRModelInfo place = find(node, "translation.x"_hb);
    auto target = ZDRModelTargetCreateWithModelDescription(&place);
    ZDRAnimationManagerSetSystemTime(manager, 0.5);
    // Only x is asked for, at half time, which gives 5. The animation of the whole vector lies at
    // the same address and must not count as the answer for x.
    EXPECT_TRUE(ZDRAnimationManagerApplyAnimationsForTarget(manager, target));
    EXPECT_EQ(x(), 5);
}

TEST_F(AnimationManager, DoesNotCommitWhatHasNotEnded)
{
    auto animation = makeAnimation(0.0, 10.0);
    ZDRAnimationSetCommitWhenDone(animation, true);
    add(animation, "translation.x", kFirst);
    frame(0.5);
    // The animation is at half its way, so removing it brings the model value 0 back instead of
    // committing 5.
    ZDREntityRemoveAnimationForKey(node, kFirst);
    frame(0.6);
    EXPECT_EQ(x(), 0);
}

// While it is paused the view sleeps.
TEST_F(AnimationManager, ContinuesAfterAPauseFromWhereItWasShown)
{
    static constexpr double kHour = 3600;
    moveTo({-1, 0, 0});
    ZDRModelInfo place = find(node, "translation.x"_hb);
    auto target = ZDRModelTargetCreateWithModelDescription(&place);
    auto pause = [&](bool paused) {
        ZDRAnimationManagerPauseAnimationForKey(manager, node, kFirst, paused);
    };
    for (bool isInAGroup : {false, true}) {
        // With 0 no frame is played before the pause, so the animation has to hold its own start
        // value and not the model value of -1.
        for (double shown : {0.0, 0.5}) {
            EventLog log;
            auto animation = makeAnimation(0.0, 10.0);
            ZDRAnimationSetAnimationEvents(
                animation, log.createEvents({0, 0.4, 0.6}, nullptr).get());
            auto group = ZDRAnimationGroupCreate();
            ZDRAnimationGroupAppendAnimationChannel(
                group, makeChannel(animation, "translation.x").get());
            ZDRAnimationSetDuration(group, 1);
            if (isInAGroup)
                add(group, kFirst);
            else
                add(animation, "translation.x", kFirst);
            if (shown)
                frame(shown);
            // This look at 0.7 is not a frame. The pause has to hold what was shown at 0 or 0.5,
            // and the event at 0.6 must not be fired yet.
            ZDRAnimationManagerSetSystemTime(manager, 0.7); // a change looks at the value
            ZDRAnimationManagerApplyAnimationsForTarget(manager, target);
            // Pausing twice counts as once, so the single call below is enough to go on.
            for (int i = 0; i < 2; i++)
                pause(true);
            frame(2.5);
            EXPECT_EQ(x(), 10 * shown);
            EXPECT_FALSE(ZDRAnimationManagerNeedsRedraw(manager));
            pause(false);
            EXPECT_TRUE(ZDRAnimationManagerNeedsRedraw(manager));
            ZDRAnimationManagerApplyAnimationsForTarget(manager, target);
            EXPECT_EQ(x(), 10 * shown);
            pause(true);
            pause(false);
            // The first frame after the pause continues from the value that was shown, however
            // long the pause was. A quarter of a second later x has grown by 2.5.
            frame(kHour);
            EXPECT_EQ(x(), 10 * shown);
            frame(kHour + 0.25);
            EXPECT_EQ(x(), 10 * shown + 2.5);
            frame(kHour + 2);
            // The events at 0, 0.4 and 0.6 are fired once each, although the time was looked at,
            // held and taken up again between them.
            EXPECT_EQ(log.fired.size(), 3);
            frame(kHour + 3);
            EXPECT_EQ(x(), -1);
        }
    }
}

TEST_F(AnimationManager, KeepsItsDelayThroughAPause)
{
    auto animation = makeAnimation(5.0, 10.0);
    ZDRAnimationSetBeginTime(animation, 1);
    add(animation, "translation.x", kFirst);
    ZDRAnimationManagerPauseAnimationForKey(manager, node, kFirst, true);
    frame(10);
    ZDRAnimationManagerPauseAnimationForKey(manager, node, kFirst, false);
    // The first frame after the pause, at 20, counts as the start. The delay of 1 second still
    // holds at 20.75, and the animation begins with 5 at 21. The 10 seconds of the pause use up
    // none of the delay.
    for (auto [time, expected] : {std::pair{20.0, 0.0}, {20.75, 0}, {21, 5}, {21.5, 7.5}}) {
        frame(time);
        EXPECT_EQ(x(), expected) << time;
    }
}

TEST_F(AnimationManager, LeavesAnimationsInSceneTimeToTheSceneClock)
{
    auto animation = makeAnimation(0.0, 10.0);
    ZDRAnimationSetIsSceneTimeBased(animation, true);
    ZDRAnimationSetBeginTime(animation, 1);
    ZDRAnimationSetSpeed(animation, 2);
    add(animation, "translation.x", kFirst);
    double start, end;
    ASSERT_TRUE(ZDRAnimationManagerGetSceneTimeRange(manager, &start, &end));
    EXPECT_EQ(start, 1);
    EXPECT_EQ(end, 3);
    // At twice the speed 0.25 seconds after the begin are half the way, and 1.5 is the end. Scene
    // time can go back: after 5, which is behind the end, 1.25 must show 5 again, so the animation
    // may not be removed there. The system time stays at 100 and has no influence.
    for (auto [time, expected] : {std::pair{1.25, 5}, {1.5, 10}, {5, 0}, {1.25, 5}}) {
        sceneTime = time;
        frame(100);
        EXPECT_EQ(x(), expected) << time;
        EXPECT_FALSE(ZDRAnimationManagerNeedsRedraw(manager));
    }
    EXPECT_TRUE(ZDRAnimationManagerContainsSceneTimeBasedAnimation(manager));
    ZDREntityRemoveAllAnimations(node);
    // The manager notices in a frame that the last animation in scene time has gone.
    frame(100);
    EXPECT_FALSE(ZDRAnimationManagerContainsSceneTimeBasedAnimation(manager));
}

// Into channels that hold something else, or nothing.
TEST_F(AnimationManager, PlaysTheAnimationThatIsAdded)
{
    for (const HBRef<ZDRAnimation>& held :
        {HBRef<ZDRAnimation>(), HBRef<ZDRAnimation>(makeAnimation(100.0, 100.0))}) {
        auto channel = makeChannel(held, "translation.x");
        // The animation given here is played, not the one in the channel. With the held one x
        // would be 100, and with an empty channel nothing would move.
        ZDREntityAddAnimationForKey(node, makeAnimation(0.0, 10.0).get(), channel, kFirst);
        start(kFirst);
        frame(0.5);
        EXPECT_EQ(x(), 5);
    }
}

TEST_F(AnimationManager, MovesTheCopyOfAMovingNode)
{
    auto original = ZDRNodeCreate();
    ZDRNodeAddChildNode(node, original);
    auto animation = makeAnimation(0.0, 10.0);
    ZDRAnimationSetIsSceneTimeBased(animation, true);
    // The channel already leads to the original. The copied node needs one that leads to itself,
    // or both animations would move the original and leave the copy at 0.
    auto channel = ZDRCreateAnimationChannelWithObjectAndPath(original, "translation.x"_hb);
    ZDRAnimationChannelSetAnimation(channel, animation);
    ZDREntityAddAnimationForKey(original, animation, channel, kFirst);
    auto copy = ZDRNodeCreateCopy(original, false);
    ZDRNodeAddChildNode(node, copy);
    sceneTime = 0.5;
    frame(0);
    for (ZDRNode* moving : {original.get(), copy.get()})
        EXPECT_EQ(ZDRTransformsGetMatrix(ZDRNodeGetTransform(moving)).m[12], 5);
}

TEST_F(AnimationManager, LeavesCopiesWhereTheApplicationHasPutTheOriginal)
{
    struct Appearance {
        double x, pivotX;
        float alpha;
        bool hidden;
        bool operator==(const Appearance&) const = default;
    };
    auto appearanceOf = [](ZDRNode* node) {
        ZDRTransforms* transforms = ZDRNodeGetTransform(node);
        return Appearance{ZDRTransformsGetTransformMatrix(transforms).m[12],
            ZDRTransformsGetPivotMatrix(transforms)->m[12], node->opacity, bool(node->hidden)};
    };
    auto post = [&](HBString* keyPath, const HBRef<ZDRValue>& value) {
        // The command changes nothing when it is applied. The test needs just the model value that
        // it records and the animation that the transaction makes of it.
        auto apply = [](HBObject*, uint64_t, HBObject*, HBString*, double) { return true; };
        ZDRTransactionAddCommand(
            ZDRTransactionGetCurrent(), nullptr, node, node, 0, value.get(), keyPath, false, apply);
    };
    ZDRTransformsSetPivotPosition(ZDRNodeGetTransform(node), {1, 0, 0});
    // What the application has asked for: the values of the two commands, the pivot set directly,
    // and a node that is visible.
    const Appearance atRest{10, 1, 0.5f, false};
    ZDRTransactionBegin();
    ZDRTransactionSetDuration(1000);
    post("translation"_hb, makeValue(ZDRVector3{10, 0, 0}));
    post("alpha"_hb, makeValue(0.5f));
    ZDRTransactionCommit();
    ZDRTransactionFlush();
    add(makeAnimation(3.0, 4.0), "pivot.m41", kFirst);
    add(makeAnimation(true, true), "hidden", kSecond);

    frame(0.5);
    Appearance shown = appearanceOf(node);
    // On screen nothing of that shows yet. The transaction takes 1000 seconds and is still at the
    // old x of 0 and alpha of 1, the pivot is halfway from 3 to 4, and the node is hidden.
    EXPECT_EQ(shown, (Appearance{0, 3.5, 1, true}));
    EXPECT_EQ(appearanceOf(ZDRNodeCreateCopy(node, false).get()), atRest);
    // Copying must leave the original as it is on screen, even though the model values are read
    // from it.
    EXPECT_EQ(appearanceOf(node), shown);
    // The transaction runs by the system clock, so a frame 2000 seconds from now is behind its
    // end.
    frame(HBClockNow() + 2000);
    frame(HBClockNow() + 2001);
    EXPECT_EQ(appearanceOf(node), atRest);
}

// What the application has set goes with the node, not what is on screen at that moment.
TEST_F(AnimationManager, GivesModelValuesBackWhenANodeLeavesItsScene)
{
    auto moved = ZDRNodeCreate();
    ZDRNodeAddChildNode(node, moved);
    auto animation = makeAnimation(3.0, 13.0);
    ZDREntityAddAnimationForKey(
        moved, animation, makeChannel(animation, "translation.x").get(), kFirst);
    auto x = [&] {
        ZDRVector3 position;
        ZDRTransformsGetPosition(ZDRNodeGetTransform(moved), &position);
        return position.x;
    };
    frame(HBClockNow());
    // The clock has moved on since the animation was added, so x is 3 or somewhat more.
    EXPECT_GE(x(), 3);
    ZDRNodeRemoveFromParentNode(moved);
    EXPECT_EQ(x(), 0);

    // It plays again in the next scene, and ends there.
    scene = ZDRSceneCreate();
    // The new scene has its own manager, and frame must use that one from here on.
    manager = ZDRSceneGetAnimationManager(scene);
    ZDRSceneSetRootNode(scene, moved);
    frame(HBClockNow());
    EXPECT_GE(x(), 3);
    // The node outlives its scene, so it has to get its model value back when the scene goes.
    scene = nullptr;
    EXPECT_EQ(x(), 0);
}

// In another scene it is under a lock that the frame doesn't hold.
TEST_F(AnimationManager, LeavesTheChildOfAnotherSceneAlone)
{
    auto other = ZDRSceneCreate();
    auto otherRoot = ZDRNodeCreate();
    ZDRSceneSetRootNode(other, otherRoot);
    auto child = ZDRNodeCreate();
    ZDREntitySetID(child, "arm"_hb);
    ZDRNodeAddChildNode(node, child);
    auto x = [&] { return ZDRTransformsGetMatrix(ZDRNodeGetTransform(child)).m[12]; };
    auto animation = makeAnimation(0.0, 10.0);
    ZDRAnimationSetRepeatCount(animation, kZDRForever);
    // The animation belongs to the parent, which stays in the scene. When the child leaves, the
    // animation is kept and merely loses its target.
    add(animation, "/arm.translation.x", kFirst);
    frame(0.5);
    EXPECT_EQ(x(), 5);

    ZDRNodeRemoveFromParentNode(child);
    EXPECT_EQ(x(), 0);
    ZDRNodeAddChildNode(otherRoot, child);
    // 7 is set while the animation of the first scene is still running. Its next frame may not
    // write to the child, and the 7 has to be there as the model value when the animation is
    // removed at the end.
    ZDRTransformsSetPosition(ZDRNodeGetTransform(child), {7, 0, 0});
    frame(0.6);
    EXPECT_EQ(x(), 7);

    // It plays on when the child comes back, and ends with what has been set meanwhile.
    ZDRNodeRemoveFromParentNode(child);
    ZDRNodeAddChildNode(node, child);
    frame(0.75);
    EXPECT_EQ(x(), 7.5);
    ZDREntityRemoveAnimationForKey(node, kFirst, true);
    frame(0.8);
    EXPECT_EQ(x(), 7);
}

TEST_F(AnimationManager, CanBeTakenFromItsScene)
{
    auto animation = makeAnimation(0.0, 10.0);
    add(animation, "translation.x", kFirst);
    // From here the scene has no manager. Adding, removing and changing the root node must work
    // without one, also for a node that carries an animation.
    ZDRSceneSetAnimationManager(scene, nullptr);
    ZDREntityAddAnimationForKey(
        node, animation, makeChannel(animation, "translation.x").get(), kSecond);
    ZDREntityRemoveAnimationForKey(node, kSecond, false);
    ZDRSceneSetRootNode(scene, nullptr);
    ZDRSceneSetRootNode(scene, node); // with the first animation
    ZDREntityRemoveAllAnimations(node);

    // The fixture has kept the manager alive, and once it is back it plays what is added.
    ZDRSceneSetAnimationManager(scene, manager);
    add(animation, "translation.x", kFirst);
    frame(0.5);
    EXPECT_EQ(x(), 5);
}

TEST_F(AnimationManager, DoesNotKeepTheSceneThatItAnimates)
{
    uint64_t sceneID = ZDRGetSceneID(scene);
    ZDRModelInfo place = find(node, "alpha"_hb);
    ZDRAnimationManagerAddAnimationForKey(manager, makeAnimation(0.0f, 1.0f).get(),
        ZDRModelTargetCreateWithModelDescription(&place).get(), scene, kFirst, nullptr);
    // The scene owns the manager, which holds an animation on that scene. If the manager held the
    // scene strongly in return, the two would keep each other alive and the scene could still be
    // found by its ID.
    scene = nullptr;
    EXPECT_EQ(ZDRSceneGetSceneWithSceneID(sceneID), nullptr);
}

// Keyframes, which take a shorter way while they play alone

struct KeyframedScene : AnimatedScene {
    HBRef<ZDRKeyframeController> controller =
        ZDRKeyframeControllerCreateWithCapacity(2, kZDRBaseTypeHGFloat, false, false, false, false);
    HBRef<ZDRKeyframedAnimation> animation = ZDRKeyframedAnimationCreate();

    // Plays two frames before a test begins, so that the tests change an animation that is already
    // running. The keys lie at 0 and 1 second with the values 0 and 10, which gives 2.5 at 0.25.
    KeyframedScene()
    {
        setKey(0, 0);
        setKey(1, 10);
        ZDRKeyframedAnimationSetController(animation, controller);
        ZDRAnimationSetRepeatCount(animation, 3);
        add(animation, "translation.x", kFirst);
        frame(0.1);
        frame(0.25);
        EXPECT_EQ(x(), 2.5);
    }
    void setKey(int index, double value)
    {
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, index, &value,
            kZDRKeyframeInterpolationLinear, nullptr, nullptr, nullptr, index, 0, 0, 0);
    }
};

TEST_F(KeyframedScene, ReachesItsLastKeyAtTheEndOfACycle)
{
    frame(1);
    // Time 1 is the end of the first cycle and the start of the second. It counts as the end, so
    // the last key shows once, and a quarter of a second later the next cycle is at 2.5.
    EXPECT_EQ(x(), 10);
    frame(1.25);
    EXPECT_EQ(x(), 2.5);
}

TEST_F(KeyframedScene, FollowsItsKeysAndItsAnimation)
{
    // The key changes after the animation has been playing, so nothing computed from the old keys
    // may be used again: halfway to 20 is 10, halfway to the old key would be 5.
    setKey(1, 20);
    frame(0.5);
    EXPECT_EQ(x(), 10);
    ZDRAnimationSetSpeed(animation, 0.5);
    // At half speed 0.75 seconds are 0.375 of the way to 20, which is 7.5.
    frame(0.75);
    EXPECT_EQ(x(), 7.5);
    auto other = makeAnimation(1.0, 1.0);
    ZDRAnimationSetAdditive(other, true);
    add(other, "translation.x", kSecond);
    // The same time as before, but the keyframes no longer play alone. The values of both are now
    // added: 7.5 + 1.
    frame(0.75);
    EXPECT_EQ(x(), 8.5);
}

TEST_F(KeyframedScene, FiresEventsFromWhereItIs)
{
    EventLog log;
    // The animation is already at 0.25 when it gets its events. The one at 0.1 lies behind it and
    // must not be caught up on.
    ZDRAnimationSetAnimationEvents(animation, log.createEvents({0.1, 0.3}, nullptr).get());
    frame(0.5);
    EXPECT_EQ(log.fired, (decltype(log.fired){{0.3, false}}));
}

TEST_F(KeyframedScene, PausesAndEnds)
{
    ZDRAnimationManagerPauseAnimationForKey(manager, node, kFirst, true);
    frame(2);
    EXPECT_EQ(x(), 2.5);
    ZDRAnimationManagerPauseAnimationForKey(manager, node, kFirst, false);
    // The first frame after the pause takes up the animation at 0.25, so 3.25 stands at half of
    // the first cycle.
    frame(3);
    EXPECT_EQ(x(), 2.5);
    frame(3.25);
    EXPECT_EQ(x(), 5);
    // At 3 there were 2.75 seconds left of the three cycles. They end at 5.75, and the model value
    // is back at 6.
    frame(6);
    EXPECT_EQ(x(), 0);
    frame(6.1);
    EXPECT_TRUE(ZDRAnimationManagerIsEmpty(manager));
}

namespace {

// Moves a node of its own along 8 keys, and says where it must be.
struct KeyframedMove {
    static constexpr int kKeyCount = 8;
    HBRef<ZDRNode> node = ZDRNodeCreate();
    HBRef<ZDRKeyframeController> controller = ZDRKeyframeControllerCreateWithCapacity(
        kKeyCount, kZDRBaseTypeVector3, true, false, false, true);
    HBRef<ZDRKeyframedAnimation> animation = ZDRKeyframedAnimationCreate();

    explicit KeyframedMove(std::mt19937& random)
    {
        auto number = [&](double from, double to) {
            return std::uniform_real_distribution(from, to)(random);
        };
        double time = number(0, 0.5);
        // Times rise by at least 0.02, so no two keys fall together. The first key can lie after
        // 0, which leaves a stretch before it.
        for (int i = 0; i < kKeyCount; i++, time += number(0.02, 1))
            setKey(i, random() % 3, time, number(-10, 10), number(-5, 5));
        ZDRKeyframedAnimationSetController(animation, controller);
        ZDRAnimationSetSpeed(animation, number(0.5, 3));
        // About one in four ends after 0.5 to 4 cycles, so that ends are covered as well.
        ZDRAnimationSetRepeatCount(animation, random() % 4 ? kZDRForever : float(number(0.5, 4)));
    }
    void setKey(int index, uint32_t mode, double time, double x, double slope)
    {
        double tangent[] = {0, slope, 0, -slope, 0, 1};
        ZDRVector3 value{x, -x, slope};
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, index, &value,
            ZDRKeyframeInterpolationMode(mode), nullptr, tangent, tangent, time, 0, 0, 0);
    }
    // Computes the place from the animation alone, without the manager. A speed of 2 and a
    // duration of 4 give at time 5 the cycle 2.5, so the keys are evaluated at 0.5. Once the
    // repeat count is used up, the node is back at its model position, zero.
    ZDRVector3 positionAt(double time) const
    {
        double cycle = time * animation->speed / animation->duration;
        ZDRVector3 position{};
        if (animation->repeatCount == kZDRForever || cycle < animation->repeatCount)
            ZDRKeyframedAnimationEvaluate(animation, false, &position, std::fmod(cycle, 1));
        return position;
    }
};

} // namespace

TEST_F(AnimationManager, GoesFromKeyToKeyAsTheKeysSay)
{
    uint32_t seed = std::random_device()();
    // The seed differs in each run. A failure names it, so that the same moves can be made again.
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    std::vector<KeyframedMove> moves;
    for (int i = 0; i < 200; i++) {
        // This reference holds until the vector grows in the next turn, so nothing may keep it.
        // The node and the animation are counted references and can be handed on.
        const KeyframedMove& move = moves.emplace_back(random);
        ZDRNodeAddChildNode(node, move.node);
        // The start time is then set to 0, because positionAt measures from there and not from the
        // moment of adding.
        ZDREntityAddAnimationForKey(
            move.node, move.animation, makeChannel(move.animation, "translation").get(), kFirst);
        (*ZDRAnimationManagerGetAnimationsForObject(manager, move.node)->find(kFirst))->startTime =
            0;
    }
    double time = 0, largestError = 0;
    for (int i = 0; i < 1000; i++) {
        // Steps are irregular, 1/60 second on average. Some frames stay between two keys, and
        // others leap over short ones.
        time += std::exponential_distribution(60.0)(random);
        // Changes a key halfway through, at its old time, to see that the manager doesn't go on
        // with what it knew of the old key.
        if (i == 500)
            moves[0].setKey(3, kZDRKeyframeInterpolationLinear,
                ZDRKeyframeControllerGetKeyTimeAtIndex(moves[0].controller, 3), 100, 0);
        frame(time);
        for (const KeyframedMove& move : moves) {
            ZDRVector3 position, expected = move.positionAt(time);
            ZDRTransformsGetPosition(ZDRNodeGetTransform(move.node), &position);
            // The error is measured against the distance from the origin, but against no less than
            // 1, so that places near zero don't make it huge.
            double scale =
                std::max(1.0, ZDRVector3Length(expected)); // far out before the first key
            largestError = std::max(largestError, ZDRVector3Length(position - expected) / scale);
        }
    }
    EXPECT_LT(largestError, 1e-9);
}

// Archives

static HBRef<ZDRAnimationGroup> createGroup(std::initializer_list<const char*> paths)
{
    auto group = ZDRAnimationGroupCreate();
    for (const char* path : paths) {
        auto channel = AnimatedScene::makeChannel(makeAnimation(0.0, 10.0), path);
        ZDRAnimationGroupAppendAnimationChannel(group, channel);
    }
    ZDRAnimationSetIsSceneTimeBased(group, true);
    return group;
}

TEST_F(AnimationManager, AddsALoadedGroupToWhatItsTargetsHaveInCommon)
{
    auto parent = ZDRNodeCreate(), a = ZDRNodeCreate(), b = ZDRNodeCreate();
    auto identify = [](ZDREntity* entity, HBString* name) { ZDREntitySetID(entity, name); };
    identify(parent, "parent"_hb);
    identify(a, "a"_hb);
    identify(b, "b"_hb);
    ZDRNodeAddChildNode(node, parent);
    ZDRNodeAddChildNode(parent, a);
    ZDRNodeAddChildNode(parent, b);
    auto addAndFindOwner = [&](ZDRAnimationGroup* group) {
        // No owner is given, so the manager looks for the closest node that contains what the
        // paths lead to.
        ZDRAnimationManagerAddAnimationGroupToSceneForKey(manager, group, scene, nullptr, kFirst);
        return ZDRAnimationGetOwner(group).get();
    };
    auto siblings = createGroup({"/a.translation.x", "/b.translation.x"});
    EXPECT_EQ(addAndFindOwner(siblings), parent.get());
    sceneTime = 0.5;
    frame(0);
    ZDRVector3 position;
    ZDRTransformsGetPosition(ZDRNodeGetTransform(b), &position);
    // The group belongs to the parent but still moves the nodes that its channels name.
    EXPECT_EQ(position.x, 5);

    auto nested = createGroup({"/a.alpha"});
    ZDRAnimationGroupAppendSubGroup(nested, createGroup({"/parent.alpha"}).get());
    // One target is the parent itself and the other its child, so the parent holds both. The
    // channels of a sub group count too.
    EXPECT_EQ(addAndFindOwner(nested), parent.get());
    auto withEmptyPart = createGroup({"/a.alpha"});
    ZDRAnimationGroupAppendSubGroup(withEmptyPart, createGroup({}).get());
    // A sub group without channels has no targets and must not lift the owner higher than a.
    EXPECT_EQ(addAndFindOwner(withEmptyPart), a.get());
    // A path without an ID starts at the root node.
    EXPECT_EQ(addAndFindOwner(createGroup({"translation.x"}).get()), node.get());
}

TEST_F(AnimationManager, DoesNotKeepWhatALoadedGroupAnimates)
{
    auto child = ZDRNodeCreate();
    ZDREntitySetID(child, "child"_hb);
    ZDRNodeAddChildNode(node, child);
    auto group = createGroup({"/child.alpha"});
    ZDRAnimationGroupAppendSubGroup(group, createGroup({"/child.alpha"}).get());
    ZDRAnimationManagerAddAnimationGroupToSceneForKey(manager, group, scene, nullptr, kFirst);
    // The weak reference tells whether the child is gone without keeping it. The group knows its
    // owner and its targets, and a strong reference to either would make a ring with the node that
    // holds the group.
    HBWeak<ZDRNode> weak;
    weak = child;
    child = node = nullptr;
    group = nullptr;
    manager = nullptr;
    scene = nullptr;
    EXPECT_EQ(weak.get(), nullptr);
}

TEST_F(AnimationManager, ArchivesAnimationsWithTheWayToTheirNodes)
{
    auto copy = ZDRNodeCreate(), other = ZDRNodeCreate();
    ZDREntitySetID(other, "node"_hb);
    ZDREntitySetID(copy, "node"_hb);
    // Two nodes with the same ID. In the archive the first keeps it and the second becomes
    // "node-2", so that a path can tell them apart.
    ZDRNodeAddChildNode(node, other);
    ZDRNodeAddChildNode(node, copy);
    auto keyframed = ZDRKeyframedAnimationCreate();
    ZDRAnimationSetIsSceneTimeBased(keyframed, true);
    auto channel = makeChannel(keyframed, "translation.x");
    ZDREntityAddAnimationForKey(copy, keyframed, channel, kFirst);
    auto group = createGroup({"/node.alpha", "alpha"});
    ZDRAnimationGroupAppendSubGroup(group, createGroup({"scale"}).get());
    ZDREntityAddAnimationForKey(node, group, nullptr, kSecond);
    // Runs by system time, so it is left out of the archive. The library gets two groups, one made
    // for the single animation and one for the group of the root node.
    add(makeAnimation(0.0, 1.0), "translation.y", "system time"_hb);

    auto library = ZDRLibraryCreate();
    ZDRFillLibraryForSerialization(scene, library, nullptr);
    auto entry = [&](int number) {
        return HBCast<ZDRAnimationGroup>(
            ZDRLibraryGetEntry(library, ZDRAnimationGroupGetTypeID(), number));
    };
    auto pathOf = [](ZDRAnimationGroup* group, int index) {
        std::string path;
        for (HBObject* word :
            *ZDRAnimationGroupGetAnimationChannelAtIndex(group, index)->targetPath)
            path += std::string(HBCast<HBString>(word)->text()) + " ";
        return path;
    };
    ASSERT_TRUE(entry(1) && entry(2) && !entry(3));
    std::string rootID(ZDREntityGetID(node)->text());
    // The root node had no ID, but a path in the archive has to start somewhere, so it has been
    // given one. Unlike "node-2" it is set on the node itself.
    EXPECT_EQ(rootID.size(), std::string_view("node/").size() + 36);
    EXPECT_TRUE(ZDREntityGetID(copy)->equals("node")); // another one is only in the archive
    EXPECT_TRUE(ZDRLibraryGetArchivedID(library, copy)->equals("node-2"));
    EXPECT_EQ(pathOf(entry(1), 0), "/node-2 translation x ");
    EXPECT_EQ(pathOf(entry(2), 0), "/node alpha ");
    EXPECT_EQ(pathOf(entry(2), 1), "/" + rootID + " alpha ");
    EXPECT_EQ(
        pathOf(ZDRAnimationGroupGetSubGroupAtIndex(entry(2), 0), 0), "/" + rootID + " scale ");
    // The archived path has the ID in front and three components. It was written to a copy, since
    // the channel in use still resolves from its own node.
    EXPECT_EQ(channel->targetPath->count(), 2); // the running one is as it was
}

TEST_F(AnimationManager, DoesNotArchiveAWayFromWhatHasGone)
{
    auto group = createGroup({"alpha"});
    // Nothing else holds this node, so it is gone as soon as the call returns. The path can't be
    // archived as if it began at the node that owns the group, for that would animate something
    // else after loading.
    ZDRAnimationChannelSetTargetRoot(
        ZDRAnimationGroupGetAnimationChannelAtIndex(group, 0), ZDRNodeCreate().get());
    ZDREntityAddAnimationForKey(node, group, nullptr, kFirst);
    auto library = ZDRLibraryCreate();
    ZDRFillLibraryForSerialization(scene, library, nullptr);
    auto archived =
        HBCast<ZDRAnimationGroup>(ZDRLibraryGetEntry(library, ZDRAnimationGroupGetTypeID(), 1));
    ASSERT_TRUE(archived);
    // A channel without a path is left out of the file.
    EXPECT_EQ(ZDRAnimationGroupGetAnimationChannelAtIndex(archived, 0)->targetPath, nullptr);
}
