/*
 * Draws frames of a renderer's scene and keeps the clock that decides which moment they show. A
 * frame goes from drawInGLContext through draw to drawScene, which moves the clock, applies
 * animations, constraints and deformers in that order, and lets the engine render. What must wait
 * until the locks are gone travels back in a VORRendererFrame, and finish hands it out. An
 * evaluation without a picture ends after the animations. The clock turns system time into scene
 * time while the renderer plays.
 */
#include "Host/Base/HBClock.h"
#include "ZandorKit/classes/VORAnimatableInternal.h"
#include "ZandorKit/context/VORRendererInternal.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Controllers/ZDRConstraintManager.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"
#include "ZandorRuntime/FXDeformer/ZDRFXDeformerManager.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <algorithm>
#include <epoxy/gl.h>

// Gives the values of the scene their state at the time of the frame. True while they change with
// the system time.
static bool animate(ZDRScene* scene, double systemTime, double sceneTime,
    std::vector<HBRef<ZDRAnimationManager>>* managers)
{
    bool changes = false;
    ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
    if (HBRef<ZDRAnimationManager> animations = ZDRSceneGetAnimationManager(scene)) {
        ZDRAnimationManagerApply(animations, systemTime, sceneTime);
        changes = ZDRAnimationManagerNeedsRedraw(animations);
        managers->push_back(std::move(animations));
    }
    // The call stands left of the operator because it has to run in each case: behind `changes ||`
    // it would be skipped as soon as the scene's own manager wants a redraw.
    return ZDRAnimationManagerApplyForScene(scene, systemTime, sceneTime, managers) || changes;
}

static void applyConstraints(ZDRScene* scene)
{
    if (ZDRConstraintManager* constraints = ZDRSceneGetControllerManager(scene))
        ZDRConstraintManagerApply(constraints);
}

static void applyDeformers(ZDRScene* scene)
{
    if (scene->deformerManager)
        ZDRFXDeformerManagerApply(scene->deformerManager);
}

// Constraints follow the animations, and deformers follow both. The times are added up, as the log
// layer divides the sums by the number of frames: from a start at 10.000 to an end at 10.002,
// animTime grows by 2 ms. The deformers count in neither sum.
static bool prepare(ZDRScene* scene, double systemTime, double sceneTime, VORRendererFrame* frame,
    ZDRRendererContextStats* stats)
{
    double start = HBClockNow();
    bool changes = animate(scene, systemTime, sceneTime, &frame->animations);
    double animated = HBClockNow();
    applyConstraints(scene);
    stats->animTime += animated - start;
    stats->cstrTime += HBClockNow() - animated;
    applyDeformers(scene);
    return changes;
}

// Ends early without a scene or manager, during a frame of the scene, when the last moment belongs
// to another scene, or when the manager can't go back. Otherwise constraints and deformers follow
// in the order that prepare uses.
void VORRendererReserved::returnToLastMoment()
{
    auto shown = coreScene();
    HBRef<ZDRAnimationManager> animations = shown ? ZDRSceneGetAnimationManager(shown) : nullptr;
    if (!animations || shown->frameDepth || lastMoment.sceneID != ZDRGetSceneID(shown)
        || !ZDRAnimationManagerReturnToFrame(
            animations, lastMoment.systemTime, lastMoment.sceneTime))
        return;
    applyConstraints(shown);
    applyDeformers(shown);
}

// The mean of many pictures, each of which is moved by a part of a pixel. Only the last one is
// shown. The one before them has made the graph of passes, so they are switched on a second time.
static void refine(ZDREngineAdaptor* engine, ZDREngineContext* context, double sceneTime)
{
    ZDRFXSetEnableJittering(context, true);
    // Starts the mean anew. With 8 iterations, the first seven (left from 8 to 2) don't update the
    // main frame buffer, and the eighth does. The scene isn't prepared again in between.
    ZDRFXJitteringReset(context);
    for (int32_t left = ZDRFXJitteringGetTotalIterations(); left > 0; left--) {
        ZDRFXJitteringSetUpdatesMainFrameBuffer(context, left == 1);
        ZDREngineAdaptorRender(engine, nullptr, sceneTime);
    }
    ZDRFXSetEnableJittering(context, false);
}

// Asks about the framebuffer that is bound at the moment, so the target has to be bound before.
static bool canDrawInto(ZDRRendererContext* renderer)
{
    GLenum status = glCheckFramebufferStatus(GL_FRAMEBUFFER);
    renderer->stats.getCount++;
    if (status != GL_FRAMEBUFFER_COMPLETE)
        VORKitLogErr("drawInGLContext: there is no framebuffer to draw into (%x)", status);
    return status == GL_FRAMEBUFFER_COMPLETE;
}

