/*
 * Runs frames, commits, edits and the replacement of scenes on several threads at once, and counts
 * the callbacks that come of it. Each completion block must run exactly once, even if its scene is
 * dropped, and no animation may report its stop twice. The threads share two worlds and the
 * counters under one mutex; whoever uses a world works on a copy whose references keep the scene
 * and node alive.
 */
#include "Host/Base/HBClock.h"
#include "Host/Base/HBQueue.h"
#include "Host/Base/HBRunLoop.h"
#include "ZandorRuntime/Animation/AnimatedScene.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include <deque>
#include <thread>

// Two threads draw a scene each and commit inside their frames. A third one edits both scenes and
// replaces them. The main thread runs its loop.
struct AnimationThreads : testing::Test {
    struct World {
        HBRef<ZDRScene> scene = ZDRSceneCreate();
        HBRef<ZDRNode> node = ZDRNodeCreate();
        World() { ZDRSceneSetRootNode(scene, node); }
    };

    std::mutex mutex; // of the next three
    World worlds[2];
    // A deque leaves its elements where they are when it grows at the end. Blocks and delegates
    // hold plain references and pointers to the counts, which have to stay valid while other
    // threads add more.
    std::deque<std::atomic<int>> completions; // each block and each animation has a count
    std::deque<std::atomic<int>> stops;

    // Returns a copy, so the caller's scene survives if edit() swaps the world right afterwards.
    World worldAt(int index)
    {
        std::lock_guard lock(mutex);
        return worlds[index];
    }
    std::atomic<int>& addCount(std::deque<std::atomic<int>>& counts)
    {
        std::lock_guard lock(mutex);
        return counts.emplace_back(0);
    }

    // Moves the node in a few milliseconds.
    void commitMove(const HBRef<ZDRNode>& node, double x)
    {
        ZDRTransactionBegin();
        ZDRTransactionSetDuration(0.003);
        // The block keeps a reference to this count and may run long after this method has
        // returned. The count belongs to the fixture and outlives it.
        std::atomic<int>& count = addCount(completions);
        ZDRTransactionSetCompletionBlock(HBCallableCreate<void()>([&count] { count++; }).get());
        post(node, "translation"_hb, {x, 0, 0});
        ZDRTransactionCommit();
    }
    static void post(const HBRef<ZDRNode>& node, HBString* keyPath, const ZDRVector3& vector)
    {
        // The function changes nothing and reports success, so the model values of the node stay
        // as they are.
        auto apply = [](HBObject*, uint64_t, HBObject*, HBString*, double) { return true; };
        ZDRTransactionAddCommand(ZDRTransactionGetCurrent(), nullptr, node, node, 0,
            makeValue(vector).get(), keyPath, false, apply);
    }

    void draw(int index)
    {
        World world = worldAt(index);
        HBRef<ZDRAnimationManager> manager = ZDRSceneGetAnimationManager(world.scene);
        // The transaction lock is taken before the scene's and released after it. Both threads
        // keep to this order; the opposite one could make them wait for each other.
        ZDRTransactionLock();
        ZDRSceneLock(world.scene);
        ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(world.scene));
        ZDRAnimationManagerApply(manager, HBClockNow(), 0);
        // The commit goes to the node of the other world, which the other thread may be drawing
        // right now, while this thread still holds its own scene's lock.
        commitMove(worldAt(1 - index).node, index);
        ZDRSceneUnlock(world.scene);
        ZDRTransactionUnlock();
        world.scene = nullptr; // others may drop it meanwhile
        // Called without the locks and without this thread's reference to the scene. The manager
        // is held by its own reference, so it is still there even if the scene has died.
        ZDRAnimationManagerTriggerCallbacks(manager);
    }

    void edit(int round)
    {
        World world = worldAt(round % 2);
        commitMove(world.node, round);
        auto animation = makeAnimation(0.0f, 1.0f);
        ZDRAnimationSetDuration(animation, 0.002);
        // The delegate is a plain pointer to the count, which lets didStop do without captures.
        ZDRAnimationSetDelegate(animation, &addCount(stops));
        ZDRAnimationGetAnimationCallbacks(animation)->didStop =
            [](ZDRAnimation* stopped, bool, ZDRAnimationManager*, HBString*) {
                ++*static_cast<std::atomic<int>*>(ZDRAnimationGetDelegate(stopped));
            };
        {
            // The lock ends with this block, before the mutex is taken below. draw() takes the
            // mutex while it holds a scene's lock, so holding the two in the opposite order here
            // could end in a deadlock.
            ZDREntityLockScene lock(world.node);
            ZDRAnimationManager* manager = ZDRSceneGetAnimationManager(world.scene);
            ZDREntityAddAnimationForKey(world.node, animation,
                AnimatedScene::makeChannel(animation, "alpha").get(), "key"_hb);
            // In rounds divisible by 3 the animation is paused, in the others the call passes
            // false. Rounds divisible by 15 pause it and then remove it at once.
            ZDRAnimationManagerPauseAnimationForKey(manager, world.node, "key"_hb, round % 3 == 0);
            if (round % 5 == 0)
                ZDREntityRemoveAllAnimations(world.node);
        }
        if (round % 7 == 0) {
            // Declared before the lock, so it is destroyed after the mutex is released. It then
            // holds the replaced world, whose scene may die with it.
            World next;
            std::lock_guard lock(mutex);
            std::swap(worlds[round % 2], next);
        }
        ZDRTransactionFlush();
    }
};

