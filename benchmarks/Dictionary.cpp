// Filling dictionaries and looking everything up again in order of insertion, beside
// std::unordered_map with the same values.

#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"

#include <benchmark/benchmark.h>

#include <thread>
#include <unordered_map>

static std::vector<std::string> makeTexts(int64_t count)
{
    std::vector<std::string> texts;
    for (int64_t i = 0; i < count; i++)
        texts.push_back("node-" + std::to_string(i * 7919 % 1000003));
    return texts;
}

static std::vector<HBRef<HBString>> makeTextObjects(int64_t count)
{
    std::vector<HBRef<HBString>> texts;
    for (const std::string& text : makeTexts(count))
        texts.push_back(HBStringCreate(text));
    return texts;
}

static std::vector<HBRef<HBObject>> makeObjects(int64_t count)
{
    std::vector<HBRef<HBObject>> objects;
    for (int64_t i = 0; i < count; i++)
        objects.push_back(HBMutableDictionaryCreate());
    return objects;
}

static void setTexts(benchmark::State& state)
{
    auto keys = makeTextObjects(state.range(0));
    for (auto _ : state) {
        auto dictionary = HBMutableDictionaryCreate();
        for (const auto& key : keys)
            dictionary->set(key, kHBTrue);
        benchmark::DoNotOptimize(dictionary);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void setTextsInMap(benchmark::State& state)
{
    auto keys = makeTexts(state.range(0));
    for (auto _ : state) {
        std::unordered_map<std::string, HBRef<HBObject>> map;
        for (const auto& key : keys)
            map[key] = kHBTrue;
        benchmark::DoNotOptimize(map);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void getTexts(benchmark::State& state)
{
    auto dictionary = HBMutableDictionaryCreate();
    for (const auto& key : makeTextObjects(state.range(0)))
        dictionary->set(key, kHBTrue);
    auto keys = makeTextObjects(state.range(0)); // equal, but other objects
    for (auto _ : state) {
        for (const auto& key : keys)
            benchmark::DoNotOptimize(dictionary->get(key));
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void getTextsFromMap(benchmark::State& state)
{
    auto keys = makeTexts(state.range(0));
    std::unordered_map<std::string, HBRef<HBObject>> map;
    for (const auto& key : keys)
        map[key] = kHBTrue;
    for (auto _ : state) {
        for (const auto& key : keys)
            benchmark::DoNotOptimize(map.find(key)->second.get());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void setObjects(benchmark::State& state)
{
    auto keys = makeObjects(state.range(0));
    for (auto _ : state) {
        HBTable<const HBObject*, HBRef<HBObject>> table;
        for (const auto& key : keys)
            table.set(key.get(), kHBTrue);
        benchmark::DoNotOptimize(table);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void setObjectsInMap(benchmark::State& state)
{
    auto keys = makeObjects(state.range(0));
    for (auto _ : state) {
        std::unordered_map<const HBObject*, HBRef<HBObject>> map;
        for (const auto& key : keys)
            map[key.get()] = kHBTrue;
        benchmark::DoNotOptimize(map);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void getObjects(benchmark::State& state)
{
    auto keys = makeObjects(state.range(0));
    HBTable<const HBObject*, HBRef<HBObject>> table;
    for (const auto& key : keys)
        table.set(key.get(), kHBTrue);
    for (auto _ : state) {
        for (const auto& key : keys)
            benchmark::DoNotOptimize(table.find(key.get())->get());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void getObjectsFromMap(benchmark::State& state)
{
    auto keys = makeObjects(state.range(0));
    std::unordered_map<const HBObject*, HBRef<HBObject>> map;
    for (const auto& key : keys)
        map[key.get()] = kHBTrue;
    for (auto _ : state) {
        for (const auto& key : keys)
            benchmark::DoNotOptimize(map.find(key.get())->second.get());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void sizes(benchmark::internal::Benchmark* benchmark)
{
    benchmark->Arg(10)->Arg(1000)->Arg(100000);
}

BENCHMARK(setTexts)->Apply(sizes);
BENCHMARK(setTextsInMap)->Apply(sizes);
BENCHMARK(getTexts)->Apply(sizes);
BENCHMARK(getTextsFromMap)->Apply(sizes);
BENCHMARK(setObjects)->Apply(sizes);
BENCHMARK(setObjectsInMap)->Apply(sizes);
BENCHMARK(getObjects)->Apply(sizes);
BENCHMARK(getObjectsFromMap)->Apply(sizes);

int main(int count, char** arguments)
{
    std::thread([] {}).join(); // counting is cheaper in a process that has had one thread only
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
}
