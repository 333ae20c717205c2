// Frames of 100 spheres with a shadow, or above a floor that reflects them, beside the same
// without. Both are timed in turn, by processor time; `ratio` is that of their least times.

#include "ZandorKit/Vorlane.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <cmath>
#include <ctime>
#include <epoxy/gl.h>

namespace {

// Draws one scene through two offscreen renderers that differ in a single effect, and tells how
// many times as much processor time the effect makes a frame take. A Contestant builds its own
// scene and renderer, and its two constructor arguments are all that sets it apart from its rival.
// Its `frame` draws once and keeps the least time so far; `compare` lets the two take turns, so
// that a change in the machine's load meets both, and divides the minima at the end.
struct Contestant {
    Contestant(bool castsShadow, double reflectivity)
    {
        auto sphere = VORSphere::sphereWithRadius(0.5);
        // Ten rows of ten: sphere 37 stands at x = 7 * 1.2 - 5.4 = 3 and z = 3 * -1.2 = -3.6. With
        // radius 0.5 at height 0.6 they hang just above the floor node at height 0.
        for (int i = 0; i < 100; i++)
            add(VORNode::nodeWithGeometry(sphere), {i % 10 * 1.2 - 5.4, 0.6, i / 10 * -1.2});
        auto floor = VORFloor::floor();
        floor->setReflectivity(reflectivity);
        add(VORNode::nodeWithGeometry(floor), {});
        auto light = VORLight::light();
        light->setType(VORLightTypeSpot);
        light->setCastsShadow(castsShadow);
        add(VORNode::node(), {0, 12, 12})->setLight(light);
        auto eye = add(VORNode::node(), {0, 4, 8});
        eye->setCamera(VORCamera::camera());
        eye->setRotation({1, 0, 0, -0.4});
        renderer->setScene(scene);
    }

    HBRef<VORNode> add(const HBRef<VORNode>& node, const VORVector3& place) const
    {
        node->setPosition(place);
        scene->rootNode()->addChildNode(node);
        return node;
    }

    // Of all threads: a software GL has many.
    static double processorTime()
    {
        timespec time;
        clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
        return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
    }

    void frame()
    {
        HGLContextLock lock(renderer->context().get());
        double start = processorTime();
        renderer->renderAtTime(1);
        // GL only queues its commands, so without this wait a part of the drawing would fall
        // outside the measured time.
        glFinish();
        least = std::min(least, processorTime() - start);
    }

    HBRef<VORScene> scene = VORScene::scene();
    HBRef<VORRenderer> renderer = VORRenderer::offscreenRendererWithSize({640, 360});
    // Any first frame is less than this. Slow early frames, which still set things up, drop out as
    // soon as a faster one comes.
    double least = INFINITY;
};

} // namespace

static void compare(benchmark::State& state, Contestant with, Contestant without)
{
    for (auto _ : state) {
        with.frame();
        without.frame();
    }
    state.counters["ratio"] = with.least / without.least;
}

static void shadow(benchmark::State& state)
{
    compare(state, {true, 0}, {false, 0});
}
BENCHMARK(shadow)->Unit(benchmark::kMillisecond)->Iterations(100);

static void reflection(benchmark::State& state)
{
    // Neither side casts a shadow here, so the floor's reflectivity is the only difference.
    compare(state, {false, 0.25}, {false, 0});
}
BENCHMARK(reflection)->Unit(benchmark::kMillisecond)->Iterations(100);

BENCHMARK_MAIN();
