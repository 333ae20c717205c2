#pragma once

#include "ZandorRuntime/Animation/ZDRAnimation.h"
#include "ZandorRuntime/Animation/ZDRAnimationEvents.h"

#include <memory>
#include <vector>

struct ZDRAnimationChannel;
struct ZDRAnimationGroup;
struct ZDRAnimationStack;
struct ZDRValue;

extern HBClass kZDRAnimationNodeContextClass;

// An event is pending from when it is queued and done once it has been called, so that it happens
// once however often the node is queued.
enum ZDRAnimationNodeFlag : uint32_t {
    kZDRAnimationNodeStarted = 0x1, // has its start time
    kZDRAnimationNodeSeen = 0x2,    // has been in a frame
    kZDRAnimationNodeReverse = 0x4, // as of the last frame, like the next one
    kZDRAnimationNodeActive = 0x8,
    kZDRAnimationNodeCompleted = 0x10,
    kZDRAnimationNodeCachedActive = 0x20, // results for the last time that was asked for
    kZDRAnimationNodeCachedFinished = 0x40,
    kZDRAnimationNodeCachedReverse = 0x80,
    kZDRAnimationNodeReachedEnd = 0x100,
    kZDRAnimationNodeRemoved = 0x200,
    kZDRAnimationNodeDidStartPending = 0x400,
    kZDRAnimationNodeDidStopPending = 0x800,
    kZDRAnimationNodeCompletionPending = 0x1000,
    kZDRAnimationNodeRemovalPending = 0x2000,
    kZDRAnimationNodeDidStartDone = 0x4000,
    kZDRAnimationNodeDidStopDone = 0x8000,
    kZDRAnimationNodeCompletionDone = 0x10000,
    kZDRAnimationNodeRemovalDone = 0x20000,
    kZDRAnimationNodePaused = 0x40000,
    kZDRAnimationNodeOver = 0x80000,            // a frame has found the root of its group finished
    kZDRAnimationNodeSceneTimeBased = 0x100000, // when it was put into its stack
    kZDRAnimationNodeResumes = 0x200000,        // goes on from its pause time in the next frame
};

// One playing instance of an animation. That of a group has the nodes of its members below it.
struct ZDRAnimationNode : HBObject {
    static constexpr HBClass& kClass = kZDRAnimationNodeContextClass;

    // What the completed cycles of a cumulative animation add up to.
    struct Repeat {
        uint32_t step = 0;
        HBRef<ZDRValue> accumulated; // `step` times the next one
        HBRef<ZDRValue> cycleDelta;
    };

    // Up to where events have been fired.
    struct EventPosition {
        double clock = -kZDRForever;
        double evaluationTime = -1;
        bool reverse = false;
        bool isPlaying = false; // past its end they have all been fired
    };

    uint32_t flags = 0;
    HBRef<ZDRAnimation> animation;
    double startTime = 0;
    double pauseTime = 0;
    double lastTime = kZDRForever;     // for which the next two and the cached flags hold
    double contentTime = 0;            // in the cycle, in seconds
    double progress = 0;               // of all cycles; 1 and more: finished
    uint64_t revision = 0;             // of all animations at that time
    uint64_t number = 0;               // of its manager, in the order in which they were added
    uint64_t firstFrame = 0;           // of its manager, in which it plays
    double currentEvaluationTime = -1; // in the cycle, from 0 to 1
    double weight = 0;
    double transactionStartTime;
    EventPosition eventPosition;
    std::unique_ptr<Repeat> repeat; // cumulative animations only

    ZDRAnimationStack* stack = nullptr; // neither it nor the next two are retained
    ZDRAnimationNode* parent = nullptr;
    HBObject* object = nullptr;           // to which it was added under the key
    const HBObject* leftObject = nullptr; // among whose leaving nodes the manager has it
    std::vector<HBRef<ZDRAnimationNode>> children;
    HBRef<HBString> key;
    HBRef<ZDRAnimationChannel> channel;
    HBRef<ZDRValue> committedValue; // what it has left behind as the model value
    HBRef<HBObject> completionItem; // the transaction that waits for the node
    void (*completionCallback)(ZDRAnimationNode* node) = nullptr;

protected:
    ZDRAnimationNode();
};

