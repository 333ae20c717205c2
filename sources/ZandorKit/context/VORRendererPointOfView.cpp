#include "Host/Compositor/HCAnimation.h"
#include "ZandorKit/classes/VORAnimatableInternal.h"
#include "ZandorKit/classes/VORCamera.h"
#include "ZandorKit/classes/VORHitTestResult.h"
#include "ZandorKit/context/VORRendererInternal.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRPointOfView.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"
#include "ZandorRuntime/Engine/ZDRWarmup.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Utils/ZDRHitTest.h"

#include <cmath>
#include <epoxy/gl.h>
#include <functional>

// The point of view

HBRef<VORNode> VORRenderer::pointOfView() const
{
    return state<VORRendererReserved>().read(&VORRendererReserved::pointOfView);
}

void VORRendererReserved::keepPointOfView(const HBRef<VORNode>& node, bool isAdopted)
{
    HBRef<VORNode> previous = node;
    {
        std::lock_guard lock(fieldsMutex);
        if (isAdopted && node && pointOfView && !pointOfViewIsAdopted)
            return; // the application has chosen, perhaps a moment ago
        std::swap(pointOfView, previous);
        pointOfViewIsAdopted = isAdopted;
    }
    if (node != previous)
        renderer.didChangeValueForKey("pointOfView"_hb);
}

// The engine looks through the scene's first camera, or one of its own, unless it has been told.
void VORRendererReserved::adoptPointOfView(ZDRNode* node)
{
    auto present = renderer.pointOfView();
    if (node && (!present || present->nodeRef() != node))
        keepPointOfView(VORNode::nodeWithNodeRef(node), true);
}

// The engine's own camera stands outside of the scene.
static bool canStillLookFrom(const ZDREngineContext* context, ZDRNode* node)
{
    ZDRProjectionInfos infos;
    return node == context->defaultPointOfView
        || (ZDRGetSceneID(node) == ZDRGetSceneID(context->scene)
            && ZDRNodeGetProjectionInfos(node, &infos));
}

// The node that the engine has chosen may have left the scene or lost its camera since, and others
// may have one. Before the first frame nobody has adopted it yet.
ZDRNode* VORRendererReserved::findPointOfView()
{
    auto context = engineContext();
    ZDRNode* node = ZDREngineContextGetPointOfView(context);
    bool isChosen = !renderer.pointOfView() || read(&VORRendererReserved::pointOfViewIsAdopted);
    if (!node || !isChosen || canStillLookFrom(context, node))
        return node;
    ZDREngineContextSetPointOfView(context, nullptr);
    return ZDREngineContextGetPointOfView(context);
}

static double blurRadius(const HBRef<VORNode>& node)
{
    auto camera = node ? node->camera() : nullptr;
    return camera ? camera->focalBlurRadius() : 0;
}

// The passes for depth of field stay until the blur has gone.
static void keepBlurUntilCompletion(const HBRef<VORCamera>& camera)
{
    static constexpr float kNearlyNone = 0.01f; // as cameras store it
    {
        VORTransactionScope scope;
        VORTransaction::setImmediateMode(true);
        camera->setFocalBlurRadius(kNearlyNone);
    }
    VORTransaction::setCompletionBlock([camera] {
        if (camera->focalBlurRadius() == kNearlyNone)
            camera->setFocalBlurRadius(0);
    });
}

static constexpr int kNoAngle = -1;

static constexpr struct {
    const char* keyPath;
    double (VORCamera::*get)() const;
    int scale; // of an angle: the element of a projection matrix that follows from it
} kLensValues[] = {
    {"camera.xFov", &VORCamera::xFov, 0},
    {"camera.yFov", &VORCamera::yFov, 5},
    {"camera.orthographicScale", &VORCamera::orthographicScale, kNoAngle},
    {"camera.focalDistance", &VORCamera::focalDistance, kNoAngle},
    {"camera.focalBlurRadius", &VORCamera::focalBlurRadius, kNoAngle},
    {"camera.focalSize", &VORCamera::focalSize, kNoAngle},
    {"camera.aperture", &VORCamera::aperture, kNoAngle},
};

