/*
 * Averages a run of pictures. Each execution adds its input to a float framebuffer and then draws
 * that sum divided by the number of pictures so far; the first of a run replaces the old sum.
 * Setup makes the two drawing steps and reshape makes the sum, so both must come before the first
 * execution. An input can hold back the drawing of the mean, which can also be shown separately,
 * without adding a picture.
 */
#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassAccumInternal.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassCopy.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <epoxy/gl.h>

static HBRef<ZDRFXRenderPass> makeStep(ZDREngineContext* context, HBString* programName)
{
    auto step = ZDRFXRenderPassCreateWithName(nullptr, &kZDRFXRenderPassCopyCallbacks);
    ZDRFXRenderPassSetInput(step, kZDRFXRenderPassProgramNameKey, programName);
    ZDRFXRenderPassSetup(step, context);
    return step;
}

static void setup(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    auto accum = static_cast<ZDRFXRenderPassAccum*>(pass);
    accum->copy = makeStep(context, nullptr);
    accum->multiply = makeStep(context, "MultTexture2D_float"_hb);
}

void ZDRFXJitteringCleanupFBOCache(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    auto accum = static_cast<ZDRFXRenderPassAccum*>(pass);
    ZDRRendererContext* renderer = ZDREngineContextGetRendererContext(context);
    ZDRRendererContextDropFramebuffer(renderer, accum->parkedFramebuffer);
    ZDRRendererContextDropFramebuffer(renderer, accum->parkedMultisampleFramebuffer);
}

static void cleanup(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    // Leaves the two steps alone: reshape calls this as well and doesn't make them anew.
    ZDRRendererContextDropFramebuffer(
        ZDREngineContextGetRendererContext(context), static_cast<ZDRFXRenderPassAccum*>(pass)->sum);
    ZDRFXJitteringCleanupFBOCache(pass, context);
}

static void reshape(ZDRFXRenderPass* pass, ZDREngineContext* context, const ZDRVector2& size)
{
    cleanup(pass, context);
    ZDRRendererContext* renderer = ZDREngineContextGetRendererContext(context);
    // Float, because sums exceed 1: eight white pictures add up to 8, which eight bits a component
    // would cut off at 1.
    auto sum = ZDRFramebufferCreateWithSize(size, kZDRBaseTypeFloat);
    ZDRRendererContextSetupFramebuffer(renderer, sum);
    // New storage has undefined contents, and the mean may be asked for before a picture has been
    // added.
    ZDRRendererContextBindFramebuffer(renderer, sum);
    ZDRRendererContextClearFramebuffer(renderer);
    ZDRRendererContextUnbindFramebuffer(renderer);
    static_cast<ZDRFXRenderPassAccum*>(pass)->sum = sum;
}

static ZDRTexture* sumOf(const ZDRFXRenderPassAccum* pass)
{
    // Null until the first reshape, which execute and drawMean both check.
    return pass->sum ? ZDRFramebufferGetTextureWithSlot(pass->sum, kZDRFramebufferColorSlot0Key)
                     : nullptr;
}

static void runStep(
    ZDRFXRenderPass* step, ZDREngineContext* context, HBObject* picture, double time)
{
    ZDRFXRenderPassSetInput(step, kZDRFramebufferColorSlot0Key, picture);
    ZDRFXRenderPassExecute(step, context, time);
}

// False, after an error log, when there is no sum.
static bool drawMean(
    const ZDRFXRenderPassAccum* pass, ZDREngineContext* context, int frameCount, double time)
{
    ZDRTexture* sum = sumOf(pass);
    if (!sum) {
        ZDRLogErr("error in pass accum execute - no target input");
        return false;
    }
    // After four pictures the factor is 0.25. A count of 0, which
    // ZDRFXRenderAccumPassUpdateFramebuffer can pass, is taken as 1 so that nothing is divided by
    // zero.
    ZDRFXRenderPassSetInput(pass->multiply, kZDRFXRenderPassCombineFactor,
        HBNumberCreate(1.0f / float(std::max(frameCount, 1))).get());
    runStep(pass->multiply, context, sum, time);
    return true;
}

