/*
 * Covers how nodes hang together: what a child takes over from its parent, how children are
 * ordered, moved and copied, and how a tree is walked. World values are checked once before a test
 * changes anything, so that stale ones would show. The order of siblings is read back as lists of
 * pointers or as strings of one-letter names. The walks at the end run over one small tree, where
 * an answer given at a chosen node decides what is visited next.
 */
#include "ZandorRuntime/Core/ZDRNode.h"

#include "LogLines.h"

#include <gtest/gtest.h>

#include <cmath>

static HBRef<ZDRNode> createNode(ZDRNode* parent = nullptr, const ZDRVector3& position = {})
{
    auto node = ZDRNodeCreate();
    ZDRTransformsSetPosition(ZDRNodeGetTransform(node), position);
    if (parent)
        ZDRNodeAddChildNode(parent, node);
    return node;
}

// The positions get a tolerance because a quarter turn leaves rounding errors, as the cosine of
// M_PI / 2 isn't exactly 0.
static void expectWorld(ZDRNode* node, const ZDRVector3& position, float opacity)
{
    ZDRVector3 world;
    ZDRNodeGetWorldPosition(node, &world);
    EXPECT_NEAR(world.x, position.x, 1e-9);
    EXPECT_NEAR(world.y, position.y, 1e-9);
    EXPECT_NEAR(world.z, position.z, 1e-9);
    EXPECT_FLOAT_EQ(ZDRNodeGetWorldAlpha(node), opacity);
}

namespace {

// The parent's quarter turn about z takes the child's {1, 0, 0} to {0, 1, 0}, and its position
// adds 10 on x. The opacities multiply: 0.5 * 0.5 = 0.25. Checking this in the constructor also
// gets the world values worked out before a test changes the parent.
struct ParentAndChild {
    HBRef<ZDRNode> parent = createNode(nullptr, {10, 0, 0});
    HBRef<ZDRNode> child = createNode(parent, {1, 0, 0});

    ParentAndChild()
    {
        ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(parent), {0, 0, M_PI / 2});
        ZDRNodeSetAlpha(parent, 0.5f);
        ZDRNodeSetAlpha(child, 0.5f);
        expectWorld(child, {10, 1, 0}, 0.25f);
    }
};

} // namespace

TEST(ZDRNode, FollowsItsParent)
{
    ParentAndChild nodes;
    ZDRTransformsSetPosition(ZDRNodeGetTransform(nodes.parent), {0, 0, 0});
    expectWorld(nodes.child, {0, 1, 0}, 0.25f);
    // The child keeps its own 0.5, so its world opacity becomes 0.4 and then 0.5. A fully opaque
    // parent must replace the former value as well.
    for (float alpha : {0.8f, 1.f}) {
        ZDRNodeSetAlpha(nodes.parent, alpha);
        expectWorld(nodes.child, {0, 1, 0}, alpha / 2);
    }
}

TEST(ZDRNode, StandsOnItsOwnWithoutParent)
{
    ParentAndChild removed;
    ZDRNodeRemoveFromParentNode(removed.child);
    expectWorld(removed.child, {1, 0, 0}, 0.5f);

    ParentAndChild orphaned;
    // Drops the last reference to the parent. The child doesn't keep its parent alive, so it must
    // fall back to its own values.
    orphaned.parent = nullptr;
    expectWorld(orphaned.child, {1, 0, 0}, 0.5f);
}

// Animations may keep transforms longer than the node has them.
TEST(ZDRNode, IsForgottenByTransformsThatItGivesUp)
{
    auto node = createNode();
    // The references here and below keep both transforms alive, so that they can be asked after
    // the node has let go of them: once by a replacement, once by its own end.
    HBRef<ZDRTransforms> first = ZDRNodeGetTransform(node);
    ZDRNodeSetTransform(node, ZDRTransformsCreate().get());
    EXPECT_EQ(ZDRTransformsGetParent(first), nullptr);
    HBRef<ZDRTransforms> last = ZDRNodeGetTransform(node);
    node = nullptr;
    EXPECT_EQ(ZDRTransformsGetParent(last), nullptr);
}

