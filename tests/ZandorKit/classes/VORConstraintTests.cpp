/*
 * Checks what a node shows on screen while its constraints come, change and go, also amid other
 * animations. The fixture puts a node and two targets into a tree; a test changes the model,
 * flushes, and calls frame with the seconds since then. That stores the node's presented world
 * transform in shown, which expectPlace and expectDirection compare, so they need a frame before
 * them. What the model itself holds is asked of the node and has to stay free of what constraints
 * add.
 */
#include "Host/Base/HBQueue.h"

#include "NodeTrees.h"
#include "TemporaryFolder.h"

#include <cmath>

// A node, and two things that it may look at.
struct VORConstraints : testing::Test {
    HBRef<VORNode> node = VORNode::node(), left = VORNode::node(), behind = VORNode::node();
    HBRef<VORNode> root = makeNode("root"_hb, {node, left, behind});
    ShownTree tree{root};

    VORConstraints()
    {
        left->setPosition({-10, 0, 0});
        behind->setPosition({20, 0, 10});
        VORTransaction::flush();
    }

    // Seconds after the last flush.
    void frame(double time)
    {
        tree.frame(time);
        // Read before the ends are told, since a commit or callback could change the node, and
        // shown has to be the picture of this very time.
        shown = node->presentationNode()->worldTransform();
        tree.tellEnds();
        HBMainQueueRun();
    }
    void expectPlace(const VORVector3& place) const
    {
        VORVector3 found;
        ZDRMatrix4x4GetTranslation(shown, &found);
        EXPECT_NEAR(ZDRVector3Length(found - place), 0, 1e-3) << found.x << " " << found.y;
    }
    void expectDirection(VORVector3 wanted) const
    {
        ZDRVector3Normalize(&wanted);
        // A node looks along its negative z axis. The axis isn't normalized, so a scale left in
        // the matrix fails, too.
        VORVector3 found{-shown.m[8], -shown.m[9], -shown.m[10]};
        EXPECT_NEAR(ZDRVector3Length(found - wanted), 0, 1e-6) << found.x << " " << found.z;
    }

    static HBRef<VORConstraint> lookAt(const HBRef<VORNode>& target)
    {
        return VORLookAtConstraint::lookAtConstraintWithTarget(target);
    }
    static HBRef<VORConstraint> lift()
    {
        return VORTransformConstraint::transformConstraintInWorldSpace(
            true, [](const HBRef<VORNode>&, const HCTransform3D& place) {
                // The translation is in m[12] to m[14], so this lifts by 1 in world space. Applied
                // twice, it would show as 2.
                HCTransform3D lifted = place;
                lifted.m[13] += 1;
                return lifted;
            });
    }

    HCTransform3D shown;
};

TEST_F(VORConstraints, TurnToANewTargetWhileTheNodeMoves)
{
    node->setConstraints({lookAt(left)});
    VORTransaction::flush();
    frame(0);
    {
        AnimatedTransaction transaction;
        node->setPosition({20, 0, 0});
        node->setConstraints({lookAt(behind)});
    }
    // The place runs straight from 0 to 20 although the constraint changes; just the direction is
    // led over. At 1 the node is at (20, 0, 0) and its target at (20, 0, 10), hence (0, 0, 1).
    for (double time : {0., 0.1, 0.5, 1.}) {
        frame(time);
        expectPlace({20 * time, 0, 0});
        if (time == 0)
            expectDirection({-1, 0, 0});
    }
    expectDirection({0, 0, 1});

    // Half-way to a third one, and then to none.
    {
        AnimatedTransaction transaction;
        node->setConstraints({lookAt(left)});
    }
    frame(0.5);
    // A direction between those of the two targets. Taking the constraints away has to begin with
    // it and end at the node's own (0, 0, -1).
    HCTransform3D before = shown;
    {
        VORTransactionScope transaction;
        VORTransaction::setAnimationDuration(1000);
        node->setConstraints(nullptr);
    }
    frame(0);
    expectDirection({-before.m[8], -before.m[9], -before.m[10]});
    frame(1000);
    expectDirection({0, 0, -1});
}

TEST_F(VORConstraints, LetTheNodeMoveAsWithoutThem)
{
    auto lifting = lift();
    node->setConstraints({lifting});
    VORTransaction::flush();
    frame(0);
    for (double x : {10., 20., 30.}) { // each time while it still moves
        {
            AnimatedTransaction transaction;
            node->setPosition({x, 0, 0});
            if (x == 30)
                node->setConstraints({lifting, lookAt(behind)});
        }
        // Each move interrupts the last one at 0.5. Were the lifted place taken as its start, the
        // lift would come on top of it again and y would exceed 1.
        for (double time : {0., 0.1, 0.5}) {
            frame(time);
            EXPECT_NEAR(shown.m[13], 1, 1e-6) << x << " " << time;
        }
    }
    frame(1);
    expectPlace({30, 1, 0});
    EXPECT_EQ(node->position(), (VORVector3{30, 0, 0}));
}

TEST_F(VORConstraints, AreNoPartOfWhatAnimationsCommit)
{
    node->setConstraints({lift(), lookAt(behind)});
    for (double next : {1., 2., 3., 4.}) {
        for (HBString* path : {"position.x"_hb, "position.z"_hb}) {
            auto move = HCBasicAnimationCreate(path);
            move->toValue = HBNumberCreate(next);
            move->duration = 1;
            move->commitsOnCompletion = true;
            node->addAnimation(move, path);
        }
        VORTransaction::flush();
        frame(0.5);
        frame(1);
        // The ends told at 1 have committed x and z. A y of 1 here would mean that the lift had
        // been written back into the model.
        EXPECT_EQ(node->position(), (VORVector3{next, 0, next}));
        frame(1.1);
        expectPlace({next, 1, next});
    }
}

