/*
 * Wires a glow out of four passes that use the copy callbacks. The picture enters twice: the
 * filter takes it to start the chain through the horizontal and vertical blur, and the composing
 * pass takes it unchanged. The composing pass adds the end of that chain, from its second colour
 * slot, to the picture and gives the result to the outer pass.
 */
#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassCopy.h"

static HBRef<ZDRFXRenderPass> makeStep(HBString* name, HBString* programName, float scaleFactor = 1)
{
    auto step = ZDRFXRenderPassCreateWithName(name, &kZDRFXRenderPassCopyCallbacks);
    ZDRFXRenderPassSetInput(step, kZDRFXRenderPassProgramNameKey, programName);
    ZDRFXRenderPassSetScaleFactor(step, scaleFactor);
    return step;
}

// Keeps what is nearly white, blurs that, and adds it to the picture.
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateGlowPass(ZDRFXRenderGraph* graph)
{
    HBString* color = kZDRFramebufferColorSlot0Key;
    auto glow = ZDRFXRenderPassCreateWithName("Glow"_hb, nullptr);
    auto filter = makeStep("FilterColor"_hb, "FilterColor"_hb);
    // At half scale the blur has fewer pixels to fill and spreads wider over the picture for the
    // same number of texels.
    auto horizontal = makeStep("BlurHorizontal"_hb, "BlurHorz"_hb, 0.5f);
    auto vertical = makeStep("BlurVertical"_hb, "BlurVert"_hb);
    auto compose = ZDRFXRenderPassCreateWithName("Compose Glow"_hb, &kZDRFXRenderPassCopyCallbacks);
    ZDRFXRenderPassSetInput(
        compose, kZDRFXRenderPassCombineRGBParameter, kZDRFXRenderPassOperationAdd);

    ZDRFXRenderGraphAddConnexion(graph, horizontal, color, filter, color);
    ZDRFXRenderGraphAddConnexion(graph, vertical, color, horizontal, color);
    ZDRFXRenderGraphAddConnexion(graph, compose, kZDRFramebufferColorSlot1Key, vertical, color);
    // The other three are reached through their connexions to this one, so they aren't added as
    // sub-passes.
    ZDRFXRenderPassAddSubPass(glow, compose);
    ZDRFXRenderPassPublishInput(compose, color, glow, color);
    ZDRFXRenderPassPublishInput(filter, color, glow, color);
    ZDRFXRenderPassPublishOutput(compose, color, glow, color);
    return glow;
}
