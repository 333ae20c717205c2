/*
 * Checks how animation groups are archived, read back, searched and copied, and how a channel
 * finds the object and property that it animates. Groups hold channels and sub groups, and a
 * channel pairs an animation with a target path. The archive tests send a group or a handmade
 * dictionary through ZDRInitWithPropertyList and look at what has survived. The channel tests
 * resolve paths from a root object, from an owner or from the entries of a library.
 */
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"

#include "LogLines.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

#include <gtest/gtest.h>

#include <cmath>

// A null path leaves the channel without a target path, which the archive test needs for a channel
// that can't be read back.
static HBRef<ZDRAnimationChannel> channelOf(ZDRAnimation* animation, const char* path)
{
    auto channel = ZDRAnimationChannelCreate();
    ZDRAnimationChannelSetAnimation(channel, animation);
    if (path) {
        ZDRAnimationChannelSetTargetPath(
            channel, ZDRCreatePathComponentsFromString(HBStringCreate(path).get()).get());
    }
    return channel;
}

// The two keys get no times or values. The tests here need just a controller that can be archived
// and counted.
static HBRef<ZDRKeyframedAnimation> createKeyframed()
{
    auto animation = ZDRKeyframedAnimationCreate();
    ZDRKeyframedAnimationSetController(animation,
        ZDRKeyframeControllerCreateWithCapacity(2, kZDRBaseTypeFloat, false, false, false, false)
            .get());
    return animation;
}

static HBRef<HBObject> archive(HBObject* object)
{
    return ZDRCopyPropertyList(object, nullptr, nullptr, nullptr);
}

TEST(ZDRAnimationGroup, ArchivesTheMembersThatCanBeRead)
{
    auto group = ZDRAnimationGroupCreate();
    ZDRAnimationSetRepeatCount(group, 2.5f);
    ZDRAnimationSetAutoreverses(group, true);
    ZDRAnimationGroupAppendAnimationChannel(
        group, channelOf(ZDRSimpleAnimationCreate().get(), "alpha").get());
    ZDRAnimationGroupAppendAnimationChannel(
        group, channelOf(createKeyframed().get(), "a.alpha").get());
    ZDRAnimationGroupAppendAnimationChannel(
        group, channelOf(createKeyframed().get(), nullptr).get());

    auto copy = ZDRAnimationGroupCreate();
    ASSERT_TRUE(ZDRInitWithPropertyList(copy, archive(group).get(), nullptr, nullptr));
    // The repeat count is archived as a whole number, so 2.5 comes back as 2.
    EXPECT_EQ(ZDRAnimationGetRepeatCount(copy), 2);
    EXPECT_TRUE(ZDRAnimationGetAutoreverses(copy));
    // Of the three channels one survives: the first holds an animation without keyframes, and the
    // last has no path.
    ASSERT_EQ(ZDRAnimationGroupGetAnimationChannelsCount(copy), 1);
    ZDRAnimationChannel* channel = ZDRAnimationGroupGetAnimationChannelAtIndex(copy, 0);
    // The path "a.alpha" was split at the dot, so its second component is the property.
    EXPECT_TRUE(HBEqual(ZDRAnimationChannelGetTargetPath(channel)->at(1), "alpha"_hb));
    auto animation = HBCast<ZDRKeyframedAnimation>(ZDRAnimationChannelGetAnimation(channel));
    ASSERT_TRUE(animation);
    EXPECT_EQ(ZDRKeyframeControllerGetKeyCount(ZDRKeyframedAnimationGetController(animation)), 2);
}

