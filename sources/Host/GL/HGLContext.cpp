#include "Host/GL/HGLContext.h"

#include "Host/Base/HBLog.h"
#include "Host/GL/HGLPixelFormatInternal.h"

#include <epoxy/gl.h>

#include <thread>
#include <unistd.h>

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
    for (HGLContext** link = &firstContext; *link; link = &(*link)->next) {
        if (*link == context) {
            *link = context->next;
            return;
        }
    }
}

static HBRef<HGLContext> findContext(EGLContext native)
{
    std::lock_guard lock(contextsMutex);
    for (HGLContext* context = firstContext; context; context = context->next) {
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
    if (!--group->contextCount)
        forgotten.swap(group->waiting);
}

static void finalize(HBObject* object)
{
    auto context = static_cast<HGLContext*>(object);
    leaveList(context);
    leaveGroup(context);
    if (context->ownsNative)
        eglDestroyContext(context->display, context->native);
}

constinit HBClass kHGLContextClass{.name = "HGLContext", .finalize = finalize};

static HBRef<HGLContext> createObject(
    EGLDisplay display, EGLContext native, HBRef<HGLPixelFormat> format, const HGLContext* shared)
{
    auto context = HBCreate<HGLContext>();
    context->display = display;
    context->native = native;
    context->pixelFormat = std::move(format);
    context->shareGroup = shared ? shared->shareGroup : HBRef<HBObject>(HBCreate<ShareGroup>());
    {
        std::lock_guard lock(groupOf(context)->mutex);
        groupOf(context)->contextCount++;
    }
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
    EGLenum api = eglQueryAPI();
    eglBindAPI(EGL_OPENGL_API);
    EGLContext native = eglCreateContext(
        display, configuration, shared, profile == kHGLProfile3_2Core ? core : legacy);
    *error = eglGetError();
    eglBindAPI(api);
    return native;
}

HBRef<HGLContext> HGLContextCreate(const HGLPixelFormat* format, HGLContext* shared, int32_t* error)
{
    // Only contexts of one display can share.
    EGLDisplay display = shared ? shared->display : HGLDisplayWithoutWindows();
    EGLConfig configuration = HGLDisplayChooseConfiguration(
        display, format->depthBits, format->stencilBits, format->samples);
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
    auto context = createObject(display, native,
        HGLPixelFormatCreateWithConfiguration(format->profile, display, configuration), shared);
    context->ownsNative = true;
    return context;
}

static int32_t currentProfile()
{
    GLint mask = 0;
    if (epoxy_gl_version() >= 32)
        glGetIntegerv(GL_CONTEXT_PROFILE_MASK, &mask);
    return mask & GL_CONTEXT_CORE_PROFILE_BIT ? kHGLProfile3_2Core : kHGLProfileLegacy;
}

static HBRef<HGLPixelFormat> currentPixelFormat(EGLDisplay display, EGLContext native)
{
    EGLint wanted[] = {EGL_CONFIG_ID, 0, EGL_NONE};
    EGLConfig configuration = nullptr;
    EGLint count = 0;
    eglQueryContext(display, native, EGL_CONFIG_ID, &wanted[1]);
    if (wanted[1])
        eglChooseConfig(display, wanted, &configuration, 1, &count);
    return HGLPixelFormatCreateWithConfiguration(currentProfile(), display, configuration);
}

HBRef<HGLContext> HGLContextWrapCurrent(HGLContext* shared)
{
    EGLContext native = epoxy_has_egl() ? eglGetCurrentContext() : EGL_NO_CONTEXT;
    if (!native || !epoxy_is_desktop_gl())
        return nullptr;
    auto context = findContext(native);
    if (!context) {
        EGLDisplay display = eglGetCurrentDisplay();
        context = createObject(display, native, currentPixelFormat(display, native), shared);
    }
    if (!context->ownsNative) {
        // The application may have given it another window since it was wrapped.
        context->drawSurface = eglGetCurrentSurface(EGL_DRAW);
        context->readSurface = eglGetCurrentSurface(EGL_READ);
    }
    return context;
}

HBRef<HGLContext> HGLContextGetCurrent()
{
    EGLContext native = epoxy_has_egl() ? eglGetCurrentContext() : EGL_NO_CONTEXT;
    return native ? findContext(native) : nullptr;
}

bool HGLContextsShareObjects(const HGLContext* a, const HGLContext* b)
{
    return a && b && a->shareGroup == b->shareGroup;
}

void HGLContext::whenCurrent(std::function<void()> action)
{
    if (eglGetCurrentContext() == native) {
        action();
        return;
    }
    std::lock_guard lock(waitingMutex);
    waiting.push_back(std::move(action));
}

void HGLShareGroupWhenCurrent(HBObject* shareGroup, std::function<void()> action)
{
    auto group = static_cast<ShareGroup*>(shareGroup);
    auto current = HGLContextGetCurrent();
    if (current && current->shareGroup == shareGroup) {
        action();
        return;
    }
    std::lock_guard lock(group->mutex);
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
    wanted->mutex.lock();
    if (!makeCurrent(wanted)) {
        wanted->mutex.unlock();
        return;
    }
    context = wanted;
    if (wanted->lockDepth++ == 0)
        runWaitingActions(wanted);
}

bool HGLContextLock::makeCurrent(const HGLContext* wanted)
{
    previous.context = eglGetCurrentContext();
    if (previous.context == wanted->native)
        return true;
    previous.display = eglGetCurrentDisplay();
    previous.drawSurface = eglGetCurrentSurface(EGL_DRAW);
    previous.readSurface = eglGetCurrentSurface(EGL_READ);
    hasSwitched =
        eglMakeCurrent(wanted->display, wanted->drawSurface, wanted->readSurface, wanted->native);
    if (!hasSwitched)
        HBLogLine(HBFormat("Vorlane: error, the GL context %p cannot be locked: EGL error 0x%x",
            wanted->native, eglGetError()));
    return hasSwitched;
}

HGLContextLock::~HGLContextLock()
{
    if (!context)
        return;
    context->lockDepth--;
    if (hasSwitched)
        restorePrevious();
    context->mutex.unlock();
}

// A context that cannot be made current again, because its window has gone meanwhile, must not
// leave this one current: no other thread could lock it.
void HGLContextLock::restorePrevious()
{
    bool isRestored = previous.context
        && eglMakeCurrent(
            previous.display, previous.drawSurface, previous.readSurface, previous.context);
    if (isRestored)
        return;
    if (previous.context)
        HBLogLine(HBFormat("Vorlane: error, the GL context %p cannot be made current again: "
                           "EGL error 0x%x",
            previous.context, eglGetError()));
    eglMakeCurrent(context->display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
}

static int64_t physicalMemory()
{
    return int64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE) >> 20;
}

static HGLRendererInformation readRendererInformation()
{
    HGLRendererInformation information;
    auto format = HGLPixelFormatChoose(kHGLProfileLegacy, 0, 0, 0);
    auto context = format ? HGLContextCreate(format) : nullptr;
    if (!context)
        return information;
    // Whoever asks may hold locks that come after that of a GL context. This thread holds none.
    std::thread([&] {
        HGLContextLock lock(context);
        if (!lock)
            return;
        GLint texture = 0, video = 0; // in kilobytes
        if (epoxy_has_gl_extension("GL_NVX_gpu_memory_info")) {
            glGetIntegerv(GL_GPU_MEMORY_INFO_TOTAL_AVAILABLE_MEMORY_NVX, &texture);
            glGetIntegerv(GL_GPU_MEMORY_INFO_DEDICATED_VIDMEM_NVX, &video);
        }
        information.textureMemory = texture >= 1024 ? texture / 1024 : physicalMemory();
        information.videoMemory = video >= 1024 ? video / 1024 : physicalMemory();
    }).join();
    return information;
}

HGLRendererInformation HGLGetRendererInformation()
{
    static const HGLRendererInformation information = readRendererInformation();
    return information;
}
