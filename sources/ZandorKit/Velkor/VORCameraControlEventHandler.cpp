/*
 * Lets the user move through a scene by mouse, wheel and fingers, with a free camera copied from
 * the view's point of view. A press prepares that camera, the first drag puts it into the view,
 * and each drag computes its place anew from the transform at the press. On release the last
 * velocity may become an inertia, which viewWillDraw advances on the drawing thread by moving the
 * runtime's node alone. The public node catches up in stopInertia, which therefore runs before
 * other movements begin. When the scene changes, the free camera is dropped and the view goes back
 * to the node it replaced.
 */
#include "ZandorKit/Velkor/VORCameraControlEventHandlerInternal.h"

#include "Host/Base/HBClock.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBPreferences.h"
#include "Host/Base/HBQueue.h"
#include "ZandorKit/Velkor/VORView.h"
#include "ZandorKit/classes/VORCamera.h"
#include "ZandorKit/classes/VORScene.h"
#include "ZandorKit/classes/VORTransaction.h"
#include "ZandorKit/context/VORRenderer.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <algorithm>
#include <cmath>

HBString* const VORFreeViewCameraName = "kVORFreeViewCameraName"_hb;

constinit VORClass kVORCameraControlEventHandlerClass{
    {.name = "VORCameraControlEventHandler", .base = &kVOREventHandlerClass}};

using Reserved = VORCameraControlEventHandlerReserved;

VORCameraControlEventHandler::VORCameraControlEventHandler()
    : VOREventHandler(std::make_unique<Reserved>())
{
}

HBRef<VORCameraControlEventHandler> VORCameraControlEventHandler::cameraControlEventHandler()
{
    return HBCreate<VORCameraControlEventHandler>();
}

// Settings

bool VORCameraControlEventHandler::enableInertia() const
{
    return state<Reserved>().read(&Reserved::enablesInertia);
}

void VORCameraControlEventHandler::setEnableInertia(bool enables)
{
    // Asked for when a drag ends; turning it off doesn't stop a motion that is already running.
    state<Reserved>().exchange(&Reserved::enablesInertia, enables);
}

double VORCameraControlEventHandler::friction() const
{
    return state<Reserved>().read(&Reserved::friction);
}

void VORCameraControlEventHandler::setFriction(double friction)
{
    // With 0 nothing slows the camera down, so endDraggingWithVelocity then limits its speed.
    state<Reserved>().exchange(&Reserved::friction, friction);
}

bool VORCameraControlEventHandler::gimbalLockMode() const
{
    return state<Reserved>().read(&Reserved::locksGimbal);
}

void VORCameraControlEventHandler::setGimbalLockMode(bool locks)
{
    state<Reserved>().exchange(&Reserved::locksGimbal, locks);
}

VORVector3 VORCameraControlEventHandler::gimbalLockVector() const
{
    return state<Reserved>().read(&Reserved::gimbalLockVector);
}

void VORCameraControlEventHandler::setGimbalLockVector(const VORVector3& axis)
{
    // Counts only in gimbal lock mode, where a zero vector stands for the scene's own up axis; see
    // turnForDrag.
    state<Reserved>().exchange(&Reserved::gimbalLockVector, axis);
}

int64_t VORCameraControlEventHandler::stickyAxis() const
{
    return state<Reserved>().read(&Reserved::stickyAxis);
}

void VORCameraControlEventHandler::setStickyAxis(int64_t axis)
{
    // Anything but none comes before the axis that a gesture with Shift would choose.
    state<Reserved>().exchange(&Reserved::stickyAxis, axis);
}

bool VORCameraControlEventHandler::automaticCameraTarget() const
{
    return state<Reserved>().read(&Reserved::hasAutomaticTarget);
}

void VORCameraControlEventHandler::setAutomaticCameraTarget(bool isAutomatic)
{
    // While this is on, turns go about the centre of viewedObjectSphere instead of cameraTarget.
    state<Reserved>().exchange(&Reserved::hasAutomaticTarget, isAutomatic);
    updateCameraTargetIfNeeded();
}

