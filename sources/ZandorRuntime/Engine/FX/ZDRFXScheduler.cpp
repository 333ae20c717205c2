#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"

#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"

void ZDRFXInvalidatePasses(ZDREngineContext* context)
{
    context->passesAreInvalid = true;
}

void ZDRFXProcessPasses(ZDREngineContext* context, double)
{
    ZDRQuentaEngineRenderNodeTree(context, nullptr, ZDRSceneGetRootNode(context->scene));
}

bool ZDRFXGetEnableJittering(ZDREngineContext* context)
{
    const ZDRFXContext* fxContext = context->fxContext;
    return fxContext && fxContext->accumulationPass
        && ZDRFXRenderPassGetEnable(fxContext->accumulationPass);
}
