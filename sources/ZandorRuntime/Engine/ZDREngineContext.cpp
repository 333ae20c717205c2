/*
 * Holds what a renderer draws with and keeps it consistent when the scene, the camera or the GL
 * context is replaced. A new GL context brings a new renderer context, resource manager and debug
 * lines, while a new scene drops the camera and lights of the one before. Setup also listens to
 * the scene, and the handlers merely note that something changed, for a later frame to act on. The
 * default camera, the default light and the program tree are made when first asked for. The scene
 * and the GL context may be set in either order.
 */
#include "ZandorRuntime/Engine/ZDREngineContext.h"

#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRPointOfView.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRCommonProfileProgramTree.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManagerRegistry.h"
#include "ZandorRuntime/Engine/ZDRDebugInfos.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"

#include <algorithm>
#include <cmath>

HBString* const kZDRTriggerOptionsForRealtimeViewer = "triggerOptionsForRealtimeViewer"_hb;

HBString* const kZDREngineRenderingOptionForceLighting = "defaultLight"_hb;
HBString* const kZDREngineRenderingOptionUseDefaultCamera = "defaultCamera"_hb;
HBString* const kZDREngineRenderingOptionAlwaysResetModelViewMatrix =
    "alwaysResetModelViewMatrix"_hb;
HBString* const kZDREngineRenderingOptionShowBoundingBoxes = "showBoundingBoxes"_hb;
HBString* const kZDREngineRenderingOptionShowBoundingSpheres = "showBoundingSpheres"_hb;
HBString* const kZDREngineRenderingOptionForceSinglePassRendering = "singlePass"_hb;
HBString* const kZDREngineRenderingOptionEnableSMAA = "SMAA"_hb;
HBString* const kZDREngineRenderingOptionEnableSSAO = "SSAO"_hb;
HBString* const kZDREngineRenderingOptionSSAOParameters = "SSAOParameters"_hb;
HBString* const kZDREngineRenderingOptionPostProcessGlow = "fs-blur"_hb;
HBString* const kZDREngineRenderingOptionPostProcessMotionBlur = "fs-motionblur"_hb;
HBString* const kZDREngineRenderingOptionSubsampling = "subsampling"_hb;
HBString* const kZDREngineRenderingOptionFrustumCulling = "frustumCulling"_hb;
HBString* const kZDREngineRenderingOptionShowAxis = "showAxis"_hb;
HBString* const kZDREngineRenderingOptionRendererID = "rendererID"_hb;
HBString* const kZDREngineRenderingOptionMipmaping = "mipmaping"_hb;
HBString* const kZDREngineRenderingOptionEnvironmentMapping = "env-mapping"_hb;

// The type

static void observeScene(ZDREngineContext* context, ZDRScene* scene);

// Needs the renderer context, the resource manager and the debug lines still in place, so it has
// to run before their references are cleared. Without a GL context there are none, and it does
// nothing.
static void uninstallGLContext(ZDREngineContext* context)
{
    if (context->debugInfos)
        ZDRDebugInfosDestroyResources(context->debugInfos);
    if (context->resourceManager && context->rendererContext)
        ZDRResourceManagerUninstallRendererContext(
            context->resourceManager, context->rendererContext);
}

