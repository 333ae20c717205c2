/*
 * Tests OpenGL contexts on the real EGL driver: choosing formats, locking, sharing, deferred
 * deletion and wrapping a context made elsewhere. A lock makes its context current on the calling
 * thread and brings back the previous one when it ends, so the braces in the tests mark when a
 * context is current. Functions handed over while no suitable context is current wait until a lock
 * makes one so, or are dropped when none can come any more. Many tests run for both the legacy and
 * the core profile.
 */
#include "Host/GL/HGLContext.h"

#include "LogLines.h"

#include <epoxy/egl.h>
#include <epoxy/gl.h>
#include <gtest/gtest.h>

#include <future>
#include <memory>
#include <thread>

// Gives null when no format fits, so callers can check a single result.
static HBRef<HGLContext> makeContext(int32_t profile, HGLContext* shared = nullptr)
{
    auto format = HGLPixelFormatChoose(profile, 24, 8, 0);
    return format ? HGLContextCreate(format, shared) : nullptr;
}

static int32_t otherProfile(int32_t profile)
{
    return profile == kHGLProfileLegacy ? kHGLProfile3_2Core : kHGLProfileLegacy;
}

// What a thread other than this one answers.
template <class Function> static auto onOtherThread(Function function)
{
    // Waiting for the answer here lets the function refer to locals of the caller.
    return std::async(std::launch::async, function).get();
}

TEST(HGLPixelFormat, TellsWhatItReallyHas)
{
    auto format = HGLPixelFormatChoose(kHGLProfile3_2Core, 24, 8, 4);
    ASSERT_NE(format, nullptr);
    EXPECT_EQ(format->profile, 0x3200);
    EXPECT_EQ(format->colorBits, 32);
    EXPECT_EQ(format->depthBits, 24);
    EXPECT_EQ(format->stencilBits, 8);
    EXPECT_EQ(format->samples, 4);

    auto plain = HGLPixelFormatChoose(kHGLProfileLegacy, 0, 0, 0);
    ASSERT_NE(plain, nullptr);
    EXPECT_EQ(plain->colorBits, 32);
    EXPECT_EQ(plain->depthBits, 0);
    EXPECT_EQ(plain->samples, 0);

    // No format has 1000 samples, and the null that results must lead to an error from
    // HGLContextCreate and not to a crash.
    auto missing = HGLPixelFormatChoose(kHGLProfileLegacy, 24, 8, 1000);
    EXPECT_EQ(missing, nullptr);
    int32_t error = EGL_SUCCESS;
    EXPECT_EQ(HGLContextCreate(missing, nullptr, &error), nullptr);
    EXPECT_EQ(error, EGL_BAD_CONFIG);
}

class HGLContexts : public testing::TestWithParam<int32_t> { };

INSTANTIATE_TEST_SUITE_P(, HGLContexts, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core),
    [](const auto& info) { return info.param == kHGLProfileLegacy ? "Legacy" : "Core"; });

TEST_P(HGLContexts, HaveTheirProfile)
{
    auto context = makeContext(GetParam());
    ASSERT_NE(context, nullptr);
    EXPECT_EQ(context->pixelFormat->profile, GetParam());
    HGLContextLock lock(context);
    ASSERT_TRUE(lock);
    glMatrixMode(GL_PROJECTION); // only the legacy profile knows it
    // The legacy profile is the value 0, which this condition and those in ForeignContext rely on.
    EXPECT_EQ(glGetError(), GLenum(GetParam() ? GL_INVALID_OPERATION : GL_NO_ERROR));
}

TEST_P(HGLContexts, LocksNestAndLeaveNothingCurrent)
{
    auto x = makeContext(GetParam());
    auto y = makeContext(GetParam());
    {
        HGLContextLock outer(x);
        {
            HGLContextLock inner(y);
            EXPECT_EQ(HGLContextGetCurrent(), y);
            // The same thread locks x a second time, which must not block. The locks end in
            // reverse order, so y is current again for a moment and then x.
            HGLContextLock again(x);
            EXPECT_EQ(HGLContextGetCurrent(), x);
        }
        EXPECT_EQ(HGLContextGetCurrent(), x);
    }
    EXPECT_EQ(eglGetCurrentContext(), EGL_NO_CONTEXT);
}

TEST_P(HGLContexts, AThreadThatWaitsForALockGetsTheContext)
{
    auto context = makeContext(GetParam());
    std::future<bool> other;
    std::promise<void> starts;
    std::atomic<bool> isLocked = true;
    {
        HGLContextLock lock(context);
        other = std::async(std::launch::async, [&] {
            starts.set_value();
            // Blocks until the outer thread has left its block. If it got in earlier, isLocked
            // would still be true and the answer false.
            HGLContextLock waiting(context);
            return waiting && !isLocked && HGLContextGetCurrent() == context;
        });
        starts.get_future().wait();
        std::this_thread::yield();
        // Cleared before the lock ends at the brace, so the other thread cannot get the context
        // and still see true.
        isLocked = false;
    }
    EXPECT_TRUE(other.get());
}