TEST(ZDRAnimationGroup, PassesOverArchivedChannelsThatLeadNowhere)
{
    auto animation = archive(createKeyframed().get());
    auto alpha = HBArrayCreate({"alpha"_hb});
    // In order: no animation, no path, a path that is a string instead of an array, an empty path,
    // a path whose component is no string, and one that is complete. The first five are skipped
    // without failing the whole group or setting an error.
    auto channels = HBArrayCreate({
        HBDictionaryCreate({{"targetPath"_hb, alpha}}).get(),
        HBDictionaryCreate({{"animation"_hb, animation}}).get(),
        HBDictionaryCreate({{"animation"_hb, animation}, {"targetPath"_hb, "alpha"_hb}}).get(),
        HBDictionaryCreate({{"animation"_hb, animation}, {"targetPath"_hb, HBArrayCreate().get()}})
            .get(),
        HBDictionaryCreate(
            {{"animation"_hb, animation}, {"targetPath"_hb, HBArrayCreate({kHBTrue}).get()}})
            .get(),
        HBDictionaryCreate({{"animation"_hb, animation}, {"targetPath"_hb, alpha}}).get(),
    });
    auto group = ZDRAnimationGroupCreate();
    HBRef<HBError> error;
    EXPECT_TRUE(ZDRInitWithPropertyList(
        group, HBDictionaryCreate({{"channels"_hb, channels}}).get(), nullptr, &error));
    EXPECT_FALSE(error);
    EXPECT_EQ(ZDRAnimationGroupGetAnimationChannelsCount(group), 1);
}

TEST(ZDRAnimationGroup, ArchivesForEverAsTheLargestNumber)
{
    // Counts beyond the range of int32_t are archived as its largest number, which is read as for
    // ever. The fraction of -1.5 is cut off towards zero, and NAN, which has no whole number,
    // becomes 0.
    struct {
        float count;
        int32_t archived;
        float read;
    } cases[] = {{INFINITY, INT32_MAX, kZDRForever}, {3e9f, INT32_MAX, kZDRForever}, {7, 7, 7},
        {-1.5f, -1, -1}, {NAN, 0, 0}};
    for (auto [count, archived, read] : cases) {
        auto group = ZDRAnimationGroupCreate();
        ZDRAnimationSetRepeatCount(group, count);
        auto list = archive(group);
        int32_t number = 0;
        HBNumberGet(HBCast<HBDictionary>(list)->get("repeatCount"_hb), &number);
        EXPECT_EQ(number, archived);
        ZDRInitWithPropertyList(group, list, nullptr, nullptr);
        EXPECT_EQ(ZDRAnimationGetRepeatCount(group), read);
    }
    auto group = ZDRAnimationGroupCreate();
    // The smallest number is read as for ever too, although no count in the cases above is
    // archived as it.
    auto list = HBDictionaryCreate({{"repeatCount"_hb, HBNumberCreate(INT32_MIN).get()}});
    ZDRInitWithPropertyList(group, list, nullptr, nullptr);
    EXPECT_EQ(ZDRAnimationGetRepeatCount(group), kZDRForever);
}

TEST(ZDRAnimationGroup, FindsAnimationsByNameInsideFirst)
{
    auto group = ZDRAnimationGroupCreate(), inner = ZDRAnimationGroupCreate();
    auto own = createKeyframed(), nested = createKeyframed();
    for (ZDRAnimation* animation : {own.get(), nested.get()})
        ZDRAnimationSetName(animation, "spin"_hb);
    ZDRAnimationGroupAppendAnimationChannel(group, channelOf(own, "alpha").get());
    EXPECT_EQ(ZDRAnimationGroupGetAnimationWithName(group, "spin"_hb), own.get());
    ZDRAnimationGroupAppendAnimationChannel(inner, channelOf(nested, "alpha").get());
    ZDRAnimationGroupAppendSubGroup(group, inner);
    // A member of a sub group is found before the group's own channel, although that was appended
    // first. Once the sub group itself bears the name, it comes before its members.
    EXPECT_EQ(ZDRAnimationGroupGetAnimationWithName(group, "spin"_hb), nested.get());
    ZDRAnimationSetName(inner, "spin"_hb);
    EXPECT_EQ(ZDRAnimationGroupGetAnimationWithName(group, "spin"_hb), inner.get());

    auto copy = HBCast<ZDRAnimationGroup>(ZDRAnimationCreateCopy(group));
    // A copy shares its sub groups with the original but has its own animations in its channels. A
    // change of a sub group therefore shows in both.
    EXPECT_EQ(ZDRAnimationGroupGetSubGroupAtIndex(copy, 0), inner.get());
    EXPECT_NE(ZDRAnimationChannelGetAnimation(ZDRAnimationGroupGetAnimationChannelAtIndex(copy, 0)),
        own.get());
}

