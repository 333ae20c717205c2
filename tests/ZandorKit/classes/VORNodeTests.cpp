/*
 * Tests public nodes against the runtime nodes behind them: searching, key paths, bounds, hit
 * tests, copies, flattening and drawing by a delegate. Many tests make a public node from a
 * runtime node with nodeWithNodeRef, or let it go and make it again, to see what the runtime alone
 * remembers. Setters act on the public side first and reach the runtime with a flush, but
 * presentation nodes of fresh copies must be right even before one.
 */
#include "NodeTrees.h"

#include "Host/Base/HBException.h"
#include "LogLines.h"
#include "SceneRenderer.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"

#include <algorithm>
#include <cmath>

// Joins the names in order, so that one string shows both which nodes were found and in what
// sequence. Each node needs a name.
static std::string namesOf(const HBArrayOf<VORNode>& nodes)
{
    std::string names;
    for (VORNode* node : nodes)
        names += node->name()->text();
    return names;
}

// a(b(c) d(e)) with another "c" below d, a light at c and a camera at d.
static HBRef<VORNode> makeLetters()
{
    auto c = makeNode("c"_hb), d = makeNode("d"_hb, {makeNode("e"_hb)});
    c->setLight(VORLight::light());
    d->setCamera(VORCamera::camera());
    return makeNode("a"_hb, {makeNode("b"_hb, {c}), d});
}

TEST(VORNode, FindsNodesBelow)
{
    auto a = makeLetters();
    auto second = makeNode("c"_hb);
    a->addChildNode(second);
    EXPECT_EQ(a->childNodeWithName("c"_hb), second); // before those further down
    EXPECT_EQ(a->childNodeWithName("e"_hb, false), nullptr);
    EXPECT_EQ(a->childNodeWithName("a"_hb), nullptr);

    auto all = [](const HBRef<VORNode>&, bool*) { return true; };
    // Goes down before it goes on: b, its child c, then d, its child e, and last the second c.
    // Without recursion only the direct children b, d and c remain.
    EXPECT_EQ(namesOf(a->childNodesPassingTest(all)), "bcdec");
    EXPECT_EQ(namesOf(a->childNodesPassingTest(all, false)), "bdc");
    int left = 3;
    // The third call sets stop and, through the comma, still returns true. So the node at which
    // the search stops is part of the result.
    EXPECT_EQ(namesOf(a->childNodesPassingTest(
                  [&](const HBRef<VORNode>&, bool* stop) { return *stop = --left == 0, true; })),
        "bcd");

    EXPECT_EQ(namesOf(a->childNodesWithAttribute(kVORLightClass, true)), "c");
    EXPECT_EQ(namesOf(a->childNodesWithAttribute(kVORLightClass, false)), "");
    a->setLight(VORLight::light());
    // Unlike the search above, this one includes the node itself. Its last argument also means
    // something else: true ends the search at the first match.
    EXPECT_EQ(namesOf(a->objectInChildNodesWithAttribute("kLightKey"_hb, false)), "ac");
    EXPECT_EQ(namesOf(a->objectInChildNodesWithAttribute("kLightKey"_hb, true)), "a");
}

