// Where renderers look from, and their flights from one point of view to another.

#include "Host/Base/HBClock.h"

#include "RendererTest.h"
#include "ZandorKit/classes/NodeTrees.h"

#include <cmath>

class Viewers : public RendererTest {
protected:
    // What has shown the scene from the first place begins its way to the other one.
    HBRef<VORRenderer> startFlight(
        const HBRef<VORScene>& scene, const HBRef<VORNode>& first, const HBRef<VORNode>& goal)
    {
        auto renderer = makeRenderer(scene);
        renderer->setPointOfView(first);
        renderer->render();
        AnimatedTransaction transaction;
        renderer->setPointOfView(goal);
        return renderer;
    }
};
INSTANTIATE_TEST_SUITE_P(, Viewers, testing::Bool(), nameOfContext);

// Columns from the first red one to the last.
TEST_P(Viewers, FlyToAnotherPointOfView)
{
    using Columns = std::pair<int64_t, int64_t>;
    const Columns of90{24, 39}, of75{22, 41}, of60{18, 45};
    const struct {
        const char* name;
        ZDRVector3 place;
        double xFov, yFov;
        bool hasOwnProjection; // of 60 degrees, beside these angles
        Columns first, halfWay, last;
    } cases[] = {
        {"another place", {1, 0, 4}, 0, 90, false, of90, {20, 35}, {16, 31}},
        {"another angle", {0, 0, 4}, 0, 60, false, of90, of75, of60},
        {"an angle of the other side", {0, 0, 4}, 60, 0, false, of90, of75, of60},
        {"no angle", {0, 0, 4}, 0, 0, false, of90, of75, of60},
        {"a projection", {0, 0, 4}, 0, 30, true, of60, of60, of60},
    };
    for (auto& test : cases) {
        SCOPED_TRACE(test.name);
        auto scene = VORScene::scene();
        auto first = makeEye(0), second = makeEye(0);
        first->setPosition({0, 0, 4});
        for (auto& node : {plane(kRed, {1, 1, 1}), first, second})
            scene->rootNode()->addChildNode(node);
        auto renderer = makeRenderer(scene);
        renderer->setPointOfView(first);
        renderer->render();
        second->setPosition(test.place); // a moment before the flight
        second->camera()->setYFov(60);
        HCTransform3D projection = second->camera()->projectionTransform();
        second->camera()->setXFov(test.xFov);
        second->camera()->setYFov(test.yFov);
        if (test.hasOwnProjection)
            second->camera()->setProjectionTransform(projection);
        {
            AnimatedTransaction transaction;
            renderer->setPointOfView(second);
        }
        VORTransaction::flush();
        double start = ZDRTransactionGetAtomicTime();
        auto columns = [&](double time) {
            renderer->setSystemTime(start + time);
            auto part = redPart(renderer->copySnapshotWithSize({64, 64}));
            return std::pair{part.left, part.right};
        };
        EXPECT_EQ(columns(-0.01), test.first); // a frame that has taken its time before the flush
        EXPECT_EQ(columns(0), test.first);
        EXPECT_EQ(columns(0.5), test.halfWay);
        EXPECT_EQ(columns(1), test.last);
        renderer->setPointOfView(first); // outside of a transaction there is no flight
        EXPECT_EQ(columns(1), of90);
    }
}

TEST_P(Viewers, ZoomFromNoParallelProjection)
{
    auto scene = VORScene::scene();
    auto first = makeEye(0), second = makeEye(0);
    first->camera()->setProjectionTransform(makeEye(10)->camera()->projectionTransform());
    scene->rootNode()->addChildNode(first);
    scene->rootNode()->addChildNode(second);
    auto renderer = startFlight(scene, first, second);
    VORTransaction::flush();
    renderer->renderAtTime(ZDRTransactionGetAtomicTime());
    EXPECT_EQ(second->presentationNode()->camera()->yFov(), 90);
}

