/*
 * Reaches GLX and Xlib through functions looked up in libraries that the process has already
 * loaded. The table of them is built once, shared by all threads and never freed after that.
 * Making current, creating and destroying contexts run inside an ErrorTrap, which lets one thread
 * at a time turn X errors into a result. HGLXGetCurrent copes without the libraries; the other
 * operations need them to be loaded.
 */
#include "Host/Base/HBLock.h"
#include "Host/GL/HGLBindingInternal.h"

#include <GL/glx.h>
#include <X11/Xlibint.h>
#undef max
#undef min

#include <dlfcn.h>
#include <memory>
#include <vector>

namespace {

struct Functions {
    decltype(&glXGetCurrentContext) getCurrentContext;
    decltype(&glXGetCurrentDisplay) getCurrentDisplay;
    decltype(&glXGetCurrentDrawable) getCurrentDrawable;
    decltype(&glXGetCurrentReadDrawable) getCurrentReadDrawable;
    decltype(&glXMakeContextCurrent) makeContextCurrent;
    decltype(&glXDestroyContext) destroyContext;
    decltype(&glXChooseFBConfig) chooseFBConfig;
    // May be null: load() does not insist on it, so it is tested before use.
    PFNGLXCREATECONTEXTATTRIBSARBPROC createContextAttribs;
    decltype(&XSetErrorHandler) setErrorHandler;
    decltype(&XSync) sync;
    decltype(&XFree) free;
    decltype(&XAddExtension) addExtension;
    decltype(&XESetCloseDisplay) setCloseDisplay;
};

template <class Function> bool find(void* library, const char* name, Function* function)
{
    *function = reinterpret_cast<Function>(dlsym(library, name));
    return *function;
}

const Functions* load()
{
    // RTLD_NOLOAD gives a handle only to a library that is already there, so a program without GLX
    // is not made to load it. The handles are never closed, which keeps the functions in place.
    void* glx = dlopen("libGLX.so.0", RTLD_LAZY | RTLD_NOLOAD);
    if (!glx)
        glx = dlopen("libGL.so.1", RTLD_LAZY | RTLD_NOLOAD);
    void* x = glx ? dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD) : nullptr;
    decltype(&glXGetProcAddressARB) getProcAddress;
    auto f = std::make_unique<Functions>();
    // Stops at the first name that is missing. When GLX is not loaded, x is null and nothing is
    // looked up.
    bool isComplete = x && find(glx, "glXGetCurrentContext", &f->getCurrentContext)
        && find(glx, "glXGetCurrentDisplay", &f->getCurrentDisplay)
        && find(glx, "glXGetCurrentDrawable", &f->getCurrentDrawable)
        && find(glx, "glXGetCurrentReadDrawable", &f->getCurrentReadDrawable)
        && find(glx, "glXMakeContextCurrent", &f->makeContextCurrent)
        && find(glx, "glXDestroyContext", &f->destroyContext)
        && find(glx, "glXChooseFBConfig", &f->chooseFBConfig)
        && find(glx, "glXGetProcAddressARB", &getProcAddress)
        && find(x, "XSetErrorHandler", &f->setErrorHandler) && find(x, "XSync", &f->sync)
        && find(x, "XFree", &f->free) && find(x, "XAddExtension", &f->addExtension)
        && find(x, "XESetCloseDisplay", &f->setCloseDisplay);
    if (!isComplete)
        return nullptr;
    f->createContextAttribs = reinterpret_cast<PFNGLXCREATECONTEXTATTRIBSARBPROC>(
        getProcAddress(reinterpret_cast<const GLubyte*>("glXCreateContextAttribsARB")));
    return f.release();
}

// Null until the program has loaded them.
const Functions* functions()
{
    static std::atomic<const Functions*> loaded = nullptr;
    const Functions* known = loaded;
    // A failure is not stored, so later calls look again, and GLX may be loaded at any time.
    if (!known) {
        known = load();
        const Functions* other = nullptr;
        // Two threads may both have built a table. The first to store its own wins; the exchange
        // hands the stored one to the loser in `other`, which drops its own.
        if (known && !loaded.compare_exchange_strong(other, known)) {
            delete known;
            known = other;
        }
    }
    return known;
}

// The handler belongs to the process. Errors that other threads cause meanwhile are not heard.
constinit HBMutex trapMutex{"X errors"};
// Xlib passes no data of ours to the handler, so the handler reports through this variable.
std::atomic<bool> hasFailed;

