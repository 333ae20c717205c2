/*
 * Keeps an animation's state while it plays and finds where a time of the clock lies in it. A node
 * first gets its start time; `ZDRAnimationNodeMoveToTime` then asks the groups from the outermost
 * in, each handing its content time to its members as their clock. The place found is cached with
 * the time and the animations' revision, and setters that change the timing drop it for the node
 * and all inside it. From the place come the evaluation time, the weight, the accumulated repeats
 * and the events passed since the last move.
 */
#include "ZandorRuntime/Animation/ZDRAnimationNode.h"

#include "ZandorRuntime/Animation/ZDRAnimationStack.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Animation/ZDRTransactionAnimations.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <algorithm>
#include <cmath>
#include <optional>

static void finalize(HBObject* object)
{
    // Members can outlive their group, and their pointer to it doesn't keep it alive.
    for (ZDRAnimationNode* child : static_cast<ZDRAnimationNode*>(object)->children)
        child->parent = nullptr;
}

static bool initWithPropertyList(HBObject*, HBObject*, HBDictionary*, HBRef<HBError>*)
{
    return true;
}

static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    // A node is written as its animation alone; its start time, flags and members are left out.
    // Without an animation there is nothing to write.
    ZDRAnimation* animation = static_cast<ZDRAnimationNode*>(object)->animation;
    return animation ? ZDRCopyPropertyList(animation, library, options, error) : nullptr;
}

static constexpr ZDRProtocolWords protocols{
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
};

constinit HBClass kZDRAnimationNodeContextClass{
    .name = "ZDRAnimationNode", .finalize = finalize, .protocols = &protocols};

// The time is taken at creation, so nodes made in one transaction can start together, however late
// their first frame comes.
ZDRAnimationNode::ZDRAnimationNode()
    : transactionStartTime(ZDRTransactionGetAnimationStartTime())
{
}

uint32_t ZDRAnimationNodeGetTypeID()
{
    return ZDRTypeRegister(kZDRAnimationNodeContextClass);
}

HBRef<ZDRAnimationNode> ZDRAnimationNodeCreate()
{
    return HBCreate<ZDRAnimationNode>();
}

// Members

// Before a change of what the node is timed by. Its members are timed inside it.
static void forgetTime(ZDRAnimationNode* node)
{
    // A run has copied the start time and would go on with the old one.
    if (node->stack)
        ZDRAnimationStackEndRun(node->stack);
    // Stands for a time that no frame asks for, so the next `updatePlace` has to compute the
    // place.
    node->lastTime = kZDRForever;
    for (ZDRAnimationNode* child : node->children)
        forgetTime(child);
}

ZDRAnimation* ZDRAnimationNodeGetAnimation(const ZDRAnimationNode* node)
{
    return node->animation;
}

void ZDRAnimationNodeSetAnimation(ZDRAnimationNode* node, ZDRAnimation* animation)
{
    forgetTime(node);
    node->animation = animation;
}

void ZDRAnimationNodeSetKey(ZDRAnimationNode* node, HBString* key)
{
    node->key = key;
}

double ZDRAnimationNodeGetStartTime(const ZDRAnimationNode* node)
{
    return node->startTime;
}

void ZDRAnimationNodeSetStartTime(ZDRAnimationNode* node, double seconds)
{
    forgetTime(node);
    node->startTime = seconds;
}

double ZDRAnimationNodeGetTransactionStartTime(const ZDRAnimationNode* node)
{
    return node->transactionStartTime;
}

double ZDRAnimationNodeGetCurrentEvaluationTime(const ZDRAnimationNode* node)
{
    return node->currentEvaluationTime;
}

void ZDRAnimationNodeSetCurrentEvaluationTime(ZDRAnimationNode* node, double time)
{
    // A result and not an input of the timing, so the cached place stays valid. The next move
    // overwrites it while the node is active.
    node->currentEvaluationTime = time;
}

