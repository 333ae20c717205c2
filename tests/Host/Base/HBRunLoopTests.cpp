/*
 * Runs the real main loop on GLib and checks observers, delayed calls and timers by what gets
 * called. For the observer tests, a poll function installed in GLib notes every poll that may
 * sleep and whether a change was still unseen then, while the fixture's observer clears that mark;
 * they share the file-level variables. Tests end the loop by a time limit or from a handler, and
 * cancel what would otherwise still refer to their locals.
 */
#include "Host/Base/HBRunLoop.h"

#include "Host/Base/HBClock.h"
#include "Host/Base/HBQueue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <glib.h>
#include <thread>
#include <vector>

static int waitCount;
static int observerCallCount;
static bool isChanged;
static bool hasWaitedWhileChanged;

static int watchingPoll(GPollFD* files, unsigned count, int timeout)
{
    // GLib passes 0 when something is ready already, and -1 or a positive number when the poll may
    // sleep, so any other value than 0 counts as a wait.
    waitCount += timeout != 0;
    hasWaitedWhileChanged |= timeout && isChanged;
    return g_poll(files, count, timeout);
}

namespace {

// Handlers change something, and an observer has to see it before the loop waits.
class HBRunLoopObserving : public testing::Test {
protected:
    HBRunLoopObserving()
    {
        g_main_context_set_poll_func(nullptr, watchingPoll);
        waitCount = observerCallCount = 0;
        // The high order puts this observer behind those of the tests, which can thus still see
        // isChanged before it is cleared.
        observer = HBRunLoopObserverCreate(2000000, [] {
            isChanged = false;
            observerCallCount++;
        });
    }
    ~HBRunLoopObserving()
    {
        observer->invalidate();
        g_main_context_set_poll_func(nullptr, nullptr);
    }

    HBRef<HBRunLoopObserver> observer;
};

} // namespace

TEST_F(HBRunLoopObserving, ATimersChangeIsSeenBeforeTheLoopWaits)
{
    int tickCount = 0;
    auto timer = HBTimerCreate(0.002, true, nullptr, [&](HBObject*) {
        isChanged = true;
        if (++tickCount == 20)
            HBRunLoopStop();
    });
    EXPECT_TRUE(HBRunLoopRun(60));
    timer->cancel();
    EXPECT_EQ(tickCount, 20);
    EXPECT_FALSE(isChanged); // by the last tick, after which the loop ended
    EXPECT_FALSE(hasWaitedWhileChanged);
    // Each tick takes two passes, one that waits and one for the observers. A few pairs are for the
    // start and for what other threads have queued.
    EXPECT_LT(waitCount, tickCount * 3 / 2);
    EXPECT_LT(observerCallCount, tickCount * 3 / 2);
}

TEST_F(HBRunLoopObserving, AChangeAfterANestedLoopIsSeenToo)
{
    // The nested run and the extra pass may both call the observers before the change is made, so
    // the outer loop has to call them once more before it sleeps.
    HBMainQueueAsync([] {
        HBRunLoopRun(0.001);
        g_main_context_iteration(nullptr, false);
        isChanged = true;
    });
    HBRunLoopRun(0.01);
    EXPECT_FALSE(hasWaitedWhileChanged);
}

TEST_F(HBRunLoopObserving, ABusyLoopDoesNotStarveObservers)
{
    int observedCount = 0;
    auto counter = HBRunLoopObserverCreate(0, [&] { observedCount += isChanged; });
    int handledCount = 0;
    // Each call queues the next, so the loop has no reason to wait. Two handlers between observer
    // passes would count as one change and leave the sum below 100.
    std::function<void()> again = [&] {
        isChanged = true;
        if (++handledCount == 100)
            HBRunLoopStop();
        else
            HBMainQueueAsync(again);
    };
    again();
    HBRunLoopRun(60);
    counter->invalidate();
    EXPECT_EQ(observedCount, 100);
}

TEST(HBRunLoopObserver, AreCalledLowestOrderFirstUntilInvalidated)
{
    std::vector<int> calls;
    auto second = HBRunLoopObserverCreate(2, [&] { calls.push_back(2); });
    auto third = HBRunLoopObserverCreate(3, [&] { calls.push_back(3); });
    auto first = HBRunLoopObserverCreate(1, [&] {
        calls.push_back(1);
        // Its turn would come later in this same pass, so the removal has to work at once and not
        // just from the next pass on.
        third->invalidate();
    });
    HBMainQueueAsync(HBRunLoopStop);
    HBRunLoopRun(60);
    first->invalidate();
    second->invalidate();
    ASSERT_GE(calls.size(), 2u);
    EXPECT_EQ(calls[0], 1);
    EXPECT_EQ(calls[1], 2);
    EXPECT_EQ(std::count(calls.begin(), calls.end(), 3), 0);
}

