/*
 * Sends mouse, wheel and pinch events straight to the camera handler of a view and checks where
 * the camera then stands and looks. The fixture puts a ball in front of a camera, drags from a
 * starting point and compares places after a flush. The handler moves a point of view of its own,
 * and the fixture checks at the end that the scene's camera has stayed. Tests of inertia use a
 * window, because a turn goes on while frames are drawn.
 */
#include "ViewWindow.h"
#include "ZandorKit/Velkor/VORCameraControlEventHandler.h"

#include <cmath>
#include <numbers>

namespace {

// A ball of radius 1 in the origin, seen from (0, 0, 10) in a view of 200 x 200 points.
struct VORCameraControl : testing::Test {
    VORCameraControl()
    {
        ball = VORNode::nodeWithGeometry(VORSphere::sphereWithRadius(1));
        eye->setCamera(VORCamera::camera());
        eye->setPosition({0, 0, 10});
        scene->rootNode()->addChildNode(ball);
        scene->rootNode()->addChildNode(eye);
        view->setScene(scene);
        VORTransaction::flush();
        // The scene is flushed before its camera becomes the point of view, and the handler exists
        // once camera control is allowed.
        view->setPointOfView(eye);
        view->setAllowsCameraControl(true);
        handler = HBCast<VORCameraControlEventHandler>(view->eventHandler());
        VORTransaction::flush();
    }

    // Whatever a test does, the user's way is not written into the application's own camera.
    ~VORCameraControl() { EXPECT_EQ(eye->position(), (VORVector3{0, 0, 10})); }

    // The points are offsets from the start, not from each other, and follow at intervals of 0.02
    // seconds. The button is not released, so a test that needs the release sends it itself.
    void drag(
        std::initializer_list<HGPoint> way, uint32_t modifiers = 0, HGPoint start = {100, 100})
    {
        double time = HBClockNow();
        handler->mouseDown({.location = start, .modifiers = modifiers, .time = time});
        for (const HGPoint& point : way)
            handler->mouseDragged({.location = {start.x + point.x, start.y + point.y},
                .modifiers = modifiers,
                .time = time += 0.02});
        VORTransaction::flush();
    }

    // What the renderer looks from.
    HCTransform3D place() const
    {
        VORTransaction::flush();
        return view->pointOfView()->presentationNode()->worldTransform();
    }

    void expectPlace(const VORVector3& position, const VORVector3& front) const
    {
        // The last three entries of the matrix used here are the position. The camera looks along
        // its negative z axis, hence the minus signs for the front.
        HCTransform3D m = place();
        const double values[] = {m.m[12], m.m[13], m.m[14], -m.m[8], -m.m[9], -m.m[10]};
        const double expected[] = {position.x, position.y, position.z, front.x, front.y, front.z};
        for (int i = 0; i < 6; i++)
            EXPECT_NEAR(values[i], expected[i], 0.001) << i;
    }

    HBRef<VORView> view = VORView::viewWithFrame({0, 0, 200, 200});
    HBRef<VORScene> scene = VORScene::scene();
    HBRef<VORNode> eye = VORNode::node(), ball;
    HBRef<VORCameraControlEventHandler> handler;
};

} // namespace

// Half a degree for each point, and the distance stays.
TEST_F(VORCameraControl, DragsTurnTheSceneAroundItsMiddle)
{
    const double half = std::sqrt(3) / 2;
    // 180 points are 90 degrees. The scene follows the hand to the right, so the camera goes to
    // the left, to x = -10.
    drag({{180, 0}});
    expectPlace({-10, 0, 0}, {1, 0, 0});
    drag({{-180, 0}});
    expectPlace({0, 0, 10}, {0, 0, -1});
    // 60 points are 30 degrees, whose sine is 0.5 and whose cosine is the constant above. y counts
    // upwards, so the scene turns up and the camera goes down to -5.
    drag({{0, 60}});
    expectPlace({0, -5, 10 * half}, {0, 0.5, -half});
    drag({{0, -60}});
    // Only what it does first.
    drag({{0, 60}, {180, 60}}, kVOREventShift);
    // The first movement was upwards, so with shift the 180 points to the side do not count.
    expectPlace({0, -5, 10 * half}, {0, 0.5, -half});
    drag({{0, -60}});
    // With control the camera stays in its place and turns its view by 30 degrees instead.
    drag({{60, 0}}, kVOREventControl);
    expectPlace({0, 0, 10}, {-0.5, 0, -half});
}

