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

// Frames of a still picture are added up in two buffers by turns, and what is shown is their mean.
// What the pass works with is kept in its inputs.
static constexpr HBString* kAddStep = "addStep"_hb;
static constexpr HBString* kMultiplyStep = "multiplyStep"_hb;
static constexpr HBString* kSimpleCopy = "simpleCopy"_hb;
static constexpr HBString* kBuffers[] = {"framebufferA"_hb, "framebufferB"_hb};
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
    ZDRFXRenderPassSetInput(pass, kAddStep, makeStep(context, "Add2Texture2D"_hb).get());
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
    deleteFramebuffers(pass, context, {kBuffers[0], kBuffers[1]});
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
    for (HBString* key : kBuffers)
        ZDRFXRenderPassSetInput(pass, key, makeBuffer(context, size).get());
}

static ZDRFramebuffer* bufferAfter(const ZDRFXRenderPass* pass, int frameCount)
{
    return HBCast<ZDRFramebuffer>(ZDRFXRenderPassGetInput(pass, kBuffers[frameCount % 2]));
}

static ZDRTexture* textureOf(const ZDRFramebuffer* framebuffer)
{
    return framebuffer ? ZDRFramebufferGetTextureWithSlot(framebuffer, kZDRFramebufferColorSlot0Key)
                       : nullptr;
}

static void runStep(ZDRFXRenderPass* step, ZDREngineContext* context, HBObject* first,
    HBObject* second, double time)
{
    ZDRFXRenderPassSetInput(step, kZDRFramebufferColorSlot0Key, first);
    ZDRFXRenderPassSetInput(step, kZDRFramebufferColorSlot1Key, second);
    ZDRFXRenderPassExecute(step, context, time);
}

static ZDRFXRenderPass* stepOf(const ZDRFXRenderPass* pass, const HBString* key)
{
    return static_cast<ZDRFXRenderPass*>(ZDRFXRenderPassGetInput(pass, key));
}

// False, after an error log, when there is no sum.
static bool drawMean(ZDRFXRenderPass* pass, ZDREngineContext* context, int frameCount, double time)
{
    ZDRTexture* sum = textureOf(bufferAfter(pass, frameCount));
    if (!sum) {
        ZDRLogErr("error in pass accum execute - no target input");
        return false;
    }
    ZDRFXRenderPass* multiply = stepOf(pass, kMultiplyStep);
    ZDRFXRenderPassSetInput(multiply, kZDRFXRenderPassCombineFactor,
        HBNumberCreate(1.0f / float(std::max(frameCount, 1))).get());
    runStep(multiply, context, sum, nullptr, time);
    return true;
}

static bool execute(ZDRFXRenderPass* pass, ZDREngineContext* context, double time)
{
    int frameCount = ZDREngineContextGetFXContext(context)->jitterIteration + 1;
    HBObject* picture = ZDRFXRenderPassGetInput(pass, kZDRFramebufferColorSlot0Key);
    ZDRTexture* previousSum = textureOf(bufferAfter(pass, frameCount - 1));
    if (!picture) {
        ZDRLogErr("error in pass accum execute - no color input");
        return false;
    }
    if (!previousSum) {
        ZDRLogErr("error in pass accum execute - no target input");
        return false;
    }
    ZDRRendererContext* rendererContext = ZDREngineContextGetRendererContext(context);
    ZDRRendererContextBindFramebuffer(rendererContext, bufferAfter(pass, frameCount));
    runStep(stepOf(pass, frameCount == 1 ? kSimpleCopy : kAddStep), context, picture, previousSum,
        time);
    ZDRRendererContextUnbindFramebuffer(rendererContext);
    return HBIsTrue(ZDRFXRenderPassGetInput(pass, kZDRFXJitteringSkipUpdateOutput))
        || drawMean(pass, context, frameCount, time);
}

void ZDRFXRenderAccumPassUpdateFramebuffer(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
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
