/*
 * Moves the animation nodes to the time of a frame and writes what they make of it into the
 * scene's presentation values. A stack is timed from the top down and then evaluated from its
 * lowest visible node up, each node working on what those below it have made. A stack whose one
 * node plays plainly forwards gets a run, which later frames read straight from the keys until it
 * ends or an animation's revision changes. Work that may call back happens inside `walk`, which
 * holds back events until the outermost walk is done. Updates between frames, for other scenes or
 * for an earlier time reuse the same steps.
 */
#include "ZandorRuntime/Animation/ZDRAnimationManagerInternal.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>

// Time

static double clockOf(const ZDRAnimationManager* manager, const ZDRAnimation* animation)
{
    return ZDRAnimationGetIsSceneTimeBased(animation) ? manager->sceneTime : manager->systemTime;
}

static bool isGroupFinished(const ZDRAnimationNode* member)
{
    // Only the flag of the outermost group counts. It is a cached one, so the member has to be
    // moved to the time first; that brings the groups around it up to date as well.
    while (member->parent)
        member = member->parent;
    return member->flags & kZDRAnimationNodeCachedFinished;
}

// What callers of the animation hear of a frame.
static void tellOfFrame(ZDRAnimationManager* manager, ZDRAnimationNode* node, bool finished)
{
    // The flag is read before it is set, so that the start is queued once, however many frames
    // follow.
    bool isFirst = !(node->flags & kZDRAnimationNodeSeen);
    node->flags |= kZDRAnimationNodeSeen;
    if (isFirst && node->animation->callbacks.didStart)
        ZDRAnimationManagerQueueNode(manager, node, kZDRAnimationNodeDidStartPending);
    // An animation on the scene's time isn't completed here, since that time can go back and play
    // it again.
    if (finished && !ZDRAnimationGetIsSceneTimeBased(node->animation)) {
        node->flags |= kZDRAnimationNodeReachedEnd;
        ZDRAnimationManagerCompleteNode(manager, node);
    }
}

// What holds the node at its place: itself, or a group around it. Null when it plays.
static ZDRAnimationNode* findPausedNode(ZDRAnimationNode* node)
{
    // A node that is to resume still stands at its pause time until a frame has moved its start,
    // so both flags count as holding it. The nearest holder wins over the groups further out.
    static constexpr uint32_t kStates = kZDRAnimationNodePaused | kZDRAnimationNodeResumes;
    while (node && !(node->flags & kStates))
        node = node->parent;
    return node;
}

// True while it changes with the system's time. The frame after the end counts: only that one shows
// the value without the animation. Members of a group may play again until the group ends.
static bool updateTime(ZDRAnimationManager* manager, ZDRAnimationNode* node)
{
    // Goes first, because all that follows is computed from the start time. Nodes that have
    // already started are left as they are.
    ZDRAnimationNodeStart(node);
    if (node->flags & kZDRAnimationNodeRemoved)
        return false;
    // Its turn comes in a later frame. True keeps the stack from counting as constant until then.
    if (node->firstFrame > manager->frame)
        return true;
    bool isSceneTimeBased = ZDRAnimationGetIsSceneTimeBased(node->animation);
    if (isSceneTimeBased && ZDRAnimationNodeGetPaused(node))
        return false;
    double clock = clockOf(manager, node->animation);
    ZDRAnimationNode* paused = isSceneTimeBased ? nullptr : findPausedNode(node);
    // Takes the node to its place without passing events. Between frames, one that waits to resume
    // isn't resumed yet, and the result is true for it because the next frame will move it.
    if (paused && (ZDRAnimationNodeGetPaused(paused) || manager->immediate)) {
        ZDRAnimationNodeMoveToTime(node, clock, nullptr);
        return !ZDRAnimationNodeGetPaused(paused);
    }
    // Resumes the holder, which may be a group, before the node is moved; otherwise the node would
    // still be placed by the pause time.
    if (paused)
        ZDRAnimationNodeResume(paused, clock);
    // On the return to an earlier frame no list is given, so no event is called a second time.
    bool finished = ZDRAnimationNodeMoveToTime(
        node, clock, manager->isReturning ? nullptr : &manager->dueEvents);
    bool isOver = isGroupFinished(node);
    // Read before the flag is written below: the result compares this frame with the one before. A
    // node that ends in this frame still gives true, and gives false from the next one on.
    bool wasOver = node->flags & kZDRAnimationNodeOver;
    // Between frames neither the flag nor the callers may notice anything, or the next real frame
    // would take the end for an old one.
    if (!manager->immediate) {
        ZDRAnimationNodeSetFlag(node, kZDRAnimationNodeOver, isOver);
        tellOfFrame(manager, node, finished);
    }
    return !(isOver && wasOver) && !isSceneTimeBased;
}

