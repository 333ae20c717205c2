/*
 * Gives a scene its life and its services, and lets a thread get from an ID to the scene. Creation
 * takes an ID, makes the services and only then enters the scene in a table under registryMutex;
 * lookups retain it before they let that mutex go. Destruction marks the entry with its thread,
 * lets the nodes leave while they can still find the scene, drops the services, removes the entry
 * and wakes the threads that wait for an end. The rest reads and sets fields, or passes on what
 * nodes report to the constraint manager, the engine pipeline and the notification center.
 */
#include "ZandorRuntime/Core/ZDRScene.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Controllers/ZDRConstraintManager.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Engine/ZDREngineNotificationQueue.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <cassert>
#include <thread>

// The registry

namespace {

// It stays until the scene has gone with everything that it kept.
struct RegisteredScene {
    ZDRScene* scene = nullptr; // not retained; null once its nodes have left
    std::thread::id finalizer; // the thread that destroys the scene, once it has begun
};

using SceneRegistry = HBTable<uint64_t, RegisteredScene>;

} // namespace

static constinit HBMutex registryMutex{"scene registry"}; // guards all below
// Starts at 1, since 0 stands for no scene in the lookups.
static constinit uint64_t nextSceneID = 1;

static SceneRegistry& ZDRSceneRegistryGetSharedInstance()
{
    // Never deleted, so a scene that ends while the process exits still finds the table.
    static SceneRegistry* registry = new SceneRegistry;
    return *registry;
}

// Call it with registryMutex held: finalize clears the entry's pointer under that mutex, so the
// object can't go between the test and tryRetain. Once the last reference has gone the result is
// null. The reference that tryRetain took passes to the result and isn't counted twice.
static HBRef<ZDRScene> retainIfAlive(const RegisteredScene& entry)
{
    bool isAlive = entry.scene && entry.scene->tryRetain();
    return HBRef<ZDRScene>::adopt(isAlive ? entry.scene : nullptr);
}

HBRef<ZDRScene> ZDRSceneGetSceneWithSceneID(uint64_t sceneID)
{
    if (!sceneID)
        return nullptr;
    std::lock_guard lock(registryMutex);
    RegisteredScene* entry = ZDRSceneRegistryGetSharedInstance().find(sceneID);
    if (!entry)
        return nullptr;
    if (auto scene = retainIfAlive(*entry))
        return scene;
    // The thread that destroys the scene gets it even now, so that leaving nodes reach its
    // services. A default thread ID equals that of no running thread, so the result is null for
    // everyone until beginEnd has run, and again once finalize has cleared the pointer.
    return entry->finalizer == std::this_thread::get_id() ? entry->scene : nullptr;
}

HBRef<ZDRModelValueStorage> ZDRSceneGetOtherStorageWithValue(const void* address, uint64_t sceneID)
{
    if (!ZDRAnythingIsShared())
        return nullptr;
    std::lock_guard lock(registryMutex);
    SceneRegistry& registry = ZDRSceneRegistryGetSharedInstance();
    RegisteredScene* own = registry.find(sceneID);
    // A scene that has its lock for itself shares nothing, so the search ends here.
    if (!own || !own->scene || !own->scene->mutex.isUnited())
        return nullptr;
    // They aren't retained: whoever let the last reference go here would take the scene apart.
    for (auto [otherID, other] : registry) {
        // Holding the other scene's mutex shows that it has the same lock as the caller's scene;
        // without that its storage must not be read from this thread.
        if (otherID != sceneID && other.scene && other.scene->mutex.isHeld()
            && other.scene->modelValueStorage->items.contains(address))
            return other.scene->modelValueStorage;
    }
    return nullptr;
}

// The end of scenes

static constinit std::atomic<uint32_t> endingSceneCount = 0; // being taken apart now
static constinit std::atomic<uint32_t> endedSceneCount = 0;  // wakes those who wait
static constinit thread_local int32_t endingHereCount = 0;   // one scene may hold another one

// For the check of the lock order: whoever takes a scene apart must not wait for a lock under which
// others may wait for that.
static constexpr HBLockLabel endLabel{"end of a scene", HBLockPlace::SceneEnd, true};

