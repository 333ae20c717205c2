#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"

#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"

void ZDRFXInvalidatePasses(ZDREngineContext* context)
{
    context->passesAreInvalid = true;
}

// There is one pass as yet, which draws the scene into what is bound.
void ZDRFXProcessPasses(ZDREngineContext* context, double time)
{
    HBRef<ZDRFXContext> fxContext = context->fxContext;
    if (!fxContext)
        return;
    if (!fxContext->mainPass)
        fxContext->mainPass = ZDRFXRenderPassCreate();
    ZDREngineRenderCallbacks callbacks = context->renderCallbacks;
    if (callbacks.willRender)
        callbacks.willRender(context, time);
    ZDRQuentaEngineRenderNodeTree(
        context, fxContext->mainPass, ZDRSceneGetRootNode(context->scene));
    if (callbacks.didRender)
        callbacks.didRender(context, time);
}

bool ZDRFXGetEnableJittering(ZDREngineContext* context)
{
    const ZDRFXContext* fxContext = context->fxContext;
    return fxContext && fxContext->accumulationPass
        && ZDRFXRenderPassGetEnable(fxContext->accumulationPass);
}