// Values

static bool isPlaying(const ZDRAnimationNode* node)
{
    static constexpr uint32_t kStates = kZDRAnimationNodeActive | kZDRAnimationNodeRemoved;
    return (node->flags & kStates) == kZDRAnimationNodeActive;
}

// `value` comes in with what is below the node and goes out with what the node makes of it.
static bool evaluate(const ZDRAnimationNode* node, ZDRBaseType type, ZDRValueBytes* value)
{
    ZDRAnimation* animation = node->animation;
    bool reverse = node->flags & kZDRAnimationNodeReverse;
    double time = node->currentEvaluationTime;
    // In the first cycle nothing has accumulated yet, so the animation's own value is enough.
    if (!node->repeat || !node->repeat->step)
        return ZDRAnimationEvaluate(animation, reverse, value->bytes, time);
    // The cycle is evaluated in a copy that also starts from what is below, since an animation may
    // need the current value. Only then is the sum of the earlier cycles joined with it.
    ZDRValueBytes cycle = *value;
    if (!ZDRAnimationEvaluate(animation, reverse, cycle.bytes, time))
        return false;
    const void* accumulated = ZDRValueGetBytes(node->repeat->accumulated);
    ZDRConcatBaseType(type, accumulated, cycle.bytes, value->bytes);
    return true;
}

static void blend(
    const ZDRModelTarget* target, const ZDRValueBytes& below, double weight, ZDRValueBytes* value)
{
    // A type without an interpolator can't be mixed, so the node's value then stays at full
    // strength whatever its weight.
    auto interpolate = ZDRKeyFrameInterpolatorForType(target->baseType, target->typeSemantic);
    if (!interpolate)
        return;
    // The result goes into `value`, so the upper end has to be copied out of it first. With 10
    // below, 20 above and a weight of 0.25 this gives 12.5.
    ZDRValueBytes above = *value;
    interpolate(below.bytes, above.bytes, kZDRKeyframeInterpolationLinear, nullptr, nullptr, false,
        value->bytes, weight);
}

bool ZDRAnimationNodeChangeValue(
    const ZDRAnimationNode* node, const ZDRModelTarget* target, ZDRValueBytes* value)
{
    // At full weight there is nothing to mix, which saves the copy and the interpolation.
    if (node->weight >= 1)
        return evaluate(node, target->baseType, value);
    ZDRValueBytes below = *value;
    if (!evaluate(node, target->baseType, value))
        return false;
    blend(target, below, node->weight, value);
    return true;
}

// Takes all nodes to the present time. The result is the topmost one that hides what is below it,
// or the bottom.
static size_t updateTimes(ZDRAnimationManager* manager, ZDRAnimationStack* stack)
{
    // Of three nodes, let the top one have weight 0.5 and the middle one weight 1 without need of
    // the current value. The base is then 1, and the bottom node isn't evaluated.
    size_t base = 0;
    bool isCovered = false, changes = false;
    for (size_t i = stack->nodes.size(); i-- > 0;) {
        ZDRAnimationNode* node = stack->nodes[i];
        // Covered nodes are moved too: their events, starts and ends are due whether they can be
        // seen or not. The weight, however, is brought up to date only for those that may be
        // evaluated.
        changes |= updateTime(manager, node);
        if (isCovered || !isPlaying(node))
            continue;
        node->weight = ZDRAnimationNodeGetWeightAtTime(node, clockOf(manager, node->animation));
        isCovered = node->weight == 1 && !ZDRAnimationNeedsCurrentValue(node->animation);
        if (isCovered)
            base = i;
    }
    // One changing node is enough to keep the whole stack from being constant.
    ZDRAnimationStackSetConstant(stack, !changes, manager);
    return base;
}

