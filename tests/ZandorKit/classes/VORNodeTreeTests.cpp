/*
 * Checks that the public tree of nodes and the runtime's tree stay alike, and that nodes keep
 * their values, animations and looks when they get other parents. Changes to the public tree reach
 * the runtime with a flush, while those made in a VORImmediateTransactionScope go there without
 * waiting. Shuffle makes random changes for the first two tests, which compare both trees or look
 * for loops. Later tests wrap runtime nodes anew, move nodes in the middle of animations, and
 * compare rendered pictures.
 */
#include "NodeTrees.h"

#include "Host/Base/HBException.h"
#include "Host/Base/HBQueue.h"
#include "LogLines.h"

#include <cmath>
#include <functional>
#include <random>
#include <thread>

// The pointers are borrowed from the tree and serve for comparing only; publicChildren gives the
// same kind of list, so the two can be compared with their order.
static std::vector<ZDRNode*> runtimeChildren(const HBRef<VORNode>& node)
{
    std::vector<ZDRNode*> children;
    ZDRNodeApplyChildren(node->nodeRef().get(), [&](ZDRNode* child) { children.push_back(child); });
    return children;
}

static std::vector<ZDRNode*> publicChildren(const HBRef<VORNode>& node)
{
    std::vector<ZDRNode*> children;
    for (VORNode* child : node->childNodes())
        children.push_back(child->nodeRef().get());
    return children;
}

// Climbs from node to the top and stops at other. A node counts as below itself, which is also
// what addChildNode has to refuse.
static bool isBelow(HBRef<VORNode> node, const HBRef<VORNode>& other)
{
    while (node && node != other)
        node = node->parentNode();
    return node;
}

namespace {

// Nodes that are put anywhere, at random.
struct Shuffle {
    std::vector<HBRef<VORNode>> nodes;
    // Goes into the trace of a failure, so the same changes can be made again. It has to stand
    // before random, as members are initialized in the order of their declaration.
    const uint32_t seed = std::random_device{}();
    std::mt19937 random{seed};

    explicit Shuffle(int count)
    {
        for (int i = 0; i < count; i++)
            nodes.push_back(VORNode::node());
    }
    // Gives 0 to end - 1, so end must be at least 1; change() asks for a child's index only when
    // there is one.
    int64_t below(int64_t end)
    {
        return std::uniform_int_distribution<int64_t>(0, end - 1)(random);
    }
    const HBRef<VORNode>& any() { return nodes[size_t(below(int64_t(nodes.size())))]; }

    void change()
    {
        auto node = any(), child = any();
        int64_t count = node->countOfChildNodes();
        switch (below(5)) {
        case 0:
            child->removeFromParentNode();
            break;
        case 1:
            // child may be above node here. Unlike addChildNode, this call has to put up with that
            // without throwing.
            if (count)
                node->replaceObjectInChildNodesAtIndex(below(count), child);
            break;
        case 2:
            if (isBelow(node, child))
                EXPECT_THROW(node->addChildNode(child), HBException);
            else
                node->addChildNode(child);
            break;
        default:
            EXPECT_EQ(node->canAddChildNode(child), !isBelow(node, child));
            // The count is from before child leaves its old place. If node has three children and
            // child is one of them, the index 3 must still be taken as the end.
            if (node->canAddChildNode(child))
                node->insertChildNode(child, below(count + 1));
        }
    }
};

} // namespace

TEST(VORNodeTree, ReachesTheRuntimeInTheSameOrder)
{
    Shuffle shuffle(50);
    SCOPED_TRACE(shuffle.seed);
    for (int i = 0; i < 2000; i++) {
        shuffle.change();
        if (i % 10)
            continue;
        VORTransaction::flush();
        // Comes straight after a flush, when no other change is waiting that it could overtake, so
        // both trees must still be equal without another flush.
        if (i % 50 == 0) {
            VORImmediateTransactionScope scope;
            shuffle.change();
        }
        for (const auto& node : shuffle.nodes) {
            ASSERT_EQ(runtimeChildren(node), publicChildren(node)) << i;
            for (VORNode* child : node->childNodes())
                ASSERT_EQ(child->parentNode(), node);
        }
    }
}

