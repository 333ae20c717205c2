/*
 * Tells and changes which GL context is current on the calling thread, be it one of EGL or of GLX.
 * HGLBindingGetCurrent asks EGL first and GLX only if EGL has none. HGLBindingMakeCurrent uses it
 * to see whether the other system must let go first, then calls the system that the binding names.
 */
#include "Host/Base/HBLog.h"
#include "Host/GL/HGLBindingInternal.h"

#include <epoxy/egl.h>

static HGLBinding currentOfEGL()
{
    // Libepoxy ends the process when it cannot load the library of a function that is called, so
    // it is asked first whether there is EGL.
    EGLContext context = epoxy_has_egl() ? eglGetCurrentContext() : EGL_NO_CONTEXT;
    if (!context)
        return {};
    return {HGLSystem::EGL, eglGetCurrentDisplay(), context, eglGetCurrentSurface(EGL_DRAW),
        eglGetCurrentSurface(EGL_READ)};
}

HGLBinding HGLBindingGetCurrent()
{
    HGLBinding current = currentOfEGL();
    return current.context ? current : HGLXGetCurrent();
}

// Neither system takes a context from the other.
static void releaseCurrent()
{
    HGLBinding current = HGLBindingGetCurrent();
    if (current.context && current.system == HGLSystem::EGL)
        eglMakeCurrent(current.display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    else if (current.context)
        HGLXMakeCurrent({HGLSystem::GLX, current.display});
}

bool HGLBindingMakeCurrent(const HGLBinding& binding)
{
    HGLBinding current = HGLBindingGetCurrent();
    // Within one system the new context simply replaces the old one. With a GLX context current
    // and one of EGL wanted, the first has to be released.
    if (!binding.context || (current.context && current.system != binding.system))
        releaseCurrent();
    if (!binding.context)
        return false;
    bool isCurrent = binding.system == HGLSystem::GLX
        ? HGLXMakeCurrent(binding)
        : eglMakeCurrent(
            binding.display, binding.drawSurface, binding.readSurface, binding.context);
    if (isCurrent)
        return true;
    if (binding.system == HGLSystem::GLX)
        HBLogLine(HBFormat(
            "Vorlane: error, the GL context %p cannot be made current: its window may be closed",
            binding.context));
    else
        HBLogLine(HBFormat("Vorlane: error, the GL context %p cannot be made current: "
                           "EGL error 0x%x",
            binding.context, eglGetError()));
    // This comes after the message, because another EGL call would replace the code that
    // eglGetError returns. A failed call may also have left the former context current.
    releaseCurrent();
    return false;
}