VORVector3 VORCameraControlEventHandler::cameraTarget() const
{
    return state<Reserved>().read(&Reserved::target);
}

void VORCameraControlEventHandler::setCameraTarget(const VORVector3& target)
{
    state<Reserved>().exchange(&Reserved::target, target);
    updateCameraTargetIfNeeded();
}

// The free camera

// It is drawn from in the scene without being in its tree.
static void setScene(const HBRef<VORNode>& camera, const HBRef<VORScene>& scene)
{
    auto node = camera->nodeRef();
    auto core = scene ? scene->sceneRef() : nullptr;
    // Taken before the ID changes. On entering, the new scene is locked, as the node doesn't lead
    // to it yet; on leaving, the node still leads to its old one.
    ZDREntityLockScene lock(core ? static_cast<HBObject*>(core.get()) : node.get());
    ZDRSetSceneID(node, core ? core->sceneID.load() : 0);
}

// Another thread may be changing the application's node, but what is shown can always be read.
static HBRef<VORNode> makeFreeCamera(const HBRef<VORNode>& original, const HBRef<VORScene>& scene)
{
    auto shown = original->presentationNode();
    auto camera = shown->copy();
    if (auto lens = shown->camera()) {
        // With a lens of its own, the free camera can zoom without changing the application's
        // camera.
        camera->setCamera(VORCopy(lens.get()));
        camera->camera()->setName(
            HBStringCreateWithFormat("%@Camera", HBRef<HBString>(VORFreeViewCameraName)));
    }
    camera->setPivot(kHCTransform3DIdentity);
    // Copied animations would go on moving the camera against the user's hand.
    camera->removeAllAnimations();
    camera->setName(VORFreeViewCameraName);
    setScene(camera, scene);
    return camera;
}

static Reserved::Lens lensOf(const HBRef<VORNode>& node)
{
    static constexpr double kDefaultFov = 60;
    auto camera = node->camera();
    if (!camera)
        return {.yFov = kDefaultFov};
    Reserved::Lens lens{camera->xFov(), camera->yFov(), camera->orthographicScale()};
    // One angle of 0 is left as it is: 40 and 0 stay 40 and 0. If both are 0, the vertical one
    // becomes 60, as for a node without a camera.
    if (lens.xFov == 0 && lens.yFov == 0)
        lens.yFov = kDefaultFov;
    return lens;
}

// Puts it where the view looks from now. Null without a point of view.
HBRef<VORNode> VORCameraControlEventHandler::prepareFreeViewCamera()
{
    VORTransaction::flush(); // so that what this thread has set is shown
    auto& own = state<Reserved>();
    auto view = this->view();
    auto present = view ? view->pointOfView() : nullptr;
    if (!present)
        return nullptr;
    VORTransactionScope scope;
    VORTransaction::setDisableActions(true);
    auto camera = own.read(&Reserved::freeCamera);
    // If the view already looks from the free camera, it is kept with its lens and zoom. Any other
    // point of view, also one set by the application since, gets a fresh copy, and the earlier
    // free camera leaves its scene.
    if (camera != present) {
        if (camera)
            setScene(camera, nullptr);
        camera = makeFreeCamera(present, view->scene());
        own.exchange(&Reserved::freeCamera, camera);
        // Weak, so that the handler doesn't keep the application's node alive; sceneWillChange
        // copes with its loss.
        own.exchange(&Reserved::replacedCamera, HBWeak(present));
        own.exchange(&Reserved::lens, lensOf(camera));
        // The zoom is relative to the lens just stored, so it starts again at 1.
        own.exchange(&Reserved::zoomFactor, 1.0);
    }
    // The free camera has no parent, so the world transform serves as its own. Taking the shown
    // one makes a gesture start from what the user sees, even in the middle of an animation.
    camera->setTransform(present->presentationNode()->worldTransform());
    return camera;
}