TEST_P(Viewers, FlyOnFromWhereTheyAreWhenAnotherFlightBeginsBeforeTheNextFrame)
{
    for (bool isOneTransaction : {false, true}) {
        auto scene = VORScene::scene();
        auto first = makeEye(0), second = makeEye(0), third = makeEye(0);
        first->setPosition({0, 0, 4});
        second->setPosition({1, 0, 8});
        second->camera()->setYFov(60);
        for (auto& node : {plane(kRed, {1, 1, 1}), first, second, third})
            scene->rootNode()->addChildNode(node);
        auto renderer = makeRenderer(scene);
        renderer->setPointOfView(first);
        Rectangle before = redPart(renderer->copySnapshotWithSize({64, 64}));
        if (isOneTransaction)
            VORTransaction::begin();
        second->setPosition({2, 0, 8}); // in the open transaction it keeps the flights waiting
        for (auto& goal : {second, third}) {
            AnimatedTransaction transaction;
            renderer->setPointOfView(goal);
        }
        if (isOneTransaction)
            VORTransaction::commit();
        VORTransaction::flush();
        renderer->setSystemTime(ZDRTransactionGetAtomicTime());
        EXPECT_EQ(redPart(renderer->copySnapshotWithSize({64, 64})), before) << isOneTransaction;
    }
}

// It begins where the old point of view is and looks where that one did, whatever its constraints
// have made of it before.
TEST_P(Viewers, FlyToAPointOfViewThatLooksAtSomething)
{
    auto red = plane(kRed, {1, 1, 1}), other = VORNode::node();
    other->setPosition({40, 30, 0});
    using Constraints = HBArrayOf<VORConstraint>;
    Constraints atRed{VORLookAtConstraint::lookAtConstraintWithTarget(red)};
    Constraints atOther{VORLookAtConstraint::lookAtConstraintWithTarget(other)};
    const struct {
        const char* name;
        Constraints before;
        bool isSetBefore, isSetAfter; // within the transaction of the flight
    } cases[] = {{"kept", atRed, false, false}, {"new", nullptr, true, false},
        {"changed", atOther, true, false}, {"changed later", atOther, false, true}};
    for (auto& [name, before, isSetBefore, isSetAfter] : cases) {
        auto scene = VORScene::scene();
        auto first = makeEye(0), goal = makeEye(0);
        for (auto& node : {red, other, first, goal})
            scene->rootNode()->addChildNode(node);
        auto renderer = makeRenderer(scene);
        renderer->setPointOfView(first);
        goal->setConstraints(before);
        renderer->render();
        goal->setPosition({40, isSetAfter ? 9. : 0., 0});
        VORTransaction::begin();
        VORTransaction::setAnimationDuration(1);
        if (isSetBefore)
            goal->setConstraints(atRed);
        renderer->setPointOfView(goal);
        if (isSetAfter) {
            goal->setConstraints(atRed);
            goal->setPosition({40, 0, 0});
        }
        VORTransaction::commit();
        double start = ZDRTransactionGetAtomicTime();
        auto eyeAt = [&](double time) {
            renderer->renderAtTime(start + time);
            return goal->presentationNode()->worldTransform();
        };
        EXPECT_TRUE(
            ZDRMatrix4x4IsApproximativelyEqualToMatrix4x4(eyeAt(0), first->worldTransform(), 1e-6))
            << name;
        HCTransform3D end = eyeAt(1);
        EXPECT_NEAR(end.m[12], 40, 1e-6) << name;
        EXPECT_NEAR(end.m[8], 1, 1e-6) << name; // it looks along -Z
    }
}

