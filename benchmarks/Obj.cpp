// Opening large Wavefront files, beside assimp, which triangulates and joins their corners, too.

#include "ProcessorTime.h"
#include "ZandorIO/ZDRSceneSource.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <assimp/Importer.hpp>
#include <assimp/postprocess.h>
#include <assimp/scene.h>
#include <benchmark/benchmark.h>

#include <cmath>
#include <filesystem>

// A hilly field of width × width quadrangles with normals and texture coordinates.
static std::string writeField(int width)
{
    std::string path = std::filesystem::temp_directory_path() / "vorlane-field.obj";
    std::FILE* file = std::fopen(path.c_str(), "w");
    for (int y = 0; y <= width; y++) {
        for (int x = 0; x <= width; x++) {
            // The height is sin(u) with u = x * 0.1, so its slope along x is cos(u) and the
            // upright normal is (-cos(u), 1, 0) divided by its length. At x = 0 the slope is 1,
            // the length 1.414 and the normal (-0.707, 0.707, 0).
            double slope = std::cos(x * 0.1), length = std::hypot(slope, 1);
            std::fprintf(file, "v %.6f %.6f %.6f\n", x * 0.1, std::sin(x * 0.1), y * 0.1);
            std::fprintf(file, "vn %.6f %.6f %.6f\n", -slope / length, 1 / length, 0.);
            std::fprintf(file, "vt %.6f %.6f\n", double(x) / width, double(y) / width);
        }
    }
    for (int y = 0; y < width; y++) {
        for (int x = 0; x < width; x++) {
            // OBJ counts from one, and a row holds width + 1 vertices. With a width of 260 the
            // first quadrangle is a = 1, b = 2, c = 263, d = 262, which goes round its edge.
            // Position, normal and texture coordinate were written together for each vertex, so
            // one number serves for all three.
            int a = y * (width + 1) + x + 1, b = a + 1, c = b + width + 1, d = c - 1;
            std::fprintf(file, "f %d/%d/%d %d/%d/%d %d/%d/%d %d/%d/%d\n", a, a, a, b, b, b, c, c, c,
                d, d, d);
        }
    }
    std::fclose(file);
    return path;
}

static void OpenField(benchmark::State& state)
{
    std::string path = writeField(int(state.range(0)));
    auto url = HBURLCreateWithFileSystemPath(path);
    Fastest ours, peer;
    for (auto _ : state) {
        double start = processorTime();
        // The source and the scene are temporaries that end with this condition, before the clock
        // is read again.
        if (!ZDRSceneSourceCreateSceneAtIndex(ZDRSceneSourceCreateWithURL(url).get(), 0, nullptr))
            return state.SkipWithError("no scene");
        ours.add(processorTime() - start);
        start = processorTime();
        Assimp::Importer importer;
        if (!importer.ReadFile(path, aiProcess_Triangulate | aiProcess_JoinIdenticalVertices))
            return state.SkipWithError(importer.GetErrorString());
        peer.add(processorTime() - start);
    }
    state.counters["MB"] = double(std::filesystem::file_size(path)) / 1e6;
    state.counters["ms"] = ours.time * 1000;
    // Both times are the least of the five rounds, so 60 ms for the peer and 30 ms for ours give
    // 2.
    state.counters["faster than assimp"] = peer.time / ours.time;
    std::filesystem::remove(path);
}
// The widths make 67,600 and 672,400 quadrangles.
BENCHMARK(OpenField)->Arg(260)->Arg(820)->Iterations(5)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