// Evaluates the nodes from the base up, each on what the others have made. False when none has made
// a value. Callbacks may take nodes out.
static bool evaluate(ZDRAnimationManager* manager, ZDRAnimationStack* stack, size_t base,
    size_t end, ZDRValueBytes* value)
{
    bool changed = false;
    // The size is asked for again in each round, because an evaluation may call back and shorten
    // the list.
    for (size_t i = base; i < std::min(end, stack->nodes.size()); i++) {
        const ZDRAnimationNode* node = stack->nodes[i];
        if (!isPlaying(node) || node->weight == 0)
            continue;
        // Nothing has been made yet, so the first node that mixes or builds on something gets the
        // object's present value. Later nodes find the result of those before them in `value`. The
        // stored value is brought up to date first, then read.
        if (!changed && (node->weight < 1 || ZDRAnimationNeedsCurrentValue(node->animation))) {
            ZDRModelValueStorageUpdatePresentationValueInNeeded(
                manager->modelValueStorage, stack->modelValue);
            ZDRGetValue(stack->object, stack->address, value->bytes, stack->valueLength);
        }
        changed |= ZDRAnimationNodeChangeValue(node, stack->target, value);
    }
    return changed;
}

static void show(ZDRAnimationManager* manager, ZDRAnimationStack* stack, const void* value)
{
    ZDRModelValueStorage* storage = manager->modelValueStorage;
    ZDRModelValueStorageItem* item = stack->modelValue;
    // With linked items or another length the setter alone isn't enough, and the storage has to
    // pass the value on. Both ways need the value in the length of the stack.
    if (item->linkedItems.empty() && item->length == stack->valueLength) {
        item->timestamp = storage->frame; // as nearly always: without a detour
        stack->setValue(stack->object, stack->address, value, stack->valueLength);
    } else {
        ZDRModelValueStorageUpdatePresentationValueWithValue(
            storage, item, value, stack->valueLength);
    }
}

// Whether there is a place to write to. Callbacks may have taken it out of the scene.
static bool hasTarget(const ZDRAnimationStack* stack)
{
    return stack->modelValue && !stack->modelValue->isAway;
}

static bool applyStack(
    ZDRAnimationManager* manager, ZDRAnimationStack* stack, bool omitsAdditive = false)
{
    // Callbacks may change the value that they make, and with it ask what it is now.
    if (!stack->modelValue || stack->isBeingApplied)
        return false;
    // A run holds copies of the animation's timing, so it must not outlive a full application.
    ZDRAnimationStackEndRun(stack);
    // Set around all that may call back. A callback that applies the same stack again gets false
    // at the top instead of an endless recursion.
    stack->isBeingApplied = true;
    size_t base = updateTimes(manager, stack);
    ZDRValueBytes value{};
    // When only additive nodes are left out and the stack has no others, the end is 0. No node is
    // evaluated then, and the value below shows through.
    size_t end = omitsAdditive ? ZDRAnimationStackGetEndOfBase(stack) : stack->nodes.size();
    bool hasValue = hasTarget(stack) && evaluate(manager, stack, base, end, &value);
    stack->isBeingApplied = false;
    // Asked once more after the evaluation, as its callbacks may have taken the object away.
    stack->isShowing = hasValue && hasTarget(stack);
    // Another stack may have written a value that is linked with this one.
    if (stack->isShowing) {
        show(manager, stack, value.bytes);
    } else if (hasTarget(stack)) {
        ZDRModelValueStorageUpdatePresentationValueInNeeded(
            manager->modelValueStorage, stack->modelValue);
    }
    return stack->isShowing;
}

// Runs

static bool canRun(const ZDRAnimationNode* node)
{
    // A run knows only the start, the speed, the length of a cycle, their number and one timing
    // function. Whatever else shapes the value or calls something on the way, such as a pause, a
    // fade, a group, an offset, accumulation or events, needs the full way through the stack.
    static constexpr uint32_t kStates = kZDRAnimationNodeActive | kZDRAnimationNodePaused
        | kZDRAnimationNodeRemoved | kZDRAnimationNodeCompleted;
    static constexpr uint16_t kNotForwards = kZDRAnimationAutoreverses | kZDRAnimationAdditive;
    const ZDRAnimation* animation = node->animation;
    return (node->flags & kStates) == kZDRAnimationNodeActive && node->weight == 1 && !node->parent
        && !node->repeat && !animation->events && !(animation->flags & kNotForwards)
        && animation->speed > 0 && animation->duration > 0 && animation->timeOffset == 0
        && animation->fadeInDuration == 0 && animation->fadeOutDuration == 0;
}

// Frames so near to a key are left to the keys, however the times are rounded.
static constexpr double kNearAKey = 1e-6;