TEST_P(Viewers, FlyOnToAPointOfViewThatGetsAnotherParentAndHides)
{
    auto scene = VORScene::scene();
    auto first = makeEye(0), goal = makeEye(0), group = VORNode::node();
    goal->setPosition({10, 0, 0});
    group->setPosition({0, 10, 0});
    for (auto& node : {first, goal, group})
        scene->rootNode()->addChildNode(node);
    auto renderer = makeRenderer(scene);
    renderer->setPointOfView(first);
    renderer->render();
    {
        AnimatedTransaction transaction;
        renderer->setPointOfView(goal);
        group->addChildNode(goal);
    }
    double start = ZDRTransactionGetAtomicTime();
    for (double time : {0., 0.5, 0.75, 1.}) {
        goal->setHidden(time > 0.5);
        renderer->renderAtTime(start + time);
        HCTransform3D place = goal->presentationNode()->worldTransform();
        EXPECT_NEAR(place.m[12], 10 * time, 1e-3);
        EXPECT_NEAR(place.m[13], 10 * time, 1e-3);
    }
}

// It can't fly on to where it looks at something: what is hidden is not constrained.
TEST_P(Viewers, FlyOnFromWhereTheyAreWhenTheirPointOfViewMovesOrHides)
{
    const struct {
        const char* name;
        bool looks, moves;
        VORVector3 end;
    } cases[] = {{"moves", false, true, {0, 20, 0}}, {"looks and moves", true, true, {0, 20, 0}},
        {"looks and hides", true, false, {10, 0, 0}}};
    for (auto& [name, looks, moves, end] : cases) {
        auto scene = VORScene::scene();
        auto first = makeEye(0), goal = makeEye(0);
        auto group = VORNode::node(), target = VORNode::node();
        first->setPosition({0, 0, 0});
        goal->setPosition({10, 0, 0});
        group->setPosition({0, 10, 0});
        target->setPosition({0, 10, -5});
        group->setRotation({0, 0, 1, std::acos(0)});
        for (auto& node : {first, goal, group, target})
            scene->rootNode()->addChildNode(node);
        if (looks)
            goal->setConstraints({VORLookAtConstraint::lookAtConstraintWithTarget(target)});
        auto renderer = startFlight(scene, first, goal);
        double start = ZDRTransactionGetAtomicTime();
        auto eyeAt = [&](double time) {
            renderer->renderAtTime(start + time);
            return goal->presentationNode()->worldTransform();
        };
        HCTransform3D before = eyeAt(0.5);
        if (moves)
            group->addChildNode(goal);
        else
            goal->setHidden(true);
        VORTransaction::flush();
        EXPECT_TRUE(ZDRMatrix4x4IsApproximativelyEqualToMatrix4x4(eyeAt(0.5), before, 1e-6))
            << name;
        for (double time : {0.75, 1.}) {
            VORVector3 place, middle{5, 0, 0};
            ZDRMatrix4x4GetTranslation(eyeAt(time), &place);
            VORVector3 expected = middle + (end - middle) * (time * 2 - 1);
            EXPECT_NEAR(ZDRVector3Length(place - expected), 0, 1e-2) << name << " " << time;
        }
    }
}

