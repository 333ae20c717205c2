/*
 * Builds small node trees, hangs them into scenes and checks that nodes, cameras and geometries
 * report the right scene after each change, with a null scene or the number 0 standing for none.
 * The later tests cover the set of filtered nodes that a scene keeps, the way through a library
 * and a property list and back, and malformed node trees. The last ones let several threads share
 * a scene: ZDREntityLockScene guards their reads and changes while the last reference to the scene
 * goes away.
 */
#include "ZandorRuntime/Core/ZDRScene.h"

#include "FinalizeFromLibrary.h"
#include "Host/Base/HBFormat.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include <gtest/gtest.h>

#include <functional>
#include <thread>

TEST(ZDRScene, IsFoundByItsNumberWhileItLives)
{
    auto scene = ZDRSceneCreate();
    uint64_t first = ZDRGetSceneID(scene);
    EXPECT_EQ(ZDRSceneGetSceneWithSceneID(first), scene);
    auto root = ZDRNodeCreate(), child = ZDRNodeCreate();
    ZDRNodeAddChildNode(root, child);
    ZDRSceneSetRootNode(scene, root);
    EXPECT_EQ(ZDRGetScene(child), scene);

    // The local references keep root and child alive beyond their scene, so the child can still be
    // asked and has to answer 0 instead of the old number.
    scene = nullptr;
    EXPECT_EQ(ZDRSceneGetSceneWithSceneID(first), nullptr);
    EXPECT_EQ(ZDRGetSceneID(child), 0u);
    // The next scene gets a greater number than the dead one had, so a number kept from before
    // does not lead to this newer scene.
    EXPECT_GT(ZDRGetSceneID(ZDRSceneCreate().get()), first);
}

TEST(ZDRScene, KeepsWhatAnotherOfItsNodesCarries)
{
    auto scene = ZDRSceneCreate();
    auto root = ZDRNodeCreate(), a = ZDRNodeCreate(), b = ZDRNodeCreate();
    auto camera = HBCreate<ZDRCamera>();
    ZDRSceneSetRootNode(scene, root);
    ZDRNodeSetCamera(a, camera); // before and after its node joins
    ZDRNodeAddChildNode(root, a);
    ZDRNodeAddChildNode(root, b);
    ZDRNodeSetCamera(b, camera);
    // Setting the same camera again must not count as a second use. If it did, taking out b below
    // would leave the camera in the scene.
    ZDRNodeSetCamera(b, camera);
    // The camera hangs on a and on b, so it stays in the scene until the second of them has left.
    ZDRNodeRemoveFromParentNode(a);
    EXPECT_EQ(ZDRGetScene(camera), scene);
    ZDRNodeRemoveFromParentNode(b);
    EXPECT_EQ(ZDRGetSceneID(camera), 0u);
}

TEST(ZDRScene, TakesGeometriesInAndOutWithTheirNode)
{
    auto scene = ZDRSceneCreate();
    auto root = ZDRNodeCreate(), node = ZDRNodeCreate();
    auto first = ZDRGeometryCreate(), second = ZDRGeometryCreate();
    ZDRSceneSetRootNode(scene, root);
    // The geometry is set while its node is in no scene, so it is the node's joining that has to
    // bring it in. The second geometry comes the other way, by a swap on a node that is already
    // inside.
    ZDRNodeSetGeometry(node, first);
    ZDRNodeAddChildNode(root, node);
    EXPECT_EQ(ZDRGetScene(first), scene);
    ZDRNodeSetGeometry(node, second);
    EXPECT_EQ(ZDRGetSceneID(first), 0u);
    EXPECT_EQ(ZDRGetScene(second), scene);
    ZDRNodeRemoveFromParentNode(node);
    EXPECT_EQ(ZDRGetSceneID(second), 0u);
}

