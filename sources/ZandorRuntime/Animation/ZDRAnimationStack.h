#pragma once

#include "ZandorRuntime/Animation/ZDRAnimationNode.h"
#include "ZandorRuntime/Animation/ZDRKeyframes.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

struct ZDRModelValueStorageItem;

extern HBClass kZDRAnimationStackContextClass;
extern HBPool kZDRAnimationStackPool;

// All that a frame needs while one keyframed animation plays alone: forwards, at full weight, in no
// group, without events, pause, fades or accumulation. It is copied from the node, its animation
// and its controller, since walking through them takes longer than evaluating the keys.
struct ZDRAnimationRun {
    HBRef<ZDRKeyframes> keys; // null: the nodes are walked
    double startTime = 0;
    double cyclesPerSecond = 0;
    double cycleCount = 0;
    HBRef<ZDRTimingFunction> timingFunction;

    // The last frame: its time, the place in the cycle, and the key at or before it.
    double clock = 0;
    double evaluationTime = 0;
    int64_t key = 0;
    const uint8_t* keyBytes = nullptr;
};

// All nodes that animate one value, evaluated from the bottom up. The record of a frame: what it
// reads of a stack lies here in a row, and stacks lie side by side.
struct alignas(64) ZDRAnimationStack : HBObject {
    static constexpr HBClass& kClass = kZDRAnimationStackContextClass;
    static constexpr HBPool& kPool = kZDRAnimationStackPool;

    ZDRAnimationRun run;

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
    std::vector<HBRef<ZDRAnimationNode>> nodes; // bottom, the first one added, to top
    HBRef<ZDRModelTarget> target;
};
static_assert(sizeof(ZDRAnimationStack) == 192); // frames read the first two thirds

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
void ZDRAnimationStackAppendAnimationNode(
    ZDRAnimationStack* stack, ZDRAnimationNode* node, ZDRAnimationManager* manager);
void ZDRAnimationStackRemoveAnimationAtIndex(ZDRAnimationStack* stack, int64_t index);

// Brings the node up to the last frame. It comes before every change of what the run depends on.
void ZDRAnimationStackEndRun(ZDRAnimationStack* stack);

// Keeps the manager's count of constant stacks in step.
void ZDRAnimationStackSetConstant(
    ZDRAnimationStack* stack, bool constant, ZDRAnimationManager* manager);

// From the first beginning to the last end of one cycle. False, with nothing written, when no
// animation follows the scene's time. The outputs may be null.
bool ZDRAnimationStackGetSceneTimeRange(const ZDRAnimationStack* stack, double* start, double* end);
