#pragma once

#include "ZandorKit/classes/VORObject.h"

extern VORClass kVORRendererClass;

// Draws a scene into a GL context.
struct VORRenderer : VORObject {
    static constexpr VORClass& kClass = kVORRendererClass;
};
