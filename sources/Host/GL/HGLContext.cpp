/*
 * Keeps an object for each native GL context that is created or wrapped here, and makes contexts
 * current for as long as an HGLContextLock lives. All objects are in one linked list, which leads
 * from a native context to its object. Contexts that share GL objects have the same ShareGroup.
 * Work for a context that isn't current waits in the context or in its group, until the outermost
 * lock of a fitting context runs it. The mutexes of the list and of the waiting actions are held
 * only briefly, and no action runs under them.
 */
#include "Host/GL/HGLContext.h"

#include "Host/Base/HBLog.h"
#include "Host/Base/HBSystem.h"
#include "Host/GL/HGLBindingInternal.h"
#include "Host/GL/HGLPixelFormatInternal.h"

#include <epoxy/gl.h>

#include <cstdio>
#include <thread>

using Actions = std::vector<std::function<void()>>;

// All contexts, so that a native context finds its object. They are not kept here; a dying one
// leaves under the same mutex.
static constinit HBMutex contextsMutex("GL contexts");
static constinit HGLContext* firstContext = nullptr;

static void enterList(HGLContext* context)
{
    std::lock_guard lock(contextsMutex);
    context->next = firstContext;
    firstContext = context;
}

static void leaveList(HGLContext* context)
{
    std::lock_guard lock(contextsMutex);
    // `link` is the pointer that leads to the current entry, so the first entry is removed like
    // all others.
    for (HGLContext** link = &firstContext; *link; link = &(*link)->next) {
        if (*link == context) {
            *link = context->next;
            return;
        }
    }
}

static HBRef<HGLContext> findContext(void* native)
{
    std::lock_guard lock(contextsMutex);
    for (HGLContext* context = firstContext; context; context = context->next) {
        // A context without references stays in the list until its finalizer gets the mutex.
        // tryRetain fails for such a one, and the search goes on. On success, adopt takes over the
        // reference just gained.
        if (context->native == native && context->tryRetain())
            return HBRef<HGLContext>::adopt(context);
    }
    return nullptr;
}

static constinit HBClass shareGroupClass{.name = "HGLShareGroup"};

namespace {

// What it knows of is guarded by its mutex.
struct ShareGroup : HBObject {
    static constexpr HBClass& kClass = shareGroupClass;

    HBMutex mutex{"GL share group"};
    // Contexts that have not been finalized. At 0 nobody can run an action any more.
    int32_t contextCount = 0;
    Actions waiting;
};

} // namespace

static ShareGroup* groupOf(const HGLContext* context)
{
    return static_cast<ShareGroup*>(context->shareGroup.get());
}

static void leaveGroup(HGLContext* context)
{
    ShareGroup* group = groupOf(context);
    Actions forgotten; // released after unlocking
    std::lock_guard lock(group->mutex);
    // The last context is gone, so the actions are dropped without being run. Destroying what they
    // have captured may lead to other code, which should not run under this mutex.
    if (!--group->contextCount)
        forgotten.swap(group->waiting);
}

static void finalize(HBObject* object)
{
    auto context = static_cast<HGLContext*>(object);
    // It leaves the list first, so that nobody finds an object whose native context is about to be
    // destroyed.
    leaveList(context);
    leaveGroup(context);
    // A wrapped context belongs to the application, and one whose display is closed can't be
    // destroyed through it any more.
    if (!context->ownsNative || !context->display)
        return;
    if (context->system == HGLSystem::GLX)
        HGLXDestroyContext(context->display, context->native);
    else
        eglDestroyContext(context->display, context->native);
}

constinit HBClass kHGLContextClass{.name = "HGLContext", .finalize = finalize};

// The program has closed a window system's display: its contexts are of no use any more.
static void displayWillClose(void* display)
{
    // Without a display, makeCurrent refuses the context and its finalizer leaves the native one
    // alone. The objects themselves live on as long as somebody refers to them.
    std::lock_guard lock(contextsMutex);
    for (HGLContext* context = firstContext; context; context = context->next) {
        if (context->display == display)
            context->display = nullptr;
    }
}