// No tilt remains after a way round, whichever axis is up.
TEST_F(VORCameraControl, KeepsTheHorizonLevelWithGimbalLock)
{
    const double half = std::sqrt(3) / 2;
    handler->setGimbalLockMode(true);
    // No axis, the y axis, and one that points down and is not of length 1 have to give the same
    // turns.
    for (const VORVector3& axis : {VORVector3{}, VORVector3{0, 1, 0}, VORVector3{0, -2, 0}}) {
        handler->setGimbalLockVector(axis);
        drag({{180, 0}});
        expectPlace({-10, 0, 0}, {1, 0, 0});
        drag({{-180, 0}});
        drag({{0, 60}});
        expectPlace({0, -5, 10 * half}, {0, 0.5, -half});
        drag({{100, 0}});
        EXPECT_NEAR(place().m[1], 0, 1e-6); // its x axis is level
        // Undone in the reverse order, since turns around different axes cannot be swapped.
        drag({{-100, 0}});
        drag({{0, -60}});
        expectPlace({0, 0, 10}, {0, 0, -1});
    }
}

// Some files have x upwards.
TEST_F(VORCameraControl, TurnsWithTheHandWhicheverAxisIsUp)
{
    handler->setGimbalLockMode(true);
    handler->setGimbalLockVector({1, 0, 0});
    eye->setRotation({0, 0, 1, -std::numbers::pi / 2}); // its right is -y
    VORTransaction::flush();
    drag({{180, 0}});
    // A quarter turn takes the camera to its own left, which is +y here, just as it went to -x
    // before.
    expectPlace({0, 10, 0}, {0, -1, 0});
}

// The ball's front, and beside it the plane through its middle, which is 2 x 5.7735 high in the
// view.
TEST_F(VORCameraControl, PansKeepWhatWasGrabbedBelowTheMouse)
{
    // Half the height that is seen at a distance of 10 with a field of view of 60 degrees. The
    // point (190, 10) is 90 of 100 points from the middle both ways, hence the factor 0.9.
    const double edge = 10 * std::tan(std::numbers::pi / 6);
    const std::pair<HGPoint, VORVector3> cases[] = {
        {{100, 100}, {0, 0, 1}}, {{190, 10}, {0.9 * edge, -0.9 * edge, 0}}};
    for (auto& [start, grabbed] : cases) {
        view->setPointOfView(eye);
        // The last offset alone decides, so the grabbed point ends 40 to the right and 30 below
        // the start.
        drag({{10, 5}, {40, -30}}, kVOREventAlt, start);
        VORVector3 there = view->projectPoint(grabbed);
        EXPECT_NEAR(there.x, start.x + 40, 0.5);
        EXPECT_NEAR(there.y, start.y - 30, 0.5);
    }
}

TEST_F(VORCameraControl, TheWheelMovesTheCamera)
{
    VOREvent step{.location = {}, .modifiers = kVOREventAlt, .deltaY = 10};
    handler->scrollWheel(step);
    expectPlace({0, 0, 10}, {0, 0, -1}); // on its way
    // The node already has its new position, 0.05 nearer for a delta of 10, while the one that is
    // drawn has yet to follow. Without alt the wheel moves the camera up instead.
    EXPECT_NEAR(view->pointOfView()->position().z, 9.95, 1e-6);
    step.modifiers = 0;
    handler->scrollWheel(step);
    EXPECT_NEAR(view->pointOfView()->position().y, 0.05, 1e-6);
}

TEST_F(VORCameraControl, TwoFingersZoomWithinLimits)
{
    handler->magnifyWithEvent({.location = {}, .magnification = 1});
    auto lens = view->pointOfView()->camera();
    // A magnification of 1 doubles the factor. The tangent of half the angle is halved: twice the
    // arc tangent of tan(30) / 2 is 32.204 degrees.
    EXPECT_NEAR(lens->yFov(), 32.204, 0.001);
    EXPECT_EQ(view->zoomFactor(), 2);
    // Factors out of range, and what is not a number, are refused and not moved to the nearest
    // limit.
    for (double factor : {0., -1., 100., double(NAN)}) {
        view->setZoomFactor(factor);
        EXPECT_EQ(view->zoomFactor(), 2) << factor;
    }
    EXPECT_NEAR(lens->yFov(), 32.204, 0.001);
    EXPECT_EQ(eye->camera()->yFov(), 0);
}

TEST_F(VORCameraControl, AnOrthographicZoomActsAtOnce)
{
    eye->camera()->setUsesOrthographicProjection(true);
    eye->camera()->setOrthographicScale(5);
    // 5 / 2 is 2.5. A factor of 0.5 is refused, so the scale and the factor of the row before
    // remain.
    const double cases[][3] = {{2, 2.5, 2}, {1, 5, 1}, {0.5, 5, 1}}; // factor, scale, factor then
    for (auto [factor, scale, kept] : cases) {
        view->setZoomFactor(factor);
        EXPECT_EQ(view->pointOfView()->camera()->orthographicScale(), scale);
        EXPECT_EQ(view->zoomFactor(), kept);
    }
}

