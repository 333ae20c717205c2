#pragma once

#include "Host/GL/HGLContext.h"

#include <gdk/gdk.h>

// How a view or layer gets its pictures to GTK. Only the main thread may ask.
struct VORToolkitGL {
    GdkGLContext* toolkitContext = nullptr; // null: through memory
    HBRef<HGLContext> context;              // of the view's own; null, after a log line: none
};

// A new context with the samples of a format, or fewer where GL has no such. It shares with that of
// GTK where GTK draws with a graphics card.
VORToolkitGL VORToolkitGLCreateContext(GdkDisplay* display, const HGLPixelFormat* format);
// For a context that a program has made.
VORToolkitGL VORToolkitGLWithContext(GdkDisplay* display, const HBRef<HGLContext>& context);

// Mesa draws on the processor. Then GTK and views must not draw on one display at the same time,
// nor may two views.
bool VORIsSoftwareGL(const HBRef<HGLContext>& context);

// For tests: textures are shared without a graphics card, too.
extern bool VORSharesTexturesOfSoftwareGL;
