// Frames of 300 boxes with the line of statistics over them, beside the same without. Both are
// drawn in turn; `ratio` is that of their least times.

#include "ZandorKit/Vorlane.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <cmath>
#include <ctime>

// Of all threads: a software GL has many.
static double processorTime()
{
    timespec time;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}

static HBRef<VORScene> makeBoxes()
{
    auto scene = VORScene::scene();
    auto box = VORBox::boxWithWidth(0.5, 0.5, 0.5, 0);
    for (int i = 0; i < 300; i++) {
        auto node = VORNode::nodeWithGeometry(box);
        node->setPosition({i % 25 - 12.0, i / 25 - 5.5, 0});
        scene->rootNode()->addChildNode(node);
    }
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 0, 20});
    scene->rootNode()->addChildNode(eye);
    return scene;
}

static void drawStatistics(benchmark::State& state)
{
    static constexpr ZDRVector2 kSize{960, 400};
    HBRef<VORRenderer> renderers[2];
    for (int i = 0; i < 2; i++) {
        renderers[i] = VORRenderer::offscreenRendererWithSize(kSize);
        renderers[i]->setScene(makeBoxes());
        renderers[i]->setShowsStatistics(i == 1);
        renderers[i]->copySnapshotWithSize(kSize);
    }
    double least[2] = {INFINITY, INFINITY};
    for (auto _ : state) {
        for (int i = 0; i < 2; i++) {
            double start = processorTime();
            benchmark::DoNotOptimize(renderers[i]->copySnapshotWithSize(kSize));
            least[i] = std::min(least[i], processorTime() - start);
        }
    }
    state.counters["ratio"] = least[1] / least[0];
}
BENCHMARK(drawStatistics)->Iterations(200)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
