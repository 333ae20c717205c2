// Frames of many boxes, beside a loop that sends two matrices for each box and draws it. Both are
// timed in turn; `ratio` is that of their medians, `threadRatio` that of the drawing thread's own
// time, which holds on a busy machine, and `allocations` what a frame makes more than the loop.

#include "Host/Base/HBClock.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"
#include "ZandorRuntime/Math/ZDRFrustum.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <ctime>
#include <epoxy/gl.h>
#include <functional>
#include <optional>

// All memory of the process comes through here.
extern "C" void* __libc_malloc(size_t size);
static thread_local int64_t allocationCount = 0;
extern "C" void* malloc(size_t size)
{
    allocationCount++;
    return __libc_malloc(size);
}

static constexpr int kSide = 22, kBoxCount = 10'000;

static HBRef<ZDRMesh> makeBox()
{
    static constexpr uint32_t faces[6][4] = {
        {1, 3, 7, 5}, {0, 4, 6, 2}, {2, 6, 7, 3}, {0, 1, 5, 4}, {4, 5, 7, 6}, {0, 2, 3, 1}};
    static constexpr float normals[6][3] = {
        {1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    std::vector<float> places, directions;
    std::vector<uint32_t> indexes;
    for (uint32_t face = 0; face < 6; face++) {
        for (uint32_t corner : faces[face]) {
            for (int axis = 0; axis < 3; axis++) {
                places.push_back(corner >> axis & 1 ? 0.4f : -0.4f);
                directions.push_back(normals[face][axis]);
            }
        }
        for (uint32_t corner : {0, 1, 2, 0, 2, 3})
            indexes.push_back(4 * face + corner);
    }
    auto mesh = ZDRMeshCreate();
    for (auto [semantic, numbers] : {std::pair(kZDRMeshSemanticVertex, &places),
             std::pair(kZDRMeshSemanticNormal, &directions)}) {
        auto data = HBDataCreate(numbers->data(), int64_t(numbers->size() * sizeof(float)));
        ZDRMeshAddSource(
            mesh, ZDRMeshSourceCreate(data, semantic, 24, 3, kHBNumberTypeFloat).get());
    }
    ZDRMeshAppendElement(
        mesh, ZDRMeshElementCreateWithIndexes(kZDRMeshElementTriangles, indexes, 2).get());
    return mesh;
}

static HBRef<ZDRMaterial> makeMaterial()
{
    auto material = ZDRMaterialCreate();
    auto profile = ZDRMaterialGetCommonProfile(material);
    ZDREffectCommonProfileSetLightingModel(profile, kZDRLightingModelLambert);
    ZDRColor4 color{0.8f, 0.7f, 0.6f, 1};
    ZDREffectCommonProfileSetColor(profile, kZDREffectPropertyDiffuse, &color);
    return material;
}

namespace {

// A scene with a light and a camera at (0, 0, 32), in a GL context that stays locked.
class Boxes {
public:
    explicit Boxes(int count, bool hasOwnMaterials = false)
    {
        auto sun = ZDRNodeCreate(), light = ZDRNodeCreate();
        ZDRSceneSetRootNode(scene, ZDRNodeCreate().get());
        auto lamp = ZDRLightCreate();
        ZDRLightSetType(lamp, kZDRLightTypeDirectional);
        ZDRNodeSetLight(light, lamp);
        auto lens = ZDRCameraCreate();
        ZDRProjectionInfosSetYFov(ZDRCameraGetProjectionInfosPtr(lens), 60);
        ZDRNodeSetCamera(sun, lens);
        ZDRTransformsSetPosition(ZDRNodeGetTransform(sun), {0, 0, 32});
        ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), sun);
        ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), light);
        last = light;
        ZDRGeometrySetMesh(geometry, makeBox().get());
        ZDRGeometryAppendMaterial(geometry, material);
        add(count, hasOwnMaterials);
        ZDREngineContextSetGLContext(ZDREngineAdaptorGetContext(engine), glContext);
        ZDREngineAdaptorSetupEngineWithScene(engine, scene, nullptr);
        makePicture();
    }
    ~Boxes() { ZDREngineAdaptorCleanup(engine); }

    void add(int count, bool hasOwnMaterials = false)
    {
        for (int i = 0; i < count; i++) {
            auto node = ZDRNodeCreate();
            HBRef<ZDRGeometry> shown = geometry;
            if (hasOwnMaterials) {
                shown = ZDRGeometryCreate();
                ZDRGeometrySetMesh(shown, geometry->mesh);
                ZDRGeometryAppendMaterial(shown, makeMaterial().get());
            }
            ZDRNodeSetGeometry(node, shown);
            int n = int(nodes.size());
            ZDRTransformsSetPosition(ZDRNodeGetTransform(node),
                {n % kSide - 10.5, n / kSide % kSide - 10.5, n / kSide / kSide % kSide - 10.5});
            ZDRNodeInsertChildNodeAfterChild(ZDRSceneGetRootNode(scene), node, last);
            last = node;
            nodes.push_back(node);
        }
    }

    void frame()
    {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        ZDREngineAdaptorRender(engine, nullptr, 0);
        glFinish();
    }

    void move()
    {
        angle += 0.01;
        for (size_t i = 0; i < nodes.size(); i += 10)
            ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(nodes[i]), {0, angle, 0});
    }

    ZDRRendererContextStats& stats() { return engine->context->rendererContext->stats; }

    HBRef<ZDRScene> scene = ZDRSceneCreate();
    HBRef<ZDRGeometry> geometry = ZDRGeometryCreate();
    HBRef<ZDRMaterial> material = makeMaterial();
    std::vector<HBRef<ZDRNode>> nodes;
    HBRef<HGLContext> glContext =
        HGLContextCreate(HGLPixelFormatChoose(kHGLProfile3_2Core, 24, 8, 0).get());
    HGLContextLock lock{glContext};
    HBRef<ZDREngineAdaptor> engine = ZDRQuentaEngineCreate();

