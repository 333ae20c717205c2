/*
 * Checks locks that have a name and a place in a fixed order, and that work with the guards of the
 * standard library. One test nests them in the permitted order, another takes them the wrong way
 * round and expects the process to end with a message. The last one makes sure that readers who
 * take turns without a gap don't shut out a writer.
 */
#include "Host/Base/HBLock.h"

#include <gtest/gtest.h>

#include <shared_mutex>
#include <thread>

TEST(HBLock, TheDesignedOrderPasses)
{
    HBMutex loading{"loading", HBLockPlace::Loading};
    HBRecursiveMutex context{"first context", HBLockPlace::GLContext};
    HBRecursiveMutex otherContext{"second context", HBLockPlace::GLContext};
    HBRecursiveMutex view{"view", HBLockPlace::View};
    HBReadWriteLock flush{"flush", HBLockPlace::Flush};
    HBRecursiveMutex scene{"first scene", HBLockPlace::Scene};
    HBRecursiveMutex otherScene{"second scene", HBLockPlace::Scene};
    HBMutex registry{"registry"};

    // std::scoped_lock may try its locks in another order than listed, and two of them share a
    // place; both must pass.
    std::scoped_lock outer(loading, context, otherContext);
    std::lock_guard viewGuard(view);
    std::shared_lock flushGuard(flush);
    std::lock_guard sceneGuard(scene);
    std::lock_guard otherSceneGuard(otherScene);
    // This thread already holds the view lock, so taking it again passes although later places
    // were locked since.
    std::lock_guard viewAgain(view);
    std::lock_guard registryGuard(registry);
}

#ifndef NDEBUG

TEST(HBLockDeathTest, TheWrongOrderEndsADebugBuildWithBothNames)
{
    // This style starts the test program anew for the child process instead of going on from a
    // fork, which is more reliable with threads around.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    HBRecursiveMutex context{"GL context", HBLockPlace::GLContext};
    HBRecursiveMutex view{"view", HBLockPlace::View};
    HBMutex registry{"registry"};
    HBMutex cache{"cache"};
    {
        std::lock_guard guard(view);
        // The message names the wanted lock first, then the one that is held.
        EXPECT_DEATH(context.lock(), "\"GL context\".*\"view\"");
    }
    std::lock_guard guard(registry);
    EXPECT_DEATH(cache.lock(), "\"cache\".*\"registry\"");
    // Taken twice by one thread, this lock would wait for itself.
    EXPECT_DEATH(registry.lock(), "\"registry\".*\"registry\"");
}

#endif

// Each reader lets go only once the other one has the lock again.
TEST(HBReadWriteLock, AWriterGetsInWhileReadersOverlap)
{
    HBReadWriteLock lock{"shared", HBLockPlace::Flush};
    std::atomic<int> turns[2] = {0, 0};
    std::atomic<bool> written = false;

    auto read = [&](int self) {
        while (!written) {
            std::shared_lock guard(lock);
            int seen = turns[1 - self];
            turns[self]++;
            // A reader that a waiting writer keeps out doesn't take its turn: don't wait for ever.
            for (int i = 0; i < 1000 && turns[1 - self] == seen && !written; i++)
                std::this_thread::yield();
        }
    };
    std::thread first(read, 0), second(read, 1);
    while (turns[0] < 3 || turns[1] < 3)
        std::this_thread::yield();
    // The readers stop only after "written" is set below, so a lock that always lets readers in
    // first could hang here.
    lock.lock();
    written = true;
    lock.unlock();
    first.join();
    second.join();
}
