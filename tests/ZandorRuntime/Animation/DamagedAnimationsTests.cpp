/*
 * Builds archived animation groups around three forms of keyframes, passes them through
 * damageEachValue and plays on a node what can still be read. The key helpers make the innermost
 * value, archiveGroup wraps it, and play adds the result, asks for frames and removes it again.
 * The node must then stand where it was put at the start, whatever the damaged list made it do.
 */
#include "DamagedLists.h"
#include "LogLines.h"
#include "ZandorRuntime/Animation/AnimatedScene.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"

static HBRef<HBObject> archiveKeys()
{
    auto controller =
        ZDRKeyframeControllerCreateWithCapacity(3, kZDRBaseTypeVector3, true, true, true, true);
    for (int i = 0; i < 3; i++) {
        ZDRVector3 value{double(i), 1, 2};
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, i, &value,
            kZDRKeyframeInterpolationCubic, nullptr, nullptr, nullptr, i, 0, 0, 0);
    }
    ZDRKeyframeControllerSetup(controller);
    return ZDRCopyPropertyList(controller, nullptr, nullptr, nullptr);
}

// Two keys as they were archived before there were typed arrays.
static HBRef<HBObject> archiveOldKeys(HBString* key, const HBRef<HBObject>& keys)
{
    return HBDictionaryCreate({{"keyframeType"_hb, HBNumberCreate(4).get()}, {key, keys}});
}

static HBRef<HBObject> archivePairs()
{
    auto vector = HBArrayCreate(
        {HBNumberCreate(1.0).get(), HBNumberCreate(2.0).get(), HBNumberCreate(3.0).get()});
    // The list is flat, a number and then a vector: 0, vector, 1, vector. Both pairs share one
    // vector object.
    return HBArrayCreate({HBNumberCreate(0).get(), vector, HBNumberCreate(1).get(), vector});
}

static HBRef<HBObject> archiveGroup(const HBRef<HBObject>& keys)
{
    auto animation = HBDictionaryCreate(
        {{"duration"_hb, HBNumberCreate(1.0).get()}, {"keyframeController"_hb, keys}});
    auto channel = HBDictionaryCreate(
        {{"animation"_hb, animation}, {"targetPath"_hb, HBArrayCreate({"translation"_hb}).get()}});
    auto member = HBDictionaryCreate({{"channels"_hb, HBArrayCreate({channel}).get()}});
    // Undamaged it lasts 1 x 2 = 2 seconds, so of the times that are played below, 0, 0.3 and 1.5
    // lie inside it and 1e9 far behind its end.
    return HBDictionaryCreate({{"subAnimations"_hb, HBArrayCreate({member}).get()},
        {"duration"_hb, HBNumberCreate(1.0).get()}, {"repeatCount"_hb, HBNumberCreate(2).get()},
        {"cumulative"_hb, HBNumberCreate(1).get()}, {"autoreverses"_hb, HBNumberCreate(0).get()}});
}

using DamagedAnimations = AnimatedScene;

TEST_F(DamagedAnimations, LeaveNothingBehind)
{
    LogLines log;
    moveTo({4, 5, 6});
    int playedCount = 0;
    auto play = [&](HBObject* list) {
        auto group = ZDRAnimationGroupCreate();
        if (!ZDRInitWithPropertyList(group, list, nullptr, nullptr))
            return;
        add(group, "damaged"_hb);
        for (double time : {0.0, 0.3, 1.5, 1e9}) {
            frame(time);
            // Counts the frames that moved the node. Without this the test would also pass if no
            // damaged list could be read.
            playedCount += !(position() == ZDRVector3{4, 5, 6});
        }
        ZDRCopyPropertyList(group, nullptr, nullptr, nullptr);
        ZDREntityRemoveAllAnimations(node);
        // Gives the removal a frame to take effect before the check.
        frame(1e9);
        ASSERT_EQ(position(), (ZDRVector3{4, 5, 6}));
        log.take();
    };
    char records[40] = {};
    for (const auto& keys : {archiveKeys(), archiveOldKeys("data"_hb, HBDataCreate(records, 40)),
             archiveOldKeys("keyframes"_hb, archivePairs())})
        damageEachValue(archiveGroup(keys).get(), play);
    EXPECT_GT(playedCount, 0);
}
