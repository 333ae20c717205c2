#pragma once

#include "Host/Base/HBArray.h"

struct ZDRCommonProfileProgramTree;
struct ZDREffectCommonProfileBindInfo;
struct ZDREffectProfile;
struct ZDRFXProgram;
struct ZDRMaterial;
struct ZDRMesh;
struct ZDRNode;
struct ZDRRendererContext;
struct ZDRRendererElementProgramHashCode;
struct ZDRResourceManager;
struct ZDRScene;

extern HBClass kZDREngineContextContextClass;

// Everything that one renderer needs to draw one scene into one GL context.
struct ZDREngineContext : HBObject {
    static constexpr HBClass& kClass = kZDREngineContextContextClass;

    HBRef<ZDRScene> scene;
    HBRef<ZDRRendererContext> rendererContext;
    HBRef<ZDRResourceManager> resourceManager;
    HBRef<ZDRCommonProfileProgramTree> programTree; // made on demand
};

uint32_t ZDREngineContextGetTypeID();
HBRef<ZDREngineContext> ZDREngineContextCreate();
ZDRScene* ZDREngineContextGetScene(const ZDREngineContext* context);
ZDRRendererContext* ZDREngineContextGetRendererContext(const ZDREngineContext* context);
ZDRResourceManager* ZDREngineContextGetResourceManager(const ZDREngineContext* context);
bool ZDREngineContextGetLightingEnabled(const ZDREngineContext* context);

// The programs for common profiles. With `create`, a missing tree is made for the profile of the
// renderer context.
ZDRCommonProfileProgramTree* ZDREngineContextGetProgramTree(ZDREngineContext* context, bool create);
// `resource` is the effect profile that draws with the program and keeps it alive. The tree owns
// the result.
ZDRFXProgram* ZDREngineContextEvaluateProgramWithHashCode(ZDREngineContext* context,
    ZDRRendererElementProgramHashCode* hashCode, const ZDREffectProfile* resource);
ZDRFXProgram* ZDREngineContextEvaluateProgram(ZDREngineContext* context, ZDRNode* node,
    ZDRMesh* mesh, ZDRMaterial* material, const ZDREffectProfile* resource,
    const ZDREffectCommonProfileBindInfo* bindInfo, const HBArray* lights);
