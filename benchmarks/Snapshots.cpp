// Pictures from renderers beside what bare GL takes for them.

#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"

#include <benchmark/benchmark.h>
#include <epoxy/gl.h>
#include <malloc.h>

// Else Mesa's memory would go back to the system after each draw.
static const int memoryIsKept =
    mallopt(M_MMAP_THRESHOLD, 1 << 30) + mallopt(M_TRIM_THRESHOLD, 1 << 30);

// Fills layers of ten by ten from front to back, all nodes with the one geometry: number 237 gets
// x = 7 * 1.2 - 5.4 = 3, y = 3 * 1.2 - 5.4 = -1.8 and z = 2 * -1.2 = -2.4. A count of 100 gives
// one layer, 1,000 gives ten.
static HBRef<VORScene> makeScene(const HBRef<VORGeometry>& shape, int count)
{
    auto scene = VORScene::scene();
    for (int i = 0; i < count; i++) {
        auto node = VORNode::nodeWithGeometry(shape);
        node->setPosition({i % 10 * 1.2 - 5.4, i / 10 % 10 * 1.2 - 5.4, i / 100 * -1.2});
        scene->rootNode()->addChildNode(node);
    }
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 0, 14});
    scene->rootNode()->addChildNode(eye);
    return scene;
}

static HBRef<VORRenderer> makeRenderer(const HBRef<VORScene>& scene, const ZDRVector2& size)
{
    auto renderer = VORRenderer::offscreenRendererWithSize(size);
    renderer->setScene(scene);
    // Draws once before any timing, so that what only the first frame has to set up stays out of
    // the loops.
    renderer->render();
    return renderer;
}

// It stays bound, and goes with the context.
static void bindFramebuffer(int width, int height)
{
    GLuint buffers[2], framebuffer;
    glGenFramebuffers(1, &framebuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glGenRenderbuffers(2, buffers);
    // The first buffer holds the colours and the second the depth, both in the size of the
    // viewport set below.
    for (int i = 0; i < 2; i++) {
        glBindRenderbuffer(GL_RENDERBUFFER, buffers[i]);
        glRenderbufferStorage(GL_RENDERBUFFER, i ? GL_DEPTH_COMPONENT24 : GL_RGBA8, width, height);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, i ? GL_DEPTH_ATTACHMENT : GL_COLOR_ATTACHMENT0,
            GL_RENDERBUFFER, buffers[i]);
    }
    glViewport(0, 0, width, height);
}

static void snapshot(benchmark::State& state)
{
    // The scene is empty, so what is left is the cost of clearing, reading back and making the
    // picture. clearAndRead does the first two in bare GL at the same size.
    auto renderer = makeRenderer(VORScene::scene(), {1920, 1080});
    for (auto _ : state)
        benchmark::DoNotOptimize(renderer->copySnapshotWithSize({1920, 1080}).get());
}
BENCHMARK(snapshot)->Unit(benchmark::kMillisecond);

static void clearAndRead(benchmark::State& state)
{
    auto renderer = makeRenderer(VORScene::scene(), {1920, 1080});
    HGLContextLock lock(renderer->context().get());
    bindFramebuffer(1920, 1080);
    for (auto _ : state) {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        // Allocated in each round, as a new picture needs new memory. Its 8,294,400 bytes are far
        // below the thresholds set at the top, so the heap keeps the pages for the next round.
        void* pixels = std::malloc(1920 * 1080 * 4);
        // Returns only when the pixels are there, so the clearing is finished too and no glFinish
        // is needed.
        glReadPixels(0, 0, 1920, 1080, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, pixels);
        benchmark::DoNotOptimize(pixels);
        std::free(pixels);
    }
}
BENCHMARK(clearAndRead)->Unit(benchmark::kMillisecond);