// Without curves the way to the next key is a cubic of the seconds since the last one. It pays off
// when several frames show it.
static void makeCubics(ZDRAnimationStack* stack, double seconds, double time)
{
    static constexpr int kFewFrames = 3;
    ZDRAnimationRun& run = stack->run;
    const double* times = run.keys->times() + run.key;
    // The last key has no next one to lead to, and a timing function would bend the time inside
    // the cubic.
    if (!run.keys->hasCubics || run.timingFunction || run.key + 1 >= run.keys->count)
        return;
    // `run.clock` is still that of the frame before. At the beginning of a run it is the present
    // clock, so the frame time is 0 and the test for few frames lets the cubics be made.
    double frameTime = seconds - (run.clock - run.startTime);
    // Key times are compared in their own unit. With keys 2 long and 0.5 cycles a second, one
    // second is 1 in the keys; at 60 frames a second, three frames cover 0.05, and a shorter
    // interval is left to the keys.
    double timePerSecond = run.cyclesPerSecond * run.keys->duration;
    if (times[1] - times[0] < kFewFrames * frameTime * timePerSecond)
        return;
    double cycleTime = 1 / run.cyclesPerSecond;
    double secondsPerTime = cycleTime / run.keys->duration;
    double length = (times[1] - times[0]) * secondsPerTime;
    // On failure `cubicTime` stays 0 as `moveToKey` has set it, so `applyRun` goes on reading the
    // keys.
    if (!ZDRKeyframesGetCubics(run.keys, run.key, length, stack->cubics))
        return;
    // Seconds from the start of the run to this key in the present cycle. The cubic counts its
    // time from there.
    run.keyTime = seconds - (time - times[0]) * secondsPerTime;
    // Before a first key that lies after 0 the same cubic is used, with a negative time.
    if (run.key == 0 && times[0] > 0)
        run.leadTime = float(times[0] * secondsPerTime * (1 - kNearAKey));
    // The cubic must not reach past the end of the run. If the next key is 1 second away but the
    // run ends after 0.5, it holds for just under 0.5; then `moveToKey` is asked and notices the
    // end. For an endless run the interval alone decides.
    run.cubicTime = std::min(length, run.cycleCount * cycleTime - run.keyTime) - kNearAKey;
}

// Takes the run to so many seconds after the start, which is `time` in the keys. False when it is
// over.
static bool moveToKey(ZDRAnimationStack* stack, double seconds, double* time)
{
    ZDRAnimationRun& run = stack->run;
    // Without keys there is no run, and `applyRun` relies on getting false for it here.
    if (!run.keys || !ZDRAnimationRunGetEvaluationTime(run, seconds, time))
        return false;
    *time *= run.keys->duration;
    run.key = int32_t(ZDRKeyframesFindKey(run.keys, *time, run.key));
    // Cleared before the new cubics are tried: those of the last key would be wrong for this one.
    run.cubicTime = run.leadTime = 0;
    makeCubics(stack, seconds, *time);
    return true;
}

static void beginRun(ZDRAnimationManager* manager, ZDRAnimationStack* stack)
{
    // Must come after `applyStack`, which has just set the flags and the weight that `canRun`
    // looks at. With a second node there would be something to mix or cover.
    if (stack->nodes.size() != 1 || !canRun(stack->nodes.front()))
        return;
    const ZDRAnimationNode* node = stack->nodes.front();
    auto animation = HBCast<ZDRKeyframedAnimation>(node->animation);
    auto keys = animation && animation->controller
        ? ZDRKeyframeControllerCopyKeyframes(animation->controller)
        : nullptr;
    // The run keeps the key's index in 32 bits, and its values are written in the stack's length
    // without conversion, so both have to fit.
    if (!keys || !keys->count || keys->count > INT32_MAX
        || ZDRSizeOfBaseType(keys->baseType) != stack->valueLength)
        return;
    // A repeat count of 0 means one cycle.
    double cycleCount = animation->repeatCount == 0 ? 1 : animation->repeatCount;
    // A speed of 2 and a duration of 4 seconds give 0.5 cycles a second. An endless animation gets
    // an infinite count, so the limit on the cubics never cuts it short.
    stack->run = {.startTime = node->startTime,
        .clock = clockOf(manager, animation),
        .keys = std::move(keys),
        .cyclesPerSecond = animation->speed / animation->duration,
        .cycleCount =
            ZDRAnimationIsEndless(animation) ? std::numeric_limits<double>::infinity() : cycleCount,
        .timingFunction = animation->timingFunction};
    stack->sceneTimeBased = ZDRAnimationGetIsSceneTimeBased(animation);
    double time;
    // Finds the key for the present time already, and its cubics if they pay off, so the next
    // frame can go on from there.
    moveToKey(stack, stack->run.clock - node->startTime, &time);
}

