/*
 * Plays animations at chosen times and checks the values shown, and what becomes of keys,
 * delegates, events, commits, copies and files. The fixture holds one light: add attaches an
 * animation to it, flush hands that to the runtime and notes in start when it began, and shownAt
 * draws a frame at an offset from start and reads zFar from the presentation light. Commits and
 * delegate calls wait for the main queue, so tests run it before they look at the model.
 */
#include "Host/Base/HBClock.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorKit/utils/VORAnimationConversions.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include "../../ZandorRuntime/Animation/AnimatedScene.h"
#include "LogLines.h"
#include "TemporaryFolder.h"

#include <functional>
#include <thread>

// A light in a scene whose frames are drawn at given times after its last animation has begun.
struct VORAnimations : AnimatedScene {
    HBRef<VORLight> light = VORLight::light();
    double start = 0;

    VORAnimations() { ZDRNodeSetLight(node, light->lightRef().get()); }

    void add(const HBRef<HCAnimation>& animation, HBString* key = "key"_hb)
    {
        VORTransactionScope scope;
        light->addAnimation(animation, key);
    }
    void flush()
    {
        VORTransaction::flush();
        // The clock serves only when nothing plays on the light. Otherwise start becomes the
        // runtime's own start time of the animation visited last, so that shownAt(0.5) is exactly
        // half a second into it and tolerances of 1e-6 hold.
        start = HBClockNow();
        // What it has started has begun with it, whatever other threads have flushed since.
        if (auto playing =
                ZDRAnimationManagerGetAnimationsForObject(manager, light->lightRef().get())) {
            for (auto [key, animation] : *playing)
                start = ZDRAnimationNodeGetTransactionStartTime(animation);
        }
    }
    double shownAt(double time)
    {
        // The presentation light shows the state of the last frame, so the frame comes first.
        frame(start + time);
        return light->presentationLight()->zFar();
    }

    static HBRef<HCBasicAnimation> move(double from, double to, double duration = 1)
    {
        auto animation = HCBasicAnimationCreate("zFar"_hb);
        animation->fromValue = HBNumberCreate(from);
        animation->toValue = HBNumberCreate(to);
        animation->duration = duration;
        return animation;
    }
};

TEST_F(VORAnimations, PlayKeyframes)
{
    struct Case {
        std::vector<double> values;
        HBString* mode;
        double duration, time, expected;
        std::vector<double> times = {};
    };
    // Without key times the values are spread evenly: 0, 10, 0 over 2 seconds puts keys at 0, 1
    // and 2, and 0.5 lies midway in the first piece. Linear gives 5 and discrete still holds 0.
    // Cubic gives 5 + (10 - 0) / 8 = 6.25, with slopes of 10 at the first key and 0 at the middle
    // one. Four values over 4 seconds are between 1 and 2 at half time. In the last case, 1 second
    // of 4 is the key time 0.25, where the value is exactly 10.
    const Case cases[] = {
        {{0, 10, 0}, kHCCalculationModeLinear, 2, 0.5, 5},
        {{0, 10, 0}, kHCCalculationModeCubic, 2, 0.5, 6.25},
        {{0, 10, 0}, kHCCalculationModeDiscrete, 2, 0.5, 0},
        {{0, 1, 2, 3}, kHCCalculationModeLinear, 4, 2, 1.5},
        {{0, 10, 20}, kHCCalculationModeLinear, 4, 1, 10, {0, 0.25, 1}},
    };
    for (const Case& test : cases) {
        auto animation = HCKeyframeAnimationCreate("zFar"_hb);
        std::vector<HBRef<HBObject>> values;
        for (double value : test.values)
            values.push_back(HBNumberCreate(value));
        animation->values = HBArrayOf<HBObject>(values);
        animation->keyTimes = test.times;
        animation->calculationMode = test.mode;
        animation->duration = test.duration;
        add(animation);
        flush();
        EXPECT_NEAR(shownAt(test.time), test.expected, 1e-6) << test.mode->text();
    }
}

TEST_F(VORAnimations, TakeTheirDurationFromTheTransaction)
{
    // A duration of 0 stands for that of the transaction. Being halfway at 0.125 means that it is
    // 0.25 seconds by default; with the 2 seconds set below, halfway is at 1.
    add(move(0, 1, 0));
    flush();
    EXPECT_NEAR(shownAt(0.125), 0.5, 1e-6);

    VORTransaction::begin();
    VORTransaction::setAnimationDuration(2);
    light->addAnimation(move(0, 1, 0));
    VORTransaction::commit();
    flush();
    EXPECT_NEAR(shownAt(1), 0.5, 1e-6);
}

TEST_F(VORAnimations, ZoomFromTheSixtyDegreesOfANewCamera)
{
    for (auto setFov : {&VORCamera::setXFov, &VORCamera::setYFov}) {
        auto camera = VORCamera::camera();
        ZDRNodeSetCamera(node, camera->cameraRef().get());
        VORTransaction::begin();
        VORTransaction::setAnimationDuration(1000);
        camera->setXFov(0); // as who takes over both angles of another camera
        (camera->*setFov)(90);
        VORTransaction::commit();
        flush();
        for (auto [time, expected] : {std::pair(0, 60), {1000, 90}}) {
            frame(start + time);
            auto shown = camera->presentationCamera();
            // The sum of both angles makes the check the same for either setter. 30 degrees in
            // 1000 seconds are 0.03 a second on average, so a tolerance of 1 leaves about 33
            // seconds between the change and the flush.
            EXPECT_NEAR(shown->xFov() + shown->yFov(), expected, 1); // it began before the flush
        }
    }
}

