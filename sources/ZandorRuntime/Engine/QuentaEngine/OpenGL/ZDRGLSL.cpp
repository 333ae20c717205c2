/*
 * Turns GLSL texts into a linked GL program, and prints what a linked program uses. Each stage is
 * compiled by itself, with the profile's header put before its text, and is attached only when it
 * compiled. The program is linked once the stages given have all succeeded. Whatever fails leaves
 * numbered sources and GL's logs in the caller's error string, and the half-made program is
 * deleted. The calls go to the current GL context, which the caller has locked.
 */
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRGLSL.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextInternal.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRUtils.h"

#include <cassert>
#include <epoxy/gl.h>

// The texts are written the GLSL 1.20 way. For core, macros turn the old words into new ones:
// `varying` is an output of the vertex stage but an input of the fragment stage, so each stage
// needs a header of its own. GLSL wants `#version` before all else, so a text that gets a header
// brings no such line itself.
static const char* headerOf(ZDRRendererContextProfile profile, GLenum stage)
{
    if (profile == kZDRProfileLegacy)
        return "#version 120\n";
    return stage == GL_VERTEX_SHADER ? "#version 150\n"
                                       "#define attribute in\n"
                                       "#define varying out\n"
                                     : "#version 150\n"
                                       "#define varying in\n"
                                       "#define gl_FragColor FragColor\n"
                                       "#define texture2D texture\n"
                                       "out vec4 FragColor;\n";
}

// At most 1000 characters, and a line end.
template <class GetLog>
static void appendLog(HBMutableString* errorString, GetLog getLog, GLuint name)
{
    // The link failure below calls this without a check, so null has to be accepted here.
    if (!errorString)
        return;
    char log[1000];
    GLsizei length = 0;
    // GL ends the log with a zero that the length leaves out, so at most 999 characters of it
    // arrive. A log that is empty adds just the line end.
    getLog(name, GLsizei(sizeof log), &length, log);
    errorString->append(std::string_view(log, size_t(length)));
    errorString->append("\n");
}

// With the numbers that GL's complaints name.
static void appendLines(HBMutableString* errorString, const std::string& text)
{
    int number = 0;
    // The text includes the header, as GL counts it too. The first line of the caller's own source
    // is thus number 2 in legacy, and in core 4 for a vertex text and 6 for a fragment text.
    for (std::string_view line : HBSplit(text, "\n"))
        errorString->append(HBFormat("%d: %s\n", ++number, line));
}

static bool compileAndAttachShader(ZDRRendererContext* context, const HBString* source,
    GLenum stage, GLuint program, bool passUnchanged, HBMutableString* errorString)
{
    GLuint shader = glCreateShader(stage);
    if (!shader)
        return false;
    auto text = ZDRCreateCStringFromString(source);
    // This failure goes to the log alone; the error string gets nothing.
    if (!text) {
        ZDRLogErr("Cannot compile empty shader %@", source);
        glDeleteShader(shader);
        return false;
    }
    // The header goes into the copy, so the listing after a failure shows just what GL compiled.
    if (!passUnchanged)
        text->insert(0, headerOf(context->profile, stage));
    const char* start = text->c_str();
    glShaderSource(shader, 1, &start, nullptr);
    glCompileShader(shader);

    GLint compiled = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &compiled);
    if (compiled) {
        glAttachShader(program, shader);
    } else if (errorString) {
        appendLines(errorString, *text);
        appendLog(errorString, glGetShaderInfoLog, shader);
    }
    glDeleteShader(shader); // GL keeps it while it is attached
    return compiled;
}

uint32_t ZDRCreateProgramObject(ZDRRendererContext* context, const HBString* vertexSource,
    const HBString* fragmentSource, bool passUnchanged, HBMutableString* errorString)
{
    assert(ZDRRendererContextIsLocked(context));
    GLuint program = glCreateProgram();
    // Counted before the outcome is known; the failure path below takes it back.
    ZDRRendererContextCountAlive(context, &ZDRRendererContextStats::prgCount, 1);
    // A stage without a text counts as compiled.
    bool compiled = !vertexSource
        || compileAndAttachShader(
            context, vertexSource, GL_VERTEX_SHADER, program, passUnchanged, errorString);
    if (fragmentSource) {
        // `&=` calls the function even when the vertex stage has failed, so one attempt reports
        // the errors of both stages. With `&&` the second would stay hidden until the first is
        // mended.
        compiled &= compileAndAttachShader(
            context, fragmentSource, GL_FRAGMENT_SHADER, program, passUnchanged, errorString);
    }
    if (compiled)
        glLinkProgram(program);

    // A program that was never linked answers false as well, so failed compiling and failed
    // linking share the cleanup below.
    GLint linked = 0;
    glGetProgramiv(program, GL_LINK_STATUS, &linked);
    if (linked)
        return program;
    appendLog(errorString, glGetProgramInfoLog, program);
    // This also frees a shader that did compile: it was marked for deletion and lived on only by
    // being attached.
    glDeleteProgram(program);
    ZDRRendererContextCountAlive(context, &ZDRRendererContextStats::prgCount, -1);
    return 0;
}

const char* ZDRGLSLGetTypeName(uint32_t glType)
{
    static constexpr struct {
        GLenum type;
        const char* name;
    } names[] = {
        {GL_INT, "int"},
        {GL_FLOAT, "float"},
        {GL_FLOAT_VEC2, "vec2"},
        {GL_FLOAT_VEC3, "vec3"},
        {GL_FLOAT_VEC4, "vec4"},
        {GL_INT_VEC2, "ivec2"},
        {GL_INT_VEC3, "ivec3"},
        {GL_INT_VEC4, "ivec4"},
        {GL_FLOAT_MAT3, "mat3"},
        {GL_FLOAT_MAT4, "mat4"},
        {GL_SAMPLER_2D, "sampler2D"},
        {GL_SAMPLER_3D, "sampler3D"},
        {GL_SAMPLER_CUBE, "samplerCube"},
    };
    for (auto& entry : names) {
        if (entry.type == glType)
            return entry.name;
    }
    return "unknown";
}

void ZDRGLSLIntrospectProgramObject(ZDRRendererContext*, uint32_t program)
{
    char name[32];
    GLsizei length = 0;
    GLint count = 0, size = 0;
    GLenum type = 0;
    glGetProgramiv(program, GL_ACTIVE_UNIFORMS, &count);
    HBPrint("Active uniforms %d\n", count);
    for (GLint i = 0; i < count; i++) {
        // The number printed is the place in GL's list of active uniforms, not the location. The
        // size counts array elements, so it is 1 for a plain uniform; the length is that of the
        // name.
        glGetActiveUniform(program, GLuint(i), sizeof name, &length, &size, &type, name);
        HBPrint("u_%d %s %s (%d, %d)\n", i, ZDRGLSLGetTypeName(type), name, size, length);
    }
    glGetProgramiv(program, GL_ACTIVE_ATTRIBUTES, &count);
    HBPrint("Active attributes %d\n", count);
    for (GLint i = 0; i < count; i++) {
        glGetActiveAttrib(program, GLuint(i), sizeof name, &length, &size, &type, name);
        // The number in brackets is the location that a vertex array uses. It is -1 for built-in
        // attributes such as `gl_Vertex`.
        HBPrint("a_%d[%d] %s %s (%d, %d)\n", i, glGetAttribLocation(program, name),
            ZDRGLSLGetTypeName(type), name, size, length);
    }
}
