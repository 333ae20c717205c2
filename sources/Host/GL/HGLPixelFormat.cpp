/*
 * Finds EGL configurations and describes them as pixel formats. HGLPixelFormatChoose goes from the
 * display, opened once for the process, to a configuration with at least the wanted sizes, then to
 * a format with the sizes it really has. Without EGL the display is null, which the search turns
 * into a null configuration and the choice into a null format.
 */
#include "Host/GL/HGLPixelFormatInternal.h"

#include <vector>

constinit HBClass kHGLPixelFormatClass{.name = "HGLPixelFormat"};

static EGLDisplay openDisplay()
{
    if (!epoxy_has_egl())
        return EGL_NO_DISPLAY;
    // The platform without surfaces needs no connection to a desktop. Drivers that lack it have
    // their devices behind the default display.
    EGLDisplay display = EGL_NO_DISPLAY;
    // Without a display EGL lists its client extensions, the only ones that can be asked for
    // before one is open.
    if (epoxy_has_egl_extension(EGL_NO_DISPLAY, "EGL_MESA_platform_surfaceless"))
        display = eglGetPlatformDisplayEXT(EGL_PLATFORM_SURFACELESS_MESA, nullptr, nullptr);
    if (display && eglInitialize(display, nullptr, nullptr))
        return display;
    display = eglGetDisplay(EGL_DEFAULT_DISPLAY);
    return display && eglInitialize(display, nullptr, nullptr) ? display : EGL_NO_DISPLAY;
}

EGLDisplay HGLDisplayWithoutWindows()
{
    // Opened by the first caller, while other threads wait here. A failure is kept as well and not
    // tried again.
    static const EGLDisplay display = openDisplay();
    return display;
}

static EGLint attributeOf(EGLDisplay display, EGLConfig configuration, EGLint attribute)
{
    EGLint value = 0;
    eglGetConfigAttrib(display, configuration, attribute, &value);
    return value;
}

EGLConfig HGLDisplayChooseConfiguration(
    EGLDisplay display, int32_t depthBits, int32_t stencilBits, int32_t samples)
{
    // The sizes are minimums. The 0 asks for no kind of surface; if it were left out, EGL would
    // demand support for windows.
    const EGLint wanted[] = {
        EGL_RENDERABLE_TYPE,
        EGL_OPENGL_BIT,
        EGL_SURFACE_TYPE,
        0,
        EGL_RED_SIZE,
        8,
        EGL_GREEN_SIZE,
        8,
        EGL_BLUE_SIZE,
        8,
        EGL_ALPHA_SIZE,
        8,
        EGL_DEPTH_SIZE,
        depthBits,
        EGL_STENCIL_SIZE,
        stencilBits,
        EGL_SAMPLES,
        samples,
        EGL_NONE,
    };
    EGLint count = 0;
    if (!display || !eglChooseConfig(display, wanted, nullptr, 0, &count))
        return nullptr;
    std::vector<EGLConfig> found(size_t(count), nullptr);
    eglChooseConfig(display, wanted, found.data(), count, &count);
    // Those with more bits of colour come first, then the rest by size.
    for (EGLConfig configuration : found) {
        // With at least 8 bits in each of four channels, a sum of 32 means exactly 8. One with 16
        // each has 64 and is passed over.
        if (attributeOf(display, configuration, EGL_BUFFER_SIZE) == 32)
            return configuration;
    }
    return nullptr;
}

HBRef<HGLPixelFormat> HGLPixelFormatCreateWithConfiguration(
    int32_t profile, EGLDisplay display, EGLConfig configuration)
{
    auto get = [&](EGLint attribute) { return attributeOf(display, configuration, attribute); };
    if (!configuration)
        return HBCreate<HGLPixelFormat>(profile, 0, 0, 0, 0, false);
    return HBCreate<HGLPixelFormat>(profile, get(EGL_BUFFER_SIZE), get(EGL_DEPTH_SIZE),
        get(EGL_STENCIL_SIZE), get(EGL_SAMPLES), get(EGL_SURFACE_TYPE) & EGL_WINDOW_BIT);
}

HBRef<HGLPixelFormat> HGLPixelFormatChoose(
    int32_t profile, int32_t depthBits, int32_t stencilBits, int32_t samples)
{
    EGLDisplay display = HGLDisplayWithoutWindows();
    EGLConfig configuration =
        HGLDisplayChooseConfiguration(display, depthBits, stencilBits, samples);
    // A null configuration would otherwise give a format with sizes of 0 instead of null.
    if (!configuration)
        return nullptr;
    return HGLPixelFormatCreateWithConfiguration(profile, display, configuration);
}
