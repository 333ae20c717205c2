// What the public classes cost above the runtime, and beside OpenSceneGraph: 100,000 nodes, 10
// children each.

#include "ProcessorTime.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <benchmark/benchmark.h>

#include <osg/MatrixTransform>
#include <osg/ShapeDrawable>

#include <deque>
#include <functional>
#include <malloc.h>
#include <memory>
#include <mutex>

static constexpr size_t kNodeCount = 100'000;

namespace {

// A scene of the runtime whose nodes are listed level by level, the root first. The list holds
// plain pointers: the scene keeps the root and the parents keep their children, so they are good
// only as long as the tree lives and no node is taken out of it.
struct Tree {
    HBRef<ZDRScene> scene = ZDRSceneCreate();
    std::vector<ZDRNode*> nodes;

    Tree()
    {
        auto root = ZDRNodeCreate();
        ZDRSceneSetRootNode(scene, root);
        nodes.push_back(root);
        for (size_t i = 1; i < kNodeCount; i++) {
            auto node = ZDRNodeCreate();
            ZDRNodeSetName(node, "part"_hb);
            ZDRTransformsSetPosition(ZDRNodeGetTransform(node), {double(i), 0, 0});
            // Node i belongs to node (i - 1) / 10, so 1 to 10 go below the root and 11 to 20 below
            // node 1. A remainder of 1 marks the first child, which has no sibling to follow; any
            // other comes after the node made just before it. Node 12, for example, goes below
            // node 1 and after node 11.
            ZDRNodeInsertChildNodeAfterChild(
                nodes[(i - 1) / 10], node, i % 10 == 1 ? nullptr : nodes.back());
            nodes.push_back(node);
        }
    }
    // Returns the public nodes in the order of the list. The caller has to hold on to them, so
    // that the loops over them measure the setting and not the wrapping.
    std::vector<HBRef<VORNode>> wrap() const
    {
        std::vector<HBRef<VORNode>> wrapped;
        for (ZDRNode* node : nodes)
            wrapped.push_back(VORNode::nodeWithNodeRef(node));
        return wrapped;
    }
};

// What a public node knows, without being one.
struct Record {
    HBRef<ZDRNode> node, parent;
    HBRef<HBString> name;
    HCTransform3D transform;
    VORVector3 position, scale;
    VORVector4 rotation;
    bool isHidden;
    float opacity;
    int64_t renderingOrder;
    std::vector<std::unique_ptr<Record>> children;

    // Reads the values through the runtime's own getters and then makes a record for each child,
    // which does the same. One call with the root thus copies the whole tree, and the calls nest
    // only five deep below the root for 100,000 nodes with ten children each. Each record owns its
    // children, so dropping the first one frees them all.
    explicit Record(ZDRNode* core)
        : node(core)
        , parent(ZDRNodeGetParent(core))
        , name(ZDRNodeGetName(core))
        , transform(ZDRTransformsGetTransformMatrix(ZDRNodeGetTransform(core)))
        , scale(ZDRTransformsGetScale(ZDRNodeGetTransform(core)))
        , rotation(ZDRTransformsGetAxisAngleRotation(ZDRNodeGetTransform(core)))
        , isHidden(ZDRNodeIsHidden(core))
        , opacity(ZDRNodeGetAlpha(core))
        , renderingOrder(ZDRNodeGetRenderingPriority(core))
    {
        ZDRNodeApplyChildren(
            core, [&](ZDRNode* child) { children.push_back(std::make_unique<Record>(child)); });
    }
};

} // namespace

// A row of nodes that show the same box

static HBRef<VORNode> makeNodes(const HBRef<VORGeometry>& box)
{
    auto root = VORNode::node();
    for (size_t i = 0; i < kNodeCount; i++) {
        auto node = VORNode::nodeWithGeometry(box);
        node->setPosition({double(i), 0, 0});
        root->addChildNode(node);
    }
    // Flushing here makes the pending changes part of the work of making nodes, and leaves none of
    // them to whatever the caller times next.
    VORTransaction::flush();
    return root;
}

static osg::ref_ptr<osg::Group> makeTheirNodes(osg::Node* box)
{
    osg::ref_ptr<osg::Group> root = new osg::Group;
    for (size_t i = 0; i < kNodeCount; i++) {
        osg::ref_ptr<osg::MatrixTransform> node = new osg::MatrixTransform;
        node->setMatrix(osg::Matrix::translate(double(i), 0, 0));
        node->addChild(box);
        root->addChild(node);
    }
    return root;
}

// How long it takes to make them. They end after that.
template <class Make> static void time(Fastest* fastest, Make&& make)
{
    double start = processorTime();
    auto root = make();
    fastest->add(processorTime() - start);
}