namespace {

// Also ends with an exception from a callback.
class FrameScope {
public:
    // Counts instead of setting a flag, since frames nest: an inner one takes the depth from 1 to
    // 2 and back to 1, and the outer one still counts as running.
    explicit FrameScope(int32_t& depth)
        : depth(depth)
    {
        depth++;
    }
    ~FrameScope() { depth--; }
    FrameScope(const FrameScope&) = delete;
    FrameScope& operator=(const FrameScope&) = delete;

private:
    int32_t& depth;
};

} // namespace

// Callbacks may have set another scene: in this frame, or in one that an exception has ended.
VORRendererFrame VORRendererReserved::draw(HGLContext* glContext)
{
    // The second look for a new scene has to wait until drawScene has lowered the depth. If the
    // engine gets another scene there, the point of view belongs to the old one and is dropped,
    // lest finish adopt it. The animations stay in the frame, so their callbacks still run.
    HBObjectLock lock(&renderer, mutex);
    renderer.setContext(glContext);
    followScene();
    VORRendererFrame frame = drawScene();
    if (followScene())
        frame.pointOfView = nullptr;
    return frame;
}

VORRendererFrame VORRendererReserved::drawScene()
{
    FrameScope scope(frameDepth);
    // A given time has already moved the clock, in setSystemTime or evaluateAnimations. Two frames
    // drawn after one such call thus use the same scene time.
    if (std::isnan(givenSystemTime) && !isFrozen)
        advanceClock(HBClockNow());

    HBRef<ZDREngineAdaptor> engine = renderer.engine();
    HBRef<ZDREngineContext> context = ZDREngineAdaptorGetContext(engine);
    HBRef<ZDRScene> drawn = context->scene;
    ZDRRendererContext* rendererContext = context->rendererContext;
    // Cleared before the early return below, so a frame that draws nothing asks for no further
    // one.
    bool wasAnimating = isAnimating.exchange(false);
    nextFrameTime = INFINITY;
    if (drawn != coreScene())
        VORKitLogErr("drawInGLContext:lock: inconsistency");
    if (!drawn || !canDrawInto(rendererContext))
        return {};

    ZDRVector4 area = ZDRRendererContextGetViewport(rendererContext);
    exchange(&VORRendererReserved::viewport, {area.z, area.w});
    // The other figures go on adding up over the frames. With drawStep back at zero, drawnElements
    // tells of this frame alone.
    if (isFrozen)
        ZDRRendererContextResetStats(rendererContext);
    else
        rendererContext->stats.drawStep = 0;

    auto log = read(&VORRendererReserved::logLayer);
    if (log)
        log->frameWillDraw(context);

    // Taken in the order flush, scene and released the other way round, so the scene's depth goes
    // down while the scene is still locked.
    ZDRTransactionLockScope flushLock;
    ZDREntityLockScene sceneLock(drawn);
    FrameScope sceneScope(drawn->frameDepth);
    if (rendererContext->profile == kZDRProfileLegacy) {
        glMatrixMode(GL_MODELVIEW);
        glLoadIdentity();
    }
    VORRendererFrame frame;
    // With a sceneTime of 4 and a timeAhead of 0.5 the frame shows 4.5, while the clock stays at
    // 4. lastMoment gets the sum, since returnToLastMoment has to find what was shown.
    double shownTime = sceneTime + timeAhead;
    lastMoment = {ZDRGetSceneID(drawn), systemTime, shownTime};
    bool changes = prepare(drawn, systemTime, shownTime, &frame, &rendererContext->stats);
    isAnimating = changes || isMovedByOwner;
    // The first frame after an animation has ended counts as changed too.
    if (isAnimating || wasAnimating)
        context->sceneHasChanged = true;

    findPointOfView(); // the last change may have taken its camera away
    bool isRefined = !isPrivate && isJitteringEnabled && ZDRFXJitteringSupported(context)
        && !ZDREngineContextGetMaxDrawingCommand(context);
    if (isRefined)
        ZDRFXSetEnableJittering(context, true);
    ZDREngineContextSetSystemTime(context, systemTime);
    ZDREngineAdaptorRender(engine, nullptr, shownTime);
    drawnElements = rendererContext->stats.drawStep;
    if (isRefined)
        refine(engine, context, shownTime);

    ZDRRendererContextFinishStats(rendererContext);
    bool isSliding = log && log->isSliding(); // a slide that ends meanwhile needs a last frame
    if (log && ZDRFXJitteringGetUpdatesMainFrameBuffer(context))
        log->frameDidDraw(context);
    if (isSliding)
        ZDREngineContextSetNextFrameTime(context, HBClockNow());
    ZDREngineContextSetForceShaderReload(context, false);
    double next = ZDREngineContextGetNextFrameTime(context);
    // While something moves, the next frame is due at once: INFINITY becomes the present time, and
    // an earlier time from the engine stays.
    nextFrameTime = isAnimating ? std::min(next, HBClockNow()) : next;
    frame.pointOfView = ZDREngineContextGetPointOfView(context);
    // The exchange empties the field, so the next frame starts a list of its own.
    std::ranges::move(std::exchange(animationsOfLayers, {}), std::back_inserter(frame.animations));
    return frame;
}