// On top of what the value is anyway, or in its place.
static void addAnimation(
    const HBRef<VORNode>& node, HBString* keyPath, double from, double to, bool isAdditive)
{
    auto animation = HCBasicAnimationCreate(keyPath);
    animation->fromValue = VORBoxed(from).object;
    animation->toValue = VORBoxed(to).object;
    animation->duration = VORTransaction::animationDuration();
    animation->timingFunction = VORKitGetImplicitAnimationTimingFunction();
    animation->additive = isAdditive;
    // The next frame may have taken its time before this flush, and must not show the end.
    animation->fillMode = kHCFillModeBackwards;
    node->addAnimation(animation);
}

// As it is when the flight begins: another one may go on from here before the next frame.
static void showLens(const ZDRScene* scene, ZDRNode* node)
{
    if (!ZDRNodeHasCamera(node))
        return;
    ZDRAnimationManager* animations = ZDRSceneGetAnimationManager(scene);
    ZDRAnimationManagerSetSystemTime(animations, ZDRTransactionGetAtomicTime());
    for (auto& value : kLensValues) {
        auto info = ZDRHBTypeGetModelInfoAtPath(node, HBStringCreate(value.keyPath).get());
        auto target = ZDRModelTargetCreateWithModelDescription(&info);
        ZDRAnimationManagerApplyAnimationsForTarget(animations, target);
    }
}

static constexpr uint32_t kComeFrom = 0; // the only command of this function

static bool comeFrom(HBObject* node, uint64_t, HBObject* place, HBString*, double)
{
    auto core = static_cast<VORNode*>(node)->nodeRef();
    auto bytes = ZDRValueGetBytes(static_cast<ZDRValue*>(place));
    if (auto scene = ZDRGetScene(core)) {
        ZDRSceneShowNodeComingFrom(scene, core, *static_cast<const ZDRMatrix4x4*>(bytes));
        showLens(scene, core);
    }
    return true;
}

// From where the old point of view is to the place of the new one. An animation of its transform
// would get in the way of others, and of those who copy or save it.
static void animatePlace(const HBRef<VORNode>& old, const HBRef<VORNode>& node)
{
    auto place = ZDRValueCreate(kZDRBaseTypeMatrix4x4, 1);
    HCTransform3D start = old->worldTransform();
    ZDRValueInitFrom(place, &start);
    VORTransaction::postCommandWithContext(
        nullptr, node.get(), kComeFrom, place, nullptr, comeFrom);
}

static ZDRProjectionInfos projectionOf(const HBRef<VORCamera>& camera)
{
    auto core = camera->cameraRef();
    ZDREntityLockScene lock(core);
    return core->projectionInfos;
}

// The angles that are seen turn into those of the new camera, whichever of them it has been given.
static void animateAngles(
    const HBRef<VORCamera>& from, const HBRef<VORNode>& node, const ZDRVector2& viewport)
{
    static constexpr double kUsualAngle = 60, kNearly = 1e-6;
    ZDRProjectionInfos old = projectionOf(from);
    ZDRVector4 area{0, 0, viewport.x, viewport.y};
    const ZDRMatrix4x4& seen = ZDRProjectionInfosGetMatrix(&old, &area);
    if (seen.m[11] == 0) // a parallel projection of the application's own
        return;
    auto camera = node->camera(), shown = node->presentationNode()->camera();
    bool hasNone = camera->xFov() == 0 && camera->yFov() == 0;
    for (auto& [keyPath, get, scale] : kLensValues) {
        bool isGiven = hasNone ? get == &VORCamera::yFov : (camera.get()->*get)() != 0;
        if (scale == kNoAngle || !isGiven)
            continue;
        double first = std::atan(1 / std::abs(seen.m[scale])) * 360 / M_PI;
        double last = (shown.get()->*get)();
        if (last == 0)
            last = kUsualAngle;
        if (std::abs(first - last) < kNearly)
            continue;
        auto path = HBStringCreate(keyPath);
        if (hasNone) // nothing can be added to 0
            addAnimation(node, path, first, kUsualAngle, false);
        else
            addAnimation(node, path, first - last, 0, true);
    }
}