TEST(ZDRScene, ReplacesItsTree)
{
    auto scene = ZDRSceneCreate(), other = ZDRSceneCreate();
    auto old = ZDRNodeCreate(), next = ZDRNodeCreate();
    ZDRSceneSetRootNode(scene, old);
    ZDRSceneSetRootNode(scene, next);
    EXPECT_EQ(ZDRGetSceneID(old), 0u);
    EXPECT_EQ(ZDRGetScene(next), scene);
    // The node goes to the other scene while it is still the root of this one. Clearing the root
    // of the first scene afterwards must not pull the node out of its new scene.
    ZDRSceneSetRootNode(other, next);
    ZDRSceneSetRootNode(scene, nullptr);
    EXPECT_EQ(ZDRGetScene(next), other);
}

// Filters and constraints

TEST(ZDRScene, IsLeftWithAnEmptyRootWhenItsOwnGoesElsewhere)
{
    auto world = ZDRSceneCreate(), model = ZDRSceneCreate();
    auto ground = ZDRNodeCreate(), tree = ZDRNodeCreate(), loose = ZDRNodeCreate();
    ZDRSceneSetRootNode(world, ground);
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"below another root", [&] { ZDRNodeAddChildNode(ground, tree); }},
        {"as another root", [&] { ZDRSceneSetRootNode(world, tree); }},
        {"out of all scenes", [&] { ZDRNodeAddChildNode(loose, tree); }},
    };
    for (auto& [way, move] : ways) {
        // The rounds share their nodes. The first finds tree without a parent, the second takes it
        // from below ground, and in the third it is the root of world until model takes it over.
        ZDRNodeRemoveFromParentNode(tree);
        ZDRSceneSetRootNode(model, tree);
        move();
        const ZDRNode* root = ZDRSceneGetRootNode(model);
        // A scene that loses its root this way gets another node in its place, not null, and that
        // node already belongs to the scene.
        ASSERT_TRUE(root && root != tree) << way;
        EXPECT_EQ(ZDRGetScene(root), model) << way;
        // The first two ways lead into world. The third puts tree below loose, which is in no
        // scene itself, so tree ends up in none either.
        EXPECT_EQ(ZDRGetScene(tree), ZDRNodeGetParent(tree) == loose ? nullptr : world) << way;
    }
}

TEST(ZDRScene, KnowsTheVisibleNodesWithFilters)
{
    auto scene = ZDRSceneCreate();
    auto node = ZDRNodeCreate();
    ZDRSceneSetRootNode(scene, node);
    auto filters = HBArrayCreate({"blur"_hb});
    ZDRNodeSetFilters(node, filters);
    EXPECT_EQ(ZDRNodeGetFilters(node), filters.get());
    auto isKnown = [&] {
        // The set is null once no node is registered, as the last expectation shows, so it has to
        // be tested before it is asked.
        HBSet* filtered = ZDRSceneGetRegisteredNodeFilters(scene);
        return filtered && filtered->contains(node);
    };
    EXPECT_TRUE(isKnown());
    // Hiding takes the node out of the set but leaves its filters alone: showing it again brings
    // it back without setting them anew.
    ZDRNodeSetHidden(node, true);
    EXPECT_FALSE(isKnown());
    ZDRNodeSetHidden(node, false);
    EXPECT_TRUE(isKnown());
    // An empty array counts as no filters. As this was the only registered node, the whole set is
    // gone afterwards.
    ZDRNodeSetFilters(node, HBArrayCreate().get());
    EXPECT_EQ(ZDRSceneGetRegisteredNodeFilters(scene), nullptr);
}

// Archives