TEST(VORNode, FollowsKeyPaths)
{
    auto a = makeLetters();
    HBRef<ZDRNode> core = a->nodeRef();
    VORTransaction::flush();
    // Made anew from the runtime node, so that the paths are followed through children, light and
    // camera as they were found there.
    a = VORNode::nodeWithNodeRef(core);
    auto d = a->childNodeWithName("d"_hb);
    // A public path, then the runtime object and path it must lead to. Steps through children or
    // names change the object, and the remaining property gets its runtime name. The last two
    // can't be resolved, one for its index and one for its missing bracket, and come back
    // unchanged with the node itself as the object.
    std::tuple<HBString*, HBRef<HBObject>, HBString*> cases[] = {
        {"position"_hb, core, "translation"_hb},
        {"position.x"_hb, core, "position.x"_hb},
        {"rotation"_hb, core, "rotation.axisAngle"_hb},
        {"opacity"_hb, core, "alpha"_hb},
        {"children[1].position"_hb, d->coreObject(), "translation"_hb},
        {"nodeNamed(d).opacity"_hb, d->coreObject(), "alpha"_hb},
        {"children[1].camera.yFov"_hb, d->camera()->coreObject(), "yFov"_hb},
        {"children[5].position"_hb, core, "children[5].position"_hb},
        {"nodeNamed(d.position"_hb, core, "nodeNamed(d.position"_hb},
    };
    for (auto& [path, object, runtimePath] : cases) {
        VORAnimationTarget target = a->animationTargetForKeyPath(path);
        EXPECT_EQ(target.object, object) << path->text();
        EXPECT_TRUE(HBEqual(target.keyPath, runtimePath)) << path->text();
    }
    a->setValueForKeyPath(0.5, "nodeNamed(d).opacity"_hb);
    EXPECT_EQ(d->opacity(), 0.5);
    EXPECT_TRUE(HBEqual(a->valueForKeyPath("children[1]"_hb), d));
    // A component such as position.x can be the target of an animation, as above, but can't be
    // read or set as a value.
    EXPECT_THROW(a->valueForKeyPath("position.x"_hb), HBException);
    EXPECT_THROW(a->setValueForKeyPath(1, "children[1].position.x"_hb), HBException);
}

TEST(VORNode, DescribesItself)
{
    auto node = VORNode::node();
    EXPECT_TRUE(node->description()->text().ends_with(" | no child>"));
    node->setName("hook"_hb);
    node->setPosition({1, 2, 3});
    node->addChildNode(VORNode::node());
    EXPECT_TRUE(node->description()->text().ends_with(
        " 'hook' pos(1.000000 2.000000 3.000000) | 1 child>"));
}

// What it carries

TEST(VORNode, FindsWhatALoadedNodeCarries)
{
    // Built in the runtime only, so the public node has to make a public light for what it finds
    // there.
    auto core = ZDRNodeCreate();
    auto light = ZDRLightCreate();
    ZDRNodeSetLight(core, light);
    auto node = VORNode::nodeWithNodeRef(core);
    ASSERT_TRUE(node->light());
    EXPECT_EQ(node->light()->lightRef(), light);
    EXPECT_EQ(node->presentationNode()->light()->lightRef(), light);
    EXPECT_TRUE(node->presentationNode()->light()->isPresentationInstance());
    EXPECT_EQ(node->camera(), nullptr);
    node->setLight(nullptr);
    VORTransaction::flush();
    // Taking the light away has to reach the runtime as well, here with the flush.
    EXPECT_EQ(ZDRNodeGetLight(core), nullptr);
}

TEST(VORNode, KeepsOpacityBetweenZeroAndOne)
{
    auto node = VORNode::node();
    int changes = 0;
    node->addObserver(node, "opacity"_hb, [&] { changes++; });
    // Is limited to 1, which the node has already, so observers hear nothing.
    node->setOpacity(1.5);
    EXPECT_EQ(changes, 0);
    node->setOpacity(-0.2);
    EXPECT_EQ(node->opacity(), 0);
}

