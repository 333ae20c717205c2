// Building, moving, bounding, walking and searching trees of nodes, beside OpenSceneGraph.

#include "ZandorRuntime/Core/ZDRNode.h"

#include <benchmark/benchmark.h>

#include <osg/MatrixTransform>
#include <osg/NodeVisitor>

#include <fstream>
#include <memory>
#include <thread>
#include <unistd.h>

namespace {

// The parents of `count` nodes in order of creation. The root has 10 children, the others 2, 6, 10
// or 23 in turn, until all are there.
std::vector<int> makeParents(int64_t count)
{
    // Gives a tree numbered level by level: the root has nodes 1 to 10, node 1 has six (11 to 16),
    // node 2 ten (17 to 26), node 3 twenty-three (27 to 49) and node 4 two (50 and 51).
    static constexpr int childCounts[] = {2, 6, 10, 23};
    // The root's -1 is never used as an index, because both builders treat node 0 apart. For every
    // other node the parent's number is smaller than its own, so building in order finds the
    // parent ready.
    std::vector<int> parents{-1};
    // Both loops test the size, so the list stops at exactly `count` entries and the last parent
    // may get fewer children than its turn gives.
    for (int node = 0; int64_t(parents.size()) < count; node++) {
        int children = node ? childCounts[node % 4] : 10;
        for (int i = 0; i < children && int64_t(parents.size()) < count; i++)
            parents.push_back(node);
    }
    return parents;
}

std::string nameOf(int node)
{
    return "node-" + std::to_string(node);
}

// A list of the nodes, whose memory the next tree uses again.
template <class Node> struct NodeList : std::vector<Node*> {
    // Takes over the block the last list left. The pointers are bare and keep no node alive; that
    // is up to the root of each tree.
    NodeList() { this->swap(spare); }
    ~NodeList()
    {
        // Clearing keeps the capacity, so the next tree's reserve finds room and the list adds no
        // allocation to its building time. The old pointers must go, or the next tree would start
        // with them.
        this->clear();
        this->swap(spare);
    }
    // One for each node type. A second list alive at the same time finds it empty and simply
    // allocates.
    static inline std::vector<Node*> spare;
};

// The same tree on both sides. Every fourth node is turned, since that takes memory of its own.
constexpr bool isTurned(int node)
{
    // Nodes 3, 7, 11 and so on, the same ones whose turn it is to have 23 children.
    return node % 4 == 3;
}

struct Ours {
    // The only reference that keeps the tree: children live through their parents, and the list
    // below just points at them in order of creation.
    HBRef<ZDRNode> root;
    NodeList<ZDRNode> nodes;

    Ours(const std::vector<int>& parents, bool named)
    {
        nodes.reserve(parents.size());
        for (int i = 0; i < int(parents.size()); i++) {
            auto node = ZDRNodeCreate();
            if (named)
                ZDRNodeSetName(node, HBStringCreate(nameOf(i)).get());
            ZDRTransforms* transforms = ZDRNodeGetTransform(node);
            ZDRTransformsSetPosition(transforms, {double(i), 1, 0});
            // A quaternion of length 1, as 0.36 + 0.64 = 1, so it turns without scaling. The other
            // side uses the same four numbers.
            if (isTurned(i))
                ZDRTransformsSetQuaternionRotation(transforms, {0, 0, 0.6, 0.8});
            // The node needs an owner before `node` goes out of scope, either the root reference
            // or its parent, since the list holds it only by address.
            if (!i)
                root = node;
            else
                ZDRNodeAddChildNode(nodes[parents[i]], node);
            nodes.push_back(node);
        }
    }

    void readWorldMatrices(double x)
    {
        // Moving the root changes the world matrix of every node, so the walk can't be served with
        // matrices from the pass before. Callers in a loop pass a new x each time for this reason.
        ZDRTransformsSetPosition(ZDRNodeGetTransform(root), {x, 0, 0});
        ZDRNodeApplyHierarchy(root, [](ZDRNode* node) {
            // Reading one number is enough to have the matrix worked out, and it keeps the
            // compiler from dropping the read.
            benchmark::DoNotOptimize(ZDRNodeGetWorldMatrix(node).m[12]);
            return kZDRNodeWalkOn;
        });
    }
};

struct Theirs {
    osg::ref_ptr<osg::MatrixTransform> root;
    NodeList<osg::MatrixTransform> nodes;
    // A MatrixTransform holds only its own matrix, so the world matrices need a place beside the
    // tree. It belongs to the tree so that the memory measured includes it.
    std::vector<osg::Matrixd> worldMatrices;

