/*
 * Runs the animations of one scene. Each animation gets a node, and a group gets a tree of them.
 * Outermost nodes are filed by object and key, and nodes that drive a value also stand in a stack
 * for their target, which holds on to the model value in a storage. Adding frees the key, builds
 * the nodes, puts them into stacks and then starts and files them. Taking a node out undoes this,
 * and the last one to leave a stack gives the model value back. While a walk is under way, what is
 * taken out is kept alive in removedObjects.
 */
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"

#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRAnimationManagerInternal.h"
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Animation/ZDRTransactionAnimations.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <algorithm>
#include <memory>

// Nodes without a callback are common, so the check is made here for all callers.
static void callCompletion(ZDRAnimationNode* node)
{
    if (node->completionCallback)
        node->completionCallback(node);
}

// A transaction must not wait for ever because its scene has gone.
static void finalize(HBObject* object)
{
    auto manager = static_cast<ZDRAnimationManager*>(object);
    for (auto [key, stack] : manager->stacks) {
        for (ZDRAnimationNode* node : stack->nodes)
            callCompletion(node);
    }
    // Group nodes stand in no stack, as only their members drive values, so the loop above misses
    // them.
    for (auto [node, nothing] : manager->groupNodes)
        callCompletion(node);
    // These may have left their stacks already while their callbacks are still due.
    for (ZDRAnimationNode* node : manager->pendingNodes)
        callCompletion(node);
}

// It has no place of its own in archives: the library gets its animations.
static bool initWithPropertyList(HBObject*, HBObject*, HBDictionary*, HBRef<HBError>*)
{
    return true;
}

static HBRef<HBObject> copyPropertyList(HBObject*, ZDRLibrary*, HBDictionary*, HBRef<HBError>*)
{
    return nullptr;
}

static constexpr ZDRProtocolWords protocols{
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
    .fillLibraryForSerialization = ZDRAnimationManagerFillLibraryForSerialization,
};

constinit HBClass kZDRAnimationManagerContextClass{
    .name = "ZDRAnimationManager", .finalize = finalize, .protocols = &protocols};

uint32_t ZDRAnimationManagerGetTypeID()
{
    return ZDRTypeRegister(kZDRAnimationManagerContextClass);
}

HBRef<ZDRAnimationManager> ZDRAnimationManagerCreate()
{
    return HBCreate<ZDRAnimationManager>();
}

// Has to be set before animations are added: the ID is what keeps this scene out when other scenes
// are looked for that share an object or a value.
void ZDRAnimationManagerSetSceneID(ZDRAnimationManager* manager, uint64_t sceneID)
{
    manager->sceneID = sceneID;
}

ZDRModelValueStorage* ZDRAnimationManagerGetModelValueStorage(const ZDRAnimationManager* manager)
{
    return manager->modelValueStorage;
}

// Moves all stacks to another storage. Each object first gets its model value back from the old
// one, because the new storage reads the object and would otherwise take an animated value for the
// model value.
void ZDRAnimationManagerSetModelValueStorage(
    ZDRAnimationManager* manager, ZDRModelValueStorage* storage)
{
    // The reference keeps the old storage alive until the loop has released its last value.
    HBRef<ZDRModelValueStorage> old = std::exchange(manager->modelValueStorage, storage);
    for (auto [key, stack] : manager->stacks) {
        ZDRModelValueStorageUpdatePresentationValueFromModelValue(old, stack->modelValue);
        ZDRModelValueStorageReleaseModelValue(old, stack->modelValue);
        stack->modelValue = ZDRModelValueStorageAddAndRetainModelValue(storage, stack->target);
    }
}

// Stacks

static ZDRAnimationStackKey keyOf(const ZDRModelTarget* target)
{
    // The address alone isn't enough. A matrix and its first element begin at the same address,
    // but differ in base type and so get separate stacks.
    return {target->targetAddress, target->baseType};
}

// While another scene animates a shared value, what its object holds is not what has been set. That
// may be a part of a material, which doesn't know its scenes.
static void adoptModelValue(const ZDRAnimationManager* manager, const ZDRModelTarget* target)
{
    // Null when no other scene has a value for this address. Then what the storage has read from
    // the object stands.
    auto other = ZDRSceneGetOtherStorageWithValue(target->targetAddress, manager->sceneID);
    if (!other)
        return;
    ZDRModelInfo place{
        target->target, target->targetAddress, target->baseType, target->typeSemantic};
    auto value = ZDRModelValueStorageCopyModelValue(other, &place);
    ZDRModelValueStorageUpdateModelValueWithValue(manager->modelValueStorage, &place, value);
}