// The view's own function would tell this handler of another camera.
HBRef<VORNode> VORCameraControlEventHandler::installFreeViewCamera()
{
    auto camera = state<Reserved>().read(&Reserved::freeCamera);
    auto view = this->view();
    // Doesn't make a camera: without a call of prepareFreeViewCamera before, the result is null.
    if (camera && view && view->pointOfView() != camera) {
        VORTransactionScope scope;
        VORTransaction::setDisableActions(true);
        // Being told would run cameraWillChange, which stops the inertia and sets the zoom back to
        // 1.
        view->renderer()->setPointOfView(camera);
    }
    return camera;
}

HBRef<VORNode> VORCameraControlEventHandler::switchToFreeViewCamera()
{
    // First, so that the public node has the place that the motion reached before its transform is
    // used.
    stopInertia();
    auto camera = state<Reserved>().read(&Reserved::freeCamera);
    auto view = this->view();
    // Already in use, it keeps the transform last set; prepareFreeViewCamera would set it to what
    // is shown at this moment.
    if (camera && view && view->pointOfView() == camera)
        return camera;
    return prepareFreeViewCamera() ? installFreeViewCamera() : nullptr;
}

void VORCameraControlEventHandler::forgetScene()
{
    stopInertia();
    auto& own = state<Reserved>();
    own.exchange(&Reserved::viewedSphere, {});
    own.exchange(&Reserved::isViewingAnObject, {});
}

// Without a view it doesn't hear of other scenes.
void VORCameraControlEventHandler::setView(const HBRef<VORView>& view)
{
    forgetScene();
    VOREventHandler::setView(view);
}

// The view looks from where it did before the user has moved.
void VORCameraControlEventHandler::sceneWillChange()
{
    forgetScene();
    auto& own = state<Reserved>();
    own.exchange(&Reserved::zoomFactor, 1.0);
    // Taken out of the state, so that the next gesture copies the new point of view.
    auto camera = own.exchange(&Reserved::freeCamera, {});
    if (!camera)
        return;
    auto view = this->view();
    // If the application has chosen another point of view meanwhile, that one stays.
    if (view && view->pointOfView() == camera) {
        auto replaced = own.read(&Reserved::replacedCamera).get();
        VORTransactionScope scope;
        VORTransaction::setDisableActions(true);
        // The replaced node may be gone or no longer in a scene; then the view is left without a
        // point of view.
        view->renderer()->setPointOfView(replaced && replaced->scene() ? replaced : nullptr);
    }
    // After the view has let go of it, so that it isn't drawn from while it has no scene.
    setScene(camera, nullptr);
}

void VORCameraControlEventHandler::sceneDidChange()
{
    updateCameraTargetIfNeeded();
}

void VORCameraControlEventHandler::cameraWillChange()
{
    stopInertia();
    state<Reserved>().exchange(&Reserved::zoomFactor, 1.0);
}

void VORCameraControlEventHandler::cameraDidChange()
{
    updateCameraTargetIfNeeded();
}

// The mouse

static VORCameraGesture gestureFor(uint32_t modifiers)
{
    // Alt comes first: with Control held as well, the gesture still pans.
    if (modifiers & kVOREventAlt)
        return VORCameraGesture::Pan;
    return modifiers & kVOREventControl ? VORCameraGesture::Look : VORCameraGesture::Orbit;
}