    Theirs(const std::vector<int>& parents, bool named)
    {
        nodes.reserve(parents.size());
        for (int i = 0; i < int(parents.size()); i++) {
            osg::ref_ptr<osg::MatrixTransform> node = new osg::MatrixTransform;
            if (named)
                node->setName(nameOf(i));
            osg::Matrixd matrix = osg::Matrixd::translate(i, 1, 0);
            // setRotate replaces only the rotation part, so the translation set just before stays.
            if (isTurned(i))
                matrix.setRotate(osg::Quat(0, 0, 0.6, 0.8));
            node->setMatrix(matrix);
            if (i)
                nodes[parents[i]]->addChild(node);
            else
                root = node;
            nodes.push_back(node);
        }
    }

    struct WorldMatrices : osg::NodeVisitor {
        std::vector<osg::Matrixd>& matrices;
        // The world matrix of the parent of whichever node is visited next. At the root it is the
        // identity.
        const osg::Matrixd* above;
        // Slots are filled in the order of the walk, depth first, which is not the order of
        // creation in `nodes`.
        size_t next = 0;

        WorldMatrices(std::vector<osg::Matrixd>& matrices, const osg::Matrixd& identity)
            : NodeVisitor(TRAVERSE_ALL_CHILDREN)
            , matrices(matrices)
            , above(&identity)
        {
        }
        void apply(osg::MatrixTransform& node) override
        {
            // Takes the next slot by reference, and the children read it through `above`, so the
            // list must not be resized during the walk.
            osg::Matrixd& world = matrices[next++];
            // With row vectors the node's own matrix comes first and the parent's second.
            world.mult(node.getMatrix(), *above);
            // The children see this node's matrix as the one above them. It is put back after the
            // traversal, or the next sibling would be placed relative to this node instead of
            // their common parent.
            const osg::Matrixd* outer = std::exchange(above, &world);
            traverse(node);
            above = outer;
        }
    };

    void readWorldMatrices(double x)
    {
        // Has to be done before the walk, which writes by index. After the first pass the size is
        // the same, so nothing is allocated.
        worldMatrices.resize(nodes.size());
        root->setMatrix(osg::Matrixd::translate(x, 0, 0));
        // The visitor keeps its address, so it has to live until the walk is over.
        osg::Matrixd identity;
        WorldMatrices visitor(worldMatrices, identity);
        root->accept(visitor);
        benchmark::DoNotOptimize(worldMatrices.data());
    }
};

// What the process has in memory.
// Without the pages of files: how much code has been touched is not what is measured.
size_t residentBytes()
{
    size_t size = 0, resident = 0, ofFiles = 0;
    // The first three fields are total size, resident pages and the resident pages backed by
    // files, all counted in pages, hence the page size below.
    std::ifstream("/proc/self/statm") >> size >> resident >> ofFiles;
    return (resident - ofFiles) * size_t(getpagesize());
}

} // namespace

// Without names, but with all world matrices. Both trees are the first of their kind, so that no
// memory is there to be used again.
template <class Tree> static std::string bytesPerNode()
{
    // Made before the first reading, so the list of parents isn't counted. With this many nodes,
    // rounding to whole pages hardly shows in the result.
    auto parents = makeParents(100000);
    size_t before = residentBytes();
    Tree tree(parents, false);
    tree.readWorldMatrices(1);
    // The list of pointers serves only the benchmark, 8 bytes a node on a 64-bit machine, and is
    // taken off. The division that follows drops fractions of a byte.
    size_t list = tree.nodes.size() * sizeof(void*);
    return std::to_string((residentBytes() - before - list) / parents.size());
}

