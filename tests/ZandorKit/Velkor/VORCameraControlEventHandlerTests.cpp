#include "ViewWindow.h"

// The view looks from another camera then.
TEST(VORCameraControlEventHandler, LeavesTheCamerasOfTheSceneWhereTheyAre)
{
    auto view = VORView::view();
    auto scene = makeHalf();
    view->setScene(scene);
    VORTransaction::flush();
    view->setAllowsCameraControl(true);
    auto eye = view->pointOfView();
    auto handler = HBCast<VORCameraControlEventHandler>(view->eventHandler());
    ASSERT_TRUE(handler);

    handler->zoomBy(0.01, false);
    handler->rotateOf(90); // what is seen turns counterclockwise
    auto free = view->pointOfView();
    EXPECT_EQ(eye->position(), (VORVector3{0, 0, 5}));
    EXPECT_TRUE(free->name()->equals(VORFreeViewCameraName));
    HCTransform3D place = free->transform();
    EXPECT_NEAR(place.m[14], 4, 1e-6);
    EXPECT_NEAR(place.m[0], 0, 1e-6);
    EXPECT_NEAR(place.m[1], -1, 1e-6);

    view->setPointOfView(eye);
    EXPECT_EQ(view->pointOfView(), eye);
}
