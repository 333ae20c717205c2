// One ray against 100 nodes of 10,000 triangles each, all of whose boxes it meets, beside a plain
// loop over the same triangles.

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Math/ZDRIntersection.h"
#include "ZandorRuntime/Primitives/ZDRPlaneMesh.h"
#include "ZandorRuntime/Utils/ZDRHitTest.h"

#include <benchmark/benchmark.h>

static constexpr int kNodes = 100;
// Runs straight along z from 1 to -100. The planes lie at z = 0 down to -99, so it passes through
// all of them; the end depends on kNodes to keep that true when the count changes.
static constexpr ZDRSegment3 kSegment = {{0.123, 0.234, 1}, {0.123, 0.234, -kNodes}};

// Planes behind each other.
static HBRef<ZDRNode> makeNodes()
{
    auto root = ZDRNodeCreate();
    for (int i = 0; i < kNodes; i++) {
        auto geometry = ZDRGeometryCreate();
        auto node = ZDRNodeCreate();
        ZDRGeometrySetMesh(
            geometry, ZDRMeshCreatePlane(kZDRMeshElementTriangles, 100, 50, 1, 2, 2, 0).get());
        ZDRNodeSetGeometry(node, geometry);
        ZDRTransformsSetPosition(ZDRNodeGetTransform(node), {0, 0, double(-i)});
        ZDRNodeAddChildNode(root, node);
    }
    return root;
}

static void pick(benchmark::State& state)
{
    auto root = makeNodes();
    // With culling off, the result does not depend on which side of a plane faces the start of the
    // segment.
    auto options = HBDictionaryCreate({{kZDRHitTestBackFaceCulling, kHBFalse}});
    int64_t hits = 0;
    // Assigned, not added up, so the counter shows the hits of one pick however many rounds are
    // run.
    for (auto _ : state)
        hits = ZDRNodeCreateHitTestResultsWithSegment(root, kSegment, options)->count();
    state.counters["hits"] = double(hits);
    // 100 nodes of 10,000 triangles are 1,000,000 items a round. The 10,000 has to follow the
    // arguments of the plane in makeNodes(), while loopOverTriangles() counts its real list.
    state.SetItemsProcessed(state.iterations() * kNodes * 10000);
}

// Flattens the nodes below the root into one list of triangles in world space, where the segment
// is given too. It reads just the first element of each mesh and expects each node it meets to
// have a geometry with a mesh, as those from makeNodes() do.
static std::vector<ZDRTriangle3> listTriangles(ZDRNode* root)
{
    std::vector<ZDRTriangle3> triangles;
    ZDRNodeApplyChildren(root, [&](ZDRNode* node) {
        ZDRMesh* mesh = ZDRGeometryGetMesh(node->geometry);
        ZDRVertexReader vertices(ZDRMeshGetVertices(mesh));
        auto place = [&](uint32_t vertex) {
            ZDRVector3 point;
            ZDRVector3MultMatrix4x4(vertices.vector3(vertex), ZDRNodeGetWorldMatrix(node), &point);
            return point;
        };
        ZDRIndexReader(ZDRMeshGetElementAtIndex(mesh, 0), vertices.count())
            .forEachTriangle([&](int64_t, uint32_t a, uint32_t b, uint32_t c) {
                triangles.push_back({{place(a), place(b), place(c)}});
            });
    });
    return triangles;
}

static void loopOverTriangles(benchmark::State& state)
{
    // The nodes may end with this statement, since the list holds the corner points themselves.
    auto triangles = listTriangles(makeNodes().get());
    ZDRRay3 ray;
    ZDRRay3MakeWithSegment(&ray, kSegment);
    // Keeps the compiler from working with the constant values of kSegment inside the loop.
    benchmark::DoNotOptimize(ray);
    int64_t hits = 0;
    for (auto _ : state) {
        // Starts anew in each round, so that the counter can be compared with that of pick().
        hits = 0;
        for (const ZDRTriangle3& triangle : triangles) {
            ZDRVector3 point;
            hits += ZDRIntersectionRay3Triangle3(ray, triangle, &point);
            // Makes the point count as used, so that its calculation is not dropped.
            benchmark::DoNotOptimize(point);
        }
    }
    state.counters["hits"] = double(hits);
    state.SetItemsProcessed(state.iterations() * int64_t(triangles.size()));
}

BENCHMARK(pick)->Unit(benchmark::kMillisecond);
BENCHMARK(loopOverTriangles)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