TEST_F(VORCameraControl, ZoomsBackAfterAPress)
{
    for (bool isOrthographic : {false, true}) {
        eye->camera()->setUsesOrthographicProjection(isOrthographic);
        eye->camera()->setOrthographicScale(5);
        view->setPointOfView(eye);
        view->setZoomFactor(2);
        drag({{10, 0}});
        EXPECT_EQ(view->zoomFactor(), 2);
        // 2 x (1 - 0.5) is 1, so the lens is back where it began even though a drag came in
        // between.
        handler->magnifyWithEvent({.location = {}, .magnification = -0.5});
        auto lens = view->pointOfView()->camera();
        EXPECT_EQ(view->zoomFactor(), 1);
        // 60 degrees / 12 is 5, so that one number serves both kinds of camera.
        EXPECT_NEAR(isOrthographic ? lens->orthographicScale() : lens->yFov() / 12, 5, 1e-6);
    }
}

// The scene's root is moved and scaled, which counts once.
TEST_F(VORCameraControl, KnowsWhereTheSceneIs)
{
    scene->rootNode()->setPosition({3, 0, 0});
    scene->rootNode()->setScale({2, 2, 2});
    // Neither this large hidden ball nor the floor may count for the sphere.
    auto hidden = VORNode::nodeWithGeometry(VORSphere::sphereWithRadius(50));
    hidden->setHidden(true);
    scene->rootNode()->addChildNode(hidden);
    scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(VORFloor::floor()));
    VORTransaction::flush();
    ZDRSphere sphere = handler->viewedObjectSphere();
    // Applied twice, the root's transform would give a middle at 9 and a radius of 4.
    EXPECT_NEAR(sphere.center.x, 3, 1e-6);
    EXPECT_NEAR(sphere.radius, 2, 0.01);
}

TEST_F(VORCameraControl, TurnsTowardsATargetOfTheApplication)
{
    handler->rotateOf(30);
    handler->setAutomaticCameraTarget(false);
    handler->setCameraTarget({10, 0, 10});
    // The camera looks at the target from its old place; the turn made before leaves no trace.
    expectPlace({0, 0, 10}, {1, 0, 0});
    drag({{180, 0}}); // around it, a quarter
    EXPECT_NEAR(std::hypot(place().m[12] - 10, place().m[13], place().m[14] - 10), 10, 0.001);
}

// A handler that derives from it keeps some of them, and hands on the movements that follow.
TEST_F(VORCameraControl, StaysWhereItIsAfterPressesThatItHasNotHeardOf)
{
    drag({{180, 0}});
    handler->mouseUp({.location = {280, 100}, .time = HBClockNow() + 1});
    // No press came before this movement, so it must not turn anything.
    handler->mouseDragged({.location = {100, 160}, .time = HBClockNow() + 2});
    expectPlace({-10, 0, 0}, {1, 0, 0});
}

TEST_F(VORCameraControl, ForgetsWhereTheUserHasGone)
{
    drag({{180, 0}});
    // The first drag has replaced the point of view by another node.
    EXPECT_NE(view->pointOfView(), eye);
    view->resetBrowseMode();
    EXPECT_EQ(view->pointOfView(), eye);
    expectPlace({0, 0, 10}, {0, 0, -1});
    // In another scene it looks from a camera of that one.
    drag({{180, 0}});
    auto other = makeHalf();
    view->setScene(other);
    VORTransaction::flush();
    ASSERT_TRUE(view->pointOfView());
    EXPECT_EQ(view->pointOfView()->scene(), other);
}

// The engine's own camera comes back with the next frame.
TEST_F(VORCameraControl, TurnsASceneWithoutACameraAgain)
{
    eye->setCamera(nullptr);
    view->setPointOfView(nullptr);
    ViewWindow window(view, 200, 200);
    for (int i = 0; i < 2; i++) {
        ASSERT_TRUE(waitUntil([&] { return view->pointOfView() != nullptr; })) << i;
        EXPECT_NEAR(place().m[10], 1, 1e-6) << i; // it looks along the z axis
        drag({{180, 0}});
        EXPECT_NEAR(place().m[8], -1, 1e-6) << i;
        // Lets the drawing come to rest, so that the camera has to come back by the reset itself.
        runLoopFor(0.3); // frames rest
        view->resetBrowseMode();
    }
}