// Returns the one stack for the target and makes it on first use. The reference points into the
// map, so assigning to it also files the new stack.
static ZDRAnimationStack* makeStack(ZDRAnimationManager* manager, ZDRModelTarget* target)
{
    HBRef<ZDRAnimationStack>& stack = manager->stacks[keyOf(target)];
    if (!stack) {
        manager->stacksHaveChanged = true;
        if (!manager->modelValueStorage)
            manager->modelValueStorage = ZDRModelValueStorageCreate();
        stack = ZDRAnimationStackCreate();
        ZDRAnimationStackSetTarget(stack, target);
        stack->modelValue =
            ZDRModelValueStorageAddAndRetainModelValue(manager->modelValueStorage, target);
        // Has to follow the line above, since it overwrites the value that the storage has just
        // taken from the object.
        adoptModelValue(manager, target);
    }
    return stack;
}

static void removeStack(ZDRAnimationManager* manager, ZDRAnimationStack* stack)
{
    // An animation that is over has given the value back, and another one may drive a part of it.
    ZDRModelValueStorage* storage = manager->modelValueStorage;
    if (stack->isShowing)
        ZDRModelValueStorageUpdatePresentationValueFromModelValue(storage, stack->modelValue);
    // The exchange leaves null behind, so whoever still holds the stack, such as a walk, doesn't
    // find a released value in it.
    ZDRModelValueStorageReleaseModelValue(storage, std::exchange(stack->modelValue, nullptr));
    ZDRAnimationStackSetConstant(stack, false, manager);
    manager->stacks.remove(keyOf(stack->target));
    manager->stacksHaveChanged = true;
}

// What a cycle adds to the next one: its end value, without the value that it starts from.
static HBRef<ZDRValue> createCycleDelta(ZDRAnimation* animation, const ZDRModelTarget* target)
{
    // Zero is the neutral start for animations that add to the current value. What comes out is
    // then the bare addition: with an end value of 3 on an object that holds 10, the delta is 3
    // and not 13. Matrices start from the identity instead, the neutral element of their
    // multiplication. Other animations start from what the target holds now.
    ZDRValueBytes value{};
    auto simple = HBCast<ZDRSimpleAnimation>(animation);
    bool addsToCurrent = ZDRAnimationGetAdditive(animation) || (simple && simple->fromIsCurrent);
    int64_t length = ZDRSizeOfBaseType(target->baseType);
    if (!addsToCurrent)
        ZDRGetValue(target->target, target->targetAddress, value.bytes, length);
    else if (target->baseType == kZDRBaseTypeMatrix4x4)
        std::memcpy(value.bytes, &kZDRMatrix4x4Identity, sizeof value.bytes);
    // Evaluates at 1, the end of the cycle.
    ZDRAnimationEvaluate(animation, false, value.bytes, 1);
    auto delta = ZDRValueCreate(target->baseType, 1);
    ZDRValueInitFrom(delta, value.bytes);
    return delta;
}

// Sets the animation up and appends its node to the target's stack. If there is no usable target
// or the setup fails, the node is left without a stack, and a null node->stack is how the other
// functions tell that it drives nothing.
static void addToStack(ZDRAnimationManager* manager, ZDRAnimationNode* node, ZDRModelTarget* target)
{
    ZDRAnimation* animation = node->animation;
    bool hasValue = target && target->targetAddress && target->baseType != kZDRBaseTypeNone;
    if (!hasValue || !ZDRAnimationSetup(animation, manager, target)) {
        ZDRLogWarn("fail to setup the animation - won't be added to the animation stack");
        return;
    }
    animation->hasPlayed = true;
    // With a single cycle there is no next one to add to, so only a repeat count above 1 needs the
    // delta.
    if (ZDRAnimationGetCumulative(animation) && animation->repeatCount > 1) {
        node->repeat = std::make_unique<ZDRAnimationNode::Repeat>();
        node->repeat->cycleDelta = createCycleDelta(animation, target);
    }
    // Flag and counter change together. Taking the node out goes by the flag and not by the
    // animation, so the count stays right even if the animation's setting is changed in between.
    if (ZDRAnimationGetIsSceneTimeBased(animation)) {
        node->flags |= kZDRAnimationNodeSceneTimeBased;
        manager->sceneTimeNodeCount++;
    }
    // Made only after the setup has succeeded, so a failure leaves no empty stack behind.
    ZDRAnimationStack* stack = makeStack(manager, target);
    ZDRAnimationStackAppendAnimationNode(stack, node, manager);
    manager->stacksHaveChanged |= ZDRAnimationStackIsLinked(stack);
}