static bool isDisplayKnown(void* display)
{
    std::lock_guard lock(contextsMutex);
    HGLContext* context = firstContext;
    while (context && context->display != display)
        context = context->next;
    return context;
}

static HBRef<HGLContext> createObject(
    const HGLBinding& binding, HBRef<HGLPixelFormat> format, const HGLContext* shared)
{
    // This has to come before enterList: once the new context is in the list, its display counts
    // as known and would not be watched.
    if (binding.system == HGLSystem::GLX && !isDisplayKnown(binding.display))
        HGLXWatchDisplay(binding.display, displayWillClose);
    auto context = HBCreate<HGLContext>();
    context->system = binding.system;
    context->display = binding.display;
    context->native = binding.context;
    context->pixelFormat = std::move(format);
    context->shareGroup = shared ? shared->shareGroup : HBRef<HBObject>(HBCreate<ShareGroup>());
    {
        // Each object is counted here once, as its finalizer takes one away whether it was created
        // or wrapped.
        std::lock_guard lock(groupOf(context)->mutex);
        groupOf(context)->contextCount++;
    }
    // Last, so that other threads find only objects that are complete.
    enterList(context);
    return context;
}

// Null and EGL's error code on failure. The client API is a setting of the thread, which may be
// using another one.
static EGLContext createNative(
    EGLDisplay display, EGLConfig configuration, int32_t profile, EGLContext shared, EGLint* error)
{
    const EGLint legacy[] = {EGL_CONTEXT_MAJOR_VERSION, 2, EGL_CONTEXT_MINOR_VERSION, 1, EGL_NONE};
    const EGLint core[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_CONTEXT_MINOR_VERSION, 2,
        EGL_CONTEXT_OPENGL_PROFILE_MASK, EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT, EGL_NONE};
    // The thread's former API is put back below, but only after eglGetError, as eglBindAPI would
    // replace the error.
    EGLenum api = eglQueryAPI();
    eglBindAPI(EGL_OPENGL_API);
    EGLContext native = eglCreateContext(
        display, configuration, shared, profile == kHGLProfile3_2Core ? core : legacy);
    *error = eglGetError();
    eglBindAPI(api);
    return native;
}

[[maybe_unused]] static void reportError(
    GLenum, GLenum type, GLuint, GLenum, GLsizei, const GLchar* message, const void*)
{
    // Hints about speed or outdated functions come through the same callback and are left out.
    if (type == GL_DEBUG_TYPE_ERROR)
        std::fprintf(stderr, "OpenGL: %s\n", message);
}

// In debug builds, from the first lock on. A breakpoint in the function above stands in such a
// call.
static void reportWrongCalls([[maybe_unused]] HGLContext* context)
{
#ifndef NDEBUG
    // A context just created is usually not current, so this waits for its first lock.
    context->whenCurrent([] {
        // Debug output is part of GL from 4.3 on, and an extension before.
        if (epoxy_gl_version() < 43 && !epoxy_has_gl_extension("GL_KHR_debug"))
            return;
        glEnable(GL_DEBUG_OUTPUT);
        glEnable(GL_DEBUG_OUTPUT_SYNCHRONOUS);
        glDebugMessageCallback(reportError, nullptr);
    });
#endif
}

static HBRef<HGLContext> createForWindows(const HGLPixelFormat* format, HGLContext* shared)
{
    // Read just once, since another thread may set it to null when the display is closed.
    void* display = shared->display;
    void* native = display ? HGLXCreateContext(format, display, shared->native) : nullptr;
    if (!native)
        return nullptr;
    // The sizes are those asked for. It is not double-buffered, as there is no window whose
    // buffers could be swapped.
    auto own = HBCreate<HGLPixelFormat>(format->profile, format->colorBits, format->depthBits,
        format->stencilBits, format->samples, false);
    auto context = createObject({HGLSystem::GLX, display, native}, own, shared);
    context->ownsNative = true;
    reportWrongCalls(context);
    return context;
}