TEST_F(VORAnimations, GoOnAddingToAValueThatTurnsIntoAnother)
{
    light->setZFar(10);
    auto added = move(0, 8, 4);
    added->additive = true;
    add(added);
    flush();
    double begin = start;
    shownAt(0);
    VORTransaction::begin();
    VORTransaction::setAnimationDuration(1);
    VORTransaction::setAnimationTimingFunction(HCMediaTimingFunctionCreateWithName("linear"_hb));
    light->setZFar(20);
    VORTransaction::commit();
    // The fixture's own flush is avoided here. The new change is timed by the transaction's time,
    // and the added one goes on counting from begin.
    VORTransaction::flush();
    double later = ZDRTransactionGetAtomicTime();
    for (auto [time, expected] : {std::pair(0., 10.), {0.5, 15.}, {0.99, 19.9}, {1.01, 20.}}) {
        frame(later + time);
        // The added animation rises by 8 in 4 seconds, that is by 2 a second, and is not to start
        // again when the value beneath it begins to move. If the second flush came 0.1 seconds
        // after the first, the sum at 0.5 would be 15 + 2 * 0.6 = 16.2.
        double sum = expected + 2 * (later + time - begin);
        EXPECT_NEAR(light->presentationLight()->zFar(), sum, 1e-3) << time;
    }
}

TEST_F(VORAnimations, AreKnownByTheirKeys)
{
    auto animation = move(0, 10);
    add(animation);
    animation->duration = 5; // changes neither what plays nor the copies
    light->addAnimation(move(0, 1));
    // The one added without a key got a key of its own and did not replace the other.
    EXPECT_EQ(light->animationKeys().count(), 2);
    light->removeAllAnimations();
    EXPECT_TRUE(light->animationKeys().isEmpty());
    add(animation);
    auto copy = light->animationForKey("key"_hb);
    ASSERT_TRUE(copy);
    EXPECT_NE(copy.get(), animation.get());
    light->removeAnimationForKey("key"_hb);
    EXPECT_EQ(light->animationForKey("key"_hb), nullptr);
    flush();
    // Both animations went away before they were flushed, so the light shows the zFar it has by
    // itself, which is 100.
    EXPECT_EQ(shownAt(0.5), 100);
}

TEST_F(VORAnimations, EndWithAllOthersWhoeverHasAddedThem)
{
    LogLines log;
    add(move(0, 10));
    auto other = makeAnimation(5.0, 5.0);
    auto key = "flicker (color)"_hb; // which is no texture slot of a light
    // Added to the runtime object directly, past the public light. removeAllAnimations has to end
    // it nevertheless, after which zNear returns from 5 to 1.
    ZDREntityAddAnimationForKey(
        light->lightRef().get(), other, makeChannel(other, "zNear").get(), key);
    flush();
    shownAt(0.5);
    EXPECT_EQ(light->presentationLight()->zNear(), 5);
    light->removeAllAnimations();
    flush();
    shownAt(0.5);
    EXPECT_EQ(light->presentationLight()->zNear(), 1);
    EXPECT_TRUE(log.take().empty());
}

// So slow that it doesn't matter when a copy begins.
TEST_F(VORAnimations, StayAsTheyWereWhenTheyWereAdded)
{
    for (bool isInGroup : {false, true}) {
        auto animation = move(0, 10, 10000);
        animation->commitsOnCompletion = true;
        auto group = HCAnimationGroupCreate();
        // The group holds the same animation object that is changed below, so adding a group has
        // to copy its members as well.
        group->animations = {animation};
        group->duration = 10000;
        add(isInGroup ? HBRef<HCAnimation>(group) : animation);
        // Neither change may reach what has been added: zFar still goes to 10, and zNear keeps its
        // 1 after the commit.
        animation->keyPath = "zNear"_hb;
        animation->toValue = HBNumberCreate(30);

        auto copy = light->copy();
        auto other = ZDRNodeCreate();
        ZDRNodeSetLight(other, copy->lightRef().get());
        ZDRNodeAddChildNode(node, other);
        flush();
        // The value grows by 0.001 a second, so a tolerance of 0.1 forgives 100 seconds of
        // difference between the start of the light's animation and that of the copy's.
        EXPECT_NEAR(shownAt(5000), 5, 0.1);
        EXPECT_NEAR(copy->presentationLight()->zFar(), 5, 0.1);
        shownAt(20000);
        HBMainQueueRun();
        EXPECT_EQ(light->zNear(), 1);
        EXPECT_EQ(light->zFar(), isInGroup ? 100 : 10); // groups commit nothing
        flush();
        EXPECT_EQ(shownAt(30000), light->zFar());
        // The first round has committed 10. The second one expects 100, since its group commits
        // nothing, and needs the old value back.
        light->setZFar(100);
    }
}

