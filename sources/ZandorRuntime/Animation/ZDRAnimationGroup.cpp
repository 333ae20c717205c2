/*
 * Holds what a group adds to an animation, namely an ordered list of channels and one of
 * sub-groups, and turns both into nested dictionaries and back. Writing walks down the sub-groups
 * and leaves empty lists out, and reading takes a missing list for an empty one. A channel that
 * can't be read is dropped, while a sub-group that can't be read fails the whole tree. The
 * accessors work straight on the two arrays, so the order of calls is the order in the archive and
 * in name searches.
 */
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"

#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <cassert>

// Archives

// Channels without path or animation are left out: readers refuse them, older ones the whole scene.
static HBRef<HBArray> createChannelLists(
    const HBArray* channels, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    // Stays an empty array when no channel qualifies, never null, so that the caller can ask for
    // its count.
    auto lists = HBMutableArrayCreate();
    for (ZDRAnimationChannel* channel : HBEach<ZDRAnimationChannel>(channels)) {
        const HBArray* path = ZDRAnimationChannelGetTargetPath(channel);
        if (!path || !path->count())
            continue;
        // A channel whose animation can't be archived yields a list without "animation" and is
        // dropped alone. Its siblings are still written, so indices in the archive may differ from
        // those in the group.
        auto list = HBCast<HBDictionary>(ZDRCopyPropertyList(channel, library, options, error));
        if (list && list->contains("animation"_hb))
            lists->append(list);
    }
    return lists;
}

// Writes the animation's own settings first and then adds the two lists to the same dictionary. It
// calls itself for the sub-groups, so these must form a tree: a group that held itself, directly
// or further down, would never come to an end.
static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto group = static_cast<ZDRAnimationGroup*>(object);
    auto list = ZDRAnimationCreatePropertyList(group, library, options);
    auto channels = createChannelLists(group->channels, library, options, error);
    // The key is set only for a list with entries. The reader treats a missing key as no channels,
    // so nothing is lost.
    if (channels->count())
        list->set("channels"_hb, channels);
    auto subGroups = HBMutableArrayCreate();
    for (HBObject* subGroup : *group->subGroups)
        subGroups->append(copyPropertyList(subGroup, library, options, error));
    if (subGroups->count())
        list->set("subAnimations"_hb, subGroups);
    return list;
}

// Expects a freshly created group, because what is read is appended and nothing that the group
// already holds is cleared. When it returns false the group may be partly filled, so the caller
// has to drop it.
static bool initWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary* options, HBRef<HBError>* error)
{
    auto group = static_cast<ZDRAnimationGroup*>(object);
    auto list = HBCast<HBDictionary>(value);
    if (!list || !ZDRAnimationInitWithPropertyList(group, list, options, error)) {
        ZDRLogErr("Animation group deserialization: could not deserialize the animation");
        return false;
    }
    if (auto channels = list->get<HBArray>("channels"_hb)) {
        for (HBObject* archived : *channels) {
            auto channel = ZDRAnimationChannelCreate();
            // The null error keeps a refused channel silent. With three archived channels of which
            // the second is refused, the group ends up with two, and the third one gets index 1.
            if (ZDRInitWithPropertyList(channel, archived, options, nullptr))
                group->channels->append(channel);
        }
    }
    if (auto subGroups = list->get<HBArray>("subAnimations"_hb)) {
        for (HBObject* archived : *subGroups) {
            auto subGroup = ZDRAnimationGroupCreate();
            // A failure at any depth ends the reading of all levels above. The message is logged
            // just once, by the level whose own settings failed, since the outer ones return here
            // without logging.
            if (!initWithPropertyList(subGroup, archived, options, error))
                return false;
            group->subGroups->append(subGroup);
        }
    }
    return true;
}

// The entry through which a group is copied when it is only known as an animation. The casts are
// unchecked, so both sides must be groups.
static constexpr ZDRAnimationWords kWords{
    .copy =
        [](const ZDRAnimation* source, ZDRAnimation* destination) {
            ZDRAnimationGroupCopy(static_cast<const ZDRAnimationGroup*>(source),
                static_cast<ZDRAnimationGroup*>(destination));
        },
};

