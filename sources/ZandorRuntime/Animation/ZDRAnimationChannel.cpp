/*
 * Resolves a channel's key path into the model target its animation drives, and converts channels
 * to and from property lists. A target is found at once when a channel is made for an object and a
 * path, or later by ZDRAnimationChannelComputeTargetsIfNeeded, which starts from the channel's own
 * root or the object it is given. A target once found stays until it is set anew or
 * ZDRAnimationChannelMakeRelative drops it, so a new path or root alone doesn't move it. Both of
 * those functions also reach the channels of a group that the channel plays.
 */
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"

#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

#include <algorithm>

// Archives

static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto channel = static_cast<ZDRAnimationChannel*>(object);
    auto list = HBMutableDictionaryCreate();
    // A missing path is only logged and a missing animation is left out without a word, so a list
    // comes back either way. initWithPropertyList refuses a list that lacks one of the two keys.
    if (channel->targetPath)
        list->set("targetPath"_hb, channel->targetPath);
    else
        ZDRLogErr("_ZDRAnimationChannelCopyPropertyList - no target path");
    if (channel->animation) {
        list->set("animation"_hb, ZDRCopyPropertyList(channel->animation, library, options, error));
    }
    return list;
}

static bool isPath(const HBArray* path)
{
    // The count matters because all_of is true for an empty array, which would then pass as a
    // path.
    return path && path->count() && std::all_of(path->begin(), path->end(), [](HBObject* word) {
        return HBCast<HBString>(word) != nullptr;
    });
}

static bool failWithout(std::string_view key, HBObject* list, HBRef<HBError>* error)
{
    return ZDRFailAsMalformed(
        error, "Could not deserialize an animation: %s not found in %@", key, list);
}

static bool initWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary* options, HBRef<HBError>* error)
{
    auto channel = static_cast<ZDRAnimationChannel*>(object);
    auto list = HBCast<HBDictionary>(value);
    // A value that isn't a dictionary gives a null path, so it fails just below as a missing
    // targetPath and list is not used after that.
    auto path = list ? list->get<HBArray>("targetPath"_hb) : nullptr;
    if (!isPath(path))
        return failWithout("targetPath", value, error);
    channel->targetPath = path;
    HBObject* archived = list->get("animation"_hb);
    if (!archived)
        return failWithout("animation", value, error);
    auto animation = ZDRKeyframedAnimationCreate();
    if (!ZDRInitWithPropertyList(animation, archived, options, nullptr)) {
        ZDRLogErr("Could not deserialize an animation");
        return false;
    }
    // Set only once the animation has been read, so a failure above leaves the channel with the
    // new path but the animation it had before.
    channel->animation = animation;
    return true;
}

static constexpr ZDRProtocolWords protocols{
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
};

constinit HBClass kZDRAnimationChannelContextClass{
    .name = "ZDRAnimationChannel",
    .create = HBCreateInstance<ZDRAnimationChannel>,
    .protocols = &protocols,
};

uint32_t ZDRAnimationChannelGetTypeID()
{
    return ZDRTypeRegister(kZDRAnimationChannelContextClass);
}

HBRef<ZDRAnimationChannel> ZDRAnimationChannelCreate()
{
    return HBCreate<ZDRAnimationChannel>();
}

HBRef<ZDRAnimationChannel> ZDRAnimationChannelCreateCopy(const ZDRAnimationChannel* channel)
{
    // Only the path and a copy of the animation carry over. The copy has no root, target or sid,
    // so its path starts at the object passed when its target is computed.
    auto copy = ZDRAnimationChannelCreate();
    copy->targetPath = channel->targetPath;
    if (channel->animation)
        copy->animation = ZDRAnimationCreateCopy(channel->animation);
    return copy;
}

// Members

ZDRAnimation* ZDRAnimationChannelGetAnimation(const ZDRAnimationChannel* channel)
{
    return channel->animation;
}

void ZDRAnimationChannelSetAnimation(ZDRAnimationChannel* channel, ZDRAnimation* animation)
{
    channel->animation = animation;
}

HBArray* ZDRAnimationChannelGetTargetPath(const ZDRAnimationChannel* channel)
{
    return channel->targetPath;
}

void ZDRAnimationChannelSetTargetPath(ZDRAnimationChannel* channel, HBArray* path)
{
    channel->targetPath = path;
}

HBRef<HBObject> ZDRAnimationChannelGetTargetRoot(const ZDRAnimationChannel* channel)
{
    return channel->targetRoot.get();
}

void ZDRAnimationChannelSetTargetRoot(ZDRAnimationChannel* channel, HBObject* root)
{
    channel->targetRoot = root;
    // A weak root reads as null both when none was set and when it has gone. The flag keeps the
    // two apart, so that computeTarget doesn't fall back to another object for a root that has
    // died.
    channel->hasTargetRoot = root != nullptr;
}