TEST_F(VORAnimations, KeepTheirEventsWhateverBecomesOfCopies)
{
    std::string calls;
    auto call = [&calls](char letter) {
        return [&calls, letter](const auto&, const auto&, bool) { calls += letter; };
    };
    auto animation = move(0, 10);
    auto event = VORAnimationEvent::animationEventWithKeyTime(0.5, call('a'));
    animation->animationEvents = HBArrayCreate({event});
    add(animation);
    // Three attempts to change the event come after the add: a new block on the original, one on
    // the event of the animation that the light gives back, and a copy of the light that plays in
    // its place. The block that was there at the add is still the one to be called.
    event->setEventBlock(call('b'));
    auto known = light->animationForKey("key"_hb)->animationEvents;
    HBCast<VORAnimationEvent>(known->at(0))->setEventBlock(call('c'));
    light = light->copy();
    ZDRNodeSetLight(node, light->lightRef().get());
    flush();
    // The event lies at half of 1 second, and one frame on either side of it must call it exactly
    // once.
    shownAt(0.1);
    shownAt(0.9);
    EXPECT_EQ(calls, "a");
}

TEST_F(VORAnimations, LastAsLongOnCopies)
{
    VORTransaction::begin();
    VORTransaction::setAnimationDuration(4);
    // The duration of 0 is filled in with the transaction's 4 seconds. The copy is made outside
    // that transaction and still has to take 4, so that it shows 5 after 2 seconds.
    light->addAnimation(move(0, 10, 0), "key"_hb);
    VORTransaction::commit();
    light = light->copy();
    ZDRNodeSetLight(node, light->lightRef().get());
    flush();
    EXPECT_NEAR(shownAt(2), 5, 1e-6);
    auto known = light->animationForKey("key"_hb);
    ASSERT_TRUE(known);
    EXPECT_EQ(known->duration, 0); // as it was given
}

// The one that is added last, also under a key that is there already.
TEST_F(VORAnimations, CoverTheSameOthersOnCopies)
{
    auto paint = [&](HBString* keyPath, const HBRef<HBObject>& value, HBString* key) {
        auto animation = HCBasicAnimationCreate(keyPath);
        animation->fromValue = animation->toValue = value;
        animation->duration = 4;
        add(animation, key);
    };
    paint("zFar"_hb, HBNumberCreate(10), "first"_hb);
    paint("color"_hb, HGColorCreate(0, 0, 0), "second"_hb);
    // Replaces the animation of zFar under the first key and thereby moves that key behind the
    // second. If it kept its old place, the black of the whole colour would cover the red, on the
    // light as well as on a copy that got the order wrong.
    paint("color.r"_hb, HBNumberCreate(1), "first"_hb);
    light = light->copy();
    ZDRNodeSetLight(node, light->lightRef().get());
    flush();
    shownAt(1);
    EXPECT_TRUE(HBEqual(light->presentationLight()->color(), HGColorCreate(1, 0, 0)));
}

// Whatever has played before, and in files and copies.
TEST_F(VORAnimations, CoverThePartsOfTheirValueThatWereAnimatedBefore)
{
    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "order.zdr");
    auto scene = VORScene::scene();
    auto top = VORNode::node();
    top->setName("top"_hb);
    scene->rootNode()->addChildNode(top);
    auto hold = [&](HBString* keyPath, const HBRef<HBObject>& value, HBString* key) {
        auto animation = HCBasicAnimationCreate(keyPath);
        // Start and end are equal, so the position shown tells which animation has the last word
        // and not how far it has got.
        animation->fromValue = animation->toValue = value;
        animation->duration = 10;
        animation->usesSceneTimeBase = true;
        top->addAnimation(animation, key);
    };
    auto expectPosition = [&](const VORVector3& position) {
        VORTransaction::flush();
        auto core = scene->sceneRef();
        ZDREntityLockScene lock(core);
        ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(core));
        // The animations follow the scene's time, so the 5, halfway through their 10 seconds, is
        // what counts. The fixture's flush is not used in this test, and start is still 0.
        ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(core), start, 5);
        EXPECT_EQ(top->presentationNode()->position(), position);
    };
    hold("position"_hb, HBBoxCreate(VORVector3{1, 1, 1}), "whole"_hb);
    hold("position.x"_hb, HBNumberCreate(2), "part"_hb);
    expectPosition({2, 1, 1});
    // Adding the whole position again puts it last, so it covers the x of the part: {2, 1, 1}
    // becomes {3, 3, 3}. The later x of 4 covers it in turn.
    hold("position"_hb, HBBoxCreate(VORVector3{3, 3, 3}), "whole"_hb);
    expectPosition({3, 3, 3});
    hold("position.x"_hb, HBNumberCreate(4), "late"_hb);
    expectPosition({4, 3, 3});
    top->removeAnimationForKey("late"_hb);
    // With the late one gone, the whole shows again and not the part with x = 2, which it had
    // covered before.
    expectPosition({3, 3, 3});

    ASSERT_TRUE(scene->writeToURL(
        url, HBDictionaryCreate({{VORSceneSourceFormat, VORSceneSourceFormatZDR}})));
    auto copy = top->clone();
    scene->rootNode()->addChildNode(copy);
    // hold and expectPosition refer to the variables top and scene, so from here on the check
    // applies to the clone, and further down to the node from the file.
    top = copy;
    expectPosition({3, 3, 3});
    scene = VORScene::sceneWithURL(url);
    ASSERT_TRUE(scene);
    top = scene->rootNode()->childNodeWithName("top"_hb);
    expectPosition({3, 3, 3});
}

TEST_F(VORAnimations, PauseAtOnce)
{
    add(move(0, 10));
    flush();
    EXPECT_NEAR(shownAt(0.25), 2.5, 1e-6);
    light->pauseAnimationForKey("key"_hb);
    EXPECT_TRUE(light->isAnimationForKeyPaused("key"_hb));
    // There was no flush since the pause, so it has to take hold at once; otherwise 7.5 would be
    // shown.
    EXPECT_NEAR(shownAt(0.75), 2.5, 1e-6);
    light->resumeAnimationForKey("key"_hb);
    EXPECT_FALSE(light->isAnimationForKeyPaused("key"_hb));
}