static constexpr ZDRProtocolWords protocols{
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
    .animation = &kWords,
    .joinsScenes = ZDRTrait::Yes,
};

constinit HBClass kZDRAnimationGroupContextClass{
    .name = "ZDRAnimationGroup",
    .base = &kZDRAnimationContextClass,
    .create = HBCreateInstance<ZDRAnimationGroup>,
    .protocols = &protocols,
};

uint32_t ZDRAnimationGroupGetTypeID()
{
    return ZDRTypeRegister(kZDRAnimationGroupContextClass);
}

HBRef<ZDRAnimationGroup> ZDRAnimationGroupCreate()
{
    return HBCreate<ZDRAnimationGroup>();
}

// Channels

HBArray* ZDRAnimationGroupGetAnimationChannels(const ZDRAnimationGroup* group)
{
    // This is the group's own array and not a copy: later changes to the channels show in it.
    return group->channels;
}

int64_t ZDRAnimationGroupGetAnimationChannelsCount(const ZDRAnimationGroup* group)
{
    return group->channels->count();
}

ZDRAnimationChannel* ZDRAnimationGroupGetAnimationChannelAtIndex(
    const ZDRAnimationGroup* group, int64_t index)
{
    return group->channels->at<ZDRAnimationChannel>(index);
}

int64_t ZDRAnimationGroupGetIndexOfAnimationChannel(
    const ZDRAnimationGroup* group, const ZDRAnimationChannel* channel)
{
    // Compares pointers, so a copy of a channel isn't found even if all its settings are the same.
    return group->channels->indexOfIdentical(channel);
}

void ZDRAnimationGroupAppendAnimationChannel(ZDRAnimationGroup* group, ZDRAnimationChannel* channel)
{
    group->channels->append(channel);
}

void ZDRAnimationGroupAppendAnimationChannels(ZDRAnimationGroup* group, const HBArray* channels)
{
    // The check disappears in builds with NDEBUG, so callers have to see to the types themselves.
    assert(HBArrayHoldsOnly<ZDRAnimationChannel>(channels));
    group->channels->appendArray(channels);
}

void ZDRAnimationGroupInsertAnimationChannelAtIndex(
    ZDRAnimationGroup* group, ZDRAnimationChannel* channel, int64_t index)
{
    group->channels->insert(index, channel);
}

void ZDRAnimationGroupReplaceAnimationChannelAtIndex(
    ZDRAnimationGroup* group, int64_t index, ZDRAnimationChannel* channel)
{
    group->channels->replace(index, channel);
}

void ZDRAnimationGroupRemoveAnimationChannelAtIndex(ZDRAnimationGroup* group, int64_t index)
{
    group->channels->remove(index);
}

void ZDRAnimationGroupRemoveAnimationChannel(
    ZDRAnimationGroup* group, const ZDRAnimationChannel* channel)
{
    // Goes by identity as well: an equal but distinct channel doesn't count as the one to remove.
    group->channels->remove(ZDRAnimationGroupGetIndexOfAnimationChannel(group, channel));
}

void ZDRAnimationGroupRemoveAllAnimationChannels(ZDRAnimationGroup* group)
{
    group->channels->removeAll();
}

// Sub-groups

HBArray* ZDRAnimationGroupGetSubGroups(const ZDRAnimationGroup* group)
{
    return group->subGroups;
}

int64_t ZDRAnimationGroupGetSubGroupsCount(const ZDRAnimationGroup* group)
{
    return group->subGroups->count();
}

ZDRAnimationGroup* ZDRAnimationGroupGetSubGroupAtIndex(
    const ZDRAnimationGroup* group, int64_t index)
{
    return group->subGroups->at<ZDRAnimationGroup>(index);
}

int64_t ZDRAnimationGroupGetIndexOfSubGroup(
    const ZDRAnimationGroup* group, const ZDRAnimationGroup* subGroup)
{
    return group->subGroups->indexOfIdentical(subGroup);
}