static void makeNodesBesideOSG(benchmark::State& state)
{
    auto box = VORBox::boxWithWidth(1, 1, 1, 0);
    osg::ref_ptr<osg::Node> theirBox = new osg::ShapeDrawable(new osg::Box);
    Fastest ours, theirs;
    for (auto _ : state) {
        time(&ours, [&] { return makeNodes(box); });
        // The nodes made above have ended when time() returned. Flushing now keeps anything that
        // their end left to the transaction out of the time for the other library.
        VORTransaction::flush();
        time(&theirs, [&] { return makeTheirNodes(theirBox); });
    }
    state.counters["ms"] = ours.time * 1000;
    // Compares the fastest round of each side. Here more than 1 means slower than OSG: 80 ms
    // against 40 ms gives 2.
    state.counters["times OSG"] = ours.time / theirs.time;
}
BENCHMARK(makeNodesBesideOSG)->Iterations(10)->Unit(benchmark::kMillisecond);

// To and fro between two parents in a scene, last ones first.
static void moveNodesBesideOSG(benchmark::State& state)
{
    auto scene = VORScene::scene();
    auto from = makeNodes(VORBox::boxWithWidth(1, 1, 1, 0)), to = VORNode::node();
    scene->rootNode()->addChildNode(from);
    scene->rootNode()->addChildNode(to);
    VORTransaction::flush();
    osg::ref_ptr<osg::Node> theirBox = new osg::ShapeDrawable(new osg::Box);
    osg::ref_ptr<osg::Group> theirs = makeTheirNodes(theirBox), theirTo = new osg::Group;
    Fastest ours, other;
    for (auto _ : state) {
        double start = processorTime();
        // The test lowers i before the body runs, so it goes from 99,999 down to 0. Taking the
        // last child each time leaves the indexes of the others as they are. There is no call to
        // remove the node: adding it to the new parent is what takes it from the old one, and the
        // swap below counts on that.
        for (auto i = int64_t(kNodeCount); i-- > 0;)
            to->addChildNode(from->objectInChildNodesAtIndex(i));
        VORTransaction::flush();
        ours.add(processorTime() - start);
        // Outside the measured time. All nodes are now below the other parent, so after the swap
        // the next round finds them in "from" again, in reverse order.
        std::swap(from, to);

        start = processorTime();
        for (unsigned i = kNodeCount; i-- > 0;) {
            // This reference has to outlive the removal. The group may hold the only other one,
            // and without it the node would be deleted before it could be added to its new parent.
            osg::ref_ptr<osg::Node> node = theirs->getChild(i);
            theirs->removeChildren(i, 1);
            theirTo->addChild(node);
        }
        other.add(processorTime() - start);
        std::swap(theirs, theirTo);
    }
    state.counters["ms"] = ours.time * 1000;
    state.counters["times OSG"] = ours.time / other.time;
}
BENCHMARK(moveNodesBesideOSG)->Iterations(10)->Unit(benchmark::kMillisecond);

// A tree of the runtime

static void walk(const HBRef<VORNode>& node)
{
    for (int64_t i = 0, count = node->countOfChildNodes(); i < count; i++)
        walk(node->objectInChildNodesAtIndex(i));
}

static void wrapTree(benchmark::State& state)
{
    Tree tree;
    for (auto _ : state) {
        // Bytes in use in the heap plus those in blocks that were mapped on their own, since large
        // allocations appear only in the second number.
        size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
        auto root = VORNode::nodeWithNodeRef(tree.nodes[0]);
        walk(root);
        state.PauseTiming();
        // Taken while the root is still held. A growth of 50,000,000 bytes would show as 500 per
        // node; each round overwrites the counter, so the last one is reported.
        state.counters["bytes"] =
            double(mallinfo2().uordblks + mallinfo2().hblkhd - before) / kNodeCount;
        // The public nodes go while the clock stands still, and the flush finishes what they leave
        // behind. The next round then has to wrap the tree afresh rather than find it wrapped.
        root = nullptr;
        VORTransaction::flush();
        state.ResumeTiming();
    }
}
BENCHMARK(wrapTree)->Unit(benchmark::kMillisecond);

// The counterpart of wrapTree(): copies the same tree into plain structures, with the freeing of
// them left out of the time.
static void fillPlainRecords(benchmark::State& state)
{
    Tree tree;
    for (auto _ : state) {
        auto root = std::make_unique<Record>(tree.nodes[0]);
        state.PauseTiming();
        root = nullptr;
        state.ResumeTiming();
    }
}
BENCHMARK(fillPlainRecords)->Unit(benchmark::kMillisecond);