private:
    void makePicture()
    {
        GLuint framebuffer, buffers[2];
        glGenFramebuffers(1, &framebuffer);
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glGenRenderbuffers(2, buffers);
        for (int i = 0; i < 2; i++) {
            glBindRenderbuffer(GL_RENDERBUFFER, buffers[i]);
            glRenderbufferStorage(GL_RENDERBUFFER, i ? GL_DEPTH_COMPONENT24 : GL_RGBA8, 64, 64);
            glFramebufferRenderbuffer(GL_FRAMEBUFFER,
                i ? GL_DEPTH_ATTACHMENT : GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, buffers[i]);
        }
        glViewport(0, 0, 64, 64);
    }

    HBRef<ZDRNode> last;
    double angle = 0;
};

// What a program without an engine would write for these boxes.
class BareLoop {
public:
    explicit BareLoop(Boxes& boxes)
        : boxes(boxes)
    {
        const char* texts[] = {
            "#version 150\nin vec3 p; in vec3 n; uniform mat4 m, r; out vec3 v;"
            "void main() { gl_Position = m * vec4(p, 1.); v = (r * vec4(n, 0.)).xyz; }",
            "#version 150\nin vec3 v; out vec4 c;"
            "void main() { c = vec4(vec3(.8, .7, .6) * max(normalize(v).z, 0.), 1.); }"};
        program = glCreateProgram();
        for (int i = 0; i < 2; i++) {
            GLuint shader = glCreateShader(i ? GL_FRAGMENT_SHADER : GL_VERTEX_SHADER);
            glShaderSource(shader, 1, &texts[i], nullptr);
            glCompileShader(shader);
            glAttachShader(program, shader);
        }
        glBindAttribLocation(program, 0, "p");
        glBindAttribLocation(program, 1, "n");
        glLinkProgram(program);
        glGenVertexArrays(1, &array);
        glBindVertexArray(array);
        auto mesh = makeBox();
        for (GLuint i = 0; i < 2; i++) {
            const HBData* data =
                ZDRMeshSourceGetData(i ? ZDRMeshGetNormals(mesh) : ZDRMeshGetVertices(mesh));
            fill(GL_ARRAY_BUFFER, data);
            glEnableVertexAttribArray(i);
            glVertexAttribPointer(i, 3, GL_FLOAT, GL_FALSE, 0, nullptr);
        }
        fill(GL_ELEMENT_ARRAY_BUFFER, ZDRMeshElementGetIndexes(ZDRMeshGetElementAtIndex(mesh, 0)));
        glBindVertexArray(0);
    }

