#pragma once

#include "ZandorRuntime/Animation/ZDRAnimationNode.h"
#include "ZandorRuntime/Animation/ZDRKeyframes.h"

struct ZDRModelValueStorageItem;

extern HBClass kZDRAnimationStackContextClass;
extern HBPool kZDRAnimationStackPool;

// All that a frame needs while one keyframed animation plays alone: forwards, at full weight, in no
// group, without events, pause, fades or accumulation. It is copied from the node, its animation
// and its controller, since walking through them takes longer than evaluating the keys.
//
// It holds while `revision` is that of all animations and the keys are not outdated, for times of
// the clock from `startTime` until the last cycle ends.
struct ZDRAnimationRun {
    HBRef<ZDRKeyframes> keys; // null: the nodes are walked
    double startTime = 0;
    double cyclesPerSecond = 0;
    double cycleCount = 0;
    HBRef<ZDRTimingFunction> timingFunction;
    uint64_t revision = 0;
};

// All nodes that animate one value, evaluated from the bottom up. The record of a frame: what it
// reads of a stack lies here in a row, and stacks lie side by side.
struct alignas(64) ZDRAnimationStack : HBObject {
    static constexpr HBClass& kClass = kZDRAnimationStackContextClass;
    static constexpr HBPool& kPool = kZDRAnimationStackPool;

    ZDRAnimationRun run;

    HBObject* object = nullptr; // these four repeat the target
    void* address = nullptr;
    ZDRBaseType baseType = kZDRBaseTypeNone;
    ZDRTypeSemantic typeSemantic = kZDRTypeSemanticPlain;
    bool sceneTimeBased = false;                    // the clock of the run
    bool constant = false;                          // nothing in it changes with time any more
    ZDRModelValueStorageItem* modelValue = nullptr; // the storage owns it
    std::vector<HBRef<ZDRAnimationNode>> nodes;     // bottom, the first one added, to top
    HBRef<ZDRModelTarget> target;
};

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

// Keeps the manager's count of constant stacks in step.
void ZDRAnimationStackSetConstant(
    ZDRAnimationStack* stack, bool constant, ZDRAnimationManager* manager);

// From the first beginning to the last end of one cycle. False, with nothing written, when no
// animation follows the scene's time. The outputs may be null.
bool ZDRAnimationStackGetSceneTimeRange(const ZDRAnimationStack* stack, double* start, double* end);
