/*
 * Lets threads edit, animate, draw and inspect the same scenes at once, and then checks that what
 * is shown agrees with the model. SharedTree is the common ground: edit makes a random change,
 * frame does a renderer's work under the locks, and lookAtNodes reads presentation nodes
 * meanwhile. Atomic flags and counts tell the threads when to stop, and they are joined before
 * final values are compared. Ended animations are dealt with on the main queue, so a test runs
 * that queue before it expects them to be gone.
 */
#include "NodeTrees.h"

#include "ZandorRuntime/Controllers/ZDRConstraintManager.h"
#include "ZandorRuntime/Core/ZDRCamera.h"

#include <random>
#include <thread>

namespace {

// A tree that one thread edits and animates, while others draw it and look at its nodes.
struct SharedTree {
    HBRef<VORScene> scene = VORScene::scene();
    HBRef<ZDRScene> core = scene->sceneRef();
    std::vector<HBRef<ZDRNode>> nodes;
    // The seed differs from run to run. The generator has no lock, so only the thread that edits
    // may draw numbers from it.
    std::mt19937 random{std::random_device{}()};
    std::atomic<bool> isOver = false;

    SharedTree()
    {
        for (int i = 0; i < 12; i++) {
            auto node = VORNode::node();
            scene->rootNode()->addChildNode(node);
            nodes.push_back(node->nodeRef());
        }
        auto lifted = publicNode(0);
        // Lifts node 0 by 1 plus the number of its shown children: at y = 4 with two children it
        // is shown at y = 7. The block runs within frame, whose thread holds the transaction's and
        // the scene's lock by then, so what it asks of the node must work under both.
        lifted->setConstraints({VORTransformConstraint::transformConstraintInWorldSpace(
            false, [](const HBRef<VORNode>& node, const HCTransform3D& transform) {
                HCTransform3D result = transform;
                result.m[13] += 1 + double(node->presentationNode()->countOfChildNodes());
                return result;
            })});
        VORTransaction::flush();
    }

    HBRef<VORNode> publicNode(size_t index) const { return VORNode::nodeWithNodeRef(nodes[index]); }
    // The distribution includes both of its ends, hence end - 1: below(12) gives 0 to 11, the
    // valid indices of nodes.
    int below(int end) { return std::uniform_int_distribution(0, end - 1)(random); }

    void edit()
    {
        auto node = publicNode(size_t(below(12))), other = publicNode(size_t(below(12)));
        // Coordinates are whole numbers from 0 to 9. Positions on the way between two of them stay
        // in that range as well, which is why lookAtNodes can demand x <= 10 at any moment.
        VORVector3 place{double(below(10)), double(below(10)), double(below(10))};
        switch (below(7)) {
        case 0:
            node->setPosition(place);
            break;
        case 1: {
            VORTransactionScope scope;
            VORTransaction::setAnimationDuration(0.01);
            node->setPosition(place);
            node->setOpacity(place.x / 10);
            break;
        }
        case 2: {
            auto animation = HCBasicAnimationCreate("position.x"_hb);
            animation->toValue = HBNumberCreate(place.x);
            animation->duration = 0.01;
            // About half of the slides write their end value into the model when they are done,
            // the others leave it alone. All use one key, so a new slide on a node replaces the
            // last one.
            animation->commitsOnCompletion = place.y < 5;
            node->addAnimation(animation, "slide"_hb);
            break;
        }
        case 3:
            if (place.x < 5)
                node->pauseAnimationForKey("slide"_hb);
            else
                node->resumeAnimationForKey("slide"_hb);
            break;
        case 4:
            // The two nodes can be the same, or the other one can be an ancestor of the first.
            // Asking before adding keeps the tree free of circles.
            if (node->canAddChildNode(other))
                node->addChildNode(other);
            break;
        case 5: {
            auto clone = node->clone();
            scene->rootNode()->addChildNode(clone);
            // Without this flush the clone would come and go within one transaction, and the
            // drawing thread would hardly meet it. Its removal waits for a later flush.
            VORTransaction::flush();
            clone->removeFromParentNode();
            break;
        }
        default:
            VORTransaction::flush();
        }
    }

    void frame(double time)
    {
        // Threads that draw take the transaction's lock first and the scene's second, and give
        // them back in reverse. With one order for all of them, none holds the lock that another
        // one waits for.
        VORTransaction::lock();
        scene->lock();
        ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(core));
        ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(core), time, 0);
        ZDRConstraintManagerApply(ZDRSceneGetControllerManager(core));
        scene->unlock();
        VORTransaction::unlock();
        // Comes after both unlocks, so that whatever it calls can take the locks itself.
        ZDRAnimationManagerTriggerCallbacks(ZDRSceneGetAnimationManager(core));
    }

    void lookAtNodes()
    {
        for (size_t i = 0; i < nodes.size(); i++) {
            auto shown = publicNode(i)->presentationNode();
            auto parent = shown->parentNode();
            // Until the next frame, the lifted one stays where it was seen in the world.
            EXPECT_TRUE(i == 0 || shown->position().x <= 10) << i << ' ' << shown->position().x;
            for (VORNode* child : shown->childNodes())
                EXPECT_TRUE(child->isPresentationInstance());
        }
    }
};

} // namespace

