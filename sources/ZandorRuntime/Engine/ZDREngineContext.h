#pragma once

#include "Host/Base/HBArray.h"
#include "Host/Base/HBDictionary.h"

#include <optional>

struct HGLContext;
struct ZDRBufferObject;
struct ZDRCommonProfileProgramTree;
struct ZDRDebugInfos;
struct ZDREffectCommonProfileBindInfo;
struct ZDREffectProfile;
struct ZDREffectSlot;
struct ZDREngineContext;
struct ZDRFXContext;
struct ZDRFXGLSLProgram;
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

// Called around the main picture of a scene, with the time of the frame. Each may be null.
struct ZDREngineRenderCallbacks {
    void (*willRender)(ZDREngineContext*, double time) = nullptr;
    void (*didRender)(ZDREngineContext*, double time) = nullptr;
};

// Everything that one renderer needs to draw one scene into one GL context.
struct ZDREngineContext : HBObject {
    static constexpr HBClass& kClass = kZDREngineContextContextClass;

    HBRef<ZDRScene> scene;
    HBRef<ZDRNode> pointOfView;        // null: the scene's first camera
    HBRef<ZDRNode> defaultPointOfView; // when the scene has none
    HBRef<ZDRNode> defaultLightNode;   // made on demand
    ZDREngineRenderCallbacks renderCallbacks;
    void* userInfo = nullptr; // the renderer

    HBRef<ZDRRendererContext> rendererContext;
    HBRef<ZDRResourceManager> resourceManager;
    HBRef<ZDRDebugInfos> debugInfos;
    HBRef<ZDRFXContext> fxContext;
    HBRef<ZDRCommonProfileProgramTree> programTree; // made on demand

    HBRef<HBMutableDictionary> options = HBMutableDictionaryCreate();
    bool forcesShaderReload = false;
    bool fitsZRange = false;
    uint32_t maxDrawingCommand = 0; // for debugging: so many draws and one more; 0: all

    double systemTime = 0;    // of the frame
    double nextFrameTime = 0; // the earliest that something has asked for; infinite without
    double zNear = 0, zFar = 0;

    // Made on demand.
    HBRef<ZDRMesh> quadMesh, environmentCubeMesh;
    HBRef<ZDRFXGLSLProgram> cubeBackgroundProgram, flatBackgroundProgram;

    // The scene's lights as this renderer has them, as of the pipeline's count of changes.
    HBRef<HBArray> lights;
    bool usesDefaultLight = false;
    std::atomic<bool> lightsAreDirty = true; // any thread may set options
    uint64_t lightsChangeCount = 0;
    std::optional<uint64_t> cameraChangeCount;  // in the last frame of the scene, if there was one
    std::atomic<bool> passesAreInvalid = false; // the next frame chooses its passes anew
    std::atomic<bool> sceneHasChanged = false;  // since the last frame, also by animations
};

// Options of rendering. They are texts for archives and other programs, and booleans unless said.
extern HBString* const kZDREngineRenderingOptionForceLighting;    // the default light
extern HBString* const kZDREngineRenderingOptionUseDefaultCamera; // true unless it is false
extern HBString* const kZDREngineRenderingOptionAlwaysResetModelViewMatrix;
extern HBString* const kZDREngineRenderingOptionShowBoundingBoxes;
extern HBString* const kZDREngineRenderingOptionShowBoundingSpheres;
extern HBString* const kZDREngineRenderingOptionForceSinglePassRendering; // true or 1
extern HBString* const kZDREngineRenderingOptionEnableSMAA;
extern HBString* const kZDREngineRenderingOptionEnableSSAO;
extern HBString* const kZDREngineRenderingOptionPostProcessGlow;
extern HBString* const kZDREngineRenderingOptionPostProcessMotionBlur;
extern HBString* const kZDREngineRenderingOptionSubsampling;
// The engine doesn't read these.
extern HBString* const kZDREngineRenderingOptionSSAOParameters; // dictionary
extern HBString* const kZDREngineRenderingOptionFrustumCulling;
extern HBString* const kZDREngineRenderingOptionShowAxis;
extern HBString* const kZDREngineRenderingOptionRendererID;
extern HBString* const kZDREngineRenderingOptionMipmaping;
extern HBString* const kZDREngineRenderingOptionEnvironmentMapping;

// An attribute of scenes, "triggerOptionsForRealtimeViewer": true for textures of 1024 pixels a
// side at most.
extern HBString* const kZDRTriggerOptionsForRealtimeViewer;

uint32_t ZDREngineContextGetTypeID();
HBRef<ZDREngineContext> ZDREngineContextCreate();
HBRef<ZDREngineContext> ZDREngineContextCreateWithOptions(HBDictionary* options);
HBRef<ZDREngineContext> ZDREngineContextCreateWithGLContext(HGLContext* glContext);
// With the other's GL context, and by default its options.
HBRef<ZDREngineContext> ZDREngineContextCreateSharedContext(ZDREngineContext* other);
HBRef<ZDREngineContext> ZDREngineContextCreateSharedContextWithOptions(
    ZDREngineContext* other, HBDictionary* options);

