// A program with a window that draws a scene into it. It needs an X server.

#include "Host/Base/HBLog.h"
#include "Host/GL/HGLContext.h"
#include "ZandorKit/Vorlane.h"

#define GLFW_INCLUDE_NONE
#include <GLFW/glfw3.h>
#include <cstdio>
#include <cstdlib>
#include <epoxy/gl.h>
#include <thread>

// Ends the whole program with status 1 at the first failure, from whichever thread calls it, so
// later cases do not run.
static void check(bool isRight, const char* what)
{
    if (isRight)
        return;
    std::fprintf(stderr, "wrong: %s\n", what);
    std::exit(1);
}

// A red plane that fills the upper half.
static HBRef<VORScene> makeScene()
{
    auto plane = VORPlane::planeWithWidth(2, 1);
    // The scene has no lights; constant shading lets the plane come out as pure red, which
    // showsTheHalf compares exactly.
    plane->firstMaterial()->setLightingModelName(VORLightingModelConstant);
    plane->firstMaterial()->diffuse()->setContents(HGColorCreate(1, 0, 0));
    auto node = VORNode::nodeWithGeometry(plane);
    // The plane is 1 high around its centre, so raising it by 0.5 makes it span y from 0 to 1, the
    // upper half of a view that reaches from -1 to 1.
    node->setPosition({0, 0.5, 0});
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->camera()->setUsesOrthographicProjection(true);
    eye->camera()->setOrthographicScale(1);
    eye->setPosition({0, 0, 5});
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(node);
    scene->rootNode()->addChildNode(eye);
    return scene;
}

static bool showsTheHalf()
{
    uint32_t pixels[64 * 64];
    glReadPixels(0, 0, 64, 64, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
    for (int i = 0; i < 64 * 64; i++) {
        // glReadPixels starts at the bottom row, so the first 32 rows must be black and the rest
        // red. The mask drops alpha; on a little-endian machine red is the lowest byte.
        if ((pixels[i] & 0xFFFFFF) != (i < 32 * 64 ? 0u : 0xFFu))
            return false;
    }
    return true;
}

// Runs one combination of context API and profile from glfwInit to glfwTerminate, so no window
// hints carry over to the next.
static void test(int api, bool isCore)
{
    check(glfwInit(), "GLFW starts");
    glfwWindowHint(GLFW_CONTEXT_CREATION_API, api);
    glfwWindowHint(GLFW_VISIBLE, false);
    glfwWindowHint(GLFW_CONTEXT_VERSION_MAJOR, isCore ? 3 : 1);
    glfwWindowHint(GLFW_CONTEXT_VERSION_MINOR, isCore ? 2 : 0);
    glfwWindowHint(GLFW_OPENGL_FORWARD_COMPAT, isCore);
    // GLFW accepts a specific profile only for OpenGL 3.2 and later, so the legacy case must ask
    // for any.
    glfwWindowHint(
        GLFW_OPENGL_PROFILE, isCore ? GLFW_OPENGL_CORE_PROFILE : GLFW_OPENGL_ANY_PROFILE);
    GLFWwindow* window = glfwCreateWindow(64, 64, "Vorlane", nullptr, nullptr);
    check(window, "there is a window");
    glfwMakeContextCurrent(window);
    // Wraps whatever context is current on this thread, so the window's must be made current
    // first.
    auto context = HGLContextWrapCurrent();
    check(context, "the program's context is found");
    check(context->pixelFormat->depthBits >= 16, "its window has depth");
    check(context->pixelFormat->profile == (isCore ? kHGLProfile3_2Core : kHGLProfileLegacy),
        "it has its profile");
    auto scene = makeScene();
    auto renderer = VORRenderer::rendererWithContext(context);
    renderer->setScene(scene);
    auto offscreen = VORRenderer::offscreenRendererWithSize({64, 64});
    offscreen->setScene(scene);
    // Repeating the frame shows whether rendering, the offscreen snapshot or the warm-up leaves
    // state behind that spoils the next one.
    for (int i = 0; i < 3; i++) {
        glClearColor(0, 0, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        renderer->render();
        check(showsTheHalf(), "the window shows the scene");
        check(glfwGetCurrentContext() == window && HGLContextGetCurrent() == context,
            "the program's context is current");
        auto picture = offscreen->copySnapshotWithSize({64, 64});
        check(picture != nullptr, "another context takes pictures meanwhile");
        // The snapshot is drawn in another context, so the window's is made current again before
        // the warm-up and the next frame.
        glfwMakeContextCurrent(window);
        check(renderer->prepareObject(scene), "the scene can be warmed up");
    }
    HBRef<HGImage> picture;
    int lines = 0;
    HBLogSetSink([&](HBLogKind, std::string_view) { lines++; });
    // The window's context is still current on the main thread here. Joining at once lets picture
    // and lines be read without a race.
    std::thread([&] { picture = renderer->copySnapshotWithSize({64, 64}); }).join();
    HBLogSetSink(nullptr);
    // A picture is accepted only with EGL; without one, exactly one line must have been logged.
    check(picture ? api == GLFW_EGL_CONTEXT_API : lines == 1,
        "a context stays on its thread, and one line says so");
    // The sibling is legacy even when the window's context is core, so sharing across profiles is
    // covered too.
    auto sibling =
        HGLContextCreate(HGLPixelFormatChoose(kHGLProfileLegacy, 24, 0, 0).get(), context);
    check(sibling, "a context can share with the program's");
    std::thread([&] {
        HGLContextLock lock(sibling);
        check(bool(lock), "it can be used on another thread");
    }).join();
    // This destroys the window and its context, while the locals are released only on return, so
    // their destructors must cope without either.
    glfwTerminate(); // before the renderers have gone
}

int main()
{
    for (int api : {GLFW_NATIVE_CONTEXT_API, GLFW_EGL_CONTEXT_API}) {
        for (bool isCore : {false, true}) {
            std::printf("%s, %s\n", api == GLFW_EGL_CONTEXT_API ? "EGL" : "GLX",
                isCore ? "core" : "legacy");
            // Flushing puts the case's name ahead of any failure on stderr and keeps it if the
            // program crashes.
            std::fflush(stdout);
            test(api, isCore);
        }
    }
}
