/*
 * Makes a pass that draws the node tree with a program and a material of its own. The material
 * ties the program's symbols to transforms and mesh data by semantics, and the pass gets both as
 * inputs.
 */
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMeshSource.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassNodeTree.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProfile.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"

// The symbol doubles as the parameter's identifier: the profile stores the semantic under it, and
// the shader's binding refers to it by the same name. Both halves are needed to lead from the
// shader to the value.
static void bindSymbol(
    ZDREffectProfile* profile, ZDRFXShader* shader, HBString* symbol, HBString* semantic)
{
    auto parameter = ZDRFXParameterCreate();
    ZDRFXParameterSetSemantic(parameter, semantic);
    ZDREffectProfileSetParameterWithID(profile, symbol, parameter);
    auto binding = ZDRFXBindingCreate();
    ZDRFXBindingSetSymbol(binding, symbol);
    ZDRFXBindingSetParamRef(binding, symbol);
    ZDRFXShaderAppendBinding(shader, binding);
}

static HBRef<ZDRMaterial> makeMaterial(ZDRFXGLSLProgram* program)
{
    auto material = ZDRMaterialCreate();
    auto profile = static_cast<ZDRFXGLSLProfile*>(
        ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, true));
    ZDRFXGLSLProfileSetupSinglePassEffectWithProgram(profile, program);
    // All five symbols are bound in the vertex shader; the fragment shader gets no bindings here.
    ZDRFXShader* shader = ZDRFXGLSLProgramGetShader(program, kZDRFXShaderStageVertex);
    for (auto [symbol, semantic] : {
             std::pair("u_modelViewProjectionTransform"_hb, "kModelViewProjectionTransform"_hb),
             {"u_modelViewTransform"_hb, "kModelViewTransform"_hb},
             {"u_normalTransform"_hb, "kNormalTransform"_hb},
             {"a_position"_hb, kZDRMeshSourceSemanticVertex},
             {"a_normal"_hb, kZDRMeshSourceSemanticNormal},
         })
        bindSymbol(profile, shader, symbol, semantic);
    return material;
}

// Normals point to all sides, so that a colour from 0 to 1 can't hold them.
static int16_t renderBufferStorageTypeForSlot(ZDRFXRenderPass*, HBString* slot)
{
    // Slots other than the first colour slot state no type of their own.
    return slot == kZDRFramebufferColorSlot0Key ? kZDRBaseTypeFloat : kZDRBaseTypeNone;
}

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateDeferredLightingPass()
{
    // A copy, so that the change below doesn't reach other passes that use the shared table.
    ZDRFXRenderPassCallbacks callbacks = kZDRFXRenderPassNodeTreeCallbacks;
    callbacks.renderBufferStorageTypeForSlot = renderBufferStorageTypeForSlot;
    auto pass = ZDRFXRenderPassCreateWithName("Render Normal+Depth"_hb, &callbacks);
    auto program = ZDRFXGLSLProgramCreateWithName("renderDeferredNormDepth"_hb);
    ZDRFXGLSLProgramSetAttributeIndex(program, "a_position"_hb, 0);
    ZDRFXGLSLProgramSetAttributeIndex(program, "a_normal"_hb, 1);
    ZDRFXProgramSetOpaque(program, true);
    ZDRFXRenderPassSetInput(pass, kZDRFXRenderPassProgramKey, program);
    ZDRFXRenderPassSetInput(pass, kZDRFXRenderPassMaterialKey, makeMaterial(program).get());
    return pass;
}
