/*
 * Checks that a node's place, turn, scale, pivot and matrix agree, in the public object as well as
 * in its presentation node, which has what the runtime shows. Tests set values or add animations,
 * hand them over with VORTransaction::flush() and draw frames of a ShownTree at chosen times.
 * After tellEnds(), animations with commitsOnCompletion leave their last values in the public
 * object; HBMainQueueRun() or a flush comes before these are read. AnimatedTransaction turns the
 * changes in its block into even movements of one second, and makeMove builds animations that run
 * beside them.
 */
#include "NodeTrees.h"

#include "LogLines.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <thread>

// Turned by a quarter about Z, around the point (1, 0, 0), which then comes to (5, 0, 0).
static HBRef<VORNode> makeHinged()
{
    // A point p comes to position + turn(p - pivot). The node's origin is (-1, 0, 0) from the
    // pivot, the quarter turn makes that (0, -1, 0), and so it lands at (5, -1, 0).
    auto node = VORNode::node();
    node->setPivot(translation(1, 0, 0));
    node->setRotation({0, 0, 1, std::numbers::pi / 2});
    node->setPosition({5, 0, 0});
    return node;
}

TEST(VORNode, TurnsAboutItsPivot)
{
    auto node = makeHinged();
    node->setGeometry(makePublicCube());
    auto parent = VORNode::node();
    parent->addChildNode(node);
    VORTransaction::flush();

    VORVector3 minimum, maximum;
    // Both trees must give the same numbers. The cube has sides of 1, so its box is (5, -1, 0)
    // with 0.5 to each side.
    for (const auto& shown : {parent, parent->presentationNode()}) {
        auto child = shown->objectInChildNodesAtIndex(0);
        expectNear(child->convertPositionToNode({0, 0, 0}, nullptr), {5, -1, 0});
        ASSERT_TRUE(shown->getBoundingBoxMin(&minimum, &maximum));
        expectNear(minimum, {4.5, -1.5, -0.5});
        expectNear(maximum, {5.5, -0.5, 0.5});
    }

    // What knows the runtime's node only: place and pivot are still apart.
    HBRef<ZDRNode> core = node->nodeRef();
    // Lets go of the public objects, so that the next call has to make a new one out of core,
    // which is held by its own reference.
    node = parent = nullptr;
    auto again = VORNode::nodeWithNodeRef(core);
    EXPECT_EQ(again->pivot(), translation(1, 0, 0));
    expectNear(again->position(), {5, 0, 0});
    again->setPosition({6, 0, 0});
    expectNear(again->convertPositionToNode({0, 0, 0}, nullptr), {6, -1, 0});
}

TEST(VORNode, ComesToTheWorldTransformThatIsSet)
{
    auto parent = makeHinged();
    parent->setScale({2, 2, 2});
    // Each row tells where an axis goes: x to -3z, y to 3y, z to 3x; then (7, 8, 9) is added.
    // Below the parent, whose scale is 2, the node's own scale has to come out as 1.5.
    HCTransform3D wanted{{0, 0, -3, 0, 0, 3, 0, 0, 3, 0, 0, 0, 7, 8, 9, 1}};
    for (const auto& node : {VORNode::node(), makeHinged()}) {
        for (int i = 0; i < 2; i++) { // without and with the parent
            node->setWorldTransform(wanted);
            VORTransaction::flush();
            EXPECT_LT(ZDRMatrix4x4Distance(node->worldTransform(), wanted), 1e-9);
            EXPECT_LT(
                ZDRMatrix4x4Distance(node->presentationNode()->worldTransform(), wanted), 1e-9);
            // Takes the node elsewhere, so the second round can't pass with what the first has
            // set.
            parent->addChildNode(node);
        }
    }
}

