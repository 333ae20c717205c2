#pragma once

#include "ZandorKit/Velkor/VOREventHandler.h"

struct VORNode;

extern VORClass kVORCameraControlEventHandlerClass;

// The name of the camera that the user moves.
extern HBString* const VORFreeViewCameraName;

// Lets the user look around. With the first movement the view looks from a free camera, a copy of
// its point of view that is outside the tree of nodes. The scene's own cameras stay where they are.
struct VORCameraControlEventHandler : VOREventHandler {
    static constexpr VORClass& kClass = kVORCameraControlEventHandlerClass;

    static HBRef<VORCameraControlEventHandler> cameraControlEventHandler();

    void rotateOf(double degrees) override;
    void zoomBy(double amount, bool animates = true); // forwards by 100 times the amount

    void sceneWillChange() override;

protected:
    VORCameraControlEventHandler();

private:
    HBRef<VORNode> switchToFreeViewCamera();
};
