// What finished code calls and whose own subsystem is still to come. Whoever brings it removes its
// lines here.

#include "Host/Graphics/HGImage.h"
#include "ZandorIO/Core/ZDRIOImport.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorKit/classes/VOREntityInternal.h"
#include "ZandorKit/classes/VORLight.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorRuntime/Animation/ZDRAnimatableParamController.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXNodeHFFilterPass.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"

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
    if (block)
        block(0, ZDRErrorCreate(0, "COLLADA documents cannot be written yet"_hb, nullptr).get(),
            &stop);
    return false;
}
HBRef<HBString> ZDRExportImageAndGetRelativePath(ZDRImage*, HBURL*, HBObject*)
{
    return nullptr;
}