static void forgetLeavingNode(ZDRAnimationManager* manager, ZDRAnimationNode* node)
{
    // Clearing the field makes a second call do nothing.
    const HBObject* object = std::exchange(node->leftObject, nullptr);
    if (!object)
        return;
    auto nodes = manager->leavingNodes.find(object);
    std::erase(*nodes, node);
    // takeOutLeavingNodes loops until the object has no entry, so an empty one must not stay.
    if (nodes->empty())
        manager->leavingNodes.remove(object);
}

// Removes a node from every place where the manager files it: its key, the leaving nodes, its
// stack and the group nodes. These may hold the last references, so the caller must have its own.
// Members of a group are left where they are.
void ZDRAnimationManagerTakeNodeOut(ZDRAnimationManager* manager, ZDRAnimationNode* node)
{
    ZDRAnimationManagerForgetNode(manager, node);
    forgetLeavingNode(manager, node);
    // The local reference keeps the stack alive while the node leaves it and while it may be
    // dropped from the map.
    if (HBRef<ZDRAnimationStack> stack = node->stack) {
        // A walk may still be looking at the node or its stack, so both are kept until later.
        if (manager->walkCount)
            manager->removedObjects.insert(manager->removedObjects.end(), {node, stack});
        manager->sceneTimeNodeCount -= node->flags & kZDRAnimationNodeSceneTimeBased ? 1 : 0;
        ZDRAnimationStackRemoveAnimationAtIndex(
            stack, ZDRAnimationStackGetIndexOfAnimationNode(stack, node));
        manager->stacksHaveChanged |= ZDRAnimationStackIsLinked(stack);
        // Without nodes nothing drives the value any more, so the stack goes and lets go of its
        // model value.
        if (ZDRAnimationStackIsEmpty(stack))
            removeStack(manager, stack);
    }
    if (!node->parent)
        manager->groupNodes.remove(node);
}

// Nodes

// One that is added by a callback waits for the next frame.
static HBRef<ZDRAnimationNode> createNode(
    ZDRAnimationManager* manager, ZDRAnimation* animation, HBString* key)
{
    auto node = ZDRAnimationNodeCreate();
    node->animation = animation;
    node->key = key;
    // Numbers rise with each node, so they tell in which order nodes were made.
    node->number = ++manager->lastNodeNumber;
    // At frame 10 a node gets 10 when it is added between walks, and 11 when a callback adds it
    // during one.
    node->firstFrame = manager->frame + (manager->walkCount ? 1 : 0);
    return node;
}

// The node is returned even if it couldn't be set up. Callers look at node->stack to find out.
HBRef<ZDRAnimationNode> ZDRAnimationNodeCreateWithAnimationAndAddToAnimationManager(
    ZDRAnimationManager* manager, ZDRAnimation* animation, ZDRModelTarget* target, HBString* key)
{
    auto node = createNode(manager, animation, key);
    addToStack(manager, node, target);
    return node;
}

// A target that is already set wins. Otherwise the path is followed from the channel's own root,
// or from the animated object if it has none. The result isn't stored in the channel, so the same
// group can be added to several objects and find the right place in each.
static HBRef<ZDRModelTarget> findTarget(ZDRAnimationChannel* channel, HBObject* object)
{
    if (channel->target || !channel->targetPath)
        return channel->target;
    auto root = channel->hasTargetRoot ? ZDRAnimationChannelGetTargetRoot(channel)
                                       : HBRef<HBObject>(object);
    ZDRModelInfo place =
        ZDRHBTypeGetModelInfoAtSplittedPath(root, channel->targetPath, nullptr, true);
    // No address means that the path leads nowhere in this object.
    return place.address ? ZDRModelTargetCreateWithModelDescription(&place) : nullptr;
}