TEST(VORNode, HasOneTransformInThreeForms)
{
    auto node = VORNode::node();
    EXPECT_EQ(node->rotation(), VORVector4());
    // An axis of length 2 is given back as it was set, not as a unit.
    node->setRotation({0, 2, 0, 1});
    EXPECT_EQ(node->rotation(), (VORVector4{0, 2, 0, 1}));
    node->setPosition({1, 2, 3});
    node->setScale({1, 2, 1});
    // A turn about Y leaves the y axis alone, so m[5] is just the y scale; m[13] is the y
    // position.
    HCTransform3D transform = node->transform();
    EXPECT_EQ(transform.m[5], 2);
    EXPECT_EQ(transform.m[13], 2);

    auto other = VORNode::node();
    other->setTransform(transform);
    expectNear(other->scale(), {1, 2, 1});
    // A quaternion holds the sine of half the angle, here of 1 / 2.
    EXPECT_NEAR(other->quaternion().y, std::sin(0.5), 1e-12);
    VORTransaction::flush();
    EXPECT_NEAR(node->presentationNode()->rotation().y, 1, 1e-12); // the axis has become a unit

    HCTransform3D sheared = transform;
    // Gives the y axis (0, 2, 0) an x part, so it is no longer at right angles to the turned x
    // axis. No position, turn and scale can say this, so the matrix itself has to be kept, also in
    // a copy.
    sheared.m[4] = 0.5;
    other->setTransform(sheared);
    EXPECT_EQ(other->transform(), sheared);
    EXPECT_EQ(other->copy()->transform(), sheared);
}

// That of a document, which is shown.
TEST(VORNode, KeepsItsShearWhenItIsMovedAndCopied)
{
    auto core = ZDRNodeCreate();
    // The axes (1, 1, 0) and (-1, 2, 0) have the dot product 1, so this is sheared. It is set on
    // the runtime's node first, and the public object must read it from there.
    HCTransform3D sheared{{1, 1, 0, 0, -1, 2, 0, 0, 0, 0, 1, 0, 1, 2, 3, 1}};
    ZDRTransformsSetTransformMatrix(ZDRNodeGetTransform(core), sheared);
    auto node = VORNode::nodeWithNodeRef(core);
    node->setPosition({4, 5, 6});
    VORTransaction::flush();
    // Puts 4, 5, 6 into m[12] to m[14]; the end pointer isn't written to. Setting the position may
    // change nothing else.
    std::iota(&sheared.m[12], &sheared.m[15], 4);
    for (const auto& each : {node, node->copy()}) {
        auto shown = each->presentationNode();
        EXPECT_EQ(each->transform(), sheared);
        EXPECT_EQ(shown->transform(), sheared);
        EXPECT_NEAR(each->quaternion().w, shown->quaternion().w, 1e-12);
    }
}

TEST(VORNode, IsTurnedAlikeByQuaternionsOfAnyLength)
{
    auto node = VORNode::node();
    ShownTree tree(node);
    HCTransform3D quarter{{0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}};
    auto shown = node->presentationNode();
    for (double length : {0.1, 1.0, 5.0}) {
        // (0, 0, n, n) is a quarter turn about Z for any n above 0: as a unit it is (0, 0, 0.707,
        // 0.707), hence the expected w of sqrt(0.5).
        VORVector4 quaternion{0, 0, length, length};
        auto turn = HCBasicAnimationCreate("quaternion"_hb);
        turn->fromValue = turn->toValue = VORBoxValue(quaternion);
        // No turn of its own, so the one in the frame can come from the animation only.
        node->setQuaternion({0, 0, 0, 1});
        node->addAnimation(turn, "turn"_hb);
        VORTransaction::flush();
        tree.frame(0.1);
        EXPECT_LT(ZDRMatrix4x4Distance(shown->transform(), quarter), 1e-9) << length;
        EXPECT_NEAR(shown->quaternion().w, std::sqrt(0.5), 1e-9) << length;

        node->removeAllAnimations();
        node->setQuaternion(quaternion);
        VORTransaction::flush();
        tree.frame(0);
        for (const auto& each : {node, shown}) {
            EXPECT_LT(ZDRMatrix4x4Distance(each->transform(), quarter), 1e-9) << length;
            EXPECT_NEAR(each->quaternion().w, std::sqrt(0.5), 1e-9) << length;
        }
    }
}