TEST(VORNodeTree, StaysATreeWhenImmediateChangesOvertakeOthers)
{
    LogLines log; // what would be below itself is refused
    Shuffle shuffle(12);
    SCOPED_TRACE(shuffle.seed);
    for (int i = 0; i < 1000; i++) {
        if (shuffle.below(3)) {
            shuffle.change();
        } else {
            VORImmediateTransactionScope scope;
            shuffle.change();
        }
        if (!shuffle.below(10))
            VORTransaction::flush();
        // The two trees may differ here, so only the runtime's is checked. Climbing from any of
        // the 12 nodes must come to a top, which a loop would prevent, and the trees below all
        // tops must have 12 nodes together, so none is lost or found twice.
        size_t count = 0;
        for (const auto& node : shuffle.nodes) {
            ZDRNode* top = node->nodeRef().get();
            for (int depth = 0; ZDRNode* parent = ZDRNodeGetParent(top); top = parent)
                ASSERT_LT(depth++, 12);
            if (top == node->nodeRef())
                ZDRNodeApplyHierarchy(top, [&](ZDRNode*) { return count++, kZDRNodeWalkOn; });
        }
        ASSERT_EQ(count, 12u);
    }
}

TEST(VORNodeTree, RefusesWhatCantBe)
{
    auto leaf = makeNode("leaf"_hb), middle = makeNode("middle"_hb, {leaf});
    auto top = makeNode("top"_hb, {middle}), guest = makeNode("guest"_hb);
    auto host = makeNode("host"_hb, {guest});
    EXPECT_THROW(leaf->addChildNode(top), HBException);
    EXPECT_THROW(leaf->addChildNode(leaf), HBException);
    // A wrong index has to be noticed before guest is taken from host, where it is still found
    // below.
    EXPECT_THROW(top->insertChildNode(guest, 99), HBException);
    EXPECT_THROW(top->insertChildNode(guest, -1), HBException);
    EXPECT_THROW(top->removeObjectFromChildNodesAtIndex(1), HBException);
    // These four change nothing and don't throw: top is above middle, leaf is replaced by itself,
    // guest is no child of middle, and there is no node to add.
    middle->replaceChildNode(leaf, top);
    middle->replaceChildNode(leaf, leaf);
    middle->replaceChildNode(guest, leaf);
    middle->addChildNode(nullptr);
    EXPECT_EQ(guest->parentNode(), host);
    EXPECT_EQ(leaf->parentNode(), middle);
    EXPECT_EQ(top->countOfChildNodes(), 1);

    LogLines log;
    ShownTree tree(top);
    // The root of a scene can't be taken out this way; it stays, and one line is logged.
    top->removeFromParentNode();
    EXPECT_EQ(log.take().size(), 1u);
    EXPECT_EQ(ZDRSceneGetRootNode(tree.scene), top->nodeRef().get());
}

// Loops ask for the list in each round, and may change the children in there.
TEST(VORNodeTree, GivesOneListOfChildrenUntilTheyChange)
{
    auto root = VORNode::node();
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"comes", [&] { root->addChildNode(VORNode::node()); }},
        {"comes first", [&] { root->insertChildNode(VORNode::node(), 0); }},
        {"is replaced", [&] { root->replaceObjectInChildNodesAtIndex(0, VORNode::node()); }},
        {"goes", [&] { root->removeObjectFromChildNodesAtIndex(1); }},
        {"all go", [&] { root->removeAllChilds(); }},
    };
    // The order matters: the changes leave 1, 2, 2, 1 and 0 children, so index 1 exists when
    // "goes" comes. A list that was handed out keeps its nodes after the change, and only the next
    // call gives a new one.
    for (auto& [change, make] : changes) {
        auto list = root->childNodes();
        EXPECT_EQ(root->childNodes().get(), list.get()) << change;
        std::vector<HBRef<VORNode>> before(list.begin(), list.end());
        make();
        EXPECT_EQ(std::vector<HBRef<VORNode>>(list.begin(), list.end()), before) << change;
        auto next = root->childNodes();
        ASSERT_EQ(next.count(), root->countOfChildNodes()) << change;
        EXPECT_NE(std::vector<HBRef<VORNode>>(next.begin(), next.end()), before) << change;
        for (int64_t i = 0; i < next.count(); i++)
            EXPECT_EQ(next.at(i), root->objectInChildNodesAtIndex(i)) << change;
    }
}