TEST(ZDRNode, KeepsItsChildrenInOrder)
{
    auto root = createNode();
    auto b = createNode(root), d = createNode(root);
    auto a = createNode(), c = createNode(), e = createNode();
    // The root has b and d so far. This gives a b d, the next line a b c d, and an index past the
    // end appends e.
    ZDRNodeInsertChildNodeAtIndex(root, a, 0);
    ZDRNodeInsertChildNodeAfterChild(root, c, b);
    ZDRNodeInsertChildNodeAtIndex(root, e, 99); // past the end
    ZDRNode* const order[] = {a, b, c, d, e};
    for (int i = 0; i < 5; i++) {
        EXPECT_EQ(ZDRNodeGetChildNodeAtIndex(root, uint32_t(i)), order[i]);
        EXPECT_EQ(ZDRNodeGetIndexOfChildNode(root, order[i]), i);
    }
    EXPECT_EQ(ZDRNodeGetChildNodeAtIndex(root, 5), nullptr);

    ZDRNodeRemoveFromParentNode(c);
    ZDRNodeRemoveFromParentNode(a);
    // A node without a parent may be removed again, with no effect.
    ZDRNodeRemoveFromParentNode(a);
    EXPECT_EQ(ZDRNodeGetChildNodesCount(root), 3u);
    EXPECT_EQ(ZDRNodeGetIndexOfChildNode(root, c), -1);
    // b, d and e are left, so d has moved up from index 3 to 1.
    EXPECT_EQ(ZDRNodeGetChildNodeAtIndex(root, 1), d.get());
    // A node right below the root has depth 2, not 1.
    EXPECT_EQ(ZDRNodeGetDepth(d), 2);
    EXPECT_TRUE(ZDRNodeHasChildNode(root, d));
    EXPECT_FALSE(ZDRNodeHasChildNode(d, root));
}

// Plain pointers, good for comparing as long as the caller holds the nodes.
static std::vector<ZDRNode*> childrenOf(const HBRef<ZDRNode>& node)
{
    std::vector<ZDRNode*> children;
    ZDRNodeApplyChildren(node, [&](ZDRNode* child) { children.push_back(child); });
    return children;
}

TEST(ZDRNode, LeavesItsParentForAnotherOne)
{
    auto a = createNode(), b = createNode();
    auto x = createNode(a), y = createNode(a), z = createNode(a);
    using Nodes = std::vector<ZDRNode*>;
    // Adding a node elsewhere takes it out of its former parent, with no call to remove it first.
    ZDRNodeAddChildNode(b, x);
    EXPECT_EQ(childrenOf(a), (Nodes{y, z}));
    EXPECT_EQ(childrenOf(b), Nodes{x});
    ZDRNodeInsertChildNodeAtIndex(a, x, 1);
    EXPECT_EQ(childrenOf(a), (Nodes{y, x, z}));
    // The index counts without the moved node. Taking y out of y x z leaves x z, and index 1 there
    // gives x y z; counted before the removal, y would have stayed where it was.
    ZDRNodeInsertChildNodeAtIndex(a, y, 1);
    EXPECT_EQ(childrenOf(a), (Nodes{x, y, z}));
    // Adding a child that is already there moves it to the end.
    ZDRNodeAddChildNode(a, x);
    EXPECT_EQ(childrenOf(a), (Nodes{y, z, x}));
    // After y, the order becomes y x z. Placing x after itself must then leave it there rather
    // than lose it.
    for (ZDRNode* previous : {y.get(), x.get()}) // the second one is itself
        ZDRNodeInsertChildNodeAfterChild(a, x, previous);
    EXPECT_EQ(childrenOf(a), (Nodes{y, x, z}));
    // Takes the end of a's list away, so the later return of z has to append after x, the new last
    // child. In b, z is the first child when it leaves, and y must remain.
    ZDRNodeAddChildNode(b, z); // the last one
    ZDRNodeAddChildNode(b, y);
    ZDRNodeAddChildNode(a, z);
    EXPECT_EQ(childrenOf(a), (Nodes{x, z}));
    EXPECT_EQ(childrenOf(b), Nodes{y});
}