TEST(ZDRAnimationChannel, LeadsFromItsOwnRootOrNowhere)
{
    auto owner = ZDRNodeCreate(), root = ZDRNodeCreate();
    auto channel = ZDRCreateAnimationChannelWithObjectAndPath(root, "alpha"_hb);
    EXPECT_EQ(ZDRModelTargetGetTarget(ZDRAnimationChannelGetTarget(channel)), root.get());
    // Drops the target but not the root. Computing it again leads to root, although another owner
    // is offered.
    ZDRAnimationChannelMakeRelative(channel);
    ZDRAnimationChannelComputeTargetsIfNeeded(channel, owner);
    EXPECT_EQ(ZDRModelTargetGetTarget(ZDRAnimationChannelGetTarget(channel)), root.get());
    ZDRAnimationChannelMakeRelative(channel);
    // The channel doesn't keep its root alive. With the root gone it leads nowhere, rather than to
    // the owner, whose alpha would otherwise be animated by mistake.
    root = nullptr;
    ZDRAnimationChannelComputeTargetsIfNeeded(channel, owner);
    EXPECT_EQ(ZDRAnimationChannelGetTarget(channel), nullptr);

    // Taking the root away explicitly is different from losing it: now the path starts at the
    // owner.
    ZDRAnimationChannelSetTargetRoot(channel, nullptr);
    ZDRAnimationChannelComputeTargetsIfNeeded(channel, owner);
    EXPECT_EQ(ZDRModelTargetGetTarget(ZDRAnimationChannelGetTarget(channel)), owner.get());
    EXPECT_EQ(ZDRCreateAnimationChannelWithObjectAndPath(owner, "nothing"_hb), nullptr);
}

TEST(ZDRAnimationChannel, LeadsFromAnEntryOfADocument)
{
    LogLines log;
    auto library = ZDRLibraryCreate();
    auto node = ZDRNodeCreate(), single = ZDRNodeCreate();
    ZDREntitySetID(node, "the.box"_hb);
    ZDREntitySetID(single, "b"_hb);
    ZDRLibraryAddEntry(library, node);
    ZDRLibraryAddEntry(library, single);
    auto find = [&](std::initializer_list<HBRef<HBObject>> path) {
        auto channel = ZDRAnimationChannelCreate();
        // The components are given ready made, so the dot in "the.box" stays part of the ID and
        // doesn't split it.
        ZDRAnimationChannelSetTargetPath(channel, HBArrayCreate(path).get());
        auto target = ZDRModelTargetCreateWithLibraryAndAnimationChannel(library, channel);
        return target ? ZDRModelTargetGetTarget(target) : nullptr;
    };
    EXPECT_EQ(find({"/the.box"_hb, "alpha"_hb}), node.get());
    EXPECT_EQ(find({"b"_hb, "alpha"_hb}), single.get());
    EXPECT_EQ(find({}), nullptr);
    // An ID that the library doesn't have gives no target and logs nothing. A line is written when
    // the entry is found but the rest of its path can't be followed, as with "nothing" below.
    EXPECT_EQ(find({"/another"_hb, "alpha"_hb}), nullptr);
    EXPECT_TRUE(log.take().empty());
    EXPECT_EQ(find({"/the.box"_hb, "nothing"_hb}), nullptr);
    EXPECT_TRUE(
        log.take().back().ends_with("_ZDRCreateAnimationTargetFromChannel: can't resolve a path"));
}