static void evaluateCubics(const double (*cubics)[4], double t, ZDRValueBytes* value)
{
    // The numbers of a cubic stand from the constant up to the cube. For 1, 2, 0, 1 at t = 2 this
    // is ((1 * 2 + 0) * 2 + 2) * 2 + 1 = 13. It writes three doubles, so only keys with
    // `hasCubics` may come here.
    auto numbers = reinterpret_cast<double*>(value->bytes);
    for (int i = 0; i < 3; i++)
        numbers[i] = ((cubics[i][3] * t + cubics[i][2]) * t + cubics[i][1]) * t + cubics[i][0];
}

// False when there is no run or it is over, or the object has left the scene.
static bool applyRun(ZDRAnimationManager* manager, ZDRAnimationStack* stack)
{
    ZDRAnimationRun& run = stack->run;
    double clock = stack->sceneTimeBased ? manager->sceneTime : manager->systemTime;
    double seconds = clock - run.startTime, t = seconds - run.keyTime, time;
    ZDRValueBytes value;
    // While `cubicTime` and `leadTime` are 0 no `t` fits in between, and the keys are read.
    if (t > kNearAKey - run.leadTime && t < run.cubicTime)
        evaluateCubics(stack->cubics, t, &value);
    else if (!moveToKey(stack, seconds, &time)
        || !ZDRKeyframesEvaluate(run.keys, false, false, value.bytes, time, run.key))
        return false;
    if (stack->modelValue->isAway)
        return false;
    // Set only now: `moveToKey` above needs the clock of the last frame to tell how long a frame
    // takes.
    run.clock = clock;
    show(manager, stack, value.bytes);
    return true;
}

// The whole

// Some stay in their stack then. One that doesn't fill may still be active: at its very end, or
// until it has been committed.
static bool isOver(const ZDRAnimationNode* node)
{
    // The time must have passed the end and the completion must have been seen to; either alone
    // leaves the node in play.
    static constexpr uint32_t kIsOver = kZDRAnimationNodeCompleted | kZDRAnimationNodeOver;
    bool isHeld =
        node->flags & kZDRAnimationNodeActive && node->animation->flags & kZDRAnimationFillForwards;
    return (node->flags & kIsOver) == kIsOver && !isHeld;
}

// Of the last animation that is to stay; 0 for none. What is only added to others stays with them:
// it must not bring them to the top again. What is over counts when nothing else is left, since
// another renderer may be behind.
static uint64_t numberOf(const ZDRAnimationStack* stack)
{
    // With a plain node 3 below an additive node 7 the result is 3. With the plain one removed it
    // is 7, since the highest number then counts.
    uint64_t number = 0, numberOfPast = 0;
    for (size_t i = stack->nodes.size(); i-- > 0;) {
        const ZDRAnimationNode* node = stack->nodes[i];
        if (node->flags & kZDRAnimationNodeRemoved)
            continue;
        if (isOver(node))
            numberOfPast = std::max(numberOfPast, node->number);
        else if (!ZDRAnimationGetAdditive(node->animation))
            return node->number;
        else
            number = std::max(number, node->number);
    }
    return number ? number : numberOfPast;
}

// The others stay at their places.
static void sortLinkedStacks(std::vector<ZDRAnimationStack*>& stacks)
{
    // Where stacks write to linked values the last one wins, so they have to follow the numbers of
    // their animations. If A with 5 and B with 2 are linked and X isn't, A, X, B becomes B, X, A.
    std::vector<ZDRAnimationStack*> linked;
    std::ranges::copy_if(stacks, std::back_inserter(linked), ZDRAnimationStackIsLinked);
    if (std::ranges::is_sorted(linked, {}, numberOf))
        return;
    std::ranges::stable_sort(linked, {}, numberOf);
    auto next = linked.begin();
    for (ZDRAnimationStack*& stack : stacks) {
        if (ZDRAnimationStackIsLinked(stack))
            stack = *next++;
    }
}

static void listStacks(ZDRAnimationManager* manager)
{
    // The list holds plain pointers and is rebuilt only after the flag has been set, which spares
    // most frames the walk through the table and the sorting.
    if (!std::exchange(manager->stacksHaveChanged, false))
        return;
    manager->stackList.clear();
    for (auto [key, stack] : manager->stacks)
        manager->stackList.push_back(stack);
    sortLinkedStacks(manager->stackList);
}

