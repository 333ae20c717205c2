#pragma once

#include "Host/Graphics/HGRect.h"
#include "ZandorKit/Velkor/VOREventHandler.h"
#include "ZandorKit/utils/VORTypes.h"
#include "ZandorRuntime/Math/ZDRSphere.h"

struct VORNode;
struct ZDRNode;

extern VORClass kVORCameraControlEventHandlerClass;

// The name of the camera that the user moves.
extern HBString* const VORFreeViewCameraName;

enum VORStickyAxis : int64_t {
    kVORStickyAxisNone = 0,
    kVORStickyAxisVertical = 1, // only what the mouse does up and down counts
    kVORStickyAxisHorizontal = 2,
};

// Lets the user look around. With the first movement the view looks from a free camera, a copy of
// its point of view that is outside the tree of nodes. The scene's own cameras stay where they are.
//
//   drag           turns the scene around its middle, by half a degree for each point
//   with Shift     the same, up and down or sideways only, whichever the mouse does first
//   with Control   looks around from where the camera stands
//   with Alt       moves the scene, and what has been pressed stays below the mouse
//   wheel          moves the camera sideways and up; with Alt forwards
//   two fingers    zoom, and turn around the line of sight
struct VORCameraControlEventHandler : VOREventHandler {
    static constexpr VORClass& kClass = kVORCameraControlEventHandlerClass;

    static HBRef<VORCameraControlEventHandler> cameraControlEventHandler();

    // A turn goes on when the mouse is released, and loses this part of its speed each 1/60 s.
    bool enableInertia() const; // false, but true for the handler that a view makes
    void setEnableInertia(bool enables);
    double friction() const; // 0.05; with 0 it never ends
    void setFriction(double friction);
    // The horizon stays level: it turns around this axis and the one from left to right. Zeros
    // stand for the scene's own axis.
    bool gimbalLockMode() const;
    void setGimbalLockMode(bool locks);
    VORVector3 gimbalLockVector() const;
    void setGimbalLockVector(const VORVector3& axis);
    int64_t stickyAxis() const; // as if Shift were always held
    void setStickyAxis(int64_t axis);
    // The place that it turns around: the middle of the scene, or after
    // setAutomaticCameraTarget(false) one that the camera looks at from then on.
    bool automaticCameraTarget() const; // true
    void setAutomaticCameraTarget(bool isAutomatic);
    VORVector3 cameraTarget() const;
    void setCameraTarget(const VORVector3& target);
    void updateCameraTargetIfNeeded();

    void rotateOf(double degrees) override;
    void rotateWithVector(const VORVector3& angles, int64_t mode); // the mode has no effect
    void zoomBy(double amount, bool animates = true); // forwards by 100 times the amount
    // Moves what is seen, in the camera's own axes. 100 is the radius of the scene.
    void translateByX(double x, double y, double z);
    // Of the size that things have on screen. What goes beyond a useful field of view is refused.
    double zoomFactor() const override;
    void setZoomFactor(double factor) override;

    // The mouse has been released, at the speed of its last movement or at this one, in points per
    // second. Without a drag, the second one turns the scene from where the camera stands.
    void endDragging();
    void endDraggingWithVelocity(const HGPoint& velocity);

    VORVector3 frontVector() const; // where the view looks to
    bool isViewingAnObject();       // all of the scene is before the camera
    ZDRSphere viewedObjectSphere(); // around what can be seen in the scene, but for floors
    static bool computeBoundingSphereOmittingFloorsForNode(ZDRNode* node, ZDRSphere* sphere);

    void setView(const HBRef<VORView>& view) override;
    bool mouseDown(const VOREvent& event) override;
    bool mouseDragged(const VOREvent& event) override;
    bool mouseUp(const VOREvent& event) override;
    void mouseCancelled() override;
    bool scrollWheel(const VOREvent& event) override;
    bool magnifyWithEvent(const VOREvent& event) override;
    bool rotateWithEvent(const VOREvent& event) override;
    void sceneWillChange() override;
    void sceneDidChange() override;
    void cameraWillChange() override;
    void cameraDidChange() override;
    void viewWillDraw() override;
    bool wantsRedraw() override;

protected:
    VORCameraControlEventHandler();

private:
    HBRef<VORNode> prepareFreeViewCamera();
    HBRef<VORNode> installFreeViewCamera();
    HBRef<VORNode> switchToFreeViewCamera();
    struct VORCameraTurn turnForDrag(const HGPoint& drag);
    bool beginTurnWithoutMouse();
    void beginPan(const HGPoint& location);
    void panTo(const HGPoint& location);
    void endDraggingAt(double time);
    void stopInertia();
    void forgetScene();
};
