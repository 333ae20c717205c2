/*
 * Turns a description of a full-screen effect step into a render pass. Creation copies the name
 * and scale and puts two callbacks over those of the copy pass. Set-up then makes the program and
 * registers the uniform indexes, and execution draws one quad, for which the description's
 * setUniforms is handed on.
 */
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassStep.h"

#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"

#include <algorithm>

namespace {

// Both callbacks cast the pass to this type to reach the info, so they work only on passes made as
// a Step.
struct Step : ZDRFXRenderPass {
    const ZDRFXRenderPassStepInfo* info = nullptr;
};

} // namespace

void ZDRFXRenderPassSetupStep(ZDRFXRenderPass* pass, ZDREngineContext*)
{
    const ZDRFXRenderPassStepInfo* info = static_cast<Step*>(pass)->info;
    auto program = ZDRFXGLSLProgramCreateWithName(info->programName);
    ZDRFXRenderPassSetInput(pass, kZDRFXRenderPassProgramKey, program);
    // An unknown program name gives null and is logged already; there is no object to take the
    // indexes.
    if (!program)
        return;
    for (auto [name, index] : info->uniforms)
        ZDRFXGLSLProgramSetUniformIndex(program, name, index);
}

static bool execute(ZDRFXRenderPass* pass, ZDREngineContext* context, double)
{
    const ZDRFXRenderPassStepInfo* info = static_cast<Step*>(pass)->info;
    return ZDRFXRenderPassDrawFullScreenQuad(pass, context,
        info->readsSmoothly ? ZDRTextureSamplerBilinearNoAnisotropy() : nullptr, info->setUniforms);
}

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateStep(const ZDRFXRenderPassStepInfo* info)
{
    auto step = HBCreate<Step>();
    step->info = info;
    step->name = info->name;
    step->scaleFactor = info->scaleFactor;
    // The whole set is copied first; after the two assignments below it would overwrite them.
    step->callbacks = kZDRFXRenderPassCopyCallbacks;
    step->callbacks.setup = ZDRFXRenderPassSetupStep;
    step->callbacks.execute = execute;
    return step;
}

ZDRVector2 ZDRFXRenderPassGetTexelSize(
    const ZDRFXRenderPass* pass, const ZDREngineContext* context, const HBString* input)
{
    const ZDRFXContext* fxContext = ZDREngineContextGetFXContext(context);
    ZDRVector2 size{fxContext->viewportWidth, fxContext->viewportHeight};
    if (auto texture = HBCast<ZDRTexture>(ZDRFXRenderPassGetInput(pass, input)))
        size = {texture->width, texture->height};
    // The floor of 1 prevents a division by zero. 1920 by 1080 gives about 0.00052 and 0.00093.
    return {1 / std::max(1.0, size.x), 1 / std::max(1.0, size.y)};
}
