// Frames of a view beside those of a renderer in a framebuffer of its own, and what is left of the
// main loop meanwhile. It needs a display: tests/windows/with-display build/release/benchmark-Views

#include "ZandorKit/Views.h"
#include "ProcessorTime.h"
#include "ZandorKit/Velkor/VORDrawingInternal.h"

#include <benchmark/benchmark.h>
#include <epoxy/gl.h>
#include <gtk/gtk.h>
#include <thread>

// Measures how long a view takes to draw a frame and how far its frames hold up the GTK main loop.
// For the first, `frames` draws one scene in turn through the view's drawing and through a Peer,
// which renders by plain GL calls, and reports the time and the ratio. For the second, `timer`
// gives the view a delegate that sleeps, and compares the firings of a GLib timer while the view
// plays and while it is paused. Both draw the scene of makeScene at the size set here.
static constexpr int kWidth = 640, kHeight = 360;

static HBRef<VORScene> makeScene()
{
    auto scene = VORScene::scene();
    auto box = VORBox::boxWithWidth(1, 1, 1, 0);
    for (int i = 0; i < 1000; i++) {
        auto node = VORNode::nodeWithGeometry(box);
        // The digits of i are column, row and layer, and 5.4 is half of 9 * 1.2, which centres the
        // grid on x and y. Number 345 lies at 0.6, -0.6, -3.6.
        node->setPosition({i % 10 * 1.2 - 5.4, i / 10 % 10 * 1.2 - 5.4, i / 100 * -1.2});
        scene->rootNode()->addChildNode(node);
    }
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 0, 14});
    scene->rootNode()->addChildNode(eye);
    scene->setEndTime(10);
    return scene;
}

namespace {

// What a program would write that shows a scene by other means.
class Peer {
public:
    // Sets up two framebuffers: the first has multisampled colour and depth to render into, the
    // second a plain texture that receives the finished picture.
    Peer(const HBRef<VORScene>& scene, const HBRef<HGLContext>& context)
        : context(context)
        , renderer(VORRenderer::rendererWithContext(context))
    {
        renderer->setScene(scene);
        renderer->play();
        HGLContextLock lock(context);
        GLint samples = context->pixelFormat->samples;
        GLuint buffers[2];
        glGenFramebuffers(2, framebuffers);
        glGenRenderbuffers(2, buffers);
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffers[0]);
        // Number 0 is the colour, 1 the depth. Both need the same sample count and size, or the
        // framebuffer is incomplete.
        for (int i = 0; i < 2; i++) {
            glBindRenderbuffer(GL_RENDERBUFFER, buffers[i]);
            glRenderbufferStorageMultisample(
                GL_RENDERBUFFER, samples, i ? GL_DEPTH_COMPONENT24 : GL_RGBA8, kWidth, kHeight);
            glFramebufferRenderbuffer(GL_FRAMEBUFFER,
                i ? GL_DEPTH_ATTACHMENT : GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, buffers[i]);
        }
        GLuint texture;
        glGenTextures(1, &texture);
        glBindTexture(GL_TEXTURE_2D, texture);
        // The null pointer reserves the storage without filling it; drawFrame's blit does that.
        glTexImage2D(
            GL_TEXTURE_2D, 0, GL_RGBA8, kWidth, kHeight, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffers[1]);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
    }

    void drawFrame()
    {
        HGLContextLock lock(context);
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffers[0]);
        glViewport(0, 0, kWidth, kHeight);
        glClearColor(1, 1, 1, 1);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        renderer->renderAtTime(HBClockNow());
        glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffers[0]);
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffers[1]);
        // Copying from a multisampled framebuffer to a plain one averages the samples. GL demands
        // rectangles of equal size for that.
        glBlitFramebuffer(
            0, 0, kWidth, kHeight, 0, 0, kWidth, kHeight, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        // Waits until GL has done the work. Without it the time would cover little more than
        // queueing the commands.
        glFinish();
    }

