#pragma once

#include "Host/Base/HBBox.h"

#include <vector>

struct ZDRAnimation;

extern HBClass kZDRAnimationEventsContextClass;

// The public animation, the public object that it drives or null, and whether it plays backwards.
using ZDRAnimationEventBlock = void(HBObject* animation, HBObject* object, bool backwards);

// What is to be called when an animation passes given times, from 0 to 1 in its cycle.
struct ZDRAnimationEvents : HBObject {
    static constexpr HBClass& kClass = kZDRAnimationEventsContextClass;

    struct Event {
        double time;
        HBRef<HBCallable> block; // a ZDRAnimationEventBlock
    };
    std::vector<Event> events; // in the order of their times
};

uint32_t ZDRAnimationEventsGetTypeID();
HBRef<ZDRAnimationEvents> ZDRAnimationEventsCreateWithEventCount(int64_t capacity);
void ZDRAnimationEventsAddEvent(ZDRAnimationEvents* events, HBCallable* block, double time);

int64_t ZDRAnimationEventsGetCount(const ZDRAnimationEvents* events);
double ZDRAnimationEventsGetEventTimeAtIndex(const ZDRAnimationEvents* events, int64_t index);
HBCallable* ZDRAnimationEventsGetEventBlockAtIndex(const ZDRAnimationEvents* events, int64_t index);

// Events that a node has passed. Their blocks may change the scene's animations, so they are called
// when the walk that has found them is over.
struct ZDRDueAnimationEvent {
    HBRef<HBCallable> block;
    HBRef<HBObject> animation, object;
    bool backwards;
};
void ZDRCallDueAnimationEvents(std::vector<ZDRDueAnimationEvent> due);

// Adds the events between two times of a playing animation to `due`, in the order in which they are
// to be called. A time that runs against its direction has begun a new cycle.
void ZDRAnimationEventsTriggerEventsWithTimeChanges(const ZDRAnimationEvents* events,
    bool wasReversed, bool isReversed, const ZDRAnimation* animation, double previousTime,
    double currentTime, std::vector<ZDRDueAnimationEvent>* due);
