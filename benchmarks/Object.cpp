// Counting, making and weakly referring to objects, beside the standard library's way.

#include "Host/Base/HBNumber.h"
#include "Host/Base/HBString.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <thread>
#include <vector>

static void retainAndRelease(benchmark::State& state)
{
    HBRef<HBNumber> object = HBNumberCreate(1);
    for (auto _ : state) {
        HBRef<HBNumber> copy = object;
        benchmark::DoNotOptimize(copy);
    }
}

static void copyAndDropSharedPointer(benchmark::State& state)
{
    auto object = std::make_shared<double>(1);
    for (auto _ : state) {
        std::shared_ptr<double> copy = object;
        benchmark::DoNotOptimize(copy);
    }
}

BENCHMARK(retainAndRelease);
BENCHMARK(copyAndDropSharedPointer);

// Weak references to many living objects, as entities have to the objects that wrap them.
static void takeWeakReferences(benchmark::State& state)
{
    std::vector<HBRef<HBNumber>> objects;
    for (int64_t i = 0; i < state.range(0); i++)
        objects.push_back(HBNumberCreate(i));
    for (auto _ : state)
        std::vector<HBWeak<HBNumber>> weak(objects.begin(), objects.end());
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void takeWeakPointers(benchmark::State& state)
{
    std::vector<std::shared_ptr<int64_t>> objects;
    for (int64_t i = 0; i < state.range(0); i++)
        objects.push_back(std::make_shared<int64_t>(i));
    for (auto _ : state)
        std::vector<std::weak_ptr<int64_t>> weak(objects.begin(), objects.end());
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(takeWeakReferences)->Arg(1000)->Arg(10000)->Arg(100000);
BENCHMARK(takeWeakPointers)->Arg(1000)->Arg(10000)->Arg(100000);

int main(int argc, char** argv)
{
    // While a process has had one thread only, the standard library counts without atomics.
    std::thread([] {}).join();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