TEST(ZDRScene, SurvivesItsOwnArchive)
{
    auto scene = ZDRSceneCreate();
    auto root = ZDRNodeCreate();
    HBRef<ZDRNode> children[] = {ZDRNodeCreate(), ZDRNodeCreate()};
    for (ZDRNode* child : children)
        ZDRNodeAddChildNode(root, child);
    ZDRSceneSetRootNode(scene, root);
    ZDRSceneSetEndTime(scene, 2.5);
    ZDRSceneSetFrameRate(scene, 29.97);
    ZDRSceneSetUpAxis(scene, {0, 0, 1});
    auto library = ZDRLibraryCreate();
    // The library is filled before the list is made, and both are needed for reading: the list
    // holds the structure, the library the nodes themselves.
    ZDRFillLibraryForSerialization(scene, library, nullptr);
    auto list = ZDRCopyPropertyList(scene, library, nullptr, nullptr);
    // Takes the original tree apart, so that the parent and the order of children found below can
    // only come from the archive. The nodes stay the same objects, which is why they can be
    // compared by address.
    ZDRSceneSetRootNode(scene, nullptr);
    for (ZDRNode* child : children)
        ZDRNodeRemoveFromParentNode(child);

    auto read = ZDRSceneCreate();
    ASSERT_TRUE(ZDRInitWithPropertyList(read, list, nullptr, nullptr));
    ASSERT_TRUE(finalizeFromLibrary(read, library, list, nullptr));
    // The frame rate passes through a float, and this is the float nearest to 29.97. The end time
    // of 2.5 has an exact float and comes back unchanged.
    EXPECT_EQ(ZDRSceneGetFrameRate(read), 29.969999313354492);
    EXPECT_EQ(ZDRSceneGetDuration(read), 2.5);
    ZDRVector3 up;
    ZDRSceneGetUpAxis(read, &up);
    EXPECT_EQ(up, (ZDRVector3{0, 0, 1}));
    ASSERT_EQ(ZDRSceneGetRootNode(read), root.get());
    EXPECT_EQ(ZDRNodeGetChildNodeAtIndex(root, 0), children[0].get());
    EXPECT_EQ(ZDRNodeGetChildNodeAtIndex(root, 1), children[1].get());
}

// Makes one entry of a node tree as archives hold it. A leaf gets an empty array of children
// rather than none.
static HBRef<HBDictionary> level(int nodeID, std::initializer_list<HBRef<HBDictionary>> children)
{
    auto array = HBMutableArrayCreate();
    for (auto& child : children)
        array->append(child);
    return HBDictionaryCreate({{"nodeID"_hb, HBNumberCreate(nodeID).get()}, {"childs"_hb, array}});
}

namespace {

struct TreeCase {
    const char* name;
    HBRef<HBDictionary> (*tree)();
    const char* expected; // "1(2 3)"; null when the scene is refused
};

class SceneNodeTree : public testing::TestWithParam<TreeCase> { };

} // namespace

// Writes the library number of a node and then its children in parentheses, each followed by a
// space. A root 1 with the children 2 and 4, where 2 has the child 3, becomes "1( 2( 3 ) 4 )".
static std::string describe(ZDRNode* node, ZDRLibrary* library)
{
    std::string text = HBFormat("%d", ZDRLibraryGetEntryID(library, node));
    if (ZDRNodeHasChildren(node)) {
        text += "( ";
        ZDRNodeApplyChildren(node, [&](ZDRNode* child) { text += describe(child, library) + " "; });
        text += ")";
    }
    return text;
}

TEST_P(SceneNodeTree, LeavesOutWhatCannotStandInIt)
{
    auto library = ZDRLibraryCreate();
    // The expected texts count on these four nodes getting the numbers 1 to 4 in a new library, so
    // 9 names no node.
    for (int i = 0; i < 4; i++)
        ZDRLibraryAddEntry(library, ZDRNodeCreate().get());
    auto list = HBDictionaryCreate({{"nodeTree"_hb, GetParam().tree().get()}});
    auto scene = ZDRSceneCreate();
    HBRef<HBError> error;
    // A scene is accepted just when the case has an expected text. A refusal must also leave an
    // error behind.
    ASSERT_EQ(finalizeFromLibrary(scene, library, list, &error), !!GetParam().expected);
    if (GetParam().expected)
        EXPECT_EQ(describe(ZDRSceneGetRootNode(scene), library), GetParam().expected);
    else
        EXPECT_TRUE(error);
}

