#pragma once

#include "Host/Base/HBLock.h"
#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Animation/ZDRAnimationStack.h"

struct ZDRModelTarget;
struct ZDRModelValueStorage;

extern HBClass kZDRAnimationManagerContextClass;

// What a stack is found by. A vector and its x lie at one address but are animated apart.
struct ZDRAnimationStackKey {
    const void* address;
    ZDRBaseType baseType;
    bool operator==(const ZDRAnimationStackKey&) const = default;
};

template <> struct std::hash<ZDRAnimationStackKey> {
    size_t operator()(const ZDRAnimationStackKey& key) const
    {
        return HBByValue::mix(reinterpret_cast<size_t>(key.address) + size_t(key.baseType));
    }
};

// The playing animations of a scene, by the value that they drive and by the object and key to
// which they were added. Used under the lock of the scene.
struct ZDRAnimationManager : HBObject {
    static constexpr HBClass& kClass = kZDRAnimationManagerContextClass;

    using Nodes = HBTable<HBRef<HBString>, HBRef<ZDRAnimationNode>, HBObjectsByValue>; // by key
    struct AnimatedObject {
        HBRef<HBObject> object; // null for the manager's own scene, which it must not keep
        Nodes nodes;
    };

    uint64_t sceneID = 0; // 0: in no scene, and without a lock to take
    HBRef<ZDRModelValueStorage> modelValueStorage;
    HBTable<ZDRAnimationStackKey, HBRef<ZDRAnimationStack>> stacks;
    HBTable<HBObject*, AnimatedObject> animatedObjects;
    HBTable<HBRef<ZDRAnimationNode>> groupNodes; // the root of each group

    HBMutex eventMutex{"animation events"}; // guards the list of nodes with pending events
    std::vector<HBRef<ZDRAnimationNode>> pendingNodes;
    std::vector<ZDRDueAnimationEvent> dueEvents; // of the walk that is under way
    // What has been replaced or is over, by its object. It stays in its stack until the next
    // callbacks.
    HBTable<const HBObject*, std::vector<ZDRAnimationNode*>> leavingNodes;

    // Callbacks may change the stacks while a frame walks over them. So it walks over a list, which
    // is made anew after a change. What has left meanwhile stays in memory until the walk is over.
    // Among values that change with each other, the one whose animation was added last comes last.
    std::vector<ZDRAnimationStack*> stackList;
    bool stacksHaveChanged = false;
    int32_t walkCount = 0; // callbacks may begin another one
    std::vector<HBRef<HBObject>> removedObjects;

    uint64_t lastNodeNumber = 0;
    uint64_t frame = 0;             // the number of the last one
    double frameTime = 0;           // its system time
    double sceneTime = 0;           // and its scene time
    double systemTime = 0;          // of the last frame or flush
    int32_t sceneTimeNodeCount = 0; // in stacks
    int32_t constantStackCount = 0;
    uint64_t revision = 0;    // of all animations, in the last frame
    bool immediate = false;   // values are being evaluated between frames
    bool isReturning = false; // to what an earlier frame has shown
};

uint32_t ZDRAnimationManagerGetTypeID();
HBRef<ZDRAnimationManager> ZDRAnimationManagerCreate();

// Told by the scene.
void ZDRAnimationManagerSetSceneID(ZDRAnimationManager* manager, uint64_t sceneID);
void ZDRAnimationManagerSetModelValueStorage(
    ZDRAnimationManager* manager, ZDRModelValueStorage* storage);
ZDRModelValueStorage* ZDRAnimationManagerGetModelValueStorage(const ZDRAnimationManager* manager);

// Adding replaces what the object has under the key. An animation that is no group drives the given
// target; the channel may be null.
void ZDRAnimationManagerAddAnimationForKey(ZDRAnimationManager* manager, ZDRAnimation* animation,
    ZDRModelTarget* target, HBObject* object, HBString* key, ZDRAnimationChannel* channel);
void ZDRAnimationManagerAddAnimationGroupForKey(
    ZDRAnimationManager* manager, ZDRAnimationGroup* group, HBObject* object, HBString* key);
// For a group that was loaded with the scene: adds it to the entity that its targets have in
// common. The manager may be null.
void ZDRAnimationManagerAddAnimationGroupToSceneForKey(ZDRAnimationManager* manager,
    ZDRAnimationGroup* group, ZDRScene* scene, ZDRLibrary* library, HBString* key);

