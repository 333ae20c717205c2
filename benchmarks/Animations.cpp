/*
 * Measures what animated nodes cost per frame and on removal, with a hand-written spline
 * evaluation beside them for scale. AnimatedScene builds a flat tree and steps it by sixtieths of
 * a second, and moveNodes gives each of its nodes a repeating cubic animation made from a Spline.
 * pointOf reads Splines of the same seeds directly, so playKeyframes and evaluateSplinesInAnArray
 * work on the same key data. playKeyframes adds the animations first, then moves the scene's time
 * to the present, then takes frames.
 */
#include "Host/Base/HBClock.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <benchmark/benchmark.h>

#include <cmath>

// Sizes the arrays of Spline and the controller's capacity. pointOf needs at least two keys, as it
// reads a segment's both ends.
static constexpr int kKeyCount = 8;

namespace {

// Frames of a scene, as far as animations go.
struct AnimatedScene {
    HBRef<ZDRScene> scene = ZDRSceneCreate();
    HBRef<ZDRNode> root = ZDRNodeCreate();
    std::vector<HBRef<ZDRNode>> nodes;
    double time = 0;

    explicit AnimatedScene(int64_t nodeCount)
    {
        ZDRSceneSetRootNode(scene, root);
        HBRef<ZDRNode> previous;
        // Each node goes in behind the one before it, so the children of the root have the same
        // order as `nodes`. Only the first has no predecessor and is added to the root directly.
        for (int64_t i = 0; i < nodeCount; i++) {
            auto node = ZDRNodeCreate();
            if (previous)
                ZDRNodeInsertChildNodeAfterChild(root, node, previous);
            else
                ZDRNodeAddChildNode(root, node);
            previous = node;
            nodes.push_back(node);
        }
    }

    void frame()
    {
        // Time advances before anything is applied, so the first frame after a start at 0 shows
        // 1/60 s. The storage is prepared before the animations are applied, and callbacks come
        // last.
        time += 1.0 / 60;
        ZDRAnimationManager* manager = ZDRSceneGetAnimationManager(scene);
        ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
        ZDRAnimationManagerApply(manager, time, time);
        ZDRAnimationManagerTriggerCallbacks(manager);
    }
};

// A spline through 8 points, which differ from one to the next.
struct Spline {
    double times[kKeyCount];
    struct Key {
        ZDRVector3 value, tangent;
    } keys[kKeyCount];

    explicit Spline(int64_t seed)
    {
        for (int i = 0; i < kKeyCount; i++) {
            // The seed shifts all keys by up to 0.4 s: seed 3 gives 0.3, 1.3 and so on up to 7.3.
            // Times repeat every 5 seeds and the y values every 7.
            times[i] = i + 0.1 * double(seed % 5);
            keys[i] = {{double(i * i), double(seed % 7), 1.0 / (i + 1)}, {1, double(i), 0.5}};
        }
    }
};

} // namespace

static HBRef<ZDRAnimation> createAnimation(const Spline& spline)
{
    auto controller = ZDRKeyframeControllerCreateWithCapacity(
        kKeyCount, kZDRBaseTypeVector3, false, false, false, true);
    ZDRKeyframeControllerSetDefaultInterpolationMode(controller, kZDRKeyframeInterpolationCubic);
    for (int i = 0; i < kKeyCount; i++) {
        const Spline::Key& key = spline.keys[i];
        // The array holds a pair for each component, a zero and then the slope. It is passed
        // twice, so a key has the same tangent on both of its sides.
        double tangent[] = {0, key.tangent.x, 0, key.tangent.y, 0, key.tangent.z};
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, i, &key.value,
            kZDRKeyframeInterpolationCubic, nullptr, tangent, tangent, spline.times[i], 0, 0, 0);
    }
    auto animation = ZDRKeyframedAnimationCreate();
    ZDRKeyframedAnimationSetController(animation, controller);
    // Repeats without end, so that no animation runs out however many frames the benchmark takes.
    ZDRAnimationSetRepeatCount(animation, kZDRForever);
    return animation;
}