TEST(ZDRNode, IsNotPutBelowItself)
{
    LogLines log;
    auto root = createNode();
    auto child = createNode(root), leaf = createNode(child);
    // Tries to put the child below itself and below its own leaf. With the root below the leaf,
    // that makes three refusals, each with one line in the log and no change to the tree.
    for (auto& parent : {child, leaf})
        ZDRNodeAddChildNode(parent, child);
    ZDRNodeInsertChildNodeAtIndex(leaf, root, 0);
    EXPECT_EQ(log.take().size(), 3);
    EXPECT_EQ(ZDRNodeGetParent(root), nullptr);
    EXPECT_EQ(ZDRNodeGetParent(child), root.get());
    EXPECT_EQ(childrenOf(child), std::vector<ZDRNode*>{leaf});
}

TEST(ZDRNode, IsCopiedWithItsChildren)
{
    auto root = createNode(nullptr, {1, 0, 0});
    auto child = createNode(root, {2, 0, 0});
    createNode(child, {3, 0, 0});
    createNode(root);
    ZDRNodeSetName(child, "child"_hb);
    auto copy = ZDRNodeCreateCopy(root, true);
    EXPECT_EQ(ZDRNodeGetChildNodesCount(copy), 2u);
    // A new string object with the same characters: names are compared by content, not by pointer.
    ZDRNode* childCopy = ZDRNodeGetNodeWithName(copy, HBStringCreate("child").get());
    ASSERT_TRUE(childCopy && childCopy != child.get());
    // The copied grandchild stands at 1 + 2 + 3 = 6, so the copies are linked to each other and
    // have kept their positions.
    expectWorld(childCopy->firstChild, {6, 0, 0}, 1);
    EXPECT_EQ(ZDRNodeGetParent(copy), nullptr);
    EXPECT_FALSE(ZDRNodeHasChildren(ZDRNodeCreateCopy(root, false).get()));
}

// Walks

namespace {

// a ( b ( d e ) c ( f ) )
struct NamedTree {
    // The initializers run in this order, which puts every parent before its children and b before
    // c among the siblings.
    HBRef<ZDRNode> a = named("a", nullptr);
    HBRef<ZDRNode> b = named("b", a), c = named("c", a);
    HBRef<ZDRNode> d = named("d", b), e = named("e", b), f = named("f", c);

    static HBRef<ZDRNode> named(const char* name, ZDRNode* parent)
    {
        auto node = createNode(parent);
        ZDRNodeSetName(node, HBStringCreate(name).get());
        return node;
    }
};

} // namespace

static std::string nameOf(ZDRNode* node)
{
    return ZDRNodeGetName(node)->utf8();
}

namespace {

struct WalkCase {
    const char* name;
    // In pre-order a node is processed between being entered and its children, as in "<d d d>". In
    // post-order that happens after it has been left, as in "<d d> d".
    bool postOrder;
    // What the callbacks answer at node b.
    int64_t will, process;
    // "<a" entered, "a" processed, "a>" left.
    const char* expected;
};

class NodeWalk : public testing::TestWithParam<WalkCase> { };

} // namespace

TEST_P(NodeWalk, HonoursTheAnswers)
{
    struct Record {
        const WalkCase& rules;
        std::string steps;
    } record{GetParam(), ""};
    auto recordOf = [](void* info) { return static_cast<Record*>(info); };
    // Static, so that the callbacks can use it without a capture. The record itself reaches them
    // through the info pointer.
    static auto get = recordOf;
    const ZDRNodeIterateCallbacks callbacks{
        [](ZDRNode* node, void* info) -> int64_t {
            get(info)->steps += "<" + nameOf(node) + " ";
            return nameOf(node) == "b" ? get(info)->rules.will : 0;
        },
        [](ZDRNode* node, void* info) -> int64_t {
            get(info)->steps += nameOf(node) + " ";
            return nameOf(node) == "b" ? get(info)->rules.process : 0;
        },
        [](ZDRNode* node, void* info) { get(info)->steps += nameOf(node) + "> "; },
    };
    NamedTree tree;
    ZDRNodeIterateTree(tree.a, callbacks, GetParam().postOrder, &record);
    // Each step ends with a space, the expected text doesn't, so one is added.
    EXPECT_EQ(record.steps, std::string(GetParam().expected) + " ");
}

