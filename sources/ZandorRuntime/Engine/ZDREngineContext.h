#pragma once

#include "Host/Base/HBArray.h"

struct HGLContext;
struct ZDRBufferObject;
struct ZDRCommonProfileProgramTree;
struct ZDREffectCommonProfileBindInfo;
struct ZDREffectProfile;
struct ZDRFXProgram;
struct ZDRImage;
struct ZDRMaterial;
struct ZDRMesh;
struct ZDRMeshElement;
struct ZDRMeshSource;
struct ZDRNode;
struct ZDRRendererContext;
struct ZDRRendererElementProgramHashCode;
struct ZDRResourceManager;
struct ZDRScene;
struct ZDRTexture;
struct ZDRTextureSampler;
struct ZDRVRAMResource;

extern HBClass kZDREngineContextContextClass;

// Everything that one renderer needs to draw one scene into one GL context.
struct ZDREngineContext : HBObject {
    static constexpr HBClass& kClass = kZDREngineContextContextClass;

    HBRef<ZDRScene> scene;
    HBRef<ZDRRendererContext> rendererContext;
    HBRef<ZDRResourceManager> resourceManager;
    HBRef<ZDRCommonProfileProgramTree> programTree; // made on demand
};

// An attribute of scenes, "triggerOptionsForRealtimeViewer": true for textures of 1024 pixels a
// side at most.
extern HBString* const kZDRTriggerOptionsForRealtimeViewer;

uint32_t ZDREngineContextGetTypeID();
HBRef<ZDREngineContext> ZDREngineContextCreate();
HBRef<ZDREngineContext> ZDREngineContextCreateWithGLContext(HGLContext* glContext);

// Another GL context gets a renderer context of its own, and the resources that those share which
// share objects with it.
void ZDREngineContextSetGLContext(ZDREngineContext* context, HGLContext* glContext);
HGLContext* ZDREngineContextGetGLContext(const ZDREngineContext* context);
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

// Resources, made now unless they are there. The sampler may be null.
HBRef<ZDRTexture> ZDREngineContextGetResidentImage(
    ZDREngineContext* context, ZDRImage* image, ZDRTextureSampler* sampler);
HBRef<ZDRBufferObject> ZDREngineContextGetResidentMeshSource(
    ZDREngineContext* context, ZDRMeshSource* source);
HBRef<ZDRBufferObject> ZDREngineContextGetResidentMeshElement(
    ZDREngineContext* context, ZDRMeshElement* element);

// GL objects that the application has made, in a GL context that shares them with this one. They
// are used in place of the engine's own, and never deleted by it.
void ZDREngineContextAttachVRAMResourceToImage(
    ZDREngineContext* context, ZDRImage* image, ZDRTextureSampler* sampler, ZDRTexture* texture);
// The slot gets an image that stands for the texture; other materials keep theirs.
void ZDREngineContextAttachVRAMResourceToMaterialEffectProperty(ZDREngineContext* context,
    ZDRMaterial* material, int32_t property, ZDRTexture* texture, ZDRTextureSampler* sampler);
void ZDREngineContextDetachVRAMResourceFromMaterialEffectProperty(
    ZDREngineContext* context, ZDRMaterial* material, int32_t property);
void ZDREngineContextAttachVRAMResourceToMeshSource(
    ZDREngineContext* context, ZDRMeshSource* source, ZDRBufferObject* buffer);
void ZDREngineContextAttachVRAMResourceToMeshElement(
    ZDREngineContext* context, ZDRMeshElement* element, ZDRBufferObject* buffer);
// Kept by the material; nothing draws with it yet.
void ZDREngineContextAttachShaderToMaterial(
    ZDREngineContext* context, ZDRMaterial* material, ZDRVRAMResource* programObject);
void ZDREngineContextDetachShaderFromMaterialEffectProperty(
    ZDREngineContext* context, ZDRMaterial* material);
