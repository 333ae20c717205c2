// What binding costs beyond the GL calls themselves.

#include "Host/Graphics/HGImage.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManagerRegistry.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"

#include <benchmark/benchmark.h>
#include <epoxy/gl.h>

namespace {

// Times binding, drawing and texture uploads made through ZDRRendererContext, each beside a twin
// that issues plain GL calls for the same work, so the difference is what the context adds.
// Fixture supplies a GL context, holds its lock while it lives and wraps the context in a renderer
// context. MeshFixture adds the meshes and draws them once, and the bare draw loop borrows the GL
// names found for them. Every benchmark builds its own fixture before its timed loop, so set-up
// stays out of the figures and no binding carries over.
struct Fixture {
    // The order of these members matters: the lock and the renderer context are both built from
    // glContext, and the constructor body, which already calls GL, runs after all of them.
    // Destruction goes the other way, so the renderer context is released while the lock is still
    // held.
    HBRef<HGLContext> glContext =
        HGLContextCreate(HGLPixelFormatChoose(kHGLProfile3_2Core, 24, 8, 0).get());
    HGLContextLock lock{glContext};
    HBRef<ZDRRendererContext> context = ZDRRendererContextCreateWithGLContext(glContext);
    GLuint names[2];

    Fixture() { glGenFramebuffers(2, names); }

    // Needs the fixture's lock, as it calls GL directly. Each call links a new program from the
    // same source, so two calls give two different names to switch between.
    GLuint makeProgram()
    {
        const char* text = "#version 150\nin vec4 p; void main() { gl_Position = p; }";
        GLuint shader = glCreateShader(GL_VERTEX_SHADER), program = glCreateProgram();
        glShaderSource(shader, 1, &text, nullptr);
        glCompileShader(shader);
        glAttachShader(program, shader);
        glLinkProgram(program);
        return program;
    }
};

} // namespace

static void bindFramebuffers(benchmark::State& state)
{
    Fixture fixture;
    HBRef<ZDRFramebuffer> records[] = {ZDRFramebufferCreate(), ZDRFramebufferCreate()};
    for (int i = 0; i < 2; i++)
        ZDRFramebufferSetFBO(records[i], fixture.names[i]);
    // Bound once before the loop, so that each unbind has an outer framebuffer to go back to. The
    // bare twin spells that return out by binding names[0].
    ZDRRendererContextBindFramebuffer(fixture.context, records[0]);
    for (auto _ : state) {
        ZDRRendererContextBindFramebuffer(fixture.context, records[1]);
        ZDRRendererContextUnbindFramebuffer(fixture.context);
    }
    // Runs while the fixture, declared first, still holds the context.
    for (auto& record : records)
        ZDRFramebufferCleanup(record);
}
BENCHMARK(bindFramebuffers);

static void bindFramebuffersBare(benchmark::State& state)
{
    Fixture fixture;
    for (auto _ : state) {
        // Two changes a pass, and the pass ends on names[0], so the first call of the next pass is
        // a change again.
        glBindFramebuffer(GL_FRAMEBUFFER, fixture.names[1]);
        glBindFramebuffer(GL_FRAMEBUFFER, fixture.names[0]);
    }
}
BENCHMARK(bindFramebuffersBare);

static void bindPrograms(benchmark::State& state)
{
    Fixture fixture;
    auto a = ZDRFXGLSLProgramObjectCreateWithProgramID(fixture.makeProgram());
    auto b = ZDRFXGLSLProgramObjectCreateWithProgramID(fixture.makeProgram());
    for (auto _ : state) {
        // The two programs alternate, so each call asks for a program other than the current one.
        // Binding one program again and again would not measure a switch.
        ZDRRendererContextBindProgramObject(fixture.context, a);
        ZDRRendererContextBindProgramObject(fixture.context, b);
    }
}
BENCHMARK(bindPrograms);

static void bindProgramsBare(benchmark::State& state)
{
    Fixture fixture;
    GLuint a = fixture.makeProgram(), b = fixture.makeProgram();
    for (auto _ : state) {
        glUseProgram(a);
        glUseProgram(b);
    }
}
BENCHMARK(bindProgramsBare);