// An angle of 0 has an axis, too, and a negative one its sign. A matrix doesn't tell.
TEST_F(VORConstraints, LeaveTheAngleOfANodeAsItIs)
{
    node->setConstraints({lift()});
    for (double angle : {0., -1.}) {
        node->setRotation({0, 1, 0, angle});
        VORTransaction::flush();
        frame(0);
        auto spin = HCBasicAnimationCreate("rotation.w"_hb);
        spin->fromValue = HBNumberCreate(0);
        spin->toValue = HBNumberCreate(2);
        spin->duration = 1;
        node->addAnimation(spin, "spin"_hb);
        VORTransaction::flush();
        frame(0.5);
        // Half-way from 0 to 2 the angle is 1, which turns (0, 0, -1) about y to this. With the
        // axis lost or reversed, the same angle would lead elsewhere.
        expectDirection({-std::sin(1), 0, -std::cos(1)});
        frame(2);
    }
}

TEST_F(VORConstraints, LookAtWhereANodeIsShown)
{
    for (bool isTargetFirst : {true, false}) {
        left->setConstraints(isTargetFirst ? HBArrayOf<VORConstraint>{lift()} : nullptr);
        node->setConstraints({lookAt(left)});
        if (!isTargetFirst)
            left->setConstraints({lift()});
        VORTransaction::flush();
        frame(0);
        frame(0); // the first one was late for the second order
        expectDirection({-10, 1, 0});
        auto rise = HCBasicAnimationCreate("position.y"_hb);
        rise->toValue = HBNumberCreate(10);
        rise->duration = 1;
        left->addAnimation(rise, "rise"_hb);
        VORTransaction::flush();
        frame(0.5);
        // The rise has come to 5 and the lift adds 1, so the node follows the target as presented,
        // not its model position of 0.
        expectDirection({-10, 6, 0});
        frame(2);
    }
}

TEST_F(VORConstraints, LeadOverFromWhatWasSeenBelowAnotherParent)
{
    auto holdAt = [](double x) {
        return VORTransformConstraint::transformConstraintInWorldSpace(
            true, [x](const HBRef<VORNode>&, const HCTransform3D& place) {
                HCTransform3D held = place;
                held.m[12] = x;
                return held;
            });
    };
    auto other = makeNode("other"_hb);
    other->setPosition({100, 0, 0});
    other->setRotation({0, 0, 1, 2});
    root->addChildNode(other);
    for (bool isMovedFirst : {true, false}) {
        root->addChildNode(node);
        node->setConstraints({holdAt(10), lookAt(left)});
        VORTransaction::flush();
        frame(0);
        {
            AnimatedTransaction transaction;
            if (isMovedFirst)
                other->addChildNode(node);
            node->setConstraints({holdAt(20), lookAt(behind)});
            other->addChildNode(node);
        }
        // The start is what was seen in world space: x is 10 even though the new parent is at 100
        // and turned. The order of moving and constraining must not matter.
        frame(0);
        expectPlace({10, 0, 0});
        expectDirection({-1, 0, 0});
        frame(1);
        expectPlace({20, 0, 0});
        expectDirection({0, 0, 1});

        // What only turns it leaves the place to its parent.
        node->setConstraints({lookAt(left)});
        VORTransaction::flush();
        frame(0);
        {
            AnimatedTransaction transaction;
            root->addChildNode(node);
            node->setConstraints({lookAt(behind)});
        }
        // The place jumps from 100 to 0 with the parent, while the direction still begins with the
        // one seen before.
        frame(0);
        expectPlace({0, 0, 0});
        expectDirection({-1, 0, 0});
    }
}

TEST_F(VORConstraints, AreAtWorkAtOnceOnANodeThatNobodyHasSeen)
{
    frame(0);
    node->removeFromParentNode();
    VORTransaction::flush();
    {
        AnimatedTransaction transaction;
        root->addChildNode(node);
        node->setConstraints({lookAt(left)});
    }
    // While the node was out of the tree there was no picture of it to lead over from, so the
    // constraint holds in full at time 0.
    frame(0);
    expectDirection({-1, 0, 0});

    auto cupboard = VORNode::node();
    cupboard->setHidden(true);
    root->addChildNode(cupboard);
    cupboard->addChildNode(node);
    node->setConstraints({lookAt(left)});
    VORTransaction::flush();
    frame(0);
    {
        AnimatedTransaction transaction;
        root->addChildNode(node);
        node->setConstraints({lookAt(behind)});
    }
    // Having been below a hidden parent counts as unseen, too: no trace of the look to the left is
    // left.
    frame(0);
    expectDirection({20, 0, 10});
}

// A file has it hidden already, and nothing changes on screen.
TEST_F(VORConstraints, CanBeSavedWhileTheirNodeGoes)
{
    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "scene.zdr");
    frame(0);
    {
        AnimatedTransaction transaction;
        node->setConstraints({lift()});
        node->setHidden(true);
    }
    frame(0.5);
    EXPECT_FALSE(node->presentationNode()->isHidden());
    // Writing takes the model, in which the node is hidden, and must not disturb the running
    // animation: at 0.5 the lift is still half of 1.
    ASSERT_TRUE(node->scene()->writeToURL(url));
    auto saved = VORScene::sceneWithURL(url);
    ASSERT_TRUE(saved);
    EXPECT_TRUE(saved->rootNode()->childNodes().at(0)->isHidden());
    EXPECT_FALSE(node->presentationNode()->isHidden());
    frame(0.5);
    expectPlace({0, 0.5, 0});
    frame(1);
    EXPECT_TRUE(node->presentationNode()->isHidden());
}