TEST(VORNode, IsHalfWayBetweenQuaternionsOfAnyLength)
{
    auto node = VORNode::node();
    ShownTree tree(node);
    // Half-way to a quarter turn is pi / 4, about 0.785. Mixing the components as they are would
    // give (0, 0, 2.5, 3), an angle of about 1.39, so the longer one has to be made a unit first.
    auto none = VORBoxValue(VORVector4{0, 0, 0, 1}), quarter = VORBoxValue(VORVector4{0, 0, 5, 5});
    auto basic = HCBasicAnimationCreate("quaternion"_hb);
    basic->fromValue = none;
    basic->toValue = quarter;
    auto keys = HCKeyframeAnimationCreate("quaternion"_hb);
    keys->values = {none, quarter};
    for (const HBRef<HCAnimation>& turn : {HBRef<HCAnimation>(basic), HBRef<HCAnimation>(keys)}) {
        // At this length the allowed 1e-3 is about six seconds of the turn, so a little time lost
        // before the frame doesn't matter.
        turn->duration = 10000;
        node->addAnimation(turn, "turn"_hb);
        VORTransaction::flush();
        tree.frame(5000);
        EXPECT_NEAR(node->presentationNode()->rotation().w, M_PI / 4, 1e-3);
    }
}

TEST(VORNode, KeepsWhatAFlatTransformCantSay)
{
    LogLines log;
    auto node = VORNode::node();
    // With a scale of 0 the turn can't be read out of the matrix, so a copy mustn't depend on
    // taking the matrix apart, nor log a line about it.
    node->setScale({0, 0, 0});
    node->setRotation({0, 1, 0, 1});
    VORTransaction::flush();
    EXPECT_EQ(node->copy()->scale(), VORVector3());
    EXPECT_EQ(log.take(), std::vector<std::string>());

    node->setScale({1, 1, 1});
    // This matrix is refused: the parts stay as they are and one line goes to the log.
    node->setTransform({});
    EXPECT_EQ(node->scale(), (VORVector3{1, 1, 1}));
    EXPECT_EQ(log.take().size(), 1u);

    // Flat along x only, with the turn of 1 about Y still set. The runtime's node must hold scale
    // and turn as parts for the new object to find both.
    node->setScale({0, 1, 1});
    HBRef<ZDRNode> core = node->nodeRef();
    VORTransaction::flush();
    node = nullptr;
    auto again = VORNode::nodeWithNodeRef(core);
    EXPECT_EQ(again->scale(), (VORVector3{0, 1, 1}));
    EXPECT_NEAR(again->rotation().w, 1, 1e-12);
}

TEST(VORNode, ConvertsBetweenSpaces)
{
    auto leaf = makeHinged();
    auto root = makeNode("root"_hb, {leaf});
    root->setPosition({0, 0, 10});
    auto other = VORNode::node();
    root->addChildNode(other);
    other->setScale({2, 2, 2});
    ShownTree tree(root);

    expectNear(root->convertPositionToNode({1, 0, 0}, nullptr), {1, 0, 10});
    expectNear(root->convertPositionFromNode({1, 0, 10}, nullptr), {1, 0, 0});
    // The leaf's origin is at (5, -1, 0) in root, and other, being twice as large, halves that.
    // The 10 of root is common to both and cancels out.
    expectNear(leaf->convertPositionToNode({0, 0, 0}, other), {2.5, -0.5, 0});
    expectNear(leaf->convertPositionFromNode({2.5, -0.5, 0}, other), {0, 0, 0});
    EXPECT_EQ(leaf->convertTransformToNode(translation(1, 2, 3), leaf), translation(1, 2, 3));
}

TEST(VORNode, TellsWhatIsInFrontOfACamera)
{
    auto eye = VORNode::node(), cube = VORNode::nodeWithGeometry(makePublicCube());
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 0, 10});
    auto parent = makeNode("parent"_hb, {cube}); // turned half around: its +z is the world's -z
    parent->setRotation({0, 1, 0, std::numbers::pi});
    parent->setPosition({0, 0, 5});
    // In the world the cube is at 5 - z with 0.5 to each side, and the eye at 10 looks along -z.
    // For -4.4 the cube's far side is at 8.9, 1.1 from the eye, and it is seen; for -4.6 that is
    // 0.9 and it isn't, which fits a near plane at 1. For -7 it is at 12, behind the eye.
    for (auto [z, isSeen] : {std::pair(0.0, true), {-4.4, true}, {-4.6, false}, {-7.0, false}}) {
        cube->setPosition({0, 0, z});
        VORTransaction::flush();
        EXPECT_EQ(VORNodeCameraIsViewingTheObject(eye, cube), isSeen) << z;
    }
}

