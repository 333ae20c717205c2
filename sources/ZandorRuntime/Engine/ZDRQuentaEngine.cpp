/*
 * Builds the adaptor of the built-in engine and draws with it, either a whole frame of a scene or
 * one tree of nodes for a pass. A frame takes over the changes queued in the pipeline, flushes the
 * resources, deforms meshes, takes over what that has changed and then processes the passes,
 * between a push and a pop of the renderer's states. A tree gets its own projection and view on
 * the transform stacks, which are popped once the pipeline has rendered it. Both work on the
 * engine context: the frame refreshes its lights and default point of view, the tree its near and
 * far planes.
 */
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"

#include "Host/Base/HBClock.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRPointOfView.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/Engine/ZDRProfiler.h"
#include "ZandorRuntime/Math/ZDRMirror.h"

#include <cmath>

// Creation

HBRef<ZDREngineAdaptor> ZDRQuentaEngineCreateWithOptions(HBDictionary* options)
{
    // One static buffer serves the one profiler of the process, so the memory outlives each
    // adaptor. With at most 72 bytes a block, 8192 bytes hold 113 blocks if nothing else is kept
    // in them.
    alignas(16) static char profilerBlocks[8192];
    ZDRProfilerCreate(profilerBlocks, sizeof profilerBlocks);
    ZDRProfilerEnable(true);
    return ZDREngineAdaptorCreateWithOptions(
        {ZDRQuentaEngineSetupEngineWithScene, ZDRQuentaEngineRenderScene, ZDRQuentaEngineCleanup},
        options);
}

HBRef<ZDREngineAdaptor> ZDRQuentaEngineCreate()
{
    return ZDRQuentaEngineCreateWithOptions(nullptr);
}

HBRef<ZDREngineAdaptor> ZDRCreateBuiltInQuentaEngine()
{
    return ZDRQuentaEngineCreate();
}

// The options are not looked at, and the result is true whatever the scene.
bool ZDRQuentaEngineSetupEngineWithScene(ZDREngineAdaptor* adaptor, ZDRScene* scene, HBDictionary*)
{
    ZDREngineContextSetupWithScene(adaptor->context, scene);
    return true;
}

void ZDRQuentaEngineCleanup(ZDREngineAdaptor* adaptor)
{
    ZDREngineContextCleanup(adaptor->context);
    ZDRProfilerCleanup();
}

// A frame

static void takeOverChanges(ZDREngineContext* context, ZDREnginePipeline* pipeline)
{
    // The second run of the queue, after the meshes are deformed, is not part of this time.
    double start = HBClockNow();
    ZDREnginePipelineApplyNotificationQueue(pipeline);
    context->rendererContext->stats.syncTime += HBClockNow() - start;
    // The pipeline counts changes and the context keeps the count it saw last, so several contexts
    // on one scene each notice a change for themselves. The stale default has to go before the
    // point of view is asked for below.
    if (context->cameraChangeCount != pipeline->cameraChangeCount) {
        context->cameraChangeCount = pipeline->cameraChangeCount;
        context->defaultPointOfView = nullptr;
    }
    context->lightsAreDirty = true; // attributes of the scene may ask for the default light
    // Called for its effect: it brings the lights up to date, and the result is not needed here.
    ZDREngineContextGetLights(context);
    ZDREngineContextSynchronizeDefaultLight(context, ZDREngineContextGetPointOfView(context));
}

// An application's program can't bend its mesh.
static bool hasOwnProgram(const ZDRNode* node)
{
    return node->geometry && ZDRGeometryIsAlwaysRendered(node->geometry);
}

// Morphers go first, so that a node in both sets has been morphed when its skinner updates the
// mesh. Nodes in a set that have no such controller are passed over.
static void deformMeshes(ZDREnginePipeline* pipeline)
{
    for (auto [node, nothing] : pipeline->nodeSets[kZDREngineNodesWithMorpher]) {
        if (ZDRMorpher* morpher = ZDRNodeGetMorpher(node))
            ZDRMorpherUpdateIfNeeded(morpher, node);
    }
    for (auto [node, nothing] : pipeline->nodeSets[kZDREngineNodesWithSkinner]) {
        ZDRSkinner* skinner = ZDRNodeGetSkinner(node);
        if (!skinner)
            continue;
        // Set anew in each frame and before the update, because the node may have got another
        // geometry since. A node without geometry counts as having no program of its own.
        skinner->hasOwnProgram = hasOwnProgram(node);
        ZDRSkinnerUpdateCurrentMesh(skinner, node);
    }
}

