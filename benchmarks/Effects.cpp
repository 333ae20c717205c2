// Empty frames of 640 x 360 with an effect, beside the same quads with the same texts by bare GL.
// Both are timed in turn, by processor time; `ratio` is that of their least times.

#include "Host/Base/HBNumber.h"
#include "Host/GL/HGLContext.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <cmath>
#include <ctime>
#include <epoxy/gl.h>
#include <vector>

// Times frames that the engine draws with one effect against a chain of quads that run the named
// shader texts without the engine. `compare` sets up both sides in one GL context, then alternates
// them in the loop, ending each with `glFinish` so that its work is counted on its own side. A
// `Target` is what a `Quad` writes or reads, and the quads run in list order because later ones
// sample what earlier ones drew. `draw` relies on vertex attribute 0, which the loop points at the
// shared corner buffer first.
static constexpr int kWidth = 640, kHeight = 360;

// Of all threads: a software GL has many.
static double processorTime()
{
    timespec time;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}

// A texture with its framebuffer.
struct Target {
    // Leaves its own framebuffer and last texture bound, so users bind what they need afterwards.
    // Copying a `Target` copies just the GL names, and no destructor deletes them, so elements of
    // a vector may be moved about.
    Target(int width, int height, bool hasDepth = false)
        : width(width)
        , height(height)
    {
        glGenTextures(1, &texture);
        glBindTexture(GL_TEXTURE_2D, texture);
        glTexImage2D(
            GL_TEXTURE_2D, 0, GL_RGBA8, width, height, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        // The default minifying filter wants mipmaps; with level 0 alone the texture would be
        // incomplete and could not be sampled properly.
        for (GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
            glTexParameteri(GL_TEXTURE_2D, filter, GL_LINEAR);
        glGenFramebuffers(1, &framebuffer);
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
        if (!hasDepth)
            return;
        glGenTextures(1, &depth);
        glBindTexture(GL_TEXTURE_2D, depth);
        // Depth is a texture and not a renderbuffer because the depth of field quads sample it.
        glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT24, width, height, 0, GL_DEPTH_COMPONENT,
            GL_UNSIGNED_INT, nullptr);
        for (GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
            glTexParameteri(GL_TEXTURE_2D, filter, GL_LINEAR);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, depth, 0);
    }
    void bind() const
    {
        // The viewport has to change with the framebuffer, as targets come in 640 x 360, 320 x 180
        // and 160 x 90.
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glViewport(0, 0, width, height);
    }

    int width, height;
    GLuint texture = 0, depth = 0, framebuffer = 0;
};

static GLuint makeProgram(HBString* name)
{
    GLuint program = glCreateProgram();
    const std::pair<GLenum, HBString*> stages[] = {
        {GL_VERTEX_SHADER, ZDRFXGLSLProgramGetVertexShaderSourceWithName(name)},
        {GL_FRAGMENT_SHADER, ZDRFXGLSLProgramGetFragmentShaderSourceWithName(name)}};
    for (auto [stage, text] : stages) {
        GLuint shader = glCreateShader(stage);
        // A version directive must come before other code, so it goes in as the first of two
        // strings, which GL joins. The null lengths below mean that both end in a zero byte.
        const char* parts[] = {"#version 120\n", text->utf8()};
        glShaderSource(shader, 2, parts, nullptr);
        glCompileShader(shader);
        glAttachShader(program, shader);
    }
    // A binding takes effect at the next link, so this has to precede it. Slot 0 is the one that
    // `compare` fills with corners.
    glBindAttribLocation(program, 0, "a_position");
    glLinkProgram(program);
    return program;
}

// A quad into a target that reads others.
struct Quad {
    // Keeps the pointer to the target without owning it, so the target must stay at its address
    // for as long as the quad is drawn.
    Quad(HBString* name, const Target* target, std::vector<GLuint> textures,
        std::vector<const char*> samplers)
        : program(makeProgram(name))
        , target(target)
        , textures(std::move(textures))
    {
        // Uniforms go to the program in use and stay stored in it, so setting them once here is
        // enough for all later draws.
        glUseProgram(program);
        // Sampler i reads texture unit i, the unit to which `draw` binds `textures[i]`; both lists
        // must therefore be in the same order.
        for (size_t i = 0; i < samplers.size(); i++)
            glUniform1i(glGetUniformLocation(program, samplers[i]), GLint(i));
        // A name that the program lacks has location -1, which GL ignores, so one set of uniforms
        // can be offered to every program. The same goes for the taps.
        for (const char* size : {"u_invPixelSize", "InvRenderTargetSize"})
            glUniform2f(glGetUniformLocation(program, size), 1.0f / kWidth, 1.0f / kHeight);
        setTaps();
    }
    // Those of a focal blur radius of 10, at a quarter of the size.
    void setTaps() const
    {
        // Nine taps of equal weight, adding up to 1. Tap 0 stays at the centre, and so do the y
        // halves of the others.
        float factors[9], offsets[18] = {};
        std::fill_n(factors, 9, 1 / 9.0f);
        // Offsets alternate in sign as they grow: 1/160, -2/160, 3/160 and so on to -8/160. As 160
        // is a quarter of `kWidth`, a step is one texel of a quarter-size target.
        for (int i = 1; i < 9; i++)
            offsets[2 * i] = float(i % 2 ? i : -i) / 160;
        glUniform1fv(glGetUniformLocation(program, "factors"), 9, factors);
        glUniform2fv(glGetUniformLocation(program, "offsets"), 9, offsets);
        glUniform1i(glGetUniformLocation(program, "n_sample"), 9);
    }
    void draw() const
    {
        target->bind();
        glClear(GL_COLOR_BUFFER_BIT);
        glUseProgram(program);
        for (size_t i = 0; i < textures.size(); i++) {
            glActiveTexture(GLenum(GL_TEXTURE0 + i));
            glBindTexture(GL_TEXTURE_2D, textures[i]);
        }
        glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
    }