bool ZDRSceneIsEndingHere()
{
    return endingHereCount;
}

// Returns as soon as the count differs from endedCount. If it was read as 7 and a scene ends
// before the wait begins, the count is 8 and the wait returns at once, so no wake-up is lost. For
// the lock order check the wait counts as taking a lock.
static void waitForAnEnd(uint32_t endedCount)
{
    if constexpr (kHBLockOrderIsChecked)
        HBLockOrderWillLock(endLabel);
    endedSceneCount.wait(endedCount);
    if constexpr (kHBLockOrderIsChecked)
        HBLockOrderWillUnlock(endLabel);
}

HBRef<ZDRScene> ZDRSceneGetSceneToLock(const ZDREntity* entity)
{
    for (;;) {
        // Read before the ID and the number of ending scenes. Read after them, it could already
        // include the end that is to be waited for, and the thread might sleep for good.
        uint32_t endedCount = endedSceneCount;
        uint64_t sceneID = entity->sceneID;
        // Nodes leave one by one, while their neighbours are still taken apart.
        bool isEnding = endingSceneCount;
        if (sceneID) {
            // Held for one round only: beginEnd and completeEnd need this mutex to get on, and the
            // loop depends on their progress.
            std::lock_guard lock(registryMutex);
            if (RegisteredScene* entry = ZDRSceneRegistryGetSharedInstance().find(sceneID)) {
                if (auto scene = retainIfAlive(*entry))
                    return scene;
                // This thread has locked it together with others, and its end waits for that.
                if (entry->scene && entry->scene->mutex.isHeld()) {
                    // beginEnd sets the finalizer before it waits for the lock that this thread
                    // has, so the rounds without a finalizer are few. Once it is set, the end
                    // can't go on before this thread unlocks, and the scene can be handed out.
                    if (entry->finalizer != std::thread::id())
                        return entry->scene;
                    continue; // its last reference has just gone
                }
                isEnding = true; // or is about to
            }
        }
        // A thread that is itself taking a scene apart would wait for its own end, so it gets null
        // instead. So does an entity that is in no scene while none is ending.
        if (!isEnding || ZDRSceneIsEndingHere())
            return nullptr;
        waitForAnEnd(endedCount);
    }
}

// Creation and destruction

static void initialize(HBObject* object)
{
    auto scene = static_cast<ZDRScene*>(object);
    {
        std::lock_guard lock(registryMutex);
        scene->sceneID = nextSceneID++;
    }
    scene->animationManager = ZDRAnimationManagerCreate();
    ZDRAnimationManagerSetSceneID(scene->animationManager, ZDRGetSceneID(scene));
    scene->constraintManager = ZDRConstraintManagerCreate(scene);
    scene->modelValueStorage = ZDRModelValueStorageCreate();
    scene->enginePipeline = ZDREnginePipelineCreate();
    scene->enginePipeline->sceneID = scene->sceneID;
    ZDREnginePipelineStartObserving(scene->enginePipeline);
    ZDRAnimationManagerSetModelValueStorage(scene->animationManager, scene->modelValueStorage);

    std::lock_guard lock(registryMutex);
    ZDRSceneRegistryGetSharedInstance().set(scene->sceneID, {scene, {}});
}

// The finalizer is set before the lock is awaited, because ZDRSceneGetSceneToLock looks for it on
// a thread that may have that lock. A scene that shares its lock with no other is taken apart
// without one.
static void beginEnd(ZDRScene* scene)
{
    {
        std::lock_guard lock(registryMutex);
        ZDRSceneRegistryGetSharedInstance()[scene->sceneID].finalizer = std::this_thread::get_id();
    }
    // What others show, too, is changed under the lock that they have together.
    if (scene->mutex.isUnited())
        scene->mutex.lock();
    if constexpr (kHBLockOrderIsChecked)
        HBLockOrderDidTryLock(endLabel);
    endingHereCount++;
    endingSceneCount++;
}

