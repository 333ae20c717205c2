#include "ZandorRuntime/Animation/ZDRAnimationManagerInternal.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <cstring>
#include <limits>

void ZDRAnimationManagerQueueNode(
    ZDRAnimationManager* manager, ZDRAnimationNode* node, uint32_t pendingEvents)
{
    node->flags |= pendingEvents;
    std::lock_guard lock(manager->eventMutex);
    manager->pendingNodes.push_back(node);
}

void ZDRAnimationManagerCompleteNode(ZDRAnimationManager* manager, ZDRAnimationNode* node)
{
    if (node->flags & kZDRAnimationNodeCompleted)
        return;
    node->flags |= kZDRAnimationNodeCompleted;
    manager->stacksHaveChanged |= node->stack && ZDRAnimationStackIsLinked(node->stack);
    ZDRAnimationManagerQueueNode(
        manager, node, kZDRAnimationNodeDidStopPending | kZDRAnimationNodeCompletionPending);
}

static void queueToLeave(ZDRAnimationManager* manager, ZDRAnimationNode* node)
{
    const ZDRAnimationNode* root = node;
    while (root->parent)
        root = root->parent;
    if (root->object && !(node->flags & kZDRAnimationNodeRemovalPending)) {
        node->leftObject = root->object;
        manager->leavingNodes[root->object].push_back(node);
    }
    ZDRAnimationManagerQueueNode(manager, node, kZDRAnimationNodeRemovalPending);
}

void ZDRAnimationManagerRemoveAnimationNode(ZDRAnimationManager* manager, ZDRAnimationNode* node)
{
    if (node->stack)
        ZDRAnimationStackEndRun(node->stack);
    ZDRAnimationManagerCompleteNode(manager, node);
    queueToLeave(manager, node);
    // What takes its place plays from the next frame on.
    if (!manager->walkCount)
        node->flags |= kZDRAnimationNodeRemoved;
    manager->stacksHaveChanged |= node->stack && ZDRAnimationStackIsLinked(node->stack);
    for (ZDRAnimationNode* child : node->children)
        ZDRAnimationManagerRemoveAnimationNode(manager, child);
}

// Until the next call it stays on screen.
static void queueRemoval(ZDRAnimationManager* manager, ZDRAnimationNode* node)
{
    queueToLeave(manager, node);
    for (ZDRAnimationNode* child : node->children)
        queueRemoval(manager, child);
}

namespace {

// The lock of the manager's scene, if it is in one.
class SceneLock {
public:
    explicit SceneLock(uint64_t sceneID)
        : scene(ZDRSceneGetSceneWithSceneID(sceneID))
    {
        if (scene)
            ZDRSceneLock(scene);
    }
    ~SceneLock()
    {
        if (scene)
            ZDRSceneUnlock(scene);
    }
    bool hasScene() const { return scene != nullptr; }
    template <class Callback> void callWithout(Callback&& callback)
    {
        if (scene)
            ZDRSceneUnlock(scene);
        callback();
        if (scene)
            ZDRSceneLock(scene);
    }

private:
    HBRef<ZDRScene> scene;
};

// Calls the events of one node.
struct EventCalls {
    ZDRAnimationManager* manager;
    ZDRAnimationNode* node;
    SceneLock& lock;

    void call();

private:
    // Once, whoever comes first.
    bool take(ZDRAnimationNodeFlag pending, ZDRAnimationNodeFlag done)
    {
        if (!(node->flags & pending) || node->flags & done)
            return false;
        node->flags |= done;
        return true;
    }
    bool stop();
    bool removesItself() const;
};

} // namespace

// One that was taken away before its end leaves nothing behind.
static bool isToBeCommitted(const ZDRAnimationNode* node)
{
    static constexpr uint32_t kEnds =
        kZDRAnimationNodeCompletionPending | kZDRAnimationNodeReachedEnd | kZDRAnimationNodeActive;
    static constexpr uint32_t kStates =
        kEnds | kZDRAnimationNodeCompletionDone | kZDRAnimationNodeRemovalPending;
    return (node->flags & kStates) == kEnds && !node->committedValue
        && ZDRAnimationGetCommitWhenDone(node->animation);
}

// Since the frame that has found its end, another renderer may have shown an earlier time, or been
// asked about one.
static void returnToEnd(ZDRAnimationNode* node)
{
    static constexpr double kAfterAnyEnd = std::numeric_limits<double>::max();
    bool hasEnded = node->flags & kZDRAnimationNodeReachedEnd;
    if (hasEnded && !node->parent && ZDRAnimationGetCommitWhenDone(node->animation))
        ZDRAnimationNodeMoveToTime(node, kAfterAnyEnd, nullptr);
}

