/*
 * Checks the order, exclusion and progress of tasks on serial queues, groups, the main queue and
 * operation queues. Latches hold tasks back until a test has set up the situation it needs, and a
 * final sync() or wait makes sure that all has run before results are compared. Several tests
 * would hang rather than fail if a waiting thread did not run tasks itself.
 */
#include "Host/Base/HBQueue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <latch>
#include <thread>
#include <vector>

TEST(HBQueue, SyncRunsOnTheCallingThreadAfterAllEarlierTasks)
{
    auto queue = HBQueueCreate("order");
    std::vector<int> order;
    std::latch open(1);
    // Blocks the queue, so that the tasks below are still waiting when sync() is called.
    queue->async([&] { open.wait(); });
    for (int i = 0; i < 100; i++)
        queue->async([&, i] { order.push_back(i); });
    // Another thread opens the latch, as this one may already be waiting in sync().
    std::thread opener([&] { open.count_down(); });
    std::thread::id thread;
    queue->sync([&] {
        thread = std::this_thread::get_id();
        order.push_back(100);
    });
    opener.join();
    EXPECT_EQ(thread, std::this_thread::get_id());
    ASSERT_EQ(order.size(), 101u);
    EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
}

// The counter has no lock of its own.
TEST(HBQueue, OnlyOneThreadIsInside)
{
    auto queue = HBQueueCreate("counter");
    int counter = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([&] {
            for (int j = 0; j < 250; j++) {
                // Four threads add two in each of 250 rounds, 2000 in all. Two tasks at the same
                // time could lose an increment.
                queue->async([&] { counter++; });
                queue->sync([&] { counter++; });
            }
        });
    }
    for (auto& thread : threads)
        thread.join();
    queue->sync([&] { EXPECT_EQ(counter, 2000); });
}

// Set by the test before the guest exists, as a finalizer gets nothing but its object. The queue
// has to outlive the guest.
static HBQueue* finalizerQueue;
static bool enteredInFinalizer;

static void enterQueue(HBObject*)
{
    finalizerQueue->sync([] { enteredInFinalizer = true; });
}

static constinit HBClass guestClass{.name = "Guest", .finalize = enterQueue};

namespace {

struct Guest : HBObject {
    static constexpr HBClass& kClass = guestClass;
};

} // namespace

TEST(HBQueue, AThreadThatIsInsideRunsATaskAtOnce)
{
    auto queue = HBQueueCreate("inside");
    finalizerQueue = queue;
    std::vector<int> order;
    queue->async([&] {
        queue->async([&] { order.push_back(2); });
        queue->sync([&] { order.push_back(1); });
    });
    // Only the task holds the guest, so letting go of the task runs the finalizer, which enters
    // this same queue.
    queue->async([guest = HBCreate<Guest>()] {});
    queue->sync([&] { queue->sync([&] { order.push_back(3); }); });
    // The task that adds 2 may be queued behind the sync() above. It is surely queued by now, so
    // this waits for it.
    queue->sync([] {});
    EXPECT_TRUE(enteredInFinalizer);
    // Only the 1 has a certain place, since the inner sync() runs at once. 2 and 3 may come in
    // either order.
    std::sort(order.begin() + 1, order.end());
    EXPECT_EQ(order, (std::vector{1, 2, 3}));
}

// Every worker waits for a queue, and for a group of its own, while no other worker is free.
TEST(HBGroup, FinishesWhenAllWorkersWait)
{
    // hardware_concurrency() may give 0 when the number is unknown.
    int workerCount = std::max(1u, std::thread::hardware_concurrency());
    std::latch allRun(workerCount);
    std::atomic<int> finished = 0;
    auto queue = HBQueueCreate("shared");
    std::latch done(workerCount);
    for (int i = 0; i < workerCount; i++) {
        HBConcurrentAsync([&] {
            // Holds each worker until all tasks have started. What they queue next can then only
            // be run by the threads that wait for it.
            allRun.arrive_and_wait();
            queue->async([&] { finished++; });
            queue->sync([&] { finished++; });
            HBGroup group;
            group.async([&] { finished++; });
            group.async([&] { finished++; });
            group.wait();
            done.count_down();
        });
    }
    done.wait();
    EXPECT_EQ(finished, 4 * workerCount);
}

TEST(HBMainQueue, RunsWhatIsQueuedInOrderOnTheMainThread)
{
    std::vector<int> order;
    std::thread([&] {
        EXPECT_FALSE(HBIsMainThread());
        HBMainQueueAsync([&] {
            order.push_back(HBIsMainThread() ? 1 : -1);
            HBMainQueueAsync([&] { order.push_back(3); });
        });
        HBMainQueueAsync([&] { order.push_back(2); });
    }).join();
    // Queueing runs nothing, even though the other thread has ended.
    EXPECT_TRUE(order.empty());
    HBMainQueueRun();
    // A run takes only what was queued when it began. The 3 is queued during the run and waits for
    // the next one.
    EXPECT_EQ(order, (std::vector{1, 2}));
    HBMainQueueRun();
    EXPECT_EQ(order, (std::vector{1, 2, 3}));
}

namespace {

struct CountingOperation : HBOperation {
    int runCount = 0;
    void main() override { runCount++; }
};

} // namespace

TEST(HBOperationQueue, RunsEachOperationOnceUnlessItIsCancelled)
{
    auto queue = HBOperationQueueCreate();
    auto operation = HBCreate<CountingOperation>();
    auto cancelled = HBCreate<CountingOperation>();
    std::latch open(1);
    // Keeps the queue busy until the cancellation below, which would otherwise come too late at
    // times.
    queue->add([&] { open.wait(); });
    queue->add(operation);
    queue->add(operation);
    queue->add(cancelled);
    queue->add(HBCreate<CountingOperation>()); // which nobody else keeps
    cancelled->cancel();
    open.count_down();
    queue->waitUntilAllHaveRun();
    EXPECT_EQ(operation->runCount, 1);
    EXPECT_EQ(cancelled->runCount, 0);
}