void ZDRAnimationGroupAppendSubGroup(ZDRAnimationGroup* group, ZDRAnimationGroup* subGroup)
{
    group->subGroups->append(subGroup);
}

void ZDRAnimationGroupAppendSubGroups(ZDRAnimationGroup* group, const HBArray* subGroups)
{
    assert(HBArrayHoldsOnly<ZDRAnimationGroup>(subGroups));
    // The sub-groups are shared with whoever else holds them, so a later change to one shows in
    // all its parents.
    group->subGroups->appendArray(subGroups);
}

void ZDRAnimationGroupInsertSubGroupAtIndex(
    ZDRAnimationGroup* group, ZDRAnimationGroup* subGroup, int64_t index)
{
    group->subGroups->insert(index, subGroup);
}

void ZDRAnimationGroupReplaceSubGroupAtIndex(
    ZDRAnimationGroup* group, int64_t index, ZDRAnimationGroup* subGroup)
{
    group->subGroups->replace(index, subGroup);
}

void ZDRAnimationGroupRemoveSubGroupAtIndex(ZDRAnimationGroup* group, int64_t index)
{
    group->subGroups->remove(index);
}

void ZDRAnimationGroupRemoveSubGroup(ZDRAnimationGroup* group, const ZDRAnimationGroup* subGroup)
{
    group->subGroups->remove(ZDRAnimationGroupGetIndexOfSubGroup(group, subGroup));
}

void ZDRAnimationGroupRemoveAllSubGroups(ZDRAnimationGroup* group)
{
    group->subGroups->removeAll();
}

// The whole

bool ZDRAnimationGroupIsAnimationClip(const ZDRAnimationGroup* group)
{
    return group->flags & kZDRAnimationIsClip;
}

void ZDRAnimationGroupSetIsAnimationClip(ZDRAnimationGroup* group, bool flag)
{
    // The clip mark is one bit among the animation's other flags. It is cleared first and then set
    // again if wanted, which leaves the other bits as they are. The cast is there because the
    // operators compute in int.
    group->flags =
        uint16_t((group->flags & ~kZDRAnimationIsClip) | (flag ? kZDRAnimationIsClip : 0));
}

// Goes depth first and returns the first match. Sub-groups come before the group's own channels:
// if a sub-group's channel and a channel of the group itself both hold an animation named "arm",
// the sub-group's is returned.
ZDRAnimation* ZDRAnimationGroupGetAnimationWithName(ZDRAnimationGroup* group, const HBString* name)
{
    if (ZDREqual(ZDRAnimationGetName(group), name))
        return group;
    for (ZDRAnimationGroup* subGroup : HBEach<ZDRAnimationGroup>(group->subGroups)) {
        if (auto found = ZDRAnimationGroupGetAnimationWithName(subGroup, name))
            return found;
    }
    for (ZDRAnimationChannel* channel : HBEach<ZDRAnimationChannel>(group->channels)) {
        auto animation = ZDRAnimationChannelGetAnimation(channel);
        if (animation && ZDREqual(ZDRAnimationGetName(animation), name))
            return animation;
    }
    return nullptr;
}

// Replaces only what a group adds, that is both lists and the clip mark, and leaves the other
// settings of the destination alone. Source and destination must differ, since the destination is
// emptied before the source is read.
void ZDRAnimationGroupCopy(const ZDRAnimationGroup* source, ZDRAnimationGroup* destination)
{
    ZDRAnimationGroupRemoveAllAnimationChannels(destination);
    ZDRAnimationGroupRemoveAllSubGroups(destination);
    for (ZDRAnimationChannel* channel : HBEach<ZDRAnimationChannel>(source->channels)) {
        // Each copy is appended in turn, so channels keep their indices.
        destination->channels->append(ZDRAnimationChannelCreateCopy(channel));
    }
    ZDRAnimationGroupAppendSubGroups(destination, source->subGroups);
    ZDRAnimationGroupSetIsAnimationClip(destination, ZDRAnimationGroupIsAnimationClip(source));
}