static void moveNodes(const AnimatedScene& scene)
{
    // The path is parsed once and given to all channels. The animations, by contrast, are made one
    // by one, with the node's index as the seed.
    auto path = ZDRCreatePathComponentsFromString("translation"_hb);
    for (size_t i = 0; i < scene.nodes.size(); i++) {
        auto animation = createAnimation(Spline(int64_t(i)));
        auto channel = ZDRAnimationChannelCreate();
        ZDRAnimationChannelSetAnimation(channel, animation);
        ZDRAnimationChannelSetTargetPath(channel, path);
        ZDREntityAddAnimationForKey(scene.nodes[i], animation, channel, "key"_hb);
    }
}

static void playKeyframes(benchmark::State& state)
{
    AnimatedScene scene(state.range(0));
    moveNodes(scene);
    scene.time = HBClockNow(); // all have started
    // One frame passes outside the timed loop, so the work of a first frame is not counted.
    scene.frame();
    for (auto _ : state)
        scene.frame();
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(playKeyframes)->Arg(1'000)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMicrosecond);

// Cubic Hermite interpolation in the segment around `time`, which wraps at the last key. With seed
// 0 and time 2.5, i is 2 and t is 0.5, the weights are 0.5, 0.125, 0.5 and -0.125, and x is 2 +
// 0.125 + 4.5 - 0.125 = 6.5.
static ZDRVector3 pointOf(const Spline& spline, double time)
{
    time = std::fmod(time, spline.times[kKeyCount - 1]);
    int i = 0;
    // Stops at the last segment at the latest, so that keys[i + 1] exists.
    while (i < kKeyCount - 2 && spline.times[i + 1] <= time)
        i++;
    const Spline::Key& from = spline.keys[i];
    const Spline::Key& to = spline.keys[i + 1];
    double t = (time - spline.times[i]) / (spline.times[i + 1] - spline.times[i]);
    double t2 = t * t, t3 = t2 * t;
    auto point = [&](double ZDRVector3::*c) {
        return (2 * t3 - 3 * t2 + 1) * from.value.*c + (t3 - 2 * t2 + t) * from.tangent.*c
            + (3 * t2 - 2 * t3) * to.value.*c + (t3 - t2) * to.tangent.*c;
    };
    return {point(&ZDRVector3::x), point(&ZDRVector3::y), point(&ZDRVector3::z)};
}

static void evaluateSplinesInAnArray(benchmark::State& state)
{
    std::vector<Spline> splines;
    for (int64_t i = 0; i < state.range(0); i++)
        splines.emplace_back(i);
    std::vector<ZDRVector3> points(splines.size());
    double time = 0;
    for (auto _ : state) {
        time += 1.0 / 60;
        for (size_t i = 0; i < splines.size(); i++)
            points[i] = pointOf(splines[i], time);
        // The points are not read by anything, so these two calls keep the compiler from dropping
        // the sums.
        benchmark::DoNotOptimize(points.data());
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(evaluateSplinesInAnArray)
    ->Arg(1'000)
    ->Arg(10'000)
    ->Arg(100'000)
    ->Unit(benchmark::kMicrosecond);

// All have got another way since the last frame.
static void removeMovingNodes(benchmark::State& state)
{
    for (auto _ : state) {
        state.PauseTiming();
        AnimatedScene scene(state.range(0));
        moveNodes(scene);
        moveNodes(scene);
        state.ResumeTiming();
        // Last child first, the reverse of the order in which they were added. The scene itself is
        // destroyed at the end of the body, after timing has resumed, so that counts as well.
        for (auto node = scene.nodes.rbegin(); node != scene.nodes.rend(); ++node)
            ZDRNodeRemoveFromParentNode(*node);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(removeMovingNodes)->Arg(1'000)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMicrosecond);

static void leaveNodesAlone(benchmark::State& state)
{
    AnimatedScene scene(state.range(0));
    for (auto _ : state)
        scene.frame();
}
// Without nodes and with 100,000 that have no animation: the difference is what idle nodes add to
// a frame.
BENCHMARK(leaveNodesAlone)->Arg(0)->Arg(100'000);

BENCHMARK_MAIN();