// Makes the last value the model value, with those of others that end with it. What still moves the
// property has no part in it. Of a vector's x only that: another animation may be on its way with
// the whole vector, and shares the model value.
static void commit(const ZDRAnimationManager* manager, ZDRAnimationNode* node)
{
    ZDRAnimationStack* stack = node->stack;
    if (!stack || stack->modelValue->isAway || !isToBeCommitted(node))
        return;
    HBRef<ZDRModelTarget> target = stack->target;
    auto nodes = stack->nodes; // callbacks may take them out
    ZDRModelInfo place{
        target->target, target->targetAddress, target->baseType, target->typeSemantic};
    auto value = ZDRModelValueStorageCopyModelValue(manager->modelValueStorage, &place);
    ZDRValueBytes bytes{};
    std::memcpy(bytes.bytes, ZDRValueGetBytes(value), size_t(ZDRValueGetLength(value)));
    for (ZDRAnimationNode* each : nodes) {
        if (!isToBeCommitted(each))
            continue;
        each->weight = ZDRAnimationNodeGetWeightAtTime(each, each->lastTime);
        // The object gets the new value when nothing animates it any more.
        stack->isShowing |= each->weight > 0;
        ZDRAnimationNodeChangeValue(each, target, &bytes);
        each->committedValue = value;
    }
    ZDRValueInitFrom(value, bytes.bytes);
    ZDRModelValueStorageUpdateModelValueWithValue(manager->modelValueStorage, &place, value);
}

// Members of a group may play again: they go with it.
bool EventCalls::removesItself() const
{
    return ZDRAnimationGetRemoveOnCompletion(node->animation) && !node->parent
        && !(node->flags & kZDRAnimationNodeRemovalPending);
}

// False when the node stays in its stack until the next call. Who has set a callback removes the
// animation in it.
bool EventCalls::stop()
{
    HBRef<ZDRAnimation> animation = node->animation;
    if (auto didStop = animation->callbacks.didStop) {
        bool finished = node->flags & kZDRAnimationNodeReachedEnd;
        lock.callWithout([&] { didStop(animation, finished, manager, node->key); });
        return true;
    }
    if (!removesItself())
        return true;
    if (ZDRAnimationGetIsImplicit(animation) || !ZDRAnimationGetOwner(animation)) {
        queueRemoval(manager, node);
        return false;
    }
    ZDRAnimationManagerForgetNode(manager, node);
    ZDRAnimationManagerRemoveAnimationNode(manager, node);
    return true;
}

void EventCalls::call()
{
    if (take(kZDRAnimationNodeDidStartPending, kZDRAnimationNodeDidStartDone)) {
        HBRef<ZDRAnimation> animation = node->animation;
        if (auto didStart = animation->callbacks.didStart)
            lock.callWithout([&] { didStart(animation); });
    }
    if (take(kZDRAnimationNodeCompletionPending, kZDRAnimationNodeCompletionDone)) {
        if (node->completionCallback)
            node->completionCallback(node);
    }
    if (take(kZDRAnimationNodeDidStopPending, kZDRAnimationNodeDidStopDone) && !stop())
        return;
    if (take(kZDRAnimationNodeRemovalPending, kZDRAnimationNodeRemovalDone))
        ZDRAnimationManagerTakeNodeOut(manager, node);
}

static bool hasPendingNodes(ZDRAnimationManager* manager)
{
    std::lock_guard lock(manager->eventMutex);
    return !manager->pendingNodes.empty();
}

void ZDRAnimationManagerTriggerCallbacks(ZDRAnimationManager* manager)
{
    if (!hasPendingNodes(manager))
        return;
    HBRef<ZDRAnimationManager> kept = manager;
    std::vector<HBRef<ZDRAnimationNode>> nodes; // released without the lock
    SceneLock lock(manager->sceneID);
    // Another thread may be destroying the scene right now, and empties the manager. Transactions
    // hear of it when that ends, too.
    if (manager->sceneID && !lock.hasScene())
        return;
    {
        std::lock_guard eventLock(manager->eventMutex);
        nodes.swap(manager->pendingNodes);
    }
    // All of them first: who hears of one may set the value that another one has a part in.
    for (ZDRAnimationNode* node : nodes)
        returnToEnd(node);
    for (ZDRAnimationNode* node : nodes)
        commit(manager, node);
    for (ZDRAnimationNode* node : nodes)
        EventCalls{manager, node, lock}.call();
}
