// What finished code calls and whose own subsystem is still to come. Whoever brings it removes its
// lines here.

#include "ZandorIO/Core/ZDRIOImport.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorRuntime/Animation/ZDRAnimatableParamController.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXNodeHFFilterPass.h"

#include <memory>

// Image filters

constinit const ZDRAnimatableParamControllerCallbacks kZDRHFFilterParamControllerCallbacks{};

// Effects

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateScreenMotionBlurPass(ZDRFXRenderGraph*)
{
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateDOFPass(ZDRFXRenderGraph*)
{
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateGlowPass(ZDRFXRenderGraph*)
{
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateSpotShadowPass(ZDRFXRenderGraph*, ZDRNode*)
{
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateSSAOPass(ZDRFXRenderGraph*)
{
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateSMAAPass(ZDRFXRenderGraph*)
{
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateFloorPass(
    ZDRFXRenderGraph*, ZDRNode*, uint32_t, ZDRFXRenderPass** mirrorPass)
{
    *mirrorPass = nullptr;
    return nullptr;
}
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateNodeHFFilterPass(ZDRFXRenderGraph*, ZDRNode*)
{
    return nullptr;
}

// Documents

bool ZDRIO_COLLADA_WriteScene(ZDRScene*, HBURL*, ZDRLibrary*, HBDictionary*, HBObject*,
    const ZDRSceneExportProgressBlock& block)
{
    bool stop = false;
    auto reason = "COLLADA documents cannot be written yet"_hb;
    ZDRIOLogErr("failed to write scene : %@", reason);
    if (block)
        block(0, ZDRErrorCreate(0, reason, nullptr).get(), &stop);
    return false;
}
HBRef<HBString> ZDRExportImageAndGetRelativePath(ZDRImage*, HBURL*, HBObject*)
{
    return nullptr;
}
