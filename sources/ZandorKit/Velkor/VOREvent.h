#pragma once

#include "Host/Graphics/HGRect.h"

#include <cstdint>

enum VOREventModifier : uint32_t {
    kVOREventShift = 0x1,
    kVOREventAlt = 0x2, // also the middle button: many desktops move windows with Alt
    kVOREventControl = 0x4,
};

// What the mouse, the wheel or fingers do in a view.
struct VOREvent {
    HGPoint location; // in points, from the view's lower left corner
    uint32_t modifiers = 0;
    double time = 0; // on the clock of HBClockNow

    // Of the wheel: 10 for each of its steps, or the pixels that a touchpad tells. Positive upwards
    // and to the left.
    double deltaX = 0, deltaY = 0;
    // Of two fingers, since the last event: the distance between them has grown by this part of it,
    // and they have turned by so many degrees, counterclockwise.
    double magnification = 0;
    double rotation = 0;
};