static void animateLens(
    const HBRef<VORNode>& old, const HBRef<VORNode>& node, const ZDRVector2& viewport)
{
    auto from = old->camera(), to = node->presentationNode()->camera();
    if (!from || !to)
        return;
    bool isOrthographic = to->usesOrthographicProjection();
    bool areAlike = from->usesOrthographicProjection() == isOrthographic
        && !(projectionOf(to).flags & kZDRProjectionCustomMatrix); // which would be lost
    if (areAlike && !isOrthographic)
        animateAngles(from, node, viewport);
    for (auto& [keyPath, get, scale] : kLensValues) {
        double first = (from.get()->*get)(), last = (to.get()->*get)();
        bool applies = get != &VORCamera::orthographicScale || (areAlike && isOrthographic);
        if (scale == kNoAngle && first != last && applies)
            addAnimation(node, HBStringCreate(keyPath).get(), first - last, 0, true);
    }
}

void VORRenderer::setPointOfView(const HBRef<VORNode>& node)
{
    auto& own = state<VORRendererReserved>();
    auto previous = pointOfView();
    if (node == previous)
        return own.keepPointOfView(node, !node);
    own.keepPointOfView(node, false);

    bool isAnimated = previous && node && !VORTransaction::disableActions()
        && VORTransaction::animationDuration() > 0;
    if (isAnimated)
        VORTransaction::flush(); // the way leads between the places that have been set
    HBRef<VORNode> start = isAnimated ? own.read(&VORRendererReserved::startOfFlight) : nullptr;
    if (isAnimated && !start)
        start = previous;
    own.exchange(&VORRendererReserved::startOfFlight, start);
    auto old = start ? start->presentationNode() : nullptr;
    VORTransactionScope scope;
    if (isAnimated && node->camera() && blurRadius(old) != 0 && blurRadius(node) == 0)
        keepBlurUntilCompletion(node->camera());
    VORTransaction::postCommandWithContext(own.coreScene().get(), this,
        kVORRendererCommandPointOfView, node, nullptr, VORCommandApplyFunction<VORRenderer>);
    if (isAnimated) {
        animateLens(old, node, own.read(&VORRendererReserved::viewport));
        animatePlace(old, node);
    }
}

static bool hasDepthOfField(ZDRNode* node)
{
    ZDRCamera* camera = node ? ZDRNodeGetCamera(node) : nullptr;
    return camera && ZDRCameraHasDepthOfField(camera);
}

void VORRendererReserved::applyPointOfView(const VORNode* node)
{
    exchange(&VORRendererReserved::startOfFlight, HBRef<VORNode>());
    auto context = engineContext();
    auto core = node ? node->nodeRef() : nullptr;
    bool hadDepthOfField = hasDepthOfField(ZDREngineContextGetPointOfView(context));
    ZDREngineContextSetPointOfView(context, core);
    if (core && hasDepthOfField(core) != hadDepthOfField)
        ZDRFXInvalidatePasses(context);
}

// Hit tests and projection

// The renderer and its scene, locked for questions about the last frame. What is drawn and what is
// asked for go the same way from the world into the picture.
struct VORRendererView {
    explicit VORRendererView(VORRendererReserved& renderer)
        : lock(&renderer.renderer, renderer.mutex)
        , scene((renderer.followScene(), renderer.coreScene()))
        , sceneLock(scene)
        , context(renderer.engineContext())
    {
        renderer.returnToLastMoment();
        renderer.findPointOfView();
        eye = ZDRQuentaEngineGetEye(context);
    }

    bool getViewProjection(ZDRNode* from, const ZDRVector2& viewport, ZDRMatrix4x4* matrix) const
    {
        return from
            && ZDRQuentaEngineGetViewProjection(
                context, from, nullptr, {0, 0, viewport.x, viewport.y}, matrix);
    }

    HBObjectLock<HBRecursiveMutex> lock;
    HBRef<ZDRScene> scene;
    ZDREntityLockScene sceneLock;
    HBRef<ZDREngineContext> context;
    HBRef<ZDRNode> eye; // null when nothing can be seen
};