TEST_P(HGLContexts, ShareObjectsWithThoseOfTheOtherProfile)
{
    auto x = makeContext(GetParam());
    auto sharing = makeContext(otherProfile(GetParam()), x);
    auto stranger = makeContext(otherProfile(GetParam()));
    GLuint buffer = 0;
    {
        HGLContextLock lock(x);
        glGenBuffers(1, &buffer);
        // A generated name becomes a buffer object when it is first bound; until then glIsBuffer
        // would deny it everywhere.
        glBindBuffer(GL_ARRAY_BUFFER, buffer);
    }
    auto knowsBuffer = [&](HGLContext* context) {
        HGLContextLock lock(context);
        return glIsBuffer(buffer) == GL_TRUE;
    };
    EXPECT_TRUE(knowsBuffer(sharing));
    EXPECT_TRUE(HGLContextsShareObjects(x, sharing));
    EXPECT_FALSE(knowsBuffer(stranger));
    EXPECT_FALSE(HGLContextsShareObjects(x, stranger));
}

// Sharing contexts each have a vertex array of their own under the same name.
TEST_P(HGLContexts, ObjectsOfOneContextAreDeletedWhenItIsCurrent)
{
    auto x = makeContext(GetParam());
    auto y = makeContext(GetParam(), x);
    for (HGLContext* context : {x.get(), y.get()}) {
        HGLContextLock lock(context);
        GLuint array = 0;
        glGenVertexArrays(1, &array);
        glBindVertexArray(array);
        glBindVertexArray(0);
        // The code below uses the name 1 for both contexts, so it has to be the one that each of
        // them gave out.
        ASSERT_EQ(array, 1u);
    }
    auto hasArray = [](HGLContext* context) {
        HGLContextLock lock(context);
        return glIsVertexArray(1) == GL_TRUE;
    };
    bool isDeleted = false;
    // No context is current on the new thread, so the function has to wait.
    std::thread([&] {
        x->whenCurrent([&] {
            GLuint array = 1;
            glDeleteVertexArrays(1, &array);
            isDeleted = true;
        });
    }).join();
    EXPECT_TRUE(hasArray(y));
    EXPECT_FALSE(isDeleted);
    // Locking x runs the waiting function before glIsVertexArray is asked. Had it run under y
    // before, the wrong array of the same name would be gone.
    EXPECT_FALSE(hasArray(x));
    EXPECT_TRUE(hasArray(y));

    HGLContextLock lock(x);
    bool hasRun = false;
    // With x current already, the function runs within the call.
    x->whenCurrent([&] { hasRun = true; });
    EXPECT_TRUE(hasRun);
}

TEST_P(HGLContexts, ObjectsOfAGroupAreDeletedWhenAnyOfItIsCurrent)
{
    auto x = makeContext(GetParam());
    auto y = makeContext(GetParam(), x);
    auto stranger = makeContext(GetParam());
    HBRef<HBObject> group = x->shareGroup;
    GLuint buffer = 0;
    {
        HGLContextLock lock(x);
        glGenBuffers(1, &buffer);
        glBindBuffer(GL_ARRAY_BUFFER, buffer);
        glBindBuffer(GL_ARRAY_BUFFER, 0);
    }
    // Holds the name by value, since it runs long after it was handed over.
    auto remove = [buffer] { glDeleteBuffers(1, &buffer); };
    std::thread([&] { HGLShareGroupWhenCurrent(group, remove); }).join();
    // The group outlives this context, and the deletion has to wait for another member.
    x = nullptr;
    {
        // A context outside the group must not run the deletion: it would be spent there, and y
        // would keep the buffer.
        HGLContextLock lock(stranger);
    }
    HGLContextLock lock(y);
    EXPECT_FALSE(glIsBuffer(buffer));

    bool hasRun = false;
    HGLShareGroupWhenCurrent(group, [&] { hasRun = true; });
    EXPECT_TRUE(hasRun);
}

TEST(HGLContext, DropsWhatItsGroupWaitsForWithTheLastOne)
{
    auto context = makeContext(kHGLProfileLegacy);
    HBRef<HBObject> group = context->shareGroup;
    auto kept = std::make_shared<int>();
    HGLShareGroupWhenCurrent(group, [kept] { ADD_FAILURE(); });
    // The second owner is the copy in the waiting function, so the count tells whether that
    // function still exists.
    EXPECT_EQ(kept.use_count(), 2);
    context = nullptr;
    // The group object is still there but has no context left, so a new function is dropped at
    // once and not stored.
    HGLShareGroupWhenCurrent(group, [kept] { ADD_FAILURE(); });
    EXPECT_EQ(kept.use_count(), 1);
}

