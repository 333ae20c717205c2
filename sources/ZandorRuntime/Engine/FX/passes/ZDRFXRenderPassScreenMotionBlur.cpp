/*
 * Leaves trails behind moving things by mixing each new picture into a running one. Setup makes
 * two inner passes, one that blends and one that copies, and reshape makes two framebuffers of the
 * pass's size. Execute blends the input with the history into the spare framebuffer, swaps the two
 * and copies the result to the output. Cleanup drops the framebuffers and forgets the history, and
 * reshape calls it first, so a new size starts afresh.
 */
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassCopy.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

#include <utility>

namespace {

// Shows 0.7 of what it has shown before and 0.3 of the new picture.
struct ScreenMotionBlur : ZDRFXRenderPass {
    HBRef<ZDRFXRenderPass> blend, copy;
    // Two are needed because a texture can't be read while it is drawn into. After the swap in
    // execute, `history` is the latest result and `next` the one to overwrite.
    HBRef<ZDRFramebuffer> history, next;
    bool hasHistory = false;
    bool isFirstFrame = true;
};

} // namespace

static void setup(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    auto blur = static_cast<ScreenMotionBlur*>(pass);
    blur->blend = ZDRFXRenderPassCreateWithName(nullptr, &kZDRFXRenderPassCopyCallbacks);
    ZDRFXRenderPassSetInput(blur->blend, kZDRFXRenderPassProgramNameKey, "screenMotionBlur"_hb);
    blur->copy = ZDRFXRenderPassCreateWithName(nullptr, &kZDRFXRenderPassCopyCallbacks);
    // The inner passes aren't part of the graph, so this pass has to set them up and execute them
    // itself.
    ZDRFXRenderPassSetup(blur->blend, context);
    ZDRFXRenderPassSetup(blur->copy, context);
}

static void cleanup(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    auto blur = static_cast<ScreenMotionBlur*>(pass);
    for (auto framebuffer : {&blur->history, &blur->next})
        ZDRRendererContextDropFramebuffer(
            ZDREngineContextGetRendererContext(context), *framebuffer);
    // New framebuffers hold no picture yet, so blending must not read them as history.
    blur->hasHistory = false;
    blur->isFirstFrame = true;
}

static void reshape(ZDRFXRenderPass* pass, ZDREngineContext* context, const ZDRVector2& size)
{
    cleanup(pass, context);
    auto blur = static_cast<ScreenMotionBlur*>(pass);
    for (auto framebuffer : {&blur->history, &blur->next}) {
        *framebuffer = ZDRFramebufferCreateWithSize(size);
        ZDRRendererContextSetupFramebuffer(
            ZDREngineContextGetRendererContext(context), *framebuffer);
    }
}

static ZDRTexture* textureOf(ZDRFramebuffer* framebuffer)
{
    return ZDRFramebufferGetTextureWithSlot(framebuffer, kZDRFramebufferColorSlot0Key);
}

static bool execute(ZDRFXRenderPass* pass, ZDREngineContext* context, double time)
{
    auto blur = static_cast<ScreenMotionBlur*>(pass);
    HBObject* shown = ZDRFXRenderPassGetInput(pass, kZDRFramebufferColorSlot0Key);
    // While a still picture is refined nothing moves.
    if (blur->history && !ZDRFXGetEnableJittering(context)) {
        ZDRRendererContext* renderer = ZDREngineContextGetRendererContext(context);
        // Without a history the picture is blended with itself: 0.7 + 0.3 of the same gives it
        // back unchanged.
        HBObject* before = blur->hasHistory ? textureOf(blur->history) : shown;
        ZDRFXRenderPassSetInput(blur->blend, kZDRFramebufferColorSlot0Key, shown);
        ZDRFXRenderPassSetInput(blur->blend, kZDRFramebufferColorSlot1Key, before);
        ZDRRendererContextBindFramebuffer(renderer, blur->next);
        ZDRFXRenderPassExecute(blur->blend, context, time);
        // Must come before the final copy, which would otherwise land in the history instead of
        // the pass's own target.
        ZDRRendererContextUnbindFramebuffer(renderer);
        std::swap(blur->history, blur->next);
        shown = textureOf(blur->history);
        // Antialiasing that mixes two frames has only one of them at first.
        blur->hasHistory =
            !blur->isFirstFrame || !ZDREngineContextGetFXContext(context)->usesTemporalSMAA;
        // Cleared after the test above, which needs the old value. With temporal antialiasing the
        // first result is thus not used as history: the second frame is again blended with itself,
        // and the third is the first to see an earlier one. Otherwise the second frame already
        // does.
        blur->isFirstFrame = false;
    }
    // When blending was skipped, this is the input itself, and the history stays as it was.
    ZDRFXRenderPassSetInput(blur->copy, kZDRFramebufferColorSlot0Key, shown);
    return ZDRFXRenderPassExecute(blur->copy, context, time);
}

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateScreenMotionBlurPass(ZDRFXRenderGraph*)
{
    auto pass = HBCreate<ScreenMotionBlur>();
    pass->name = "screenMotionBlur"_hb;
    // The copy callbacks serve as a base, and the four set below take the place of theirs.
    pass->callbacks = kZDRFXRenderPassCopyCallbacks;
    pass->callbacks.execute = execute;
    pass->callbacks.setup = setup;
    pass->callbacks.reshape = reshape;
    pass->callbacks.cleanup = cleanup;
    return pass;
}
