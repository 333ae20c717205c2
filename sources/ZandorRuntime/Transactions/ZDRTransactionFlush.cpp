#include "Host/Base/HBClock.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNotificationCenter.h"
#include "Host/Base/HBQueue.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"
#include "ZandorRuntime/Transactions/ZDRTransactionInternal.h"

#include <algorithm>

// On some thread. Guarded by the queue's mutex.
static constinit bool isFlushRunning = false;

static constinit std::atomic<double> atomicTime = 0;

double ZDRTransactionGetAtomicTime()
{
    return atomicTime;
}

bool ZDRTransactionIsFlushingHere()
{
    return ZDRTransactionGetStack().isFlushing;
}

double ZDRTransactionGetAnimationStartTime()
{
    return ZDRTransactionGetStack().isFlushing ? atomicTime.load() : HBClockNow();
}

double ZDRTransactionGetCurrentlyCommittedDuration()
{
    const ZDRAppliedTransaction* applied = ZDRTransactionGetStack().applied;
    return applied ? applied->duration : 0;
}

HBObject* ZDRTransactionGetAppliedCoreObject(const HBObject* object)
{
    const ZDRAppliedTransaction* applied = ZDRTransactionGetStack().applied;
    return applied && applied->command->object == object ? applied->command->coreObject : nullptr;
}

static HBRef<ZDRTimingFunction> timingFunctionOf(const ZDRAppliedTransaction& applied)
{
    return applied.timingFunction ? applied.timingFunction
                                  : HBRef(ZDRTimingFunctionGetDefaultFunction());
}

HBRef<ZDRTimingFunction> ZDRTransactionGetCurrentlyCommittedTimingFunction()
{
    const ZDRAppliedTransaction* applied = ZDRTransactionGetStack().applied;
    return applied ? timingFunctionOf(*applied) : nullptr;
}

namespace {

// The right to flush. Frames and other flushes wait for its end.
class FlushTurn {
public:
    explicit FlushTurn(ZDRTransactionStack& stack);
    ~FlushTurn();
    // Not when two threads would wait for each other's scene: this one draws and so does one that
    // is flushing, or this one has locked a scene and another one flushes or draws.
    bool hasCome = false;

private:
    ZDRTransactionStack& stack;
    bool ownsLock; // a thread that draws keeps its read side
};

// A scene that the flush has locked. It lives on after that, when the last command that kept it has
// gone.
struct ChangedScene {
    HBRef<ZDRScene> scene;
    std::unique_lock<ZDRSceneMutex> lock{scene->mutex};
    HBRef<ZDRAnimationManager> startedManager = nullptr; // needs frames since this flush
};

// Key paths that have led to a value, for the length of a flush, which keeps them. They lead to one
// in all objects of a class.
class KnownPaths {
public:
    bool leadSomewhere(HBObject* object, const HBString* keyPath);

private:
    struct Path {
        const HBClass* type;
        const HBString* keyPath;
        bool operator==(const Path&) const = default;
    };
    Path paths[8] = {};
    uint32_t count = 0; // the last ones stay
};

class Flush {
public:
    Flush(ZDRTransactionStack& stack, std::vector<ChangedScene>& scenes)
        : stack(stack)
        , scenes(scenes)
    {
    }
    void run();

private:
    bool takeBatch();
    bool applyBatch();
    void apply(const ZDRCommand& command);
    void releaseBatches();
    ChangedScene* lockSceneOf(const HBObject* object);
    ChangedScene& lockScene(HBRef<ZDRScene> scene);
    void addOtherScenesOf(const ZDRCommand& command, const ChangedScene& changed);

    ZDRTransactionStack& stack;
    std::vector<ChangedScene>& scenes;
    KnownPaths knownPaths;
    std::vector<HBRef<ZDRCommandQueue>> batches; // keep what they have brought up to the end
    std::vector<HBRef<ZDRTransaction>> committed;
};

} // namespace

static bool takeFlushLock()
{
    if (!ZDRSceneIsLockedHere()) {
        kZDRTransactionFlushLock.lock();
        return true;
    }
    if (kZDRTransactionFlushLock.try_lock())
        return true;
    ZDRLogErr("ZDRTransactionFlush: called under the lock of a scene while another thread flushes "
              "or draws - the main queue will apply the changes");
    return false;
}

FlushTurn::FlushTurn(ZDRTransactionStack& stack)
    : stack(stack)
    , ownsLock(!stack.lockCount && takeFlushLock())
{
    if (!ownsLock && !stack.lockCount)
        return;
    std::lock_guard lock(kZDRTransactionQueueMutex);
    hasCome = !std::exchange(isFlushRunning, true);
    if (hasCome) {
        stack.isFlushing = true;
        stack.lockCount++;
    }
}