bool ZDRAnimationNodeGetPaused(const ZDRAnimationNode* node)
{
    return node->flags & kZDRAnimationNodePaused;
}

void ZDRAnimationNodeSetPaused(ZDRAnimationNode* node, bool flag)
{
    // While the flag is set `findPlace` reads the pause time in place of the clock. That time
    // isn't set here but has a setter of its own.
    forgetTime(node);
    ZDRAnimationNodeSetFlag(node, kZDRAnimationNodePaused, flag);
}

double ZDRAnimationNodeGetPauseTime(const ZDRAnimationNode* node)
{
    return node->pauseTime;
}

void ZDRAnimationNodeSetPauseTime(ZDRAnimationNode* node, double seconds)
{
    forgetTime(node);
    node->pauseTime = seconds;
}

HBObject* ZDRAnimationNodeGetCompletionItem(const ZDRAnimationNode* node)
{
    return node->completionItem;
}

void ZDRAnimationNodeSetCompletionItem(ZDRAnimationNode* node, HBObject* item)
{
    node->completionItem = item;
}

void (**ZDRAnimationNodeGetCompletionCallback(ZDRAnimationNode* node))(ZDRAnimationNode* node)
{
    // Gives the address of the member, so the caller can read the callback as well as set it.
    return &node->completionCallback;
}

void ZDRAnimationNodeAddChild(ZDRAnimationNode* parent, ZDRAnimationNode* child)
{
    // The list holds a reference to the child; the way back is a plain pointer, which `finalize`
    // clears.
    parent->children.push_back(child);
    child->parent = parent;
}

ZDRAnimationNode* ZDRAnimationNodeGetParent(const ZDRAnimationNode* node)
{
    return node->parent;
}

int64_t ZDRAnimationNodeGetChildCount(const ZDRAnimationNode* node)
{
    return int64_t(node->children.size());
}

ZDRAnimationNode* ZDRAnimationNodeGetChildAtIndex(const ZDRAnimationNode* node, int64_t index)
{
    // A negative index becomes a huge unsigned number, so one comparison covers both ends.
    return uint64_t(index) < node->children.size() ? node->children[size_t(index)].get() : nullptr;
}

void ZDRAnimationNodeStart(ZDRAnimationNode* node)
{
    // May be called in every frame: it stops at the first node that has started. With a begin time
    // of 2 and a transaction start of 100, the start is 102 on the system's time and 2 on the
    // scene's.
    for (; node && !(node->flags & kZDRAnimationNodeStarted); node = node->parent) {
        const ZDRAnimation* animation = node->animation;
        node->flags |= kZDRAnimationNodeStarted;
        ZDRAnimationNodeSetStartTime(node,
            animation->beginTime
                + (ZDRAnimationGetIsSceneTimeBased(animation) ? 0 : node->transactionStartTime));
    }
}

double ZDRAnimationNodeGetTimeOfAddition(const ZDRAnimationNode* node)
{
    // Members have their times inside the group, so only the outermost node tells the clock. It
    // must have been started. A start at 102 with a begin time of 2 gives 100, and later by the
    // length of each pause that was resumed.
    while (node->parent)
        node = node->parent;
    return node->startTime - node->animation->beginTime;
}

static void moveEvents(ZDRAnimationNode* node, double seconds)
{
    node->eventPosition.clock += seconds;
    for (ZDRAnimationNode* child : node->children)
        moveEvents(child, seconds);
}

void ZDRAnimationNodeResume(ZDRAnimationNode* node, double time)
{
    // Moves the start by as long as the pause has lasted. Started at 1, paused at 3 and resumed at
    // 5, it now starts at 3 and is still 2 seconds in.
    double pause = time - node->pauseTime;
    ZDRAnimationNodeSetStartTime(node, node->startTime + pause);
    ZDRAnimationNodeSetFlag(node, kZDRAnimationNodeResumes, false);
    // The last clock of the events moves along. Left behind, it would point to an earlier place in
    // the moved animation, and the search for turns and ends would begin there.
    moveEvents(node, pause); // a flush may have called some that come after the pause time
}

