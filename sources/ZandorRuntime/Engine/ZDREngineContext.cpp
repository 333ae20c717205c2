#include "ZandorRuntime/Engine/ZDREngineContext.h"

#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRCommonProfileProgramTree.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManagerRegistry.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"

HBString* const kZDRTriggerOptionsForRealtimeViewer = "triggerOptionsForRealtimeViewer"_hb;

static void uninstallGLContext(ZDREngineContext* context)
{
    if (context->resourceManager && context->rendererContext)
        ZDRResourceManagerUninstallRendererContext(
            context->resourceManager, context->rendererContext);
}

static void finalize(HBObject* context)
{
    uninstallGLContext(static_cast<ZDREngineContext*>(context));
}

constinit HBClass kZDREngineContextContextClass{
    .name = "ZDREngineContext",
    .create = HBCreateInstance<ZDREngineContext>,
    .finalize = finalize,
};

uint32_t ZDREngineContextGetTypeID()
{
    return ZDRTypeRegister(kZDREngineContextContextClass);
}

HBRef<ZDREngineContext> ZDREngineContextCreate()
{
    return HBCreate<ZDREngineContext>();
}

HBRef<ZDREngineContext> ZDREngineContextCreateWithGLContext(HGLContext* glContext)
{
    auto context = ZDREngineContextCreate();
    ZDREngineContextSetGLContext(context, glContext);
    return context;
}

static bool isForRealtimeViewer(const ZDRScene* scene)
{
    return scene && HBIsTrue(ZDREntityGetAttribute(scene, kZDRTriggerOptionsForRealtimeViewer));
}

void ZDREngineContextSetGLContext(ZDREngineContext* context, HGLContext* glContext)
{
    if (ZDREngineContextGetGLContext(context) == glContext)
        return;
    uninstallGLContext(context);
    context->rendererContext = nullptr;
    context->resourceManager = nullptr;
    if (!glContext)
        return;
    context->rendererContext = ZDRRendererContextCreateWithGLContext(glContext);
    context->resourceManager =
        ZDRResourceManagerRegistryGetResourceManagerForContext(glContext, true);
    ZDRResourceManagerInstallRendererContext(context->resourceManager, context->rendererContext);
    if (isForRealtimeViewer(context->scene))
        ZDRRendererContextSetMaxTextureSize(context->rendererContext, 1024, 1024);
}

HGLContext* ZDREngineContextGetGLContext(const ZDREngineContext* context)
{
    return context->rendererContext ? ZDRRendererContextGetGLContext(context->rendererContext)
                                    : nullptr;
}

ZDRScene* ZDREngineContextGetScene(const ZDREngineContext* context)
{
    return context->scene;
}

ZDRRendererContext* ZDREngineContextGetRendererContext(const ZDREngineContext* context)
{
    return context->rendererContext;
}

ZDRResourceManager* ZDREngineContextGetResourceManager(const ZDREngineContext* context)
{
    return context->resourceManager;
}

ZDRCommonProfileProgramTree* ZDREngineContextGetProgramTree(ZDREngineContext* context, bool create)
{
    if (!context->programTree && create) {
        context->programTree = ZDRCommonProfileProgramTreeCreate(context->rendererContext
                ? ZDRRendererContextGetProfile(context->rendererContext)
                : kZDRProfileLegacy);
    }
    return context->programTree;
}

ZDRFXProgram* ZDREngineContextEvaluateProgramWithHashCode(ZDREngineContext* context,
    ZDRRendererElementProgramHashCode* hashCode, const ZDREffectProfile* resource)
{
    return ZDRCommonProfileProgramTreeGetProgramWithHashCode(
        ZDREngineContextGetProgramTree(context, true), hashCode, resource);
}

ZDRFXProgram* ZDREngineContextEvaluateProgram(ZDREngineContext* context, ZDRNode* node,
    ZDRMesh* mesh, ZDRMaterial* material, const ZDREffectProfile* resource,
    const ZDREffectCommonProfileBindInfo* bindInfo, const HBArray* lights)
{
    auto hashCode = ZDRRendererElementProgramHashCodeCreate(
        node, mesh, bindInfo, lights, ZDREngineContextGetLightingEnabled(context), material);
    return ZDREngineContextEvaluateProgramWithHashCode(context, hashCode, resource);
}
