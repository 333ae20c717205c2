/*
 * Declares a group as an animation that owns two ordered lists, one of channels, which pair an
 * animation with a target, and one of further groups. Because a sub-group is a group itself, the
 * lists make up a tree, and the name search and the archives go through it recursively. The
 * functions come in two matching sets, one for each list, and change the group in place.
 */
#pragma once

#include "ZandorRuntime/Animation/ZDRAnimation.h"

struct ZDRAnimationChannel;

extern HBClass kZDRAnimationGroupContextClass;

// Animations that play together, timed inside the group's own time. Without a duration a group
// never ends.
struct ZDRAnimationGroup : ZDRAnimation {
    static constexpr HBClass& kClass = kZDRAnimationGroupContextClass;

    // Both arrays exist from creation on and are used everywhere without a null check, so they may
    // be emptied but must not be set to null.
    HBRef<HBMutableArray> subGroups = HBMutableArrayCreate();
    HBRef<HBMutableArray> channels = HBMutableArrayCreate();
};

uint32_t ZDRAnimationGroupGetTypeID();
HBRef<ZDRAnimationGroup> ZDRAnimationGroupCreate();

// The live list of the group, which follows later changes.
HBArray* ZDRAnimationGroupGetAnimationChannels(const ZDRAnimationGroup* group);
int64_t ZDRAnimationGroupGetAnimationChannelsCount(const ZDRAnimationGroup* group);
ZDRAnimationChannel* ZDRAnimationGroupGetAnimationChannelAtIndex(
    const ZDRAnimationGroup* group, int64_t index); // null outside
int64_t ZDRAnimationGroupGetIndexOfAnimationChannel(
    const ZDRAnimationGroup* group, const ZDRAnimationChannel* channel); // -1 when absent
void ZDRAnimationGroupAppendAnimationChannel(
    ZDRAnimationGroup* group, ZDRAnimationChannel* channel);
// All entries must be channels. Only an assertion checks this.
void ZDRAnimationGroupAppendAnimationChannels(ZDRAnimationGroup* group, const HBArray* channels);
void ZDRAnimationGroupInsertAnimationChannelAtIndex(
    ZDRAnimationGroup* group, ZDRAnimationChannel* channel, int64_t index);
void ZDRAnimationGroupReplaceAnimationChannelAtIndex(
    ZDRAnimationGroup* group, int64_t index, ZDRAnimationChannel* channel);
void ZDRAnimationGroupRemoveAnimationChannelAtIndex(ZDRAnimationGroup* group, int64_t index);
// Finds the channel by identity, not by equal contents.
void ZDRAnimationGroupRemoveAnimationChannel(
    ZDRAnimationGroup* group, const ZDRAnimationChannel* channel);
void ZDRAnimationGroupRemoveAllAnimationChannels(ZDRAnimationGroup* group);

HBArray* ZDRAnimationGroupGetSubGroups(const ZDRAnimationGroup* group);
int64_t ZDRAnimationGroupGetSubGroupsCount(const ZDRAnimationGroup* group);
ZDRAnimationGroup* ZDRAnimationGroupGetSubGroupAtIndex(
    const ZDRAnimationGroup* group, int64_t index);
int64_t ZDRAnimationGroupGetIndexOfSubGroup(
    const ZDRAnimationGroup* group, const ZDRAnimationGroup* subGroup);
void ZDRAnimationGroupAppendSubGroup(ZDRAnimationGroup* group, ZDRAnimationGroup* subGroup);
// Adds the groups themselves and no copies, so they may have several parents. A group must not
// become its own descendant.
void ZDRAnimationGroupAppendSubGroups(ZDRAnimationGroup* group, const HBArray* subGroups);
void ZDRAnimationGroupInsertSubGroupAtIndex(
    ZDRAnimationGroup* group, ZDRAnimationGroup* subGroup, int64_t index);
void ZDRAnimationGroupReplaceSubGroupAtIndex(
    ZDRAnimationGroup* group, int64_t index, ZDRAnimationGroup* subGroup);
void ZDRAnimationGroupRemoveSubGroupAtIndex(ZDRAnimationGroup* group, int64_t index);
void ZDRAnimationGroupRemoveSubGroup(ZDRAnimationGroup* group, const ZDRAnimationGroup* subGroup);
void ZDRAnimationGroupRemoveAllSubGroups(ZDRAnimationGroup* group);

// Kept as a bit in the flags of the animation, next to its other settings.
bool ZDRAnimationGroupIsAnimationClip(const ZDRAnimationGroup* group);
void ZDRAnimationGroupSetIsAnimationClip(ZDRAnimationGroup* group, bool flag);

// The group itself, one of its sub-groups or what they hold, or the animation of a channel.
ZDRAnimation* ZDRAnimationGroupGetAnimationWithName(ZDRAnimationGroup* group, const HBString* name);

// The channels are copied with their animations, the sub-groups are shared.
void ZDRAnimationGroupCopy(const ZDRAnimationGroup* source, ZDRAnimationGroup* destination);