HBArrayOf<VORHitTestResult> VORRenderer::hitTest(
    const ZDRVector2& point, const HBRef<HBDictionary>& options)
{
    auto viewport = state<VORRendererReserved>().read(&VORRendererReserved::viewport);
    return hitTest(point, viewport, options);
}

// The runtime starts at a node of its own.
static HBRef<HBDictionary> runtimeOptions(const HBRef<HBDictionary>& options)
{
    auto root = options ? HBCast<VORNode>(options->get(VORHitTestRootNodeKey)) : nullptr;
    if (!root)
        return options;
    auto copy = HBDictionaryCreateMutableCopy(options);
    copy->set(VORHitTestRootNodeKey, root->nodeRef());
    return copy;
}

HBArrayOf<VORHitTestResult> VORRenderer::hitTest(
    const ZDRVector2& point, const ZDRVector2& viewport, const HBRef<HBDictionary>& options)
{
    VORRendererView view(state<VORRendererReserved>());
    ZDRMatrix4x4 matrix;
    ZDRVector3 ends[] = {{point.x, point.y, 0}, {point.x, point.y, 1}};
    if (!view.scene || !view.getViewProjection(view.eye, viewport, &matrix)
        || !ZDRUnProjectPoints(ends, 2, matrix, ends, viewport.x, viewport.y))
        return nullptr;
    auto known = runtimeOptions(options);
    auto results = ZDRSceneCreateHitTestResultsWithSegment(view.scene, {ends[0], ends[1]}, known);
    return results ? VORHitTestResult::hitTestResultsFromHitTestResultRef(results) : nullptr;
}

HBArrayOf<VORHitTestResult> VORRenderer::hitTestWithSegmentFromPoint(
    const VORVector3& from, const VORVector3& to, const HBRef<HBDictionary>& options)
{
    VORRendererView view(state<VORRendererReserved>());
    auto root = view.scene ? scene()->rootNode() : nullptr;
    return root ? root->hitTestWithSegmentFromPoint(from, to, options) : nullptr;
}

bool VORRenderer::isNodeInsideFrustum(const HBRef<VORNode>& node, const HBRef<VORNode>& pointOfView)
{
    auto viewport = state<VORRendererReserved>().read(&VORRendererReserved::viewport);
    return isNodeInsideFrustum(node, pointOfView, viewport);
}

// The node's box, and where it stands: as set, or as shown.
static bool getPlacedBox(const HBRef<VORNode>& node, ZDRAABB* box, ZDRMatrix4x4* matrix)
{
    VORVector3 minimum, maximum;
    *matrix = node->worldTransform();
    if (!node->getBoundingBoxMin(&minimum, &maximum))
        return false;
    *box = {(minimum + maximum) * 0.5, (maximum - minimum) * 0.5};
    return true;
}

bool VORRenderer::isNodeInsideFrustum(
    const HBRef<VORNode>& node, const HBRef<VORNode>& pointOfView, const ZDRVector2& viewport)
{
    VORRendererView view(state<VORRendererReserved>());
    auto seenFrom = pointOfView ? pointOfView : this->pointOfView();
    ZDRPlane planes[6];
    ZDRAABB box;
    ZDRMatrix4x4 matrix, viewProjection;
    if (!node || !seenFrom || !getPlacedBox(node, &box, &matrix)
        || !view.getViewProjection(seenFrom->nodeRef().get(), viewport, &viewProjection))
        return false;
    ZDRExtractFrustumPlanesFromMVP(viewProjection, planes);
    return ZDRFrustumClassifyLocalBox(planes, box, matrix) != kZDRFrustumOutside;
}

VORVector3 VORRenderer::projectPoint(const VORVector3& point)
{
    return projectPoint(point, state<VORRendererReserved>().read(&VORRendererReserved::viewport));
}

VORVector3 VORRenderer::projectPoint(const VORVector3& point, const ZDRVector2& viewport)
{
    VORVector3 result = point;
    projectPoints(&result, 1, viewport);
    return result;
}