// Meshes of one triangle, each with buffers of its own.

static constexpr int kMeshCount = 10'000;

namespace {

// The base is built first, so the GL context is there and locked when the manager is fetched for
// it.
struct MeshFixture : Fixture {
    HBRef<ZDRResourceManager> manager =
        ZDRResourceManagerRegistryGetResourceManagerForContext(glContext, true);
    std::vector<std::pair<HBRef<ZDRMesh>, HBRef<ZDRMeshElement>>> meshes;
    GLuint target = 0, renderbuffer = 0;

    MeshFixture()
    {
        // Comes before the first draw, which passes this manager and context together. The
        // destructor undoes it while both are still alive, since its body runs before members and
        // base are released.
        ZDRResourceManagerInstallRendererContext(manager, context);
        const float positions[] = {0, 0, 0, .1f, 0, 0, 0, .1f, 0};
        // Nine floats, 36 bytes, make three vertices of three components. All mesh sources are
        // created from this one data object, but each mesh gets a source of its own.
        auto data = HBDataCreate(positions, sizeof positions);
        for (int i = 0; i < kMeshCount; i++) {
            auto mesh = ZDRMeshCreate();
            ZDRMeshAddSource(mesh,
                ZDRMeshSourceCreate(data, kZDRMeshSemanticVertex, 3, 3, kHBNumberTypeFloat).get());
            const uint32_t indexes[] = {0, 1, 2};
            // The bare loop reads the element buffers as GL_UNSIGNED_SHORT, so the index size
            // asked for here, 2, and the type there have to agree.
            auto element = ZDRMeshElementCreateWithIndexes(kZDRMeshElementTriangles, indexes, 2);
            ZDRMeshAppendElement(mesh, element);
            meshes.push_back({mesh, element});
        }
        // An offscreen colour target gives the draws a complete framebuffer to land in. At 16 × 16
        // pixels, filling it weighs little against the 10,000 draws of a pass.
        glGenFramebuffers(1, &target);
        glBindFramebuffer(GL_FRAMEBUFFER, target);
        glGenRenderbuffers(1, &renderbuffer);
        glBindRenderbuffer(GL_RENDERBUFFER, renderbuffer);
        glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, 16, 16);
        glFramebufferRenderbuffer(
            GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, renderbuffer);
        glViewport(0, 0, 16, 16);
        // Stays in use for every draw that follows, as neither draw() nor the bare loop chooses a
        // program.
        glUseProgram(makeProgram());
        // A first pass outside the timing, so that the timed ones find the meshes already drawn
        // once. drawMeshesBare relies on it too, for it looks up the vertex array of each mesh
        // right after construction.
        draw();
    }
    ~MeshFixture() { ZDRResourceManagerUninstallRendererContext(manager, context); }

    void draw()
    {
        for (auto& [mesh, element] : meshes) {
            ZDRRendererContextBindMesh(context, manager, mesh);
            ZDRRendererContextBindMeshElement(context, manager, element);
            ZDRRendererContextRenderResidentMeshElement(context, element);
        }
    }
};

} // namespace

static void drawMeshes(benchmark::State& state)
{
    MeshFixture fixture;
    for (auto _ : state) {
        fixture.draw();
        // Waits until the GPU has done the pass, so that queued draws are counted in the pass that
        // issued them.
        glFinish();
    }
}
BENCHMARK(drawMeshes);

static void drawMeshesBare(benchmark::State& state)
{
    MeshFixture fixture;
    std::vector<std::pair<GLuint, GLuint>> names;
    // The names are gathered before the loop, so that only GL calls are timed. Both versions draw
    // the very same vertex arrays and element buffers.
    for (auto& [mesh, element] : fixture.meshes)
        names.push_back({fixture.context->vertexArrays.get(mesh.get()).name,
            GLuint(
                ZDRResourceManagerMakeMeshElementResident(fixture.manager, element, fixture.context)
                    ->name)});
    for (auto _ : state) {
        for (auto [array, buffer] : names) {
            // The vertex array goes first because the element buffer binding is part of its state:
            // bound the other way round, the buffer would be attached to the previous mesh's
            // array.
            glBindVertexArray(array);
            glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffer);
            glDrawElements(GL_TRIANGLES, 3, GL_UNSIGNED_SHORT, nullptr);
        }
        glFinish();
    }
}
BENCHMARK(drawMeshesBare);