// Runs without the locks of the frame, as callbacks may draw again or set another scene. A frame
// that drew nothing has an empty list and no point of view, and nothing happens.
void VORRendererReserved::finish(const VORRendererFrame& frame)
{
    for (ZDRAnimationManager* animations : frame.animations)
        ZDRAnimationManagerTriggerCallbacks(animations);
    if (frame.pointOfView)
        adoptPointOfView(frame.pointOfView);
}

void VORRenderer::drawInGLContext(const HBRef<HGLContext>& context)
{
    HBRef<VORRenderer> self = this; // what is called may let go of it
    auto& own = state<VORRendererReserved>();
    VORRendererFrame frame;
    {
        HGLContextLock lock(context);
        if (!lock)
            return;
        frame = own.draw(context);
    }
    own.finish(frame);
}

// The engine prepares a scene at the beginning of a frame. Here there is none.
void VORRendererReserved::drawTree(ZDRNode* node)
{
    // Neither the clock nor the animations move here. Notifications and resources that wait are
    // dealt with first, and the states of the renderer context are pushed and popped around the
    // drawing.
    HBObjectLock lock(&renderer, mutex);
    auto context = engineContext();
    if (!context->scene || !canDrawInto(context->rendererContext))
        return;
    FrameScope scope(frameDepth);
    ZDRTransactionLockScope flushLock;
    ZDREntityLockScene sceneLock(context->scene);
    ZDREnginePipelineApplyNotificationQueue(ZDRSceneGetEnginePipeline(context->scene));
    ZDRResourceManagerFlush(context->resourceManager, context->rendererContext);
    ZDRRendererContextPushAllStates(context->rendererContext);
    ZDRRendererContextSetDefaultOptions(context->rendererContext);
    ZDRQuentaEngineRenderNodeTree(context, nullptr, node);
    ZDRRendererContextPopAllStates(context->rendererContext);
}

void VORNode::renderInContext(const HBRef<HGLContext>& context) const
{
    VORTransaction::flush();
    auto renderer = VORRenderer::rendererWithContext(context);
    renderer->setScene(scene());
    HGLContextLock lock(context);
    if (lock)
        VORRendererReserved::of(renderer).drawTree(nodeRef().get());
}

// The inner block gives the locks back before finish runs the callbacks. Without a scene the
// result is false, though the clock has moved. A frozen renderer keeps its scene time but still
// applies the animations at the given system time.
bool VORRendererReserved::evaluateAnimations(double time)
{
    VORRendererFrame frame;
    bool changes;
    {
        HBObjectLock lock(&renderer, mutex);
        followScene();
        if (!isFrozen)
            advanceClock(time);
        ZDRTransactionLockScope flushLock;
        HBRef<ZDRScene> scene = coreScene();
        if (!scene)
            return false;
        ZDREntityLockScene sceneLock(scene);
        lastMoment = {ZDRGetSceneID(scene), time, sceneTime};
        changes = animate(scene, time, sceneTime, &frame.animations);
    }
    finish(frame);
    return changes;
}

void VORRenderer::evaluateAnimationsAtSystemTime(double time)
{
    auto& own = state<VORRendererReserved>();
    if (!own.isFrozen)
        own.givenSystemTime = time;
    own.evaluateAnimations(time);
}

// The clock of the scene

double VORRenderer::currentTime() const
{
    return state<VORRendererReserved>().sceneTime;
}

