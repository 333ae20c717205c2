// Ready-made shapes beside plain loops that fill as much memory, and beside meshes that are made of
// ready arrays.

#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Primitives/ZDRPrimitiveMeshes.h"

#include <benchmark/benchmark.h>
#include <malloc.h>

// Both get their memory back at once: fresh pages would take longer than the work.
static const int memoryIsKept =
    mallopt(M_MMAP_THRESHOLD, 1 << 30) + mallopt(M_TRIM_THRESHOLD, 1 << 30);

static constexpr int64_t kSegments = 1000;

static void fineSphere(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(
            ZDRMeshCreateSphere(kZDRMeshElementTriangles, kSegments, 3, 1, 1).get());
}
BENCHMARK(fineSphere)->Unit(benchmark::kMillisecond);

static void plainLoop(benchmark::State& state)
{
    // A grid of 1000 × 1000 segments has 1001 × 1001 = 1,002,001 vertices, because the seam and
    // the poles are not shared. Of its 1000 rows the two at the poles have one triangle per
    // segment instead of two, which leaves 1000 * 999 * 2 triangles, or 5,994,000 indices.
    constexpr size_t vertices = (kSegments + 1) * (kSegments + 1);
    constexpr size_t indices = kSegments * (kSegments - 1) * 6;
    for (auto _ : state) {
        // Eight floats per vertex are room for a position, a normal and a pair of texture
        // coordinates: about 32 MB, with another 24 MB of indices.
        auto floats = static_cast<float*>(std::malloc(vertices * 8 * sizeof(float)));
        auto numbers = static_cast<uint32_t*>(std::malloc(indices * sizeof(uint32_t)));
        for (size_t i = 0; i < vertices * 8; i++)
            floats[i] = float(i);
        for (size_t i = 0; i < indices; i++)
            numbers[i] = uint32_t(i);
        benchmark::DoNotOptimize(floats);
        benchmark::DoNotOptimize(numbers);
        // Together with the two lines above, this makes the compiler carry out the writes. Without
        // it the loops could vanish, as the memory is freed unread.
        benchmark::ClobberMemory();
        std::free(floats);
        std::free(numbers);
    }
}
BENCHMARK(plainLoop)->Unit(benchmark::kMillisecond);

static constexpr int64_t kBoxes = 10000;

// Times what it takes to give all boxes another width and then have their new meshes at hand. The
// runtime geometries are fetched beforehand, so that the timed loop asks them directly.
static void newWidths(benchmark::State& state)
{
    std::vector<HBRef<VORBox>> boxes;
    std::vector<HBRef<ZDRGeometry>> geometries;
    for (int64_t i = 0; i < kBoxes; i++) {
        boxes.push_back(VORBox::boxWithWidth(1, 1, 1, 0));
        geometries.push_back(boxes.back()->geometryRef());
    }
    double width = 1;
    for (auto _ : state) {
        for (const auto& box : boxes)
            box->setWidth(width += 0.001);
        // Has to come before the meshes are asked for, so that they are asked of geometries that
        // know their new widths.
        VORTransaction::flush();
        for (const auto& geometry : geometries)
            benchmark::DoNotOptimize(ZDRGeometryGetMesh(geometry));
    }
}
BENCHMARK(newWidths)->Unit(benchmark::kMillisecond);

static void meshesOfReadyArrays(benchmark::State& state)
{
    std::vector<HBRef<ZDRGeometry>> geometries;
    for (int64_t i = 0; i < kBoxes; i++)
        geometries.push_back(ZDRGeometryCreate());
    // The contents do not matter here, only the sizes: 24 vertices, four for each side of a box.
    // Texture coordinates take two floats each and so use just the first 48 of the 72.
    const float numbers[24 * 3] = {};
    const uint16_t indexes[36] = {};
    auto source = [&](ZDRMeshSourceSemantic semantic, int64_t length) {
        auto data = HBDataCreate(numbers, 24 * length * int64_t(sizeof(float)));
        return ZDRMeshSourceCreate(data, semantic, 24, length, kHBNumberTypeFloat);
    };
    for (auto _ : state) {
        for (const auto& geometry : geometries) {
            auto positions = source(kZDRMeshSemanticVertex, 3);
            auto normals = source(kZDRMeshSemanticNormal, 3);
            auto coordinates = source(kZDRMeshSemanticTexcoord, 2);
            auto element = ZDRMeshElementCreate();
            // Has to agree with the indexes: 12 triangles of three corners are the 36 numbers, at
            // the two bytes each that are passed below.
            element->count = 12;
            auto data = HBDataCreate(indexes, sizeof indexes);
            ZDRMeshElementSetIndexes(element, data, 2);
            auto sources = HBArrayCreate({positions.get(), normals.get(), coordinates.get()});
            auto elements = HBArrayCreate({element.get()});
            auto mesh = ZDRMeshCreateWithMeshSourcesAndMeshElements(sources, elements);
            ZDRGeometrySetMesh(geometry, mesh);
        }
    }
}
BENCHMARK(meshesOfReadyArrays)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