TEST_F(AnimationThreads, DrawAndEditSideBySide)
{
    HBMainQueueAsync([] {}); // before the threads: the sanitizer doesn't know GLib's locks
    std::atomic<bool> isOver = false;
    auto drawAlways = [&](int index) {
        while (!isOver)
            draw(index);
    };
    std::thread first(drawAlways, 0), second(drawAlways, 1), editor([&] {
        for (int round = 0; round < 1500; round++)
            edit(round);
        isOver = true;
    });
    // The main loop runs in short slices until the editor is done, so that work meant for the main
    // thread is handled while the others draw.
    while (!isOver)
        HBRunLoopRun(0.01);
    for (std::thread* thread : {&first, &second, &editor})
        thread->join();

    // The order matters: what is still pending is committed, then the worlds are dropped, and the
    // loop runs once more to deliver the last callbacks before they are counted.
    ZDRTransactionFlush();
    for (World& world : worlds)
        world = {}; // with what still plays
    HBRunLoopRun(0.01);
    // The editor alone adds 1500 counts, one a round, so more than that shows that the frames have
    // committed, too.
    EXPECT_GT(completions.size(), 1500);
    for (auto& count : completions)
        EXPECT_EQ(count, 1);
    // Zero is allowed here: an animation may not have told of its stop, but none may do so twice.
    for (auto& count : stops)
        EXPECT_LE(count, 1);
}

// A renderer keeps the manager, but not the scene, while it tells of a frame.
TEST_F(AnimationThreads, TellOfAFrameWhileItsSceneDies)
{
    int completionCount = 0;
    static constexpr int kRoundCount = 200;
    for (int round = 0; round < kRoundCount; round++) {
        World world;
        HBRef<ZDRAnimationManager> manager = ZDRSceneGetAnimationManager(world.scene);
        ZDRTransactionBegin();
        ZDRTransactionSetCompletionBlock(
            HBCallableCreate<void()>([&] { completionCount++; }).get());
        // Two changes share one transaction, so its block must wait for both and run once. The
        // final count is one a round, not two.
        post(world.node, "translation"_hb, {1, 2, 3});
        post(world.node, "scale"_hb, {1, 2, 3});
        ZDRTransactionCommit();
        // The frame is applied for a second ahead of the clock, which spares the test a real wait.
        ZDRAnimationManagerApply(manager, HBClockNow() + 1, 0);
        std::atomic<bool> isReady = false;
        std::thread renderer([&] {
            isReady = true;
            ZDRAnimationManagerTriggerCallbacks(manager);
        });
        // Spinning brings the release of the scene as close to the callbacks as possible. Which
        // comes first is up to the scheduler, hence the many rounds.
        while (!isReady) { }
        world.scene = nullptr;
        renderer.join();
    }
    // Runs what the rounds have left on the main queue, so that late completions are counted as
    // well.
    HBMainQueueRun();
    EXPECT_EQ(completionCount, kRoundCount);
}
