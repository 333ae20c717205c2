/*
 * Rewrites a generated program so that one instanced call can draw a run of elements.
 * ZDRRunProgramOf makes the variant once and stores it in the original. create turns the uniforms
 * of kVariables that it finds declared into globals filled from a buffer texture, packed without
 * gaps. The bits in values and the texelCount describe that layout, so whoever fills the texture
 * has to follow both.
 */
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRunProgram.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"

constinit HBClass kZDRRunProgramContextClass{
    .name = "ZDRRunProgram",
    .create = HBCreateInstance<ZDRRunProgram>,
};

struct Variable {
    std::string_view type, name;
    int32_t texelCount = 1;
};
static constexpr Variable kVariables[kZDRRunValueCount] = {
    {"mat4", "u_modelViewProjectionTransform", 4},
    {"mat4", "u_modelViewTransform", 4},
    {"mat4", "u_normalTransform", 3},
    {"float", "u_orientationPreserved"},
    {"vec4", "u_emissionColor"},
    {"vec4", "u_ambientColor"},
    {"vec4", "u_diffuseColor"},
    {"vec4", "u_specularColor"},
    {"vec4", "u_reflectiveColor"},
    {"vec4", "u_transparentColor"},
    {"vec4", "u_multiplyColor"},
};

// False when the text doesn't declare the uniform.
static bool replaceUniform(std::string& text, const Variable& variable, std::string_view qualifier)
{
    // The spelling must match blank for blank. Stage::finish in ZDRUberShader.cpp writes its
    // uniforms in this form; one that is declared differently stays a uniform and takes no texels.
    size_t at = text.find(HBFormat("uniform %s %s;", variable.type, variable.name));
    if (at == text.npos)
        return false;
    text.replace(at, std::string_view("uniform ").size(), qualifier);
    return true;
}

static std::string makeAssignment(const Variable& variable, int32_t firstTexel)
{
    std::string texels;
    for (int32_t i = 0; i < variable.texelCount; i++)
        texels += HBFormat("%stexelFetch(u_run, _element + %d)", i ? ", " : "", firstTexel + i);
    // Only three columns are stored, so the last one is supplied as a constant to complete the
    // mat4.
    if (variable.texelCount == 3)
        texels += ", vec4(0.0, 0.0, 0.0, 1.0)";
    // A float has a texel to itself and is read from x. With firstTexel 11 the value is
    // (texelFetch(u_run, _element + 11)).x.
    return HBFormat("    %s = %s(%s)%s;\n", variable.name, variable.texelCount > 1 ? "mat4" : "",
        texels, variable.type == "float" ? ".x" : "");
}

// Matrices are for the vertices alone. The other values are handed on to the pixels.
static HBRef<ZDRRunProgram> create(
    const ZDRFXGLSLProgram* original, ZDRRendererContextProfile profile)
{
    std::string vertices(original->shaders[kZDRFXShaderStageVertex]->source->text());
    std::string pixels(original->shaders[kZDRFXShaderStageFragment]->source->text());
    std::string declarations = "uniform samplerBuffer u_run;\nuniform int u_runStart;\n";
    std::string assignments;
    auto result = HBCreate<ZDRRunProgram>();
    for (int32_t i = 0; i < kZDRRunValueCount; i++) {
        const Variable& variable = kVariables[i];
        bool isMatrix = i < kZDRRunOrientation;
        if (!replaceUniform(isMatrix ? vertices : pixels, variable, isMatrix ? "" : "flat in "))
            continue;
        if (!isMatrix)
            declarations += HBFormat("flat out %s %s;\n", variable.type, variable.name);
        // texelCount is still the sum of the values before this one, which is its offset, so it
        // may grow only afterwards. With just the model-view-projection matrix and the diffuse
        // colour, they start at 0 and 4, and an element has 5 texels.
        assignments += makeAssignment(variable, result->texelCount);
        result->values |= 1u << i;
        result->texelCount += variable.texelCount;
    }
    // The original main becomes _main, and the new one fills the globals before it calls it. With
    // 5 texels, u_runStart 10 and instance 2, _element is 60.
    vertices = declarations + "#define main _main\n" + vertices
        + HBFormat("\n#undef main\nvoid main()\n{\n"
                   "    int _element = (u_runStart + gl_InstanceID) * %d;\n%s    _main();\n}\n",
            result->texelCount, assignments);

    // The header that others get in this profile names an older version.
    bool isLegacy = profile == kZDRProfileLegacy;
    const char* header = isLegacy ? "#version 150 compatibility\n" : "";
    result->program = ZDRFXGLSLProgramCreateWithSources(
        HBStringCreate(header + vertices).get(), HBStringCreate(header + pixels).get());
    result->program->hasStandIn = false;
    ZDRFXProgramSetClientProgram(result->program, isLegacy);
    ZDRFXProgramSetProfile(result->program, original->profile);
    ZDRFXGLSLProgramSetUniformDictionary(result->program, original->uniformIndexes);
    return result;
}

ZDRRunProgram* ZDRRunProgramOf(ZDRFXGLSLProgram* program, ZDRRendererContextProfile profile)
{
    // Later calls get the stored variant whatever profile they pass.
    if (!program->runProgram)
        program->runProgram = create(program, profile);
    return static_cast<ZDRRunProgram*>(program->runProgram.get());
}