template <class Tree> static void build(benchmark::State& state)
{
    auto parents = makeParents(state.range(0));
    // One tree is built and dropped before the timing, so the first timed pass already finds the
    // spare list and used memory, like the later ones.
    Tree(parents, true);
    for (auto _ : state) {
        auto tree = std::make_unique<Tree>(parents, true);
        // Taking the tree apart is left out of the time.
        state.PauseTiming();
        tree = nullptr;
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

template <class Tree> static void readWorldMatrices(benchmark::State& state)
{
    Tree tree(makeParents(state.range(0)), true);
    // Grows with each pass, so the root really moves each time.
    double x = 0;
    for (auto _ : state)
        tree.readWorldMatrices(x++);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void computeBoxes(benchmark::State& state)
{
    Ours tree(makeParents(state.range(0)), true);
    // Gathered before the loop, so finding them isn't timed.
    std::vector<ZDRNode*> leaves;
    for (ZDRNode* node : tree.nodes) {
        if (!ZDRNodeHasChildren(node))
            leaves.push_back(node);
    }
    const ZDRAABB unit{{0, 0, 0}, {0.5, 0.5, 0.5}};
    // The nodes have no geometry here, so the leaves are given boxes, or there would be nothing to
    // gather.
    for (ZDRNode* leaf : leaves)
        ZDRNodeSetBoundingBox(leaf, &unit);
    for (auto _ : state) {
        // Reports every leaf's box as changed, though it is the same, so that results kept from
        // the last pass can't answer. The root is then asked once for the whole tree.
        for (ZDRNode* leaf : leaves)
            ZDRNodeBoundingBoxDidUpdate(leaf);
        ZDRAABB box;
        ZDRNodeGetBoundingBox(tree.root, true, &box);
        benchmark::DoNotOptimize(box);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void computeBoxesOfPeer(benchmark::State& state)
{
    Theirs tree(makeParents(state.range(0)), true);
    std::vector<osg::Node*> leaves;
    for (osg::MatrixTransform* node : tree.nodes) {
        if (!node->getNumChildren())
            leaves.push_back(node);
    }
    for (osg::Node* leaf : leaves)
        leaf->setInitialBound(osg::BoundingSphere(osg::Vec3(0, 0, 0), 0.5f));
    for (auto _ : state) {
        // Each leaf marks its ancestors as out of date, stopping at one already marked, and the
        // spheres are worked out only when the root's is asked for below. This side gathers
        // spheres, the other boxes.
        for (osg::Node* leaf : leaves)
            leaf->dirtyBound();
        benchmark::DoNotOptimize(tree.root->getBound().radius());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void walk(benchmark::State& state)
{
    Ours tree(makeParents(state.range(0)), true);
    int64_t counts[2] = {};
    // The first callback counts a node on the way in, the last on the way out. Multiplying by 0
    // makes the first return 0 whatever the count, so the number of nodes never becomes an answer
    // to the walk.
    const ZDRNodeIterateCallbacks callbacks{
        [](ZDRNode*, void* counts) { return static_cast<int64_t*>(counts)[0]++ * 0; },
        nullptr,
        [](ZDRNode*, void* counts) { static_cast<int64_t*>(counts)[1]++; },
    };
    for (auto _ : state)
        ZDRNodeIterateTree(tree.root, callbacks, false, counts);
    // Both add up over all passes, so they agree only if each node entered was also left.
    if (counts[0] != counts[1])
        state.SkipWithError("not every node was left");
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void walkPeer(benchmark::State& state)
{
    struct Counter : osg::NodeVisitor {
        int64_t entered = 0, left = 0;
        Counter()
            : NodeVisitor(TRAVERSE_ALL_CHILDREN)
        {
        }
        // The visitor hands every kind of node without its own overload to this one,
        // MatrixTransforms included. The children are walked between the two counts, as with the
        // callbacks on the other side.
        void apply(osg::Node& node) override
        {
            entered++;
            traverse(node);
            left++;
        }
    };
    Theirs tree(makeParents(state.range(0)), true);
    Counter counter;
    for (auto _ : state)
        tree.root->accept(counter);
    benchmark::DoNotOptimize(counter.left);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void findLast(benchmark::State& state)
{
    Ours tree(makeParents(state.range(0)), true);
    // The last node created, number count - 1. A depth-first search may well reach others after
    // it, so the search doesn't always see the whole tree.
    auto name = HBStringCreate(nameOf(int(state.range(0)) - 1));
    for (auto _ : state) {
        if (ZDRNodeGetNodeWithName(tree.root, name) != tree.nodes.back())
            state.SkipWithError("not found");
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void findLastOfPeer(benchmark::State& state)
{
    struct Finder : osg::NodeVisitor {
        const std::string& name;
        osg::Node* found = nullptr;
        explicit Finder(const std::string& name)
            : NodeVisitor(TRAVERSE_ALL_CHILDREN)
            , name(name)
        {
        }
        void apply(osg::Node& node) override
        {
            // A visitor can't break off a traversal under way, so after the match each remaining
            // sibling on the way up is still visited and returns here at once.
            if (found)
                return;
            if (node.getName() == name)
                found = &node;
            else
                traverse(node);
        }
    };
    Theirs tree(makeParents(state.range(0)), true);
    std::string name = nameOf(int(state.range(0)) - 1);
    for (auto _ : state) {
        // New for each pass: with `found` still set, the next search would return at the root.
        Finder finder(name);
        tree.root->accept(finder);
        if (finder.found != tree.nodes.back())
            state.SkipWithError("not found");
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

// One parent takes all nodes, and gives them back last first.
static void fillAndEmpty(benchmark::State& state)
{
    auto root = ZDRNodeCreate();
    // These references keep the nodes alive while they have no parent, so every pass moves the
    // same nodes and none is created or freed on the clock.
    std::vector<HBRef<ZDRNode>> nodes;
    for (int64_t i = 0; i < state.range(0); i++)
        nodes.push_back(ZDRNodeCreate());
    for (auto _ : state) {
        for (ZDRNode* node : nodes)
            ZDRNodeAddChildNode(root, node);
        // The test sees the old value and the body the lowered one: three nodes give 2, 1 and 0,
        // and an empty list gives no pass.
        for (size_t i = nodes.size(); i--;)
            ZDRNodeRemoveFromParentNode(nodes[i]);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void fillAndEmptyPeer(benchmark::State& state)
{
    osg::ref_ptr<osg::Group> root = new osg::Group;
    std::vector<osg::ref_ptr<osg::Node>> nodes;
    for (int64_t i = 0; i < state.range(0); i++)
        nodes.push_back(new osg::MatrixTransform);
    for (auto _ : state) {
        for (const auto& node : nodes)
            root->addChild(node);
        // Removes by position from the end, so no later child has to be shifted down.
        for (unsigned i = root->getNumChildren(); i--;)
            root->removeChild(i);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

int main(int count, char** arguments)
{
    std::thread([] {}).join(); // from here on counts and locks are those of a threaded process

    struct Row {
        const char* name;
        void (*ours)(benchmark::State&);
        void (*theirs)(benchmark::State&);
    };
    const Row rows[] = {
        {"build", build<Ours>, build<Theirs>},
        {"world matrices", readWorldMatrices<Ours>, readWorldMatrices<Theirs>},
        {"boxes", computeBoxes, computeBoxesOfPeer},
        {"walk", walk, walkPeer},
        {"find by name", findLast, findLastOfPeer},
        {"fill and empty", fillAndEmpty, fillAndEmptyPeer},
    };
    // Measured ahead of all benchmarks, while the process has not yet built and freed other trees.
    // It runs even if the arguments select only some benchmarks.
    benchmark::AddCustomContext("bytes per node", bytesPerNode<Ours>());
    benchmark::AddCustomContext("bytes per node, OpenSceneGraph", bytesPerNode<Theirs>());
    for (const Row& row : rows) {
        // Ours and theirs are registered in turn for each size, so each pair stands together in
        // the output: 6 rows, 3 sizes and 2 sides make 36.
        for (int64_t size : {1000, 10000, 100000}) {
            benchmark::RegisterBenchmark(row.name, row.ours)->Arg(size);
            benchmark::RegisterBenchmark(
                (std::string(row.name) + ", OpenSceneGraph").c_str(), row.theirs)
                ->Arg(size);
        }
    }
    // Takes the library's own options, such as a filter, out of the arguments before the run.
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
}