ZDRModelTarget* ZDRAnimationChannelGetTarget(const ZDRAnimationChannel* channel)
{
    return channel->target;
}

void ZDRAnimationChannelSetTarget(ZDRAnimationChannel* channel, ZDRModelTarget* target)
{
    channel->target = target;
}

HBString* ZDRAnimationChannelGetSID(const ZDRAnimationChannel* channel)
{
    return channel->sid;
}

void ZDRAnimationChannelSetSID(ZDRAnimationChannel* channel, HBString* sid)
{
    channel->sid = sid;
}

// Targets

template <class Block> static void applyToChannels(const ZDRAnimationGroup* group, Block&& block)
{
    // The group's own channels come first, then those of its subgroups, to any depth.
    for (ZDRAnimationChannel* member : HBEach<ZDRAnimationChannel>(group->channels))
        block(member);
    for (ZDRAnimationGroup* subGroup : HBEach<ZDRAnimationGroup>(group->subGroups))
        applyToChannels(subGroup, block);
}

// The channel itself and, when it plays a group, all channels in there.
template <class Block> static void applyToMembers(ZDRAnimationChannel* channel, Block&& block)
{
    block(channel);
    if (auto group = HBCast<ZDRAnimationGroup>(channel->animation))
        applyToChannels(group, block);
}

static void computeTarget(ZDRAnimationChannel* channel, HBObject* root)
{
    // An existing target wins, which makes repeated calls cheap and keeps targets that were set by
    // hand. Without a path there is nothing to look up.
    if (channel->target || !channel->targetPath)
        return;
    HBRef<HBObject> start =
        channel->hasTargetRoot ? channel->targetRoot.get() : HBRef<HBObject>(root);
    ZDRModelInfo description =
        ZDRHBTypeGetModelInfoAtSplittedPath(start, channel->targetPath, nullptr, false);
    if (description.address)
        channel->target = ZDRModelTargetCreateWithModelDescription(&description);
}

void ZDRAnimationChannelComputeTargetsIfNeeded(ZDRAnimationChannel* channel, HBObject* root)
{
    applyToMembers(channel, [root](ZDRAnimationChannel* member) { computeTarget(member, root); });
}

void ZDRAnimationChannelMakeRelative(ZDRAnimationChannel* channel)
{
    // Taken once from the outer channel's animation and compared with the root of each member. The
    // strong reference keeps the owner alive during the walk.
    auto owner = channel->animation ? ZDRAnimationGetOwner(channel->animation) : nullptr;
    applyToMembers(channel, [&owner](ZDRAnimationChannel* member) {
        // A member without a path keeps its target, since computeTarget could not find it again.
        if (!member->targetPath)
            return;
        member->target = nullptr;
        // Copies of the owner share the channel, and have values of their own to drive.
        if (owner && member->targetRoot.get() == owner.get())
            ZDRAnimationChannelSetTargetRoot(member, nullptr);
    });
}

HBRef<ZDRAnimationChannel> ZDRCreateAnimationChannelWithObjectAndPath(
    HBObject* object, const HBString* keyPath)
{
    if (!object || !keyPath)
        return nullptr;
    ZDRModelInfo description = ZDRHBTypeGetModelInfoAtPath(object, keyPath);
    if (!description.address)
        return nullptr;
    auto channel = ZDRAnimationChannelCreate();
    channel->target = ZDRModelTargetCreateWithModelDescription(&description);
    channel->targetPath = ZDRCreatePathComponentsFromString(keyPath);
    // The root is kept beside the finished target, so that the path can be resolved from the same
    // object if the target is dropped later.
    ZDRAnimationChannelSetTargetRoot(channel, object);
    return channel;
}

HBRef<ZDRModelTarget> ZDRModelTargetCreateWithLibraryAndAnimationChannel(
    ZDRLibrary* library, ZDRAnimationChannel* channel)
{
    const HBArray* path = channel->targetPath;
    auto first = path ? path->at<HBString>(0) : nullptr;
    if (!first)
        return nullptr;
    // Drops the leading character, so "/cube" looks up "cube". A word of a single character is
    // used whole, which avoids an empty identifier.
    std::string_view identifier = first->text().substr(first->length() >= 2 ? 1 : 0);
    HBObject* entry = ZDRLibraryGetEntryWithDocumentID(library, HBStringCreate(identifier).get());
    if (!entry)
        return nullptr;
    // The first word has served to find the entry, so ["/cube", "opacity"] goes on from that entry
    // with ["opacity"]. The copy leaves the channel's own path whole.
    auto rest = HBArrayCreateMutableCopy(path);
    rest->remove(0);
    ZDRModelInfo description = ZDRHBTypeGetModelInfoAtSplittedPath(entry, rest, library, true);
    if (!description.address) {
        ZDRLogWarn("_ZDRCreateAnimationTargetFromChannel: can't resolve a path");
        return nullptr;
    }
    return ZDRModelTargetCreateWithModelDescription(&description);
}
