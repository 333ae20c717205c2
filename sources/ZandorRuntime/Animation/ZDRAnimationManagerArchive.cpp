#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRAnimationManagerInternal.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Math/ZDRQuaternion.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// Writing. An archive holds animations apart from what they drive, and its reader resolves their
// paths from the scene: each must begin with the entity that it starts at.

// The entity whose value the node animates, if the path leads to that value from there.
static ZDREntity* findAnimatedEntity(const ZDRAnimationNode* node, const HBArray* path)
{
    const ZDRModelTarget* target = node && node->stack ? node->stack->target.get() : nullptr;
    HBObject* object = target ? target->target.get() : nullptr;
    if (auto transforms = HBCast<ZDRTransforms>(object))
        object = ZDRTransformsGetParent(transforms);
    auto entity = HBCast<ZDREntity>(object);
    // Sources, such as the weights of a morph, are in no scene: the path begins at their owner.
    if (!entity || HBCast<ZDRGenericSource>(object) || !path->count())
        return nullptr;
    ZDRModelInfo place = ZDRHBTypeGetModelInfoAtSplittedPath(entity, path, nullptr, false);
    return place.address == target->targetAddress ? entity : nullptr;
}

// Keys are joined number by number, but turns go the shorter way round, at an even pace. So they
// get as many keys as keep sizes within a thousandth on the way: one for each six degrees.
static std::vector<ZDRQuaternion> findKeysOfTurn(const ZDRValue* start, const ZDRValue* end)
{
    static constexpr double kLargestStep = 0.05; // of half the angle
    ZDRQuaternion from, to;
    std::memcpy(&from, ZDRValueGetBytes(start), sizeof from);
    std::memcpy(&to, ZDRValueGetBytes(end), sizeof to);
    double cosine = std::min(1.0, std::abs(ZDRQuaternionDot(from, to))); // 1 for what isn't finite
    double stepCount = std::max(std::ceil(std::acos(cosine) / kLargestStep), 1.0);
    std::vector<ZDRQuaternion> keys(size_t(stepCount) + 1);
    for (size_t i = 0; i < keys.size(); i++)
        ZDRQuaternionSlerp(from, to, &keys[i], double(i) / stepCount);
    return keys;
}

static bool isTurn(const ZDRSimpleAnimation* animation)
{
    ZDRBaseType type = ZDRValueGetType(animation->startValue);
    return type == kZDRBaseTypeVector4
        && animation->interpolator
        == ZDRKeyFrameInterpolatorForType(type, kZDRTypeSemanticQuaternion);
}

// Archives know keys only. Null where an end is the value of the moment.
static HBRef<ZDRAnimation> createWithKeys(const ZDRSimpleAnimation* animation)
{
    if (!animation->startValue || !animation->endValue
        || ZDRValueGetType(animation->startValue) == kZDRBaseTypePtr)
        return nullptr;
    std::vector<const void*> keys{
        ZDRValueGetBytes(animation->startValue), ZDRValueGetBytes(animation->endValue)};
    std::vector<ZDRQuaternion> turn;
    if (isTurn(animation)) {
        turn = findKeysOfTurn(animation->startValue, animation->endValue);
        keys.clear();
        for (const ZDRQuaternion& key : turn)
            keys.push_back(&key);
    }
    auto last = int64_t(keys.size()) - 1;
    auto controller = ZDRKeyframeControllerCreateWithCapacity(
        last + 1, ZDRValueGetType(animation->startValue), false, false, false, false);
    for (int64_t i = 0; i <= last; i++)
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, i, keys[size_t(i)],
            kZDRKeyframeInterpolationLinear, nullptr, nullptr, nullptr, double(i) / double(last), 0,
            0, 0);
    auto result = ZDRKeyframedAnimationCreate();
    ZDRKeyframedAnimationSetController(result, controller);
    ZDRAnimationCopyTiming(animation, result);
    return result;
}

namespace {

// Writes copies, since the same paths go on working in the running scene. The nodes are what plays;
// they are null for members that don't.
struct AnimationArchiver {
    ZDRLibrary* library;
    HBObject* owner;

    HBRef<HBArray> createPath(
        const ZDRAnimationChannel* channel, const ZDRAnimationNode* node) const;
    HBRef<ZDRAnimationChannel> createChannel(const ZDRAnimationChannel* channel,
        ZDRAnimation* animation, const ZDRAnimationNode* node) const;
    HBRef<ZDRAnimationGroup> createGroup(
        ZDRAnimationGroup* group, const ZDRAnimationNode* node) const;
    void add(const ZDRAnimationNode* node, HBString* key) const;
};

} // namespace