// Posts a command, so currentTime keeps its old value until that is applied. A frozen renderer
// posts nothing.
void VORRenderer::setCurrentTime(double time)
{
    auto& own = state<VORRendererReserved>();
    if (own.isFrozen)
        return;
    VORTransaction::postCommandWithContext(own.coreScene().get(), this,
        kVORRendererCommandCurrentTime, HBNumberCreate(float(time)).get(), nullptr,
        VORCommandApplyFunction<VORRenderer>);
}

void VORRendererReserved::setSceneTime(double time)
{
    if (isFrozen)
        return;
    sceneTime = time;
    renderer.didChangeValueForKey("currentTime"_hb);
}

// A time beyond the end of the scene goes on from its start, or ends the playing there.
double VORRendererReserved::timeWithinScene(const ZDRScene* scene, double time)
{
    // From a start of 0 to an end of 10, a time of 23 becomes fmod(13, 10) = 3 when the scene
    // loops, otherwise 10. Exactly 10 stays 10. An end of 0 is kept apart because fmod by zero
    // gives NaN.
    double end = ZDRSceneGetEndTime(scene);
    if (time <= end)
        return time;
    if (!loops) {
        setPlaying(false);
        return end;
    }
    return end == 0 ? 0 : std::fmod(time - end, end) + ZDRSceneGetStartTime(scene);
}

// After play() lastSystemTime is NaN, so the first step leaves the scene time alone, say at 3. At
// a speed of 2, a frame 0.02 seconds later leads to 3.04. Observers hear of the time even if it
// stays the same.
void VORRendererReserved::advanceClock(double time)
{
    systemTime = time;
    double passed = time - lastSystemTime.exchange(time);
    double next = sceneTime;
    auto shown = coreScene();
    if (shown && isPlaying) {
        ZDREntityLockScene lock(shown);
        next = std::max(ZDRSceneGetStartTime(shown), next);
        if (!std::isnan(passed))
            next += ZDRSceneGetPlaybackSpeed(shown) * passed;
        next = timeWithinScene(shown, next);
    }
    setSceneTime(next);
}

void VORRendererReserved::setPlaying(bool plays)
{
    if (isPlaying.exchange(plays) != plays)
        renderer.didChangeValueForKey("playing"_hb);
}

bool VORRenderer::isPlaying() const
{
    return state<VORRendererReserved>().isPlaying;
}

void VORRenderer::setPlaying(bool isPlaying)
{
    isPlaying ? play() : pause();
}

// Forgets the last system time so that a pause doesn't count, and does so before isPlaying is
// true, lest a frame on another thread use the old one. If it plays already, this would lose the
// step since the last frame, hence the return.
void VORRenderer::play()
{
    auto& own = state<VORRendererReserved>();
    if (own.isPlaying)
        return;
    own.lastSystemTime = kVORNoTime;
    own.setPlaying(true);
}

void VORRenderer::pause()
{
    state<VORRendererReserved>().setPlaying(false);
}

// Goes back to the start of the scene, where pause stays in place. While frozen, the playing ends
// but the time remains.
void VORRenderer::stop()
{
    auto& own = state<VORRendererReserved>();
    own.setPlaying(false);
    auto scene = own.coreScene();
    own.setSceneTime(scene ? ZDRSceneGetStartTime(scene) : 0);
}

bool VORRenderer::loops() const
{
    return state<VORRendererReserved>().loops;
}

void VORRenderer::setLoops(bool loops)
{
    state<VORRendererReserved>().loops = loops;
    didChangeValueForKey("loops"_hb);
}

double VORRenderer::systemTime() const
{
    return state<VORRendererReserved>().systemTime;
}

// Moves the clock at once. Frames then leave it alone until NaN is given, which returns them to
// their own moments.
void VORRenderer::setSystemTime(double time)
{
    auto& own = state<VORRendererReserved>();
    if (own.isFrozen)
        return;
    own.givenSystemTime = time;
    own.advanceClock(time);
}

bool VORRenderer::frozen() const
{
    return state<VORRendererReserved>().isFrozen;
}

void VORRenderer::setFrozen(bool isFrozen)
{
    state<VORRendererReserved>().isFrozen = isFrozen;
}

double VORRenderer::nextFrameTime() const
{
    return state<VORRendererReserved>().nextFrameTime;
}

void VORRenderer::setNextFrameTime(double time)
{
    state<VORRendererReserved>().nextFrameTime = time;
}

// Playing counts as well, since the scene time then moves even if no animation reports a change.
bool VORRenderer::needsRepetitiveRedraw() const
{
    auto& own = state<VORRendererReserved>();
    return own.isAnimating || own.isPlaying;
}