    void frame()
    {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        glUseProgram(program);
        glBindVertexArray(array);
        glEnable(GL_DEPTH_TEST);
        glEnable(GL_CULL_FACE);
        GLint places[] = {glGetUniformLocation(program, "m"), glGetUniformLocation(program, "r")};
        for (const ZDRMatrix4x4& world : worlds) {
            ZDRMatrix4x4 modelView, matrices[2];
            ZDRMatrix4x4Mult(world, view, &modelView);
            ZDRMatrix4x4Mult(modelView, projection, &matrices[0]);
            matrices[1] = kZDRMatrix4x4Identity;
            ZDRMatrix4x4ComputeNormalMatrix(modelView, &matrices[1]);
            for (int i = 0; i < 2; i++) {
                float numbers[16];
                std::copy_n(matrices[i].m, 16, numbers);
                glUniformMatrix4fv(places[i], 1, GL_FALSE, numbers);
            }
            glDrawElements(GL_TRIANGLES, 36, GL_UNSIGNED_SHORT, nullptr);
        }
        glBindVertexArray(0);
        glUseProgram(0);
        glFinish();
    }

    void takeMatrices()
    {
        worlds.resize(boxes.nodes.size());
        for (size_t i = 0; i < worlds.size(); i++)
            ZDRNodeComputeWorldMatrix(boxes.nodes[i], &worlds[i]);
        ZDRMatrix4x4MakeTranslation(&view, {0, 0, -32});
        ZDRMatrix4x4MakePerspective(&projection, 60, 60, 1, 100);
    }

private:
    static void fill(GLenum target, const HBData* data)
    {
        GLuint buffer;
        glGenBuffers(1, &buffer);
        glBindBuffer(target, buffer);
        glBufferData(target, data->length(), data->bytes(), GL_STATIC_DRAW);
    }

    Boxes& boxes;
    std::vector<ZDRMatrix4x4> worlds;
    ZDRMatrix4x4 view, projection;
    GLuint program, array;
};

} // namespace

using Action = std::function<void()>;

static double median(std::vector<double>& times)
{
    std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
    return times[times.size() / 2];
}

static double timeOfThread()
{
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + 1e-9 * double(time.tv_nsec);
}

namespace {

struct Contestant {
    Action prepare, run;
    std::vector<double> times = {}, threadTimes = {};
    int64_t allocations = 0;

    void time()
    {
        prepare();
        int64_t allocationsBefore = allocationCount;
        double start = HBClockNow(), threadStart = timeOfThread();
        run();
        threadTimes.push_back(timeOfThread() - threadStart);
        times.push_back(HBClockNow() - start);
        allocations = allocationCount - allocationsBefore;
    }
};

} // namespace

static void compare(benchmark::State& state, Contestant a, Contestant b)
{
    for (int i = 0; i < 3; i++) {
        a.time();
        b.time();
    }
    a.times = b.times = a.threadTimes = b.threadTimes = {};
    for (auto _ : state) {
        a.time();
        b.time();
        state.SetIterationTime(a.times.back());
    }
    state.counters["ratio"] = median(a.times) / median(b.times);
    state.counters["threadRatio"] = median(a.threadTimes) / median(b.threadTimes);
    state.counters["allocations"] = double(a.allocations - b.allocations);
}

static void nothing() { }

static void drawBoxes(benchmark::State& state)
{
    Boxes boxes(kBoxCount);
    BareLoop loop(boxes);
    bool isMoving = state.range(0);
    compare(state, {[&] { isMoving ? boxes.move() : nothing(); }, [&] { boxes.frame(); }},
        {[&] { loop.takeMatrices(); }, [&] { loop.frame(); }});
}
BENCHMARK(drawBoxes)->ArgName("moving")->Arg(1)->Arg(0)->Iterations(41)->UseManualTime();

// 100 groups, one of them in view, beside that one alone.
static void drawOneGroup(benchmark::State& state)
{
    Boxes few(1000), many(1000);
    for (int i = 1; i < 100; i++) {
        auto group = ZDRNodeCreate();
        ZDRTransformsSetPosition(ZDRNodeGetTransform(group), {1000.0 * i, 0, 0});
        HBRef<ZDRNode> last;
        for (int j = 0; j < 1000; j++) {
            auto node = ZDRNodeCreate();
            ZDRNodeSetGeometry(node, many.geometry);
            if (last)
                ZDRNodeInsertChildNodeAfterChild(group, node, last);
            else
                ZDRNodeAddChildNode(group, node);
            last = node;
        }
        ZDRNodeAddChildNode(ZDRSceneGetRootNode(many.scene), group);
    }
    auto in = [](Boxes& boxes) {
        return [&] {
            HGLContextLock lock(boxes.glContext);
            boxes.frame();
        };
    };
    compare(state, {nothing, in(many)}, {nothing, in(few)});
}
BENCHMARK(drawOneGroup)->Iterations(41)->UseManualTime();

