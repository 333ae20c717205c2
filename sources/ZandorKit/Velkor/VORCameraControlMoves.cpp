// What moves the free camera other than turns: pans, steps along its own axes, zoom and targets.

#include "ZandorKit/Velkor/VORCameraControlEventHandlerInternal.h"
#include "ZandorKit/Velkor/VORView.h"
#include "ZandorKit/classes/VORCamera.h"
#include "ZandorKit/classes/VORHitTestResult.h"
#include "ZandorKit/classes/VORScene.h"
#include "ZandorKit/classes/VORTransaction.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Math/ZDRIntersection.h"
#include "ZandorRuntime/Utils/ZDRHitTest.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using Reserved = VORCameraControlEventHandlerReserved;

static constexpr double kDegree = std::numbers::pi / 180;

// What the view looks at

bool VORCameraControlEventHandler::computeBoundingSphereOmittingFloorsForNode(
    ZDRNode* start, ZDRSphere* sphere)
{
    *sphere = {{}, -1};
    // The sphere starts with radius -1, which stands for nothing found yet. If no node adds a
    // sphere it stays negative, and the method returns false.
    ZDRNodeApplyHierarchySkippingHiddenNodes(start, [=](ZDRNode* node) {
        ZDRSphere own;
        // Only the floor's own shape is left out. The walk goes on below it, so objects that are
        // children of a floor still count.
        if (!ZDRNodeGetFloor(node) && ZDRGetBoundingSphere(node, false, &own)) {
            // The node's sphere is in its own space and has to be brought into the world before it
            // can be merged with those of other nodes.
            ZDRSphereXFormMatrix4x4(own, ZDRNodeGetWorldMatrix(node), &own);
            ZDRSphereMakeByMergingSpheres(sphere, *sphere, own);
        }
        return kZDRNodeWalkOn;
    });
    return sphere->radius >= 0;
}

// The sphere is kept after the first success. Without a scene, or with nothing but floors in it,
// an empty one is returned and not kept, so the next call measures again.
ZDRSphere VORCameraControlEventHandler::viewedObjectSphere()
{
    auto& own = state<Reserved>();
    if (auto known = own.read(&Reserved::viewedSphere))
        return *known;
    auto view = this->view();
    auto scene = view ? view->scene() : nullptr;
    if (!scene)
        return {};
    auto root = scene->rootNode()->nodeRef();
    // Held during the whole walk, so that the tree can't change under it. The handler's own mutex
    // is free meanwhile.
    ZDREntityLockScene lock(root);
    ZDRSphere sphere;
    if (!computeBoundingSphereOmittingFloorsForNode(root, &sphere))
        return {};
    own.exchange(&Reserved::viewedSphere, std::optional(sphere));
    return sphere;
}

VORVector3 VORCameraControlEventHandler::frontVector() const
{
    auto view = this->view();
    auto node = view ? view->pointOfView() : nullptr;
    // Another thread may be changing the application's node.
    if (node && node != state<Reserved>().read(&Reserved::freeCamera))
        node = node->presentationNode();
    // The direction of a camera in its own space. Without a point of view it is returned as it is.
    VORVector3 front = ZDRCameraGetFrontDirection(nullptr);
    if (node)
        ZDRVector3Rotate(front, node->worldTransform(), &front);
    return front;
}

bool VORCameraControlEventHandler::isViewingAnObject()
{
    auto& own = state<Reserved>();
    if (auto known = own.read(&Reserved::isViewingAnObject))
        return *known;
    auto view = this->view();
    auto scene = view ? view->scene() : nullptr;
    bool isViewing =
        scene && VORNodeCameraIsViewingTheObject(view->pointOfView(), scene->rootNode());
    // Unlike the sphere, this is kept even if there is no scene, as false.
    own.exchange(&Reserved::isViewingAnObject, std::optional(isViewing));
    return isViewing;
}

// Pans: the point that was grabbed stays under the mouse

// What lies behind a place of the view, from the near to the far plane.
static bool getSegment(const HBRef<VORView>& view, const HGPoint& location, ZDRSegment3* segment)
{
    auto node = view->pointOfView();
    auto scene = view->scene();
    if (!node || !scene)
        return false;
    auto core = scene->sceneRef();
    ZDREntityLockScene lock(core);
    HGRect area = view->bounds();
    return ZDRHitTestComputeHitSegment(node->nodeRef().get(), core, &segment->a, &segment->b,
        area.width, area.height, location.x, location.y);
}

static ZDRPlane planeThrough(const VORVector3& point, const VORVector3& normal)
{
    ZDRPlane plane;
    ZDRPlaneMakeWithVectors(&plane, point, normal);
    return plane;
}

