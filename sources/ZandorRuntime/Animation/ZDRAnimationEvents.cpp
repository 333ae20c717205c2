/*
 * Keeps the timed blocks of an animation and finds those that playback has passed between two
 * moments of a cycle. ZDRAnimationEventsTriggerEventsWithTimeChanges splits the way travelled into
 * one or two ranges and appends the events in them to a list, without calling any block.
 * ZDRCallDueAnimationEvents later runs the blocks of such a list in order. The search is binary,
 * so events must be added in ascending order of time.
 */
#include "ZandorRuntime/Animation/ZDRAnimationEvents.h"

#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"

#include <algorithm>

constinit HBClass kZDRAnimationEventsContextClass{.name = "ZDRAnimationEvents"};

uint32_t ZDRAnimationEventsGetTypeID()
{
    return ZDRTypeRegister(kZDRAnimationEventsContextClass);
}

HBRef<ZDRAnimationEvents> ZDRAnimationEventsCreateWithEventCount(int64_t capacity)
{
    auto events = HBCreate<ZDRAnimationEvents>();
    // A negative capacity would become a huge size_t and make reserve throw, so it counts as 0.
    events->events.reserve(size_t(std::max<int64_t>(capacity, 0)));
    return events;
}

void ZDRAnimationEventsAddEvent(ZDRAnimationEvents* events, HBCallable* block, double time)
{
    events->events.push_back({time, block});
}

int64_t ZDRAnimationEventsGetCount(const ZDRAnimationEvents* events)
{
    return int64_t(events->events.size());
}

double ZDRAnimationEventsGetEventTimeAtIndex(const ZDRAnimationEvents* events, int64_t index)
{
    // The index isn't checked here and must be from 0 to the count less one.
    return events->events[size_t(index)].time;
}

HBCallable* ZDRAnimationEventsGetEventBlockAtIndex(const ZDRAnimationEvents* events, int64_t index)
{
    return events->events[size_t(index)].block;
}

void ZDRCallDueAnimationEvents(std::vector<ZDRDueAnimationEvent> due)
{
    for (const ZDRDueAnimationEvent& event : due) {
        if (auto block = HBCallableGet<ZDRAnimationEventBlock>(event.block))
            (*block)(event.animation, event.object, event.backwards);
    }
}

namespace {

// Finds the events of one node. An event at a time itself is passed on arrival when playing
// forwards, and so it is backwards.
struct Finder {
    const std::vector<ZDRAnimationEvents::Event>& events;
    const ZDRAnimation* animation;
    std::vector<ZDRDueAnimationEvent>* due;

    void forwards(double from, double to) const
    {
        // Takes times after from, up to and including to. Going from 0.25 to 0.5 finds an event at
        // 0.5 but not one at 0.25, which the step before has already found.
        auto isAfter = [](double time, const auto& event) { return time < event.time; };
        collect(std::upper_bound(events.begin(), events.end(), from, isAfter),
            std::upper_bound(events.begin(), events.end(), to, isAfter), false);
    }

    void backwards(double from, double to) const
    {
        // The mirror image, with from as the lower time: going back from 0.75 to 0.5 finds an
        // event at 0.5 but not one at 0.75.
        auto isBefore = [](const auto& event, double time) { return event.time < time; };
        collect(std::lower_bound(events.begin(), events.end(), from, isBefore),
            std::lower_bound(events.begin(), events.end(), to, isBefore), true);
    }

private:
    template <class Iterator> void collect(Iterator begin, Iterator end, bool backwards) const
    {
        if (begin >= end)
            return;
        // Looked up only when some event is due. If the owner has gone, the events are still
        // collected, with a null object.
        auto owner = ZDRAnimationGetOwner(animation);
        HBRef<HBObject> object = owner ? ZDREntityGetPeerWrapper(owner) : nullptr;
        for (auto event = begin; event < end; ++event)
            due->push_back({event->block, animation->clientAnimation, object, backwards});
    }
};

} // namespace

void ZDRAnimationEventsTriggerEventsWithTimeChanges(const ZDRAnimationEvents* events,
    bool wasReversed, bool isReversed, const ZDRAnimation* animation, double previousTime,
    double currentTime, std::vector<ZDRDueAnimationEvent>* due)
{
    Finder find{events->events, animation, due};
    // A negative time lies before the start, which when playing backwards is the end of the cycle,
    // at 1.
    if (previousTime < 0 && wasReversed)
        previousTime = 1;
    if (wasReversed == isReversed) {
        // Time that moved against the direction of play means a new cycle: forwards from 0.9 to
        // 0.2 searches 0.9 to 1, then 0 to 0.2. Equal times are no new cycle and find nothing.
        bool isNewCycle = isReversed ? previousTime < currentTime : currentTime < previousTime;
        if (!isNewCycle && isReversed)
            return find.backwards(currentTime, previousTime);
        if (!isNewCycle)
            return find.forwards(previousTime, currentTime);
    }
    // The rest of the way as it was, and the new one from its beginning.
    if (wasReversed)
        find.backwards(0, previousTime);
    else
        find.forwards(previousTime, 1);
    // On a turn from 0.8 forwards to 0.7 backwards, an event at 0.9 is found twice, once for each
    // direction.
    if (isReversed)
        find.backwards(currentTime, 1);
    else
        find.forwards(0, currentTime);
}