HBRef<HGLContext> HGLContextCreate(
    const HBRef<HGLPixelFormat>& format, const HBRef<HGLContext>& shared, int32_t* error)
{
    // `error` may be null, and it is written only on failure.
    if (!format) {
        if (error)
            *error = EGL_BAD_CONFIG;
        return nullptr;
    }
    // An EGL context can't share with one of GLX, so the new one has to come from GLX too. Its
    // failures all become EGL_BAD_CONTEXT.
    if (shared && shared->system == HGLSystem::GLX) {
        auto context = createForWindows(format, shared);
        if (!context && error)
            *error = EGL_BAD_CONTEXT;
        return context;
    }
    // Only contexts of one display can share.
    EGLDisplay display = shared ? shared->display.load() : HGLDisplayWithoutWindows();
    EGLConfig configuration = HGLDisplayChooseConfiguration(
        display, format->depthBits, format->stencilBits, format->samples);
    // This is the error if no configuration is found. Otherwise createNative replaces it with
    // EGL's own.
    EGLint failure = display ? EGL_BAD_CONFIG : EGL_NOT_INITIALIZED;
    EGLContext native = nullptr;
    if (configuration) {
        native = createNative(display, configuration, format->profile,
            shared ? shared->native : EGL_NO_CONTEXT, &failure);
    }
    if (!native) {
        if (error)
            *error = failure;
        return nullptr;
    }
    // The format is made from the configuration that was chosen, not from the one asked for.
    auto context = createObject({HGLSystem::EGL, display, native},
        HGLPixelFormatCreateWithConfiguration(format->profile, display, configuration), shared);
    context->ownsNative = true;
    reportWrongCalls(context);
    return context;
}

static int32_t currentProfile()
{
    // The mask can be queried from GL 3.2 on. Before that it stays 0, which means legacy.
    GLint mask = 0;
    if (epoxy_gl_version() >= 32)
        glGetIntegerv(GL_CONTEXT_PROFILE_MASK, &mask);
    return mask & GL_CONTEXT_CORE_PROFILE_BIT ? kHGLProfile3_2Core : kHGLProfileLegacy;
}

static int32_t sizeOf(GLenum attachment, GLenum size)
{
    GLint kind = 0, bits = 0;
    glGetFramebufferAttachmentParameteriv(
        GL_DRAW_FRAMEBUFFER, attachment, GL_FRAMEBUFFER_ATTACHMENT_OBJECT_TYPE, &kind);
    // Where there is no such attachment, asking for its size would be a GL error, so its size
    // stays 0.
    if (kind)
        glGetFramebufferAttachmentParameteriv(GL_DRAW_FRAMEBUFFER, attachment, size, &bits);
    return bits;
}

// Of the window, as GL itself tells it: not every context names a configuration.
static HBRef<HGLPixelFormat> currentPixelFormat()
{
    int32_t profile = currentProfile();
    // Without framebuffer objects the queries below don't exist, and all sizes are given as 0.
    if (epoxy_gl_version() < 30 && !epoxy_has_gl_extension("GL_ARB_framebuffer_object"))
        return HBCreate<HGLPixelFormat>(profile, 0, 0, 0, 0, false);
    GLint bound = 0, samples = 0;
    GLboolean isDoubleBuffered = false;
    // The application may have a framebuffer of its own bound. Number 0 is that of the window; the
    // other one is bound again at the end.
    glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &bound);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    glGetIntegerv(GL_SAMPLES, &samples);
    glGetBooleanv(GL_DOUBLEBUFFER, &isDoubleBuffered);
    GLenum color = isDoubleBuffered ? GL_BACK_LEFT : GL_FRONT_LEFT;
    int32_t colorBits = 0;
    // A context without a surface has no complete framebuffer 0. Then colorBits stays 0, and depth
    // and stencil are not asked for either. With 8 bits for each of the four channels it becomes
    // 32.
    if (glCheckFramebufferStatus(GL_DRAW_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE) {
        for (GLenum size :
            {GL_FRAMEBUFFER_ATTACHMENT_RED_SIZE, GL_FRAMEBUFFER_ATTACHMENT_GREEN_SIZE,
                GL_FRAMEBUFFER_ATTACHMENT_BLUE_SIZE, GL_FRAMEBUFFER_ATTACHMENT_ALPHA_SIZE})
            colorBits += sizeOf(color, size);
    }
    auto format = HBCreate<HGLPixelFormat>(profile, colorBits,
        colorBits ? sizeOf(GL_DEPTH, GL_FRAMEBUFFER_ATTACHMENT_DEPTH_SIZE) : 0,
        colorBits ? sizeOf(GL_STENCIL, GL_FRAMEBUFFER_ATTACHMENT_STENCIL_SIZE) : 0, samples,
        isDoubleBuffered);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, GLuint(bound));
    return format;
}