inline void ZDRAnimationNodeSetFlag(ZDRAnimationNode* node, ZDRAnimationNodeFlag flag, bool on)
{
    node->flags = on ? node->flags | flag : node->flags & ~flag;
}

uint32_t ZDRAnimationNodeGetTypeID();
HBRef<ZDRAnimationNode> ZDRAnimationNodeCreate();

ZDRAnimation* ZDRAnimationNodeGetAnimation(const ZDRAnimationNode* node);
void ZDRAnimationNodeSetAnimation(ZDRAnimationNode* node, ZDRAnimation* animation);
void ZDRAnimationNodeSetKey(ZDRAnimationNode* node, HBString* key);
double ZDRAnimationNodeGetStartTime(const ZDRAnimationNode* node);
void ZDRAnimationNodeSetStartTime(ZDRAnimationNode* node, double seconds);
double ZDRAnimationNodeGetTransactionStartTime(const ZDRAnimationNode* node);
double ZDRAnimationNodeGetCurrentEvaluationTime(const ZDRAnimationNode* node);
void ZDRAnimationNodeSetCurrentEvaluationTime(ZDRAnimationNode* node, double time);

// The manager pauses and resumes; these only store.
bool ZDRAnimationNodeGetPaused(const ZDRAnimationNode* node);
void ZDRAnimationNodeSetPaused(ZDRAnimationNode* node, bool flag);
double ZDRAnimationNodeGetPauseTime(const ZDRAnimationNode* node);
void ZDRAnimationNodeSetPauseTime(ZDRAnimationNode* node, double seconds);

HBObject* ZDRAnimationNodeGetCompletionItem(const ZDRAnimationNode* node);
void ZDRAnimationNodeSetCompletionItem(ZDRAnimationNode* node, HBObject* item);
void (**ZDRAnimationNodeGetCompletionCallback(ZDRAnimationNode* node))(ZDRAnimationNode* node);

void ZDRAnimationNodeAddChild(ZDRAnimationNode* parent, ZDRAnimationNode* child);
ZDRAnimationNode* ZDRAnimationNodeGetParent(const ZDRAnimationNode* node);
int64_t ZDRAnimationNodeGetChildCount(const ZDRAnimationNode* node);
ZDRAnimationNode* ZDRAnimationNodeGetChildAtIndex(const ZDRAnimationNode* node, int64_t index);

// Gives the node and those around it their start times, once.
void ZDRAnimationNodeStart(ZDRAnimationNode* node);
// When it was added, in system time.
double ZDRAnimationNodeGetTimeOfAddition(const ZDRAnimationNode* node);
// Starts it so much later that it shows now what it showed when it was paused.
void ZDRAnimationNodeResume(ZDRAnimationNode* node, double time);

// The place in the cycle, in seconds, at a time of the node's clock. The outputs may be null.
double ZDRAnimationNodeGetContentTimeForTime(
    ZDRAnimationNode* node, bool* reverse, bool* finished, bool* active, double time);
double ZDRAnimationNodeGetWeightAtTime(ZDRAnimationNode* node, double time); // with its fades
void ZDRAnimationNodeSetRepeatStep(ZDRAnimationNode* node, uint32_t step);

// Takes the node to a time of its clock and adds the events that it passes, unless `due` is null.
// True when it has finished.
bool ZDRAnimationNodeMoveToTime(
    ZDRAnimationNode* node, double time, std::vector<ZDRDueAnimationEvent>* due);

// Make the nodes and put them into the stacks of their targets.
HBRef<ZDRAnimationNode> ZDRAnimationNodeCreateWithAnimationAndAddToAnimationManager(
    ZDRAnimationManager* manager, ZDRAnimation* animation, ZDRModelTarget* target, HBString* key);
HBRef<ZDRAnimationNode> ZDRAnimationNodeCreateWithAnimationGroupAndAddToAnimationManager(
    ZDRAnimationManager* manager, ZDRAnimationGroup* group, HBObject* object, HBString* key);