bool ZDRQuentaEngineRenderScene(ZDREngineAdaptor* adaptor, void*, double time)
{
    // Context, scene and pipeline are held to the end of the frame, even if something called while
    // drawing lets go of them.
    HBRef<ZDREngineContext> context = adaptor->context;
    // Reset before the early return too, so that the time left by the last frame does not linger
    // when nothing is drawn.
    context->nextFrameTime = INFINITY;
    HBRef<ZDRScene> scene = context->scene;
    // This comes before the states are pushed, so there is nothing to pop on this way out.
    if (!scene || !context->rendererContext)
        return false;
    ZDRRendererContext* renderer = context->rendererContext;
    HBRef<ZDREnginePipeline> pipeline = ZDRSceneGetEnginePipeline(scene);
    ZDRRendererContextPushAllStates(renderer);
    ZDRRendererContextResetAllStates(renderer);
    takeOverChanges(context, pipeline);
    ZDRRendererContextSetDefaultOptions(renderer);
    ZDRResourceManagerFlush(context->resourceManager, renderer);
    deformMeshes(pipeline);
    ZDREnginePipelineApplyNotificationQueue(pipeline); // some nodes show another mesh now
    ZDRFXProcessPasses(context, time);
    ZDRRendererContextPopAllStates(renderer);
    ZDRRendererContextRestoreSamplers(renderer);
    return true;
}

// A tree

static ZDRFXRenderPass* defaultPass()
{
    // Made at the first call and then kept for the life of the process: the leaked reference means
    // that no destructor takes the pass away at exit.
    static ZDRFXRenderPass* const pass = ZDRFXRenderPassCreate().leak();
    return pass;
}

void ZDRQuentaEngineRenderGeometry()
{
    defaultPass();
}

void ZDREngineRenderGeometry()
{
    defaultPass();
}

// The stacks that a tree replaces. Each is pushed once and popped once, so a tree drawn within
// another leaves the outer matrices as they were.
static constexpr ZDRRendererContextTransformStack kStacks[] = {
    kZDRTransformStackModel, kZDRTransformStackProjection, kZDRTransformStackView};

// The planes of a light make its shadows as dark as they are, so that only the eye's are fitted.
static bool fitsZRange(const ZDREngineContext* context, ZDRNode* pointOfView)
{
    // The context's own point of view is fitted even without a camera, for example when the scene
    // is looked at from a light.
    return context->fitsZRange
        && (ZDRNodeGetCamera(pointOfView) || pointOfView == context->pointOfView);
}

// Leaves the near and far planes in the context as a by-product. On false the projection stack is
// as it was before.
static bool multiplyProjection(ZDREngineContext* context, const ZDREngineSubTree& tree)
{
    ZDRRendererContext* renderer = context->rendererContext;
    ZDRVector4 viewport = ZDRRendererContextGetViewport(renderer);
    ZDRMatrix4x4 matrix;
    if (!tree.pointOfView || !context->scene
        || !ZDRNodeGetProjectionMatrix(tree.pointOfView, &viewport,
            fitsZRange(context, tree.pointOfView), context->scene, tree.mirrorNode, &matrix,
            &context->zNear, &context->zFar))
        return false;
    // Multiplied and not set, because the stack may already hold the shift by a part of a pixel.
    // The camera below gets the matrix without that shift.
    ZDRRendererContextMultMatrix4x4(renderer, kZDRTransformStackProjection, matrix);
    if (ZDRCamera* camera = ZDRNodeGetCamera(tree.pointOfView))
        ZDRCameraSetCurrentFrameProjectionMatrix(camera, matrix);
    return true;
}

// An eye that can give a projection is kept, and so is any eye while there is no scene. Otherwise
// the first camera below the root takes its place. The infos themselves are not used, just whether
// there are any.
static ZDRNode* eyeOrFirstCamera(const ZDREngineContext* context, ZDRNode* eye)
{
    ZDRProjectionInfos infos;
    if (!context->scene || (eye && ZDRNodeGetProjectionInfos(eye, &infos)))
        return eye;
    return ZDRGetFirstNodeWithCameraAttribute(ZDRSceneGetRootNode(context->scene));
}

ZDRNode* ZDRQuentaEngineGetEye(ZDREngineContext* context)
{
    return eyeOrFirstCamera(context, ZDREngineContextGetPointOfView(context));
}

bool ZDRQuentaEngineGetViewProjection(const ZDREngineContext* context, ZDRNode* eye,
    ZDRNode* mirror, const ZDRVector4& viewport, ZDRMatrix4x4* matrix)
{
    ZDRMatrix4x4 projection, view = kZDRMatrix4x4Identity;
    // Null in place of the planes: asking for this matrix must not disturb those that the context
    // keeps for drawing.
    if (!ZDRNodeGetProjectionMatrix(eye, &viewport, fitsZRange(context, eye), context->scene,
            mirror, &projection, nullptr, nullptr))
        return false;
    // The view is not mirrored here, unlike in setView. There real points are reflected on their
    // way to the eye; here the points already lie where the reflection seems to be, and the mirror
    // matters just for the projection.
    ZDRMatrix4x4Invert(ZDRNodeGetWorldMatrix(eye), &view);
    ZDRMatrix4x4Mult(view, projection, matrix);
    return true;
}

