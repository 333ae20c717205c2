// Filling dictionaries and looking everything up again in order of insertion, beside
// std::unordered_map with the same values.

#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"

#include <benchmark/benchmark.h>

#include <thread>
#include <unordered_map>

// Each benchmark joins a source of keys with a container. The sources offer makeKeys, the
// containers set and get of one shape, and the templates set and get below take one of each. The
// keys for looking up come from a second call of makeKeys: texts are built again, so they can
// match by content alone, while Things hands out the same objects, so that they match by address.
static constinit HBClass thingClass{.name = "Thing"};

namespace {

struct Thing : HBObject {
    static constexpr HBClass& kClass = thingClass;
};

// Each of these makes the keys for looking up: equal to those for filling, but not the same texts.

struct Texts {
    using Key = std::string;
    static std::vector<Key> makeKeys(int64_t count)
    {
        std::vector<Key> keys;
        // Multiplying modulo a prime scatters the numbers without repeating one below 1000003
        // keys: 1 gives 7919, 126 gives 997794 and 127 gives 5710.
        for (int64_t i = 0; i < count; i++)
            keys.push_back("node-" + std::to_string(i * 7919 % 1000003));
        return keys;
    }
};

struct TextObjects {
    using Key = HBRef<HBString>;
    static std::vector<Key> makeKeys(int64_t count)
    {
        std::vector<Key> keys;
        for (const std::string& text : Texts::makeKeys(count))
            keys.push_back(HBStringCreate(text));
        return keys;
    }
};

struct Things {
    using Key = HBRef<Thing>;
    static std::vector<Key> makeKeys(int64_t count)
    {
        // The list outlives the call and only grows. The second call therefore returns the same
        // objects as the first, without which lookups by address would find nothing.
        static std::vector<Key> things;
        while (int64_t(things.size()) < count)
            things.push_back(HBCreate<Thing>());
        // An earlier call may have made more, so only the first `count` are copied out.
        return {things.begin(), things.begin() + count};
    }
};

struct Addresses {
    using Key = const void*;
    static std::vector<Key> makeKeys(int64_t count)
    {
        auto things = Things::makeKeys(count);
        // The bare addresses stay valid after `things` is gone, because the static list in Things
        // still holds the objects.
        return {things.begin(), things.end()};
    }
};

struct Dictionary {
    HBRef<HBMutableDictionary> dictionary = HBMutableDictionaryCreate();
    void set(HBObject* key, HBObject* value) { dictionary->set(key, value); }
    HBObject* get(const HBObject* key) const { return dictionary->get(key); }
};

template <class Key> struct Table {
    HBTable<Key, HBRef<HBObject>> table;
    void set(const Key& key, HBObject* value) { table.set(key, value); }
    // The key must be present, as the result of find is used without a test. The same holds for
    // Map.
    HBObject* get(const Key& key) const { return table.find(key)->get(); }
};

template <class Key> struct Map {
    std::unordered_map<Key, HBRef<HBObject>> map;
    void set(const Key& key, HBObject* value) { map[key] = value; }
    HBObject* get(const Key& key) const { return map.find(key)->second; }
};

} // namespace

template <class Container, class Keys> static void set(benchmark::State& state)
{
    auto keys = Keys::makeKeys(state.range(0));
    for (auto _ : state) {
        // A new container in each round, so the time includes growing from empty and the release
        // at the end, but not the making of the keys.
        Container container;
        for (const auto& key : keys)
            container.set(key, kHBTrue);
        benchmark::DoNotOptimize(container);
    }
    // Counted by key and not by round, which makes the rates of different sizes comparable.
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

template <class Container, class Keys> static void get(benchmark::State& state)
{
    Container container;
    for (const auto& key : Keys::makeKeys(state.range(0)))
        container.set(key, kHBTrue);
    auto keys = Keys::makeKeys(state.range(0));
    for (auto _ : state) {
        for (const auto& key : keys)
            benchmark::DoNotOptimize(container.get(key));
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void sizes(benchmark::internal::Benchmark* benchmark)
{
    benchmark->Arg(10)->Arg(1000)->Arg(100000);
}

BENCHMARK(set<Dictionary, TextObjects>)->Apply(sizes);
BENCHMARK(set<Map<std::string>, Texts>)->Apply(sizes);
BENCHMARK(get<Dictionary, TextObjects>)->Apply(sizes);
BENCHMARK(get<Map<std::string>, Texts>)->Apply(sizes);
BENCHMARK(set<Dictionary, Things>)->Apply(sizes);
BENCHMARK(set<Table<const void*>, Addresses>)->Apply(sizes);
BENCHMARK(set<Map<const void*>, Addresses>)->Apply(sizes);
BENCHMARK(get<Dictionary, Things>)->Apply(sizes);
BENCHMARK(get<Table<const void*>, Addresses>)->Apply(sizes);
BENCHMARK(get<Map<const void*>, Addresses>)->Apply(sizes);

int main(int count, char** arguments)
{
    std::thread([] {}).join(); // counting is cheaper in a process that has had one thread only
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
}