FlushTurn::~FlushTurn()
{
    if (hasCome) {
        stack.lockCount--;
        stack.isFlushing = false;
        std::lock_guard lock(kZDRTransactionQueueMutex);
        isFlushRunning = false;
    }
    if (ownsLock)
        kZDRTransactionFlushLock.unlock();
}

static bool isOpen(const ZDRTransaction* transaction)
{
    return !transaction->isImplicit && !transaction->isCommitted;
}

// Under the queue's mutex. What follows a command of an open transaction waits with it.
static bool hasCommandsToApply()
{
    const ZDRCommand* first = ZDRCommandQueueGetFirstCommand(ZDRCommandQueueGetSharedInstance());
    return first && !isOpen(first->transaction);
}

// Whoever flushes wants to find also those changes made that another thread is applying. One that
// draws can't wait for that.
static bool isFlushNeeded(const ZDRTransactionStack& stack)
{
    std::lock_guard lock(kZDRTransactionQueueMutex);
    return hasCommandsToApply() || (isFlushRunning && !stack.lockCount);
}

bool Flush::takeBatch()
{
    std::lock_guard lock(kZDRTransactionQueueMutex);
    if (!hasCommandsToApply())
        return false;
    atomicTime = HBClockNow();
    batches.push_back(ZDRCommandQueueCreate());
    std::swap(batches.back()->blocks, ZDRCommandQueueGetSharedInstance()->blocks);
    return true;
}

template <uintptr_t size> static void prefetch(const HBObject* object) // or null
{
    for (uintptr_t offset = 0; offset < size; offset += 64)
        __builtin_prefetch(
            reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(object) + offset));
}

// What the commands hold lies all over the memory. Fetches that of a later one; of runtime objects,
// as much as a node has.
static void fetchAhead(const ZDRCommandQueue::Block& block, uint32_t index)
{
    static constexpr uint32_t kDistance = 16;
    if (index + kDistance >= block.count)
        return;
    const ZDRCommand& command = block.commands[index + kDistance];
    prefetch<64>(command.object);
    prefetch<320>(command.coreObject);
    prefetch<64>(command.arguments);
}

// False when a transaction that is still open holds up the rest.
bool Flush::applyBatch()
{
    ZDRCommandQueue* batch = batches.back();
    for (size_t block = 0; block < batch->blocks.size(); block++) {
        for (uint32_t i = 0; i < batch->blocks[block]->count; i++) {
            fetchAhead(*batch->blocks[block], i);
            const ZDRCommand& command = batch->blocks[block]->commands[i];
            if (command.isCommitMarker) {
                committed.push_back(command.transaction);
            } else if (!isOpen(command.transaction)) {
                apply(command);
            } else {
                std::lock_guard lock(kZDRTransactionQueueMutex);
                ZDRCommandQueueGiveBack(batch, block, i, ZDRCommandQueueGetSharedInstance());
                return false;
            }
        }
    }
    return true;
}

static bool isEnding(const ZDRScene* scene)
{
    return !HBRef<const ZDRScene>::adopt(scene->tryRetain() ? scene : nullptr);
}

void Flush::run()
{
    // The second pass is for what the first one has posted. Other threads go on posting, and flush
    // for themselves.
    bool goesOn = true;
    for (int pass = 0; pass < 2 && goesOn; pass++) {
        stack.hasPosted = false;
        goesOn = takeBatch() && applyBatch();
    }
    if (goesOn && stack.hasPosted)
        ZDRLogWarn("ZDRTransactionFlush: command queue still not empty after 2 passes");
    for (ZDRTransaction* transaction : committed)
        ZDRTransactionDidFlush(transaction);
    releaseBatches();
    // Scenes that end as soon as the lock is given back, which they share with others here.
    std::erase_if(scenes, [](const ChangedScene& changed) { return isEnding(changed.scene); });
}

// Objects that end with their last command may post new ones.
void Flush::releaseBatches()
{
    ZDRCommandQueue::Blocks spareBlocks;
    for (ZDRCommandQueue* batch : batches) {
        for (auto& block : batch->blocks) {
            for (uint32_t i = 0; i < block->count; i++) {
                fetchAhead(*block, i);
                block->commands[i] = {};
            }
            block->count = 0;
            spareBlocks.push_back(std::move(block));
        }
    }
    std::lock_guard lock(kZDRTransactionQueueMutex);
    std::swap(ZDRCommandQueueGetSharedInstance()->spareBlocks, spareBlocks);
}

ChangedScene& Flush::lockScene(HBRef<ZDRScene> scene)
{
    auto known = std::ranges::find(scenes, scene, &ChangedScene::scene);
    return known != scenes.end() ? *known : scenes.emplace_back(std::move(scene));
}