// Each by itself: one that has no place in the picture keeps its value.
void VORRenderer::projectPoints(VORVector3* points, int64_t count, const ZDRVector2& viewport)
{
    VORRendererView view(state<VORRendererReserved>());
    ZDRMatrix4x4 matrix;
    if (!view.getViewProjection(view.eye, viewport, &matrix))
        return;
    for (int64_t i = 0; i < count; i++)
        ZDRProjectPoints(&points[i], 1, matrix, &points[i], viewport.x, viewport.y);
}

VORVector3 VORRenderer::unprojectPoint(const VORVector3& point)
{
    return unprojectPoint(point, state<VORRendererReserved>().read(&VORRendererReserved::viewport));
}

VORVector3 VORRenderer::unprojectPoint(const VORVector3& point, const ZDRVector2& viewport)
{
    VORRendererView view(state<VORRendererReserved>());
    ZDRMatrix4x4 matrix;
    VORVector3 result;
    bool isFound = view.getViewProjection(view.eye, viewport, &matrix)
        && ZDRUnProjectPoints(&point, 1, matrix, &result, viewport.x, viewport.y);
    return isFound ? result : point;
}

// Warm-up

// Uploads go through a renderer with a GL context of its own that shares objects with this one's,
// so that this one can draw meanwhile.
static HBRef<VORRenderer> createPreloadRenderer(const HGLContext* shared)
{
    auto context = HGLContextCreate(shared->pixelFormat, const_cast<HGLContext*>(shared));
    if (!context) {
        VORKitLogErr("prepareObject:shouldAbortBlock failed to create a shared context");
        return nullptr;
    }
    return VORRenderer::offscreenRendererWithSize({1, 1}, context);
}

bool VORRenderer::prepareObject(
    const HBRef<VORAnimatable>& object, const std::function<bool()>& shouldAbort)
{
    auto& own = state<VORRendererReserved>();
    auto shared = context();
    if (!shared) {
        VORKitLogErr("prepareObject:shouldAbortBlock renderer has no GL context");
        return false;
    }
    auto preloading = own.read(&VORRendererReserved::preloadRenderer);
    if (!preloading || !HGLContextsShareObjects(preloading->context().get(), shared)) {
        auto made = createPreloadRenderer(shared);
        std::lock_guard lock(own.fieldsMutex);
        if (own.preloadRenderer == preloading) // else another thread was first
            std::swap(own.preloadRenderer, made);
        preloading = own.preloadRenderer;
    }
    VORTransaction::flush();
    return preloading && preloading->state<VORRendererReserved>().preload(object, shouldAbort);
}

template <class T> using Warmup = bool (*)(T*, ZDREngineContext*, const ZDRWarmupAbortBlock&);

// False for an object of another class, too.
template <class T>
static bool warmUp(HBObject* object, Warmup<T> upload, ZDREngineContext* context,
    const std::function<bool()>& shouldAbort)
{
    T* known = HBCast<T>(object);
    return known && upload(known, context, shouldAbort);
}

bool VORRendererReserved::preload(
    const HBRef<VORAnimatable>& object, const std::function<bool()>& shouldAbort)
{
    auto core = object ? object->coreObject() : nullptr;
    auto context = engineContext();
    HGLContextLock glLock(renderer.context().get());
    HBObjectLock lock(&renderer, mutex);
    if (!glLock || !core || !offscreenFramebuffer)
        return false;
    ZDREntityLockScene sceneLock(core);
    ZDRRendererContextBindFramebuffer(context->rendererContext, offscreenFramebuffer);
    glViewport(0, 0, 1, 1);
    bool isDone =
        warmUp<ZDRScene>(core, ZDRWarmupSceneVRAMResourcesForEngineContext, context, shouldAbort)
        || warmUp<ZDRNode>(
            core, ZDRWarmupNodeTreeVRAMResourcesForEngineContext, context, shouldAbort)
        || warmUp<ZDRGeometry>(
            core, ZDRWarmupGeometryVRAMResourcesForEngineContext, context, shouldAbort)
        || warmUp<ZDRMaterial>(
            core, ZDRWarmupMaterialVRAMResourcesForEngineContext, context, shouldAbort);
    ZDRRendererContextUnbindFramebuffer(context->rendererContext);
    glFlush();
    return isDone;
}
