#pragma once

#include "Host/Base/HBObject.h"

extern HBClass kHGLPixelFormatClass;

enum : int32_t {
    kHGLProfileLegacy = 0,
    kHGLProfile3_2Core = 0x3200,
};

// What the window or the default framebuffer of a GL context holds for each pixel. Immutable.
struct HGLPixelFormat : HBObject {
    static constexpr HBClass& kClass = kHGLPixelFormatClass;

    const int32_t profile; // legacy unless it is kHGLProfile3_2Core
    const int32_t colorBits;
    const int32_t depthBits;
    const int32_t stencilBits;
    const int32_t samples;       // 0 when single-sampled
    const bool isDoubleBuffered; // its windows, if it can have any

protected:
    HGLPixelFormat(int32_t profile, int32_t colorBits, int32_t depthBits, int32_t stencilBits,
        int32_t samples, bool isDoubleBuffered)
        : profile(profile)
        , colorBits(colorBits)
        , depthBits(depthBits)
        , stencilBits(stencilBits)
        , samples(samples)
        , isDoubleBuffered(isDoubleBuffered)
    {
    }
};

// The smallest format with 32 bits of colour and at least what is asked for; null when there is
// none. It tells what it really has, which may be more.
HBRef<HGLPixelFormat> HGLPixelFormatChoose(
    int32_t profile, int32_t depthBits, int32_t stencilBits, int32_t samples);
