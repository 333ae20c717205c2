#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassCopy.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <epoxy/gl.h>

// Frames of a still picture are added up in one buffer, by blending, and what is shown is their
// mean. What the pass works with is kept in its inputs.
static constexpr HBString* kMultiplyStep = "multiplyStep"_hb;
static constexpr HBString* kSimpleCopy = "simpleCopy"_hb;
static constexpr HBString* kBuffer = "framebufferA"_hb;
// Those of the plain picture, while the producer draws shifted ones.
static constexpr HBString* kCaches[] = {"fbo_cache"_hb, "fbo_ms_cache"_hb};

static HBRef<ZDRFXRenderPass> makeStep(ZDREngineContext* context, HBString* programName)
{
    auto step = ZDRFXRenderPassCreateWithName(nullptr, &kZDRFXRenderPassCopyCallbacks);
    ZDRFXRenderPassSetInput(step, kZDRFXRenderPassProgramNameKey, programName);
    ZDRFXRenderPassSetup(step, context);
    return step;
}

static void setup(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    ZDRFXRenderPassSetInput(pass, kMultiplyStep, makeStep(context, "MultTexture2D_float"_hb).get());
    ZDRFXRenderPassSetInput(pass, kSimpleCopy, makeStep(context, nullptr).get());
}

static void deleteFramebuffers(
    ZDRFXRenderPass* pass, ZDREngineContext* context, std::initializer_list<HBString*> keys)
{
    for (HBString* key : keys) {
        if (auto framebuffer = HBCast<ZDRFramebuffer>(ZDRFXRenderPassGetInput(pass, key)))
            ZDRRendererContextDeleteFramebuffer(
                ZDREngineContextGetRendererContext(context), framebuffer);
        ZDRFXRenderPassSetInput(pass, key, nullptr);
    }
}

void ZDRFXJitteringCleanupFBOCache(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    deleteFramebuffers(pass, context, {kCaches[0], kCaches[1]});
}

static void cleanup(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    deleteFramebuffers(pass, context, {kBuffer});
    ZDRFXJitteringCleanupFBOCache(pass, context);
}

static HBRef<ZDRFramebuffer> makeBuffer(ZDREngineContext* context, const ZDRVector2& size)
{
    ZDRRendererContext* rendererContext = ZDREngineContextGetRendererContext(context);
    auto framebuffer = ZDRFramebufferCreate();
    ZDRFramebufferSetSize(framebuffer, size.x, size.y);
    ZDRFramebufferAddRenderTarget(framebuffer, kZDRFramebufferColorSlot0Key,
        ZDRRenderTargetCreate(kZDRRenderBufferTypeColor, kZDRBaseTypeFloat, true).get());
    ZDRRendererContextSetupFramebuffer(rendererContext, framebuffer);
    ZDRRendererContextBindFramebuffer(rendererContext, framebuffer);
    GLfloat color[4];
    glGetFloatv(GL_COLOR_CLEAR_VALUE, color);
    glClearColor(0, 0, 0, 0);
    glClear(GL_COLOR_BUFFER_BIT);
    glClearColor(color[0], color[1], color[2], color[3]);
    ZDRRendererContextUnbindFramebuffer(rendererContext);
    return framebuffer;
}

static void reshape(ZDRFXRenderPass* pass, ZDREngineContext* context, const ZDRVector2& size)
{
    cleanup(pass, context);
    ZDRFXRenderPassSetInput(pass, kBuffer, makeBuffer(context, size).get());
}

static ZDRFramebuffer* bufferOf(const ZDRFXRenderPass* pass)
{
    return HBCast<ZDRFramebuffer>(ZDRFXRenderPassGetInput(pass, kBuffer));
}

static ZDRTexture* sumOf(const ZDRFXRenderPass* pass)
{
    ZDRFramebuffer* framebuffer = bufferOf(pass);
    return framebuffer ? ZDRFramebufferGetTextureWithSlot(framebuffer, kZDRFramebufferColorSlot0Key)
                       : nullptr;
}

static void runStep(
    ZDRFXRenderPass* step, ZDREngineContext* context, HBObject* picture, double time)
{
    ZDRFXRenderPassSetInput(step, kZDRFramebufferColorSlot0Key, picture);
    ZDRFXRenderPassExecute(step, context, time);
}

static ZDRFXRenderPass* stepOf(const ZDRFXRenderPass* pass, const HBString* key)
{
    return static_cast<ZDRFXRenderPass*>(ZDRFXRenderPassGetInput(pass, key));
}

// False, after an error log, when there is no sum.
static bool drawMean(ZDRFXRenderPass* pass, ZDREngineContext* context, int frameCount, double time)
{
    ZDRTexture* sum = sumOf(pass);
    if (!sum) {
        ZDRLogErr("error in pass accum execute - no target input");
        return false;
    }
    ZDRFXRenderPass* multiply = stepOf(pass, kMultiplyStep);
    ZDRFXRenderPassSetInput(multiply, kZDRFXRenderPassCombineFactor,
        HBNumberCreate(1.0f / float(std::max(frameCount, 1))).get());
    runStep(multiply, context, sum, time);
    return true;
}

static bool execute(ZDRFXRenderPass* pass, ZDREngineContext* context, double time)
{
    int frameCount = ZDREngineContextGetFXContext(context)->jitterIteration + 1;
    HBObject* picture = ZDRFXRenderPassGetInput(pass, kZDRFramebufferColorSlot0Key);
    if (!picture) {
        ZDRLogErr("error in pass accum execute - no color input");
        return false;
    }
    if (!sumOf(pass)) {
        ZDRLogErr("error in pass accum execute - no target input");
        return false;
    }
    ZDRRendererContext* rendererContext = ZDREngineContextGetRendererContext(context);
    ZDRRendererContextBindFramebuffer(rendererContext, bufferOf(pass));
    GLboolean blends = glIsEnabled(GL_BLEND);
    GLint factors[4];
    const GLenum names[] = {
        GL_BLEND_SRC_RGB, GL_BLEND_DST_RGB, GL_BLEND_SRC_ALPHA, GL_BLEND_DST_ALPHA};
    for (int i = 0; i < 4; i++)
        glGetIntegerv(names[i], &factors[i]);
    glBlendFunc(GL_ONE, GL_ONE);
    (frameCount == 1 ? glDisable : glEnable)(GL_BLEND);
    runStep(stepOf(pass, kSimpleCopy), context, picture, time);
    glBlendFuncSeparate(
        GLenum(factors[0]), GLenum(factors[1]), GLenum(factors[2]), GLenum(factors[3]));
    (blends ? glEnable : glDisable)(GL_BLEND);
    ZDRRendererContextUnbindFramebuffer(rendererContext);
    return HBIsTrue(ZDRFXRenderPassGetInput(pass, kZDRFXJitteringSkipUpdateOutput))
        || drawMean(pass, context, frameCount, time);
}

void ZDRFXRenderAccumPassUpdateFramebuffer(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    // No other mesh has been drawn since the last frame, whose bindings have gone.
    ZDRRendererContextBindReset(
        ZDREngineContextGetRendererContext(context), ZDREngineContextGetResourceManager(context));
    drawMean(pass, context, ZDREngineContextGetFXContext(context)->jitterIteration, 0);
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
    return ZDRFXRenderPassCreateWithName("Accum"_hb, &kZDRFXRenderPassAccumCallbacks);
}
