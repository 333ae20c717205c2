// What binding costs beyond the GL calls themselves.

#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"

#include <benchmark/benchmark.h>
#include <epoxy/gl.h>

namespace {

struct Fixture {
    HBRef<HGLContext> glContext =
        HGLContextCreate(HGLPixelFormatChoose(kHGLProfile3_2Core, 24, 8, 0).get());
    HGLContextLock lock{glContext};
    HBRef<ZDRRendererContext> context = ZDRRendererContextCreateWithGLContext(glContext);
    GLuint names[2];

    Fixture() { glGenFramebuffers(2, names); }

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
    ZDRRendererContextBindFramebuffer(fixture.context, records[0]);
    for (auto _ : state) {
        ZDRRendererContextBindFramebuffer(fixture.context, records[1]);
        ZDRRendererContextUnbindFramebuffer(fixture.context);
    }
    for (auto& record : records)
        ZDRFramebufferCleanup(record);
}
BENCHMARK(bindFramebuffers);

static void bindFramebuffersBare(benchmark::State& state)
{
    Fixture fixture;
    for (auto _ : state) {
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

BENCHMARK_MAIN();