// A bad entry below the root costs only its own branch, and the scene is still read. Only a root
// that the library doesn't know makes the reading fail. In OwnAncestor, the second 1 would stand
// below itself, so it is dropped together with the 3 under it.
INSTANTIATE_TEST_SUITE_P(ZDRScene, SceneNodeTree,
    testing::Values(TreeCase{"Sound",
                        [] {
                            return level(1, {level(2, {level(3, {})}), level(4, {})});
                        },
                        "1( 2( 3 ) 4 )"},
        TreeCase{"TwoParents",
            [] {
                // Node 3 is listed below 2 and below 4. It stays where it was met first, and 4
                // ends up without children.
                return level(1, {level(2, {level(3, {})}), level(4, {level(3, {})})});
            },
            "1( 2( 3 ) 4 )"},
        TreeCase{"OwnAncestor", [] { return level(1, {level(2, {level(1, {level(3, {})})})}); },
            "1( 2 )"},
        TreeCase{"UnknownNode",
            [] {
                // The unknown 9 takes its child 2 along, although the library knows that one. Its
                // sibling 3 stays.
                return level(1, {level(9, {level(2, {})}), level(3, {})});
            },
            "1( 3 )"},
        TreeCase{"UnknownRoot", [] { return level(9, {level(1, {})}); }, nullptr}),
    [](const auto& info) { return info.param.name; });

// Two threads look scenes up, lock and read them, while a third takes their nodes out and drops the
// last reference.
TEST(ZDRScene, CanBeReadWhileAnotherThreadDropsIt)
{
    constexpr int kScenes = 100;
    std::atomic<uint64_t> current = 0;
    std::atomic<bool> done = false;
    HBRef<ZDRNode> survivor = ZDRNodeCreate();
    std::atomic<int> reads = 0;

    auto read = [&] {
        while (!done) {
            // The number is 0 until the first scene is announced, and later it may belong to a
            // scene that is already gone. Both give null, and the reader tries again.
            if (auto scene = ZDRSceneGetSceneWithSceneID(current)) {
                ZDREntityLockScene lock(scene);
                ZDRNode* root = ZDRSceneGetRootNode(scene);
                // The writer may have emptied the tree between the lookup and the lock, so the
                // child is looked for again under the lock. A read counts only if the last number
                // of the matrix is 1.
                if (root && root->firstChild)
                    reads += ZDRNodeGetWorldMatrix(root->firstChild).m[15] == 1;
            }
            ZDREntityLockScene lock(survivor); // joins and leaves scenes meanwhile
        }
    };
    std::thread readers[] = {std::thread(read), std::thread(read)};
    for (int i = 0; i < kScenes; i++) {
        auto scene = ZDRSceneCreate();
        auto root = ZDRNodeCreate();
        {
            // The lock must end with this block. The readers need it for the very read that the
            // loop below waits for.
            ZDREntityLockScene lock(scene);
            ZDRSceneSetRootNode(scene, root);
            for (int child = 0; child < 10; child++)
                ZDRNodeAddChildNode(root, ZDRNodeCreate().get());
            ZDRNodeAddChildNode(root, survivor);
        }
        // The number is announced only when the tree is complete, so a reader does not meet a
        // scene that is half built.
        current = ZDRGetSceneID(scene);
        // Waits until the count moves away from the value it had here, so at least one read is
        // counted for this scene before it is taken apart.
        for (int seen = reads; seen == reads;)
            std::this_thread::yield();
        // Declared after scene and root, the lock is destroyed before them: it is released first,
        // and only then do this thread's references go.
        ZDREntityLockScene lock(scene);
        ZDRNodeRemoveFromParentNode(survivor);
        while (root->firstChild)
            ZDRNodeRemoveFromParentNode(root->firstChild);
    }
    // The readers use local variables by reference, so they have to be stopped and joined before
    // the function returns. After that, no reader can keep the last scene alive either.
    done = true;
    for (auto& reader : readers)
        reader.join();
    EXPECT_EQ(ZDRSceneGetSceneWithSceneID(current), nullptr);
    EXPECT_EQ(ZDRGetSceneID(survivor), 0u);
}