// Decides which point of the world stays below the mouse. The first hit with usable coordinates
// wins. Where nothing is hit, it is the place behind the mouse at the depth of the scene's middle,
// so that empty background can be dragged, too.
void VORCameraControlEventHandler::beginPan(const HGPoint& location)
{
    auto& own = state<Reserved>();
    auto view = this->view();
    auto options = HBDictionaryCreate({{VORHitTestClipToZRangeKey, HBBooleanFor(false)}});
    auto hits = view->hitTest({location.x, location.y}, options);
    if (!hits.isEmpty()) {
        for (VORHitTestResult* hit : hits) {
            own.grabbedPoint = hit->worldCoordinates();
            if (ZDRVectorIsValid(&own.grabbedPoint.x, 3))
                return;
        }
        // Something was hit, but no hit had valid coordinates. There is no point to hold on to, so
        // the gesture ends here.
        own.gesture = VORCameraGesture::None;
        return VORKitLogErr("not able to get click origin");
    }
    ZDRSegment3 segment;
    if (!getSegment(view, location, &segment))
        return VORKitLogErr("_beginTranslateAtLocation: invalid zRange");
    auto plane = planeThrough(viewedObjectSphere().center, frontVector());
    // The segment reaches only from the near to the far plane and may miss the middle of the
    // scene. Half of its way then serves as the depth.
    if (!ZDRIntersectionSegment3Plane(segment, plane, &own.grabbedPoint))
        own.grabbedPoint = (segment.a + segment.b) * 0.5;
}

// Looks where the mouse now meets the plane that goes through the grabbed point and faces the
// camera, then moves the camera by the difference. If the point was grabbed at x = 2 and the mouse
// is now above x = 5, the camera moves by -3, and 2 is below the mouse again.
void VORCameraControlEventHandler::panTo(const HGPoint& location)
{
    auto view = this->view();
    auto camera = state<Reserved>().read(&Reserved::freeCamera); // also while the view changes
    ZDRSegment3 segment;
    if (!view || !camera || !getSegment(view, location, &segment))
        return;
    ZDRRay3 ray;
    ZDRRay3MakeWithSegment(&ray, segment);
    VORVector3 grabbed = state<Reserved>().grabbedPoint, below;
    if (!ZDRIntersectionRay3Plane(ray, planeThrough(grabbed, frontVector()), &below))
        return VORKitLogWarn("Warning: no ZDRIntersectionRay3Plane");
    VORTransactionScope scope;
    // The camera has to be in its new place at once. An animated move would lag behind the mouse.
    VORTransaction::setDisableActions(true);
    HCTransform3D transform = camera->presentationNode()->transform();
    // The difference is in the axes of the world. It fits the camera's transform because the free
    // camera has no parent.
    ZDRMatrix4x4Translate(&transform, grabbed - below);
    camera->setTransform(transform);
    updateCameraTargetIfNeeded();
}

// Steps in the camera's own axes

static void move(const HBRef<VORNode>& camera, const HCTransform3D& movement)
{
    HCTransform3D result;
    // The movement is the first factor, so it acts in the camera's own axes. The other way round
    // it would act in those of the world.
    ZDRMatrix4x4Mult(movement, camera->transform(), &result);
    camera->setTransform(result);
}

void VORCameraControlEventHandler::rotateOf(double degrees)
{
    HCTransform3D turn;
    ZDRMatrix4x4MakeRotationZ(&turn, -degrees * kDegree);
    if (auto camera = switchToFreeViewCamera())
        move(camera, turn);
}

void VORCameraControlEventHandler::rotateWithVector(const VORVector3& angles, int64_t)
{
    // The angles go in as they are, unlike the degrees of rotateOf.
    HCTransform3D turn;
    ZDRMatrix4x4MakeEulerRotation(&turn, angles);
    if (auto camera = switchToFreeViewCamera())
        move(camera, turn);
}

void VORCameraControlEventHandler::zoomBy(double amount, bool animates)
{
    HCTransform3D way;
    // A camera looks along its negative z axis, so an amount of 0.5 moves it 50 units forwards.
    // The field of view and zoomFactor stay as they are.
    ZDRMatrix4x4MakeTranslation(&way, {0, 0, -100 * amount});
    VORTransactionScope scope;
    VORTransaction::setAnimationDuration(animates ? 0.3 : 0);
    if (auto camera = switchToFreeViewCamera())
        move(camera, way);
}

// The larger the scene, the longer a step.
static double stepLength(const HBRef<VORNode>& camera, double radius)
{
    auto node = camera->nodeRef();
    ZDREntityLockScene lock(node);
    ZDRProjectionInfos infos;
    if (!ZDRNodeGetProjectionInfos(node, &infos))
        return 1;
    // A hundredth of the radius, but no more than a hundredth of the visible depth. With radius
    // 500 and planes at 1 and 101 a step is 1, not 5.
    return std::min(radius, infos.zFar - infos.zNear) * 0.01;
}