// While something moves a node, a public object that is made anew has the application's values.
TEST(VORNode, KnowsItsPlaceInTheMiddleOfAnAnimation)
{
    auto node = VORNode::node();
    ShownTree tree(node);
    {
        AnimatedTransaction transaction;
        node->setPosition({10, 0, 0});
        node->setPivot(translation(2, 0, 0));
        node->setOpacity(0);
    }
    EXPECT_EQ(node->position().x, 10);
    tree.frame(0.5);
    EXPECT_NEAR(node->presentationNode()->position().x, 5, 0.01);
    // Taken while x = 5 is shown. The new object must find the 10 that was set, not the passing
    // value.
    HBRef<ZDRNode> core = node->nodeRef();
    node = nullptr;
    node = VORNode::nodeWithNodeRef(core);
    EXPECT_EQ(node->position().x, 10);
    EXPECT_EQ(node->pivot(), translation(2, 0, 0));
    EXPECT_EQ(node->opacity(), 0);
}

// While the whole position is on its way somewhere else.
TEST(VORNode, KeepsTheLastValueOfAnAnimationOfOneComponent)
{
    auto node = VORNode::node();
    ShownTree tree(node);
    {
        AnimatedTransaction transaction;
        node->setPosition({1, 7, 3});
    }
    auto animation = HCBasicAnimationCreate("position.x"_hb);
    animation->toValue = HBNumberCreate(10.0);
    animation->duration = 0.5;
    // Only x may be written at the end. Writing the whole position as shown would stop y on its
    // way, near 5.25 at the second frame, instead of letting it reach 7.
    animation->commitsOnCompletion = true;
    node->addAnimation(animation, "slide"_hb);
    VORTransaction::flush();
    for (auto [time, y] : {std::pair(0.25, 1.75), {0.75, 5.25}, {2.0, 7.0}}) {
        tree.frame(time);
        EXPECT_NEAR(node->presentationNode()->position().y, y, 0.2) << time;
        // The ends are told away from the main thread, and join() keeps the steps in order. The
        // public position is read only after HBMainQueueRun().
        std::thread([&] { tree.tellEnds(); }).join();
    }
    HBMainQueueRun();
    EXPECT_EQ(node->position(), (VORVector3{10, 7, 3}));
    EXPECT_EQ(node->presentationNode()->position(), (VORVector3{10, 7, 3}));
}

TEST(VORNode, TurnsToTheLastRotationInWhicheverFormItIsSet)
{
    for (double duration : {0., 1.}) {
        auto node = VORNode::node();
        ShownTree tree(node);
        // Both setters take a VORVector4, so the one to call is passed as a member pointer. A
        // duration of 0 sets the value without a movement.
        auto set = [&](double seconds, auto setRotation, const VORVector4& rotation) {
            VORTransactionScope transaction;
            VORTransaction::setAnimationDuration(seconds);
            (node->*setRotation)(rotation);
        };
        set(1000, &VORNode::setRotation, {0, 1, 0, 2});
        VORTransaction::flush();
        tree.frame(100);
        set(duration, &VORNode::setQuaternion, {0, 0.6, 0, 0.8});
        VORTransaction::flush();
        // Both times are after the second turn but within the 1000 seconds of the first, which
        // would still pull at the node if setting another form of the rotation didn't end its
        // effect.
        for (double time : {2., 500.}) {
            tree.frame(time);
            EXPECT_NEAR(node->presentationNode()->quaternion().y, 0.6, 1e-6) << duration;
            tree.tellEnds();
        }
    }
}

// A quaternion and a matrix take an angle of -0.5 about Y for one of 0.5 about -Y.
TEST(VORNode, OpensEvenlyHoweverItWasLeftAjar)
{
    HBRef<VORNode> doors[] = {VORNode::node(), VORNode::node(), VORNode::node()};
    auto root = makeNode("root"_hb, {doors[0], doors[1], doors[2]});
    ShownTree tree(root);
    doors[0]->setRotation({0, 1, 0, -0.5});
    doors[1]->setQuaternion(doors[0]->quaternion());
    doors[2]->setTransform(doors[0]->transform());
    VORTransaction::flush();
    {
        // With a start read as 0.5 about -Y, the axis would tip over while the angle stood still.
        // It has to be taken as -0.5 about Y, so that the angle is -0.25 at 0.25 and 0 at 0.5.
        AnimatedTransaction transaction;
        for (auto& door : doors)
            door->setRotation({0, 1, 0, 0.5});
    }
    VORTransaction::flush();
    for (double time : {0., 0.25, 0.5, 0.75, 1.}) {
        tree.frame(time);
        for (auto& door : doors) {
            // For a turn about Y, m[8] is the sine of the angle.
            double angle = std::asin(door->presentationNode()->transform().m[8]);
            EXPECT_NEAR(angle, time - 0.5, 1e-3) << &door - doors;
        }
    }
}