struct AnimationListener : HCAnimationDelegate {
    int started = 0, finished = 0, stopped = 0;
    bool isOnMainThread = true;
    // Runs within the stop call itself, so that a test can look at the model as the delegate finds
    // it.
    std::function<void()> atEnd;
    void animationDidStart(HCAnimation*) override { started++, isOnMainThread &= HBIsMainThread(); }
    void animationDidStop(HCAnimation*, bool isFinished) override
    {
        (isFinished ? finished : stopped)++;
        isOnMainThread &= HBIsMainThread();
        if (atEnd)
            atEnd();
    }
};

TEST_F(VORAnimations, CommitTheirLastValueBeforeTheDelegateHears)
{
    auto listener = HBCreate<AnimationListener>();
    auto animation = HCBasicAnimationCreate("color.r"_hb);
    animation->toValue = HBNumberCreate(0.25);
    animation->duration = 1;
    animation->commitsOnCompletion = true;
    animation->delegate = listener;
    listener->atEnd = [&] { EXPECT_EQ(light->color()->red, 0.25f); };
    light->setColor(HGColorCreate(1, 0.5, 0.5));
    add(animation);
    flush();
    for (double time : {0., 0.5, 1.5, 1.6, 2.}) {
        // Each frame is drawn on another thread, joined right away, so that a delegate called
        // directly from a frame would be noticed as being off the main thread.
        std::thread([&] { frame(start + time); }).join();
        float red = light->presentationLight()->color()->red;
        // Red goes from 1 to 0.25 and is 0.625 at 0.5. After the end it has to stay at 0.25
        // although the main queue hasn't run and the model still says 1, or the light would jump
        // back for some frames.
        EXPECT_FLOAT_EQ(red, time < 1 ? 1 - 0.75f * float(time) : 0.25f) << time;
    }
    EXPECT_EQ(listener->finished, 0);
    HBMainQueueRun();
    flush();
    shownAt(3);
    HBMainQueueRun();
    // Only the red part is committed; green and blue keep their 0.5.
    EXPECT_TRUE(HBEqual(light->color(), HGColorCreate(0.25, 0.5, 0.5)));
    EXPECT_TRUE(HBEqual(light->presentationLight()->color(), light->color()));
    EXPECT_EQ(listener->started, 1);
    EXPECT_EQ(listener->finished, 1);
    EXPECT_TRUE(listener->isOnMainThread);
    EXPECT_TRUE(light->animationKeys().isEmpty());
}

TEST_F(VORAnimations, CommitTheirLastValueWhenTheyStay)
{
    auto animation = move(0, 10);
    animation->commitsOnCompletion = true;
    // An animation that stays still commits its value once it has run through, and its key remains
    // afterwards.
    animation->removedOnCompletion = false;
    add(animation);
    flush();
    EXPECT_EQ(shownAt(2), 10);
    HBMainQueueRun();
    EXPECT_EQ(light->zFar(), 10);
    flush();
    EXPECT_EQ(shownAt(3), 10);
    EXPECT_EQ(light->animationKeys().count(), 1);
}

TEST_F(VORAnimations, CommitTheirOwnLastValueWhileOthersGoOn)
{
    for (HBString* path : {"color.r"_hb, "color"_hb}) { // the same value, or one around it
        light->setColor(HGColorCreate(0, 0, 0));
        auto animation = HCBasicAnimationCreate("color.r"_hb);
        animation->fromValue = animation->toValue = HBNumberCreate(0.25);
        animation->duration = 1;
        animation->commitsOnCompletion = true;
        add(animation);
        auto cover = HCBasicAnimationCreate(path);
        cover->fromValue = cover->toValue =
            HBEqual(path, "color"_hb) ? HBRef<HBObject>(HGColorCreate(1, 1, 1)) : HBNumberCreate(1);
        cover->duration = 3;
        add(cover, "cover"_hb);
        flush();
        // The first animation ends after 1 second beneath the cover, which shows 1 until 3. What
        // is committed must be its own 0.25 and not the 1 that is seen at the time. Once the cover
        // has gone without a commit, 0.25 shows as well.
        for (double time : {0.5, 1.5, 4., 5.}) {
            shownAt(time);
            HBMainQueueRun();
            // The fixture's flush would set start anew and shift the later times of this loop.
            VORTransaction::flush();
        }
        EXPECT_EQ(light->color()->red, 0.25f) << path->text();
        EXPECT_EQ(light->presentationLight()->color()->red, 0.25f) << path->text();
    }
}

TEST_F(VORAnimations, TellWhenTheyAreTakenAway)
{
    auto listener = HBCreate<AnimationListener>();
    auto animation = move(0, 10);
    animation->delegate = listener;
    add(animation);
    flush();
    shownAt(0.5);
    light->removeAnimationForKey("key"_hb);
    flush();
    shownAt(0);
    shownAt(0.1);
    HBMainQueueRun();
    // Taken away halfway through, it tells its delegate that it stopped, and not that it finished.
    EXPECT_EQ(listener->stopped, 1);
    EXPECT_EQ(listener->finished, 0);
}

