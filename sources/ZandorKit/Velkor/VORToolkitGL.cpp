/*
 * Decides how frames reach GTK: as textures shared with its GL context, or through memory. Each
 * display gets one context of GTK's, made at the first request and kept, and both ways of asking
 * look it up with glOf(). A new context is first tried as one that shares with it, then as one
 * that stands alone. Whichever comes out, like a context that a program has made, goes through
 * VORToolkitGLWithContext(), which names GTK's context only where the two really share.
 */
#include "ZandorKit/Velkor/VORToolkitGLInternal.h"

#include "ZandorKit/utils/VORLog.h"

#include <cstring>
#include <epoxy/gl.h>

bool VORSharesTexturesOfSoftwareGL = false;

// Of the context that is current.
static bool isSoftware()
{
    auto name = reinterpret_cast<const char*>(glGetString(GL_RENDERER));
    return name && (std::strstr(name, "llvmpipe") || std::strstr(name, "softpipe"));
}

bool VORIsSoftwareGL(const HBRef<HGLContext>& context)
{
    // False, too, when the context can't be locked, because the renderer's name can only be asked
    // of a current context.
    HGLContextLock lock(context);
    return lock && isSoftware();
}

namespace {

// GTK's own context for what all its contexts on a display share. Kept by the display.
struct DisplayGL {
    explicit DisplayGL(GdkDisplay* display)
        : toolkitContext(display ? gdk_display_create_gl_context(display, nullptr) : nullptr)
    {
        if (!toolkitContext)
            return;
        // Wrapping the context and asking for its renderer both need it to be current. What was
        // current before is put back at the end, so that the caller goes on with its own.
        GdkGLContext* previous = gdk_gl_context_get_current();
        gdk_gl_context_make_current(toolkitContext);
        context = HGLContextWrapCurrent();
        draws = context && (VORSharesTexturesOfSoftwareGL || !isSoftware());
        previous ? gdk_gl_context_make_current(previous) : gdk_gl_context_clear_current();
    }
    ~DisplayGL() { g_clear_object(&toolkitContext); }
    DisplayGL(const DisplayGL&) = delete;
    DisplayGL& operator=(const DisplayGL&) = delete;

    GdkGLContext* toolkitContext;
    HBRef<HGLContext> context;
    bool draws = false; // with a graphics card
};

} // namespace

static const DisplayGL& glOf(GdkDisplay* display)
{
    static constexpr char kKey[] = "vorlane-gl";
    static const DisplayGL none(nullptr);
    if (!display)
        return none;
    auto known = static_cast<DisplayGL*>(g_object_get_data(G_OBJECT(display), kKey));
    if (!known) {
        known = new DisplayGL(display);
        g_object_set_data_full(G_OBJECT(display), kKey, known,
            [](void* known) { delete static_cast<DisplayGL*>(known); });
    }
    return *known;
}

VORToolkitGL VORToolkitGLWithContext(GdkDisplay* display, const HBRef<HGLContext>& context)
{
    const DisplayGL& toolkit = glOf(display);
    bool shares = toolkit.draws && HGLContextsShareObjects(toolkit.context, context);
    return {shares ? toolkit.toolkitContext : nullptr, context};
}

// With as many samples as there are, up to those of the format.
static HBRef<HGLContext> createContext(
    const HGLPixelFormat* format, const HBRef<HGLContext>& shared, int32_t* error)
{
    HBRef<HGLContext> context;
    // Halves the samples until there is a context: 8 goes on to 4, 2 and 1, while 0 is tried once.
    // Without the break a failure would loop forever, as 0 halved stays 0.
    for (int32_t samples = format->samples; !context; samples /= 2) {
        auto possible =
            HGLPixelFormatChoose(format->profile, format->depthBits, format->stencilBits, samples);
        if (possible)
            context = HGLContextCreate(possible, shared, error);
        if (samples < 2)
            break;
    }
    return context;
}

VORToolkitGL VORToolkitGLCreateContext(GdkDisplay* display, const HGLPixelFormat* format)
{
    const DisplayGL& toolkit = glOf(display);
    int32_t error = 0;
    auto context = toolkit.draws ? createContext(format, toolkit.context, &error) : nullptr;
    // Where sharing fails, the view can still draw in a context that stands alone.
    if (!context)
        context = createContext(format, nullptr, &error);
    if (!context)
        VORKitLogErr("can't create a GL context for a view: error %x", error);
    return VORToolkitGLWithContext(display, context);
}