// The members follow the clock of the outermost group.
static HBRef<ZDRAnimationNode> createGroupNode(ZDRAnimationManager* manager,
    ZDRAnimationGroup* group, HBObject* object, HBString* key, bool sceneTimeBased)
{
    // Builds the node tree in the order of the group tree: a node, its channels, then its
    // sub-groups. Nodes of members have neither key nor object, so they are reached only through
    // the outermost one.
    auto node = createNode(manager, group, key);
    group->hasPlayed = true;
    for (ZDRAnimationChannel* channel : HBEach<ZDRAnimationChannel>(group->channels)) {
        if (!channel->animation)
            continue;
        // Has to come before addToStack, which reads the setting for the flag and the count. It
        // overwrites what the channel's animation had.
        ZDRAnimationSetIsSceneTimeBased(channel->animation, sceneTimeBased);
        auto child = createNode(manager, channel->animation, nullptr);
        ZDRAnimationNodeAddChild(node, child);
        // A channel whose target isn't found keeps its child node, but that drives nothing. The
        // other channels play on.
        if (auto target = findTarget(channel, object))
            addToStack(manager, child, target);
    }
    for (ZDRAnimationGroup* subGroup : HBEach<ZDRAnimationGroup>(group->subGroups)) {
        ZDRAnimationNodeAddChild(
            node, createGroupNode(manager, subGroup, object, nullptr, sceneTimeBased).get());
    }
    return node;
}

HBRef<ZDRAnimationNode> ZDRAnimationNodeCreateWithAnimationGroupAndAddToAnimationManager(
    ZDRAnimationManager* manager, ZDRAnimationGroup* group, HBObject* object, HBString* key)
{
    // Read once here and handed down, so sub-groups with another setting still follow this one.
    return createGroupNode(manager, group, object, key, ZDRAnimationGetIsSceneTimeBased(group));
}

// Whether it drives something: only then do frames go on until it ends.
static bool isInStack(const ZDRAnimationNode* node)
{
    // A group node has no stack itself, so its members are asked, at any depth.
    return node->stack
        || std::any_of(node->children.begin(), node->children.end(),
            [](const ZDRAnimationNode* child) { return isInStack(child); });
}

// Adding

// Whatever shows the object moves it in its frames.
static void tellOtherScenes(const ZDRAnimationManager* manager, const HBObject* object)
{
    for (ZDRScene* scene : ZDRCopyOtherScenes(object, manager->sceneID)) {
        std::vector<uint64_t>& known = scene->animatingSceneIDs;
        // A second animation of the same object finds the ID already there, so the list doesn't
        // grow with each one.
        if (std::ranges::find(known, manager->sceneID) == known.end())
            known.push_back(manager->sceneID);
    }
}

// Starts the node and files it under object and key. The key must have been freed before, or the
// node that it held would be replaced without being removed.
static void enterNode(
    ZDRAnimationManager* manager, ZDRAnimationNode* node, HBObject* object, HBString* key)
{
    ZDRAnimationNodeStart(node);
    node->object = object;
    ZDRAnimationManager::AnimatedObject& animated = manager->animatedObjects[object];
    auto scene = HBCast<ZDRScene>(object);
    // Other objects are held here while they are animated. The manager's own scene is left out,
    // since the two would keep each other alive.
    if (!scene || ZDRGetSceneID(scene) != manager->sceneID)
        animated.object = object;
    animated.nodes.set(key, node);
    tellOtherScenes(manager, object);
    // A transaction waits only for nodes that run on the system's clock and drive something. A
    // node whose setup failed would get no frame that ends it.
    if (!ZDRAnimationGetIsSceneTimeBased(node->animation) && isInStack(node))
        ZDRTransactionAddAnimationNode(node);
}

