// Positions from animations of 8 cubic keys each, beside the same splines in one array, evaluated
// in a plain loop.

#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Math/ZDRVector3.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <vector>

// Evaluates many cubic splines once per frame, through the engine's keyframes and through a plain
// struct. `valueOf`, `tangentOf` and `timeOf` are shared, so both sides get the same keys and
// sample the same times. Building the splines is left out of the timing, and each iteration moves
// on by one frame.
static constexpr int kKeyCount = 8;

static ZDRVector3 valueOf(int64_t spline, int key)
{
    return {std::sin(double(spline + key)), std::cos(double(spline * key)), double(key)};
}

static ZDRVector3 tangentOf(int64_t spline, int key)
{
    // Half the difference between the neighbouring keys. At the ends the missing neighbour is
    // replaced by the key itself, so the z tangent is 1 inside but 0.5 at keys 0 and 7.
    return (valueOf(spline, std::min(key + 1, kKeyCount - 1))
               - valueOf(spline, std::max(key - 1, 0)))
        * 0.5;
}

// Where each animation is, so that they are not all between the same keys.
static double timeOf(int64_t spline, int frame)
{
    // The remainder stays below 7, the time of the last key, so there is a key on both sides.
    // Spline 100 starts near 37 mod 7 = 2 and is near 3 after 60 frames.
    return std::fmod(double(spline) * 0.37 + frame / 60.0, kKeyCount - 1);
}

static void keyframes(benchmark::State& state)
{
    std::vector<HBRef<ZDRKeyframes>> splines;
    for (int64_t i = 0; i < state.range(0); i++) {
        auto controller = ZDRKeyframeControllerCreateWithCapacity(
            kKeyCount, kZDRBaseTypeVector3, false, false, false, true);
        ZDRKeyframeControllerSetDefaultInterpolationMode(
            controller, kZDRKeyframeInterpolationCubic);
        for (int key = 0; key < kKeyCount; key++) {
            ZDRVector3 value = valueOf(i, key), tangent = tangentOf(i, key);
            // One pair per axis, a 1 followed by the tangent's component. The same array is passed
            // for both tangent arguments of the key.
            double pairs[] = {1, tangent.x, 1, tangent.y, 1, tangent.z};
            ZDRKeyframeControllerSetKeyframeAtIndex(controller, key, &value,
                kZDRKeyframeInterpolationCubic, nullptr, pairs, pairs, key, 0, 0, 0);
        }
        // The loop evaluates these keyframes directly, without going through the controller.
        splines.push_back(ZDRKeyframeControllerCopyKeyframes(controller));
    }
    std::vector<ZDRVector3> positions(splines.size());
    int frame = 0;
    for (auto _ : state) {
        for (size_t i = 0; i < splines.size(); i++) {
            ZDRKeyframesEvaluate(
                splines[i], false, false, &positions[i], timeOf(int64_t(i), frame));
        }
        benchmark::DoNotOptimize(positions.data());
        frame++;
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

namespace {

struct Spline {
    double times[kKeyCount];
    struct {
        ZDRVector3 value, tangent;
    } keys[kKeyCount];

    ZDRVector3 at(double time) const
    {
        int i = 0;
        // Stops at the second last key at the latest, so `i + 1` is a valid index. A time of 2.5
        // ends with i = 2.
        while (i + 2 < kKeyCount && times[i + 1] <= time)
            i++;
        // Tangents are not scaled by the length of the interval, which is right here because
        // `plainLoop` sets the keys one unit apart.
        double t = (time - times[i]) / (times[i + 1] - times[i]), t2 = t * t, t3 = t2 * t;
        // Hermite weights: at t = 0 the result is key i and at t = 1 the next key. At t = 0.5 the
        // values weigh 0.5 each and the tangents 0.125 and -0.125.
        return keys[i].value * (2 * t3 - 3 * t2 + 1) + keys[i].tangent * (t3 - 2 * t2 + t)
            + keys[i + 1].value * (3 * t2 - 2 * t3) + keys[i + 1].tangent * (t3 - t2);
    }
};

} // namespace

static void plainLoop(benchmark::State& state)
{
    std::vector<Spline> splines(size_t(state.range(0)));
    for (size_t i = 0; i < splines.size(); i++) {
        for (int key = 0; key < kKeyCount; key++) {
            splines[i].times[key] = key;
            splines[i].keys[key] = {valueOf(int64_t(i), key), tangentOf(int64_t(i), key)};
        }
    }
    std::vector<ZDRVector3> positions(splines.size());
    int frame = 0;
    for (auto _ : state) {
        for (size_t i = 0; i < splines.size(); i++)
            positions[i] = splines[i].at(timeOf(int64_t(i), frame));
        // Makes the results count as used, so the evaluation cannot be optimized away.
        benchmark::DoNotOptimize(positions.data());
        frame++;
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(keyframes)->Arg(1000)->Arg(10000)->Arg(100000);
BENCHMARK(plainLoop)->Arg(1000)->Arg(10000)->Arg(100000);
BENCHMARK_MAIN();
