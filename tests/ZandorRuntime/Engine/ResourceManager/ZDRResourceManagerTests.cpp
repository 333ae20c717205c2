/*
 * Tests how the resource manager shares programs, textures and mesh buffers among contexts and
 * threads, and when it deletes them. The tests draw through one or more GPUs with shared GL
 * contexts, then compare pixels, counters or what GL knows of a name. Dropping the last reference
 * to an image or program doesn't delete its GL object at once: that happens in a flush or when the
 * last renderer context goes. Where several threads draw, each frame takes a DrawingTurn first and
 * holds it until the frame is done.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"

#include "DrawingTurn.h"
#include "Host/Base/HBFormat.h"
#include "LogLines.h"
#include "PictureFiles.h"
#include "ZandorRuntime/Engine/ResourceManager/GPUFixture.h"

#include <algorithm>
#include <random>
#include <thread>

// Goes through an encoded PNG, so the image starts from file data. The pixels have three bytes
// each, without alpha.
static HBRef<ZDRImage> makeImage(uint8_t red, uint8_t green, uint8_t blue, int side = 4)
{
    std::vector<uint8_t> pixels;
    for (int i = 0; i < side * side; i++)
        pixels.insert(pixels.end(), {red, green, blue});
    auto file = encodePicture("png", side, side, 3, pixels);
    return ZDRImageCreateWithData(HBDataCreate(file.data(), int64_t(file.size())).get());
}

class ResourceManagers : public testing::TestWithParam<int32_t> { };

INSTANTIATE_TEST_SUITE_P(
    ZDR, ResourceManagers, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

// Programs

TEST_P(ResourceManagers, KeepProgramsOfEqualTextsApartWhenTheirTablesDiffer)
{
    GPU gpu(GetParam());
    HGLContextLock lock(gpu.glContext);
    // The texts are all equal; only the index under which "a" is found differs.
    auto make = [](int64_t index) {
        auto program = makeProgram("uniform vec4 a; void main() { gl_FragColor = a; }");
        ZDRFXGLSLProgramSetUniformIndex(program, "a"_hb, index);
        return program;
    };
    auto first = make(1), second = make(2), third = make(1);
    auto object = gpu.use(first);
    // -1 stands for an index that leads to no uniform.
    EXPECT_NE(ZDRFXGLSLProgramObjectGetUniformLocation(object, 1), -1);
    EXPECT_EQ(gpu.use(third), object);
    EXPECT_EQ(gpu.context->stats.prgCount, 1u);
    auto other = gpu.use(second);
    // If both tables shared one object, index 1 would be found here as well.
    EXPECT_EQ(ZDRFXGLSLProgramObjectGetUniformLocation(other, 1), -1);
    EXPECT_NE(ZDRFXGLSLProgramObjectGetUniformLocation(other, 2), -1);

    // Keeps the binding from being what holds a program in the counts below.
    ZDRRendererContextUnbindProgramObject(gpu.context);
    first = nullptr;
    ZDRResourceManagerFlush(gpu.manager, gpu.context);
    EXPECT_EQ(gpu.context->stats.prgCount, 2u); // the third one uses it, too
    third = nullptr;
    ZDRResourceManagerFlush(gpu.manager, gpu.context);
    EXPECT_EQ(gpu.context->stats.prgCount, 1u);
}

TEST_P(ResourceManagers, DrawBrokenProgramsWithTheDefaultOne)
{
    GPU gpu(GetParam());
    HGLContextLock lock(gpu.glContext);
    // Static, because the callback is a plain function without captures. It is set to 0 in the
    // body, as the test runs once for each profile in the same process.
    static int reports;
    reports = 0;
    for (bool hasDelegate : {false, true}) {
        // A new program each round, so the error is new as well. The word is no known name in
        // GLSL, and compiling fails.
        auto program = makePlainProgram("nonsense");
        if (hasDelegate) {
            ZDRFXProgramDelegateCallbacks callbacks;
            callbacks.handleError = [](ZDRFXProgram*, HBError*, HBObject*) { reports++; };
            ZDRFXProgramSetDelegate(program, ZDRFXProgramDelegateCreate(nullptr, callbacks).get());
        }
        LogLines log;
        GLPicture picture(8, 8);
        for (int frame = 0; frame < 10; frame++) {
            auto object = gpu.use(program);
            // The identity leaves the corners where they are, should the default program transform
            // them.
            ZDRRendererContextSetMatrix4x4UniformAtLocation(gpu.context,
                ZDRFXGLSLProgramObjectGetUniformLocation(object, 6), &kZDRMatrix4x4Identity, 1);
            gpu.draw(makeCover());
            EXPECT_EQ(readPixel(4, 4), (Pixel{255, 0, 255, 255}));
        }
        auto lines = log.take();
        auto count = [&](std::string_view text) {
            return std::count_if(lines.begin(), lines.end(),
                [text](const auto& line) { return line.find(text) != std::string::npos; });
        };
        // Ten frames draw the broken program, but it is reported once. Without a delegate the
        // compiler's complaint goes to the log, with one it goes to the handler instead.
        EXPECT_EQ(count("fallback on default program"), 1);
        EXPECT_EQ(count("nonsense"), hasDelegate ? 0 : 1);
        EXPECT_EQ(reports, hasDelegate ? 1 : 0);
    }
}

// Threads and lifetimes

TEST_P(ResourceManagers, ServeTwoThreadsWithOneProgramAndOneTexture)
{
    // The second GL context shares objects with the first, without which one texture couldn't
    // serve both.
    GPU first(GetParam()), second(GetParam(), first.glContext);
    auto program = makeProgram("uniform vec4 color; void main() { gl_FragColor = color; }");
    auto image = makeImage(255, 0, 0);
    auto mesh = makeCover();
    std::atomic<int> arrived = 0;
    auto draw = [&](const GPU& gpu, const ZDRVector4& color, Pixel expected) {
        HGLContextLock lock(gpu.glContext);
        GLPicture picture(64, 64);
        // Each thread waits here until the other has its context, so that the two really overlap.
        arrived++;
        while (arrived < 2)
            std::this_thread::yield();
        gpu.bind(image);
        int wrong = 0;
        for (int i = 0; i < 500; i++) {
            // Uniform values belong to the program object, which both threads use. The turn
            // therefore lasts from setting the colour to reading the pixel; otherwise the other
            // thread's colour could get in between.
            DrawingTurn turn;
            auto object = gpu.use(program);
            ZDRRendererContextSetVector4UniformAtLocation(gpu.context,
                ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(object, "color"_hb), &color,
                1);
            gpu.draw(mesh);
            // Moves along one row and starts again after 64. Mistakes are counted, so a failure
            // gives one message instead of hundreds.
            wrong += readPixel(i % 64, 32) != expected;
        }
        EXPECT_EQ(wrong, 0);
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    };
    std::thread other([&] { draw(second, {0, 0, 1, 1}, {0, 0, 255, 255}); });
    draw(first, {1, 0, 0, 1}, {255, 0, 0, 255});
    other.join();
    // Whichever thread came first made the texture, and the other found it.
    EXPECT_EQ(first.context->stats.texCount + second.context->stats.texCount, 1u);
    EXPECT_EQ(ZDRResourceManagerGetCountOfResidentTexture(first.manager), 1);
}

TEST_P(ResourceManagers, DeleteWhatHasDiedWithTheNextFlush)
{
    GPU gpu(GetParam());
    HGLContextLock lock(gpu.glContext);
    auto image = makeImage(255, 0, 0);
    auto name = GLuint(gpu.bind(image)->name);
    // With the unit cleared and the returned reference gone after its statement, the image is all
    // that this test still holds.
    ZDRRendererContextUnbindTextureUnits(gpu.context);
    // The image dies on a thread without a GL context, where nothing could be deleted. Hence the
    // texture lives on until the flush.
    std::thread([&] { image = nullptr; }).join();
    EXPECT_TRUE(glIsTexture(name));
    EXPECT_EQ(gpu.context->stats.texCount, 1u);
    ZDRResourceManagerFlush(gpu.manager, gpu.context);
    EXPECT_FALSE(glIsTexture(name));
    EXPECT_EQ(gpu.context->stats.texCount, 0u);
}

// The thread that draws holds its GL context already when the other one changes the mesh.
TEST_P(ResourceManagers, HearOfNewVertexDataWhileAThreadDraws)
{
    GPU gpu(GetParam());
    HGLContextLock lock(gpu.glContext);
    auto color = [](float red) {
        return makeSource(kZDRMeshSemanticColor, 4, {red, 0, 0, 1, red, 0, 0, 1, red, 0, 0, 1});
    };
    auto program = makeProgram("varying vec4 v; void main() { gl_FragColor = v; }",
        "attribute vec4 a_color; varying vec4 v;", "v = a_color;");
    auto mesh = makeCover({color(0)});
    GLPicture picture(8, 8);
    gpu.use(program);
    gpu.draw(mesh);
    EXPECT_EQ(readPixel(4, 4)[0], 0);
    // This thread holds the GL context while it waits, so a change that needed the context would
    // never return. Joining also makes sure the change is complete before the next draw.
    std::thread([&] { ZDRMeshSetSourceWithInputSet(mesh, color(1).get(), 0); }).join();
    gpu.draw(mesh);
    EXPECT_EQ(readPixel(4, 4)[0], 255);
}

TEST_P(ResourceManagers, EndWithTheLastRendererContext)
{
    auto x = std::make_unique<GPU>(GetParam());
    auto y = std::make_unique<GPU>(GetParam(), x->glContext);
    // Has no renderer context of its own. It shares the objects, so it can still be asked about
    // names when the other two are gone.
    HBRef<HGLContext> z =
        HGLContextCreate(HGLPixelFormatChoose(GetParam(), 24, 8, 0).get(), x->glContext);
    auto image = makeImage(255, 0, 0);
    auto mesh = makeCover();
    auto program = makePlainProgram("vec4(1.)");
    GLuint texture = 0, object = 0;
    for (const GPU* gpu : {x.get(), y.get()}) {
        HGLContextLock lock(gpu->glContext);
        GLPicture picture(8, 8);
        texture = GLuint(gpu->bind(image)->name);
        object = GLuint(gpu->use(program)->name);
        gpu->draw(mesh);
        // GL keeps a deleted program while it is current in a context, so all is unbound before
        // the contexts end.
        ZDRRendererContextBindReset(gpu->context, gpu->manager);
        ZDRRendererContextUnbindTextureUnits(gpu->context);
        ZDRRendererContextUnbindProgramObject(gpu->context);
    }
    // One renderer context is left, so the texture has to stay.
    x = nullptr;
    {
        HGLContextLock lock(z);
        EXPECT_TRUE(glIsTexture(texture));
    }
    // The last one ends on a thread where no context is current, so the clean-up has to see to
    // that itself.
    std::thread([&] { y = nullptr; }).join();
    HGLContextLock lock(z);
    EXPECT_FALSE(glIsTexture(texture));
    EXPECT_FALSE(glIsProgram(object));
    // The test doesn't know the names of the mesh's buffers, so it tries the low numbers, where GL
    // usually starts.
    for (GLuint name = 1; name < 20; name++)
        EXPECT_FALSE(glIsBuffer(name));
}

// Two threads draw two scenes each, which share images, while a third one makes, changes and drops
// what they show. The scenes' locks are mutexes here.
TEST(ResourceManager, StandsWhatThreadsDoToIt)
{
    struct Scene {
        std::mutex lock;
        std::vector<HBRef<ZDRMesh>> meshes;
        std::vector<HBRef<ZDRImage>> images;
    };
    Scene scenes[2];
    for (Scene& scene : scenes) {
        for (int i = 0; i < 4; i++) {
            scene.meshes.push_back(makeCover());
            scene.images.push_back(makeImage(uint8_t(i), 0, 0));
        }
    }
    // Holds the first images even after a scene has dropped them, so they can come back later, in
    // either scene.
    std::vector<HBRef<ZDRImage>> shared = scenes[0].images;
    auto program = makePlainProgram("vec4(1.)");
    std::atomic<bool> isOver = false;
    std::atomic<int> frames = 0;
    // Draws nothing itself, but stays until the end, so the manager outlives the GPUs that do.
    GPU first(kHGLProfile3_2Core);
    std::unique_ptr<GPU> others[2];
    for (auto& gpu : others)
        gpu = std::make_unique<GPU>(kHGLProfile3_2Core, first.glContext);
    auto draw = [&](const GPU& gpu) {
        HGLContextLock lock(gpu.glContext);
        GLPicture picture(16, 16);
        for (int i = 0; !isOver; i++, frames++) {
            Scene& scene = scenes[i % 2];
            // The turn comes before the scene's lock. The changing thread never holds both at
            // once, so the two can't wait for each other in a circle.
            DrawingTurn turn;
            std::lock_guard sceneLock(scene.lock);
            // Deletes what the changing thread has dropped since the last frame.
            ZDRResourceManagerFlush(gpu.manager, gpu.context);
            gpu.use(program);
            for (const auto& image : scene.images)
                gpu.bind(image);
            for (const auto& mesh : scene.meshes)
                gpu.draw(mesh);
            ZDRRendererContextUnbindTextureUnits(gpu.context);
        }
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        ZDRRendererContextBindReset(gpu.context, gpu.manager);
        ZDRRendererContextUnbindProgramObject(gpu.context);
    };
    // Threads copy their arguments, and a GPU can't be copied, so references are passed.
    std::thread drawers[] = {
        std::thread(draw, std::cref(*others[0])), std::thread(draw, std::cref(*others[1]))};

    // A failure prints the seed, with which the same choices can be made again, though not the
    // same timing.
    uint32_t seed = std::random_device()();
    std::mt19937 random(seed);
    SCOPED_TRACE(HBFormat("seed %u", seed));
    auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
    // Runs for two seconds, and longer on a slow machine, until the threads have drawn more than
    // ten frames together.
    while (std::chrono::steady_clock::now() < end || frames <= 10) {
        Scene& scene = scenes[random() % 2];
        size_t at = random() % 4;
        // Made before the lock is taken, so that encoding doesn't hold up the drawing.
        auto image = makeImage(uint8_t(random()), 0, 0);
        {
            std::lock_guard lock(scene.lock);
            switch (random() % 4) {
            case 0:
                scene.images[at] = image;
                break;
            case 1:
                scene.images[at] = shared[at];
                break;
            case 2:
                scene.meshes[at] = makeCover();
                break;
            case 3:
                // Changes a mesh in place that may already be resident, instead of putting in
                // another.
                ZDRMeshReplaceElementAtIndex(
                    scene.meshes[at], makeElement(kZDRMeshElementLines, {0, 1}).get(), 0);
            }
        }
        if (random() % 8 == 0) {
            DrawingTurn turn;
            // A temporary that is gone at the end of the statement: a renderer context joins the
            // manager and leaves it while the others are at work.
            GPU(kHGLProfileLegacy, first.glContext);
        }
    }
    isOver = true;
    for (std::thread& drawer : drawers)
        drawer.join();
    // The threads have ended, so the GPUs can go from here, and only the first is left.
    for (auto& gpu : others)
        gpu = nullptr;
    // Scenes, shared list and program hold the last references. All must go before the flush, or
    // their GL objects would rightly stay.
    for (Scene& scene : scenes) {
        scene.meshes.clear();
        scene.images.clear();
    }
    shared.clear();
    program = nullptr;
    HGLContextLock lock(first.glContext);
    // This context made none of the textures and buffers, but it has to be able to delete them for
    // the others.
    ZDRResourceManagerFlush(first.manager, first.context);
    EXPECT_EQ(ZDRResourceManagerGetCountOfResidentTexture(first.manager), 0);
    // The names were never recorded, so a wide range is tried; the number is printed for each one
    // still in use.
    for (GLuint name = 1; name < 2000; name++)
        EXPECT_FALSE(glIsTexture(name) || glIsBuffer(name)) << name;
}
