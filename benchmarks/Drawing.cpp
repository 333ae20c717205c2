// Frames of many boxes, beside a loop that sends two matrices for each box and draws it, beside
// OpenSceneGraph, and beside the engine without its runs. Both are timed in turn; `ratio` is that
// of their medians, `threadRatio` that of the least times of the drawing thread alone, which holds
// on a busy machine, and `allocations` what a frame makes more than the other's.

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
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <ctime>
#include <epoxy/gl.h>
#include <functional>
#include <optional>
#include <osg/LightSource>
#include <osg/Material>
#include <osg/MatrixTransform>
#include <osg/ShapeDrawable>
#include <osgUtil/SceneView>

// All memory of the process comes through here.
extern "C" void* __libc_malloc(size_t size);
// One counter for each thread needs no atomic addition and leaves out what other threads allocate
// during a frame. Contestant::time reads it before and after a run.
static thread_local int64_t allocationCount = 0;
extern "C" void* malloc(size_t size)
{
    allocationCount++;
    // The C library's own entry does the work, as a call of malloc would end in this function
    // again. Its free can release the memory as usual.
    return __libc_malloc(size);
}

// 22 places along each axis make 10,648, enough to give each of the 10,000 boxes a place of its
// own.
static constexpr int kSide = 22, kBoxCount = 10'000;