// The entry has to go before endedSceneCount changes: a thread that read the new count and still
// found the entry would wait for an end that is already over.
static void completeEnd(ZDRScene* scene)
{
    {
        std::lock_guard lock(registryMutex);
        ZDRSceneRegistryGetSharedInstance().remove(ZDRGetSceneID(scene));
    }
    // Lowered before endedSceneCount is raised, for the same reason: whoever sees the new count
    // must no longer see this scene as ending.
    endingSceneCount--;
    endingHereCount--;
    if constexpr (kHBLockOrderIsChecked)
        HBLockOrderWillUnlock(endLabel);
    endedSceneCount++;
    endedSceneCount.notify_all();
    if (scene->mutex.isUnited())
        scene->mutex.unlock();
}

// The order matters: nodes leave first, while the entry still leads this thread to the scene; then
// the pointer is cleared; only then are the services released.
static void finalize(HBObject* object)
{
    auto scene = static_cast<ZDRScene*>(object);
    beginEnd(scene);
    // Its nodes may live on. While they leave they still find the scene and its services.
    if (scene->rootNode && ZDRGetSceneID(scene->rootNode) == ZDRGetSceneID(scene))
        ZDRSetSceneID(scene->rootNode, 0);
    if (scene->constraintManager)
        scene->constraintManager->scene = nullptr;
    {
        // From here on no lookup returns the scene, not even on this thread. The entry itself
        // stays, so other threads in ZDRSceneGetSceneToLock still see that an end is under way and
        // wait.
        std::lock_guard lock(registryMutex);
        ZDRSceneRegistryGetSharedInstance()[scene->sceneID].scene = nullptr;
    }
    // Each of these may hold the last reference to a node, and other threads its neighbours.
    scene->rootNode = nullptr;
    scene->animationManager = nullptr;
    scene->constraintManager = nullptr;
    scene->modelValueStorage = nullptr;
    scene->deformerManager = nullptr;
    scene->filteredNodes = nullptr;
    scene->enginePipeline = nullptr;
    scene->background = nullptr;
    ZDREntityRemoveAllAnimations(scene);
    scene->attributes = nullptr;
    completeEnd(scene);
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto scene = static_cast<ZDRScene*>(object);
    auto attributes = ZDREntityGetAttributes(scene);
    // The entries hold the addresses of the scene's own fields, so they are read where they stand.
    // The attributes are the exception: their object is passed along with its address.
    return ZDRInstanceVariablesCreate({
        {"root"_hb, kZDRBaseTypePtr, &scene->rootNode, kZDRTypeSemanticObjectSlot},
        {"startTime"_hb, kZDRBaseTypeDouble, &scene->startTime},
        {"endTime"_hb, kZDRBaseTypeDouble, &scene->endTime},
        {"frameRate"_hb, kZDRBaseTypeHGFloat, &scene->frameRate},
        {"playbackSpeed"_hb, kZDRBaseTypeHGFloat, &scene->playbackSpeed},
        {"attributes"_hb, kZDRBaseTypePtr, attributes.get(), kZDRTypeSemanticObject, attributes},
        {"upAxis"_hb, kZDRBaseTypeVector3, &scene->upAxis},
        {"unit"_hb, kZDRBaseTypeFloat, &scene->unit},
        {"animationManager"_hb, kZDRBaseTypePtr, &scene->animationManager,
            kZDRTypeSemanticObjectSlot},
        {"background"_hb, kZDRBaseTypePtr, &scene->background, kZDRTypeSemanticObjectSlot},
        {"sceneID"_hb, kZDRBaseTypeInt, &scene->sceneID},
    });
}

// A scene keeps the ID that initialize gave it, so a request to change it is ignored.
static void setSceneID(HBObject*, uint64_t, bool) { }

// The scene itself comes before its nodes when both have the identifier.
static HBObject* searchByID(HBObject* object, HBObject* identifier)
{
    auto scene = static_cast<ZDRScene*>(object);
    return ZDREqual(scene->identifier, identifier) ? scene
                                                   : ZDRSearchByID(scene->rootNode, identifier);
}