// Time

namespace {

// Where a time of the clock lies in an animation.
struct Place {
    double contentTime = 0;
    // The part of all cycles that has passed, or their number when the animation is endless.
    double progress = 0;
    uint32_t repeatStep = 0;
    bool reverse = false;
    bool finished = false;
    bool active = false;
};

// How the cycles of an animation follow each other.
struct Cycles {
    // A duration that isn't positive counts as 1, so positions can be divided by it.
    double duration; // of one
    double count;    // there and back are two
    bool isEndless;
    bool autoreverses;
    bool isBackwards;

    explicit Cycles(const ZDRAnimation* animation)
        : duration(animation->duration > 0 ? animation->duration : 1)
        , isEndless(ZDRAnimationIsEndless(animation))
        , autoreverses(animation->flags & kZDRAnimationAutoreverses)
        , isBackwards(animation->speed < 0)
    {
        // A repeat count of 0 means one cycle. With a count of 3 and autoreversing there are 6.
        count = animation->repeatCount == 0 ? 1 : animation->repeatCount;
        if (autoreverses)
            count *= 2;
    }

    // The first cycle includes its end: a scene as long as one cycle comes to rest there.
    bool isFirstEnd(double position) const { return position == 1 && !autoreverses; }

    // There and back make one step, so an autoreversing animation at position 3.5 is in step 1.
    // The limit of 4e9 still fits into 32 bits, as a larger number couldn't be converted.
    uint32_t stepAt(double position) const
    {
        if (isFirstEnd(position))
            return 0;
        return uint32_t(std::clamp(autoreverses ? position / 2 : position, 0.0, 4e9));
    }
    uint32_t lastStep() const
    {
        // The very end belongs to the last cycle and not to one after it: counts of 2.5 and of 3
        // both give step 2.
        return uint32_t(std::clamp(std::ceil(autoreverses ? count / 2 : count) - 1, 0.0, 4e9));
    }
};

} // namespace

// The end is met when the scene's time comes to rest there, also when it was computed another way.
static constexpr double kRounding = 1e-9;

// Whether the last value stays, although the end has been passed.
static bool holdsItsEnd(const ZDRAnimationNode* node)
{
    // An outermost node that is to be committed keeps its last value until its stop has been dealt
    // with, so that the old value doesn't show in between. Members of a group don't get this.
    uint16_t flags = node->animation->flags;
    bool isToBeCommitted = flags & kZDRAnimationCommitWhenDone && !node->parent
        && !(node->flags & kZDRAnimationNodeDidStopDone);
    return flags & kZDRAnimationFillForwards || isToBeCommitted;
}

// From the number of cycles since the start to the time inside one.
static void findContentTime(
    const ZDRAnimation* animation, const Cycles& cycles, double position, bool isEnd, Place* place)
{
    // The offset is given in seconds and needed in cycles. It points against the way when the
    // speed is negative.
    double offset = animation->timeOffset / cycles.duration;
    position += cycles.isBackwards ? -offset : offset;

    // `fmod` keeps the sign, so -0.25 gives -0.25, and adding 1 makes it 0.75 of the cycle before.
    double part = std::fmod(position, 1);
    if (position < 0)
        part++;
    // At the end after 3 cycles the part would be 0, the beginning of a fourth. It has to be 1 to
    // show the last value. An autoreversing animation is back at its beginning there, and 0 is
    // right.
    if (cycles.isFirstEnd(position) || (isEnd && part == 0 && !cycles.autoreverses))
        part = 1;
    if (cycles.autoreverses) {
        // Odd halves are the ways back: position 1.25 becomes part 0.75, reversed. With a negative
        // speed the even halves are turned here and all are turned once more below, so 0.25 stays
        // 0.25 and plays forwards. Both signs of the speed thus give the same way when there is no
        // offset.
        double half = std::trunc(position >= 0 ? position : 1 - position);
        bool isOdd = std::fmod(half, 2) == 1;
        if (isOdd != cycles.isBackwards) {
            part = 1 - part;
            place->reverse = !place->reverse;
        }
    }
    if (cycles.isBackwards)
        part = 1 - part;
    // Solved after the turning, so that the way back follows the same curve in the other
    // direction.
    if (animation->timingFunction && part >= 0 && part <= 1)
        part = ZDRTimingFunctionSolve(animation->timingFunction, part);
    place->contentTime = cycles.duration * part;
    place->active = true;
}