// Null for what is in no scene. While the flush waits for a lock, the object may move to another
// scene.
ChangedScene* Flush::lockSceneOf(const HBObject* object)
{
    if (!HBTypeIsZDREntity(object))
        return nullptr;
    auto entity = static_cast<const ZDREntity*>(object);
    for (;;) {
        for (ChangedScene& known : scenes) {
            if (ZDRGetSceneID(known.scene) == ZDRGetSceneID(entity))
                return &known;
        }
        auto scene = ZDRSceneGetSceneToLock(entity);
        if (!scene)
            return nullptr;
        lockScene(std::move(scene));
    }
}

// Changes of a value

static bool canAnimate(const ZDRValue* value, const ZDRModelInfo& place)
{
    return value && place.baseType != kZDRBaseTypePtr
        && ZDRValueGetLength(value) == ZDRSizeOfBaseType(place.baseType)
        && ZDRKeyFrameInterpolatorForType(place.baseType, place.typeSemantic);
}

// A rotation has one transition, in whichever form it is set.
static HBRef<HBString> createTransitionKey(const ZDRModelInfo& place)
{
    bool isRotation = place.typeSemantic == kZDRTypeSemanticQuaternion
        || place.typeSemantic == kZDRTypeSemanticAxisAngle;
    const void* value = isRotation ? place.owner : place.address;
    return HBStringCreateWithFormat("transition-%p", value);
}

// Leads from what is on screen now to the new value. What is added to the old one goes on.
static void startTransition(ZDRAnimationManager* manager, ZDREntity* entity,
    const ZDRModelInfo& place, const ZDRValue* value, const ZDRAppliedTransaction& applied)
{
    auto target = ZDRModelTargetCreateWithModelDescription(&place);
    ZDRAnimationManagerSetSystemTime(manager, ZDRTransactionGetAtomicTime());
    uint64_t number = ZDRAnimationManagerApplyBelowTransition(manager, target);
    auto start = ZDRValueCreate(place.baseType, 1);
    ZDRGetValue(place.owner, place.address, ZDRValueGetBytes(start), ZDRValueGetLength(start));

    auto animation = ZDRSimpleAnimationCreate();
    ZDRSimpleAnimationSetStartValue(animation, start);
    ZDRSimpleAnimationSetEndValue(animation, value);
    ZDRAnimationSetOwner(animation, entity);
    ZDRAnimationSetIsImplicit(animation, true);
    ZDRAnimationSetDuration(animation, applied.duration);
    // The next frame may have taken its time before this flush, and must not show the end.
    ZDRAnimationSetFillModeMask(animation, kZDRFillModeBackwards);
    ZDRAnimationSetTimingFunction(animation, timingFunctionOf(applied).get());
    auto key = createTransitionKey(place);
    ZDRAnimationManagerAddAnimationForKey(manager, animation, target, entity, key, nullptr);
    // The new value becomes the model alone. It must come back even if no frame follows.
    const HBRef<ZDRAnimationNode>& node =
        *ZDRAnimationManagerGetAnimationsForObject(manager, entity)->find(key);
    if (node->stack)
        node->stack->isShowing = true;
    ZDRAnimationManagerApplyAboveTransition(manager, node, number);
}

bool KnownPaths::leadSomewhere(HBObject* object, const HBString* keyPath)
{
    Path path{object->objectClass(), keyPath};
    if (std::ranges::find(paths, path) != std::end(paths))
        return true;
    if (!ZDRHBTypeGetModelInfoAtPath(object, keyPath).address)
        return false;
    paths[count++ % std::size(paths)] = path;
    return true;
}

static void refusePath(const ZDRCommand& command)
{
    ZDRLogErr("invalid keypath: %@ sent to object %@", command.keyPath, command.object);
}

static ZDRValue* valueIn(const ZDRCommand& command)
{
    auto list = HBCast<HBArray>(command.arguments);
    return HBCast<ZDRValue>(list ? list->at(0) : command.arguments.get());
}