static constexpr ZDRProtocolWords protocols{
    .resolveModelPath = ZDRSceneResolveModelPath,
    .copyInstanceVariables = copyInstanceVariables,
    .setSceneID = setSceneID,
    .searchByID = searchByID,
    .initWithPropertyList = ZDRSceneInitWithPropertyList,
    .copyPropertyList = ZDRSceneCopyPropertyList,
    .finalizeDeserialization = ZDRSceneFinalizeDeserialization,
    .fillLibraryForSerialization = ZDRSceneFillLibraryForSerialization,
};

constinit HBClass kZDRSceneContextClass{
    .name = "ZDRScene",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRScene>,
    .init = initialize,
    .finalize = finalize,
    .protocols = &protocols,
};

uint32_t ZDRSceneGetTypeID()
{
    return ZDRTypeRegister(kZDRSceneContextClass);
}

HBRef<ZDRScene> ZDRSceneCreate()
{
    return HBCreate<ZDRScene>();
}

void ZDRSceneWillDie(ZDRScene*) { }

void ZDRSceneShareLock(ZDRScene* scene, ZDRScene* other)
{
    // Takes both without a fixed order and without deadlock, so two threads may unite the same
    // pair from opposite sides. Nobody else can be inside either scene while the two locks become
    // one.
    std::scoped_lock lock(scene->mutex, other->mutex);
    scene->mutex.unite(other->mutex);
}

// Counts each recursive lock: after two locks and one unlock it is 1, and the thread still counts
// as having a scene locked. Code that locks the mutex directly, as beginEnd does, isn't counted.
static constinit thread_local int32_t lockCount = 0; // of all scenes

void ZDRSceneLock(ZDRScene* scene)
{
    scene->mutex.lock();
    lockCount++;
}

bool ZDRSceneTryLock(ZDRScene* scene)
{
    bool isLocked = scene->mutex.try_lock();
    // Adds 1 on success and 0 on failure, so only a successful try is to be followed by
    // ZDRSceneUnlock.
    lockCount += isLocked;
    return isLocked;
}

void ZDRSceneUnlock(ZDRScene* scene)
{
    lockCount--;
    scene->mutex.unlock();
}

bool ZDRSceneIsLockedHere()
{
    return lockCount;
}

// True also for an ID that leads to no scene, and when this thread has the lock already, as it is
// recursive. The lock is given back at the end of the expression, so the answer holds for that
// moment only and protects nothing.
bool ZDRSceneIsOpenHere(uint64_t sceneID)
{
    auto scene = ZDRSceneGetSceneWithSceneID(sceneID);
    return !scene || std::unique_lock(scene->mutex, std::try_to_lock);
}

// The tree

ZDRNode* ZDRSceneGetRootNode(const ZDRScene* scene)
{
    return scene->rootNode;
}

void ZDRSceneSetRootNode(ZDRScene* scene, ZDRNode* node)
{
    assert(ZDRSceneIsOpenHere(ZDRGetSceneID(scene)));
    if (scene->rootNode == node)
        return;
    // Keeps the old root alive until the end of the function, though the scene may have held its
    // last reference. The scene names the new root already while the old nodes leave.
    HBRef<ZDRNode> old = std::exchange(scene->rootNode, node);
    // The old nodes give their renderer elements back before the store is emptied.
    if (old && ZDRGetSceneID(old) == ZDRGetSceneID(scene))
        ZDRSetSceneID(old, 0);
    else if (old)
        ZDRLogWarn("ZDRSceneSetRootNode - old root node seems to be already connected to another "
                   "scene");
    // Has to come before the new nodes move in, or what they bring to the pipeline would be
    // emptied with the rest.
    ZDREnginePipelineReset(scene->enginePipeline);
    if (node)
        ZDRNodeMoveToScene(node, ZDRGetSceneID(scene));
}

// Properties

double ZDRSceneGetStartTime(const ZDRScene* scene)
{
    return scene->startTime;
}

void ZDRSceneSetStartTime(ZDRScene* scene, double seconds)
{
    scene->startTime = seconds;
}

double ZDRSceneGetEndTime(const ZDRScene* scene)
{
    return scene->endTime;
}

void ZDRSceneSetEndTime(ZDRScene* scene, double seconds)
{
    scene->endTime = seconds;
}