// A quaternion and a matrix have no axis for the angle 0, and a matrix doesn't say which sides are
// mirrored.
TEST(VORNode, IsAsItWasSetAfterAnAnimationOfAnotherForm)
{
    struct Case {
        HBString* keyPath;
        HBRef<HBObject> value;
        double angle;
        VORVector3 scale;
        bool commits = false;
    };
    auto turned = HBBoxCreate(VORVector4{0, 0, 0.6, 0.8});
    auto moved = HBBoxCreate(translation(5, 0, 0));
    // The angle 0 checks that the axis comes back, the scale of -2 that the same side is mirrored
    // again. The last case also commits its matrix, which moves x to 5 and has no turn in it, so
    // the axis must be left alone.
    const Case cases[] = {
        {"quaternion"_hb, turned, 0, {1, 1, 1}},
        {"quaternion"_hb, turned, -1, {2, -2, 2}},
        {"transform"_hb, moved, 0, {2, -2, 2}},
        {"transform"_hb, moved, -1, {1, 1, 1}},
        {"transform"_hb, moved, 0, {1, 1, 1}, true},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(std::string(test.keyPath->text()) + " " + std::to_string(test.angle));
        auto node = VORNode::node(), shown = node->presentationNode();
        ShownTree tree(node);
        node->setRotation({0, 1, 0, test.angle});
        node->setScale(test.scale);
        auto play = [&](HBString* keyPath, const HBRef<HBObject>& from, const HBRef<HBObject>& to) {
            auto animation = HCBasicAnimationCreate(keyPath);
            animation->fromValue = from;
            animation->toValue = to;
            animation->duration = 1;
            animation->commitsOnCompletion = test.commits;
            node->addAnimation(animation);
            VORTransaction::flush();
            tree.frame(0.5);
        };
        play(test.keyPath, test.value, test.value);
        EXPECT_NE(shown->transform(), node->transform());
        // More than one round, since the values must also stay after the end has been told.
        for (int i = 0; i < 3; i++) {
            tree.frame(2);
            tree.tellEnds();
            VORTransaction::flush();
        }
        EXPECT_EQ(node->position().x, test.commits ? 5 : 0);
        EXPECT_EQ(shown->rotation(), (VORVector4{0, 1, 0, test.angle}));
        EXPECT_EQ(shown->scale(), test.scale);
        EXPECT_EQ(shown->transform(), node->transform());

        // Works only with the axis that was kept: half-way from 0 to 2 the angle is 1, about y =
        // 1.
        play("rotation.w"_hb, HBNumberCreate(0), HBNumberCreate(2));
        EXPECT_NEAR(shown->rotation().w, 1, 1e-6);
        EXPECT_EQ(shown->rotation().y, 1);
    }
}

// Takes whole vectors and single numbers alike. From 0 to 10 such a move makes one unit per
// second, and it is still under way in frames near its start.
static HBRef<HCBasicAnimation> makeMove(HBString* path, const VORBoxed& from, const VORBoxed& to)
{
    auto move = HCBasicAnimationCreate(path);
    move->fromValue = from.object;
    move->toValue = to.object;
    move->duration = 10;
    return move;
}

TEST(VORNode, KeepsTheLastValueWhereverThePathLeads)
{
    auto face = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(2, 2));
    auto root = makeNode("root"_hb, {face});
    // The dot in the name mustn't be taken for a step of the path below.
    face->setName("face.001"_hb);
    face->setMorpher(VORMorpher::morpher());
    face->morpher()->setTargets({VORPlane::planeWithWidth(4, 2)});
    auto material = VORMaterial::material();
    face->geometry()->setFirstMaterial(material);
    material->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface,
        "uniform float level;\n_surface.diffuse.r = level;"_hb}}));
    material->setValue(0.25, "level"_hb);
    ShownTree tree(root);
    const std::pair<HBRef<VORAnimatable>, HBString*> places[] = {
        {root, "nodeNamed(face.001).opacity"_hb}, {root, "children[0].position.x"_hb},
        {face, "morpher.weights[0]"_hb}, {material, "level"_hb}};
    for (auto& [object, path] : places) {
        // The object that holds the animation needn't be the one that gets its last value: root's
        // two write into face. 0.75 is exact in binary, so it is compared without tolerance.
        auto move = makeMove(path, 0., 0.75);
        move->commitsOnCompletion = true;
        object->addAnimation(move);
    }
    VORTransaction::flush();
    tree.frame(11);
    tree.tellEnds();
    HBMainQueueRun();
    EXPECT_EQ(face->opacity(), 0.75);
    EXPECT_EQ(face->position().x, 0.75);
    EXPECT_EQ(face->morpher()->weightForTargetAtIndex(0), 0.75);
    EXPECT_EQ(material->valueForKey<double>("level"_hb), 0.75);
}