void VORCameraControlEventHandler::translateByX(double x, double y, double z)
{
    auto camera = switchToFreeViewCamera();
    if (!camera)
        return;
    HCTransform3D way;
    double length = stepLength(camera, viewedObjectSphere().radius);
    // The camera goes the opposite way, so that the scene seems to move as asked. With radius 20
    // and enough depth a step is 0.2, and an x of 100 moves the camera by -20.
    ZDRMatrix4x4MakeTranslation(&way, VORVector3{-x, -y, -z} * length);
    move(camera, way);
    updateCameraTargetIfNeeded();
}

// The camera turns towards its target.
void VORCameraControlEventHandler::updateCameraTargetIfNeeded()
{
    auto view = this->view();
    auto camera = state<Reserved>().read(&Reserved::freeCamera);
    // Only a target that was set by hand turns the camera, and only while the view looks from the
    // free one.
    if (automaticCameraTarget() || !view || !camera || view->pointOfView() != camera)
        return;
    HCTransform3D transform = camera->transform(), look;
    VORVector3 place, up, right;
    ZDRMatrix4x4GetTranslation(transform, &place);
    ZDRVector3Rotate({0, 1, 0}, transform, &up);
    VORVector3 front = cameraTarget() - place;
    ZDRVector3CrossProduct(front, up, &right);
    // Makes the camera's present up direction perpendicular to the new line of sight, which keeps
    // its tilt as far as possible. Front (0, 0, -5) and up (0, 1, 0) give right (5, 0, 0), and
    // then (0, 25, 0) before normalizing.
    ZDRVector3CrossProduct(right, front, &up);
    ZDRVector3Normalize(&up);
    if (ZDRVector3IsZero(up)) // the target is in the camera, or right above it
        return;
    ZDRMatrix4x4MakeLookAt(&look, place, cameraTarget(), up);
    // The look-at matrix leads from the world to the camera, while a node needs the way back. If
    // there is none, the camera stays as it is.
    if (ZDRMatrix4x4Invert(look, &transform))
        camera->setTransform(transform);
}

// Zoom

double VORCameraControlEventHandler::zoomFactor() const
{
    return state<Reserved>().read(&Reserved::zoomFactor);
}

// 0 stands for none.
static double zoomedFov(double fov, double factor)
{
    // The factor applies to the size on screen, not to the angle: 90 degrees at factor 2 become
    // about 53, not 45.
    return 2 * std::atan(std::tan(fov * kDegree / 2) / factor) / kDegree;
}

static bool zoomPerspective(VORCamera* camera, const Reserved::Lens& lens, double factor)
{
    static constexpr double kSmallest = 1, kLargest = 180;
    double xFov = zoomedFov(lens.xFov, factor), yFov = zoomedFov(lens.yFov, factor);
    for (double fov : {xFov, yFov}) {
        // Both angles are checked before either is set, so a refusal leaves the camera untouched.
        // At factor 100, 60 degrees would become about 0.66 and are refused.
        if (fov != 0 && !(fov > kSmallest && fov < kLargest))
            return false;
    }
    camera->setYFov(yFov);
    camera->setXFov(xFov);
    return true;
}

// From a tenth of the scene's radius in the view's longer side to twice the scene.
static bool zoomOrthographic(
    VORCamera* camera, const Reserved::Lens& lens, double factor, double radius, const HGRect& area)
{
    double scale = lens.orthographicScale / factor;
    double shape =
        std::min(area.width, area.height) / std::max(1.0, std::max(area.width, area.height));
    double largest = std::max(lens.orthographicScale, 2 * radius);
    double smallest = std::min(lens.orthographicScale, radius * 0.1 * shape);
    // The limits include the scale at factor 1. With scale 5, radius 10 and a view of 800 by 400
    // they are 0.5 and 20, which allows factors from 0.25 to 10.
    if (radius == 0 || !(scale >= smallest && scale <= largest))
        return false;
    camera->setOrthographicScale(scale);
    return true;
}

void VORCameraControlEventHandler::setZoomFactor(double factor)
{
    // Written so that NaN is turned away along with zero and negative factors.
    if (factor == zoomFactor() || !(factor > 0))
        return;
    auto& own = state<Reserved>();
    auto view = this->view();
    auto node = switchToFreeViewCamera();
    auto camera = node ? node->camera() : nullptr;
    if (camera) {
        // Factors count from the lens that the free camera began with and don't multiply: 2 and
        // then 3 gives 3, not 6.
        auto lens = own.read(&Reserved::lens);
        bool isDone = camera->usesOrthographicProjection()
            ? zoomOrthographic(camera, lens, factor, viewedObjectSphere().radius, view->bounds())
            : zoomPerspective(camera, lens, factor);
        if (!isDone)
            return;
    }
    own.exchange(&Reserved::zoomFactor, factor);
}