static bool execute(ZDRFXRenderPass* pass, ZDREngineContext* context, double time)
{
    auto accum = static_cast<ZDRFXRenderPassAccum*>(pass);
    // The iteration starts at 0, so at iteration 3 this picture is the fourth.
    int frameCount = ZDREngineContextGetFXContext(context)->jitterIteration + 1;
    HBObject* picture = ZDRFXRenderPassGetInput(pass, kZDRFramebufferColorSlot0Key);
    if (!picture) {
        ZDRLogErr("error in pass accum execute - no color input");
        return false;
    }
    // Checked before anything is bound or blending is changed, so a failure leaves nothing to
    // restore.
    if (!sumOf(accum)) {
        ZDRLogErr("error in pass accum execute - no target input");
        return false;
    }
    ZDRRendererContext* rendererContext = ZDREngineContextGetRendererContext(context);
    ZDRRendererContextBindFramebuffer(rendererContext, accum->sum);
    // Blending is set through GL directly here, so the values found are read first and put back
    // after the copy.
    GLboolean blends = glIsEnabled(GL_BLEND);
    GLint factors[4];
    const GLenum names[] = {
        GL_BLEND_SRC_RGB, GL_BLEND_DST_RGB, GL_BLEND_SRC_ALPHA, GL_BLEND_DST_ALPHA};
    for (int i = 0; i < 4; i++)
        glGetIntegerv(names[i], &factors[i]);
    // One and one add the picture to the sum. For the first picture blending is off, and the copy
    // overwrites what is left of the last run, so no clear is needed between runs.
    glBlendFunc(GL_ONE, GL_ONE);
    (frameCount == 1 ? glDisable : glEnable)(GL_BLEND);
    runStep(accum->copy, context, picture, time);
    glBlendFuncSeparate(
        GLenum(factors[0]), GLenum(factors[1]), GLenum(factors[2]), GLenum(factors[3]));
    (blends ? glEnable : glDisable)(GL_BLEND);
    // Has to come before drawMean, which reads the sum as a texture; GL leaves it undefined to
    // draw into a texture while sampling it.
    ZDRRendererContextUnbindFramebuffer(rendererContext);
    // When the output is to be skipped, the picture has still been added and the pass counts as
    // done.
    return HBIsTrue(ZDRFXRenderPassGetInput(pass, kZDRFXJitteringSkipUpdateOutput))
        || drawMean(accum, context, frameCount, time);
}

void ZDRFXRenderAccumPassUpdateFramebuffer(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    // No other mesh has been drawn since the last frame, whose bindings have gone.
    ZDRRendererContextBindReset(
        ZDREngineContextGetRendererContext(context), ZDREngineContextGetResourceManager(context));
    drawMean(static_cast<ZDRFXRenderPassAccum*>(pass), context,
        ZDREngineContextGetFXContext(context)->jitterIteration, 0);
}

static HBRef<HBArray> copyRequiredOutputTargetSlots(ZDRFXRenderPass*)
{
    return HBArrayCreate({kZDRFramebufferColorSlot0Key});
}

static constexpr ZDRFXRenderPassCallbacks kZDRFXRenderPassAccumCallbacks{
    .execute = execute,
    .setup = setup,
    .reshape = reshape,
    .cleanup = cleanup,
    .copyRequiredOutputTargetSlots = copyRequiredOutputTargetSlots,
};

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateAccumPass(ZDRFXRenderGraph*)
{
    auto pass = HBCreate<ZDRFXRenderPassAccum>();
    pass->name = "Accum"_hb;
    pass->callbacks = kZDRFXRenderPassAccumCallbacks;
    return pass;
}