private:
    const HBRef<HGLContext> context;
    const HBRef<VORRenderer> renderer;
    GLuint framebuffers[2];
};

} // namespace

template <class Function> static double timeOf(const Function& function)
{
    double start = HBClockNow();
    function();
    return HBClockNow() - start;
}

// The view's GL context shares textures with GTK's, as with a graphics card.
static void frames(benchmark::State& state)
{
    VORSharesTexturesOfSoftwareGL = true;
    gtk_init();
    GdkDisplay* display = gdk_display_get_default();
    auto scene = makeScene();
    auto view = VORView::viewWithFrame({0, 0, kWidth, kHeight});
    view->setScene(scene);
    view->play();
    VORTransaction::flush();
    auto format = view->pixelFormat();
    auto gl = VORToolkitGLCreateContext(display, format);
    // The callback that gets a texture does nothing with it, and no window is opened, so showing
    // the frames isn't part of the time.
    auto drawing = VORDrawing::start(view, gl, {[](GdkTexture*) {}, [] {}});
    // The context is a second one of the same format, so Peer renders with the view's sample
    // count.
    Peer peer(scene, VORToolkitGLCreateContext(display, format).context);
    Fastest own, others;
    for (auto _ : state) {
        // Both are timed in each iteration, so that a change in the machine's load meets both
        // alike.
        own.add(timeOf([&] { drawing->drawFrame(); }));
        others.add(timeOf([&] { peer.drawFrame(); }));
    }
    drawing->stop();
    state.counters["milliseconds"] = own.time * 1000;
    // Above 1 the view is slower than the peer: 3 ms beside 2 ms gives 1.5.
    state.counters["ratio"] = own.time / others.time;
}
BENCHMARK(frames)->Iterations(100)->Unit(benchmark::kMillisecond);

namespace {

struct SlowDelegate : VORSceneRendererDelegate {
    void rendererWillRenderScene(VORSceneRenderer&, const HBRef<VORScene>&, double) override
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
};

} // namespace

// Runs the main loop for the given time and returns how often a timer of 5 ms fired, at most about
// 200 times a second. GLib doesn't make up for firings missed while something else held the loop,
// so the count shows how long it was blocked.
static int countTimerFirings(double seconds)
{
    int count = 0;
    auto fire = [](void* count) -> gboolean {
        ++*static_cast<int*>(count);
        return G_SOURCE_CONTINUE;
    };
    guint timer = g_timeout_add(5, fire, &count);
    double end = HBClockNow() + seconds;
    // Each iteration may sleep until an event comes; the timer itself wakes it, so the end isn't
    // missed.
    while (HBClockNow() < end)
        g_main_context_iteration(nullptr, true);
    // The timer writes to the local count, so it must be gone before the function returns.
    g_source_remove(timer);
    return count;
}

// A timer of 5 ms beside frames of 50 ms: what is left of its firings.
static void timer(benchmark::State& state)
{
    gtk_init();
    auto delegate = HBCreate<SlowDelegate>();
    auto view = VORView::viewWithFrame({0, 0, kWidth, kHeight});
    view->setDelegate(delegate);
    view->setScene(makeScene());
    GtkWidget* window = gtk_window_new();
    gtk_window_set_child(GTK_WINDOW(window), view->widget());
    gtk_window_present(GTK_WINDOW(window));
    // This count is thrown away: the window is just opening, which would disturb the first one.
    countTimerFirings(1);
    double beside = 0, alone = 0;
    for (auto _ : state) {
        view->play();
        beside += countTimerFirings(1);
        view->pause();
        // Lets frames that were under way when the view was paused run out, before the loop is
        // measured alone.
        countTimerFirings(0.2);
        alone += countTimerFirings(1);
    }
    gtk_window_destroy(GTK_WINDOW(window));
    // Near 1 the frames leave the loop free; 20 firings beside 200 would give 0.1.
    state.counters["part"] = beside / alone;
}
BENCHMARK(timer)->Iterations(4);

BENCHMARK_MAIN();