// For a transition that has gone. Nobody may ever draw the scene, and else all that frames haven't
// seen would pile up. What applications have added tells them after the next frame.
static void endTransition(ZDRAnimationManager* manager, const HBRef<ZDRAnimationNode>& node)
{
    if (!ZDRAnimationGetIsImplicit(node->animation))
        return;
    // Called before the lock is taken, so a callback may itself do something that needs the mutex.
    callCompletion(node);
    std::lock_guard lock(manager->eventMutex);
    auto& pending = manager->pendingNodes;
    // They have been queued together, a short while ago.
    auto last = std::find(pending.rbegin(), pending.rend(), node);
    // Finds the start of the run of equal entries, going backwards. In [A, N, N] the search stops
    // at A, and the bases of the two reverse iterators enclose indices 1 and 2, which are erased.
    // If the node isn't queued, both are rend and the range is empty.
    auto first = std::find_if(last, pending.rend(), [&](auto& other) { return other != node; });
    pending.erase(first.base(), last.base());
}

// Below a new animation nobody misses what has been removed.
static void takeOutRemovedNodes(ZDRAnimationManager* manager, const HBRef<ZDRAnimationStack>& stack)
{
    // Goes backwards, because taking a node out moves those behind it down. The new animation
    // isn't marked as removed, so the stack never becomes empty here.
    for (size_t i = stack->nodes.size(); i-- > 0;) {
        // Held because endTransition still needs the node after its stack has let go of it.
        HBRef<ZDRAnimationNode> node = stack->nodes[i];
        if (!(node->flags & kZDRAnimationNodeRemoved))
            continue;
        ZDRAnimationManagerTakeNodeOut(manager, node);
        endTransition(manager, node);
    }
}

// Replaces whatever the object has under the key. The old animation goes first, so it is gone even
// if the new one can't be set up. In that case the new node is still filed under the key, without
// driving anything.
void ZDRAnimationManagerAddAnimationForKey(ZDRAnimationManager* manager, ZDRAnimation* animation,
    ZDRModelTarget* target, HBObject* object, HBString* key, ZDRAnimationChannel* channel)
{
    HBRef<ZDRAnimation> kept = animation; // the key may be what holds it
    HBRef<ZDRAnimationChannel> keptChannel = channel;
    ZDRAnimationManagerRemoveAnimationForKey(manager, object, key);
    auto node = ZDRAnimationNodeCreateWithAnimationAndAddToAnimationManager(
        manager, animation, target, key);
    node->channel = std::move(keptChannel);
    enterNode(manager, node, object, key);
    // Not during a walk, which may be going through the same list of nodes.
    if (node->stack && !manager->walkCount)
        takeOutRemovedNodes(manager, node->stack);
}

void ZDRAnimationManagerAddAnimationGroupForKey(
    ZDRAnimationManager* manager, ZDRAnimationGroup* group, HBObject* object, HBString* key)
{
    HBRef<ZDRAnimationGroup> kept = group;
    ZDRAnimationManagerRemoveAnimationForKey(manager, object, key);
    auto node = ZDRAnimationNodeCreateWithAnimationGroupAndAddToAnimationManager(
        manager, group, object, key);
    // Filed separately so that the manager can reach groups, which no stack lists.
    manager->groupNodes.set(node);
    enterNode(manager, node, object, key);
}

// Removing

static ZDRAnimationNode* findNode(
    const ZDRAnimationManager* manager, HBObject* object, const HBString* key)
{
    // The pointer isn't owned. Whoever removes the node has to take a reference first.
    auto animated = manager->animatedObjects.find(object);
    auto node = animated ? animated->nodes.find(key) : nullptr;
    return node ? node->get() : nullptr;
}

// Frees the key only if it still belongs to this node. When B has replaced A under the same key,
// taking A out later must leave B in place.
void ZDRAnimationManagerForgetNode(ZDRAnimationManager* manager, ZDRAnimationNode* node)
{
    if (!node->object || findNode(manager, node->object, node->key) != node)
        return;
    // The map may hold the last reference, and the node's object is still read below.
    HBRef<ZDRAnimationNode> kept = node;
    auto& nodes = manager->animatedObjects.find(node->object)->nodes;
    nodes.remove(node->key);
    // An object without nodes keeps no entry, so finding one means that it has animations.
    if (nodes.empty())
        manager->animatedObjects.remove(node->object);
}

