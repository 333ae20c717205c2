/*
 * Pairs a time with the block to call at it, both kept in the companion that the constructor hands
 * to the base. The factory goes through the setters, which store what they get without looking at
 * the range of the time.
 */
#include "ZandorKit/classes/VORAnimationEvent.h"

#include "ZandorKit/classes/VORObjectInternal.h"

#include <memory>

struct VORAnimationEventReserved : VORObjectReserved {
    double time = 0;
    VORAnimationEventBlock block;
};

constinit VORClass kVORAnimationEventClass{{.name = "VORAnimationEvent", .base = &kVORObjectClass}};

VORAnimationEvent::VORAnimationEvent()
    : VORObject(std::make_unique<VORAnimationEventReserved>())
{
}

HBRef<VORAnimationEvent> VORAnimationEvent::animationEventWithKeyTime(
    double time, VORAnimationEventBlock block)
{
    auto event = HBCreate<VORAnimationEvent>();
    event->setTime(time);
    // Moved, since the parameter is already this call's own copy of the function.
    event->setEventBlock(std::move(block));
    return event;
}

double VORAnimationEvent::time() const
{
    return state<VORAnimationEventReserved>().time;
}

void VORAnimationEvent::setTime(double time)
{
    state<VORAnimationEventReserved>().time = time;
}

// Returns a copy, which stays usable when the event gets another block.
VORAnimationEventBlock VORAnimationEvent::eventBlock() const
{
    return state<VORAnimationEventReserved>().block;
}

void VORAnimationEvent::setEventBlock(VORAnimationEventBlock block)
{
    state<VORAnimationEventReserved>().block = std::move(block);
}