// `size` is half an edge: 0.4 makes boxes 0.8 wide, which leaves gaps of 0.2 between places one
// apart. Corners are not shared between faces, since each face needs its own normal, so there are
// 24 vertices and 36 indexes.
static HBRef<ZDRMesh> makeBox(float size = 0.4f)
{
    // Bits 0, 1 and 2 of a corner's number choose the side on x, y and z. The corners of a face
    // run counterclockwise seen from outside; in another order, culling of back faces would remove
    // the wrong ones.
    static constexpr uint32_t faces[6][4] = {
        {1, 3, 7, 5}, {0, 4, 6, 2}, {2, 6, 7, 3}, {0, 1, 5, 4}, {4, 5, 7, 6}, {0, 2, 3, 1}};
    static constexpr float normals[6][3] = {
        {1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    std::vector<float> places, directions;
    std::vector<uint32_t> indexes;
    for (uint32_t face = 0; face < 6; face++) {
        for (uint32_t corner : faces[face]) {
            for (int axis = 0; axis < 3; axis++) {
                // Corner 5 is binary 101, which gives (size, -size, size).
                places.push_back(corner >> axis & 1 ? size : -size);
                directions.push_back(normals[face][axis]);
            }
        }
        // Two triangles for each face of four vertices. Face 2 begins at vertex 8 and gives 8, 9,
        // 10 and 8, 10, 11.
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
    // The indexes take two bytes each. BareLoop and OtherBoxes read the element's data as 16-bit
    // numbers and depend on that.
    ZDRMeshAppendElement(
        mesh, ZDRMeshElementCreateWithIndexes(kZDRMeshElementTriangles, indexes, 2).get());
    return mesh;
}

static ZDRColor4 colorOf(size_t box)
{
    // Blue repeats after 100 boxes, so 10,000 materials show 100 different colours.
    return {0.8f, 0.7f, float(box % 100) / 100, 1};
}

// Box 60 has the colour (0.8, 0.7, 0.6), which is also the default in the shader of BareLoop, so
// that scenes with one material look alike.
static HBRef<ZDRMaterial> makeMaterial(size_t box = 60)
{
    auto material = ZDRMaterialCreate();
    auto profile = ZDRMaterialGetCommonProfile(material);
    ZDREffectCommonProfileSetLightingModel(profile, kZDRLightingModelLambert);
    ZDRColor4 color = colorOf(box);
    ZDREffectCommonProfileSetColor(profile, kZDREffectPropertyDiffuse, &color);
    return material;
}

// A framebuffer of 64 x 64 pixels, for the GL context's whole life.
static void makePicture()
{
    GLuint framebuffer, buffers[2];
    glGenFramebuffers(1, &framebuffer);
    // The framebuffer stays bound, and later frames in this context draw into it. A context must
    // be current before this is called.
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glGenRenderbuffers(2, buffers);
    for (int i = 0; i < 2; i++) {
        glBindRenderbuffer(GL_RENDERBUFFER, buffers[i]);
        // Buffer 0 holds the colours, buffer 1 the depths. At this size pixels cost little beside
        // the work for each box.
        glRenderbufferStorage(GL_RENDERBUFFER, i ? GL_DEPTH_COMPONENT24 : GL_RGBA8, 64, 64);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, i ? GL_DEPTH_ATTACHMENT : GL_COLOR_ATTACHMENT0,
            GL_RENDERBUFFER, buffers[i]);
    }
    glViewport(0, 0, 64, 64);
}

static ZDRVector3 placeOf(int box)
{
    // The cube of places is centred on the origin, from -10.5 to 10.5. Box 25 is at (-7.5, -9.5,
    // -10.5). From box 10,648 on the places repeat, so even 100,000 boxes stay within the cube.
    return {box % kSide - 10.5, box / kSide % kSide - 10.5, box / kSide / kSide % kSide - 10.5};
}

namespace {

// A scene with a light and a camera at (0, 0, 32), in a GL context that stays locked.
class Boxes {
public:
    explicit Boxes(int count, bool hasOwnMaterials = false)
    {
        // The node `sun` carries the camera and `light` the lamp.
        auto sun = ZDRNodeCreate(), light = ZDRNodeCreate();
        ZDRSceneSetRootNode(scene, ZDRNodeCreate().get());
        auto lamp = ZDRLightCreate();
        ZDRLightSetType(lamp, kZDRLightTypeDirectional);
        ZDRNodeSetLight(light, lamp);
        auto lens = ZDRCameraCreate();
        ZDRProjectionInfosSetYFov(ZDRCameraGetProjectionInfosPtr(lens), 60);
        ZDRNodeSetCamera(sun, lens);
        // The nearest faces are 21.1 away, where half the view's height is about 12.2, more than
        // the 10.9 the boxes reach. So all of them are in view.
        ZDRTransformsSetPosition(ZDRNodeGetTransform(sun), {0, 0, 32});
        ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), sun);
        ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), light);
        last = light;
        // The mesh has to be in place before add, which passes it on to the geometries with
        // materials of their own.
        ZDRGeometrySetMesh(geometry, makeBox().get());
        ZDRGeometryAppendMaterial(geometry, material);
        add(count, hasOwnMaterials);
        ZDREngineContextSetGLContext(ZDREngineAdaptorGetContext(engine), glContext);
        // The engine gets its GL context first and then the finished scene.
        ZDREngineAdaptorSetupEngineWithScene(engine, scene, nullptr);
        makePicture();
    }
    // This runs before any member is destroyed, so the context is still locked while the engine
    // cleans up.
    ~Boxes() { ZDREngineAdaptorCleanup(engine); }

    // May be called again, also after frames were drawn: colours and places follow from the number
    // of nodes so far. With own materials each node has its own geometry around the common mesh;
    // otherwise all share one geometry and one material.
    void add(int count, bool hasOwnMaterials = false)
    {
        for (int i = 0; i < count; i++) {
            auto node = ZDRNodeCreate();
            HBRef<ZDRGeometry> shown = geometry;
            if (hasOwnMaterials) {
                shown = ZDRGeometryCreate();
                ZDRGeometrySetMesh(shown, geometry->mesh);
                ZDRGeometryAppendMaterial(shown, makeMaterial(nodes.size()).get());
            }
            ZDRNodeSetGeometry(node, shown);
            ZDRTransformsSetPosition(ZDRNodeGetTransform(node), placeOf(int(nodes.size())));
            // Inserting after the last node keeps the children in the order of `nodes`.
            ZDRNodeInsertChildNodeAfterChild(ZDRSceneGetRootNode(scene), node, last);
            last = node;
            nodes.push_back(node);
        }
    }

    void frame()
    {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        ZDREngineAdaptorRender(engine, nullptr, 0);
        // Waits until the drawing is done, so that the time of a frame includes it.
        glFinish();
    }

    // Turns every tenth box, 1000 of 10,000, a little further each time. OtherBoxes::move does the
    // same, so both programs have equally many changed matrices.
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
    // The order of these members matters. The context is locked before the engine is created, and
    // on destruction the engine goes first, then the lock, then the context.
    HGLContextLock lock{glContext};
    HBRef<ZDREngineAdaptor> engine = ZDRQuentaEngineCreate();

private:
    HBRef<ZDRNode> last;
    double angle = 0;
};