TEST(VORNode, HasTheBoxAndTheSphereOfAllBelow)
{
    // The 7 is a mark: without anything to measure, the call returns false and leaves the
    // arguments as they were.
    VORVector3 minimum{7, 7, 7}, maximum;
    double radius;
    auto node = VORNode::node();
    EXPECT_FALSE(node->getBoundingBoxMin(&minimum, &maximum));
    EXPECT_FALSE(node->presentationNode()->getBoundingBoxMin(&minimum, &maximum));
    EXPECT_EQ(minimum.x, 7);

    auto cube = VORNode::nodeWithGeometry(makePublicCube());
    cube->setPosition({10, 0, 0});
    cube->setScale({2, 2, 2});
    node->addChildNode(cube);
    ASSERT_TRUE(node->getBoundingBoxMin(&minimum, &maximum));
    // The scale makes the cube 2 wide, so it reaches 1 to each side of x = 10.
    expectNear(minimum, {9, -1, -1});
    expectNear(maximum, {11, 1, 1});
    auto other = cube->copy();
    other->setPosition({-10, 0, 0});
    node->addChildNode(other);
    VORVector3 center;
    ASSERT_TRUE(node->getBoundingSphereCenter(&center, &radius));
    expectNear(center, {0, 0, 0});
    // The sphere goes around the spheres of both cubes, not around their corners: 10 to a cube's
    // center and sqrt(3), half the diagonal of a cube of 2, beyond it. The corners alone would
    // need only about 11.1.
    EXPECT_NEAR(radius, 10 + std::sqrt(3), 1e-6);

    // A fixed one takes its place, also for whoever finds the node later.
    VORVector3 corners[] = {{-1, -2, -3}, {1, 2, 3}};
    node->setBoundingBoxMin(&corners[0], &corners[1]);
    HBRef<ZDRNode> core = node->nodeRef();
    VORTransaction::flush();
    // Lets the public node go, so that the box read next must come from the runtime node.
    node = nullptr;
    node = VORNode::nodeWithNodeRef(core);
    ASSERT_TRUE(node->getBoundingBoxMin(&minimum, &maximum));
    EXPECT_EQ(maximum, corners[1]);
    // Null for both removes the fixed box, and the one computed from the children counts again.
    node->setBoundingBoxMin(nullptr, nullptr);
    VORTransaction::flush();
    for (const auto& shown : {node, node->presentationNode()}) {
        ASSERT_TRUE(shown->getBoundingBoxMin(&minimum, &maximum));
        expectNear(maximum, {11, 1, 1});
    }
}

TEST(VORNode, IsHitBySegments)
{
    auto cube = VORNode::nodeWithGeometry(makePublicCube()), other = VORNode::node();
    // The cube lies in the way, but it is not part of a shown tree yet and so can't be hit.
    EXPECT_TRUE(cube->hitTestWithSegmentFromPoint({0, 0, 5}, {0, 0, -5}).isEmpty());
    auto root = makeNode("root"_hb, {cube, other});
    root->setPosition({100, 0, 0});
    ShownTree tree(root);
    // The segment is given in the node's own coordinates and the hit in those of the world: 0.1
    // becomes 100.1 by the root's position, and z = 0.5 is the front of the cube.
    auto hits = cube->hitTestWithSegmentFromPoint({0.1, 0.2, 5}, {0.1, 0.2, -5});
    ASSERT_EQ(hits.count(), 1);
    EXPECT_EQ(hits.at(0)->node(), cube);
    expectNear(hits.at(0)->worldCoordinates(), {100.1, 0.2, 0.5});
    EXPECT_TRUE(other->hitTestWithSegmentFromPoint({0, 0, 5}, {0, 0, -5}).isEmpty());
    // With another root for the search, the node without geometry finds its sibling.
    auto options = HBDictionaryCreate({{VORHitTestRootNodeKey, root}});
    EXPECT_EQ(
        other->hitTestWithSegmentFromPoint({0.1, 0.2, 5}, {0.1, 0.2, -5}, options).count(), 1);
}

// Copies

TEST(VORNode, CopiesShareWhatIsDrawn)
{
    auto node = makeNode("crane"_hb, {VORNode::node()});
    node->setIdentifier("crane-1"_hb);
    node->setGeometry(makePublicCube());
    node->setPivot(translation(1, 0, 0));
    // More than half a turn, which a detour through another form of rotation could return as a
    // shorter turn the other way. The copy must have the same numbers.
    node->setRotation({0, 1, 0, 3.5});
    node->setRenderingOrder(4);
    node->setHidden(true);
    node->setGizmo(true);
    node->setValue("steel"_hb, "material"_hb);
    auto copy = node->copy();
    EXPECT_EQ(copy->countOfChildNodes(), 0);
    EXPECT_EQ(copy->geometry(), node->geometry());
    EXPECT_EQ(copy->rotation(), node->rotation());
    EXPECT_TRUE(copy->isGizmo());
    EXPECT_TRUE(HBEqual(copy->valueForKey("material"_hb), "steel"_hb));
    auto shown = copy->presentationNode(); // before any flush
    EXPECT_EQ(shown->pivot(), translation(1, 0, 0));
    EXPECT_TRUE(shown->isHidden());
    EXPECT_EQ(shown->renderingOrder(), 4);
    // Both nodes draw the very same runtime geometry; copying a node does not copy it.
    EXPECT_EQ(shown->geometry()->coreObject(), node->geometry()->coreObject());
}