// 100,000 siblings, of which the camera sees one in a hundred.
static void cull(benchmark::State& state)
{
    constexpr int count = 100'000;
    Boxes boxes(count);
    for (int i = 0; i < count; i++) {
        if (i % 100)
            ZDRTransformsSetPosition(ZDRNodeGetTransform(boxes.nodes[i]), {1000.0 + i, 0, 0});
    }
    boxes.frame();
    std::vector<ZDRAABB> boundingBoxes(count);
    std::vector<ZDRMatrix4x4> worlds(count);
    for (int i = 0; i < count; i++) {
        ZDRNodeGetBoundingBox(boxes.nodes[i], true, &boundingBoxes[i]);
        worlds[i] = ZDRNodeGetWorldMatrix(boxes.nodes[i]);
    }
    std::vector<double> times, loopTimes;
    for (auto _ : state) {
        ZDRRendererContextResetStats(boxes.engine->context->rendererContext);
        boxes.frame();
        times.push_back(boxes.stats().cullTime);
        state.SetIterationTime(times.back());
        double start = HBClockNow();
        int visible = 0;
        for (int i = 0; i < count; i++)
            visible +=
                ZDRFrustumClassifyLocalBox(boxes.engine->context->rendererContext->frustumPlanes,
                    boundingBoxes[i], worlds[i])
                != kZDRFrustumOutside;
        benchmark::DoNotOptimize(visible);
        loopTimes.push_back(HBClockNow() - start);
    }
    state.counters["ratio"] = median(times) / median(loopTimes);
}
BENCHMARK(cull)->Iterations(41)->UseManualTime();

// A new colour for the one material of all boxes, or for one of 10,000 materials.
static void changeColor(benchmark::State& state)
{
    bool hasOwnMaterials = state.range(0);
    Boxes changing(kBoxCount, hasOwnMaterials), still(kBoxCount, hasOwnMaterials);
    float value = 0.2f;
    auto change = [&] {
        value = value > 0.8f ? 0.2f : value + 0.01f;
        ZDRColor4 color{value, 0.5f, 0.5f, 1};
        ZDRMaterial* material =
            ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(changing.nodes[5]), 0);
        ZDREffectCommonProfileSetColor(
            ZDRMaterialGetCommonProfile(material), kZDREffectPropertyDiffuse, &color);
    };
    auto in = [](Boxes& boxes) {
        return [&] {
            HGLContextLock lock(boxes.glContext);
            boxes.frame();
        };
    };
    compare(state,
        {[&] {
             changing.move();
             change();
         },
            in(changing)},
        {[&] { still.move(); }, in(still)});
}
BENCHMARK(changeColor)->ArgName("ownMaterials")->Arg(0)->Arg(1)->Iterations(41)->UseManualTime();

// The frame after 10,000 nodes were added, beside a steady one.
static void drawNewBoxes(benchmark::State& state)
{
    std::optional<Boxes> boxes;
    Boxes steady(kBoxCount);
    compare(state,
        {[&] {
             boxes.emplace(0);
             boxes->frame();
             boxes->add(kBoxCount);
         },
            [&] { boxes->frame(); }},
        {[&] { boxes.reset(); },
            [&] {
                HGLContextLock lock(steady.glContext);
                steady.frame();
            }});
}
BENCHMARK(drawNewBoxes)->Iterations(11)->UseManualTime();

// 100,000 nodes for a scene that nobody draws, beside a tree without a scene.
static void addNodes(benchmark::State& state)
{
    HBRef<ZDRScene> scene;
    HBRef<ZDRNode> root;
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, makeBox().get());
    auto add = [&] {
        HBRef<ZDRNode> last;
        for (int i = 0; i < 100'000; i++) {
            auto node = ZDRNodeCreate();
            ZDRNodeSetGeometry(node, geometry);
            if (last)
                ZDRNodeInsertChildNodeAfterChild(root, node, last);
            else
                ZDRNodeAddChildNode(root, node);
            last = node;
        }
    };
    compare(state,
        {[&] {
             root = ZDRNodeCreate();
             scene = ZDRSceneCreate();
             ZDRSceneSetRootNode(scene, root);
         },
            add},
        {[&] {
             scene = nullptr;
             root = ZDRNodeCreate();
         },
            add});
}
BENCHMARK(addNodes)->Iterations(11)->UseManualTime();

BENCHMARK_MAIN();