// What a program without an engine would write for these boxes.
class BareLoop {
public:
    // Keeps a reference, so `boxes` must outlive the loop. The GL objects are made in the context
    // that `boxes` has locked, and both draw into the same framebuffer.
    explicit BareLoop(Boxes& boxes, bool hasColors = false)
        : boxes(boxes)
        , hasColors(hasColors)
    {
        // The light comes along the view axis, so the brightness is just z of the normal in view
        // space. The default of `d` serves all boxes when no colours are sent.
        const char* texts[] = {
            "#version 150\nin vec3 p; in vec3 n; uniform mat4 m, r; out vec3 v;"
            "void main() { gl_Position = m * vec4(p, 1.); v = (r * vec4(n, 0.)).xyz; }",
            "#version 150\nin vec3 v; uniform vec4 d = vec4(.8, .7, .6, 1.); out vec4 c;"
            "void main() { c = vec4(d.rgb * max(normalize(v).z, 0.), 1.); }"};
        program = glCreateProgram();
        for (int i = 0; i < 2; i++) {
            GLuint shader = glCreateShader(i ? GL_FRAGMENT_SHADER : GL_VERTEX_SHADER);
            glShaderSource(shader, 1, &texts[i], nullptr);
            glCompileShader(shader);
            glAttachShader(program, shader);
        }
        // Locations given here take effect at the next link, so they must come before
        // glLinkProgram. The loop below uses the same 0 for places and 1 for normals.
        glBindAttribLocation(program, 0, "p");
        glBindAttribLocation(program, 1, "n");
        glLinkProgram(program);
        glGenVertexArrays(1, &array);
        glBindVertexArray(array);
        auto mesh = makeBox();
        for (GLuint i = 0; i < 2; i++) {
            const HBData* data =
                ZDRMeshSourceGetData(i ? ZDRMeshGetNormals(mesh) : ZDRMeshGetVertices(mesh));
            // The buffer stays bound afterwards, and glVertexAttribPointer records whichever
            // buffer is bound at that moment.
            fill(GL_ARRAY_BUFFER, data);
            glEnableVertexAttribArray(i);
            glVertexAttribPointer(i, 3, GL_FLOAT, GL_FALSE, 0, nullptr);
        }
        // The binding of the index buffer is part of the vertex array, so this has to happen while
        // the array is still bound.
        fill(GL_ELEMENT_ARRAY_BUFFER, ZDRMeshElementGetIndexes(ZDRMeshGetElementAtIndex(mesh, 0)));
        glBindVertexArray(0);
    }

    void frame()
    {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        // All state is set again in each frame, as the engine draws in the same context in
        // between.
        glUseProgram(program);
        glBindVertexArray(array);
        glEnable(GL_DEPTH_TEST);
        glEnable(GL_CULL_FACE);
        GLint places[] = {glGetUniformLocation(program, "m"), glGetUniformLocation(program, "r")};
        GLint colorPlace = glGetUniformLocation(program, "d");
        for (size_t box = 0; box < worlds.size(); box++) {
            ZDRMatrix4x4 modelView, matrices[2];
            // World, view and projection are multiplied in this order. The result goes out
            // untransposed, and the shader multiplies it by the vertex from the left.
            ZDRMatrix4x4Mult(worlds[box], view, &modelView);
            ZDRMatrix4x4Mult(modelView, projection, &matrices[0]);
            // The shader reads the whole matrix, so it starts out fully defined, whatever part
            // ComputeNormalMatrix writes.
            matrices[1] = kZDRMatrix4x4Identity;
            ZDRMatrix4x4ComputeNormalMatrix(modelView, &matrices[1]);
            for (int i = 0; i < 2; i++) {
                float numbers[16];
                std::copy_n(matrices[i].m, 16, numbers);
                glUniformMatrix4fv(places[i], 1, GL_FALSE, numbers);
            }
            ZDRColor4 color = colorOf(box);
            if (hasColors)
                glUniform4fv(colorPlace, 1, &color.r);
            // Six faces of two triangles make 36 indexes.
            glDrawElements(GL_TRIANGLES, 36, GL_UNSIGNED_SHORT, nullptr);
        }
        glBindVertexArray(0);
        glUseProgram(0);
        glFinish();
    }

