#pragma once

#include "Host/Base/HBObject.h"

extern HBClass kHGColorClass;

// Red, green, blue and alpha, mostly from 0 to 1. Unchangeable; equal by value.
struct HGColor : HBObject {
    static constexpr HBClass& kClass = kHGColorClass;
    const float red, green, blue, alpha;

protected:
    HGColor(float red, float green, float blue, float alpha)
        : red(red)
        , green(green)
        , blue(blue)
        , alpha(alpha)
    {
    }
};

HBRef<HGColor> HGColorCreate(double red, double green, double blue, double alpha = 1);
HBRef<HGColor> HGColorCreateWithGray(double white, double alpha = 1);