TEST(VORNode, ClonesWholeTreesWithoutTheirGizmos)
{
    LogLines log;
    auto a = makeLetters();
    auto clone = a->clone();
    auto all = [](const HBRef<VORNode>&, bool*) { return true; };
    EXPECT_EQ(namesOf(clone->childNodesPassingTest(all)), "bcde");
    // Seen without a flush, so the clone brings its presentation tree along.
    EXPECT_EQ(clone->presentationNode()->countOfChildNodes(), 2);

    // A gizmo is left out with all below it: c goes with b, and d and e remain.
    a->childNodeWithName("b"_hb)->setGizmo(true);
    auto fade = HCBasicAnimationCreate("opacity"_hb);
    fade->toValue = HBNumberCreate(0.0);
    a->childNodeWithName("e"_hb)->addAnimation(fade, "fade"_hb);
    clone = a->clone();
    EXPECT_EQ(namesOf(clone->childNodesPassingTest(all)), "de");
    EXPECT_TRUE(clone->childNodeWithName("e"_hb)->animationForKey("fade"_hb));
    EXPECT_EQ(log.take(), std::vector<std::string>());
}

// A swing of the node with that ID, as documents have it.
static void addLoadedAnimation(ZDRNode* owner, HBString* identifier)
{
    auto keys =
        ZDRKeyframeControllerCreateWithCapacity(3, kZDRBaseTypeDouble, false, false, true, true);
    ZDRKeyframeControllerSetDefaultInterpolationMode(keys, kZDRKeyframeInterpolationCubic);
    // Out to 10 and back, with keys at the seconds 0, 1 and 2.
    const double values[] = {0, 10, 0};
    for (int i = 0; i < 3; i++) {
        ZDRKeyframeControllerSetKeyframeAtIndex(keys, i, &values[i], kZDRKeyframeInterpolationCubic,
            nullptr, nullptr, nullptr, i, 0.5f, 0.25f, -0.5f);
    }
    auto animation = ZDRKeyframedAnimationCreate();
    ZDRKeyframedAnimationSetController(animation, keys);
    // Lets the time given to each frame decide the position.
    ZDRAnimationSetIsSceneTimeBased(animation, true);
    auto channel = ZDRAnimationChannelCreate();
    ZDRAnimationChannelSetAnimation(channel, animation);
    // The path names its target by ID, so the animation can belong to one node and move another.
    // In the test below the crane owns it and the arm moves.
    auto entry = HBStringCreateWithFormat("/%@", identifier);
    ZDRAnimationChannelSetTargetPath(
        channel, HBArrayCreate({entry, "translation"_hb, "x"_hb}).get());
    ZDREntityAddAnimationForKey(owner, animation, channel, "swing"_hb);
}

TEST(VORNode, ClonesMoveLikeTheirSources)
{
    auto root = VORNode::node();
    ShownTree tree(root);
    auto arm = ZDRNodeCreate(), crane = ZDRNodeCreate();
    ZDRNodeSetID(arm, "arm.1"_hb);
    ZDRNodeAddChildNode(crane, arm);
    ZDRNodeAddChildNode(root->nodeRef().get(), crane);
    addLoadedAnimation(crane, "arm.1"_hb);
    // The clone must move its own arm, although the path in the animation was written for the ID
    // of the first one.
    auto clone = VORNode::nodeWithNodeRef(crane)->clone();
    root->addChildNode(clone);
    VORTransaction::flush();

    auto shownX = [](ZDRNode* node) {
        return VORNode::nodeWithNodeRef(node)->presentationNode()->position().x;
    };
    double farthest = 0;
    for (double time = 0; time < 2; time += 0.1) {
        tree.frame(0, time);
        double x = shownX(arm);
        // Compared exactly, since both arms should evaluate the same curve at the same time.
        EXPECT_EQ(clone->presentationNode()->objectInChildNodesAtIndex(0)->position().x, x);
        farthest = std::max(farthest, x);
    }
    // Keeps the comparison from passing with two arms that both stand still; the peak is 10.
    EXPECT_GT(farthest, 9);
}