// Such as when one animation has been committed and the next movement begins, while y is half-way.
TEST(VORNode, MovesOnFromWhereItIsSeenAfterAChange)
{
    auto node = VORNode::node();
    ShownTree tree(node);
    auto rise = makeMove("position.y"_hb, 0., 10.);
    // Begins half-way, so the first frame shows y = 5.
    rise->timeOffset = 5;
    node->addAnimation(rise);
    VORTransaction::flush();
    tree.frame(0);
    node->setPosition({1, 0, 0});
    {
        AnimatedTransaction transaction;
        // Has to start at (1, 5, 0): x from the value just set, which no frame has shown yet, y
        // from the animation that is seen. The set values alone would make y jump to 0, the last
        // frame alone would take x back to 0.
        node->setPosition({2, 2, 0});
    }
    tree.frame(0);
    EXPECT_NEAR(node->presentationNode()->position().x, 1, 0.01);
    EXPECT_NEAR(node->presentationNode()->position().y, 5, 0.01);
}

TEST(VORNode, MovesOnFromWhereItsParentsAnimationHasTakenIt)
{
    auto node = VORNode::node();
    auto parent = makeNode("parent"_hb, {node});
    ShownTree tree(parent);
    VORVector3 place{1, 1, 1};
    node->addAnimation(makeMove("position"_hb, place, place));
    // Both animations hold still: the node's own gives (1, 1, 1), and this one puts x to 3. The
    // movement must start from the two together.
    parent->addAnimation(makeMove("children[0].position.x"_hb, 3., 3.));
    VORTransaction::flush();
    tree.frame(0);
    {
        AnimatedTransaction transaction;
        node->setPosition({5, 5, 5});
    }
    tree.frame(0);
    expectNear(node->presentationNode()->position(), {3, 1, 1});
}

// A transform sets all anew, but for rounding.
TEST(VORNode, ComesToTheEndOfItsWayWhateverElseMovesIt)
{
    auto node = VORNode::node();
    ShownTree tree(node);
    VORVector4 begin{0, 1, 0, 1}, end{0, 1, 0, 2};
    node->setRotation(begin);
    for (auto& way : {makeMove("position.x"_hb, 0., 10.), makeMove("rotation"_hb, begin, end)}) {
        way->commitsOnCompletion = true;
        node->addAnimation(way);
    }
    VORTransaction::flush();
    tree.frame(1);
    {
        AnimatedTransaction transaction;
        auto transform = node->transform();
        // Only y is new. Position x and the turn come back out of the matrix with rounding errors
        // at most; if those counted as changes, the two animations would be cut off before x = 10
        // and the angle 2.
        transform.m[13] = 3;
        node->setTransform(transform);
    }
    for (double time : {1.5, 5., 11.})
        tree.frame(time);
    tree.tellEnds();
    HBMainQueueRun();
    expectNear(node->position(), {10, 3, 0});
    EXPECT_NEAR(node->rotation().w, 2, 1e-6);
}

