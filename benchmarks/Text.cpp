// Making the short texts of a scene and reading the numbers of its meshes, beside what the standard
// library offers for it.

#include "Host/Base/HBFormat.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <thread>
#include <vector>

// Sets the Host functions for making strings, reading numbers and formatting them beside their
// counterparts in the standard library. The inputs that need preparing are built before the timed
// loops and are the same for both sides of a pair. Each pass handles kCount items, and
// SetItemsProcessed turns that into items per second.
static constexpr int kCount = 10000;

static std::vector<std::string> makeNames()
{
    std::vector<std::string> names;
    // The names have 15 to 22 characters. All but the first are too long for the 15 that libstdc++
    // stores inside a std::string, so copying them allocates memory.
    for (int i = 0; i < kCount; i++)
        names.push_back("geometry-mesh-" + std::to_string(i * 7919));
    return names;
}

static void makeTextObjects(benchmark::State& state)
{
    auto names = makeNames();
    for (auto _ : state) {
        // Declared inside the loop, so letting go of the texts is timed along with making them, as
        // in makeSharedStrings.
        std::vector<HBRef<HBString>> texts;
        for (const std::string& name : names)
            texts.push_back(HBStringCreate(name));
    }
    state.SetItemsProcessed(state.iterations() * kCount);
}

static void makeSharedStrings(benchmark::State& state)
{
    auto names = makeNames();
    for (auto _ : state) {
        std::vector<std::shared_ptr<std::string>> texts;
        for (const std::string& name : names)
            texts.push_back(std::make_shared<std::string>(name));
    }
    state.SetItemsProcessed(state.iterations() * kCount);
}

BENCHMARK(makeTextObjects);
BENCHMARK(makeSharedStrings);

// Coordinates as mesh files write them.
static std::string makeCoordinates()
{
    std::string text;
    // Spreads the values over about -51.2 to 51.2 in mixed order: the first two are -51.177073 and
    // -43.071648. The largest product, 9999 * 7919, still fits an int.
    for (int i = 0; i < kCount; i++)
        text += HBFormat("%.6f ", (i * 7919 % 100003 - 50000) / 977.0);
    return text;
}

static void parseDoubles(benchmark::State& state)
{
    std::string text = makeCoordinates();
    for (auto _ : state) {
        const char* at = text.data();
        // `at` is both the start of the range and where the end of the number is stored, so each
        // call goes on at the space after the number before.
        for (int i = 0; i < kCount; i++)
            benchmark::DoNotOptimize(HBParseDouble({at, text.data() + text.size()}, &at));
    }
    state.SetItemsProcessed(state.iterations() * kCount);
}

static void parseDoublesWithStrtod(benchmark::State& state)
{
    std::string text = makeCoordinates();
    for (auto _ : state) {
        char* at = text.data();
        // strtod skips the space before a number and needs no end, because the data of a
        // std::string is closed by a null character.
        for (int i = 0; i < kCount; i++)
            benchmark::DoNotOptimize(strtod(at, &at));
    }
    state.SetItemsProcessed(state.iterations() * kCount);
}

BENCHMARK(parseDoubles);
BENCHMARK(parseDoublesWithStrtod);

static void formatNumbers(benchmark::State& state)
{
    for (auto _ : state) {
        for (int i = 0; i < kCount; i++)
            benchmark::DoNotOptimize(HBFormat("%d %g", i, i / 8.0));
    }
    state.SetItemsProcessed(state.iterations() * kCount);
}

static void formatNumbersWithPrintf(benchmark::State& state)
{
    for (auto _ : state) {
        for (int i = 0; i < kCount; i++) {
            // The longest text, "9999 1249.88", has 12 characters, so nothing is cut off. It then
            // becomes a std::string, so that this side also ends with a string object.
            char text[64];
            snprintf(text, sizeof text, "%d %g", i, i / 8.0);
            benchmark::DoNotOptimize(std::string(text));
        }
    }
    state.SetItemsProcessed(state.iterations() * kCount);
}

BENCHMARK(formatNumbers);
BENCHMARK(formatNumbersWithPrintf);

// Written out instead of BENCHMARK_MAIN, because the thread has to have run before the first
// benchmark; makeSharedStrings would otherwise count its references without atomic operations.
int main(int argc, char** argv)
{
    std::thread([] {}).join(); // from here on the standard library counts and locks as usual
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