TEST(HBRunLoop, AWorkerHasOneOnlyWithAContextOfItsOwn)
{
    int callCount = 0;
    std::thread([&] {
        EXPECT_EQ(HBRunLoopObserverCreate(0, [&] { callCount++; }), nullptr);
        EXPECT_FALSE(HBRunLoopRun(0));
    }).join();
    // A run of the main loop shows that the refused observer was not put there instead.
    HBRunLoopRun(0.001);
    EXPECT_EQ(callCount, 0);

    std::thread([&] {
        GMainContext* context = g_main_context_new();
        g_main_context_push_thread_default(context);
        auto observer = HBRunLoopObserverCreate(0, [&] { callCount++; });
        EXPECT_TRUE(HBRunLoopRun(0));
        g_main_context_pop_thread_default(context);
        g_main_context_unref(context);
    }).join();
    EXPECT_GT(callCount, 0);
    callCount = 0;
    HBRunLoopRun(0.001);
    EXPECT_EQ(callCount, 0);
}

static constinit HBClass targetClass{.name = "Target"};

namespace {

struct Target : HBObject {
    static constexpr HBClass& kClass = targetClass;
    std::vector<std::string> messages;
};

} // namespace

static void sendLater(HBObject* target, const char* message, double seconds)
{
    // The text is also the name that HBCancelDelayed looks for. The lambda's own target hides the
    // outer one, so just the message pointer is captured, and the text must live until delivery,
    // as literals do.
    HBPerformAfterDelay(target, message, seconds, [=](HBObject* target) {
        EXPECT_TRUE(HBIsMainThread());
        static_cast<Target*>(target)->messages.push_back(message);
    });
}

TEST(HBRunLoop, DeliversDelayedMessagesOnTheMainThread)
{
    auto target = HBCreate<Target>();
    auto deadTarget = HBCreate<Target>();
    std::thread([&] {
        sendLater(target, "in an hour", 3600);
        sendLater(target, "cancelled", 0.001);
        sendLater(deadTarget, "to a dead target", 0.001);
        HBCancelDelayed(target, "cancelled");
        sendLater(target, "soon", 0.002);
    }).join();
    // The loop has not run yet, so the message is still waiting and has to vanish with its target.
    deadTarget = nullptr;
    HBPerformAfterDelay(nullptr, "end", 0.002, [](HBObject*) { HBRunLoopStop(); });
    HBRunLoopRun(60);
    EXPECT_EQ(target->messages, (std::vector<std::string>{"soon"}));
    HBCancelDelayed(target, "in an hour");
}

TEST(HBTimer, IsNeverEarlyAndDropsTheTicksThatItMissed)
{
    static constexpr double kInterval = 0.05;
    int tickCount = 0;
    double start = HBClockNow();
    auto timer = HBTimerCreate(kInterval, true, nullptr, [&](HBObject*) {
        if (++tickCount > 1)
            return;
        double first = HBClockNow();
        EXPECT_GE(first - start, kInterval);
        while (HBClockNow() - first < 2.05 * kInterval) // two ticks or more
            std::this_thread::yield();
        HBMainQueueAsync([] { HBMainQueueAsync(HBRunLoopStop); });
    });
    HBRunLoopRun(60);
    timer->cancel();
    // With the first tick at 0.05 and the handler busy until 0.1525, the quotient is 3 and one
    // tick is allowed: those due at 0.10 and 0.15 must not be made up for.
    EXPECT_LE(tickCount, int((HBClockNow() - start) / kInterval) - 2);
}

TEST(HBTimer, EndsWithItsTargetOrWhenCancelled)
{
    auto target = HBCreate<Target>();
    int tickCount = 0;
    auto keptByTimer = HBCreate<Target>();
    HBWeak<Target> weak = keptByTimer;
    auto cancelled =
        HBTimerCreate(0.001, true, nullptr, [&, keptByTimer](HBObject*) { std::abort(); });
    // From here the callback holds the last reference, so the weak one tells when cancelling has
    // freed the callback, although the timer object itself still exists.
    keptByTimer = nullptr;
    std::thread([&] { cancelled->cancel(); }).join();
    EXPECT_EQ(weak.get(), nullptr);

    auto timer = HBTimerCreate(0.001, true, target, [&](HBObject*) {
        tickCount++;
        target = nullptr;
    });
    HBPerformAfterDelay(nullptr, "end", 0.01, [](HBObject*) { HBRunLoopStop(); });
    HBRunLoopRun(60);
    EXPECT_EQ(tickCount, 1);
}