TEST_F(VORAnimations, PlayGroupsWithoutTheMembersThatLeadNowhere)
{
    auto group = HCAnimationGroupCreate();
    // The first member has no duration and takes the 2 seconds of the group, so it shows 5 after 1
    // second. The path of the second leads to nothing, which must not keep the first one from
    // playing.
    group->animations = {move(0, 10, 0), HCBasicAnimationCreate("nothing.at.all"_hb)};
    group->duration = 2;
    std::vector<double> times;
    std::vector<HBRef<HBObject>> events;
    for (double time : {0.8, 0.2, 0.5})
        events.push_back(VORAnimationEvent::animationEventWithKeyTime(
            time, [&times, time](const auto&, const auto&, bool) { times.push_back(time); }));
    group->animationEvents = HBArrayCreateWithVector(std::move(events));
    add(group);
    flush();
    EXPECT_NEAR(shownAt(1), 5, 1e-6);
    shownAt(1.9);
    // The events were given as 0.8, 0.2, 0.5 but are called in order of time. They lie at 0.4, 1
    // and 1.6 seconds, so the frame at 1 calls the first two and the one at 1.9 the last.
    EXPECT_EQ(times, (std::vector{0.2, 0.5, 0.8}));
}

TEST_F(VORAnimations, OfDocumentsAreSeenAndCopiedWithTheirCurves)
{
    auto controller =
        ZDRKeyframeControllerCreateWithCapacity(3, kZDRBaseTypeDouble, false, false, true, true);
    ZDRKeyframeControllerSetDefaultInterpolationMode(controller, kZDRKeyframeInterpolationCubic);
    const double values[] = {0, 10, 0};
    for (int i = 0; i < 3; i++)
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, i, &values[i],
            kZDRKeyframeInterpolationCubic, nullptr, nullptr, nullptr, i, 0.5f, 0.25f, -0.5f);
    auto loaded = ZDRKeyframedAnimationCreate();
    ZDRKeyframedAnimationSetController(loaded, controller);
    ZDRAnimationSetRepeatCount(loaded, kZDRForever);
    // Put on the runtime object directly, so the public light first learns of it when asked for
    // its key.
    ZDREntityAddAnimationForKey(
        light->lightRef().get(), loaded, makeChannel(loaded, "zFar").get(), "loaded"_hb);

    auto animation = HBCast<HCKeyframeAnimation>(light->animationForKey("loaded"_hb));
    ASSERT_TRUE(animation);
    // The keys at 0, 1 and 2 seconds come back as fractions of the duration of 2.
    EXPECT_EQ(animation->keyTimes, (std::vector<double>{0, 0.5, 1}));
    EXPECT_EQ(animation->duration, 2);
    EXPECT_TRUE(HBEqual(animation->keyPath, "zFar"_hb));

    auto copy = light->copy();
    auto other = ZDRNodeCreate();
    ZDRNodeSetLight(other, copy->lightRef().get());
    ZDRNodeAddChildNode(node, other);
    flush();
    auto playing = ZDRAnimationManagerGetAnimationsForObject(manager, copy->lightRef().get());
    ASSERT_TRUE(playing);
    for (auto [key, animation] : *playing)
        ZDRAnimationNodeSetStartTime(animation, start);
    // Goes on to 4 seconds, twice the duration, so repeats are compared as well. Times between the
    // keys show whether the shape of the curve was copied along with its values.
    for (double time = 0.05; time < 4; time += 0.2) {
        double shown = shownAt(time);
        EXPECT_NEAR(copy->presentationLight()->zFar(), shown, 1e-6) << time;
    }
}

TEST_F(VORAnimations, RefuseWhatCannotPlay)
{
    LogLines log;
    light->addAnimation(nullptr);
    light->addAnimation(HCBasicAnimationCreate());
    VORLookAtConstraint::lookAtConstraintWithTarget(nullptr)->addAnimation(move(0, 1));
    // One line for each refusal: no animation, no key path, and an object that can't play it.
    EXPECT_EQ(log.take().size(), 3u);
    // A path that leads nowhere gives one line by the time it has been flushed.
    add(HCBasicAnimationCreate("nothing"_hb));
    flush();
    EXPECT_EQ(log.take().size(), 1u);
}

TEST_F(VORAnimations, LetGoOfADelegateThatKeepsTheirNode)
{
    struct Keeper : HCAnimationDelegate {
        HBRef<VORNode> kept;
    };
    auto keeper = HBCreate<Keeper>();
    auto moving = VORNode::node();
    HBWeak<Keeper> weakKeeper(keeper);
    HBWeak<VORNode> weakNode(moving);
    auto parent = VORNode::nodeWithNodeRef(node);
    parent->addChildNode(moving);
    // Closes a circle: the node has the animation, that has its delegate, and the delegate keeps
    // the node. It opens only when the ended animation is forgotten.
    keeper->kept = moving;
    {
        // In a block of its own, so that the test itself doesn't keep the animation alive.
        auto animation = HCBasicAnimationCreate("position.x"_hb);
        animation->toValue = HBNumberCreate(1);
        animation->duration = 1;
        animation->delegate = keeper;
        moving->addAnimation(animation, "slide"_hb);
    }
    flush();
    frame(start);
    frame(start + 2);
    HBMainQueueRun();
    // The node leaves the tree and the test drops its references; the flush and the frame after
    // that let the runtime release its own. Then nothing but the circle could keep the two alive.
    moving->removeFromParentNode();
    keeper = nullptr;
    moving = nullptr;
    flush();
    frame(start + 3);
    EXPECT_FALSE(weakKeeper.get());
    EXPECT_FALSE(weakNode.get());
}