// On entering b, 1 leaves it unprocessed but walks its children, 2 skips its children, and 3 skips
// its later siblings too, so c is missing. On processing b, 1 changes nothing, 2 skips the
// children only in pre-order, since in post-order they have been walked already, and 3 ends the
// siblings in both orders. Nodes that were entered are left in every case.
INSTANTIATE_TEST_SUITE_P(ZDRNode, NodeWalk,
    testing::Values(WalkCase{"Pre", false, 0, 0, "<a a <b b <d d d> <e e e> b> <c c <f f f> c> a>"},
        WalkCase{"PreWill1", false, 1, 0, "<a a <b <d d d> <e e e> b> <c c <f f f> c> a>"},
        WalkCase{"PreWill2", false, 2, 0, "<a a <b b> <c c <f f f> c> a>"},
        WalkCase{"PreWill3", false, 3, 0, "<a a <b b> a>"},
        WalkCase{"PreProcess1", false, 0, 1, "<a a <b b <d d d> <e e e> b> <c c <f f f> c> a>"},
        WalkCase{"PreProcess2", false, 0, 2, "<a a <b b b> <c c <f f f> c> a>"},
        WalkCase{"PreProcess3", false, 0, 3, "<a a <b b b> a>"},
        WalkCase{"Post", true, 0, 0, "<a <b <d d> d <e e> e b> b <c <f f> f c> c a> a"},
        WalkCase{"PostWill1", true, 1, 0, "<a <b <d d> d <e e> e b> <c <f f> f c> c a> a"},
        WalkCase{"PostWill2", true, 2, 0, "<a <b b> <c <f f> f c> c a> a"},
        WalkCase{"PostWill3", true, 3, 0, "<a <b b> a> a"},
        WalkCase{"PostProcess1", true, 0, 1, "<a <b <d d> d <e e> e b> b <c <f f> f c> c a> a"},
        WalkCase{"PostProcess2", true, 0, 2, "<a <b <d d> d <e e> e b> b <c <f f> f c> c a> a"},
        WalkCase{"PostProcess3", true, 0, 3, "<a <b <d d> d <e e> e b> b a> a"}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRNode, WalksItsHierarchyAsTheBlockAsks)
{
    NamedTree tree;
    // Gives the names in the order visited, with "!" at the end if the walk says that it was
    // stopped.
    auto walk = [&](int32_t answerAtB, ZDRNode* start) {
        std::string steps;
        bool stopped = ZDRNodeApplyHierarchySkippingHiddenNodes(start, [&](ZDRNode* node) {
            steps += nameOf(node);
            return nameOf(node) == "b" ? answerAtB : int32_t(kZDRNodeWalkOn);
        });
        return steps + (stopped ? "!" : "");
    };
    EXPECT_EQ(walk(kZDRNodeWalkOn, tree.a), "abdecf");
    EXPECT_EQ(walk(kZDRNodeWalkSkipChildren, tree.a), "abcf");
    EXPECT_EQ(walk(kZDRNodeWalkStop, tree.a), "ab!");
    EXPECT_EQ(walk(kZDRNodeWalkOn, tree.b), "bde"); // no siblings of the start
    ZDRNodeSetHidden(tree.b, true);
    // Hiding b takes d and e out as well, though they aren't hidden themselves. A hidden start
    // gives nothing at all.
    EXPECT_EQ(walk(kZDRNodeWalkOn, tree.a), "acf");
    EXPECT_EQ(walk(kZDRNodeWalkOn, tree.b), "");
}

TEST(ZDRNode, CollectsNodesThatPassATest)
{
    NamedTree tree;
    // The test accepts each node it sees, so the node at which goOn turns false is still
    // collected.
    auto collect = [&](std::string_view stopAt, bool recursive) {
        auto nodes = ZDRNodeCopyChildNodesPassingTest(
            tree.a,
            [&](ZDRNode* node, bool* goOn) {
                *goOn = nameOf(node) != stopAt;
                return true;
            },
            recursive);
        std::string names;
        for (HBObject* node : *nodes)
            names += nameOf(static_cast<ZDRNode*>(node));
        return names;
    };
    EXPECT_EQ(collect("", true), "abdecf");
    // The start is tested too: without recursion it is the only one, and its children b and c are
    // left out.
    EXPECT_EQ(collect("", false), "a");
    EXPECT_EQ(collect("d", true), "abdcf"); // without d's later sibling
    // Stopping ends the children of b and its later siblings, so c and f are missing. In the case
    // above, stopping at d left out e, but the walk went on with c.
    EXPECT_EQ(collect("b", true), "ab");
}