TEST(VORNode, BecomesOneGeometryWhenFlattened)
{
    auto root = makeNode("root"_hb);
    for (int i = 0; i < 3; i++) {
        auto cube = VORNode::nodeWithGeometry(makePublicCube());
        cube->geometry()->setFirstMaterial(VORMaterial::material());
        cube->setPosition({10.0 * i, 0, 0});
        root->addChildNode(cube);
    }
    auto flat = root->flattenedClone();
    // Outside a transaction the geometry is joined at once, with one material for each cube.
    EXPECT_EQ(flat->geometry()->materials().count(), 3);
    VORTransaction::begin();
    // Within an open transaction the joining waits, and until then the geometry has no materials.
    // They are there once the transaction is committed and flushed.
    flat = root->flattenedClone();
    EXPECT_EQ(flat->geometry()->materials().count(), 0);
    VORTransaction::commit();
    // The flush at the end of the first round separates the two: the box must already be right
    // while the geometry is waiting. The cubes stand at 0, 10 and 20 and reach 0.5 to each side.
    for (int i : {0, 1}) { // at once, and when the runtime has it
        VORVector3 minimum, maximum;
        ASSERT_TRUE(flat->getBoundingBoxMin(&minimum, &maximum)) << i;
        expectNear(minimum, {-0.5, -0.5, -0.5});
        expectNear(maximum, {20.5, 0.5, 0.5});
        VORTransaction::flush();
    }
    EXPECT_EQ(flat->geometry()->materials().count(), 3);
    EXPECT_EQ(flat->presentationNode()->geometry()->coreObject(), flat->geometry()->coreObject());
}

// Renderer delegates

namespace {

// Draws nothing and only keeps what it was given, so the test can look at it after the frame.
struct Painter : VORNodeRendererDelegate {
    HBRef<HBDictionary> arguments;
    HBRef<VORNode> painted;

    void renderNode(const HBRef<VORNode>& node, const HBRef<VORRenderer>&,
        const HBRef<HBDictionary>& given) override
    {
        painted = node;
        arguments = given;
    }
    // Needs a frame first, since the arguments come with renderNode.
    HCTransform3D matrix(HBString* key) const
    {
        return *HBBoxGet<HCTransform3D>(arguments->get(key));
    }
};

} // namespace

TEST(VORNode, IsDrawnByItsDelegate)
{
    auto plane = makePlane({0, 0, 0, 1});
    auto scene = makeScene({plane});
    SceneRenderer renderer(kZDRProfileCore, scene);
    auto painter = HBCreate<Painter>();
    auto node = VORNode::nodeWithNodeRef(plane);
    // Moves the plane off the origin, so that its world transform is not the identity.
    node->setPosition({0.25, 0, 0});
    node->setRendererDelegate(painter);
    EXPECT_EQ(node->rendererDelegate(), painter.get());
    VORTransaction::flush();
    renderer.frame();
    // The plane is black and covers the middle, so 255 there shows that the delegate has taken its
    // place.
    EXPECT_EQ(renderer.at(32, 32)[0], 255);
    ASSERT_EQ(painter->painted, node);
    EXPECT_EQ(painter->matrix(VORModelTransform), node->worldTransform());
    HCTransform3D product;
    // The order is model, view, projection, each multiplied from the right; another order would
    // give another matrix.
    ZDRMatrix4x4Mult(
        painter->matrix(VORModelTransform), painter->matrix(VORViewTransform), &product);
    ZDRMatrix4x4Mult(product, painter->matrix(VORProjectionTransform), &product);
    EXPECT_EQ(painter->matrix(VORModelViewProjectionTransform), product);

    // Without its public node it is drawn as before, also when the delegate has gone first.
    painter->painted = nullptr;
    painter = nullptr;
    node = nullptr;
    VORTransaction::flush();
    renderer.frame();
    // The runtime node is still in the scene, and the middle is black again because the plane
    // itself is drawn.
    EXPECT_EQ(renderer.at(32, 32)[0], 0);
}
