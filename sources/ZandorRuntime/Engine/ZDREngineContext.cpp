#include "ZandorRuntime/Engine/ZDREngineContext.h"

#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRCommonProfileProgramTree.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"

constinit HBClass kZDREngineContextContextClass{
    .name = "ZDREngineContext",
    .create = HBCreateInstance<ZDREngineContext>,
};

uint32_t ZDREngineContextGetTypeID()
{
    return ZDRTypeRegister(kZDREngineContextContextClass);
}

HBRef<ZDREngineContext> ZDREngineContextCreate()
{
    return HBCreate<ZDREngineContext>();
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