TEST(SceneThreads, AgreeAtRest)
{
    SharedTree tree;
    SCOPED_TRACE(tree.random());
    std::thread drawing([&] {
        while (!tree.isOver)
            tree.frame(HBClockNow());
    });
    std::thread looking([&] {
        while (!tree.isOver)
            tree.lookAtNodes();
    });
    for (int i = 0; i < 1000; i++)
        tree.edit();
    tree.isOver = true;
    drawing.join();
    looking.join();

    // The tree has to settle before it is compared. Animations that still play or are paused go
    // first, then the main queue handles those that have ended, the flush takes the model to the
    // runtime, and the frame lies 100 seconds ahead, long after changes of 0.01 seconds are over.
    for (size_t i = 0; i < tree.nodes.size(); i++)
        tree.publicNode(i)->removeAllAnimations();
    HBMainQueueRun();
    VORTransaction::flush();
    tree.frame(HBClockNow() + 100);
    HBMainQueueRun();
    for (size_t i = 0; i < tree.nodes.size(); i++) {
        auto node = tree.publicNode(i), shown = node->presentationNode();
        VORVector3 place = node->position();
        // The tree has only translations, so a lift in world space is the same amount in the
        // parent's space. With y = 3 and two children, 6 is expected.
        if (i == 0)
            place.y += 1 + double(node->countOfChildNodes());
        expectNear(shown->position(), place);
        EXPECT_EQ(shown->opacity(), node->opacity());
        EXPECT_EQ(shown->countOfChildNodes(), node->countOfChildNodes());
    }
}

// The main loop forgets what has ended, while the node's own thread adds the next one.
TEST(SceneThreads, AnimateTheirNodeBesideTheMainLoop)
{
    SharedTree tree;
    auto node = tree.publicNode(3);
    std::thread drawing([&] {
        while (!tree.isOver)
            tree.frame(HBClockNow());
    });
    std::thread animating([&] {
        for (int i = 0; i < 10000; i++) {
            auto animation = HCBasicAnimationCreate("position.x"_hb);
            animation->toValue = HBNumberCreate(1);
            animation->duration = 0.001;
            // Each animation has a key of its own, so none replaces another, and each has to be
            // forgotten because it has ended.
            node->addAnimation(animation, HBStringCreateWithFormat("%d", i));
            if (i % 100 == 0)
                VORTransaction::flush();
            // Reading the keys again and again makes it likely that a read meets the main loop
            // while it removes some.
            for (int asked = 0; asked < 10; asked++)
                node->animationKeys();
        }
        tree.isOver = true;
    });
    while (!tree.isOver)
        HBMainQueueRun();
    drawing.join();
    animating.join();
    // The loop flushes for the last time at i = 9900. This flush takes care of the 99 animations
    // after it, and the late frame ends them.
    VORTransaction::flush();
    tree.frame(HBClockNow() + 100);
    HBMainQueueRun();
    EXPECT_TRUE(node->animationKeys().isEmpty());
}

// Views look for cameras while a thread of the application does, too. Both come to each node at
// once.
TEST(SceneThreads, FindTheCamerasOfNewNodes)
{
    static constexpr int kCount = 3000;
    std::vector<HBRef<VORNode>> nodes;
    for (int i = 0; i < kCount; i++) {
        // Nodes and cameras are made by the runtime, so the two threads are the first to ask for
        // the public camera.
        auto node = ZDRNodeCreate();
        ZDRNodeSetCamera(node, ZDRCameraCreate().get());
        nodes.push_back(VORNode::nodeWithNodeRef(node));
    }
    std::atomic<int> arrivedCount = 0, foundCount = 0;
    auto look = [&] {
        for (int i = 0; i < kCount; i++) {
            // Both threads raise the count once for each node and wait until it reaches 2 * i + 2,
            // which is 2 for the first node and 4 for the second. Neither asks node i for its
            // camera before the other has arrived there, too.
            for (arrivedCount++; arrivedCount < 2 * i + 2;)
                std::this_thread::yield();
            foundCount += nodes[size_t(i)]->camera() != nullptr;
        }
    };
    std::thread other(look);
    look();
    other.join();
    EXPECT_EQ(foundCount, 2 * kCount);
}

// Views ask for it when the user drags.
TEST(SceneThreads, ReplaceTheRootOfASceneThatIsShown)
{
    auto scene = VORScene::scene();
    std::atomic<bool> isOver = false;
    std::thread owner([&] {
        // Setting null has to leave an empty root and not none: the other thread uses the result
        // of rootNode without asking whether it is there.
        for (int i = 0; i < 20000; i++)
            scene->setRootNode(nullptr);
        isOver = true;
    });
    while (!isOver)
        EXPECT_EQ(scene->rootNode()->countOfChildNodes(), 0);
    owner.join();
}