// Frees the key at once, before the node is dealt with, so a lookup in between finds nothing. The
// node itself may stay in its stack for a transition, which is what takeOutRemovedNodes looks for.
void ZDRAnimationManagerRemoveAnimationForKey(
    ZDRAnimationManager* manager, HBObject* object, HBString* key)
{
    HBRef<ZDRAnimationNode> node = findNode(manager, object, key);
    if (!node)
        return;
    ZDRAnimationManagerForgetNode(manager, node);
    ZDRAnimationManagerRemoveAnimationNode(manager, node);
}

void ZDRAnimationManagerExecRemoveAnimation(
    ZDRAnimationManager* manager, HBObject* object, HBString* key)
{
    ZDRAnimationManagerRemoveAnimationForKey(manager, object, key);
}

static void takeOutWithMembers(ZDRAnimationManager* manager, ZDRAnimationNode* node)
{
    // Members stand in stacks of their own, so taking out the group's node alone would leave them
    // driving their values.
    ZDRAnimationManagerTakeNodeOut(manager, node);
    for (ZDRAnimationNode* child : node->children)
        takeOutWithMembers(manager, child);
}

// By the next callbacks the object would get a model value back that another scene may have
// changed.
static void takeOutLeavingNodes(ZDRAnimationManager* manager, const HBObject* object)
{
    // Each pass shortens the list through forgetLeavingNode, and the loop ends when the entry
    // disappears with its last node.
    while (auto nodes = manager->leavingNodes.find(object)) {
        HBRef<ZDRAnimationNode> node = nodes->back();
        ZDRAnimationManagerTakeNodeOut(manager, node);
    }
}

// Removes all animations of the object. If it stays in the scene, their nodes may still play out a
// transition. If it leaves, they are taken out at once with their members, and their transitions
// count as ended.
void ZDRAnimationManagerRemoveAnimationsForObject(
    ZDRAnimationManager* manager, HBObject* object, bool leavesScene)
{
    if (leavesScene)
        takeOutLeavingNodes(manager, object);
    auto animated = manager->animatedObjects.find(object);
    if (!animated)
        return;
    // The nodes are moved out and the entry is dropped before the loop, so what the calls below do
    // to the map can't disturb it.
    ZDRAnimationManager::AnimatedObject removed = std::move(*animated);
    manager->animatedObjects.remove(object);
    for (auto [key, node] : removed.nodes) {
        ZDRAnimationManagerRemoveAnimationNode(manager, node);
        if (!leavesScene)
            continue;
        takeOutWithMembers(manager, node);
        endTransition(manager, node);
    }
}

// Pausing

static void wakeStacks(ZDRAnimationManager* manager, ZDRAnimationNode* node)
{
    // For a group only the members have stacks, hence the recursion.
    if (node->stack)
        ZDRAnimationStackSetConstant(node->stack, false, manager);
    for (ZDRAnimationNode* child : node->children)
        wakeStacks(manager, child);
}

void ZDRAnimationManagerPauseAnimationForKey(
    ZDRAnimationManager* manager, HBObject* object, HBString* key, bool paused)
{
    ZDRAnimationNode* node = findNode(manager, object, key);
    if (!node)
        return;
    // Done before the flag changes, and only when resuming.
    if (!paused)
        wakeStacks(manager, node);
    ZDRAnimationManagerPauseAnimationNode(manager, node, paused);
}

// The system's time goes on while a view sleeps. So it counts what frames have shown, and the first
// one after a pause shows the same again.
static void pauseInSystemTime(const ZDRAnimationManager* manager, ZDRAnimationNode* node)
{
    if (node->flags & kZDRAnimationNodeResumes) { // no frame has come since the last pause
        // The earlier pause time still holds, so dropping the flag is enough. A node paused at 5,
        // resumed and paused again before a frame comes is still paused at 5.
        ZDRAnimationNodeSetFlag(node, kZDRAnimationNodeResumes, false);
        return;
    }
    // The last frame may be older than the node. If it came at 10 and the node was added at 10.4,
    // pausing at 10 would put it before its start, so the time of addition is used.
    bool isSeen = node->flags & kZDRAnimationNodeSeen;
    ZDRAnimationNodeSetPauseTime(
        node, isSeen ? manager->frameTime : ZDRAnimationNodeGetTimeOfAddition(node));
}

