// Resolving a shader text, beside a loop that only copies its lines.
#include "ZandorRuntime/Foundation/ZDRStringPreprocess.h"

#include <benchmark/benchmark.h>

#include <cstring>

// Times ZDRStringPreprocess on a made-up shader text whose blocks of eight lines each stand under
// an #if, with a dictionary that defines half of the names asked for. copyLines walks through the
// same text and appends each line unread, which shows how much of the time is mere copying. Both
// get the number of lines from their Arg, so the two must be changed together.
static constexpr int kDefineCount = 60;

static std::string makeSource(int lineCount)
{
    std::string source;
    for (int line = 0; line < lineCount; line++) {
        std::string name = "USE_FEATURE_" + std::to_string(line / 8 % (2 * kDefineCount));
        if (line % 8 == 0)
            source += "#if defined(" + name + ") && (" + name + " == 1)\n";
        else if (line % 8 == 7)
            source += "#endif\n";
        else if (line % 8 == 3)
            source += "    color.rgb += " + name + " * texture2D(u_map, v_texcoord0).rgb;\n";
        else
            source += "    vec3 light = normalize(u_lightPosition.xyz - _surface.position);\n";
    }
    return source;
}

static void preprocess(benchmark::State& state)
{
    auto source = HBStringCreate(makeSource(int(state.range(0))));
    auto defines = HBMutableDictionaryCreate();
    for (int i = 0; i < kDefineCount; i++)
        defines->set(HBStringCreate("USE_FEATURE_" + std::to_string(i)).get(), "1"_hb);
    for (auto _ : state) {
        auto output = HBMutableStringCreate();
        ZDRStringPreprocess(output, source, defines);
        benchmark::DoNotOptimize(output->utf8());
    }
}
// A multiple of 8, so that the last block gets its #endif.
BENCHMARK(preprocess)->Arg(3000);

static void copyLines(benchmark::State& state)
{
    std::string source = makeSource(int(state.range(0)));
    for (auto _ : state) {
        std::string output;
        const char* end = source.data() + source.size();
        for (const char* at = source.data(); at < end;) {
            // memchr would return null for a last line without a line break, but makeSource ends
            // every line with one.
            auto next = static_cast<const char*>(std::memchr(at, '\n', size_t(end - at))) + 1;
            output.append(at, next);
            at = next;
        }
        benchmark::DoNotOptimize(output.data());
    }
}
BENCHMARK(copyLines)->Arg(3000);

BENCHMARK_MAIN();