// True when the value moves to its new state by itself, so that nothing is left to apply.
static bool animateChange(const ZDRCommand& command, ZDRScene* scene,
    ZDRAppliedTransaction& applied, KnownPaths& knownPaths)
{
    ZDRAnimationManager* manager = ZDRSceneGetAnimationManager(scene);
    if (!manager || !command.keyPath || !command.arguments)
        return false;
    // While nothing animates, nobody needs to know what the path leads to, if anything.
    if (applied.duration <= 0 && manager->animatedObjects.empty()
        && ZDRSceneGetModelValueStorage(scene)->items.empty()) {
        applied.duration = 0;
        if (!knownPaths.leadSomewhere(command.coreObject, command.keyPath))
            refusePath(command);
        return false;
    }
    ZDRModelInfo place = ZDRHBTypeGetModelInfoAtPath(command.coreObject, command.keyPath);
    if (!place.address) {
        refusePath(command);
        return false;
    }
    auto entity = static_cast<ZDREntity*>(command.coreObject.get());
    const ZDRValue* value = valueIn(command);
    bool hasSize = place.baseType != kZDRBaseTypeNone;
    bool animates = applied.duration > 0 && hasSize && canAnimate(value, place);
    if (animates) {
        startTransition(manager, entity, place, value, applied);
    } else {
        applied.duration = 0;
        if (ZDRAnimationManagerGetAnimationsForObject(manager, entity)) {
            ZDRAnimationManagerRemoveAnimationForKey(
                manager, entity, createTransitionKey(place).get());
        }
    }
    if (value && hasSize) {
        ZDRModelValueStorageUpdateModelValueWithValue(
            ZDRSceneGetModelValueStorage(scene), &place, value);
    }
    return animates;
}

static bool needsFrames(const ChangedScene* changed)
{
    ZDRAnimationManager* manager = changed ? ZDRSceneGetAnimationManager(changed->scene) : nullptr;
    return manager && ZDRAnimationManagerNeedsRedraw(manager);
}

// A scene that animates the value, too, would bring back the old one.
static void storeModelValue(const ZDRScene* scene, const ZDRCommand& command)
{
    ZDRModelValueStorage* storage = ZDRSceneGetModelValueStorage(scene);
    const ZDRValue* value = valueIn(command);
    if (!command.keyPath || !value || storage->items.empty())
        return;
    ZDRModelInfo place = ZDRHBTypeGetModelInfoAtPath(command.coreObject, command.keyPath);
    if (place.address && place.baseType != kZDRBaseTypeNone)
        ZDRModelValueStorageUpdateModelValueWithValue(storage, &place, value);
}

// They have the lock of the changed one, and what moves there moves in them.
void Flush::addOtherScenesOf(const ZDRCommand& command, const ChangedScene& changed)
{
    bool moves = needsFrames(&changed);
    uint64_t sceneID = ZDRGetSceneID(changed.scene);
    for (ZDRScene* scene : ZDRCopyOtherScenes(command.coreObject, sceneID)) {
        ChangedScene& other = lockScene(scene);
        storeModelValue(scene, command);
        if (moves)
            other.startedManager = ZDRSceneGetAnimationManager(scene);
    }
}

void Flush::apply(const ZDRCommand& command)
{
    ZDRAppliedTransaction applied = ZDRTransactionGetSettings(command.transaction);
    applied.command = &command;
    stack.applied = &applied;
    ChangedScene* changed = lockSceneOf(command.coreObject);
    bool neededFrames = needsFrames(changed);
    if (!changed || !animateChange(command, changed->scene, applied, knownPaths)) {
        command.applyFunction(command.object, command.commandID, command.arguments, command.keyPath,
            applied.duration);
    }
    if (!neededFrames && needsFrames(changed))
        changed->startedManager = ZDRSceneGetAnimationManager(changed->scene);
    stack.applied = nullptr;
    if (changed && ZDRAnythingIsShared())
        addOtherScenesOf(command, *changed);
}

// The whole

static void tellObservers(const ChangedScene& changed)
{
    HBNotificationPost(kZDRSceneDidUpdateNotification, changed.scene.get());
    if (changed.startedManager)
        HBNotificationPost(kZDRSystemTimeBasedAnimationStarted, changed.startedManager.get());
}

void ZDRTransactionFlush()
{
    ZDRTransactionStack& stack = ZDRTransactionGetStack();
    if (stack.isFlushing || !isFlushNeeded(stack))
        return;
    if (ZDRSceneIsEndingHere()) // whose lock the flush needs may wait for that end
        return ZDRTransactionFlushOnMainQueue();
    std::vector<ChangedScene> scenes;
    {
        FlushTurn turn(stack);
        if (!turn.hasCome)
            return ZDRTransactionFlushOnMainQueue();
        Flush(stack, scenes).run();
    }
    for (ChangedScene& changed : scenes)
        changed.lock.unlock();
    for (const ChangedScene& changed : scenes)
        tellObservers(changed);
}

void ZDRTransactionFlushOnMainQueue()
{
    // Read first: many threads may ask for it at once, after each change.
    static constinit std::atomic<bool> isQueued = false;
    if (isQueued || isQueued.exchange(true))
        return;
    HBMainQueueAsync([] {
        isQueued = false;
        ZDRTransactionFlush();
    });
}