void ZDRAnimationManagerRemoveAnimationForKey(
    ZDRAnimationManager* manager, HBObject* object, HBString* key);
void ZDRAnimationManagerExecRemoveAnimation(
    ZDRAnimationManager* manager, HBObject* object, HBString* key); // the same
// An object that leaves the scene gets its model values back at once: no frame will reach it.
void ZDRAnimationManagerRemoveAnimationsForObject(
    ZDRAnimationManager* manager, HBObject* object, bool leavesScene = false);
void ZDRAnimationManagerRemoveAnimationNode(ZDRAnimationManager* manager, ZDRAnimationNode* node);

void ZDRAnimationManagerPauseAnimationForKey(
    ZDRAnimationManager* manager, HBObject* object, HBString* key, bool paused);
void ZDRAnimationManagerPauseAnimationNode(
    ZDRAnimationManager* manager, ZDRAnimationNode* node, bool paused);
bool ZDRAnimationManagerGetAnimationForKeyIsPaused(
    const ZDRAnimationManager* manager, HBObject* object, HBString* key);

ZDRAnimation* ZDRAnimationManagerGetAnimationForKey(
    const ZDRAnimationManager* manager, HBObject* object, HBString* key);
const ZDRAnimationManager::Nodes* ZDRAnimationManagerGetAnimationsForObject(
    const ZDRAnimationManager* manager, HBObject* object); // null for none
ZDRAnimationStack* ZDRAnimationManagerGetStackWithTarget(
    const ZDRAnimationManager* manager, const ZDRModelTarget* target);
int64_t ZDRAnimationManagerGetCountOfAnimationsWithTarget(
    const ZDRAnimationManager* manager, const ZDRModelTarget* target);
// As for a stack, over all of them.
bool ZDRAnimationManagerGetSceneTimeRange(
    const ZDRAnimationManager* manager, double* start, double* end);
bool ZDRAnimationManagerIsEmpty(const ZDRAnimationManager* manager);
bool ZDRAnimationManagerContainsSceneTimeBasedAnimation(const ZDRAnimationManager* manager);

double ZDRAnimationManagerGetSceneTime(const ZDRAnimationManager* manager);
double ZDRAnimationManagerGetSystemTime(const ZDRAnimationManager* manager);
void ZDRAnimationManagerSetSystemTime(ZDRAnimationManager* manager, double seconds);

// A frame, after ZDRModelValueStoragePrepareNextFrame: evaluates everything and writes the results
// into the objects. The system time is that of HBClockNow. True when a value was written by an
// animation.
bool ZDRAnimationManagerApply(ZDRAnimationManager* manager, double systemTime, double sceneTime);
// In a frame of the scene: moves what others share with it and animate, since nobody may draw them,
// on the clock of this one. Adds their managers, for the callbacks. True while something changes
// with the system time.
bool ZDRAnimationManagerApplyForScene(ZDRScene* scene, double systemTime, double sceneTime,
    std::vector<HBRef<ZDRAnimationManager>>* managers);
// Only what drives one value, between frames: no animation starts or ends by it.
bool ZDRAnimationManagerApplyAnimationsForTarget(
    ZDRAnimationManager* manager, ZDRModelTarget* target);
// What a transition starts from: the value as it is seen now, also where a change has written over
// what drives parts of it, but without what is added on top. That goes on above the transition:
// once its node is there, the second one gives it the resulting number, and shows both.
uint64_t ZDRAnimationManagerApplyBelowTransition(
    ZDRAnimationManager* manager, const ZDRModelTarget* target);
void ZDRAnimationManagerApplyAboveTransition(
    ZDRAnimationManager* manager, ZDRAnimationNode* node, uint64_t number);
// Between frames, when somebody else has drawn the scene: all values are again as in a frame at
// these times. No animation starts, ends or calls anything by it. False when they are so already.
bool ZDRAnimationManagerReturnToFrame(
    ZDRAnimationManager* manager, double systemTime, double sceneTime);
// After a frame: tells who wants to know which animations have started and stopped, and removes
// those that are done. With or without the lock of the scene.
void ZDRAnimationManagerTriggerCallbacks(ZDRAnimationManager* manager);
// Whether something changes with the system time. Scenes that follow their own time redraw by it.
bool ZDRAnimationManagerNeedsRedraw(const ZDRAnimationManager* manager);