TEST_P(Viewers, FlyOnWhateverHappensToTheirPointOfView)
{
    struct Stage {
        HBRef<VORNode> goal, group, other, target;
        void lookAtTarget() const
        {
            goal->setConstraints({VORLookAtConstraint::lookAtConstraintWithTarget(target)});
        }
    };
    const struct {
        const char* name;
        double time;
        void (*change)(const Stage&);
        VORVector3 end;
    } cases[] = {
        {"its group gets another parent", 0.5,
            [](const Stage& stage) { stage.other->addChildNode(stage.group); }, {10, 10, 0}},
        {"its group gets another parent, and keeps its place, before the first frame", 0,
            [](const Stage& stage) {
                stage.other->addChildNode(stage.group);
                stage.group->setPosition({0, -10, 0});
            },
            {10, 0, 0}},
        {"it looks elsewhere", 0.5, [](const Stage& stage) { stage.lookAtTarget(); }, {10, 0, 0}},
        {"it looks somewhere, hides and comes back", 0.5,
            [](const Stage& stage) {
                stage.lookAtTarget();
                stage.group->setHidden(true);
                VORTransaction::flush();
                stage.group->setHidden(false);
            },
            {10, 0, 0}},
    };
    for (auto& [name, time, change, end] : cases) {
        SCOPED_TRACE(name);
        auto scene = VORScene::scene();
        auto first = makeEye(0);
        Stage stage{makeEye(0), VORNode::node(), VORNode::node(), VORNode::node()};
        first->setPosition({0, 0, 0});
        stage.goal->setPosition({10, 0, 0});
        stage.other->setPosition({0, 10, 0});
        stage.target->setPosition({20, 0, 0});
        stage.group->addChildNode(stage.goal);
        for (auto& node : {first, stage.group, stage.other, stage.target})
            scene->rootNode()->addChildNode(node);
        auto renderer = startFlight(scene, first, stage.goal);
        VORTransaction::flush();
        double start = ZDRTransactionGetAtomicTime();
        auto eyeAt = [&](double seconds) {
            renderer->renderAtTime(start + seconds);
            return stage.goal->presentationNode()->worldTransform();
        };
        HCTransform3D before = time > 0 ? eyeAt(time) : first->worldTransform();
        change(stage);
        EXPECT_TRUE(ZDRMatrix4x4IsApproximativelyEqualToMatrix4x4(eyeAt(time), before, 1e-6));
        VORVector3 place;
        ZDRMatrix4x4GetTranslation(eyeAt(1), &place);
        EXPECT_NEAR(ZDRVector3Length(place - end), 0, 1e-6);
    }
}

TEST_P(Viewers, FlyOnWhenAConstraintMovesOrHidesTheirPointOfViewWithinAFrame)
{
    for (bool hides : {false, true}) {
        auto scene = VORScene::scene();
        auto first = makeEye(0), goal = makeEye(0), group = VORNode::node();
        first->setPosition({0, 0, 0});
        goal->setPosition({10, 0, 0});
        for (auto& node : {first, goal, group})
            scene->rootNode()->addChildNode(node);
        bool changes = false;
        auto change = [&](const HBRef<VORNode>& node, const HCTransform3D& place) {
            if (!std::exchange(changes, false))
                return place;
            if (hides)
                node->setHidden(true);
            else
                group->addChildNode(node);
            VORTransaction::flush();
            return place;
        };
        goal->setConstraints(
            {VORTransformConstraint::transformConstraintInWorldSpace(true, change)});
        auto renderer = startFlight(scene, first, goal);
        double start = ZDRTransactionGetAtomicTime();
        for (double time : {0.25, 0.5, 0.75, 1.}) {
            changes = time == 0.5;
            renderer->renderAtTime(start + time);
            EXPECT_FALSE(changes);
            EXPECT_NEAR(goal->presentationNode()->worldTransform().m[12], 10 * time, 1e-2) << hides;
        }
    }
}

// In a picture of another shape than a square, for which the camera computes another matrix.
TEST_P(Viewers, ShowSomethingWhileTheProjectionChanges)
{
    auto scene = VORScene::scene();
    auto eye = makeEye(0);
    for (auto& node : {plane(kRed, {1, 1, 1}), eye})
        scene->rootNode()->addChildNode(node);
    auto renderer = makeRenderer(scene);
    double start = HBClockNow();
    auto seenAt = [&](double time) {
        renderer->setSystemTime(start + time);
        return redPart(renderer->copySnapshotWithSize({64, 32}));
    };
    Rectangle whole = seenAt(0);
    HCTransform3D wide = eye->camera()->projectionTransform();
    auto animation = HCBasicAnimationCreate("projectionTransform"_hb);
    animation->toValue = VORBoxed(wide).object;
    animation->duration = 1;
    eye->camera()->addAnimation(animation);
    VORTransaction::flush();
    start = ZDRTransactionGetAtomicTime();
    EXPECT_EQ(seenAt(0), whole);
    seenAt(1);
    EXPECT_EQ(seenAt(1.1), whole);

    for (int i = 0; i < 10; i++) {
        wide.m[0] *= 0.95;
        VORTransaction::begin();
        VORTransaction::setAnimationDuration(1);
        eye->camera()->setProjectionTransform(wide);
        VORTransaction::commit();
        start = ZDRTransactionGetAtomicTime();
        EXPECT_EQ(seenAt(0), whole) << i;
    }
}