// An ID in the path may have changed since, and copies have the same one. So it counts only where
// nothing plays that knows better.
HBRef<HBArray> AnimationArchiver::createPath(
    const ZDRAnimationChannel* channel, const ZDRAnimationNode* node) const
{
    const HBArray* path = channel->targetPath;
    auto root = ZDRAnimationChannelGetTargetRoot(channel);
    if (!path || (channel->hasTargetRoot && !root))
        return nullptr; // what it started at has gone, and the path leads nowhere
    HBObject* start = root ? root.get() : owner;
    bool isRooted = false;
    HBObject* named =
        ZDRModelDescriptionResolveRootComponentInPath(path, start, nullptr, &isRooted);
    auto words = HBMutableArrayCreate();
    for (int64_t i = isRooted; i < path->count(); i++)
        words->append(path->at(i));

    ZDREntity* entity = findAnimatedEntity(node, words);
    if (!entity)
        entity = HBCast<ZDREntity>(isRooted ? named : start);
    if (!entity)
        return channel->targetPath;
    HBString* identifier = ZDRLibraryMakeArchivedID(library, entity);
    words->insert(0, HBStringCreate("/" + std::string(identifier->text())).get());
    return words;
}

HBRef<ZDRAnimationChannel> AnimationArchiver::createChannel(
    const ZDRAnimationChannel* channel, ZDRAnimation* animation, const ZDRAnimationNode* node) const
{
    auto copy = ZDRAnimationChannelCreate();
    ZDRAnimationChannelSetTargetPath(copy, createPath(channel, node).get());
    if (auto simple = HBCast<ZDRSimpleAnimation>(animation))
        ZDRAnimationChannelSetAnimation(copy, createWithKeys(simple).get());
    else
        ZDRAnimationChannelSetAnimation(copy, animation);
    return copy;
}

HBRef<ZDRAnimationGroup> AnimationArchiver::createGroup(
    ZDRAnimationGroup* group, const ZDRAnimationNode* node) const
{
    // The members that can play have nodes, in this order.
    size_t next = 0;
    auto findNode = [&](const ZDRAnimation* animation) -> const ZDRAnimationNode* {
        bool isThere =
            node && next < node->children.size() && node->children[next]->animation == animation;
        return isThere ? node->children[next++].get() : nullptr;
    };
    auto copy = HBCast<ZDRAnimationGroup>(ZDRAnimationCreateCopy(group));
    ZDRAnimationGroupRemoveAllAnimationChannels(copy);
    ZDRAnimationGroupRemoveAllSubGroups(copy);
    for (ZDRAnimationChannel* channel : HBEach<ZDRAnimationChannel>(group->channels)) {
        ZDRAnimation* animation = channel->animation;
        copy->channels->append(createChannel(channel, animation, findNode(animation)));
    }
    for (ZDRAnimationGroup* subGroup : HBEach<ZDRAnimationGroup>(group->subGroups)) {
        copy->subGroups->append(createGroup(subGroup, findNode(subGroup)));
    }
    return copy;
}

// On the clock of the scene, a value that is to be committed stays instead.
static void keepCommittedValue(ZDRAnimation* animation)
{
    if (animation && ZDRAnimationGetCommitWhenDone(animation))
        ZDRAnimationSetFillModeMask(
            animation, ZDRAnimationGetFillModeMask(animation) | kZDRFillModeForwards);
}

// The reader plays a group under its name, and makes one up where there is none. So this leaves out
// keys that were made up while the application ran: they hold an address, and no two files would be
// the same.
void AnimationArchiver::add(const ZDRAnimationNode* node, HBString* key) const
{
    if (key->hasPrefix("0x"))
        key = nullptr;
    ZDRAnimation* animation = node->animation;
    if (auto group = HBCast<ZDRAnimationGroup>(animation)) {
        auto copy = createGroup(group, node);
        if (!ZDRAnimationGetName(copy))
            ZDRAnimationSetName(copy, key);
        keepCommittedValue(copy);
        ZDRLibraryAddEntry(library, copy.get());
    } else if ((HBCast<ZDRKeyframedAnimation>(animation) || HBCast<ZDRSimpleAnimation>(animation))
        && node->channel) {
        auto wrapper = ZDRAnimationGroupCreate();
        ZDRAnimationSetName(wrapper, key);
        auto copy = ZDRAnimationCreateCopy(animation);
        keepCommittedValue(copy);
        wrapper->channels->append(createChannel(node->channel, copy, node));
        ZDRLibraryAddEntry(library, wrapper.get());
    } else {
        ZDRLibraryAddEntry(library, animation);
    }
}