    // Must run before the first frame, which would otherwise find no boxes and an unset view. As
    // the preparation it is not timed: the loop pays for multiplying and sending, not for finding
    // the world matrices.
    void takeMatrices()
    {
        worlds.resize(boxes.nodes.size());
        for (size_t i = 0; i < worlds.size(); i++)
            ZDRNodeComputeWorldMatrix(boxes.nodes[i], &worlds[i]);
        // The inverse of the camera's place at (0, 0, 32) in Boxes.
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
    bool hasColors;
    std::vector<ZDRMatrix4x4> worlds;
    ZDRMatrix4x4 view, projection;
    GLuint program, array;
};

// The same boxes in OpenSceneGraph, which draws with the fixed functions of a legacy GL context.
class OtherBoxes {
public:
    OtherBoxes(int count, bool hasOwnMaterials, int lightCount)
    {
        // Locked for the constructor only; frame takes the lock again. The lock that a Boxes holds
        // surrounds both.
        HGLContextLock lock(glContext);
        makePicture();
        osg::ref_ptr<osg::Group> root = new osg::Group;
        for (GLenum mode : {GL_DEPTH_TEST, GL_CULL_FACE})
            root->getOrCreateStateSet()->setMode(mode, osg::StateAttribute::ON);
        osg::ref_ptr<osg::Geometry> box = makeGeometry();
        for (int i = 0; i < count; i++) {
            osg::ref_ptr<osg::MatrixTransform> node = new osg::MatrixTransform;
            node->addChild(box);
            // Without own materials only the first round makes one, and the later nodes share it
            // through the member.
            if (hasOwnMaterials || !i)
                material = makeMaterial(hasOwnMaterials ? size_t(i) : 60);
            node->getOrCreateStateSet()->setAttribute(material);
            nodes.push_back(node);
            root->addChild(node);
        }
        // Places every box once. Later moves touch only every tenth.
        place(1);
        for (int i = 0; i < lightCount; i++) {
            osg::ref_ptr<osg::LightSource> light = new osg::LightSource;
            // The fixed functions promise only eight lights, so the numbers repeat: light 199 gets
            // number 7.
            light->getLight()->setLightNum(i % 8);
            // Switches the light on in the root's state, so it shines on all boxes and not only on
            // what is below its own node.
            light->setStateSetModes(*root->getOrCreateStateSet(), osg::StateAttribute::ON);
            root->addChild(light);
        }
        view->setDefaults(osgUtil::SceneView::HEADLIGHT);
        view->setSceneData(root);
        view->setViewport(0, 0, 64, 64);
        // The same view as in Boxes: 60 degrees, a square picture and the eye at 32. The boxes lie
        // between about 21 and 43, well within 1 and 100.
        view->setProjectionMatrixAsPerspective(60, 1, 1, 100);
        view->setViewMatrixAsLookAt({0, 0, 32}, {0, 0, 0}, {0, 1, 0});
        // A SceneView draws to the back buffer unless told otherwise, and the framebuffer from
        // makePicture has only this attachment for colours.
        view->setDrawBufferValue(GL_COLOR_ATTACHMENT0);
        view->init();
    }

    void frame()
    {
        HGLContextLock lock(glContext);
        // Culling gathers what draw then sends, so it comes first and belongs to the frame's time.
        // The view clears the picture itself.
        view->cull();
        view->draw();
        glFinish();
    }

    void move()
    {
        angle += 0.01;
        place(10);
    }

private:
    static osg::ref_ptr<osg::Geometry> makeGeometry()
    {
        auto mesh = makeBox();
        auto read = [](const HBData* data) {
            // Three floats without gaps have the layout of osg::Vec3f. The array copies them, so
            // the mesh need not outlive this function.
            auto numbers = reinterpret_cast<const osg::Vec3f*>(data->bytes());
            return new osg::Vec3Array(24, numbers);
        };
        osg::ref_ptr<osg::Geometry> geometry = new osg::Geometry;
        geometry->setVertexArray(read(ZDRMeshSourceGetData(ZDRMeshGetVertices(mesh))));
        geometry->setNormalArray(
            read(ZDRMeshSourceGetData(ZDRMeshGetNormals(mesh))), osg::Array::BIND_PER_VERTEX);
        const HBData* indexes = ZDRMeshElementGetIndexes(ZDRMeshGetElementAtIndex(mesh, 0));
        geometry->addPrimitiveSet(new osg::DrawElementsUShort(
            GL_TRIANGLES, 36, reinterpret_cast<const GLushort*>(indexes->bytes())));
        return geometry;
    }
    static osg::ref_ptr<osg::Material> makeMaterial(size_t box)
    {
        ZDRColor4 color = colorOf(box);
        osg::ref_ptr<osg::Material> material = new osg::Material;
        material->setDiffuse(osg::Material::FRONT_AND_BACK, {color.r, color.g, color.b, 1});
        return material;
    }
    void place(size_t step)
    {
        for (size_t i = 0; i < nodes.size(); i += step) {
            ZDRVector3 p = placeOf(int(i));
            // The rotation is applied first, which turns a box about its own centre. The other way
            // round it would circle the origin.
            nodes[i]->setMatrix(
                osg::Matrix::rotate(angle, osg::Y_AXIS) * osg::Matrix::translate(p.x, p.y, p.z));
        }
    }

