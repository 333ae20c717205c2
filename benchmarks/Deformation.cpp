// Bent and blended meshes beside the plain loops that do the same sums.

#include "ZandorRuntime/Controllers/ZDRMeshBending.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <random>

static const int memoryIsKept =
    mallopt(M_MMAP_THRESHOLD, 1 << 30) + mallopt(M_TRIM_THRESHOLD, 1 << 30);

static std::vector<float> randomNumbers(int64_t count)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<float> numbers(-1, 1);
    std::vector<float> result(static_cast<size_t>(count));
    for (float& number : result)
        number = numbers(random);
    return result;
}

static HBRef<ZDRMesh> makeMesh(int64_t vertexCount, bool hasNormals)
{
    auto numbers = randomNumbers(vertexCount * 3);
    auto data = HBDataCreate(numbers.data(), vertexCount * 12);
    auto mesh = ZDRMeshCreate();
    for (auto semantic : {kZDRMeshSemanticVertex, kZDRMeshSemanticNormal}) {
        if (semantic == kZDRMeshSemanticNormal && !hasNormals)
            continue;
        auto source = ZDRMeshSourceCreate(data, semantic, vertexCount, 3, kHBNumberTypeFloat);
        ZDRMeshAddSource(mesh, source);
    }
    return mesh;
}

static HBRef<ZDRGeometry> geometryOf(const HBRef<ZDRMesh>& mesh)
{
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, mesh);
    return geometry;
}

// A million vertices, four of fifty joints each

static constexpr int64_t kVertices = 1000000;
static constexpr int kJoints = 50;

static HBRef<ZDRSkin> makeSkin(const HBRef<ZDRMesh>& mesh, int64_t vertexCount)
{
    auto skin = ZDRSkinCreateWith(geometryOf(mesh).get(), kJoints, vertexCount * 4);
    std::mt19937 random(2);
    for (int64_t i = 0; i < vertexCount * 4; i++) {
        skin->joints[size_t(i)] = int16_t(random() % kJoints);
        skin->weights[size_t(i)] = 0.25f;
    }
    for (int64_t i = 0; i <= vertexCount; i++)
        skin->starts[size_t(i)] = i * 4;
    return skin;
}

static std::vector<ZDRMatrix4x4> makeJoints()
{
    std::vector<ZDRMatrix4x4> joints(kJoints);
    for (int i = 0; i < kJoints; i++) {
        ZDRMatrix4x4MakeEulerRotation(&joints[size_t(i)], {0.1 * i, 0.2 * i, 0.3 * i});
        ZDRMatrix4x4Translate(&joints[size_t(i)], {1. * i, 2, 3});
    }
    return joints;
}

static void bend(benchmark::State& state)
{
    auto mesh = makeMesh(kVertices, true);
    auto skin = makeSkin(mesh, kVertices);
    auto bent = ZDRMeshCreateWorkingCopy(mesh);
    auto joints = makeJoints();
    ZDRMeshBending bending;
    for (auto _ : state)
        bending.bend(mesh, skin, joints, bent);
}
BENCHMARK(bend)->Unit(benchmark::kMillisecond);

