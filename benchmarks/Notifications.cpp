/*
 * Times the posting of a notification whose name none of the registered observers has asked for,
 * while 5, 100 or 10,000 of them are registered. Beside it stands the locking and unlocking of a
 * mutex that no other thread wants, as a measure for the cost of a post. Each observer registers
 * under a numbered name of its own, and the callback they share does nothing.
 */
#include "Host/Base/HBNotificationCenter.h"

#include <benchmark/benchmark.h>

#include <mutex>
#include <thread>

static constinit HBClass observerClass{.name = "Observer"};

namespace {

struct Observer : HBObject {
    static constexpr HBClass& kClass = observerClass;
};

} // namespace

static void ignore(HBNotificationCenter*, HBObject*, HBString*, const void*, HBObject*) { }

static void postToNobody(benchmark::State& state)
{
    std::vector<HBRef<Observer>> observers;
    for (int64_t i = 0; i < state.range(0); i++) {
        auto name = HBStringCreate("kNotification" + std::to_string(i));
        observers.push_back(HBCreate<Observer>());
        HBNotificationAddObserver(observers.back(), ignore, name, nullptr);
    }
    for (auto _ : state)
        HBNotificationPost("kNotificationEntityAttributeDidChange"_hb, &state);
    // The function runs again with other counts, so the registrations of this run have to go
    // before it ends.
    for (auto& observer : observers)
        HBNotificationRemoveObserver(observer, nullptr, nullptr);
}
BENCHMARK(postToNobody)->Arg(5)->Arg(100)->Arg(10000);

static void lockAFreeMutex(benchmark::State& state)
{
    std::mutex mutex;
    for (auto _ : state)
        std::lock_guard lock(mutex);
}
BENCHMARK(lockAFreeMutex);

int main(int argc, char** argv)
{
    // While a process has had one thread only, locks cost less than they do in any real program.
    std::thread([] {}).join();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