    HBRef<HGLContext> glContext =
        HGLContextCreate(HGLPixelFormatChoose(kHGLProfileLegacy, 24, 8, 0).get());
    osg::ref_ptr<osgUtil::SceneView> view = new osgUtil::SceneView;
    osg::ref_ptr<osg::Material> material;
    std::vector<osg::ref_ptr<osg::MatrixTransform>> nodes;
    double angle = 0;
};

} // namespace

using Action = std::function<void()>;

// Reorders the times it is given, which must not be empty. Of 41 times it takes the one at index
// 20 in sorted order; for an even number it takes the upper of the two in the middle.
static double median(std::vector<double>& times)
{
    std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
    return times[times.size() / 2];
}

// Processor time of the calling thread in seconds. Time in which the thread sleeps does not count.
static double timeOfThread()
{
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + 1e-9 * double(time.tv_nsec);
}

namespace {

// One side of a comparison. `prepare` runs before each `run` and is neither timed nor counted.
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
        // Only the last round's count remains. The two lists of times grow by doubling and have
        // room to spare in rounds 11 and 41, so they add nothing to it.
        allocations = allocationCount - allocationsBefore;
    }
};

} // namespace

static void compare(benchmark::State& state, Contestant a, Contestant b)
{
    // Three rounds to warm up, whose times are then thrown away: first frames also pay for setting
    // things up.
    for (int i = 0; i < 3; i++) {
        a.time();
        b.time();
    }
    a.times = b.times = a.threadTimes = b.threadTimes = {};
    for (auto _ : state) {
        // Taking turns spreads a disturbance of the machine over both sides.
        a.time();
        b.time();
        // The library reports the time of `a` alone; `b` shows only in the counters.
        state.SetIterationTime(a.times.back());
    }
    // Below 1 means that `a` is faster: 2 ms against 4 ms gives 0.5.
    state.counters["ratio"] = median(a.times) / median(b.times);
    state.counters["threadRatio"] =
        *std::ranges::min_element(a.threadTimes) / *std::ranges::min_element(b.threadTimes);
    state.counters["allocations"] = double(a.allocations - b.allocations);
}

static void nothing() { }

// A frame, while others have GL contexts, too.
static Action in(Boxes& boxes)
{
    // Each Boxes locks its context when it is made, so with two of them the later one's is
    // current. Locking again sends the frame to the right one. The action refers to `boxes`, which
    // must outlive it.
    return [&] {
        HGLContextLock lock(boxes.glContext);
        boxes.frame();
    };
}

static void drawBoxes(benchmark::State& state)
{
    Boxes boxes(kBoxCount);
    BareLoop loop(boxes);
    bool isMoving = state.range(0);
    // The loop takes its matrices after the boxes have moved and been drawn, so both sides draw
    // the same picture.
    compare(state, {[&] { isMoving ? boxes.move() : nothing(); }, [&] { boxes.frame(); }},
        {[&] { loop.takeMatrices(); }, [&] { loop.frame(); }});
}
BENCHMARK(drawBoxes)->ArgName("moving")->Arg(1)->Arg(0)->Iterations(41)->UseManualTime();

static void drawColoredBoxes(benchmark::State& state)
{
    Boxes boxes(kBoxCount, true);
    // The loop sends colorOf for each box, the same colours as those of the materials.
    BareLoop loop(boxes, true);
    compare(state, {nothing, [&] { boxes.frame(); }},
        {[&] { loop.takeMatrices(); }, [&] { loop.frame(); }});
}
BENCHMARK(drawColoredBoxes)->Iterations(41)->UseManualTime();