template <class Block> static void walk(ZDRAnimationManager* manager, Block&& block)
{
    // A callback may let go of the last reference to the manager, while the lines after the block
    // still need it.
    HBRef<ZDRAnimationManager> kept = manager;
    manager->walkCount++;
    block();
    // Walks can be nested. Only the outermost one cleans up, because the loops of the others still
    // hold plain pointers to what has been removed.
    if (--manager->walkCount)
        return;
    std::exchange(manager->removedObjects, {});
    // The list is emptied before the events are called, so that an event that starts another walk
    // doesn't find them again.
    if (!manager->dueEvents.empty())
        ZDRCallDueAnimationEvents(std::exchange(manager->dueEvents, {}));
}

static bool readsKeys(const ZDRAnimationStack* stack)
{
    return stack->run.keys && stack->run.cubicTime <= 0;
}

static void prefetch(const void* address, int lineCount)
{
    // Steps of 64 bytes, taken as the length of a cache line. A prefetch is only a hint and
    // doesn't fault at a bad address.
    for (int i = 0; i < lineCount; i++)
        __builtin_prefetch(static_cast<const char*>(address) + i * 64);
}

// What a frame reads of a stack lies in many places of the memory. Asked for some stacks ahead, it
// arrives in time: first the stack, then what it points to, and then the keys, where they are read.
static void prefetchAfter(const std::vector<ZDRAnimationStack*>& stacks, size_t index)
{
    // The distances shrink because each step reads what the one before has fetched. Stack 16 is
    // fetched itself at index 0, what it points to at index 8, and its keys at index 12.
    static constexpr size_t kStacksAhead = 16, kTargetsAhead = 8, kKeysAhead = 4;
    if (index + kStacksAhead < stacks.size())
        prefetch(stacks[index + kStacksAhead], 4);
    if (index + kTargetsAhead < stacks.size()) {
        const ZDRAnimationStack* stack = stacks[index + kTargetsAhead];
        prefetch(stack->object, 1);
        prefetch(stack->address, 1);
        prefetch(stack->modelValue, 1);
        if (readsKeys(stack))
            prefetch(stack->run.keys.get(), 1);
    }
    if (index + kKeysAhead < stacks.size()) {
        const ZDRAnimationStack* stack = stacks[index + kKeysAhead];
        if (readsKeys(stack))
            prefetch(stack->run.keys->key(stack->run.key), 3);
    }
}

static bool applyStacks(ZDRAnimationManager* manager)
{
    // A run doesn't see a change to its animation. When the revision differs from that of the last
    // application, every stack takes the full way once and may begin a new run with the new
    // numbers.
    uint64_t revision = ZDRAnimationGetRevision();
    bool canRunOn = std::exchange(manager->revision, revision) == revision;
    bool changed = false;
    listStacks(manager);
    const std::vector<ZDRAnimationStack*>& stacks = manager->stackList;
    for (size_t i = 0; i < stacks.size(); i++) {
        prefetchAfter(stacks, i);
        ZDRAnimationStack* stack = stacks[i];
        // When the run is over, the stack is applied in full within the same frame. That is where
        // the end is noticed and what lies below the animation comes back.
        if (canRunOn && applyRun(manager, stack)) {
            changed = true;
            continue;
        }
        changed |= applyStack(manager, stack);
        beginRun(manager, stack);
    }
    return changed;
}

bool ZDRAnimationManagerApply(ZDRAnimationManager* manager, double systemTime, double sceneTime)
{
    // Raised before the nodes are moved, since `updateTime` compares it with a node's first frame.
    manager->frame++;
    manager->frameTime = manager->systemTime = systemTime;
    manager->sceneTime = sceneTime;
    bool changed = false;
    walk(manager, [&] {
        changed = applyStacks(manager);
        for (auto [node, nothing] : manager->groupNodes)
            updateTime(manager, node); // groups are in no stack
    });
    return changed;
}

std::vector<HBRef<ZDRAnimationNode>> ZDRAnimationManagerCopyNodesInScene(
    const ZDRAnimationManager* manager, uint64_t sceneID)
{
    std::vector<HBRef<ZDRAnimationNode>> nodes;
    for (auto [object, animated] : manager->animatedObjects) {
        // The manager's own scene gets all nodes. For another scene only entities can qualify, and
        // only those that are in it.
        if (sceneID != manager->sceneID
            && !(HBTypeIsZDREntity(object)
                && ZDRIsInScene(static_cast<ZDREntity*>(object), sceneID)))
            continue;
        for (auto [key, node] : animated.nodes)
            nodes.push_back(node);
    }
    std::ranges::sort(nodes, {}, [](const ZDRAnimationNode* node) { return node->number; });
    return nodes;
}