// One thread loads, another one clears up, and the main one draws.
TEST(SceneThreads, EditTheChildrenOfOneNode)
{
    SharedTree tree;
    auto ground = tree.publicNode(3);
    std::atomic<int> leftCount = 2;
    std::thread loading([&] {
        for (int i = 0; i < 2000; i++)
            ground->addChildNode(makeNode(nullptr, {VORNode::node()}));
        leftCount--;
    });
    std::thread clearing([&] {
        // Removes 1990 of the 2000 children that come in. The index runs through 0, 1 and 2, and
        // where there is no child yet, nothing is counted and the loop tries again. It can't run
        // dry: before the last removal, 11 children are still there or on their way.
        for (int removedCount = 0; removedCount < 1990;) {
            if (auto child = ground->objectInChildNodesAtIndex(removedCount % 3)) {
                child->removeFromParentNode();
                removedCount++;
            }
        }
        leftCount--;
    });
    while (leftCount) {
        VORTransaction::flush();
        tree.frame(HBClockNow());
    }
    loading.join();
    clearing.join();
    VORTransaction::flush();
    auto children = ground->childNodes(), shown = ground->presentationNode()->childNodes();
    ASSERT_EQ(children.count(), 10);
    ASSERT_EQ(shown.count(), 10);
    // The public and the shown node stand for the same runtime node, so equal references mean that
    // order and identity agree.
    for (int64_t i = 0; i < 10; i++)
        EXPECT_EQ(shown.at(i)->nodeRef(), children.at(i)->nodeRef()) << i;
}

// One thread shows at once what belongs to the scene of another one, which flushes changes of both.
TEST(SceneThreads, ShareWhileTheyAreFlushed)
{
    for (int i = 0; i < 20; i++) {
        auto scene = VORScene::scene(), other = VORScene::scene();
        auto root = scene->rootNode(), otherRoot = other->rootNode();
        otherRoot->setGeometry(makePublicCube());
        VORTransaction::flush();
        std::atomic<bool> isPosted = false;
        std::thread flushing([&] {
            for (int j = 0; j < 1000; j++)
                otherRoot->setPosition({double(j), 0, 0});
            root->setPosition({1, 0, 0});
            // Raised just before the flush with its 1001 changes, so that the immediate
            // transaction below falls into it. The test passes when neither thread crashes or
            // hangs.
            isPosted = true;
            VORTransaction::flush();
        });
        while (!isPosted)
            std::this_thread::yield();
        {
            VORImmediateTransactionScope scope;
            root->setGeometry(otherRoot->geometry());
        }
        flushing.join();
    }
}

TEST(SceneThreads, ShareWhatTheyShowWithEachOther)
{
    for (int i = 0; i < 50; i++) {
        HBRef<VORScene> scenes[] = {VORScene::scene(), VORScene::scene()};
        HBRef<VORNode> nodes[2];
        for (int k = 0; k < 2; k++) {
            auto replaced = makePublicCube(); // takes its time when it leaves
            for (int64_t j = 0; j < 300; j++)
                replaced->insertMaterial(VORMaterial::material(), j);
            nodes[k] = VORNode::nodeWithGeometry(replaced);
            scenes[k]->rootNode()->addChildNode(nodes[k]);
            scenes[k]->rootNode()->setGeometry(makePublicCube());
        }
        VORTransaction::flush();
        std::atomic<int> readyCount = 0;
        auto showOther = [&](int k) {
            VORImmediateTransactionScope scope;
            // Each thread reads from the other's scene and changes its own, so both scenes are
            // used from both sides at once.
            auto geometry = scenes[1 - k]->rootNode()->geometry();
            readyCount++;
            // Both threads must be within their immediate scopes to get past this, so a scope must
            // not shut out the other one. Spinning without a yield brings the two changes as close
            // together as possible.
            while (readyCount < 2) { }
            nodes[k]->setGeometry(geometry);
        };
        std::thread other(showOther, 1);
        showOther(0);
        other.join();
    }
}

// Each scene has a thread that plays it, and tells when something has ended.
TEST(SceneThreads, HandOverWhatMovesWhileTheyPlay)
{
    SharedTree trees[2];
    std::atomic<bool> isOver = false;
    auto play = [&isOver](SharedTree& tree) {
        while (!isOver)
            tree.frame(HBClockNow());
    };
    std::thread first(play, std::ref(trees[0])), second(play, std::ref(trees[1]));
    auto traveller = VORNode::node();
    for (int i = 0; i < 2000; i++) {
        auto animation = HCBasicAnimationCreate("position.x"_hb);
        animation->toValue = HBNumberCreate(1);
        // So short that it ends at about the time when the node moves on, and its end may be told
        // while the node changes scenes.
        animation->duration = 0.0001;
        traveller->addAnimation(animation, "slide"_hb);
        trees[i % 2].scene->rootNode()->addChildNode(traveller);
        VORTransaction::flush();
        HBMainQueueRun();
    }
    isOver = true;
    first.join();
    second.join();
    // The last pass has i = 1999 and leaves the traveller in the second tree, beside the 12 nodes
    // that SharedTree made.
    EXPECT_EQ(trees[1].scene->rootNode()->presentationNode()->childNodes().count(), 13);
}