static void addAnimationsOfScene(
    const ZDRAnimationManager* manager, uint64_t sceneID, ZDRLibrary* library)
{
    // The reader adds them in the same order: the last one covers the others.
    for (const ZDRAnimationNode* node : ZDRAnimationManagerCopyNodesInScene(manager, sceneID)) {
        if (ZDRAnimationGetIsSceneTimeBased(node->animation))
            AnimationArchiver{library, node->object}.add(node, node->key);
    }
}

// With those of what other scenes show, too, and animate.
void ZDRAnimationManagerFillLibraryForSerialization(
    HBObject* object, ZDRLibrary* library, HBDictionary*)
{
    auto manager = static_cast<ZDRAnimationManager*>(object);
    addAnimationsOfScene(manager, manager->sceneID, library);
    auto scene = ZDRSceneGetSceneWithSceneID(manager->sceneID);
    if (!scene)
        return;
    for (uint64_t sceneID : scene->animatingSceneIDs) {
        auto other = ZDRSceneGetSceneWithSceneID(sceneID);
        if (const ZDRAnimationManager* animating =
                other ? ZDRSceneGetAnimationManager(other) : nullptr)
            addAnimationsOfScene(animating, manager->sceneID, library);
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

    HBObject* get() const { return exists ? root : nullptr; }
    bool isEmpty() const { return exists && !root; }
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

// Two objects of different kinds may have one ID. Then the library knows one of them, and the path
// may lead on only from the other, which the scene finds.
static ZDRLibrary* chooseLibrary(const HBArray* path, ZDRScene* scene, ZDRLibrary* library)
{
    return ZDRHBTypeGetModelInfoAtSplittedPath(scene, path, library, false).address ? library
                                                                                    : nullptr;
}

// Also finds the targets of the channels.
static CommonRoot findCommonRoot(ZDRAnimationGroup* group, ZDRScene* scene, ZDRLibrary* library)
{
    CommonRoot common;
    for (ZDRAnimationChannel* channel : HBEach<ZDRAnimationChannel>(group->channels)) {
        const HBArray* path = channel->targetPath;
        if (!path)
            continue;
        ZDRLibrary* chosen = chooseLibrary(path, scene, library);
        common.add(ZDRModelDescriptionResolveRootComponentInPath(path, scene, chosen));
        ZDRModelInfo place = ZDRHBTypeGetModelInfoAtSplittedPath(scene, path, chosen, true);
        if (place.address) {
            ZDRAnimationChannelSetTarget(
                channel, ZDRModelTargetCreateWithModelDescription(&place).get());
        }
    }
    for (ZDRAnimationGroup* subGroup : HBEach<ZDRAnimationGroup>(group->subGroups)) {
        CommonRoot part = findCommonRoot(subGroup, scene, library);
        if (!part.isEmpty()) // as where the file drives something that can't be animated here
            common.add(part.get());
    }
    return common;
}

// All animations of a scene that has just been loaded come from its file, so one under the same key
// is another one, which would stop.
static HBRef<HBString> findFreeKey(const ZDREntity* entity, HBString* key)
{
    const HBDictionary* animations = ZDREntityGetAnimations(entity);
    HBRef<HBString> free = key;
    for (int suffix = 2; animations && animations->contains(free); suffix++)
        free = HBStringCreateWithFormat("%@-%d", key, suffix);
    return free;
}

void ZDRAnimationManagerAddAnimationGroupToSceneForKey(ZDRAnimationManager*,
    ZDRAnimationGroup* group, ZDRScene* scene, ZDRLibrary* library, HBString* key)
{
    auto entity = HBCast<ZDREntity>(findCommonRoot(group, scene, library).get());
    // The weights of a morph know of no scene.
    if (!entity || ZDRGetSceneID(entity) != ZDRGetSceneID(scene))
        entity = ZDRSceneGetRootNode(scene);
    if (entity)
        ZDREntityAddAnimationForKey(entity, group, nullptr, findFreeKey(entity, key).get());
}