// Another GL context gets a renderer context of its own, and the resources that those share which
// share objects with it.
void ZDREngineContextSetGLContext(ZDREngineContext* context, HGLContext* glContext);
HGLContext* ZDREngineContextGetGLContext(const ZDREngineContext* context);
ZDRScene* ZDREngineContextGetScene(const ZDREngineContext* context);
ZDRRendererContext* ZDREngineContextGetRendererContext(const ZDREngineContext* context);
ZDRResourceManager* ZDREngineContextGetResourceManager(const ZDREngineContext* context);
bool ZDREngineContextGetLightingEnabled(ZDREngineContext* context);

// The scene. Setting up also starts to hear which of its changes need other effect passes.
void ZDREngineContextSetScene(ZDREngineContext* context, ZDRScene* scene);
void ZDREngineContextSetupWithScene(ZDREngineContext* context, ZDRScene* scene);
void ZDREngineContextCleanup(ZDREngineContext* context);

// The node that the picture is seen from. Null when there is no scene, or when it has no camera and
// the options forbid one.
ZDRNode* ZDREngineContextGetPointOfView(ZDREngineContext* context);
void ZDREngineContextSetPointOfView(ZDREngineContext* context, ZDRNode* node);
ZDRNode* ZDREngineContextGetDefaultPointOfView(const ZDREngineContext* context);
void ZDREngineContextSetDefaultPointOfView(ZDREngineContext* context, ZDRNode* node);
ZDRNode* ZDRGetFirstNodeWithAttribute(ZDRNode* root, HBString* key);
ZDRNode* ZDRGetFirstNodeWithCameraAttribute(ZDRNode* root);
ZDRNode* ZDRGetFirstNodeWithLightAttribute(ZDRNode* root);

// Nodes. Null without a scene.
HBArray* ZDREngineContextGetLights(ZDREngineContext* context);
ZDRNode* ZDREngineContextGetDefaultLightNode(ZDREngineContext* context);
void ZDREngineContextSynchronizeDefaultLight(ZDREngineContext* context, ZDRNode* pointOfView);

ZDRFXContext* ZDREngineContextGetFXContext(const ZDREngineContext* context);
void ZDREngineContextSetFXContext(ZDREngineContext* context, ZDRFXContext* fxContext);
ZDRDebugInfos* ZDREngineContextGetDebugInfos(const ZDREngineContext* context);
ZDREngineRenderCallbacks* ZDREngineContextGetRenderCallbacks(ZDREngineContext* context);
void* ZDREngineContextGetUserInfo(const ZDREngineContext* context);
void ZDREngineContextSetUserInfo(ZDREngineContext* context, void* userInfo);

// Options. Null removes one.
HBObject* ZDREngineContextGetRenderingOptionForKey(
    const ZDREngineContext* context, const HBString* key);
bool ZDREngineContextGetBooleanOptionForKey(
    const ZDREngineContext* context, const HBString* key, bool defaultValue);
void ZDREngineContextSetRenderingOptionForKey(
    ZDREngineContext* context, HBString* key, HBObject* value);
bool ZDREngineContextShouldForceShaderReload(const ZDREngineContext* context);
void ZDREngineContextSetForceShaderReload(ZDREngineContext* context, bool flag);
bool ZDREngineContextGetAutoAdjustZRange(const ZDREngineContext* context);
void ZDREngineContextSetAutoAdjustZRange(ZDREngineContext* context, bool flag);
uint32_t ZDREngineContextGetMaxDrawingCommand(const ZDREngineContext* context);
void ZDREngineContextSetMaxDrawingCommand(ZDREngineContext* context, uint32_t count);

double ZDREngineContextGetSystemTime(const ZDREngineContext* context);
void ZDREngineContextSetSystemTime(ZDREngineContext* context, double time);
double ZDREngineContextGetNextFrameTime(const ZDREngineContext* context);
void ZDREngineContextSetNextFrameTime(ZDREngineContext* context, double time); // never later
double ZDREngineContextGetZNear(const ZDREngineContext* context); // of the last picture
double ZDREngineContextGetZFar(const ZDREngineContext* context);

// What fills the viewport, and the cube around the eye that shows the surroundings.
ZDRMesh* ZDREngineContextGetQuadMesh(ZDREngineContext* context);
ZDRMesh* ZDREngineContextGetEnvironmentCubeMesh(ZDREngineContext* context);
void ZDREngineContextRenderBackgroundMap(ZDREngineContext* context, ZDREffectSlot* slot);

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
