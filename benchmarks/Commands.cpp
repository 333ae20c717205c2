/*
 * Compares posting a million small commands through ZDRTransaction with a plain deque of closures
 * behind a mutex. Both go through postOnThreads and end in the same function, apply, which adds a
 * value to `sum`. In each iteration all posting threads are joined before the commands are flushed
 * or the deque is emptied.
 */
#include "Host/Base/HBBox.h"
#include "Host/Base/HBQueue.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include <benchmark/benchmark.h>

#include <deque>
#include <functional>
#include <thread>

static constexpr int64_t kCommandCount = 1'000'000;

// What each command keeps, and the change that it makes.
namespace {

struct Change {
    HBRef<ZDRScene> scene = ZDRSceneCreate();
    HBRef<ZDRNode> node = ZDRNodeCreate();
    // Has to hold a double, because apply reads the bytes as one.
    HBRef<ZDRValue> value = ZDRValueCreate(kZDRBaseTypeDouble, 1);

    Change() { ZDRSceneSetRootNode(scene, node); }
};

} // namespace

static double sum;

static bool apply(HBObject*, uint64_t, HBObject* arguments, HBString*, double)
{
    sum += *static_cast<double*>(ZDRValueGetBytes(static_cast<ZDRValue*>(arguments)));
    return true;
}

// Runs `post(count)` on as many threads as the benchmark asks for.
template <class Post> static void postOnThreads(int64_t threadCount, Post&& post)
{
    std::vector<std::thread> threads;
    // The commands are divided evenly, 250,000 for each of four threads. A thread count that does
    // not divide a million would post fewer than are reported. The closure refers to locals, which
    // is sound because the threads are joined before the return.
    for (int64_t i = 0; i < threadCount; i++)
        threads.emplace_back([&] { post(kCommandCount / threadCount); });
    for (auto& thread : threads)
        thread.join();
}

static void postAndFlush(benchmark::State& state)
{
    Change change;
    for (auto _ : state) {
        postOnThreads(state.range(0), [&](int64_t count) {
            ZDRTransaction* transaction = ZDRTransactionGetCurrent();
            for (int64_t i = 0; i < count; i++) {
                ZDRTransactionAddCommand(transaction, change.scene, change.node, change.node, 1,
                    change.value, nullptr, false, apply);
            }
        });
        ZDRTransactionFlush();
    }
    state.SetItemsProcessed(state.iterations() * kCommandCount);
}
// Real time, because much of the work happens on threads other than the one that runs the loop.
BENCHMARK(postAndFlush)->Arg(1)->Arg(4)->UseRealTime()->Unit(benchmark::kMillisecond);

static void postAndRunClosuresOfADeque(benchmark::State& state)
{
    Change change;
    std::mutex mutex;
    std::deque<std::function<void()>> closures;
    for (auto _ : state) {
        postOnThreads(state.range(0), [&](int64_t count) {
            for (int64_t i = 0; i < count; i++) {
                // Copies four references, so each closure keeps its objects alive as long as it is
                // queued, and making it is part of the cost.
                auto closure = [object = change.node, coreObject = change.node,
                                   arguments = change.value, transaction = change.scene] {
                    apply(object, 1, arguments, nullptr, 0);
                };
                std::lock_guard lock(mutex);
                closures.push_back(std::move(closure));
            }
        });
        std::unique_lock lock(mutex);
        while (!closures.empty()) {
            auto closure = std::move(closures.front());
            closures.pop_front();
            // The lock is not held while the closure runs, so a closure could itself post without
            // a deadlock. It is taken again before the deque is tested.
            lock.unlock();
            closure();
            lock.lock();
        }
    }
    state.SetItemsProcessed(state.iterations() * kCommandCount);
}
BENCHMARK(postAndRunClosuresOfADeque)->Arg(1)->Arg(4)->UseRealTime()->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