HBRef<HGLContext> HGLContextWrapCurrent(HGLContext* shared)
{
    HGLBinding current = HGLBindingGetCurrent();
    // The kind of GL can only be asked of a current context, hence the order.
    if (!current.context || !epoxy_is_desktop_gl())
        return nullptr;
    // Wrapping the same native context again gives the same object while that lives. `shared` then
    // has no effect, as the group was settled the first time.
    auto context = findContext(current.context);
    if (!context)
        context = createObject(current, currentPixelFormat(), shared);
    if (!context->ownsNative) {
        // The application may have given it another window since it was wrapped.
        context->drawSurface = current.drawSurface;
        context->readSurface = current.readSurface;
        // makeCurrent compares this with its own thread before it takes a wrapped GLX context.
        context->wrappingThread = std::this_thread::get_id();
    }
    return context;
}

HBRef<HGLContext> HGLContextGetCurrent()
{
    void* native = HGLBindingGetCurrent().context;
    // Null as well for a context that the application uses but that was never wrapped.
    return native ? findContext(native) : nullptr;
}

bool HGLContextsShareObjects(const HGLContext* a, const HGLContext* b)
{
    return a && b && a->shareGroup == b->shareGroup;
}

void HGLContext::whenCurrent(std::function<void()> action)
{
    // If it is current, the action runs at once on this thread. Otherwise it runs on whichever
    // thread next takes an outermost lock, so it must not depend on the caller's stack.
    if (HGLBindingGetCurrent().context == native) {
        action();
        return;
    }
    std::lock_guard lock(waitingMutex);
    waiting.push_back(std::move(action));
}

void HGLShareGroupWhenCurrent(HBObject* shareGroup, std::function<void()> action)
{
    auto group = static_cast<ShareGroup*>(shareGroup);
    // Found before the group's mutex is taken, so that the mutex of the list is never awaited
    // under it here.
    auto current = HGLContextGetCurrent();
    if (current && current->shareGroup == shareGroup) {
        action();
        return;
    }
    std::lock_guard lock(group->mutex);
    // leaveGroup lowers the count under the same mutex, so no action can be queued behind the last
    // context. One that comes later is dropped.
    if (group->contextCount)
        group->waiting.push_back(std::move(action));
}

int32_t HGLShareGroupCountContexts(HBObject* shareGroup)
{
    auto group = static_cast<ShareGroup*>(shareGroup);
    std::lock_guard lock(group->mutex);
    return group->contextCount;
}

static void runActions(HBMutex& mutex, Actions& waiting)
{
    // The actions are taken out under the mutex and run without it, in the order they came, so
    // they may queue others. If two threads do this for one group, each action still runs only
    // once.
    Actions actions;
    {
        std::lock_guard lock(mutex);
        actions.swap(waiting);
    }
    for (auto& action : actions)
        action();
}