// How it has come to its place. At the end of a way back it counts as about to play forwards again.
static bool hasComeReversed(const ZDRAnimation* animation, const Place& place)
{
    // Anywhere but at the end the direction found for the place is already the right one.
    if (!place.finished || place.progress < 1)
        return place.reverse;
    Cycles cycles(animation);
    // After once there and back the position is 2, an even half, which counts as forwards although
    // the node has come there backwards. This flips it. An end in the middle of a half, or one
    // moved by an offset, isn't a turn.
    bool isAtTurn = cycles.autoreverses && !cycles.isEndless && animation->timeOffset == 0
        && std::trunc(cycles.count) == cycles.count;
    return place.reverse != isAtTurn;
}

// At a time of its clock, or of the group around it. With `holdsEnds`, what is over counts as being
// at its end, which is its beginning when the group plays back.
static Place findPlaceInside(
    const ZDRAnimationNode* node, double time, const Place* group, bool holdsEnds)
{
    const ZDRAnimation* animation = node->animation;
    Cycles cycles(animation);
    Place place{.reverse = cycles.isBackwards};
    double start = node->startTime;
    if (group) {
        // A member can't play while its group doesn't. Only the direction is passed on.
        if (!group->active)
            return {.reverse = group->reverse};
        // Reversed inside a reversed group is forwards again.
        place.reverse ^= group->reverse;
        place.finished = group->finished;
        // Inside a group the clock is the group's content time, and the member starts at its begin
        // time; its own start time isn't used.
        time = group->contentTime;
        start = animation->beginTime;
    }
    // Without a duration there are no cycles. The node is active at any time, gets the seconds
    // since its start and is finished only when its group is.
    if (animation->duration == 0) {
        place.contentTime = time - start;
        place.active = true;
        return place;
    }

    // The speed's sign is kept in the cycles, so only its size counts here. 3 seconds after the
    // start at speed 2 with a duration of 4 is position 1.5.
    double position = (time - start) * std::abs(animation->speed) / cycles.duration;
    place.progress = cycles.isEndless ? position : position / cycles.count;
    bool playsBack = holdsEnds && group && group->reverse;
    // Before its beginning it can't be finished, even when the group is: the group's flag is taken
    // back.
    if (position < 0 && !playsBack && !(animation->flags & kZDRAnimationFillBackwards)) {
        place.finished = false;
        return place;
    }
    // When the group plays back, the member comes in at its end and is done once it reaches its
    // beginning.
    if (playsBack)
        place.finished |= position <= 0;
    position = std::max(position, 0.0);
    place.repeatStep = cycles.stepAt(position);
    bool isEnd = !cycles.isEndless && place.progress >= 1;
    if (isEnd) {
        // On the way back, being past the end means that the member is still to come.
        place.finished |= !playsBack;
        place.repeatStep = cycles.lastStep();
        bool isOutside = place.progress > 1 + kRounding;
        // The small margin keeps the last value when the time meets the end except for rounding.
        // Beyond it the node is inactive, unless its end is held or asked for.
        if (isOutside && (playsBack || (!holdsEnds && !holdsItsEnd(node))))
            return place;
        // Set to the exact end, so that the last value doesn't depend on how far past it the frame
        // was.
        place.progress = 1;
        position = cycles.count;
    }
    findContentTime(animation, cycles, position, isEnd, &place);
    if (holdsEnds)
        place.reverse = hasComeReversed(animation, place);
    return place;
}