static void drawBesideOpenSceneGraph(benchmark::State& state)
{
    int count = int(state.range(0)), lightCount = int(state.range(2));
    bool hasOwnMaterials = state.range(1);
    Boxes boxes(count, hasOwnMaterials);
    for (int i = 0; i < lightCount; i++) {
        auto node = ZDRNodeCreate();
        ZDRNodeSetLight(node, ZDRLightCreate().get());
        ZDRLightSetType(ZDRNodeGetLight(node), kZDRLightTypeOmni);
        // These lights join a scene that the engine has already, in addition to the directional
        // one.
        ZDRNodeAddChildNode(ZDRSceneGetRootNode(boxes.scene), node);
    }
    OtherBoxes others(count, hasOwnMaterials, lightCount);
    compare(state, {[&] { boxes.move(); }, [&] { boxes.frame(); }},
        {[&] { others.move(); }, [&] { others.frame(); }});
}
BENCHMARK(drawBesideOpenSceneGraph)
    ->ArgNames({"boxes", "ownMaterials", "lights"})
    ->Args({2000, 0, 0})
    ->Args({10'000, 0, 0})
    ->Args({10'000, 1, 0})
    ->Args({1000, 0, 200})
    ->Iterations(41)
    ->UseManualTime();

// Several meshes in turn, beside the same scene whose elements are drawn one by one.
static void drawInRuns(benchmark::State& state)
{
    auto meshCount = size_t(state.range(0));
    bool hasOwnMaterials = state.range(1);
    std::vector<HBRef<ZDRMesh>> meshes;
    // Each mesh has its own size, between 0.4 and 0.3. Four of them have 0.4, 0.375, 0.35 and
    // 0.325.
    for (size_t i = 0; i < meshCount; i++)
        meshes.push_back(makeBox(0.4f - 0.1f * float(i) / float(meshCount)));
    Boxes boxes(0), plain(0);
    for (Boxes* each : {&boxes, &plain}) {
        std::vector<HBRef<ZDRGeometry>> geometries;
        each->add(kBoxCount, hasOwnMaterials);
        for (size_t i = 0; i < each->nodes.size(); i++) {
            // With one material for all there are as many geometries as meshes, and the boxes take
            // turns: of four, box 5 gets geometry 1. With own materials each box adds a geometry,
            // and the remainder below is then the box's own index.
            if (geometries.size() < meshCount || hasOwnMaterials) {
                geometries.push_back(ZDRGeometryCreate());
                ZDRGeometrySetMesh(geometries.back(), meshes[i % meshCount]);
                // Takes the material from the geometry that add gave the node, so this must come
                // before that geometry is replaced.
                ZDRGeometryAppendMaterial(geometries.back(),
                    ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(each->nodes[i]), 0));
            }
            ZDRNodeSetGeometry(each->nodes[i], geometries[i % geometries.size()]);
        }
    }
    // Only this side draws element by element; everything else about the two scenes is equal.
    plain.engine->context->rendererContext->drawsRuns = false;
    compare(state, {nothing, in(boxes)}, {nothing, in(plain)});
}
BENCHMARK(drawInRuns)
    ->ArgNames({"meshes", "ownMaterials"})
    ->ArgsProduct({{1, 4, kBoxCount}, {0, 1}})
    ->Iterations(41)
    ->UseManualTime();

// What belongs in no run: large meshes, where a processor draws, and transparent ones.
static void drawAlone(benchmark::State& state)
{
    bool isTransparent = state.range(0);
    auto sphere = ZDRParametricGeometryCreate(nullptr, kZDRSphereCallBacks);
    ZDRParametricGeometrySetIntValue(sphere, kZDRParameterSegmentCount, 16);
    HBRef<ZDRMesh> ball = ZDRGeometryGetMesh(sphere); // of about 300 vertices
    Boxes things(0), plain(0);
    for (Boxes* each : {&things, &plain}) {
        // Changes the material or geometry that all boxes share, before add hands it to the nodes.
        if (isTransparent)
            ZDREffectCommonProfileSetFloatProperty(
                ZDRMaterialGetCommonProfile(each->material), kZDREffectPropertyTransparency, 0.5f);
        else
            ZDRGeometrySetMesh(each->geometry, ball);
        each->add(isTransparent ? 1000 : 2000);
    }
    plain.engine->context->rendererContext->drawsRuns = false;
    compare(state, {nothing, in(things)}, {nothing, in(plain)});
}
BENCHMARK(drawAlone)->ArgName("transparent")->Arg(0)->Arg(1)->Iterations(41)->UseManualTime();

// 100 groups, one of them in view, beside that one alone.
static void drawOneGroup(benchmark::State& state)
{
    Boxes few(1000), many(1000);
    for (int i = 1; i < 100; i++) {
        auto group = ZDRNodeCreate();
        // Even the nearest group, at x = 1000, is far outside the view, which is less than 60 wide
        // to each side at a depth of 100.
        ZDRTransformsSetPosition(ZDRNodeGetTransform(group), {1000.0 * i, 0, 0});
        HBRef<ZDRNode> last;
        for (int j = 0; j < 1000; j++) {
            auto node = ZDRNodeCreate();
            ZDRNodeSetGeometry(node, many.geometry);
            // The first node of a group has no sibling to follow, so it is added plainly.
            if (last)
                ZDRNodeInsertChildNodeAfterChild(group, node, last);
            else
                ZDRNodeAddChildNode(group, node);
            last = node;
        }
        ZDRNodeAddChildNode(ZDRSceneGetRootNode(many.scene), group);
    }
    // A ratio near 1 means that the 99,000 nodes out of view cost next to nothing.
    compare(state, {nothing, in(many)}, {nothing, in(few)});
}
BENCHMARK(drawOneGroup)->Iterations(41)->UseManualTime();

// 100,000 siblings, of which the camera sees one in a hundred.
static void cull(benchmark::State& state)
{
    constexpr int count = 100'000;
    Boxes boxes(count);
    for (int i = 0; i < count; i++) {
        // Boxes 0, 100, 200 and so on keep their places in view; the others move to x = 1001 and
        // beyond.
        if (i % 100)
            ZDRTransformsSetPosition(ZDRNodeGetTransform(boxes.nodes[i]), {1000.0 + i, 0, 0});
    }
    // One frame beforehand keeps the work of a first frame out of the times.
    boxes.frame();
    std::vector<ZDRAABB> boundingBoxes(count);
    std::vector<ZDRMatrix4x4> worlds(count);
    for (int i = 0; i < count; i++) {
        // Boxes and matrices are collected beforehand, so that the loop below only reads arrays
        // and tests them.
        ZDRNodeGetBoundingBox(boxes.nodes[i], true, &boundingBoxes[i]);
        worlds[i] = ZDRNodeGetWorldMatrix(boxes.nodes[i]);
    }
    std::vector<double> times, loopTimes;
    for (auto _ : state) {
        // Without the reset, cullTime could hold more than the frame that follows.
        ZDRRendererContextResetStats(boxes.engine->context->rendererContext);
        boxes.frame();
        times.push_back(boxes.stats().cullTime);
        state.SetIterationTime(times.back());
        double start = HBClockNow();
        int visible = 0;
        // The plain way to compare with: each box is tested on its own against the planes of the
        // frame just drawn.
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
        // Goes up in steps of 0.01 and starts again at 0.2 once past 0.8, so each frame has a
        // colour different from the last.
        value = value > 0.8f ? 0.2f : value + 0.01f;
        ZDRColor4 color{value, 0.5f, 0.5f, 1};
        // Node 5 leads to the one common material or to its own, so the same lines change the
        // colour of all boxes or of a single one.
        ZDRMaterial* material =
            ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(changing.nodes[5]), 0);
        ZDREffectCommonProfileSetColor(
            ZDRMaterialGetCommonProfile(material), kZDREffectPropertyDiffuse, &color);
    };
    compare(state,
        {[&] {
             // Both sides move their boxes, which leaves the new colour as the only difference
             // between them.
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
             // Replaces the scene with an empty one and draws it once, so that setting up the
             // engine is not timed. The frame measured is the first with the 10,000 nodes.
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
    // Both sides use these two variables, and each preparation starts with a new root. The tree of
    // the round before is thus released outside the timing.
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
             // Dropping the scene first leaves the new root without one, so `add` runs the same
             // calls on a tree of its own.
             scene = nullptr;
             root = ZDRNodeCreate();
         },
            add});
}
BENCHMARK(addNodes)->Iterations(11)->UseManualTime();

BENCHMARK_MAIN();