static void bendInAPlainLoop(benchmark::State& state)
{
    typedef float Four __attribute__((vector_size(16)));
    auto numbers = randomNumbers(kVertices * 3);
    std::vector<float> positions(numbers.size()), normals(numbers.size());
    auto skin = makeSkin(makeMesh(kVertices, false), kVertices);
    std::vector<std::array<Four, 4>> joints;
    for (const ZDRMatrix4x4& m : makeJoints()) {
        auto& joint = joints.emplace_back();
        for (int row = 0; row < 4; row++) {
            joint[size_t(row)] =
                Four{float(m.m[row * 4]), float(m.m[row * 4 + 1]), float(m.m[row * 4 + 2]), 0};
        }
    }
    for (auto _ : state) {
        for (size_t v = 0; v < kVertices; v++) {
            Four x{}, y{}, z{}, t{};
            for (size_t i = v * 4; i < v * 4 + 4; i++) {
                const auto& joint = joints[size_t(skin->joints[i])];
                float weight = skin->weights[i];
                x += joint[0] * weight;
                y += joint[1] * weight;
                z += joint[2] * weight;
                t += joint[3] * weight;
            }
            const float* p = &numbers[v * 3];
            Four turned = x * p[0] + y * p[1] + z * p[2], moved = turned + t;
            Four square = turned * turned;
            turned /= std::sqrt(square[0] + square[1] + square[2]);
            for (int c = 0; c < 3; c++) {
                positions[v * 3 + size_t(c)] = moved[c];
                normals[v * 3 + size_t(c)] = turned[c];
            }
        }
        benchmark::DoNotOptimize(positions.data());
        benchmark::DoNotOptimize(normals.data());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(bendInAPlainLoop)->Unit(benchmark::kMillisecond);

// Fifty shapes of 100,000 vertices

static constexpr int kTargets = 50;
static constexpr int64_t kShapeVertices = 100000;

static void blend(benchmark::State& state)
{
    auto mesh = makeMesh(kShapeVertices, false);
    auto morphed = ZDRMeshCreateWorkingCopy(mesh);
    auto targets = HBMutableArrayCreate();
    for (int i = 0; i < kTargets; i++)
        targets->append(geometryOf(makeMesh(kShapeVertices, false)));
    auto morph = ZDRMorphCreate();
    ZDRMorphSetTargets(morph, targets);
    for (int i = 0; i < kTargets; i++)
        ZDRMorphSetWeightAtIndex(morph, i, 0.01f);
    for (auto _ : state)
        ZDRMorphUpdate(morph, mesh, morphed);
}
BENCHMARK(blend)->Unit(benchmark::kMillisecond);

static void blendInPasses(benchmark::State& state)
{
    std::vector<std::vector<float>> targets(kTargets, randomNumbers(kShapeVertices * 3));
    std::vector<float> out(kShapeVertices * 3);
    for (auto _ : state) {
        for (const auto& target : targets) {
            for (size_t i = 0; i < out.size(); i++)
                out[i] += 0.01f * target[i];
        }
        benchmark::DoNotOptimize(out.data());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(blendInPasses)->Unit(benchmark::kMillisecond);

// A hundred characters of fifty joints

static void moveCharacters(benchmark::State& state)
{
    auto mesh = makeMesh(1000, false);
    std::vector<HBRef<ZDRNode>> nodes, joints;
    for (int i = 0; i < 100; i++) {
        auto list = HBMutableArrayCreate();
        for (int k = 0; k < kJoints; k++) {
            joints.push_back(ZDRNodeCreate());
            list->append(joints.back());
        }
        auto skinner = ZDRSkinnerCreateWith(makeSkin(mesh, 1000).get());
        ZDRSkinnerSetJoints(skinner, list);
        nodes.push_back(ZDRNodeCreate());
        ZDRNodeSetGeometry(nodes.back(), geometryOf(mesh).get());
        ZDRNodeSetSkinner(nodes.back(), skinner);
        ZDRSkinnerUpdateCurrentMesh(skinner, nodes.back());
    }
    double x = 0;
    for (auto _ : state) {
        state.PauseTiming();
        x += 0.01;
        for (const auto& joint : joints) {
            ZDRTransformsSetPosition(joint->transforms, {x, 0, 0});
            ZDRNodeTransformDidChange(joint);
            ZDRNodeGetWorldMatrix(joint);
        }
        state.ResumeTiming();
        for (const auto& node : nodes)
            ZDRSkinnerUpdateCurrentMesh(ZDRNodeGetSkinner(node), node);
    }
}
BENCHMARK(moveCharacters)->Unit(benchmark::kMicrosecond);

static void multiplyMatrices(benchmark::State& state)
{
    std::vector<ZDRMatrix4x4> binds(100 * kJoints, makeJoints()[3]), worlds = binds, out = binds;
    ZDRMatrix4x4 toNode = makeJoints()[7];
    for (auto _ : state) {
        for (size_t i = 0; i < out.size(); i++) {
            ZDRMatrix4x4Mult(binds[i], worlds[i], &out[i]);
            ZDRMatrix4x4Mult(out[i], toNode, &out[i]);
            ZDRMatrix4x4Mult(kZDRMatrix4x4Identity, out[i], &out[i]);
        }
        benchmark::DoNotOptimize(out.data());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(multiplyMatrices)->Unit(benchmark::kMicrosecond);

BENCHMARK_MAIN();