// Textures

static void bindTextures(benchmark::State& state)
{
    Fixture fixture;
    ZDRTextureSampler* samplers[] = {ZDRTextureSamplerGetDefault(), ZDRTextureSamplerNearest()};
    HBRef<ZDRTexture> textures[2];
    for (int i = 0; i < 2; i++)
        textures[i] =
            ZDRRendererContextCreateTextureWithSize(fixture.context, 16, 16, samplers[i], true);
    for (auto _ : state) {
        // Texture i goes to unit i with the sampler it was created with. From the second pass on
        // each unit is asked for the texture it already holds, so this is the cost of binding
        // again, not of switching.
        for (int i = 0; i < 2; i++)
            ZDRRendererContextBindTexture(fixture.context, textures[i], samplers[i], nullptr, i);
    }
    for (auto& texture : textures)
        ZDRRendererContextDeleteTexture(fixture.context, texture);
}
BENCHMARK(bindTextures);

static void bindTexturesBare(benchmark::State& state)
{
    Fixture fixture;
    GLuint textures[2];
    // Names alone will do: the first glBindTexture makes the texture object, and nothing is drawn
    // that would need pixels.
    glGenTextures(2, textures);
    for (auto _ : state) {
        for (GLuint i = 0; i < 2; i++) {
            // glBindTexture acts on the active unit, so the unit is chosen first.
            glActiveTexture(GL_TEXTURE0 + i);
            glBindTexture(GL_TEXTURE_2D, textures[i]);
        }
    }
    glDeleteTextures(2, textures);
}
BENCHMARK(bindTexturesBare);

// A decoded picture with alpha.

static constexpr int64_t kSide = 4096;

static HBRef<HGImage> makePicture()
{
    // 4096 × 4096 pixels of 4 bytes make 67,108,864 bytes, in rows of 16,384.
    std::vector<uint32_t> pixels(size_t(kSide * kSide), 0x80402010);
    return HGImageCreate({kSide, kSide, kSide * 4}, pixels.data(), int64_t(pixels.size() * 4));
}

static void uploadImage(benchmark::State& state)
{
    Fixture fixture;
    auto image = ZDRImageCreateWithHGImage(makePicture().get());
    for (auto _ : state) {
        // The bitmap is prepared with the clock stopped, so that the time is that of the upload
        // and not of decoding.
        state.PauseTiming();
        ZDRImageCacheBitmap(image);
        state.ResumeTiming();
        auto texture = ZDRRendererContextCreateTextureWithImage(
            fixture.context, image, ZDRTextureSamplerGetDefault());
        // Waits for the upload to end before the texture is deleted, so the transfer itself is in
        // the time.
        glFinish();
        ZDRRendererContextDeleteTexture(fixture.context, texture);
    }
}
BENCHMARK(uploadImage)->Unit(benchmark::kMillisecond);

static void uploadImageBare(benchmark::State& state)
{
    Fixture fixture;
    auto picture = makePicture();
    for (auto _ : state) {
        GLuint name = 0;
        // A new texture in each pass, so its storage is allocated each time, as when the context
        // creates one.
        glGenTextures(1, &name);
        glBindTexture(GL_TEXTURE_2D, name);
        // With GL_RGBA this type takes red from the lowest byte of each 32-bit word and alpha from
        // the highest: a word 0x80402010 is read as alpha 0x80 and red 0x10.
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, kSide, kSide, 0, GL_RGBA,
            GL_UNSIGNED_INT_8_8_8_8_REV, picture->bytes());
        glFinish();
        glDeleteTextures(1, &name);
    }
}
BENCHMARK(uploadImageBare)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