static Place updatePlace(ZDRAnimationNode* node, double time);

static Place findPlace(const ZDRAnimationNode* node, double time, bool holdsEnds)
{
    // A node that waits to resume still stands at the pause. The groups around it are asked for
    // the same time, so it keeps its place in them too.
    if (node->flags & (kZDRAnimationNodePaused | kZDRAnimationNodeResumes))
        time = node->pauseTime;
    ZDRAnimationNode* parent = node->parent;
    if (!parent)
        return findPlaceInside(node, time, nullptr, holdsEnds);
    // Questions about ends and other times go around the cache, so they don't disturb what the
    // frame has stored.
    Place group = holdsEnds ? findPlace(parent, time, true) : updatePlace(parent, time);
    return findPlaceInside(node, time, &group, holdsEnds);
}

// The same from the node, as long as it is asked for one time.
static Place updatePlace(ZDRAnimationNode* node, double time)
{
    uint64_t revision = ZDRAnimationGetRevision();
    // The time alone isn't enough: a change to the animation at the same time has to be seen too.
    if (node->lastTime != time || node->revision != revision) {
        Place place = findPlace(node, time, false);
        node->lastTime = time;
        node->revision = revision;
        node->progress = place.progress;
        node->contentTime = place.contentTime;
        ZDRAnimationNodeSetFlag(node, kZDRAnimationNodeCachedActive, place.active);
        ZDRAnimationNodeSetFlag(node, kZDRAnimationNodeCachedFinished, place.finished);
        ZDRAnimationNodeSetFlag(node, kZDRAnimationNodeCachedReverse, place.reverse);
        // The accumulated value follows the cached place, so looking at other times with
        // `holdsEnds` leaves it alone.
        ZDRAnimationNodeSetRepeatStep(node, place.repeatStep);
    }
    // The step isn't among what is returned; whoever needs it has to ask `findPlace`.
    return {
        .contentTime = node->contentTime,
        .progress = node->progress,
        .reverse = bool(node->flags & kZDRAnimationNodeCachedReverse),
        .finished = bool(node->flags & kZDRAnimationNodeCachedFinished),
        .active = bool(node->flags & kZDRAnimationNodeCachedActive),
    };
}

double ZDRAnimationNodeGetContentTimeForTime(
    ZDRAnimationNode* node, bool* reverse, bool* finished, bool* active, double time)
{
    Place place = updatePlace(node, time);
    if (reverse)
        *reverse = place.reverse;
    if (finished)
        *finished = place.finished;
    if (active)
        *active = place.active;
    return place.contentTime;
}

static double partOfFade(double elapsed, double duration, const ZDRTimingFunction* curve)
{
    double part = elapsed / duration;
    return curve ? ZDRTimingFunctionSolve(curve, part) : part;
}

double ZDRAnimationNodeGetWeightAtTime(ZDRAnimationNode* node, double time)
{
    const ZDRAnimation* animation = node->animation;
    // Weights multiply along the groups: 0.5 in a group of 0.5 gives 0.25.
    double weight = node->parent ? ZDRAnimationNodeGetWeightAtTime(node->parent, time) : 1;
    weight *= animation->weight;
    double progress = std::max(updatePlace(node, time).progress, 0.0);
    if (animation->duration == 0)
        return weight;

    bool isEndless = ZDRAnimationIsEndless(animation);
    // The progress of an endless animation counts cycles, so one duration turns it into seconds;
    // otherwise it is a part of the whole. For 10 seconds in all and a fade of 2, a progress of
    // 0.05 is 0.5 seconds and a weight of 0.25 without a curve.
    double total = isEndless ? animation->duration : ZDRAnimationGetTotalDuration(animation);
    double elapsed = progress * total, left = total - elapsed;
    if (elapsed < animation->fadeInDuration)
        weight *= partOfFade(elapsed, animation->fadeInDuration, animation->fadeInCurve);
    // Only what goes away at a known end fades out. One that stays would keep a weight of 0.
    bool fadesOut = animation->flags & kZDRAnimationRemoveOnCompletion && !isEndless;
    if (fadesOut && left >= 0 && left < animation->fadeOutDuration)
        weight *= partOfFade(left, animation->fadeOutDuration, animation->fadeOutCurve);
    return weight;
}