TEST(VORNodeTree, HasOnePublicObjectForEachNode)
{
    auto root = ZDRNodeCreate();
    std::vector<ZDRNode*> cores;
    for (int i = 0; i < 10000; i++) {
        auto node = ZDRNodeCreate();
        // Every hundredth node goes below root and the 99 after it below that one: 257 comes below
        // 200. The tree keeps them alive, as cores has plain pointers.
        ZDRNodeInsertChildNodeAfterChild(
            i % 100 ? cores[size_t(i / 100 * 100)] : root.get(), node, nullptr);
        cores.push_back(node);
    }
    auto scene = ZDRSceneCreate();
    ZDRSceneSetRootNode(scene, root);
    auto wrapAll = [&](std::vector<HBRef<VORNode>>* nodes) {
        for (ZDRNode* core : cores)
            nodes->push_back(VORNode::nodeWithNodeRef(core));
    };
    std::vector<HBRef<VORNode>> first, second;
    // Both threads ask for the same nodes at once, each with its own list, and must get the same
    // objects.
    std::thread other(wrapAll, &first);
    wrapAll(&second);
    other.join();
    EXPECT_EQ(first, second);
    EXPECT_EQ(VORNode::nodeWithNodeRef(root)->objectInChildNodesAtIndex(0)->parentNode()->nodeRef(),
        root);
}

TEST(VORNodeTree, IsFoundAgainFromOneOfItsLeaves)
{
    auto leaf = VORNode::node();
    leaf->setPosition({1, 0, 0});
    auto scene = ZDRSceneCreate();
    {
        auto middle = makeNode("middle"_hb, {leaf}), root = makeNode("root"_hb, {middle});
        middle->setPosition({0, 1, 0});
        root->setPosition({0, 0, 1});
        ZDRSceneSetRootNode(scene, root->nodeRef().get());
    }
    // The public objects of middle and root are out of scope by now, yet their positions must
    // arrive: the sum is (1, 1, 1).
    VORTransaction::flush();
    expectNear(leaf->convertPositionToNode({0, 0, 0}, nullptr), {1, 1, 1});
    EXPECT_TRUE(HBEqual(leaf->parentNode()->parentNode()->name(), "root"_hb));
    EXPECT_EQ(leaf->parentNode()->objectInChildNodesAtIndex(0), leaf);
}

TEST(VORNodeTree, ShowsTheRuntimesTreeInPresentationNodes)
{
    auto child = makeNode("child"_hb), parent = makeNode("parent"_hb);
    auto shown = parent->presentationNode();
    parent->addChildNode(child);
    EXPECT_EQ(shown->countOfChildNodes(), 0);
    VORTransaction::flush();
    ASSERT_EQ(shown->countOfChildNodes(), 1);
    EXPECT_EQ(shown->objectInChildNodesAtIndex(0), child->presentationNode());
    EXPECT_EQ(child->presentationNode()->parentNode(), shown);

    shown->removeAllChilds(); // changes the nodes themselves
    EXPECT_EQ(parent->countOfChildNodes(), 0);
    // Adding a presentation node adds the node it belongs to.
    shown->addChildNode(child->presentationNode());
    EXPECT_EQ(parent->objectInChildNodesAtIndex(0), child);
}

// In the middle of an animation, and before the first frame of one.
TEST(VORNodeTree, TakesWhatWasSetAlongToAnotherParent)
{
    for (double time : {0.5, 0.0}) {
        auto node = VORNode::node(), other = VORNode::node();
        ShownTree tree(makeNode("root"_hb, {node, other}));
        {
            AnimatedTransaction transaction;
            node->setPosition({10, 0, 0});
        }
        // For 0.0 no frame is drawn, so the movement is given to the runtime but hasn't been seen
        // when the parent changes.
        if (time)
            tree.frame(time);
        other->addChildNode(node);
        VORTransaction::flush();
        tree.frame(2);
        EXPECT_EQ(node->presentationNode()->position(), node->position()) << time;
    }
}

// From 0 to 8 in eight seconds, so the angle equals the seconds that have passed.
static HBRef<HCBasicAnimation> makeTurn(float count)
{
    auto turn = HCBasicAnimationCreate("rotation.w"_hb);
    turn->fromValue = HBNumberCreate(0.0);
    turn->toValue = HBNumberCreate(8.0);
    turn->duration = 8;
    turn->repeatCount = count;
    return turn;
}