TEST(VORNode, FloatsOnWhileItMoves)
{
    struct {
        std::vector<HBString*> before, meanwhile;
    } const cases[] = {{{"position.y"_hb}, {}}, {{"position"_hb, "position.y"_hb}, {}},
        {{"position.y"_hb, "position"_hb}, {}}, {{"position.y"_hb}, {"position"_hb}}};
    for (const auto& [before, meanwhile] : cases) {
        auto node = VORNode::node();
        ShownTree tree(node);
        auto lift = [&](HBString* path) {
            bool isWhole = path->text() == "position";
            VORBoxed height = isWhole ? VORBoxed(VORVector3{0, 3, 0}) : VORBoxed(3.);
            auto floating = makeMove(path, height, height);
            floating->additive = true;
            node->addAnimation(floating);
        };
        std::ranges::for_each(before, lift);
        VORTransaction::flush();
        tree.frame(0);
        {
            AnimatedTransaction transaction;
            node->setPosition({10, 0, 0});
            std::ranges::for_each(meanwhile, lift);
        }
        VORTransaction::flush();
        double height = 3. * double(before.size() + meanwhile.size());
        for (double time : {0., 0.5, 2.}) {
            tree.frame(time);
            double way = std::min(time, 1.) * 10;
            expectNear(node->presentationNode()->position(), {way, height, 0});
        }
    }
}

// One that stays after its end has no value, and what is added to it is seen on others.
TEST(VORNode, FloatsAboveAnimationsThatAreNewerThanOneThatIsOver)
{
    for (bool commits : {false, true}) {
        auto node = VORNode::node();
        ShownTree tree(node);
        auto jump = makeMove("position.y"_hb, 9., 9.), floating = makeMove("position.y"_hb, 3., 3.);
        jump->duration = 1;
        jump->removedOnCompletion = false;
        jump->commitsOnCompletion = commits;
        floating->additive = true;
        // The order of adding counts: position is newer than jump and hides it, and floating goes
        // on top, so y = 1 + 3 = 4. Added to the jump that is over, it would give 12 or be lost.
        node->addAnimation(jump);
        node->addAnimation(makeMove("position"_hb, VORVector3{1, 1, 1}, VORVector3{1, 1, 1}));
        node->addAnimation(floating);
        VORTransaction::flush();
        for (double time : {0.5, 1., 1.5, 2.}) {
            tree.frame(time);
            tree.tellEnds();
        }
        expectNear(node->presentationNode()->position(), {1, 4, 1});
    }
}

// Another renderer may be behind the one that has seen the end.
TEST(VORNode, IsSeenWhereItWasAtAnEarlierTime)
{
    auto node = VORNode::node();
    ShownTree tree(node);
    auto jump = makeMove("position.y"_hb, 9., 9.);
    jump->duration = 1;
    // Keeps the jump for when time goes back: y is 9 at 0.5, the older animation's 1 at 1.5, and 9
    // again at 0.75.
    jump->removedOnCompletion = false;
    node->addAnimation(makeMove("position"_hb, VORVector3{1, 1, 1}, VORVector3{1, 1, 1}));
    node->addAnimation(jump);
    VORTransaction::flush();
    for (auto [time, y] : {std::pair(0.5, 9.), {1.5, 1.}, {0.75, 9.}}) {
        tree.frame(time);
        EXPECT_EQ(node->presentationNode()->position().y, y) << time;
    }
}

// What has lost its influence leaves the object to the others, also until the next frame.
TEST(VORNode, StaysWhereItIsSeenWhenAnAnimationHasFadedOut)
{
    auto node = VORNode::node();
    ShownTree tree(node);
    auto sway = makeMove("position.x"_hb, 0., 5.);
    sway->duration = 1;
    sway->fadeOutDuration = 0.5;
    sway->commitsOnCompletion = true;
    node->addAnimation(makeMove("position"_hb, VORVector3{1, 2, 3}, VORVector3{1, 2, 3}));
    node->addAnimation(sway);
    VORTransaction::flush();
    for (double time : {0.5, 1.5})
        tree.frame(time);
    // The end of sway has a 5 to commit, and no frame follows. The older animation still gives x =
    // 1, so the 5 mustn't show.
    tree.tellEnds();
    expectNear(node->presentationNode()->position(), {1, 2, 3});
}

TEST(VORNode, TellsObserversOfAllThatChanges)
{
    auto node = VORNode::node();
    std::vector<std::string> heard;
    for (HBString* key : {"transform"_hb, "position"_hb, "quaternion"_hb})
        node->addObserver(node, key, [&heard, key] { heard.emplace_back(key->text()); });
    node->setPosition({1, 0, 0});
    // The same value again, so nobody is told. Otherwise the part is told first and then the
    // transform, and a rotation goes by the key quaternion.
    node->setPosition({1, 0, 0});
    node->setRotation({0, 1, 0, 1});
    EXPECT_EQ(
        heard, (std::vector<std::string>{"position", "transform", "quaternion", "transform"}));
}