void ZDRAnimationNodeSetRepeatStep(ZDRAnimationNode* node, uint32_t step)
{
    ZDRAnimationNode::Repeat* repeat = node->repeat.get();
    // Nodes that don't accumulate have no `repeat`. For the same step the sum is still good.
    if (!repeat || repeat->step == step)
        return;
    repeat->step = step;
    repeat->accumulated = nullptr;
    // The time may have jumped over very many cycles: each bit of the step stands for twice as many
    // as the one before.
    auto power = ZDRValueCreateCopy(repeat->cycleDelta);
    // `power` is the delta taken 1, 2, 4 and so on times. Step 5 is 101 in binary, so the sum is
    // made of the first and the third: three rounds for five cycles. For step 0 nothing is
    // accumulated.
    for (; step; step >>= 1) {
        if (step & 1 && repeat->accumulated)
            ZDRValueConcat(repeat->accumulated, power, repeat->accumulated);
        else if (step & 1)
            repeat->accumulated = ZDRValueCreateCopy(power);
        ZDRValueConcat(power, power, power);
    }
}

// Playing

static double evaluationTimeOf(const ZDRAnimation* animation, const Place& place)
{
    // Curves are evaluated over a part from 0 to 1, but without a duration over the seconds
    // themselves.
    return animation->duration > 0 ? place.contentTime / animation->duration : place.contentTime;
}

// Whether its end was still to come at an earlier time.
static bool wasToPlay(const ZDRAnimationNode* node, double time)
{
    // With its end held, a node that isn't active can only be before its beginning, so it is still
    // to play.
    Place place = findPlace(node, time, true);
    return !place.active || !place.finished;
}

// A group plays its members anew in each cycle, and again on the way back. Where it has turned last
// since an earlier time; nothing when it hasn't.
static std::optional<Place> findTurn(const ZDRAnimationNode* group, double earlier, double time)
{
    // A turn further out comes first, as it starts this group anew as well. The group's place at
    // that turn is then the one to go by; the 0 is ignored, since a group is given.
    if (group->parent) {
        if (auto outer = findTurn(group->parent, earlier, time))
            return findPlaceInside(group, 0, &*outer, true);
    }
    Place place = findPlace(group, earlier, true), now = findPlace(group, time, true);
    if (place.repeatStep == now.repeatStep && place.reverse == now.reverse)
        return {};
    // The place is moved to where the cycle ended. A group of 4 seconds that played forwards turns
    // at content time 4, one that played back at 0. The direction of the outer group is taken out,
    // as the content time is the group's own.
    bool isOuterReversed = group->parent && findPlace(group->parent, earlier, true).reverse;
    place.contentTime = place.reverse != isOuterReversed ? 0 : group->animation->duration;
    return place;
}

// It begins with its first cycle, which plays forwards when the next one plays back.
static bool beginsReversed(const ZDRAnimationNode* node, double time)
{
    const ZDRAnimation* animation = node->animation;
    // An autoreversing animation begins forwards even with a negative speed, just as
    // `findContentTime` places it.
    bool isReversed = animation->speed < 0 && !ZDRAnimationGetAutoreverses(animation);
    bool isGroupReversed = node->parent && findPlace(node->parent, time, true).reverse;
    return isReversed != isGroupReversed;
}