// Their paths begin at the slot, and its owner doesn't know them.
TEST_F(VORAnimations, OfTextureSlotsAreCopiedWithTheOwner)
{
    auto fade = [](double from) {
        auto animation = HCBasicAnimationCreate("intensity"_hb);
        animation->fromValue = HBNumberCreate(from);
        animation->toValue = HBNumberCreate(1);
        animation->duration = 1;
        return animation;
    };
    // Copies are made once before the animations are flushed and once while they play.
    for (bool isPlaying : {false, true}) {
        auto material = VORMaterial::material();
        auto original = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0));
        original->geometry()->setFirstMaterial(material);
        VORNode::nodeWithNodeRef(node)->addChildNode(original);
        material->specular()->addAnimation(fade(0.5), "fade"_hb);
        light->gobo()->addAnimation(fade(0), "fade"_hb);
        light->addAnimation(move(0, 10), "move"_hb);
        if (isPlaying)
            flush();
        auto other = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0));
        auto copy = material->copy();
        other->geometry()->setFirstMaterial(copy);
        other->setLight(light->copy());
        VORNode::nodeWithNodeRef(node)->addChildNode(other);
        VORTransaction::flush();
        frame(HBClockNow() + 0.5);
        auto lamp = other->light();
        // The copies' exact start isn't known here, so the frame aims at about half a second. A
        // tolerance of 0.2 at 0.5 a second, 0.4 at 1 a second and 4 at 10 a second each stand for
        // 0.4 seconds.
        EXPECT_NEAR(copy->specular()->presentationMaterialProperty()->intensity(), 0.75, 0.2);
        // The diffuse slot has no animation, so one copied to the wrong slot would show here.
        EXPECT_EQ(copy->diffuse()->presentationMaterialProperty()->intensity(), 1);
        EXPECT_NEAR(lamp->gobo()->presentationMaterialProperty()->intensity(), 0.5, 0.4);
        EXPECT_NEAR(lamp->presentationLight()->zFar(), 5, 4);
        // Clears the light for the second round, in which it is used again.
        light->removeAllAnimations();
    }
}

// In the runtime a slot and its owner are one object.
TEST_F(VORAnimations, OfTextureSlotsAndOwnersAreKeptApart)
{
    auto material = VORMaterial::material();
    auto box = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0));
    box->geometry()->setFirstMaterial(material);
    VORNode::nodeWithNodeRef(node)->addChildNode(box);
    auto start = [](const HBRef<VORAnimatable>& object, HBString* path, HBString* key) {
        auto animation = HCBasicAnimationCreate(path);
        animation->fromValue = animation->toValue = HBNumberCreate(0.25);
        animation->duration = 10000;
        // Fading in as long as it lasts, an animation has no influence at its beginning. The first
        // frame therefore shows shininess as it was.
        animation->fadeInDuration = 10000;
        animation->commitsOnCompletion = true;
        object->addAnimation(animation, key);
    };
    start(material, "shininess"_hb, "of the owner"_hb);
    // Owner and slot begin with separate flushes, and the copies below are taken only after both.
    flush();
    start(material->specular(), "intensity"_hb, "of the slot"_hb);
    flush();
    // The third is a copy of a copy, so what is copied has to be complete enough to be copied
    // again.
    HBRef<VORMaterial> materials[] = {material, material->copy(), material->copy()->copy()};
    for (const auto& copy : {materials[1], materials[2]}) {
        auto other = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0));
        other->geometry()->setFirstMaterial(copy);
        VORNode::nodeWithNodeRef(node)->addChildNode(other);
    }
    flush();
    double rest = material->shininess(), begin = HBClockNow();
    frame(begin);
    for (const auto& each : materials) { // nothing has any influence yet
        auto shown = HBCast<VORMaterial>(each->presentationInstance());
        EXPECT_NEAR(shown->shininess(), rest, 0.1);
    }
    // All have ended after 10000 seconds. The main queue then commits 0.25 to the owner and to the
    // slot, and each forgets its own animation.
    frame(begin + 20000);
    HBMainQueueRun();
    for (const auto& each : materials) {
        EXPECT_EQ(each->shininess(), 0.25);
        EXPECT_EQ(each->specular()->intensity(), 0.25);
        EXPECT_TRUE(each->animationKeys().isEmpty());
        EXPECT_TRUE(each->specular()->animationKeys().isEmpty());
    }
}

