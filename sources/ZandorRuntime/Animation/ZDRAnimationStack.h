#pragma once

#include "ZandorRuntime/Animation/ZDRAnimationNode.h"
#include "ZandorRuntime/Animation/ZDRKeyframes.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

struct ZDRModelValueStorageItem;

extern HBClass kZDRAnimationStackContextClass;
extern HBPool kZDRAnimationStackPool;

// All that a frame needs while one keyframed animation plays alone: forwards, at full weight, in no
// group, without events, pause, fades or accumulation. It is copied from the node, its animation
// and its controller, since walking through them takes longer than evaluating the keys. On its way
// from one key to the next it is a cubic, for which the keys are not read.
struct ZDRAnimationRun {
    double startTime = 0;
    double keyTime = 0;   // of the key behind it, in seconds since the start
    double cubicTime = 0; // how long the cubics hold from there on; 0: there are none
    double clock = 0;     // in the last frame

    HBRef<ZDRKeyframes> keys; // null: the nodes are walked
    double cyclesPerSecond = 0;
    double cycleCount = 0;
    HBRef<ZDRTimingFunction> timingFunction;
    int32_t key = 0;
    float leadTime = 0; // for so long the cubics from the first key hold before it, too
};

// All nodes that animate one value, evaluated from the bottom up. The record of a frame: what it
// reads of a stack lies here in a row, and stacks lie side by side.
struct alignas(64) ZDRAnimationStack : HBObject {
    static constexpr HBClass& kClass = kZDRAnimationStackContextClass;
    static constexpr HBPool& kPool = kZDRAnimationStackPool;

    // The target, as it is written.
    HBObject* object = nullptr;
    void* address = nullptr;
    void (*setValue)(HBObject*, void* address, const void* bytes, int64_t length) = nullptr;
    ZDRModelValueStorageItem* modelValue = nullptr; // the storage owns it; null once out of use
    uint32_t valueLength = 0;

    bool sceneTimeBased = false; // the clock of the run
    bool constant = false;       // nothing in it changes with time any more
    bool isShowing = false;      // the object holds a result, not its model value
    bool isBeingApplied = false;

    ZDRAnimationRun run;
    double cubics[3][4]{}; // of the seconds since the last key, constant factor first

    std::vector<HBRef<ZDRAnimationNode>> nodes; // bottom, the first one added, to top
    HBRef<ZDRModelTarget> target;
};
static_assert(sizeof(ZDRAnimationStack) == 256); // frames read the first three quarters

uint32_t ZDRAnimationStackGetTypeID();
HBRef<ZDRAnimationStack> ZDRAnimationStackCreate();

ZDRModelTarget* ZDRAnimationStackGetTarget(const ZDRAnimationStack* stack);
void ZDRAnimationStackSetTarget(ZDRAnimationStack* stack, ZDRModelTarget* target);

const std::vector<HBRef<ZDRAnimationNode>>& ZDRAnimationStackGetAnimationNodes(
    const ZDRAnimationStack* stack);
int64_t ZDRAnimationStackGetAnimationCount(const ZDRAnimationStack* stack);
bool ZDRAnimationStackIsEmpty(const ZDRAnimationStack* stack);
int64_t ZDRAnimationStackGetIndexOfAnimationNode(
    const ZDRAnimationStack* stack, const ZDRAnimationNode* node);              // -1 when absent
HBRef<HBArray> ZDRAnimationStackCopyAnimations(const ZDRAnimationStack* stack); // null for none
// Where the additive ones begin that lie on top of all others.
size_t ZDRAnimationStackGetEndOfBase(const ZDRAnimationStack* stack);
// On top, but the transition to a new value comes below what is added to that.
void ZDRAnimationStackAppendAnimationNode(
    ZDRAnimationStack* stack, ZDRAnimationNode* node, ZDRAnimationManager* manager);
void ZDRAnimationStackRemoveAnimationAtIndex(ZDRAnimationStack* stack, int64_t index);

// Brings the node up to the last frame. It comes before every change of what the run depends on.
void ZDRAnimationStackEndRun(ZDRAnimationStack* stack);
// The place in the cycle, from 0 to 1, so many seconds after the start. False when it is not
// playing.
bool ZDRAnimationRunGetEvaluationTime(const ZDRAnimationRun& run, double seconds, double* time);

// Whether another stack of the manager writes a value that changes with this one.
bool ZDRAnimationStackIsLinked(const ZDRAnimationStack* stack);

// Keeps the manager's count of constant stacks in step.
void ZDRAnimationStackSetConstant(
    ZDRAnimationStack* stack, bool constant, ZDRAnimationManager* manager);

// From the first beginning to the last end of one cycle. False, with nothing written, when no
// animation follows the scene's time. The outputs may be null.
bool ZDRAnimationStackGetSceneTimeRange(const ZDRAnimationStack* stack, double* start, double* end);