// Another handler has been there meanwhile, or none.
TEST_F(VORCameraControl, TurnsTheSceneThatIsThereWhenItComesBack)
{
    drag({{10, 0}});
    handler->endDraggingWithVelocity({600, 0});
    view->setEventHandler(nullptr);
    // Taking the handler out of the view ends the turn that was still going on.
    EXPECT_FALSE(handler->wantsRedraw());
    auto other = VORScene::scene();
    auto otherEye = VORNode::node(), otherBall = VORNode::nodeWithGeometry(ball->geometry());
    otherEye->setCamera(VORCamera::camera());
    otherEye->setPosition({5, 0, 10});
    otherBall->setPosition({5, 0, 0});
    other->rootNode()->addChildNode(otherEye);
    other->rootNode()->addChildNode(otherBall);
    view->setScene(other);
    VORTransaction::flush();
    view->setPointOfView(otherEye);
    view->setEventHandler(handler);
    drag({{180, 0}});
    // The new ball is at x = 5, so a quarter turn at a distance of 10 ends at -5. Around the old
    // middle it would end elsewhere.
    expectPlace({-5, 0, 0}, {1, 0, 0});
}

// Inertia

static double degreesTurned(const HCTransform3D& transform)
{
    // 0 in front of the ball and 90 at x = -10, the way a drag to the right goes. Negative angles
    // get 360 added, so that the result runs on beyond 180.
    double angle = std::atan2(-transform.m[12], transform.m[14]) * 180 / std::numbers::pi;
    return angle < 0 ? angle + 360 : angle;
}

// 10 + 190 points, half a degree for each. A program may also turn it on later.
TEST_F(VORCameraControl, ATurnGoesOnAfterAQuickRelease)
{
    ViewWindow window(view, 200, 200);
    for (bool isReleased : {false, true}) {
        SCOPED_TRACE(isReleased);
        view->resetBrowseMode();
        drag({{10, 0}});
        // A second after the last movement this release starts no turn of its own, so the call
        // below has to.
        if (isReleased)
            handler->mouseUp({.location = {110, 100}, .time = HBClockNow() + 1});
        handler->endDraggingWithVelocity({600, 0});
        EXPECT_TRUE(handler->wantsRedraw());
        EXPECT_TRUE(waitUntil([&] { return !handler->wantsRedraw(); }));
        runLoopFor(0.1);
        // 200 points would be 100 degrees, and the turn comes to rest just before. The node and
        // what is drawn have to agree on the end.
        EXPECT_NEAR(degreesTurned(place()), 99.7, 0.05);
        EXPECT_NEAR(degreesTurned(view->pointOfView()->transform()), 99.7, 0.05);
    }
}

// Whatever the user has done before, or nothing.
TEST_F(VORCameraControl, AProgramCanTurnTheSceneAroundItsMiddle)
{
    ViewWindow window(view, 200, 200);
    handler->setFriction(0.5); // 10 points in all
    for (auto modifiers : {0u, uint32_t(kVOREventControl), uint32_t(kVOREventAlt)}) {
        SCOPED_TRACE(modifiers);
        view->resetBrowseMode();
        if (modifiers) {
            // Leaves the handler in another mode, with shift holding it to the vertical. The turn
            // below must go sideways around the middle all the same.
            drag({{0, 1}}, modifiers | kVOREventShift);
            handler->mouseUp({.location = {100, 101}, .time = HBClockNow() + 1});
            view->pointOfView()->setTransform(eye->transform());
        }
        handler->endDraggingWithVelocity({600, 0});
        EXPECT_TRUE(waitUntil([&] { return !handler->wantsRedraw(); }));
        runLoopFor(0.1);
        EXPECT_NEAR(degreesTurned(place()), 5, 0.05);
        EXPECT_NEAR(std::hypot(place().m[12], place().m[14]), 10, 0.001);
    }
    // Nobody has pressed the mouse.
    handler->mouseUp({.location = {100, 100}, .time = HBClockNow()});
    handler->endDragging();
    EXPECT_FALSE(handler->wantsRedraw());
}

TEST_F(VORCameraControl, ATurnEndsWhereTheMouseRests)
{
    drag({{10, 0}, {40, 0}});
    // About 0.06 seconds after the last movement, which the drag has dated 0.04 ahead, so the
    // mouse has rested. The release further down comes right after the movement and lets the turn
    // go on.
    handler->mouseUp({.location = {140, 100}, .time = HBClockNow() + 0.1});
    EXPECT_FALSE(handler->wantsRedraw());
    drag({{10, 0}, {40, 0}});
    handler->mouseUp({.location = {140, 100}, .time = HBClockNow() + 0.04});
    EXPECT_TRUE(handler->wantsRedraw());
    // A new press stops the turn at once.
    handler->mouseDown({.location = {140, 100}, .time = HBClockNow()});
    EXPECT_FALSE(handler->wantsRedraw());
    // A second finger has come.
    drag({{10, 0}, {40, 0}});
    handler->mouseCancelled();
    handler->mouseUp({.location = {140, 100}, .time = HBClockNow() + 0.04});
    EXPECT_FALSE(handler->wantsRedraw());
}