TEST_F(VORAnimations, OfTextureSlotsAndOwnersMayHaveOneKey)
{
    auto hold = [](HBString* path, double value) {
        auto animation = HCBasicAnimationCreate(path);
        animation->fromValue = animation->toValue = HBNumberCreate(value);
        animation->duration = 10;
        animation->usesSceneTimeBase = true;
        return animation;
    };
    auto world = VORScene::scene();
    auto addBox = [&](const HBRef<VORMaterial>& material) {
        auto box = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0));
        box->geometry()->setFirstMaterial(material);
        world->rootNode()->addChildNode(box);
        return material;
    };
    auto material = addBox(VORMaterial::material());
    // The value that shows when no animation touches shininess, for the expectations below.
    double rest = material->shininess();
    material->addAnimation(hold("shininess"_hb, 0.25), "key"_hb);
    material->diffuse()->addAnimation(hold("intensity"_hb, 0.5), "key"_hb);
    // Older files have it so when it was added to the slot.
    material->addAnimation(hold("specular.intensity"_hb, 0.5), "older"_hb);
    auto copy = addBox(material->copy());

    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "boxes.zdr");
    ASSERT_TRUE(world->writeToURL(
        url, HBDictionaryCreate({{VORSceneSourceFormat, VORSceneSourceFormatZDR}})));
    auto opened = VORScene::sceneWithURL(url);
    ASSERT_TRUE(opened);
    auto read = opened->rootNode()->childNodes().at(0)->geometry()->firstMaterial();
    EXPECT_EQ(read->animationKeys().count(), 2);             // without that of the diffuse slot
    EXPECT_EQ(read->specular()->animationKeys().count(), 1); // the slot copies it, too
    auto copyOfRead = addBox(read->copy());
    // The same steps run on the original, its copy, the material from the file and a copy of that
    // one.
    for (const auto& each : {material, copy, read, copyOfRead}) {
        auto expect = [&](double shininess, double diffuse, double specular = 0.5) {
            VORTransaction::flush();
            // The material from the file belongs to the opened scene and the others to world, so
            // the scene to play is taken from the material itself.
            auto core = each->sceneRef();
            ZDREntityLockScene lock(core);
            ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(core));
            ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(core), start, 5);
            auto shown = HBCast<VORMaterial>(each->presentationInstance());
            EXPECT_NEAR(shown->shininess(), shininess, 1e-6);
            EXPECT_EQ(each->diffuse()->presentationMaterialProperty()->intensity(), diffuse);
            EXPECT_EQ(each->specular()->presentationMaterialProperty()->intensity(), specular);
        };
        expect(0.25, 0.5);
        // Owner and slot use the same key here. Removing it from the slot leaves the owner's
        // shininess at 0.25, and further down removing it from the owner leaves the slot's 0.75.
        each->diffuse()->removeAnimationForKey("key"_hb);
        expect(0.25, 1);
        each->diffuse()->addAnimation(hold("intensity"_hb, 0.75), "key"_hb);
        each->removeAnimationForKey("key"_hb);
        expect(rest, 0.75);
        each->diffuse()->removeAllAnimations();
        expect(rest, 1);
        // In what came from the file, the older animation of the specular slot belongs to the slot
        // and can be removed there. For the other two it belongs to the material.
        if (each == read || each == copyOfRead) {
            EXPECT_EQ(each->specular()->animationKeys().count(), 1);
            each->specular()->removeAnimationForKey("older"_hb);
            expect(rest, 1, 1);
        }
        each->addAnimation(hold("shininess"_hb, 0.25), "key"_hb);
        each->diffuse()->addAnimation(hold("intensity"_hb, 0.5), "key"_hb);
        each->removeAllAnimations();
        // Clearing the owner ends its shininess, and the specular intensity is back at 1 in all
        // four cases. The diffuse slot keeps the animation that it was given itself.
        expect(rest, 0.5, 1);
        EXPECT_EQ(each->diffuse()->animationKeys().count(), 1);
    }
}

// Materials on boxes, with GLSL that has a number and a picture.
struct VORUniformAnimations : VORAnimations {
    HBRef<VORMaterial> addMaterial(HBRef<VORMaterial> material = nullptr)
    {
        // A material that is passed in, such as a copy, keeps its own modifiers and is only put on
        // a box in the scene. It is returned so that the call can wrap the copy.
        if (!material) {
            material = VORMaterial::material();
            material->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface,
                "uniform float level;\nuniform sampler2D mask;\n"
                "_surface.diffuse *= level * texture2D(mask, _surface.maskTexcoord);"_hb}}));
        }
        auto box = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0));
        box->geometry()->setFirstMaterial(material);
        VORNode::nodeWithNodeRef(node)->addChildNode(box);
        return material;
    }
    static HBRef<HCBasicAnimation> holdAt(HBString* path, const HBRef<HBObject>& value)
    {
        auto animation = HCBasicAnimationCreate(path);
        animation->fromValue = animation->toValue = value;
        animation->duration = 1000;
        return animation;
    }
};

TEST_F(VORUniformAnimations, StayWithThePictureThatASamplerShows)
{
    auto first = addMaterial(), second = addMaterial();
    auto mask = VORMaterialProperty::materialPropertyWithContents(HGColorCreate(1, 0, 0));
    auto next = VORMaterialProperty::materialPropertyWithContents(nullptr);
    first->setValue(mask, "mask"_hb);
    mask->addAnimation(holdAt("intensity"_hb, HBNumberCreate(0.5)), "key"_hb);
    auto intensity = [this](const HBRef<VORMaterialProperty>& property) {
        VORTransaction::flush();
        // A second after the present is well within the 1000 seconds of holdAt, so its animations
        // are playing.
        frame(HBClockNow() + 1);
        return property->presentationMaterialProperty()->intensity();
    };
    EXPECT_EQ(intensity(mask), 0.5);
    auto copy = addMaterial(first->copy());
    // The copy has a property of its own under that name, and the animation has to be on it as
    // well.
    EXPECT_EQ(intensity(HBCast<VORMaterialProperty>(copy->valueForKey("mask"_hb))), 0.5);
    {
        VORTransactionScope scope;
        VORTransaction::setAnimationDuration(1000);
        mask->setColor(HGColorCreate(1, 1, 0));
    }
    // The sampler gets another picture while intensity and colour of the first are animated. Both
    // belong to the mask and not to the name of the uniform, so the new one shows an intensity of
    // 1 and no red.
    first->setValue(next, "mask"_hb);
    EXPECT_EQ(intensity(next), 1);
    EXPECT_EQ(next->presentationMaterialProperty()->color()->red, 0); // nor does its colour stay
    second->setValue(mask, "mask"_hb);
    // The animation has stayed with the mask and plays on in the second material.
    EXPECT_EQ(intensity(mask), 0.5);
    mask->removeAllAnimations();
    EXPECT_EQ(intensity(mask), 1);
}