double ZDRSceneGetDuration(const ZDRScene* scene)
{
    // Computed on each call: a start of 2 and an end of 5 give 3. The setters don't compare the
    // two, so an end before the start gives a negative duration.
    return scene->endTime - scene->startTime;
}

double ZDRSceneGetFrameRate(const ZDRScene* scene)
{
    return scene->frameRate;
}

void ZDRSceneSetFrameRate(ZDRScene* scene, double framesPerSecond)
{
    scene->frameRate = framesPerSecond;
}

double ZDRSceneGetPlaybackSpeed(const ZDRScene* scene)
{
    return scene->playbackSpeed;
}

void ZDRSceneSetPlaybackSpeed(ZDRScene* scene, double speed)
{
    scene->playbackSpeed = speed;
}

float ZDRSceneGetUnit(const ZDRScene* scene)
{
    return scene->unit;
}

void ZDRSceneSetUnit(ZDRScene* scene, float unit)
{
    scene->unit = unit;
}

void ZDRSceneGetUpAxis(const ZDRScene* scene, ZDRVector3* axis)
{
    *axis = scene->upAxis;
}

void ZDRSceneSetUpAxis(ZDRScene* scene, const ZDRVector3& axis)
{
    scene->upAxis = axis;
}

HBObject* ZDRSceneGetAttribute(const ZDRScene* scene, const HBString* key)
{
    return ZDREntityGetAttribute(scene, key);
}

void ZDRSceneSetAttribute(ZDRScene* scene, HBString* key, HBObject* value)
{
    ZDREntitySetAttribute(scene, key, value);
}

bool ZDRSceneHasAttribute(const ZDRScene* scene, const HBString* key)
{
    return ZDREntityHasAttribute(scene, key);
}

ZDREffectSlot* ZDRSceneGetBackgroundMap(ZDRScene* scene, bool create)
{
    // Without create, a scene that has no background gives null, so a caller can look without
    // making a slot.
    if (!scene->background && create)
        scene->background = ZDREffectSlotCreate(scene, kZDREffectSlotBackground);
    return scene->background;
}

// Services

ZDRAnimationManager* ZDRSceneGetAnimationManager(const ZDRScene* scene)
{
    return scene->animationManager;
}

void ZDRSceneSetAnimationManager(ZDRScene* scene, ZDRAnimationManager* manager)
{
    // A manager that comes from outside is bound as initialize binds the first one, to this
    // scene's ID and its model values. Null is allowed and leaves the scene without a manager.
    scene->animationManager = manager;
    if (!manager)
        return;
    ZDRAnimationManagerSetSceneID(manager, ZDRGetSceneID(scene));
    ZDRAnimationManagerSetModelValueStorage(manager, scene->modelValueStorage);
}

ZDRConstraintManager* ZDRSceneGetControllerManager(const ZDRScene* scene)
{
    return scene->constraintManager;
}

ZDRModelValueStorage* ZDRSceneGetModelValueStorage(const ZDRScene* scene)
{
    return scene->modelValueStorage;
}

ZDREnginePipeline* ZDRSceneGetEnginePipeline(const ZDRScene* scene)
{
    return scene->enginePipeline;
}

HBSet* ZDRSceneGetRegisteredNodeFilters(const ZDRScene* scene)
{
    return scene->filteredNodes;
}

void ZDRScenePostPipelineEvent(
    ZDRScene* scene, ZDRPipelineEvent event, HBObject* object, HBString* key)
{
    if (!scene)
        return;
    // Each scene has a queue of its own, so the event is put once into that of every scene that
    // shows the object.
    auto post = [=](const ZDRScene* shown) {
        ZDREngineNotificationQueueEnqueueEvent(
            ZDREnginePipelineGetNotificationQueue(shown->enginePipeline), event, object, key);
    };
    post(scene);
    // The ID leaves out the scene that has just been served. The references in the copied list
    // keep the others alive during the loop.
    for (const ZDRScene* other : ZDRCopyOtherScenes(object, ZDRGetSceneID(scene)))
        post(other);
}