static void setPositions(benchmark::State& state)
{
    Tree tree;
    auto nodes = tree.wrap();
    double x = 0;
    for (auto _ : state) {
        // A new value for each round, so that no node is set to the position that the round before
        // gave it.
        x++;
        for (const auto& node : nodes)
            node->setPosition({x, 0, 0});
        VORTransaction::flush();
    }
}
BENCHMARK(setPositions)->Unit(benchmark::kMillisecond);

// Sets the same positions as setPositions() in a bare manner: each change is queued as a closure
// under a mutex, and then all are run under one lock of the scene. This shows what putting off the
// changes costs by itself.
static void setPositionsWithClosures(benchmark::State& state)
{
    Tree tree;
    std::mutex mutex;
    std::deque<std::function<void()>> closures;
    double x = 0;
    for (auto _ : state) {
        x++;
        for (ZDRNode* core : tree.nodes) {
            // The closure runs after this loop, so it holds a reference to its node and a copy of
            // the position.
            auto closure = [node = HBRef(core), position = ZDRVector3{x, 0, 0}] {
                ZDRTransformsSetPosition(ZDRNodeGetTransform(node), position);
            };
            // Held for one push only and given up at the end of the loop's body. That is needed,
            // because the same mutex, which cannot be locked twice by one thread, is locked again
            // below.
            std::lock_guard lock(mutex);
            closures.push_back(std::move(closure));
        }
        ZDREntityLockScene lock(tree.scene);
        std::lock_guard queueLock(mutex);
        for (auto& closure : closures)
            closure();
        // Without this the next round would run the old closures again. Letting go of their
        // references is part of the time.
        closures.clear();
    }
}
BENCHMARK(setPositionsWithClosures)->Unit(benchmark::kMillisecond);

// Clears the animations of all nodes while the clock stands still, so that a round does not have
// to deal with those of the round before. To be called from within the timed loop with the clock
// running, since it pauses and resumes it itself.
static void removeAnimations(benchmark::State& state, const Tree& tree)
{
    state.PauseTiming();
    ZDREntityLockScene lock(tree.scene);
    for (ZDRNode* node : tree.nodes) {
        ZDRAnimationManagerRemoveAnimationsForObject(
            ZDRSceneGetAnimationManager(tree.scene), node, true);
    }
    state.ResumeTiming();
}

static void animatePositions(benchmark::State& state)
{
    Tree tree;
    auto nodes = tree.wrap();
    double x = 0;
    for (auto _ : state) {
        x++;
        VORTransaction::begin();
        // Has to stand between begin and commit and before the positions are set: the duration
        // belongs to this transaction, and it is what turns the changes into animations instead of
        // immediate ones.
        VORTransaction::setAnimationDuration(1);
        for (const auto& node : nodes)
            node->setPosition({x, 0, 0});
        VORTransaction::commit();
        removeAnimations(state, tree);
    }
}
BENCHMARK(animatePositions)->Unit(benchmark::kMillisecond);

// Wraps one vector in the form that animations take for their start and end values.
static HBRef<ZDRValue> makeValue(const ZDRVector3& vector)
{
    auto value = ZDRValueCreate(kZDRBaseTypeVector3, 1);
    ZDRValueInitFrom(value, &vector);
    return value;
}

// Does by hand what animatePositions() leaves to the public classes: one animation per node that
// lasts a second and leads from its present position to the new one.
static void animatePositionsWithRuntimeFunctions(benchmark::State& state)
{
    Tree tree;
    ZDRAnimationManager* manager = ZDRSceneGetAnimationManager(tree.scene);
    double x = 0;
    for (auto _ : state) {
        x++;
        {
            // One lock serves for all nodes of the round. The braces end it before
            // removeAnimations(), which locks the scene itself.
            ZDREntityLockScene lock(tree.scene);
            for (ZDRNode* node : tree.nodes) {
                // The path names the property of this node to be animated, and the target made
                // from it tells the animation where to write.
                ZDRModelInfo place = ZDRHBTypeGetModelInfoAtPath(node, "translation"_hb);
                auto target = ZDRModelTargetCreateWithModelDescription(&place);
                ZDRVector3 position;
                ZDRTransformsGetPosition(ZDRNodeGetTransform(node), &position);
                auto animation = ZDRSimpleAnimationCreate();
                ZDRSimpleAnimationSetStartValue(animation, makeValue(position).get());
                ZDRSimpleAnimationSetEndValue(animation, makeValue({x, 0, 0}).get());
                ZDRAnimationSetDuration(animation, 1);
                ZDRAnimationSetTimingFunction(animation, ZDRTimingFunctionGetDefaultFunction());
                // The key is the same for all nodes, but each animation is added for its own node.
                ZDRAnimationManagerAddAnimationForKey(
                    manager, animation, target, node, "position"_hb, nullptr);
            }
        }
        removeAnimations(state, tree);
    }
}
BENCHMARK(animatePositionsWithRuntimeFunctions)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