// True while it changes with the system's time.
static bool applyNode(ZDRAnimationManager* manager, ZDRAnimationNode* node)
{
    bool changes = false;
    // The reference keeps the stack alive when a callback takes the node out of it. Its constant
    // flag has just been set by `updateTimes`.
    if (HBRef<ZDRAnimationStack> stack = node->stack) {
        applyStack(manager, stack);
        changes = !stack->constant;
    }
    // By index and with a reference of its own for each child, because a callback may change the
    // list meanwhile.
    for (size_t i = 0; i < node->children.size(); i++)
        changes |= applyNode(manager, HBRef(node->children[i]).get());
    if (manager->groupNodes.contains(node))
        changes |= updateTime(manager, node);
    return changes;
}

bool ZDRAnimationManagerApplyForScene(ZDRScene* scene, double systemTime, double sceneTime,
    std::vector<HBRef<ZDRAnimationManager>>* managers)
{
    bool changes = false;
    // The list is taken out whole, and only scenes that still have nodes here are put back. One
    // that has gone or has nothing left drops out by itself.
    for (uint64_t sceneID : std::exchange(scene->animatingSceneIDs, {})) {
        auto other = ZDRSceneGetSceneWithSceneID(sceneID);
        HBRef<ZDRAnimationManager> manager = other ? ZDRSceneGetAnimationManager(other) : nullptr;
        if (!manager)
            continue;
        auto nodes = ZDRAnimationManagerCopyNodesInScene(manager, ZDRGetSceneID(scene));
        if (nodes.empty())
            continue;
        scene->animatingSceneIDs.push_back(sceneID);
        ZDRModelValueStoragePrepareNextFrame(manager->modelValueStorage);
        manager->frame++;
        manager->frameTime = manager->systemTime = systemTime;
        manager->sceneTime = sceneTime;
        walk(manager, [&] {
            for (ZDRAnimationNode* node : nodes)
                changes |= applyNode(manager, node);
        });
        // Handed to the caller only after the walk, as the reference is moved away.
        managers->push_back(std::move(manager));
    }
    return changes;
}

using Stacks = std::vector<HBRef<ZDRAnimationStack>>;

// No animation starts or ends by it. What is added on top is left out of some.
static bool applyBetweenFrames(
    ZDRAnimationManager* manager, const Stacks& stacks, const Stacks& withoutAdditive = {})
{
    bool changed = false;
    walk(manager, [&] {
        // The old state is put back at the end, since this may happen inside a walk that is itself
        // immediate.
        bool wasImmediate = std::exchange(manager->immediate, true);
        // All marks are reset before the first stack is applied. Done one by one, a later reset
        // could hide that a linked stack has just written the value.
        for (ZDRAnimationStack* stack : stacks)
            ZDRModelValueStorageSetTimestamp(manager->modelValueStorage, stack->modelValue, 0);
        for (const HBRef<ZDRAnimationStack>& stack : stacks)
            changed |= applyStack(manager, stack, std::ranges::count(withoutAdditive, stack));
        manager->immediate = wasImmediate;
    });
    return changed;
}

bool ZDRAnimationManagerApplyAnimationsForTarget(
    ZDRAnimationManager* manager, ZDRModelTarget* target)
{
    ZDRAnimationStack* stack = ZDRAnimationManagerGetStackWithTarget(manager, target);
    return stack && applyBetweenFrames(manager, {stack});
}

// A vector and its first component share an item.
static void addStacksOf(
    const ZDRAnimationManager* manager, const ZDRModelValueStorageItem* item, Stacks* stacks)
{
    // The count of users tells when all stacks at the address are found. If a float and a vector
    // share it, the search ends at the vector instead of trying every type.
    int32_t left = item->userCount;
    for (int32_t type = kZDRBaseTypeFloat; left && type <= kZDRBaseTypeIVector4; type++) {
        ZDRAnimationStackKey key{item->target->targetAddress, ZDRBaseType(type)};
        if (auto stack = manager->stacks.find(key)) {
            stacks->push_back(*stack);
            left--;
        }
    }
}