bool VORCameraControlEventHandler::mouseDown(const VOREvent& event)
{
    stopInertia();
    auto& own = state<Reserved>();
    // Set before the early return, so that drags after a press without a scene do nothing.
    own.gesture = VORCameraGesture::None;
    auto view = this->view();
    if (!view || !view->scene())
        return true;
    own.pressedAt = own.lastLocation = event.location;
    own.velocity = {};
    own.choosesAxis = event.modifiers & kVOREventShift;
    own.gestureAxis = kVORStickyAxisNone;
    own.gesture = gestureFor(event.modifiers);
    if (own.gesture == VORCameraGesture::Pan)
        beginPan(event.location);
    // The camera is prepared but not yet shown: a click without a drag leaves the view's point of
    // view alone.
    if (auto camera = prepareFreeViewCamera())
        own.transformAtPress = camera->transform();
    else
        own.gesture = VORCameraGesture::None;
    return true;
}

// With Shift, the first movement chooses it for the whole gesture.
static int64_t axisOf(const HGPoint& drag)
{
    // Whole points are compared, and a tie is vertical: (3.7, 3.2) gives 3 and 3, so vertical.
    // (0.4, 0) is a tie as well, but without any vertical part, so horizontal. No movement at all
    // leaves the choice to the next event.
    double x = std::abs(std::trunc(drag.x)), y = std::abs(std::trunc(drag.y));
    if (y >= x && drag.y != 0)
        return kVORStickyAxisVertical;
    return drag.x != 0 ? kVORStickyAxisHorizontal : kVORStickyAxisNone;
}

bool VORCameraControlEventHandler::mouseDragged(const VOREvent& event)
{
    static constexpr double kShortestTime = 1.0 / 60;
    auto& own = state<Reserved>();
    auto camera = own.gesture == VORCameraGesture::None ? nullptr : installFreeViewCamera();
    if (!camera)
        return true;
    if (own.gesture == VORCameraGesture::Pan) {
        panTo(event.location);
        return true;
    }
    // Measured from the press and applied to the transform at the press, so rounding doesn't add
    // up over many events.
    HGPoint drag = {event.location.x - own.pressedAt.x, event.location.y - own.pressedAt.y};
    VORTransactionScope scope;
    VORTransaction::setDisableActions(true);
    camera->setTransform(turnForDrag(drag).transformAfterDrag(drag));

    // Events that come close together would give huge velocities, or a division by zero. 10 points
    // within 0.002 s count as 10 / (1/60) = 600 points per second, not 5000.
    double time = std::max(event.time - own.lastTime, kShortestTime);
    own.velocity = {(event.location.x - own.lastLocation.x) / time,
        (event.location.y - own.lastLocation.y) / time};
    own.lastLocation = event.location;
    own.lastTime = event.time;
    return true;
}

static ZDRVector3 upAxisOf(const HBRef<VORScene>& scene)
{
    ZDRVector3 axis;
    if (auto core = scene ? scene->sceneRef() : nullptr) {
        ZDREntityLockScene lock(core);
        ZDRSceneGetUpAxis(core, &axis);
    }
    return axis;
}

VORCameraTurn VORCameraControlEventHandler::turnForDrag(const HGPoint& drag)
{
    auto& own = state<Reserved>();
    // The setting wins. Otherwise a gesture begun with Shift chooses once, at its first movement,
    // and keeps that axis even if the mouse turns off it.
    if (int64_t axis = stickyAxis())
        own.gestureAxis = axis;
    else if (own.choosesAxis && !own.gestureAxis)
        own.gestureAxis = axisOf(drag);
    VORCameraTurn turn{.start = own.transformAtPress,
        .orbits = own.gesture != VORCameraGesture::Look,
        .target = automaticCameraTarget() ? viewedObjectSphere().center : cameraTarget(),
        .upAxis = {},
        .stickyAxis = own.gestureAxis};
    // Without the lock upAxis stays empty, which differs from a zero vector: the latter is
    // replaced by the scene's axis.
    if (gimbalLockMode()) {
        turn.upAxis = gimbalLockVector();
        if (ZDRVector3IsZero(*turn.upAxis))
            turn.upAxis = upAxisOf(view() ? view()->scene() : nullptr);
    }
    return turn;
}