    GLuint program;
    const Target* target;
    std::vector<GLuint> textures;
};

static void compare(benchmark::State& state, HBString* option, float focalBlurRadius)
{
    auto glContext = HGLContextCreate(HGLPixelFormatChoose(kHGLProfileLegacy, 24, 8, 0).get());
    // Held until the function ends. Locals go in reverse order, so the engine is destroyed while
    // the lock is still held, and the lock before the context.
    HGLContextLock lock(glContext);
    auto scene = ZDRSceneCreate();
    auto eye = ZDRNodeCreate();
    auto camera = ZDRCameraCreate();
    ZDRCameraSetFocalBlurRadius(camera, focalBlurRadius);
    ZDRNodeSetCamera(eye, camera);
    ZDRSceneSetRootNode(scene, eye);
    auto options = HBMutableDictionaryCreate();
    // Without an option the dictionary stays empty, and the effect depends on the camera's blur
    // radius alone.
    if (option)
        options->set(option, kHBTrue);
    auto engine = ZDRQuentaEngineCreateWithOptions(options);
    ZDREngineContext* context = ZDREngineAdaptorGetContext(engine);
    ZDREngineContextSetGLContext(context, glContext);
    ZDREngineAdaptorSetupEngineWithScene(engine, scene, nullptr);

    // `shown` is bound for the engine's frame and is also where the last quad of either chain
    // draws. `picture` stands for the rendered scene that the quads start from.
    Target shown(kWidth, kHeight), picture(kWidth, kHeight, true), full(kWidth, kHeight),
        full2(kWidth, kHeight), half(kWidth / 2, kHeight / 2);
    // All seven are added before `q` is taken below; growing the vector later would move them and
    // leave the quads with dangling pointers.
    std::vector<Target> quarters;
    for (int i = 0; i < 7; i++)
        quarters.emplace_back(kWidth / 4, kHeight / 4);
    std::vector<Quad> quads;
    const char *first = "textureSampler0", *down = "downSampler", *depth = "depthSampler";
    if (option) {
        // `picture` is filtered into `full`, goes through `half` to `full2`, and is then combined
        // with `full2` into `shown`.
        quads = {{"FilterColor"_hb, &full, {picture.texture}, {first}},
            {"BlurHorz"_hb, &half, {full.texture}, {first}},
            {"BlurVert"_hb, &full2, {half.texture}, {first}},
            {"Add2Texture2D"_hb, &shown, {picture.texture, full2.texture},
                {first, "textureSampler1"}}};
    } else {
        // `q[2]` is written twice. It first carries the blur from `q[1]` to `q[3]`; once `q[3]` is
        // done, it is reused for the result made of `q[1]` and `q[3]`, which `q[6]` then reads.
        // Reordering these quads would feed one of them the wrong contents.
        Target* q = quarters.data();
        quads = {
            {"dof-DownSample4x"_hb, q, {picture.texture, picture.depth}, {"colorSampler", depth}},
            {"dof-GenerateNearCoc"_hb, q + 1, {q->texture, picture.depth}, {down, depth}},
            {"GaussianBlur"_hb, q + 2, {q[1].texture}, {first}},
            {"GaussianBlur"_hb, q + 3, {q[2].texture}, {first}},
            {"GaussianBlurAlpha"_hb, q + 4, {q->texture}, {first}},
            {"GaussianBlurAlpha"_hb, q + 5, {q[4].texture}, {first}},
            {"dof-ComputeNearCoc"_hb, q + 2, {q[1].texture, q[3].texture}, {down, "blurSampler"}},
            {"dof-Blur5x5"_hb, q + 6, {q[2].texture}, {"colorSampler"}},
            {"dof-Resolve"_hb, &shown, {picture.texture, q[6].texture, q[5].texture, picture.depth},
                {"colorSampler", "smallBlurSampler", "largeBlurSampler", depth}}};
    }
    // Zigzag order, as a strip of four vertices needs to make two triangles that cover -1 to 1 in
    // x and y.
    static constexpr float corners[] = {-1, -1, 0, 1, -1, 0, -1, 1, 0, 1, 1, 0};
    GLuint buffer;
    glGenBuffers(1, &buffer);
    glBindBuffer(GL_ARRAY_BUFFER, buffer);
    glBufferData(GL_ARRAY_BUFFER, sizeof corners, corners, GL_STATIC_DRAW);

    double ours = INFINITY, theirs = INFINITY;
    for (auto _ : state) {
        // Done before the clock is read, so this clear is not charged to the engine.
        shown.bind();
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        double start = processorTime();
        ZDREngineAdaptorRender(engine, nullptr, 0);
        // GL may queue work; without waiting here, part of the engine's frame would be counted as
        // the quads' time.
        glFinish();
        double middle = processorTime();
        picture.bind();
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        // Set again in each frame, because the engine draws in the same context in between and may
        // leave other bindings.
        glBindBuffer(GL_ARRAY_BUFFER, buffer);
        glVertexAttribPointer(0, 3, GL_FLOAT, GL_FALSE, 0, nullptr);
        glEnableVertexAttribArray(0);
        for (const Quad& quad : quads)
            quad.draw();
        // Puts the attribute and program back to their defaults before the engine's next frame.
        glDisableVertexAttribArray(0);
        glUseProgram(0);
        glFinish();
        // The least time is the one least disturbed by other work on the machine.
        ours = std::min(ours, middle - start);
        theirs = std::min(theirs, processorTime() - middle);
    }
    // Above 1 the engine costs more: 6 ms against 4 ms gives 1.5.
    state.counters["ratio"] = ours / theirs;
    // Runs while the context is still locked, so GL objects can be released.
    ZDREngineAdaptorCleanup(engine);
}

static void glow(benchmark::State& state)
{
    compare(state, kZDREngineRenderingOptionPostProcessGlow, 0);
}
BENCHMARK(glow)->Unit(benchmark::kMillisecond)->Iterations(100);

static void depthOfField(benchmark::State& state)
{
    // The radius has to agree with the one for which `setTaps` makes its offsets.
    compare(state, nullptr, 10);
}
BENCHMARK(depthOfField)->Unit(benchmark::kMillisecond)->Iterations(100);

BENCHMARK_MAIN();