TEST_F(VORUniformAnimations, CommitWhatTheMaterialShows)
{
    auto material = addMaterial();
    auto mask = VORMaterialProperty::materialPropertyWithContents(nullptr);
    material->setValue(mask, "mask"_hb);
    material->setValue(1, "level"_hb);
    auto half = HBNumberCreate(0.5f);
    auto red = HGColorCreate(1, 0, 0);
    // The three paths lead to different places: a colour that ends up in the diffuse slot, a plain
    // uniform, and a property behind a sampler. Each commit has to find its own way back to the
    // public object.
    for (auto [path, value] : std::initializer_list<std::pair<HBString*, HBRef<HBObject>>>{
             {"color"_hb, red}, {"level"_hb, half}, {"mask.intensity"_hb, half}}) {
        auto animation = holdAt(path, value);
        animation->commitsOnCompletion = true;
        material->addAnimation(animation, path);
    }
    VORTransaction::flush();
    // 2000 seconds are beyond the 1000 of holdAt, so all three have ended and commit when the main
    // queue runs.
    frame(HBClockNow() + 2000);
    HBMainQueueRun();
    EXPECT_TRUE(HBEqual(material->diffuse()->color(), red));
    EXPECT_TRUE(HBEqual(material->valueForKey("level"_hb), half));
    EXPECT_EQ(mask->intensity(), 0.5);
}

TEST_F(VORAnimations, ReadAndWriteWhatATargetHolds)
{
    LogLines log;
    auto core = VORMaterial::material()->materialRef();
    auto pixel = HGImageCreate({.width = 1, .height = 1, .bytesPerRow = 4}, "\0\0\0\xff", 4);
    std::pair<HBString*, HBRef<HBObject>> cases[] = {
        {"diffuse.intensity"_hb, HBNumberCreate(0.5f)},
        {"diffuse.color"_hb, HGColorCreate(0.25, 0.5, 0.75)},
        {"diffuse.texture.image"_hb, VORMaterialProperty::copyZDRImageFromImage(pixel)},
    };
    for (auto& [path, value] : cases) {
        auto channel = ZDRCreateAnimationChannelWithObjectAndPath(core, path);
        ASSERT_TRUE(channel) << path->text();
        const ZDRModelTarget* target = ZDRAnimationChannelGetTarget(channel);
        VORAnimationTargetSetValue(target, value);
        EXPECT_TRUE(HBEqual(VORAnimationTargetGetValue(target), value)) << path->text();
        // A light fits none of these targets. Writing it has to leave the former value in place,
        // without a word in the log.
        VORAnimationTargetSetValue(target, light);
        EXPECT_TRUE(HBEqual(VORAnimationTargetGetValue(target), value)) << path->text();
    }
    EXPECT_EQ(VORAnimationTargetGetValue(nullptr), nullptr);
    EXPECT_EQ(log.take(), std::vector<std::string>());
}

TEST_F(VORAnimations, KeepTheirKeysInFiles)
{
    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "top.zdr");
    auto scene = VORScene::scene();
    auto top = VORNode::node();
    top->setName("top"_hb);
    scene->rootNode()->addChildNode(top);
    auto spin = HCBasicAnimationCreate("position.x"_hb);
    spin->fromValue = HBNumberCreate(0);
    spin->toValue = HBNumberCreate(10);
    spin->duration = 10;
    scene->addSceneAnimation(spin, "spin"_hb, top);
    // Without a key, the animation gets one made up for it, which the file replaces by a name of
    // the kind checked below.
    scene->addSceneAnimation(spin, nullptr, scene->rootNode());
    ASSERT_TRUE(scene->writeToURL(
        url, HBDictionaryCreate({{VORSceneSourceFormat, VORSceneSourceFormatZDR}})));

    scene = VORScene::sceneWithURL(url);
    ASSERT_TRUE(scene);
    top = scene->rootNode()->childNodeWithName("top"_hb);
    auto core = scene->sceneRef();
    auto placeAt = [&](double time) {
        ZDREntityLockScene lock(core);
        ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(core));
        // Only the scene time given here moves the animation, so going from 0 to 10 in 10 seconds
        // puts x at 2 for time 2. start is still 0 in this test.
        ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(core), start, time);
        return top->presentationNode()->position().x;
    };
    // Not the address in the key that it had got.
    auto keys = scene->rootNode()->animationKeys();
    ASSERT_EQ(keys.count(), 1);
    EXPECT_TRUE(keys.at(0)->hasPrefix("unnamed animation #")) << keys.at(0)->text();
    EXPECT_NEAR(placeAt(2), 2, 1e-6);
    top->pauseAnimationForKey("spin"_hb);
    // Paused at 2, the animation must stay there although the scene's time moves on to 5. That
    // also shows that the key from the file is one it can be paused by.
    EXPECT_NEAR(placeAt(5), 2, 1e-6);
}
