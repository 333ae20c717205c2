#pragma once

#include "Host/Base/HBLock.h"
#include "Host/GL/HGLBinding.h"
#include "Host/GL/HGLPixelFormat.h"

#include <functional>
#include <thread>
#include <vector>

extern HBClass kHGLContextClass;

// An OpenGL context. GL calls go to the context that is current on the thread, so whoever issues
// them holds an HGLContextLock. Contexts are compared by address: there is one object for each
// native context.
struct HGLContext : HBObject {
    static constexpr HBClass& kClass = kHGLContextClass;

    HBRef<HGLPixelFormat> pixelFormat; // sizes are 0 where the native context has none

    // Stands for all contexts that share textures, buffers and programs.
    HBRef<HBObject> shareGroup;

    // Runs at once when the context is current on this thread, else right after it is next locked
    // at the outermost level; never when the context dies first. Any thread may ask. For objects
    // that belong to one context and die with it, such as vertex arrays.
    void whenCurrent(std::function<void()> action);

    // The names that EGL, or GLX, has for the context and what it is made current with. The
    // surfaces are null when it draws into framebuffer objects only. They change while the context
    // is current; another thread may try to lock it meanwhile.
    HGLSystem system = HGLSystem::EGL;
    std::atomic<void*> display = nullptr; // null once the program has closed it
    void* native = nullptr;
    std::atomic<void*> drawSurface = nullptr;
    std::atomic<void*> readSurface = nullptr;
    bool ownsNative = false;
    // GLX gives a context to two threads at once. That of a program stays on the one that has it.
    std::atomic<std::thread::id> wrappingThread;

    HBRecursiveMutex mutex{"GL context", HBLockPlace::GLContext};
    int32_t lockDepth = 0; // of the thread that holds the mutex

    HBMutex waitingMutex{"GL context, waiting actions"};
    std::vector<std::function<void()>> waiting;

    HGLContext* next = nullptr; // in the list of all contexts
};

// A context without a window. It shares objects with the other one, if given, whatever the profile
// of each. On failure null and EGL's error code.
HBRef<HGLContext> HGLContextCreate(const HBRef<HGLPixelFormat>& format,
    const HBRef<HGLContext>& shared = nullptr, int32_t* error = nullptr);

// The context that is current on this thread, made by the application or by the toolkit, with its
// surfaces. It is never destroyed here, and can't be locked any more once the window is closed. One
// of GLX can be locked on the thread alone that has wrapped it last. Null when no desktop GL
// context is current.
HBRef<HGLContext> HGLContextWrapCurrent(HGLContext* shared = nullptr);

// The context that is current on this thread, when it has an object, else null.
HBRef<HGLContext> HGLContextGetCurrent();

// The same as `whenCurrent` for objects that all contexts of a share group have in common: any one
// of them will do. Never when the last of them dies first.
void HGLShareGroupWhenCurrent(HBObject* shareGroup, std::function<void()> action);

int32_t HGLShareGroupCountContexts(HBObject* shareGroup);

// Takes no lock and issues no GL.
bool HGLContextsShareObjects(const HGLContext* a, const HGLContext* b);

// Makes a context current on this thread and restores at its end what was current before. Locks
// of one or of several contexts nest. False, with nothing held, for a null context and, after an
// error line in the log, when the context cannot be made current: the application may have left it
// so on another thread. Issue no GL then.
class HGLContextLock {
public:
    explicit HGLContextLock(HGLContext* context);
    ~HGLContextLock();
    HGLContextLock(const HGLContextLock&) = delete;
    HGLContextLock& operator=(const HGLContextLock&) = delete;

    explicit operator bool() const { return context != nullptr; }

private:
    bool makeCurrent(const HGLContext* wanted);

    HBRef<HGLContext> context;
    HGLBinding previous;
    bool hasSwitched = false;
};

// In megabytes: the driver's figures, or the memory of the machine, where a software renderer keeps
// its textures. 0 when no context can be made.
struct HGLRendererInformation {
    int64_t textureMemory = 0;
    int64_t videoMemory = 0;
};
HGLRendererInformation HGLGetRendererInformation();