static void runWaitingActions(HGLContext* context)
{
    runActions(context->waitingMutex, context->waiting);
    runActions(groupOf(context)->mutex, groupOf(context)->waiting);
}

HGLContextLock::HGLContextLock(HGLContext* wanted)
{
    if (!wanted)
        return;
    // A context can be current on one thread only, so others wait here before they try to switch
    // to it.
    wanted->mutex.lock();
    if (!makeCurrent(wanted)) {
        wanted->mutex.unlock();
        return;
    }
    context = wanted;
    // Only the outermost lock runs what waits. The depth is raised before that, so an action that
    // locks the same context again starts no second round.
    if (wanted->lockDepth++ == 0)
        runWaitingActions(wanted);
}

bool HGLContextLock::makeCurrent(const HGLContext* wanted)
{
    // Remembered before anything changes: the destructor goes back to it, as does a failed switch
    // below.
    previous = HGLBindingGetCurrent();
    // Nothing was switched, so the destructor will leave the context current.
    if (previous.context == wanted->native)
        return true;
    // A wrapped GLX context is taken to be still in use on the thread that last wrapped it.
    // Contexts created here may move between threads.
    bool isElsewhere = wanted->system == HGLSystem::GLX && !wanted->ownsNative
        && wanted->wrappingThread.load() != std::this_thread::get_id();
    if (!wanted->display || isElsewhere) {
        HBLogLine(HBFormat("Vorlane: error, the GL context %p cannot be locked: %s", wanted->native,
            isElsewhere ? "it belongs to another thread" : "its display is closed"));
        return false;
    }
    hasSwitched = HGLBindingMakeCurrent({wanted->system, wanted->display, wanted->native,
        wanted->drawSurface, wanted->readSurface});
    // The failed call has left nothing current. If nothing was before, this one only releases.
    if (!hasSwitched)
        HGLBindingMakeCurrent(previous);
    return hasSwitched;
}

// What was current may be gone with its window. Then nothing is: no other thread could lock this
// one otherwise.
HGLContextLock::~HGLContextLock()
{
    if (!context)
        return;
    context->lockDepth--;
    // This comes before the unlocking: the next thread could not make the context current while it
    // still is here. With B locked inside A, the end of B's lock brings back A.
    if (hasSwitched)
        HGLBindingMakeCurrent(previous);
    context->mutex.unlock();
}

static HGLRendererInformation readRendererInformation()
{
    HGLRendererInformation information;
    auto format = HGLPixelFormatChoose(kHGLProfileLegacy, 0, 0, 0);
    auto context = format ? HGLContextCreate(format) : nullptr;
    // On this and other failures the caller gets the initial values of the structure.
    if (!context)
        return information;
    // Whoever asks may hold locks that come after that of a GL context. This thread holds none.
    std::thread([&] {
        // The thread is joined at once, so it may use the variables of this function by reference.
        HGLContextLock lock(context);
        if (!lock)
            return;
        GLint texture = 0, video = 0; // in kilobytes
        if (epoxy_has_gl_extension("GL_NVX_gpu_memory_info")) {
            glGetIntegerv(GL_GPU_MEMORY_INFO_TOTAL_AVAILABLE_MEMORY_NVX, &texture);
            glGetIntegerv(GL_GPU_MEMORY_INFO_DEDICATED_VIDMEM_NVX, &video);
        }
        // From kilobytes to megabytes: 8388608 becomes 8192. Less than one megabyte, such as the 0
        // without the extension, is replaced by the memory of the machine, shifted from bytes to
        // megabytes.
        information.textureMemory = texture >= 1024 ? texture / 1024 : HBGetMemorySize() >> 20;
        information.videoMemory = video >= 1024 ? video / 1024 : HBGetMemorySize() >> 20;
    }).join();
    return information;
}

HGLRendererInformation HGLGetRendererInformation()
{
    // Read at the first call, while other threads that ask wait for it. The result is kept even if
    // no context could be made.
    static const HGLRendererInformation information = readRendererInformation();
    return information;
}