// One thread drops the scene while another one takes its nodes out, or moves the last of them.
TEST(ZDRScene, CanBeClosedWhileOthersChangeItsNodes)
{
    auto removeAll = [](const std::vector<HBRef<ZDRNode>>& nodes) {
        ZDRTransactionBegin();
        for (ZDRNode* node : nodes) {
            // The function captures nothing and gets its node as the object of the command.
            auto remove = [](HBObject* object, uint64_t, HBObject*, HBString*, double) {
                ZDRNodeRemoveFromParentNode(static_cast<ZDRNode*>(object));
                return true;
            };
            ZDRTransactionAddCommand(ZDRTransactionGetCurrent(), nullptr, node, node, 0, nullptr,
                nullptr, false, remove);
        }
        ZDRTransactionCommit();
    };
    auto moveLast = [](const std::vector<HBRef<ZDRNode>>& nodes) {
        ZDRNode* leaf = nodes.back();
        for (int i = 0; i < 20; i++) {
            // The lock is taken anew for each of the 20 steps. The scene can close between two of
            // them, and the later steps then work on a leaf without a scene.
            ZDREntityLockScene lock(leaf);
            ZDRTransformsSetPosition(ZDRNodeGetTransform(leaf), {double(i), 0, 0});
            ZDRNodeGetWorldMatrix(leaf);
        }
    };
    for (int round = 0; round < 300; round++) {
        auto scene = ZDRSceneCreate();
        std::vector<HBRef<ZDRNode>> nodes;
        {
            // The test lets go of its root at the end of this block but keeps the children, so the
            // end of the scene can take the root with it.
            auto root = ZDRNodeCreate();
            ZDRSceneSetRootNode(scene, root);
            for (int i = 0; i < 500; i++) {
                nodes.push_back(ZDRNodeCreate());
                // Each node goes in behind the one before it, and the first has none to follow. So
                // nodes.back() is also the last child.
                ZDRNodeInsertChildNodeAfterChild(root, nodes[i], i ? nodes[i - 1].get() : nullptr);
            }
        }
        std::atomic<bool> isReady = false;
        std::thread other([&] {
            // Set before the work begins, while the main thread spins on it, so that closing the
            // scene and changing its nodes start at nearly the same time.
            isReady = true;
            round % 2 ? removeAll(nodes) : moveLast(nodes);
        });
        while (!isReady) { }
        scene = nullptr;
        other.join();
        // In the even rounds nobody removes the leaf, so only the end of the scene can have cut it
        // from its parent.
        EXPECT_EQ(ZDRNodeGetParent(nodes.back()), nullptr);
    }
}

#ifndef NDEBUG

TEST(ZDRSceneDeathTest, ChangesWhileAnotherThreadHasLockedItEndADebugBuild)
{
    // This style starts the test program afresh for the statement that must die, instead of going
    // on in a forked copy, which matters where threads are in play.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    auto scene = ZDRSceneCreate();
    auto root = ZDRNodeCreate();
    ZDRSceneSetRootNode(scene, root);
    auto addChild = [&] { ZDRNodeAddChildNode(root, ZDRNodeCreate().get()); };
    ZDREntityLockScene lock(scene);
    // The thread that holds the lock may change the scene, so this call has to pass. The same call
    // from another thread has to end the process with a message that contains the given name.
    addChild();
    EXPECT_DEATH(std::thread(addChild).join(), "ZDRSceneIsOpenHere");
}

#endif