static void setView(const ZDREngineContext* context, const ZDREngineSubTree& tree)
{
    if (tree.pointOfView) {
        ZDRMatrix4x4 world = ZDRNodeGetWorldMatrix(tree.pointOfView), view = kZDRMatrix4x4Identity;
        if (tree.mirrorNode && context->scene) {
            ZDRMatrix4x4 mirror, mirrored;
            ZDRComputeMirrorMatrix(context->scene, tree.mirrorNode, &mirror);
            // The eye's world matrix comes first and the mirror is applied to it, which puts the
            // eye behind the mirror plane. The view is then the inverse of that.
            ZDRMatrix4x4Mult(world, mirror, &mirrored);
            world = mirrored;
        }
        ZDRMatrix4x4Invert(world, &view);
        ZDRRendererContextLookAtMatrix(context->rendererContext, view);
    }
    // Taken from the matrices on the stacks, so projection and view must both be there. It is done
    // without a point of view as well, where the view stays as it is.
    ZDRRendererContextExtractFrustum(context->rendererContext);
}

// Needs a scene and a pass. A point of view among the inputs of the pass goes before that of the
// context, and options that are not set count as off.
static ZDREngineSubTree makeSubTree(ZDREngineContext* context, ZDRFXRenderPass* pass)
{
    auto isOn = [context](const HBString* key) {
        return ZDREngineContextGetBooleanOptionForKey(context, key, false);
    };
    auto pointOfView = HBCast<ZDRNode>(ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassPointOfView));
    return {
        .pipeline = ZDRSceneGetEnginePipeline(context->scene),
        .engineContext = context,
        .pass = pass,
        .pointOfView = pointOfView ? pointOfView : ZDREngineContextGetPointOfView(context),
        .mirrorNode = context->fxContext ? ZDRFXContextGetMirrorNode(context->fxContext) : nullptr,
        .showsBoundingBoxes = isOn(kZDREngineRenderingOptionShowBoundingBoxes),
        .showsBoundingSpheres = isOn(kZDREngineRenderingOptionShowBoundingSpheres),
        .ignoresInfiniteFloors =
            HBIsTrue(ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassIgnoreInfiniteFloor)),
    };
}

// Other passes draw their trees without the background, and so does a context without effects.
static void drawBackground(ZDREngineContext* context, const ZDRFXRenderPass* pass)
{
    ZDREffectSlot* background = ZDRSceneGetBackgroundMap(context->scene, false);
    if (background && context->fxContext && pass == ZDRFXContextGetMainPass(context->fxContext))
        ZDREngineContextRenderBackgroundMap(context, background);
}

// Does nothing without scene or root. The root is held while it is drawn, as is the point of view
// below, since the tree itself has plain pointers.
void ZDRQuentaEngineRenderNodeTree(ZDREngineContext* context, ZDRFXRenderPass* pass, ZDRNode* root)
{
    if (!context->scene || !root)
        return;
    HBRef<ZDRNode> keptRoot = root;
    ZDRRendererContext* renderer = context->rendererContext;
    for (auto stack : kStacks) {
        ZDRRendererContextPushTransforms(renderer, stack);
        ZDRRendererContextSetMatrix4x4(renderer, stack, kZDRMatrix4x4Identity);
    }
    if (!pass)
        pass = defaultPass();
    // This sets the projection matrix, so it must come after the reset to identity and before the
    // camera's projection is multiplied in; later it would wipe that out.
    ZDRQuentaEngineSetJitteredProjectionMatrix(context, pass);

    ZDREngineSubTree tree = makeSubTree(context, pass);
    tree.pointOfView = eyeOrFirstCamera(context, tree.pointOfView);
    // A failure is accepted: the tree is then drawn with the identity, or with the shift alone, as
    // projection.
    multiplyProjection(context, tree);
    HBRef<ZDRNode> keptPointOfView = tree.pointOfView;
    setView(context, tree);
    // In a floor, and for a mirrored camera.
    bool isMirrored =
        ZDRMatrix4x4IsMirror(ZDRRendererContextGetMatrix4x4(renderer, kZDRTransformStackView));
    // A mirrored view turns the winding of triangles round, so the front face is switched for this
    // tree and set back afterwards. If it is off already, it is left alone.
    bool turnsFrontFace = isMirrored && ZDRRendererContextGetFrontFace(renderer);
    if (turnsFrontFace)
        ZDRRendererContextSetFrontFace(renderer, false);
    drawBackground(context, pass);
    ZDREnginePipelineRenderSubTree(tree, root);
    if (turnsFrontFace)
        ZDRRendererContextSetFrontFace(renderer, true);
    for (auto stack : kStacks)
        ZDRRendererContextPopTransforms(renderer, stack);
}
