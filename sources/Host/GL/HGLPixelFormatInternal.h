#pragma once

#include "Host/GL/HGLPixelFormat.h"

#include <epoxy/egl.h>

// The display of contexts that neither have a window nor share with one that has. Null when there
// is no EGL. Nobody terminates a display: the toolkit may be using the same one.
EGLDisplay HGLDisplayWithoutWindows();

// Null when the display has no such configuration.
EGLConfig HGLDisplayChooseConfiguration(
    EGLDisplay display, int32_t depthBits, int32_t stencilBits, int32_t samples);

// A null configuration has sizes of 0.
HBRef<HGLPixelFormat> HGLPixelFormatCreateWithConfiguration(
    int32_t profile, EGLDisplay display, EGLConfig configuration);