TEST_P(Viewers, BlurUntilTheFlightHasEnded)
{
    for (double set : {0., 0.5}) { // by the program meanwhile
        auto scene = VORScene::scene();
        auto first = makeEye(0), second = makeEye(0);
        first->camera()->setFocalBlurRadius(2);
        for (auto& node : {plane(kRed, {1, 1, 1}), first, second})
            scene->rootNode()->addChildNode(node);
        auto renderer = makeRenderer(scene);
        renderer->setPointOfView(first);
        renderer->render();
        VORTransaction::begin();
        VORTransaction::setAnimationDuration(1);
        renderer->setPointOfView(second);
        VORTransaction::commit();
        double start = ZDRTransactionGetAtomicTime();
        EXPECT_EQ(second->camera()->focalBlurRadius(), 0.01f);
        if (set > 0)
            second->camera()->setFocalBlurRadius(set);
        for (double time : {0., 1.1, 1.2}) {
            renderer->renderAtTime(start + time);
            HBMainQueueRun();
        }
        EXPECT_EQ(second->camera()->focalBlurRadius(), set);
    }
}

// The engine then looks from a place of its own, from where all is seen.
TEST_P(Viewers, SeeTheSceneWhenItsOnlyCameraIsTakenAway)
{
    auto isSeen = [](const HBRef<VORRenderer>& renderer) {
        return redPart(renderer->copySnapshotWithSize({64, 64})).right >= 0;
    };
    auto scene = half();
    scene->rootNode()->setPosition({20, 0, 0});
    auto eye = scene->rootNode()->childNodes().at(1);
    auto renderer = makeRenderer(nullptr);
    VORTransaction::flush();
    eye->setCamera(nullptr);
    renderer->setScene(scene); // before the flush
    EXPECT_TRUE(isSeen(renderer));
    eye->setCamera(VORCamera::camera());
    EXPECT_TRUE(isSeen(renderer));
    EXPECT_EQ(renderer->pointOfView(), HBRef(eye));
    eye->setCamera(nullptr);
    EXPECT_TRUE(isSeen(renderer));
    EXPECT_NE(renderer->pointOfView(), HBRef(eye));
}

// One that the program has set stays, although nothing is seen from there.
TEST_P(Viewers, LookThroughTheCameraOfTheNextLevel)
{
    auto makeLevel = [](const ZDRColor4& color, double x) {
        auto level = VORNode::node();
        level->addChildNode(plane(color, {1, 1, 1}));
        level->addChildNode(makeEye(0.5));
        level->setPosition({x, 0, 0});
        return level;
    };
    enum Before { Picture, HitTest, PointOfView };
    for (Before before : {Picture, HitTest, PointOfView}) {
        auto scene = VORScene::scene();
        auto level = makeLevel(kBlue, 0);
        auto eye = level->childNodes().at(1);
        scene->rootNode()->addChildNode(level);
        VORTransaction::flush();
        auto renderer = makeRenderer(scene);
        if (before == Picture)
            renderer->copySnapshotWithSize({64, 64});
        else if (before == HitTest)
            EXPECT_FALSE(renderer->hitTest({32, 32}, {64, 64}, nullptr).isEmpty());
        else
            renderer->setPointOfView(eye);
        scene->rootNode()->replaceChildNode(level, makeLevel(kRed, 100));
        auto picture = renderer->copySnapshotWithSize({64, 64});
        bool isKept = before == PointOfView;
        EXPECT_EQ(pixelAt(picture, 32, 32), isKept ? kNoPixel : kRedPixel) << before;
        EXPECT_EQ(renderer->pointOfView() == HBRef(eye), isKept) << before;
    }
}