void ZDRSceneInvalidatePasses(ZDRScene* scene, const HBObject* object)
{
    auto post = [](ZDRScene* shown) {
        ZDRNotificationCenterPostNotification(ZDRNotificationCenterGetSharedInstance(),
            kZDRNotificationEngineContextInvalidatePasses, shown);
    };
    post(scene);
    // With a null scene 0 is passed, which is no scene's ID, so no scene is left out.
    for (ZDRScene* other : ZDRCopyOtherScenes(object, scene ? ZDRGetSceneID(scene) : 0))
        post(other);
}

// What nodes tell

static HBRef<HBString> constraintsKey(ZDRNode* node)
{
    return HBStringCreateWithFormat("nodeConstraints-%p", static_cast<void*>(node));
}

// The set exists only while it has members: the first filtered node makes it and the last one to
// go drops it, so null can be read as no filters. The passes are invalidated on each call, even
// when the membership stays as it was.
static void setIsFiltered(ZDRScene* scene, ZDRNode* node, bool filtered)
{
    if (filtered) {
        if (!scene->filteredNodes)
            scene->filteredNodes = HBMutableSetCreate();
        scene->filteredNodes->add(node);
    } else if (scene->filteredNodes) {
        scene->filteredNodes->remove(node);
        if (!scene->filteredNodes->count())
            scene->filteredNodes = nullptr;
    }
    ZDRSceneInvalidatePasses(scene);
}

// A node that has just appeared shows at once what its constraints make of it.
void ZDRSceneRegisterNodeConstrains(ZDRScene* scene, ZDRNode* node)
{
    ZDRConstraintManagerSetConstraintsForKey(scene->constraintManager, ZDRNodeGetConstraints(node),
        node, constraintsKey(node).get(), node->flags & kZDRNodeWasSeen);
}

// What they have made may still be fading.
void ZDRSceneRemoveNodeConstraints(ZDRScene* scene, ZDRNode* node)
{
    // The second test catches a node whose constraints are gone while its transforms still carry
    // their effect; its entry would otherwise stay behind.
    if (ZDRNodeGetConstraints(node) || ZDRTransformsAreConstrained(node->transforms))
        ZDRConstraintManagerRemoveConstraintsForKey(
            scene->constraintManager, constraintsKey(node).get());
}

void ZDRSceneNodeHasMoved(ZDRScene* scene, ZDRNode* node, const ZDRNode* moved)
{
    // The last argument is false for the node that got the new parent and true for those below it,
    // which were only carried along.
    ZDRConstraintManagerGoOnFromSeenForKey(
        scene->constraintManager, constraintsKey(node).get(), node != moved);
}

// It begins as if constraints had brought it there.
void ZDRSceneShowNodeComingFrom(ZDRScene* scene, ZDRNode* node, const ZDRMatrix4x4& place)
{
    if (!ZDRNodeShowAt(node, place))
        return;
    HBRef<HBString> key = constraintsKey(node);
    // The entry must be there before the flight can start under its key. Unlike in the usual
    // registration the node is passed as seen, whatever its flag says.
    ZDRConstraintManagerSetConstraintsForKey(
        scene->constraintManager, ZDRNodeGetConstraints(node), node, key, true);
    ZDRConstraintManagerFlyFromForKey(scene->constraintManager, key, place);
}

void ZDRSceneRegisterNodeFilters(ZDRScene* scene, ZDRNode* node)
{
    // Serves for both directions: a node whose filters have become null is taken out of the set.
    setIsFiltered(scene, node, ZDRNodeGetFilters(node) != nullptr);
}

void ZDRSceneNodeWillBeRemoved(ZDRScene* scene, ZDRNode* node)
{
    ZDREnginePipelineRemoveNodeFromRendering(scene->enginePipeline, node);
    // It may be a point of view on its way, where a hidden one can look from, too.
    if (ZDRNodeGetConstraints(node))
        ZDRConstraintManagerKeepRemainderForKey(
            scene->constraintManager, constraintsKey(node).get());
    // Tested first because setIsFiltered invalidates the passes each time, which a node without
    // filters doesn't call for.
    if (ZDRNodeGetFilters(node))
        setIsFiltered(scene, node, false);
}