// Whoever owns the animations. In the order of a frame.
static Stacks copyStacksThatChangeWith(
    const ZDRAnimationManager* manager, const ZDRModelTarget* target)
{
    Stacks stacks;
    const ZDRModelValueStorage* storage = manager->modelValueStorage;
    auto animated = storage ? storage->itemsByObject.find(target->target) : nullptr;
    if (!animated)
        return stacks;
    for (const ZDRModelValueStorageItem* item : animated->items) {
        if (animated->model || ZDRModelValueStorageItemChangesWith(item, target))
            addStacksOf(manager, item, &stacks);
    }
    // `copyStacksOnTop` relies on this order: what comes later in the list lies further up.
    std::ranges::stable_sort(
        stacks, {}, [](const ZDRAnimationStack* stack) { return numberOf(stack); });
    return stacks;
}

static bool isAdditive(const ZDRAnimationStack* stack)
{
    return ZDRAnimationStackGetEndOfBase(stack) == 0;
}

// Other than the target's own: those that only add to a part of it, or to what it is a part of, and
// that no later one covers.
static Stacks copyStacksOnTop(
    const Stacks& stacks, const ZDRAnimationStack* own, const ZDRModelTarget* target)
{
    Stacks onTop;
    for (auto stack = stacks.begin(); stack != stacks.end(); stack++) {
        const ZDRModelValueStorageItem* item = (*stack)->modelValue;
        // A later stack covers this one only if it sets the value rather than adding to it, and if
        // its target reaches this item.
        auto covers = [item](const ZDRAnimationStack* other) {
            return !isAdditive(other) && ZDRModelValueStorageItemChangesWith(item, other->target);
        };
        if (*stack != own && isAdditive(*stack) && ZDRModelValueStorageItemChangesWith(item, target)
            && std::none_of(stack + 1, stacks.end(), covers))
            onTop.push_back(*stack);
    }
    return onTop;
}

uint64_t ZDRAnimationManagerApplyBelowTransition(
    ZDRAnimationManager* manager, const ZDRModelTarget* target)
{
    // The number is reserved before the additive nodes get new ones, so they end up above the
    // transition. If the last number was 10, the transition gets 11 and two such nodes get 12 and
    // 13.
    uint64_t number = ++manager->lastNodeNumber;
    Stacks stacks = copyStacksThatChangeWith(manager, target);
    if (stacks.empty())
        return number;
    ZDRAnimationStack* own = ZDRAnimationManagerGetStackWithTarget(manager, target);
    Stacks added = copyStacksOnTop(stacks, own, target);
    for (ZDRAnimationStack* stack : added) {
        for (ZDRAnimationNode* node : stack->nodes)
            node->number = ++manager->lastNodeNumber;
    }
    if (own)
        added.push_back(own);
    // The target's own stack is in `added` too, so the transition starts from a value without what
    // is added on top.
    applyBetweenFrames(manager, stacks, added);
    return number;
}

void ZDRAnimationManagerApplyAboveTransition(
    ZDRAnimationManager* manager, ZDRAnimationNode* node, uint64_t number)
{
    // If the node had the very next number and is the last in its stack, giving it the reserved
    // one passes nobody. If others took 12 and 13 meanwhile and it had 14, it moves below them to
    // 11, and the values are made again in the new order.
    bool isNextNumber = std::exchange(node->number, number) == number + 1;
    const ZDRAnimationStack* stack = node->stack;
    if (stack && !(isNextNumber && stack->nodes.back() == node))
        applyBetweenFrames(manager, copyStacksThatChangeWith(manager, stack->target));
}

bool ZDRAnimationManagerReturnToFrame(
    ZDRAnimationManager* manager, double systemTime, double sceneTime)
{
    bool isThere = manager->frameTime == systemTime && manager->sceneTime == sceneTime;
    // Inside a walk the times must stay as they are, or one part of the stacks would show another
    // moment than the rest.
    if (isThere || manager->stacks.empty() || manager->walkCount)
        return false;
    ZDRModelValueStoragePrepareNextFrame(manager->modelValueStorage);
    manager->frameTime = manager->systemTime = systemTime;
    manager->sceneTime = sceneTime;
    // The frame's number isn't raised, and neither starts, ends nor events come of it. No walk is
    // going on, so both flags can simply be cleared afterwards.
    manager->immediate = manager->isReturning = true;
    walk(manager, [&] { applyStacks(manager); });
    manager->immediate = manager->isReturning = false;
    return true;
}

bool ZDRAnimationManagerNeedsRedraw(const ZDRAnimationManager* manager)
{
    // True as soon as one stack still changes. Both counts are compared as signed numbers.
    return int64_t(manager->stacks.size()) > manager->constantStackCount;
}