void ZDRAnimationManagerPauseAnimationNode(
    ZDRAnimationManager* manager, ZDRAnimationNode* node, bool paused)
{
    // Pausing twice must not move the pause time to a later moment.
    if (ZDRAnimationNodeGetPaused(node) == paused)
        return;
    ZDRAnimationNodeSetPaused(node, paused);
    bool isSceneTimeBased = ZDRAnimationGetIsSceneTimeBased(node->animation);
    // Scene time is known at any moment, so both directions take effect at once. In system time,
    // resuming only sets a flag that waits for the next frame.
    if (paused && isSceneTimeBased)
        ZDRAnimationNodeSetPauseTime(node, manager->sceneTime);
    else if (paused)
        pauseInSystemTime(manager, node);
    else if (isSceneTimeBased)
        ZDRAnimationNodeResume(node, manager->sceneTime);
    else
        ZDRAnimationNodeSetFlag(node, kZDRAnimationNodeResumes, true);
}

bool ZDRAnimationManagerGetAnimationForKeyIsPaused(
    const ZDRAnimationManager* manager, HBObject* object, HBString* key)
{
    const ZDRAnimationNode* node = findNode(manager, object, key);
    // False too when there is no such animation.
    return node && ZDRAnimationNodeGetPaused(node);
}

// Queries

ZDRAnimation* ZDRAnimationManagerGetAnimationForKey(
    const ZDRAnimationManager* manager, HBObject* object, HBString* key)
{
    const ZDRAnimationNode* node = findNode(manager, object, key);
    return node ? node->animation.get() : nullptr;
}

// Points into the manager's own map, so it holds only until animations of the object are added or
// removed. Null when the object has none.
const ZDRAnimationManager::Nodes* ZDRAnimationManagerGetAnimationsForObject(
    const ZDRAnimationManager* manager, HBObject* object)
{
    auto animated = manager->animatedObjects.find(object);
    return animated ? &animated->nodes : nullptr;
}

// Needs the same address and base type. A stack that drives only a part of the value isn't found.
ZDRAnimationStack* ZDRAnimationManagerGetStackWithTarget(
    const ZDRAnimationManager* manager, const ZDRModelTarget* target)
{
    auto stack = manager->stacks.find(keyOf(target));
    return stack ? stack->get() : nullptr;
}

int64_t ZDRAnimationManagerGetCountOfAnimationsWithTarget(
    const ZDRAnimationManager* manager, const ZDRModelTarget* target)
{
    const ZDRAnimationStack* stack = ZDRAnimationManagerGetStackWithTarget(manager, target);
    return stack ? ZDRAnimationStackGetAnimationCount(stack) : 0;
}

// Spans the ranges of all stacks that have one: 2 to 5 and 4 to 9 give 2 to 9. Without any it
// returns false and leaves both results untouched. Either pointer may be null.
bool ZDRAnimationManagerGetSceneTimeRange(
    const ZDRAnimationManager* manager, double* start, double* end)
{
    bool found = false;
    // The extremes are swapped, so the first range found replaces both.
    double first = kZDRForever, last = -kZDRForever;
    for (auto [key, stack] : manager->stacks) {
        double stackStart, stackEnd;
        if (!ZDRAnimationStackGetSceneTimeRange(stack, &stackStart, &stackEnd))
            continue;
        found = true;
        first = std::min(first, stackStart);
        last = std::max(last, stackEnd);
    }
    if (found && start)
        *start = first;
    if (found && end)
        *end = last;
    return found;
}

bool ZDRAnimationManagerIsEmpty(const ZDRAnimationManager* manager)
{
    // Counts only what drives a value: groups whose members all lack a target leave it empty.
    return manager->stacks.empty();
}

bool ZDRAnimationManagerContainsSceneTimeBasedAnimation(const ZDRAnimationManager* manager)
{
    // Relies on addToStack and ZDRAnimationManagerTakeNodeOut to keep the count, so no stack has
    // to be searched.
    return manager->sceneTimeNodeCount > 0;
}

double ZDRAnimationManagerGetSceneTime(const ZDRAnimationManager* manager)
{
    return manager->sceneTime;
}

double ZDRAnimationManagerGetSystemTime(const ZDRAnimationManager* manager)
{
    return manager->systemTime;
}

void ZDRAnimationManagerSetSystemTime(ZDRAnimationManager* manager, double seconds)
{
    manager->systemTime = seconds;
}
