/*
 * Keeps the nodes that animate one value in order from bottom to top, together with the run, a
 * short record that can stand in for walking them. While a run is on, the front node's evaluation
 * time and event position lag behind. Setting the target, adding a node and removing one therefore
 * end the run first, which writes its progress back to that node. Adding a node also marks the
 * stack as no longer constant, which keeps the manager's count right.
 */
#include "ZandorRuntime/Animation/ZDRAnimationStack.h"

#include "Host/Base/HBPool.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <algorithm>
#include <cmath>

constinit HBPool kZDRAnimationStackPool;

// Nodes may be retained elsewhere and outlive the stack, and their pointer back to it is not
// retained, so it is cleared here.
static void finalize(HBObject* object)
{
    for (ZDRAnimationNode* node : static_cast<ZDRAnimationStack*>(object)->nodes)
        node->stack = nullptr;
}

constinit HBClass kZDRAnimationStackContextClass{.name = "ZDRAnimationStack", .finalize = finalize};

uint32_t ZDRAnimationStackGetTypeID()
{
    return ZDRTypeRegister(kZDRAnimationStackContextClass);
}

HBRef<ZDRAnimationStack> ZDRAnimationStackCreate()
{
    return HBCreate<ZDRAnimationStack>();
}

ZDRModelTarget* ZDRAnimationStackGetTarget(const ZDRAnimationStack* stack)
{
    return stack->target;
}

void ZDRAnimationStackSetTarget(ZDRAnimationStack* stack, ZDRModelTarget* target)
{
    ZDRAnimationStackEndRun(stack);
    stack->target = target;
    stack->object = target->target;
    stack->address = target->targetAddress;
    // A class may bring its own setter in its protocol words; without one the general ZDRSetValue
    // is used.
    const ZDRProtocolWords* words = target->target->objectClass()->protocols;
    stack->setValue = words && words->setValue ? words->setValue : ZDRSetValue;
    stack->valueLength = uint32_t(ZDRSizeOfBaseType(target->baseType));
}

// Nodes

const std::vector<HBRef<ZDRAnimationNode>>& ZDRAnimationStackGetAnimationNodes(
    const ZDRAnimationStack* stack)
{
    return stack->nodes;
}

int64_t ZDRAnimationStackGetAnimationCount(const ZDRAnimationStack* stack)
{
    return int64_t(stack->nodes.size());
}

bool ZDRAnimationStackIsEmpty(const ZDRAnimationStack* stack)
{
    return stack->nodes.empty();
}

int64_t ZDRAnimationStackGetIndexOfAnimationNode(
    const ZDRAnimationStack* stack, const ZDRAnimationNode* node)
{
    auto place = std::find(stack->nodes.begin(), stack->nodes.end(), node);
    return place == stack->nodes.end() ? -1 : place - stack->nodes.begin();
}

HBRef<HBArray> ZDRAnimationStackCopyAnimations(const ZDRAnimationStack* stack)
{
    if (stack->nodes.empty())
        return nullptr;
    auto animations = HBMutableArrayCreate();
    for (const ZDRAnimationNode* node : stack->nodes)
        animations->append(node->animation);
    return animations;
}

size_t ZDRAnimationStackGetEndOfBase(const ZDRAnimationStack* stack)
{
    // With base, additive, base, additive this gives 3: the lower additive one stays part of the
    // base. If all are additive it gives 0.
    size_t end = stack->nodes.size();
    while (end && ZDRAnimationGetAdditive(stack->nodes[end - 1]->animation))
        end--;
    return end;
}

void ZDRAnimationStackAppendAnimationNode(
    ZDRAnimationStack* stack, ZDRAnimationNode* node, ZDRAnimationManager* manager)
{
    // This must come before the insertion, which can put another node at the front, where the
    // run's progress would then be written.
    ZDRAnimationStackEndRun(stack);
    node->stack = stack;
    bool isTransition = ZDRAnimationGetIsImplicit(node->animation);
    size_t place = isTransition ? ZDRAnimationStackGetEndOfBase(stack) : stack->nodes.size();
    stack->nodes.insert(stack->nodes.begin() + int64_t(place), node);
    ZDRAnimationStackSetConstant(stack, false, manager);
}

void ZDRAnimationStackRemoveAnimationAtIndex(ZDRAnimationStack* stack, int64_t index)
{
    ZDRAnimationStackEndRun(stack);
    // The index must be valid, -1 is not handled. The back pointer is cleared first, since erasing
    // drops a reference that may be the last.
    auto place = stack->nodes.begin() + index;
    (*place)->stack = nullptr;
    stack->nodes.erase(place);
}

bool ZDRAnimationRunGetEvaluationTime(const ZDRAnimationRun& run, double seconds, double* time)
{
    double position = seconds * run.cyclesPerSecond;
    // Written as a negation so that NaN is refused too. The end itself is outside: with 2 cycles,
    // position 2 fails.
    if (!(position >= 0 && position < run.cycleCount))
        return false;
    *time = position > 1 ? position - std::trunc(position) : position; // as the nodes do
    if (run.timingFunction)
        *time = ZDRTimingFunctionSolve(run.timingFunction, *time);
    return true;
}

void ZDRAnimationStackEndRun(ZDRAnimationStack* stack)
{
    if (!stack->run.keys)
        return;
    // Emptying the run first means that the nodes are walked from now on, even if the return below
    // is taken.
    ZDRAnimationRun run = std::exchange(stack->run, {});
    double time;
    if (!ZDRAnimationRunGetEvaluationTime(run, run.clock - run.startTime, &time))
        return; // it has begun at the end of the animation, and not moved
    ZDRAnimationNode* node = stack->nodes.front();
    // Started at 10 with the clock at 12.5 and 0.5 cycles per second, the position is 1.25, so the
    // node gets 0.25 before timing.
    node->currentEvaluationTime = time;
    node->eventPosition = {
        .clock = run.clock, .evaluationTime = time, .reverse = false, .isPlaying = true};
}

bool ZDRAnimationStackIsLinked(const ZDRAnimationStack* stack)
{
    const ZDRModelValueStorageItem* item = stack->modelValue;
    return item->userCount > 1 || !item->linkedItems.empty(); // a vector and its x share one
}

void ZDRAnimationStackSetConstant(
    ZDRAnimationStack* stack, bool constant, ZDRAnimationManager* manager)
{
    // Without this check a repeated call would count the same stack twice.
    if (stack->constant == constant)
        return;
    stack->constant = constant;
    manager->constantStackCount += constant ? 1 : -1;
}

bool ZDRAnimationStackGetSceneTimeRange(const ZDRAnimationStack* stack, double* start, double* end)
{
    bool found = false;
    // From these opposite extremes the first match sets both bounds.
    double first = kZDRForever, last = -kZDRForever;
    for (const ZDRAnimationNode* node : stack->nodes) {
        const ZDRAnimation* animation = node->animation;
        if (!ZDRAnimationGetIsSceneTimeBased(animation))
            continue;
        found = true;
        first = std::min(first, animation->beginTime);
        last = std::max(last, animation->beginTime + animation->speed * animation->duration);
    }
    if (found && start)
        *start = first;
    if (found && end)
        *end = last;
    return found;
}
