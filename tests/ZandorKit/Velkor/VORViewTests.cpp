#include "ViewWindow.h"

TEST(VORView, ShowsItsSceneInAWindow)
{
    auto view = VORView::view();
    view->setScene(makeHalf());
    ViewWindow window(view);
    EXPECT_TRUE(waitUntil([&] { return showsHalf(window.picture()); }));
}

TEST(VORView, IsKeptByItsWidgetAndCanBeShownAgain)
{
    HBWeak<VORView> weak;
    {
        auto view = VORView::view();
        weak = view;
        {
            ViewWindow first(view);
            EXPECT_EQ(VORView::viewForWidget(first.widget), view);
            EXPECT_EQ(VORView::viewForWidget(first.window), nullptr);
        }
        ViewWindow second(view);
        view = nullptr;
        EXPECT_TRUE(weak.get());
    }
    EXPECT_TRUE(waitUntil([&] { return !weak.get(); }));
}

TEST(VORView, SwitchesFromCameraToCamera)
{
    auto view = VORView::view();
    auto scene = VORScene::scene();
    std::vector<HBRef<VORNode>> eyes;
    for (int i = 0; i < 3; i++) {
        eyes.push_back(VORNode::node());
        eyes.back()->setCamera(VORCamera::camera());
        scene->rootNode()->addChildNode(eyes.back());
    }
    eyes[1]->setName("second"_hb);
    view->setScene(scene);
    view->setPointOfView(VORNode::node());
    for (int expected : {0, 1, 2, 0}) {
        view->switchToNextCamera();
        EXPECT_EQ(view->pointOfView(), eyes[size_t(expected)]);
    }
    view->switchToCameraNamed("second"_hb);
    view->switchToCameraNamed("nobody"_hb);
    EXPECT_EQ(view->pointOfView(), eyes[1]);
}