TEST(HGLContext, DropsWhatWaitsWhenItDies)
{
    auto context = makeContext(kHGLProfileLegacy);
    bool hasRun = false;
    auto kept = std::make_shared<int>();
    context->whenCurrent([&hasRun, kept] { hasRun = true; });
    EXPECT_EQ(kept.use_count(), 2);
    context = nullptr;
    EXPECT_EQ(kept.use_count(), 1);
    EXPECT_FALSE(hasRun);
}

namespace {

// A context that an application made without us, current with a surface of its own.
struct ForeignContext {
    explicit ForeignContext(int32_t profile)
        : display(makeContext(profile)->display)
    {
        const EGLint wanted[] = {EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_SURFACE_TYPE,
            EGL_PBUFFER_BIT, EGL_DEPTH_SIZE, 24, EGL_NONE};
        const EGLint size[] = {EGL_WIDTH, 4, EGL_HEIGHT, 4, EGL_NONE};
        // Version 3.2 without a profile mask means the core profile in EGL, so the parameter alone
        // selects the kind.
        const EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION, profile ? 3 : 2,
            EGL_CONTEXT_MINOR_VERSION, profile ? 2 : 1, EGL_NONE};
        EGLConfig configuration = nullptr;
        EGLint count = 0;
        eglChooseConfig(display, wanted, &configuration, 1, &count);
        // Has to come before the context is created, as EGL otherwise makes one for OpenGL ES.
        eglBindAPI(EGL_OPENGL_API);
        surface = eglCreatePbufferSurface(display, configuration, size);
        native = eglCreateContext(display, configuration, EGL_NO_CONTEXT, version);
        eglMakeCurrent(display, surface, surface, native);
    }
    ~ForeignContext()
    {
        // Released first, because EGL puts off destroying a context or surface while it is
        // current.
        eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        eglDestroyContext(display, native);
        eglDestroySurface(display, surface);
    }
    EGLDisplay display;
    EGLSurface surface;
    EGLContext native;
};

} // namespace

TEST_P(HGLContexts, OfTheApplicationAreAdopted)
{
    EXPECT_EQ(HGLContextWrapCurrent(), nullptr);
    ForeignContext foreign(GetParam());
    auto context = HGLContextWrapCurrent();
    ASSERT_NE(context, nullptr);
    // Wrapping the same native context twice must give the same object.
    EXPECT_EQ(HGLContextWrapCurrent(), context);
    EXPECT_EQ(context->pixelFormat->profile, GetParam());
    EXPECT_GE(context->pixelFormat->depthBits, 24);

    auto sharing = makeContext(GetParam(), context);
    ASSERT_NE(sharing, nullptr);
    {
        HGLContextLock lock(sharing);
        EXPECT_EQ(HGLContextWrapCurrent(), sharing);
    }
    // The lock has to restore the surfaces too, not just the context, or the application would
    // draw nowhere.
    EXPECT_EQ(eglGetCurrentContext(), foreign.native);
    EXPECT_EQ(eglGetCurrentSurface(EGL_DRAW), foreign.surface);
    EXPECT_EQ(eglGetCurrentSurface(EGL_READ), foreign.surface);

    // The application leaves it current here, so no other thread can have it.
    LogLines log;
    EXPECT_TRUE(onOtherThread([&] {
        HGLContextLock outer(sharing);
        HGLContextLock lock(context);
        // EGL lets a context be current on one thread at a time, so this lock fails, and the one
        // taken before has to stay in force.
        return outer && !lock && HGLContextGetCurrent() == sharing;
    }));
    EXPECT_EQ(log.take().size(), 1u);
    // A null context fails as well, but without a line in the log.
    EXPECT_FALSE(HGLContextLock(nullptr));
    EXPECT_TRUE(log.take().empty());

    // The wrapper does not own the native context, so dropping it must leave that context current.
    context = nullptr;
    EXPECT_EQ(eglGetCurrentContext(), foreign.native);
}

TEST(HGLContext, IsFreeForOthersWhenThePreviousOneHasLostItsWindow)
{
    auto context = makeContext(kHGLProfileLegacy);
    ForeignContext foreign(kHGLProfileLegacy);
    {
        HGLContextLock lock(context);
        // The lock now has nothing valid to return to, yet it must still release its context, or
        // the other thread could not take it.
        eglDestroySurface(foreign.display, foreign.surface);
    }
    EXPECT_TRUE(onOtherThread([&] { return bool(HGLContextLock(context)); }));
}

TEST(HGLContext, TellsTheMemoryForTextures)
{
    EXPECT_GT(HGLGetRendererInformation().textureMemory, 0);
    EXPECT_GT(HGLGetRendererInformation().videoMemory, 0);
    // Asking for the information must not leave a context current on this thread.
    EXPECT_EQ(eglGetCurrentContext(), EGL_NO_CONTEXT);
}