bool VORCameraControlEventHandler::mouseUp(const VOREvent& event)
{
    auto& own = state<Reserved>();
    // Before the gesture is cleared, since isTurning is asked in there.
    endDraggingAt(event.time);
    own.gesture = VORCameraGesture::None; // a subclass may keep the next press for itself
    return true;
}

void VORCameraControlEventHandler::mouseCancelled()
{
    // No inertia follows; the camera stays where the last drag put it.
    state<Reserved>().gesture = VORCameraGesture::None;
}

// Inertia

void VORCameraControlEventHandler::endDragging()
{
    endDraggingAt(HBClockNow());
}

void VORCameraControlEventHandler::endDraggingAt(double time)
{
    static constexpr double kLongestRest = 0.05, kHighestVelocity = 10000;
    auto& own = state<Reserved>();
    if (!own.isTurning())
        return;
    // The velocity dates from the last drag. If the mouse has rested for more than 0.05 s since,
    // the user meant to stop, and the camera stays.
    HGPoint velocity = time - own.lastTime > kLongestRest ? HGPoint() : own.velocity;
    // Shortens the velocity but keeps its direction: (30000, 40000) has the length 50000, so the
    // excess is 5 and (6000, 8000) remains.
    double excess = std::hypot(velocity.x, velocity.y) / kHighestVelocity;
    if (excess > 1)
        velocity = {velocity.x / excess, velocity.y / excess};
    endDraggingWithVelocity(velocity);
}

// As if the mouse had been pressed and released there.
bool VORCameraControlEventHandler::beginTurnWithoutMouse()
{
    auto camera = switchToFreeViewCamera();
    if (!camera)
        return false;
    auto& own = state<Reserved>();
    // Equal points make the drag zero, so the turn starts exactly at the camera's present
    // transform.
    own.pressedAt = own.lastLocation = {};
    own.transformAtPress = camera->transform();
    own.choosesAxis = false;
    own.gestureAxis = kVORStickyAxisNone;
    return true;
}

void VORCameraControlEventHandler::endDraggingWithVelocity(const HGPoint& velocity)
{
    static constexpr double kLeastVelocity = 0.1, kStepsPerSecond = 60;
    static constexpr double kHighestWithoutFriction = 20; // points per step
    auto& own = state<Reserved>();
    bool isFast = std::abs(velocity.x) >= kLeastVelocity || std::abs(velocity.y) >= kLeastVelocity;
    if (!enableInertia() || !isFast)
        return;
    // A turn by mouse has its camera from mouseDown and just needs it in the view; without one,
    // the turn is set up here.
    bool canTurn = own.isTurning() ? installFreeViewCamera() != nullptr : beginTurnWithoutMouse();
    if (!canTurn)
        return;
    // The inertia goes on from the drag reached so far and the same transform at the press, so the
    // camera doesn't jump at the release.
    HGPoint drag = {own.lastLocation.x - own.pressedAt.x, own.lastLocation.y - own.pressedAt.y};
    VORCameraInertia inertia{.turn = turnForDrag(drag),
        .drag = drag,
        .velocity = {velocity.x / kStepsPerSecond, velocity.y / kStepsPerSecond},
        .friction = friction(),
        .time = HBClockNow()};
    if (inertia.friction == 0) {
        // Each direction is limited by itself to 20 points per step, which is 1200 per second.
        for (double* part : {&inertia.velocity.x, &inertia.velocity.y})
            *part = std::clamp(*part, -kHighestWithoutFriction, kHighestWithoutFriction);
    }
    // Stored when it is complete, as the drawing thread may pick it up at once; the redraw asked
    // for below brings its first step.
    own.exchange(&Reserved::inertia, std::optional(inertia));
    if (auto view = this->view())
        view->eventHandlerWantsRedraw();
}

