/*
 * Keeps the GLSL texts inside the binary and makes programs from them. A program name leads to a
 * vertex and a fragment file through a fixed list; the ending of the stage is appended, and the
 * result is looked up in a table of texts that is filled at its first use. A missing stage is
 * logged first, then the program that needed it. The strings returned belong to that table, so
 * callers don't own them.
 */
#include "ZandorRuntime/Engine/FX/shaders/ZDRShaderTexts.h"

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

struct Text {
    std::string_view name, text;
};
static constexpr Text kTexts[] = {
#include "ZDRShaderTexts.inc" // made by the build
};

using Texts = HBTable<std::string_view, HBRef<HBString>>;

static const Texts* makeTexts()
{
    // Not deleted anywhere, so the strings handed out stay valid until the process ends, even
    // while static objects are being destroyed.
    auto texts = new Texts;
    for (const Text& text : kTexts)
        texts->set(text.name, HBStringCreate(text.text));
    return texts;
}

static HBString* textOfFile(std::string_view name)
{
    // The language runs this initialisation once, also when several threads arrive together.
    // Afterwards the table is only read, so lookups need no lock.
    static const Texts* texts = makeTexts();
    auto text = texts->find(name);
    return text ? text->get() : nullptr;
}

HBString* ZDRGetTextResourceWithName(const HBString* name)
{
    HBString* text = textOfFile(name->text());
    if (!text)
        ZDRLogErr("can't find text resource named %@", name);
    return text;
}

// Built-in programs

struct BuiltInProgram {
    std::string_view name, vertex, fragment; // the files without their ending
};

// "Debug" thus reads "Debug.vertex.glsl" and "Debug.fragment.glsl".
static constexpr BuiltInProgram programOf(std::string_view name)
{
    return {name, name, name};
}
// For what samples over the whole viewport.
static constexpr BuiltInProgram copyProgram(
    std::string_view name, std::string_view fragment = "CopyTexture2D")
{
    return {name, "CopyTexture2D", fragment};
}

// "GaussianBlur" pairs "CopyTexture2D.vertex.glsl" with its own "GaussianBlur.fragment.glsl".
static constexpr BuiltInProgram effectProgram(std::string_view name)
{
    return copyProgram(name, name);
}

// The search takes the first match, so a name must not occur twice. An entry made by copyProgram
// with one argument has the same two sources as "CopyTexture2D".
static constexpr BuiltInProgram kBuiltInPrograms[] = {
    programOf("UberShader"),
    programOf("ZDRDefaultProgram"),
    programOf("Debug"),
    programOf("EnvMapCube"),
    programOf("EnvMap2D"),
    programOf("HFFilterComposite"),
    programOf("renderDeferredNormDepth"),
    copyProgram("CopyTexture2D"),
    effectProgram("Add2Texture2D"),
    effectProgram("Mult2Texture2D"),
    effectProgram("MultTexture2D_float"),
    effectProgram("GaussianBlur"),
    effectProgram("GaussianBlurAlpha"),
    effectProgram("ColorInvert"),
    effectProgram("FilterColor"),
    effectProgram("BlurHorz"),
    effectProgram("BlurVert"),
    effectProgram("screenMotionBlur"),
    effectProgram("SSAOdepthOnly"),
    effectProgram("spotShadow"),
    effectProgram("dof-DownSample4x"),
    effectProgram("dof-GenerateNearCoc"),
    effectProgram("dof-ComputeNearCoc"),
    effectProgram("dof-Blur5x5"),
    effectProgram("dof-Resolve"),
    effectProgram("SMAAEdgeDetection"),
    effectProgram("SMAABlendingWeightCalculation"),
    effectProgram("SMAANeighborhoodBlending"),
    effectProgram("SMAAResolve"),
    // Names that applications may know; no pass of the engine draws with them.
    copyProgram("shadowBlurPass1"),
    copyProgram("shadowBlurPass2"),
    copyProgram("IncrementalAverage"),
    copyProgram("renderNormals"),
    copyProgram("weightedBlur"),
    copyProgram("dofBlur"),
    copyProgram("renderSSAONormDepth"),
    copyProgram("dofResolve"),
    copyProgram("SSAOBlur"),
    copyProgram("WarmupTexture"),
    copyProgram("dofCocBlur"),
    copyProgram("Twirl"),
    copyProgram("dof-ComputeCoc"),
    copyProgram("dof-MaskColor"),
    copyProgram("dofComputeCoc"),
    copyProgram("dof"),
    copyProgram("SSAO"),
};

// The pointer to member chooses the vertex or the fragment file, so one loop serves both stages.
// Null means an unknown program or a file without a text; the callers log it.
static HBString* sourceOf(
    const HBString* name, std::string_view BuiltInProgram::*file, std::string_view stage)
{
    for (const BuiltInProgram& program : kBuiltInPrograms) {
        if (program.name == name->text())
            return textOfFile(std::string(program.*file).append(stage));
    }
    return nullptr;
}

HBString* ZDRFXGLSLProgramGetVertexShaderSourceWithName(const HBString* name)
{
    HBString* source = sourceOf(name, &BuiltInProgram::vertex, ".vertex.glsl");
    if (!source)
        ZDRLogErr("can't find vertex source named %@", name);
    return source;
}

HBString* ZDRFXGLSLProgramGetFragmentShaderSourceWithName(const HBString* name)
{
    HBString* source = sourceOf(name, &BuiltInProgram::fragment, ".fragment.glsl");
    if (!source)
        ZDRLogErr("can't find fragment source named %@", name);
    return source;
}

HBRef<ZDRFXGLSLProgram> ZDRFXGLSLProgramCreateWithName(const HBString* name)
{
    // Both stages are fetched before the check, so a program that lacks both logs each of them.
    HBString* vertex = ZDRFXGLSLProgramGetVertexShaderSourceWithName(name);
    HBString* fragment = ZDRFXGLSLProgramGetFragmentShaderSourceWithName(name);
    if (vertex && fragment)
        return ZDRFXGLSLProgramCreateWithSources(vertex, fragment);
    ZDRLogErr("can't find program named %@", name);
    return nullptr;
}

ZDRFXGLSLProgram* ZDRFXGLSLProgramGetDefaultProgram()
{
    // Made at the first call and then kept. leak() gives up the reference without releasing it, so
    // callers get a pointer that they must not release.
    static ZDRFXGLSLProgram* program = [] {
        auto program = ZDRFXGLSLProgramCreateWithName("ZDRDefaultProgram"_hb);
        ZDRFXGLSLProgramSetUniformIndex(program, "u_modelViewProjectionTransform"_hb, 6);
        return program.leak();
    }();
    return program;
}