static void finalize(HBObject* object)
{
    auto context = static_cast<ZDREngineContext*>(object);
    // A null scene just removes the observers. This comes before the teardown because the handlers
    // write to the context they are given.
    observeScene(context, nullptr);
    uninstallGLContext(context);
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

// Creation

HBRef<ZDREngineContext> ZDREngineContextCreateWithOptions(HBDictionary* options)
{
    auto context = HBCreate<ZDREngineContext>();
    // Requests for a next frame are merged with std::min, so the start has to be infinite. From
    // the field's initial 0, a request for 5.0 would leave 0.
    context->nextFrameTime = INFINITY;
    // A copy, so that options set later don't show up in the caller's dictionary. Without options
    // the empty dictionary from the field's initializer stays, which is why the getters needn't
    // test for null.
    if (options)
        context->options = HBDictionaryCreateMutableCopy(options);
    // Written after the copy, so these win over what the caller passed: options with
    // showBoundingBoxes set to true still start with false. To turn one of them on, set it once
    // the context exists.
    const std::pair<HBString*, bool> always[] = {
        {kZDREngineRenderingOptionAlwaysResetModelViewMatrix, true},
        {kZDREngineRenderingOptionShowBoundingBoxes, false},
        {kZDREngineRenderingOptionShowBoundingSpheres, false},
    };
    for (auto [key, value] : always)
        ZDREngineContextSetRenderingOptionForKey(context, key, HBBooleanFor(value));
    context->fxContext = ZDRFXContextCreate();
    return context;
}

HBRef<ZDREngineContext> ZDREngineContextCreate()
{
    return ZDREngineContextCreateWithOptions(nullptr);
}

HBRef<ZDREngineContext> ZDREngineContextCreateWithGLContext(HGLContext* glContext)
{
    auto context = ZDREngineContextCreate();
    ZDREngineContextSetGLContext(context, glContext);
    return context;
}

HBRef<ZDREngineContext> ZDREngineContextCreateSharedContext(ZDREngineContext* other)
{
    // The options are copied, so the two contexts can differ from then on. The scene and the
    // camera aren't taken over.
    return ZDREngineContextCreateSharedContextWithOptions(other, other->options);
}

HBRef<ZDREngineContext> ZDREngineContextCreateSharedContextWithOptions(
    ZDREngineContext* other, HBDictionary* options)
{
    auto context = ZDREngineContextCreateWithOptions(options);
    // If the other has no GL context, this passes null to a context that has none either, and
    // nothing happens.
    ZDREngineContextSetGLContext(context, ZDREngineContextGetGLContext(other));
    return context;
}

// The GL context

static void applySceneOptions(ZDREngineContext* context)
{
    // Called when a GL context is set and when a scene is set up, because either may come first.
    // It does nothing until both are there.
    const ZDRScene* scene = context->scene;
    if (scene && context->rendererContext
        && HBIsTrue(ZDREntityGetAttribute(scene, kZDRTriggerOptionsForRealtimeViewer)))
        ZDRRendererContextSetMaxTextureSize(context->rendererContext, 1024, 1024);
}

void ZDREngineContextSetGLContext(ZDREngineContext* context, HGLContext* glContext)
{
    // Also covers null for a context that has none. Setting the same GL context again keeps all
    // that was made for it.
    if (ZDREngineContextGetGLContext(context) == glContext)
        return;
    // Has to precede the three assignments below, since it reads what they clear.
    uninstallGLContext(context);
    context->rendererContext = nullptr;
    context->resourceManager = nullptr;
    context->debugInfos = nullptr;
    ZDRFXInvalidatePasses(context); // their framebuffers belong to the old GL context
    if (!glContext)
        return;
    context->rendererContext = ZDRRendererContextCreateWithGLContext(glContext);
    context->resourceManager =
        ZDRResourceManagerRegistryGetResourceManagerForContext(glContext, true);
    context->debugInfos = ZDRDebugInfosCreate(context);
    ZDRResourceManagerInstallRendererContext(context->resourceManager, context->rendererContext);
    auto profile = ZDRRendererContextGetProfile(context->rendererContext);
    // A tree serves one profile, so it outlives a change of GL context if the profile is the same.
    // A tree made before there was any GL context has the legacy profile; it is dropped here if
    // the new one differs, and ZDREngineContextGetProgramTree makes another on demand.
    if (context->programTree && context->programTree->profile != profile)
        context->programTree = nullptr;
    applySceneOptions(context);
}

HGLContext* ZDREngineContextGetGLContext(const ZDREngineContext* context)
{
    return context->rendererContext ? ZDRRendererContextGetGLContext(context->rendererContext)
                                    : nullptr;
}

// The scene

static void invalidatePasses(
    HBNotificationCenter*, HBObject* context, HBString*, const void*, HBObject* changes)
{
    // Each frame asks by itself what the camera in use needs.
    if (!changes)
        ZDRFXInvalidatePasses(static_cast<ZDREngineContext*>(context));
}

static void noteChange(HBNotificationCenter*, HBObject* context, HBString*, const void*, HBObject*)
{
    // A single atomic store, so it needs no lock whichever thread delivers the notification.
    static_cast<ZDREngineContext*>(context)->sceneHasChanged = true;
}

static void observeScene(ZDREngineContext* context, ZDRScene* scene)
{
    auto center = ZDRNotificationCenterGetSharedInstance();
    // Old registrations go first, with null in place of a scene, so the caller needn't say which
    // one was observed. Setting up the same scene twice thus doesn't add a second set of
    // observers. The two notifications live in different centers, and each has to be removed from
    // its own.
    ZDRNotificationCenterRemoveObserver(
        center, context, kZDRNotificationEngineContextInvalidatePasses, nullptr);
    HBNotificationRemoveObserver(context, kZDRSceneDidUpdateNotification, nullptr);
    if (scene) {
        ZDRNotificationCenterAddObserver(center, context, invalidatePasses,
            kZDRNotificationEngineContextInvalidatePasses, scene);
        HBNotificationAddObserver(context, noteChange, kZDRSceneDidUpdateNotification, scene);
    }
}

ZDRScene* ZDREngineContextGetScene(const ZDREngineContext* context)
{
    return context->scene;
}

void ZDREngineContextSetScene(ZDREngineContext* context, ZDRScene* scene)
{
    // The same scene again keeps the camera, the lights and the count of camera changes.
    if (context->scene == scene)
        return;
    // Skipped for the first scene, so a camera chosen before any scene was set survives. With a
    // scene already set, the camera may belong to the old tree and is dropped, along with the
    // default one.
    if (context->scene)
        ZDREngineContextSetPointOfView(context, nullptr);
    context->scene = scene;
    // Empty means that no frame of this scene has been drawn yet, which differs from a count of 0.
    context->cameraChangeCount = {};
    context->lights = nullptr;
}

void ZDREngineContextSetupWithScene(ZDREngineContext* context, ZDRScene* scene)
{
    // Done even if the new scene is null or the same, so that the old one is no longer heard while
    // the fields change.
    observeScene(context, nullptr);
    ZDREngineContextSetScene(context, scene);
    // ZDREngineContextCleanup may have released it, and a context can be set up again afterwards.
    if (!context->fxContext)
        context->fxContext = ZDRFXContextCreate();
    if (!scene)
        return;
    // ZDREngineContextSetScene returns early for an unchanged scene, so this is what makes a
    // repeated setup choose the passes anew.
    ZDRFXInvalidatePasses(context);
    observeScene(context, scene);
    applySceneOptions(context);
}

// Leaves the scene, its observers, the options and the GL context in place; what it drops comes
// back with the next setup or on demand.
void ZDREngineContextCleanup(ZDREngineContext* context)
{
    context->programTree = nullptr;
    ZDREngineContextSetPointOfView(context, nullptr);
    // The effects are cleaned up with this context at hand, before their reference goes. Without a
    // renderer context they are kept, and the next setup uses them again.
    if (context->rendererContext && context->fxContext) {
        ZDRFXContextCleanup(context->fxContext, context);
        context->fxContext = nullptr;
    }
}

// The point of view

ZDRNode* ZDRGetFirstNodeWithAttribute(ZDRNode* root, HBString* key)
{
    // The array is a temporary, so the result isn't retained for the caller and lives on through
    // the tree. Callers have to expect null when no node has the attribute.
    return ZDRNodeCopyNodesWithAttribute(root, key, true)->at<ZDRNode>(0);
}

ZDRNode* ZDRGetFirstNodeWithCameraAttribute(ZDRNode* root)
{
    return ZDRGetFirstNodeWithAttribute(root, kZDRCameraKey);
}

ZDRNode* ZDRGetFirstNodeWithLightAttribute(ZDRNode* root)
{
    return ZDRGetFirstNodeWithAttribute(root, kZDRLightKey);
}

// Seen from within the root, like all nodes, but it stands outside of the tree.
static HBRef<ZDRNode> makeDefaultPointOfView(ZDRScene* scene)
{
    auto node = ZDRCreateDefaultCameraNode(scene, false);
    // The caller then stores null, and so tries again the next time it is asked.
    if (!node)
        return nullptr;
    // The node has no parent to contribute the root's transform, so that is multiplied in by hand
    // and stored as the node's own. With a camera at z = 10 and a root moved by 5 along z, the
    // node ends up at z = 15.
    ZDRMatrix4x4 matrix;
    ZDRMatrix4x4Mult(
        ZDRNodeGetWorldMatrix(node), ZDRNodeGetWorldMatrix(ZDRSceneGetRootNode(scene)), &matrix);
    ZDRTransformsSetTransformMatrix(ZDRNodeGetTransform(node), matrix);
    return node;
}

// Tries in turn the chosen node, the default camera made earlier, the first camera in the tree and
// a new default camera. Whatever is found is stored, so later calls don't search the tree.
ZDRNode* ZDREngineContextGetPointOfView(ZDREngineContext* context)
{
    if (context->pointOfView)
        return context->pointOfView;
    // A camera added to the scene after this one was made isn't noticed until
    // ZDREngineContextSetPointOfView clears the default.
    if (context->defaultPointOfView)
        return context->defaultPointOfView;
    ZDRNode* root = context->scene ? ZDRSceneGetRootNode(context->scene) : nullptr;
    if (!root)
        return nullptr;
    if (ZDRNode* camera = ZDRGetFirstNodeWithCameraAttribute(root)) {
        ZDREngineContextSetPointOfView(context, camera);
        return camera;
    }
    // A missing option counts as true. When it is false the result stays null, and each call
    // searches the tree again.
    if (ZDREngineContextGetBooleanOptionForKey(
            context, kZDREngineRenderingOptionUseDefaultCamera, true))
        context->defaultPointOfView = makeDefaultPointOfView(context->scene);
    return context->defaultPointOfView;
}

void ZDREngineContextSetPointOfView(ZDREngineContext* context, ZDRNode* node)
{
    // With both cleared, a null node makes the next ZDREngineContextGetPointOfView search the
    // scene afresh.
    context->defaultPointOfView = nullptr;
    context->pointOfView = node;
}

ZDRNode* ZDREngineContextGetDefaultPointOfView(const ZDREngineContext* context)
{
    return context->defaultPointOfView;
}

void ZDREngineContextSetDefaultPointOfView(ZDREngineContext* context, ZDRNode* node)
{
    // Has no effect on the result of ZDREngineContextGetPointOfView while a point of view is set,
    // since that one is looked at first.
    context->defaultPointOfView = node;
}

// Lights

HBArray* ZDREngineContextGetLights(ZDREngineContext* context)
{
    ZDREnginePipeline* pipeline =
        context->scene ? ZDRSceneGetEnginePipeline(context->scene) : nullptr;
    // The pipeline belongs to the scene, but the lights depend on the renderer, so the context
    // goes along.
    return pipeline ? ZDREnginePipelineGetActiveLights(pipeline, context) : nullptr;
}

bool ZDREngineContextGetLightingEnabled(ZDREngineContext* context)
{
    // The order matters: lights that aren't null prove that there is a scene with a pipeline,
    // which the last operand uses without a test. Without a scene, lighting counts as enabled.
    return !ZDREngineContextGetLights(context) || context->usesDefaultLight
        || ZDRSceneGetEnginePipeline(context->scene)->hasLights;
}

ZDRNode* ZDREngineContextGetDefaultLightNode(ZDREngineContext* context)
{
    // Made once and kept when the scene changes. It isn't put into a tree, so its position comes
    // from ZDREngineContextSynchronizeDefaultLight.
    if (!context->defaultLightNode) {
        auto light = ZDRLightCreate();
        ZDRLightSetType(light, kZDRLightTypeOmni);
        context->defaultLightNode = ZDRNodeCreate();
        ZDRNodeSetLight(context->defaultLightNode, light);
    }
    return context->defaultLightNode;
}

void ZDREngineContextSynchronizeDefaultLight(ZDREngineContext* context, ZDRNode* pointOfView)
{
    // The light's node has no parent, so the world matrix of the camera can serve as its local
    // one, and the light shines from the eye. Before the light has been made there is nothing to
    // move.
    if (pointOfView && context->defaultLightNode)
        ZDRTransformsSetTransformMatrix(
            ZDRNodeGetTransform(context->defaultLightNode), ZDRNodeGetWorldMatrix(pointOfView));
}

// What it holds

ZDRRendererContext* ZDREngineContextGetRendererContext(const ZDREngineContext* context)
{
    return context->rendererContext;
}

ZDRResourceManager* ZDREngineContextGetResourceManager(const ZDREngineContext* context)
{
    return context->resourceManager;
}

ZDRFXContext* ZDREngineContextGetFXContext(const ZDREngineContext* context)
{
    return context->fxContext;
}

void ZDREngineContextSetFXContext(ZDREngineContext* context, ZDRFXContext* fxContext)
{
    context->fxContext = fxContext;
}

ZDRDebugInfos* ZDREngineContextGetDebugInfos(const ZDREngineContext* context)
{
    return context->debugInfos;
}

ZDREngineRenderCallbacks* ZDREngineContextGetRenderCallbacks(ZDREngineContext* context)
{
    // Points into the context, so callers set the callbacks in place, and the pointer is good as
    // long as the context lives.
    return &context->renderCallbacks;
}

void* ZDREngineContextGetUserInfo(const ZDREngineContext* context)
{
    return context->userInfo;
}

void ZDREngineContextSetUserInfo(ZDREngineContext* context, void* userInfo)
{
    context->userInfo = userInfo;
}

// Options

HBObject* ZDREngineContextGetRenderingOptionForKey(
    const ZDREngineContext* context, const HBString* key)
{
    return context->options->get(key);
}

bool ZDREngineContextGetBooleanOptionForKey(
    const ZDREngineContext* context, const HBString* key, bool defaultValue)
{
    const HBObject* value = context->options->get(key);
    // The default stands in for a missing option alone; one that is stored as false stays false.
    return value ? HBIsTrue(value) : defaultValue;
}

void ZDREngineContextSetRenderingOptionForKey(
    ZDREngineContext* context, HBString* key, HBObject* value)
{
    context->options->set(key, value);
    // Compared by content, so an equal key from elsewhere works too. The flag follows the stored
    // value, so that whoever sees it finds the new option.
    if (HBEqual(key, kZDREngineRenderingOptionForceLighting))
        context->lightsAreDirty = true;
}

bool ZDREngineContextShouldForceShaderReload(const ZDREngineContext* context)
{
    return context->forcesShaderReload;
}

void ZDREngineContextSetForceShaderReload(ZDREngineContext* context, bool flag)
{
    context->forcesShaderReload = flag;
}

bool ZDREngineContextGetAutoAdjustZRange(const ZDREngineContext* context)
{
    return context->fitsZRange;
}

void ZDREngineContextSetAutoAdjustZRange(ZDREngineContext* context, bool flag)
{
    context->fitsZRange = flag;
}

uint32_t ZDREngineContextGetMaxDrawingCommand(const ZDREngineContext* context)
{
    return context->maxDrawingCommand;
}

void ZDREngineContextSetMaxDrawingCommand(ZDREngineContext* context, uint32_t count)
{
    context->maxDrawingCommand = count;
}

// Times and distances

double ZDREngineContextGetSystemTime(const ZDREngineContext* context)
{
    return context->systemTime;
}

void ZDREngineContextSetSystemTime(ZDREngineContext* context, double time)
{
    context->systemTime = time;
}

double ZDREngineContextGetNextFrameTime(const ZDREngineContext* context)
{
    return context->nextFrameTime;
}

void ZDREngineContextSetNextFrameTime(ZDREngineContext* context, double time)
{
    // Requests of 5.0 and then 3.0 leave 3.0, and a later 4.0 changes nothing. This function can't
    // raise the value, so starting over takes a write of infinity to the field itself.
    context->nextFrameTime = std::min(context->nextFrameTime, time);
}

double ZDREngineContextGetZNear(const ZDREngineContext* context)
{
    return context->zNear;
}

double ZDREngineContextGetZFar(const ZDREngineContext* context)
{
    return context->zFar;
}

// Programs

ZDRCommonProfileProgramTree* ZDREngineContextGetProgramTree(ZDREngineContext* context, bool create)
{
    if (!context->programTree && create) {
        // Without a renderer context the profile is a guess, which ZDREngineContextSetGLContext
        // corrects by dropping a tree that doesn't match.
        context->programTree = ZDRCommonProfileProgramTreeCreate(context->rendererContext
                ? ZDRRendererContextGetProfile(context->rendererContext)
                : kZDRProfileLegacy);
    }
    return context->programTree;
}

ZDRFXProgram* ZDREngineContextEvaluateProgramWithHashCode(ZDREngineContext* context,
    ZDRRendererElementProgramHashCode* hashCode, const ZDREffectProfile* resource)
{
    // Asks for the tree with `create`, so it works before anything else has made one.
    return ZDRCommonProfileProgramTreeGetProgramWithHashCode(
        ZDREngineContextGetProgramTree(context, true), hashCode, resource);
}

ZDRFXProgram* ZDREngineContextEvaluateProgram(ZDREngineContext* context, ZDRNode* node,
    ZDRMesh* mesh, ZDRMaterial* material, const ZDREffectProfile* resource,
    const ZDREffectCommonProfileBindInfo* bindInfo, const HBArray* lights)
{
    // Whether lighting is enabled is part of the key, so the same node and material can get
    // another program once that changes. The hash code is released on return, while the program
    // stays with the tree.
    auto hashCode = ZDRRendererElementProgramHashCodeCreate(
        node, mesh, bindInfo, lights, ZDREngineContextGetLightingEnabled(context), material);
    return ZDREngineContextEvaluateProgramWithHashCode(context, hashCode, resource);
}