// Moves what is drawn, on the thread that draws. The public node belongs to the main thread, and
// follows when this has ended.
void VORCameraControlEventHandler::viewWillDraw()
{
    auto& own = state<Reserved>();
    auto camera = own.read(&Reserved::freeCamera);
    // Spares the scene's lock in frames without a motion.
    if (!camera || !wantsRedraw())
        return;
    auto node = camera->nodeRef();
    ZDREntityLockScene sceneLock(node);
    HCTransform3D transform;
    {
        std::lock_guard lock(own.mutex);
        // The main thread may have stopped the motion since the check above.
        if (!own.inertia)
            return;
        own.inertia->advanceTo(HBClockNow());
        transform = own.inertia->transform();
    }
    // Set after own.mutex is released but still under the scene's lock.
    ZDRTransformsSetTransformMatrix(ZDRNodeGetTransform(node), transform);
    if (!wantsRedraw()) {
        // The motion has ended with this frame, and the public node must be set on the main
        // thread. The block holds the handler until then.
        HBMainQueueAsync([self = HBRef(this)] {
            // Asked again there, because a new motion may have begun while the block was waiting.
            if (!self->wantsRedraw())
                self->stopInertia();
        });
    }
}

bool VORCameraControlEventHandler::wantsRedraw()
{
    auto& own = state<Reserved>();
    std::lock_guard lock(own.mutex);
    // An ended motion stays stored until stopInertia takes it, so its presence alone doesn't call
    // for another frame.
    return own.inertia && !own.inertia->hasEnded();
}

void VORCameraControlEventHandler::stopInertia()
{
    auto& own = state<Reserved>();
    // Taken out in one step: the drawing thread finds none from now on, and a second call changes
    // nothing.
    auto inertia = own.exchange(&Reserved::inertia, {});
    auto camera = own.read(&Reserved::freeCamera);
    if (!inertia || !camera)
        return;
    VORTransactionScope scope;
    VORTransaction::setDisableActions(true);
    // The public node takes the place that was drawn last, without an animation towards it.
    camera->setTransform(inertia->transform());
}

// Wheel and fingers

// How far the wheel moves the camera, unless the user has another wish.
static double scrollMultiplier()
{
    static constexpr double kDefault = 0.5;
    // Read once, at the first scroll; later changes of the preference don't count in this run. A
    // missing, zero or negative value gives 0.5, so a delta of 10 moves by 5.
    static const double wish =
        HBPreferenceGetDouble("ScrollWheelMultiplier", kHBPreferencesFrameworkDomain).value_or(0);
    return wish > 0 ? wish : kDefault;
}

bool VORCameraControlEventHandler::scrollWheel(const VOREvent& event)
{
    static constexpr double kDuration = 0.1;
    stopInertia();
    double x = event.deltaX * scrollMultiplier(), y = event.deltaY * scrollMultiplier();
    // After stopInertia, so even an event without movement halts a running motion.
    if (x == 0 && y == 0)
        return true;
    VORTransactionScope scope;
    // A wheel turns in steps; a short animation joins them into one movement.
    VORTransaction::setAnimationDuration(kDuration);
    VORTransaction::setAnimationTimingFunction(HCMediaTimingFunctionCreateWithName("easeOut"_hb));
    // With Alt the vertical part moves along the third axis instead of the second, and keeps its
    // sign.
    if (event.modifiers & kVOREventAlt)
        translateByX(x, 0, y);
    else
        translateByX(x, -y, 0);
    return true;
}

bool VORCameraControlEventHandler::magnifyWithEvent(const VOREvent& event)
{
    VORTransactionScope scope;
    VORTransaction::setDisableActions(true);
    // Comes first, as a newly made free camera sets the zoom back to 1. The factor is then
    // multiplied: 2 with a magnification of 0.1 gives 2.2.
    if (switchToFreeViewCamera())
        setZoomFactor(zoomFactor() * (1 + event.magnification));
    return true;
}

bool VORCameraControlEventHandler::rotateWithEvent(const VOREvent& event)
{
    rotateOf(event.rotation);
    return true;
}