static void frames(benchmark::State& state)
{
    auto renderer = makeRenderer(makeScene(VORBox::boxWithWidth(1, 1, 1, 0), 1000), {640, 360});
    HGLContextLock lock(renderer->context().get());
    for (auto _ : state) {
        // The time is the same for each frame, so all of them draw the same picture.
        renderer->renderAtTime(1);
        glFinish();
    }
}
BENCHMARK(frames)->Unit(benchmark::kMillisecond);

static void framesOfTheEngine(benchmark::State& state)
{
    auto renderer = makeRenderer(makeScene(VORBox::boxWithWidth(1, 1, 1, 0), 1000), {640, 360});
    HGLContextLock lock(renderer->context().get());
    auto engine = renderer->engine();
    renderer->renderAtTime(1);
    // Has to follow renderAtTime, which may bind a framebuffer of its own; the loop then draws
    // into this one.
    bindFramebuffer(640, 360);
    for (auto _ : state) {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        // Calls the engine directly, so the difference from `frames` is what the renderer adds
        // around it.
        ZDREngineAdaptorRender(engine, nullptr, 1);
        glFinish();
    }
}
BENCHMARK(framesOfTheEngine)->Unit(benchmark::kMillisecond);

static void refinedPicture(benchmark::State& state)
{
    auto renderer = makeRenderer(makeScene(VORSphere::sphereWithRadius(0.5), 100), {640, 360});
    // The only setting that differs from a plain snapshot. plainFramesAndAdditions gives the bare
    // cost to hold it against, with the same spheres and size.
    renderer->setJitteringEnabled(true);
    for (auto _ : state)
        benchmark::DoNotOptimize(renderer->copySnapshotWithSize({640, 360}).get());
}
BENCHMARK(refinedPicture)->Unit(benchmark::kMillisecond);

// And one for the picture that is read at the end.
static void plainFramesAndAdditions(benchmark::State& state)
{
    auto renderer = makeRenderer(makeScene(VORSphere::sphereWithRadius(0.5), 100), {640, 360});
    HGLContextLock lock(renderer->context().get());
    GLuint textures[2], framebuffer;
    glGenTextures(2, textures);
    glGenFramebuffers(1, &framebuffer);
    // The second texture is drawn onto the first to cost what adding a frame costs. Floats of 32
    // bits can hold sums above 1, which an 8-bit format would cut off.
    for (GLuint texture : textures) {
        glBindTexture(GL_TEXTURE_2D, texture);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA32F, 640, 360, 0, GL_RGBA, GL_FLOAT, nullptr);
        // The default filter wants mipmaps. With level 0 alone the texture would be incomplete,
        // and the fixed pipeline would draw as if it had none.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    }
    for (auto _ : state) {
        for (int i = 0; i < 81; i++) {
            renderer->renderAtTime(1);
            glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
            glFramebufferTexture2D(
                GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, textures[0], 0);
            // The quad is drawn by the fixed pipeline, which a program left bound by the renderer
            // would replace. The state is set again for each frame, since renderAtTime runs in
            // between on the same context.
            glUseProgram(0);
            glDisable(GL_DEPTH_TEST);
            glDisable(GL_CULL_FACE);
            glEnable(GL_BLEND);
            // Source plus destination, both in full: this is the addition.
            glBlendFunc(GL_ONE, GL_ONE);
            glEnable(GL_TEXTURE_2D);
            glBindTexture(GL_TEXTURE_2D, textures[1]);
            glBegin(GL_QUADS);
            // Bit 0 of a corner is x and bit 1 is y. The order 0, 1, 3, 2 goes round the square;
            // 0, 1, 2, 3 would cross over.
            for (int corner : {0, 1, 3, 2}) {
                glTexCoord2i(corner & 1, corner >> 1);
                glVertex2i((corner & 1) * 2 - 1, (corner >> 1) * 2 - 1);
            }
            glEnd();
            // Undone so that the next renderAtTime doesn't start with texturing and blending on
            // and this framebuffer bound.
            glDisable(GL_TEXTURE_2D);
            glDisable(GL_BLEND);
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
        }
        glFinish();
    }
}
BENCHMARK(plainFramesAndAdditions)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