TEST(VORNodeTree, MovesOnWhenNodesGetOtherPlacesInTheirScene)
{
    auto wheel = VORNode::node(), slider = VORNode::node(), guest = VORNode::node();
    auto from = makeNode("from"_hb, {wheel, slider}), to = makeNode("to"_hb, {guest});
    ShownTree tree(makeNode("root"_hb, {from, to}));
    wheel->addAnimation(makeTurn(HUGE_VALF), "turn"_hb);
    {
        AnimatedTransaction transaction;
        slider->setPosition({10, 0, 0});
    }
    double start = ZDRTransactionGetAtomicTime();
    // frame() counts from now, and time goes on between the calls. This turns a time since start
    // into what is left until then.
    auto frameAt = [&](double time) { tree.frame(start + time - ZDRTransactionGetAtomicTime()); };
    frameAt(0.5);
    bool isComplete = false;
    {
        VORTransactionScope scope;
        // The wheel turns without end, so the block would never be called if the transaction
        // waited for animations that ran before it.
        VORTransaction::setCompletionBlock([&] { isComplete = true; });
        to->addChildNode(wheel);
        to->replaceChildNode(guest, slider);
    }
    HBMainQueueRun();
    EXPECT_TRUE(isComplete);
    // Neither starts anew in its other place: at 0.75 the wheel is at 0.75 and the slider at 7.5.
    for (double time : {0.5, 0.75, 1.0}) {
        frameAt(time);
        EXPECT_NEAR(wheel->presentationNode()->rotation().w, time, 1e-6);
        EXPECT_NEAR(slider->presentationNode()->position().x, 10 * time, 1e-2);
    }
}

// A loaded character that walks on the spot, for example.
TEST(VORNodeTree, ComesInATransactionThatWaitsForMovementsWithAnEnd)
{
    for (float count : {HUGE_VALF, 1.f}) {
        auto root = VORNode::node(), guest = VORNode::node();
        guest->addAnimation(makeTurn(count), "turn"_hb);
        ShownTree tree(root);
        bool isComplete = false;
        {
            VORTransactionScope scope;
            VORTransaction::setCompletionBlock([&] { isComplete = true; });
            root->addChildNode(guest);
        }
        HBMainQueueRun();
        // An endless turn isn't waited for, so the block has been called already. The one that
        // runs once takes eight seconds and holds the block back until the frame at 9 and
        // tellEnds().
        EXPECT_EQ(isComplete, count > 1) << count;
        tree.frame(9);
        tree.tellEnds();
        HBMainQueueRun();
        EXPECT_TRUE(isComplete) << count;
    }
}

namespace {

// A lamp and what it lights, below a node that shows them in some way.
struct LampAndBox {
    HBRef<VORScene> scene = VORScene::scene();
    HBRef<VORNode> parents[4], lamp = VORNode::node();
    HBRef<VORRenderer> renderer = VORRenderer::offscreenRendererWithSize({16, 16});

    explicit LampAndBox(int parent)
    {
        auto eye = VORNode::node(),
             wall = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(9, 3));
        eye->setCamera(VORCamera::camera());
        eye->setPosition({0, 0, 5});
        scene->rootNode()->addChildNode(eye);
        scene->rootNode()->addChildNode(wall);
        // All four are made in each scene, so two scenes differ only in where the lamp is. The
        // first parent stays plain; the others are hidden, half transparent and filtered.
        for (auto& node : parents) {
            node = VORNode::node();
            scene->rootNode()->addChildNode(node);
        }
        parents[1]->setHidden(true);
        parents[2]->setOpacity(0.5);
        parents[3]->setFilters({HFFilterCreate("ColorInvert"_hb)});
        lamp->setLight(VORLight::light());
        lamp->light()->setType(VORLightTypeDirectional);
        lamp->light()->setColor(HGColorCreate(1, 0.5, 0));
        // The box hangs on the lamp, so light and shape change their parent together.
        lamp->addChildNode(VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0)));
        parents[parent]->addChildNode(lamp);
        renderer->setScene(scene);
    }
    std::vector<uint8_t> picture() const
    {
        renderer->render();
        auto picture = renderer->copySnapshotWithSize({16, 16});
        // Copies the bytes of all 16 rows, so the result outlives the snapshot.
        return {picture->bytes(), picture->bytes() + picture->layout.bytesPerRow * 16};
    }
};

} // namespace

TEST(VORNodeTree, LooksAsIfNodesHadAlwaysBeenWhereTheyAre)
{
    for (int to = 0; to < 4; to++) {
        auto expected = LampAndBox(to).picture();
        for (int from = 0; from < 4; from++) {
            LampAndBox moved(from);
            // Draws the old place first, so anything the renderer keeps from it would show in the
            // second picture. With from equal to to, the lamp is added again where it already is,
            // which mustn't be seen either.
            moved.picture();
            moved.parents[to]->addChildNode(moved.lamp);
            EXPECT_EQ(moved.picture(), expected) << from << " to " << to;
        }
    }
}
