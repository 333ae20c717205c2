#pragma once

#include "Host/GL/HGLBinding.h"
#include "Host/GL/HGLPixelFormat.h"

HGLBinding HGLBindingGetCurrent();
// Leaves nothing current on failure, and tells why in the log. Without a context it only does that.
bool HGLBindingMakeCurrent(const HGLBinding& binding);

// GLX. It is never loaded here: where the program has not, it has no such context. Errors of the X
// server, which would end the process, are caught.

HGLBinding HGLXGetCurrent();
bool HGLXMakeCurrent(const HGLBinding& binding);
// Without a window, on the display of the shared context.
void* HGLXCreateContext(const HGLPixelFormat* format, void* display, void* shared);
void HGLXDestroyContext(void* display, void* context);
// The function is called when the program closes the display, which nobody may use afterwards.
void HGLXWatchDisplay(void* display, void (*willClose)(void* display));
