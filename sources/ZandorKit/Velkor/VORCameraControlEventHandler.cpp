#include "ZandorKit/Velkor/VORCameraControlEventHandler.h"

#include "ZandorKit/Velkor/VOREventHandlerInternal.h"
#include "ZandorKit/Velkor/VORView.h"
#include "ZandorKit/classes/VORCamera.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/classes/VORScene.h"
#include "ZandorKit/classes/VORTransaction.h"
#include "ZandorKit/context/VORRenderer.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <numbers>

HBString* const VORFreeViewCameraName = "kVORFreeViewCameraName"_hb;

struct VORCameraControlEventHandlerReserved : VOREventHandlerReserved {
    HBRef<VORNode> freeCamera;
};

constinit VORClass kVORCameraControlEventHandlerClass{
    {.name = "VORCameraControlEventHandler", .base = &kVOREventHandlerClass}};

VORCameraControlEventHandler::VORCameraControlEventHandler()
    : VOREventHandler(std::make_unique<VORCameraControlEventHandlerReserved>())
{
}

HBRef<VORCameraControlEventHandler> VORCameraControlEventHandler::cameraControlEventHandler()
{
    return HBCreate<VORCameraControlEventHandler>();
}

// It is drawn from in the scene without being in its tree.
static void setScene(const HBRef<VORNode>& camera, const HBRef<VORScene>& scene)
{
    auto node = camera->nodeRef();
    auto core = scene ? scene->sceneRef() : nullptr;
    ZDREntityLockScene lock(core ? static_cast<HBObject*>(core.get()) : node.get());
    ZDRSetSceneID(node, core ? core->sceneID.load() : 0);
}

void VORCameraControlEventHandler::sceneWillChange()
{
    auto& camera = state<VORCameraControlEventHandlerReserved>().freeCamera;
    if (camera)
        setScene(camera, nullptr);
    camera = nullptr;
}

HBRef<VORNode> VORCameraControlEventHandler::switchToFreeViewCamera()
{
    auto& camera = state<VORCameraControlEventHandlerReserved>().freeCamera;
    auto view = this->view();
    auto present = view ? view->pointOfView() : nullptr;
    if (!present || present == camera)
        return present;
    VORTransactionScope scope;
    VORTransaction::setDisableActions(true);
    camera = present->copy();
    if (auto lens = present->camera())
        camera->setCamera(VORCopy(lens.get()));
    camera->removeAllAnimations();
    camera->setTransform(present->presentationNode()->worldTransform());
    camera->setName(VORFreeViewCameraName);
    setScene(camera, view->scene());
    // The view's own function would tell this handler of another camera.
    view->renderer()->setPointOfView(camera);
    return camera;
}

// In the camera's own axes.
static void move(const HBRef<VORNode>& camera, const HCTransform3D& movement)
{
    HCTransform3D result;
    ZDRMatrix4x4Mult(movement, camera->transform(), &result);
    camera->setTransform(result);
}

void VORCameraControlEventHandler::rotateOf(double degrees)
{
    HCTransform3D turn;
    ZDRMatrix4x4MakeRotationZ(&turn, -degrees * std::numbers::pi / 180);
    if (auto camera = switchToFreeViewCamera())
        move(camera, turn);
}

void VORCameraControlEventHandler::zoomBy(double amount, bool animates)
{
    HCTransform3D way;
    ZDRMatrix4x4MakeTranslation(&way, {0, 0, -100 * amount});
    VORTransactionScope scope;
    VORTransaction::setAnimationDuration(animates ? 0.3 : 0);
    if (auto camera = switchToFreeViewCamera())
        move(camera, way);
}