// From where it was, or from the beginning. Events are left out unless `due` is given.
static void passEventsUpTo(
    ZDRAnimationNode* node, const Place& place, double time, std::vector<ZDRDueAnimationEvent>* due)
{
    ZDRAnimationNode::EventPosition& position = node->eventPosition;
    // A negative time means that the node is at the start of a new round, so the last direction no
    // longer applies.
    if (position.evaluationTime < 0)
        position.reverse = beginsReversed(node, time);
    double evaluationTime = evaluationTimeOf(node->animation, place);
    if (due) {
        ZDRAnimationEventsTriggerEventsWithTimeChanges(node->animation->events, position.reverse,
            place.reverse, node->animation, position.evaluationTime, evaluationTime, due);
    }
    // Moved on even when no events are called, so that a later call doesn't bring up those that
    // were left out.
    position.evaluationTime = evaluationTime;
    position.reverse = place.reverse;
}

static void passEvents(
    ZDRAnimationNode* node, double time, Place place, std::vector<ZDRDueAnimationEvent>* due)
{
    const ZDRAnimation* animation = node->animation;
    ZDRAnimationNode::EventPosition& position = node->eventPosition;
    // A frame may come late, behind a change that has looked at the value meanwhile. The scene's
    // time, however, can begin again.
    bool isSceneTimeBased = ZDRAnimationGetIsSceneTimeBased(animation);
    if (time < position.clock && !isSceneTimeBased)
        return;
    double previousTime = std::exchange(position.clock, time);
    // For the first move on the system's time the way begins with the addition, so a late first
    // frame still calls the events before it.
    if (previousTime == -kZDRForever) // a scene may be shown from any time on
        previousTime = isSceneTimeBased ? time : ZDRAnimationNodeGetTimeOfAddition(node);
    bool wasPlaying = std::exchange(position.isPlaying, place.active);
    // Also when the node was before its beginning the last time: a short animation may lie wholly
    // between two frames.
    bool hasEvents = animation->events && (wasPlaying || wasToPlay(node, previousTime));
    if (animation->events && node->parent) {
        if (auto turn = findTurn(node->parent, previousTime, time)) {
            // First the rest of the old round up to the turn, then -1 makes the new round begin
            // from the start. Without it, the events between the last frame and the turn would be
            // lost.
            Place end = findPlaceInside(node, 0, &*turn, true);
            if (hasEvents && end.active)
                passEventsUpTo(node, end, previousTime, due);
            position.evaluationTime = -1;
            hasEvents = true;
        }
    }
    // If a frame at 0.9 of a 1 second animation is followed by one at 1.1, the node is no longer
    // active. It is then taken to its end, so the events between 0.9 and 1 are still called.
    if (place.active)
        place.reverse = hasComeReversed(animation, place);
    else if (wasPlaying || hasEvents)
        place = findPlace(node, time, true); // the rest of the way, up to the end
    if (place.active)
        passEventsUpTo(node, place, time, hasEvents ? due : nullptr);
}

bool ZDRAnimationNodeMoveToTime(
    ZDRAnimationNode* node, double time, std::vector<ZDRDueAnimationEvent>* due)
{
    Place place = updatePlace(node, time);
    // The cached flags follow whichever time was asked for last; these two keep what the last move
    // has shown, and the evaluation reads them.
    ZDRAnimationNodeSetFlag(node, kZDRAnimationNodeReverse, place.reverse);
    ZDRAnimationNodeSetFlag(node, kZDRAnimationNodeActive, place.active);
    // An inactive node keeps its last evaluation time.
    if (place.active)
        node->currentEvaluationTime = evaluationTimeOf(node->animation, place);
    // Without a list the event position stays where it was, so the next move with one still passes
    // the events in between.
    if (due)
        passEvents(node, time, place, due);
    return place.finished;
}
