#include "Host/Base/HBRandom.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRAnimationManagerInternal.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDRLibrary.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

// Writing. An archive holds animations apart from what they drive, and its reader resolves their
// paths from the scene: each must begin with the entity that it starts at.

static HBObject* findEntry(ZDRLibrary* library, HBString* identifier)
{
    HBObject* entry = ZDRLibraryGetEntryWithUniqueID(library, identifier);
    return entry ? entry : ZDRLibraryGetEntryWithDocumentID(library, identifier);
}

// An ID under which the reader finds this entity. Copied nodes share theirs.
static HBString* makeIDUnique(ZDREntity* entity, ZDRLibrary* library)
{
    HBString* identifier = ZDREntityGetID(entity);
    HBObject* known = identifier ? findEntry(library, identifier) : nullptr;
    if (!identifier || (known && known != entity))
        ZDREntitySetID(entity, HBCreateRandomIdentifier().get());
    return ZDREntityGetID(entity);
}

namespace {

// Writes copies, since the same paths go on working in the running scene.
struct AnimationArchiver {
    ZDRLibrary* library;
    HBObject* owner;

    HBRef<HBArray> createPath(const ZDRAnimationChannel* channel) const;
    HBRef<ZDRAnimationChannel> createChannel(
        const ZDRAnimationChannel* channel, ZDRAnimation* animation) const;
    HBRef<ZDRAnimationGroup> createGroup(ZDRAnimationGroup* group) const;
    void add(const ZDRAnimationNode* node) const;
};

} // namespace

HBRef<HBArray> AnimationArchiver::createPath(const ZDRAnimationChannel* channel) const
{
    HBArray* path = channel->targetPath;
    auto root = ZDRAnimationChannelGetTargetRoot(channel);
    if (channel->hasTargetRoot && !root)
        return nullptr; // it has gone, and the path leads nowhere
    auto entity = HBCast<ZDREntity>(root ? root.get() : owner);
    bool hasRoot = false;
    if (path)
        ZDRModelDescriptionResolveRootComponentInPath(path, nullptr, nullptr, &hasRoot);
    if (!path || hasRoot || !entity)
        return path;
    auto rooted = HBMutableArrayCreate();
    rooted->append(HBStringCreate("/" + std::string(makeIDUnique(entity, library)->text())));
    rooted->appendArray(path);
    return rooted;
}

HBRef<ZDRAnimationChannel> AnimationArchiver::createChannel(
    const ZDRAnimationChannel* channel, ZDRAnimation* animation) const
{
    auto copy = ZDRAnimationChannelCreate();
    ZDRAnimationChannelSetTargetPath(copy, createPath(channel).get());
    ZDRAnimationChannelSetAnimation(copy, animation);
    return copy;
}

HBRef<ZDRAnimationGroup> AnimationArchiver::createGroup(ZDRAnimationGroup* group) const
{
    auto copy = HBCast<ZDRAnimationGroup>(ZDRAnimationCreateCopy(group));
    ZDRAnimationGroupRemoveAllAnimationChannels(copy);
    ZDRAnimationGroupRemoveAllSubGroups(copy);
    for (HBObject* member : *group->channels) {
        auto channel = static_cast<ZDRAnimationChannel*>(member);
        copy->channels->append(createChannel(channel, channel->animation));
    }
    for (HBObject* subGroup : *group->subGroups)
        copy->subGroups->append(createGroup(static_cast<ZDRAnimationGroup*>(subGroup)));
    return copy;
}

void AnimationArchiver::add(const ZDRAnimationNode* node) const
{
    ZDRAnimation* animation = node->animation;
    if (auto group = HBCast<ZDRAnimationGroup>(animation)) {
        ZDRLibraryAddEntry(library, createGroup(group).get());
    } else if (HBCast<ZDRKeyframedAnimation>(animation) && node->channel) {
        auto wrapper = ZDRAnimationGroupCreate();
        wrapper->channels->append(createChannel(node->channel, animation));
        ZDRLibraryAddEntry(library, wrapper.get());
    } else {
        ZDRLibraryAddEntry(library, animation);
    }
}

void ZDRAnimationManagerFillLibraryForSerialization(
    HBObject* object, ZDRLibrary* library, HBDictionary*)
{
    auto manager = static_cast<ZDRAnimationManager*>(object);
    for (auto [owner, animated] : manager->animatedObjects) {
        for (auto [key, node] : animated.nodes) {
            if (ZDRAnimationGetIsSceneTimeBased(node->animation))
                AnimationArchiver{library, owner}.add(node);
        }
    }
}

// Reading

static ZDRNode* findCommonAncestor(ZDRNode* a, ZDRNode* b)
{
    for (; b; b = ZDRNodeGetParent(b)) {
        for (ZDRNode* ancestor = a; ancestor; ancestor = ZDRNodeGetParent(ancestor)) {
            if (ancestor == b)
                return b;
        }
    }
    ZDRLogErr("_resolveAnimationGroupTargets - can't find common ancessor");
    return nullptr;
}

namespace {

// The object that all channels of a group have in common: a node above all theirs, or the one thing
// that they all drive.
struct CommonRoot {
    HBObject* root = nullptr;
    bool allAreNodes = true;
    bool exists = true;

    void add(HBObject* other);
};

} // namespace

void CommonRoot::add(HBObject* other)
{
    auto node = HBCast<ZDRNode>(other);
    if (node && allAreNodes) {
        root = root ? findCommonAncestor(static_cast<ZDRNode*>(root), node) : node;
        exists &= root != nullptr;
        return;
    }
    if (root && root != other)
        exists = false;
    allAreNodes = false;
    root = other;
}

// Also finds the targets of the channels.
static HBObject* findCommonRoot(ZDRAnimationGroup* group, ZDRScene* scene, ZDRLibrary* library)
{
    CommonRoot common;
    for (HBObject* member : *group->channels) {
        auto channel = static_cast<ZDRAnimationChannel*>(member);
        if (!channel->targetPath)
            continue;
        common.add(
            ZDRModelDescriptionResolveRootComponentInPath(channel->targetPath, scene, library));
        ZDRModelInfo place =
            ZDRHBTypeGetModelInfoAtSplittedPath(scene, channel->targetPath, library, true);
        if (place.address) {
            ZDRAnimationChannelSetTarget(
                channel, ZDRModelTargetCreateWithModelDescription(&place).get());
        }
    }
    for (HBObject* subGroup : *group->subGroups)
        common.add(findCommonRoot(static_cast<ZDRAnimationGroup*>(subGroup), scene, library));
    return common.exists ? common.root : nullptr;
}

void ZDRAnimationManagerAddAnimationGroupToSceneForKey(ZDRAnimationManager*,
    ZDRAnimationGroup* group, ZDRScene* scene, ZDRLibrary* library, HBString* key)
{
    auto entity = HBCast<ZDREntity>(findCommonRoot(group, scene, library));
    if (!entity)
        entity = ZDRSceneGetRootNode(scene);
    if (entity)
        ZDREntityAddAnimationForKey(entity, group, nullptr, key);
}