// Replaces the X error handler while it lives. The lock is a member, so it is taken before the
// constructor's body and released after the destructor's: handlers are swapped and put back under
// the mutex.
class ErrorTrap {
public:
    ErrorTrap(const Functions* f, Display* display)
        : f(f)
        , display(display)
        , lock(trapMutex)
    {
        // Errors of earlier requests still go to the former handler. Without this they would count
        // as failures of ours.
        f->sync(display, False);
        hasFailed = false;
        previous = f->setErrorHandler([](Display*, XErrorEvent*) {
            hasFailed = true;
            return 0;
        });
    }
    ~ErrorTrap() { f->setErrorHandler(previous); }

    bool succeeds()
    {
        // X reports errors later than the call that causes them. This waits until the server has
        // dealt with all requests so far.
        f->sync(display, False);
        return !hasFailed;
    }

private:
    const Functions* f;
    Display* display;
    std::lock_guard<HBMutex> lock;
    XErrorHandler previous;
};

} // namespace

static void* surface(GLXDrawable drawable)
{
    // A drawable is a number, not an address. None is 0 and becomes null, and back.
    return reinterpret_cast<void*>(drawable);
}

static GLXDrawable drawable(void* surface)
{
    return reinterpret_cast<GLXDrawable>(surface);
}

HGLBinding HGLXGetCurrent()
{
    const Functions* f = functions();
    GLXContext context = f ? f->getCurrentContext() : nullptr;
    if (!context)
        return {};
    return {HGLSystem::GLX, f->getCurrentDisplay(), context, surface(f->getCurrentDrawable()),
        surface(f->getCurrentReadDrawable())};
}

bool HGLXMakeCurrent(const HGLBinding& binding)
{
    const Functions* f = functions();
    auto display = static_cast<Display*>(binding.display);
    ErrorTrap trap(f, display);
    // GLX may return true and the server still refuse, so both answers count.
    return f->makeContextCurrent(display, drawable(binding.drawSurface),
               drawable(binding.readSurface), static_cast<GLXContext>(binding.context))
        && trap.succeeds();
}

void* HGLXCreateContext(const HGLPixelFormat* format, void* display, void* shared)
{
    const Functions* f = functions();
    auto x = static_cast<Display*>(display);
    if (!f->createContextAttribs)
        return nullptr;
    // The 0 for the drawable type keeps GLX from demanding windows, its default. Depth and stencil
    // are minimums.
    const int wanted[] = {GLX_DRAWABLE_TYPE, 0, GLX_RENDER_TYPE, GLX_RGBA_BIT, GLX_RED_SIZE, 8,
        GLX_GREEN_SIZE, 8, GLX_BLUE_SIZE, 8, GLX_DEPTH_SIZE, format->depthBits, GLX_STENCIL_SIZE,
        format->stencilBits, 0};
    const int legacy[] = {GLX_CONTEXT_MAJOR_VERSION_ARB, 2, GLX_CONTEXT_MINOR_VERSION_ARB, 1, 0};
    const int core[] = {GLX_CONTEXT_MAJOR_VERSION_ARB, 3, GLX_CONTEXT_MINOR_VERSION_ARB, 2,
        GLX_CONTEXT_PROFILE_MASK_ARB, GLX_CONTEXT_CORE_PROFILE_BIT_ARB, 0};
    ErrorTrap trap(f, x);
    int count = 0;
    GLXFBConfig* found = f->chooseFBConfig(x, DefaultScreen(x), wanted, &count);
    GLXContext made = nullptr;
    // Takes the configurations in GLX's order of preference and stops at the first that yields a
    // context.
    for (int i = 0; i < count && !made; i++) {
        made = f->createContextAttribs(x, found[i], static_cast<GLXContext>(shared), True,
            format->profile == kHGLProfile3_2Core ? core : legacy);
    }
    if (found)
        f->free(found);
    return trap.succeeds() ? made : nullptr;
}

void HGLXDestroyContext(void* display, void* context)
{
    const Functions* f = functions();
    ErrorTrap trap(f, static_cast<Display*>(display));
    f->destroyContext(static_cast<Display*>(display), static_cast<GLXContext>(context));
    // Called for its wait: an error of the destruction must arrive while the trap is set. Later it
    // would reach the program's handler, and that of Xlib ends the process.
    trap.succeeds();
}

// One for all displays: the last one given is called for each.
static void (*displayWillClose)(void* display);

void HGLXWatchDisplay(void* display, void (*willClose)(void* display))
{
    const Functions* f = functions();
    auto x = static_cast<Display*>(display);
    displayWillClose = willClose;
    // Xlib calls the hook of an extension when the display closes, so one is registered that
    // exists in this client only. Each call adds another.
    if (XExtCodes* codes = f->addExtension(x)) {
        f->setCloseDisplay(x, codes->extension, [](Display* closing, XExtCodes*) {
            displayWillClose(closing);
            return 0;
        });
    }
}
