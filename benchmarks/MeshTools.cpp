// Normals, tangents, welding and strips of half a million triangles, beside assimp and
// meshoptimizer.

#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMeshNormals.h"
#include "ZandorRuntime/Utils/ZDRMeshWeld.h"
#include "ZandorRuntime/Utils/ZDRTriangleStrip.h"

#include <assimp/BaseImporter.h>
#include <assimp/Importer.hpp>
#include <assimp/importerdesc.h>
#include <assimp/postprocess.h>
#include <assimp/scene.h>
#include <benchmark/benchmark.h>
#include <meshoptimizer.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <random>

// Times mesh processing on a generated height field of 500,000 triangles. `makeIndexes` and
// `pointAt` define the field, and the engine's meshes, the assimp importer and the strip
// benchmarks are all built from them. Normals, tangents and welding are set against single assimp
// steps, strips against meshoptimizer. Counters for vertices and indexes show the size of the
// results beside the times.
static constexpr uint32_t kSide = 500; // squares along each side of a hilly field

static std::vector<uint32_t> makeIndexes(bool shuffled)
{
    std::vector<std::array<uint32_t, 3>> triangles;
    for (uint32_t y = 0; y < kSide; y++) {
        for (uint32_t x = 0; x < kSide; x++) {
            // Corners of one square; a row has 501 vertices, one more than the squares. For x = 0
            // and y = 1 they are 501, 502, 1002 and 1003.
            uint32_t a = y * (kSide + 1) + x, b = a + 1, c = b + kSide, d = c + 1;
            // Both triangles share the diagonal from a to d and wind the same way, so their
            // normals agree.
            triangles.push_back({a, b, d});
            triangles.push_back({a, d, c});
        }
    }
    // Whole triangles are shuffled, which keeps their winding but puts neighbours far apart in the
    // list.
    if (shuffled)
        std::shuffle(triangles.begin(), triangles.end(), std::mt19937(1));
    // The arrays lie one after another without gaps, so they can be read as one flat run of
    // indexes.
    auto first = triangles.front().data();
    return {first, first + triangles.size() * 3};
}

struct Point {
    float x, y, z;
};

static Point pointAt(uint32_t vertex)
{
    // Undoes the numbering of `makeIndexes`: vertex 1003 is at x = 1, y = 2.
    auto x = float(vertex % (kSide + 1)), y = float(vertex / (kSide + 1));
    return {x, y, std::sin(x * 0.1f) * std::cos(y * 0.1f) * 5};
}

static HBRef<ZDRMeshSource> makeSource(
    ZDRMeshSourceSemantic semantic, int64_t components, const std::vector<float>& numbers)
{
    auto data = HBDataCreate(numbers.data(), int64_t(numbers.size() * sizeof(float)));
    return ZDRMeshSourceCreate(
        data, semantic, int64_t(numbers.size()) / components, components, kHBNumberTypeFloat);
}

// Every triangle with three vertices of its own.
static HBRef<ZDRMesh> makeUnindexedMesh()
{
    std::vector<float> positions, coordinates;
    std::vector<uint32_t> indexes;
    // Visits 1,500,000 corners. Those at the same grid point get equal positions and coordinates,
    // so welding can bring them down to 501 x 501 = 251,001 vertices.
    for (uint32_t vertex : makeIndexes(false)) {
        auto [x, y, z] = pointAt(vertex);
        positions.insert(positions.end(), {x, y, z});
        coordinates.insert(coordinates.end(), {x / kSide, y / kSide});
        // Numbers the corners 0, 1, 2 and so on, as no vertex is shared yet.
        indexes.push_back(uint32_t(indexes.size()));
    }
    auto mesh = ZDRMeshCreate();
    ZDRMeshAddSource(mesh, makeSource(kZDRMeshSemanticVertex, 3, positions).get());
    ZDRMeshAddSource(mesh, makeSource(kZDRMeshSemanticTexcoord, 2, coordinates).get());
    ZDRMeshAppendElement(
        mesh, ZDRMeshElementCreateWithIndexes(kZDRMeshElementTriangles, indexes, 4).get());
    return mesh;
}

static HBRef<ZDRMesh> makeWeldedMesh()
{
    auto mesh = makeUnindexedMesh();
    ZDRMeshWeldVertices(mesh);
    return mesh;
}

static void weld(benchmark::State& state)
{
    auto mesh = makeUnindexedMesh();
    int64_t count = 0;
    for (auto _ : state) {
        // Welding changes the mesh, so each pass needs an unwelded copy. The time of copying is
        // part of the result.
        auto copy = ZDRMeshCreateCopy(mesh);
        ZDRMeshWeldVertices(copy);
        count = ZDRMeshSourceGetCount(ZDRMeshGetVertices(copy));
    }
    state.counters["vertices"] = double(count);
}

static void makeNormals(benchmark::State& state)
{
    auto mesh = makeWeldedMesh();
    for (auto _ : state)
        benchmark::DoNotOptimize(ZDRCreateNormalsWithMesh(mesh));
}

static void makeTangents(benchmark::State& state)
{
    auto mesh = makeWeldedMesh();
    // The tangents are computed from normals, which the mesh does not have until they are added
    // here.
    ZDRMeshAddSource(mesh, ZDRCreateNormalsWithMesh(mesh).get());
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            ZDRCreateTexTangentWithGeometry(mesh, ZDRMeshGetVertices(mesh), ZDRMeshGetNormals(mesh),
                ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, 0)));
    }
}

namespace {

// Hands assimp the same triangles.
class FieldImporter : public Assimp::BaseImporter {
public:
    bool CanRead(const std::string&, Assimp::IOSystem*, bool) const override { return true; }

protected:
    const aiImporterDesc* GetInfo() const override
    {
        // The last string is the file extension, the same one that `processPeer` gives as its
        // hint.
        static const aiImporterDesc info{"field", "", "", "", 0, 0, 0, 0, 0, "field"};
        return &info;
    }

    // Ignores the file and fills the scene directly. Assimp frees the scene with `delete` and
    // `delete[]`, so everything handed over has to be allocated with the matching `new`.
    void InternReadFile(const std::string&, aiScene* scene, Assimp::IOSystem*) override
    {
        auto indexes = makeIndexes(false);
        auto mesh = new aiMesh;
        mesh->mPrimitiveTypes = aiPrimitiveType_TRIANGLE;
        mesh->mNumVertices = unsigned(indexes.size());
        mesh->mVertices = new aiVector3D[indexes.size()];
        mesh->mTextureCoords[0] = new aiVector3D[indexes.size()];
        mesh->mNumUVComponents[0] = 2;
        mesh->mNumFaces = unsigned(indexes.size() / 3);
        mesh->mFaces = new aiFace[mesh->mNumFaces];
        for (unsigned i = 0; i < indexes.size(); i++) {
            auto [x, y, z] = pointAt(indexes[i]);
            mesh->mVertices[i] = {x, y, z};
            mesh->mTextureCoords[0][i] = {x / kSide, y / kSide, 0};
            // Each third corner starts a face, made of itself and the next two.
            if (i % 3)
                continue;
            mesh->mFaces[i / 3].mNumIndices = 3;
            mesh->mFaces[i / 3].mIndices = new unsigned[3]{i, i + 1, i + 2};
        }
        // A new mesh refers to material 0, so there must be one even though it is empty.
        scene->mNumMeshes = scene->mNumMaterials = 1;
        scene->mMeshes = new aiMesh* [1] { mesh };
        scene->mMaterials = new aiMaterial* [1] { new aiMaterial };
        scene->mRootNode = new aiNode;
        scene->mRootNode->mNumMeshes = 1;
        scene->mRootNode->mMeshes = new unsigned[1]{0};
    }
};

} // namespace

// One step of assimp, after those that it needs.
static void processPeer(benchmark::State& state, unsigned before, unsigned step)
{
    for (auto _ : state) {
        // The importer owns the scene and the step alters it, so every iteration starts with a new
        // one.
        Assimp::Importer importer;
        // The importer takes ownership of the loader and deletes it.
        importer.RegisterLoader(new FieldImporter);
        // The single byte is a placeholder for the loader, which reads nothing. The steps in
        // `before` run here, outside the timed span.
        if (!importer.ReadFileFromMemory("", 1, before, "field"))
            return state.SkipWithError(importer.GetErrorString());
        auto start = std::chrono::steady_clock::now();
        const aiScene* scene = importer.ApplyPostProcessing(step);
        std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
        // Counts only with `UseManualTime`, which the registrations below therefore set; otherwise
        // the import would be measured too.
        state.SetIterationTime(time.count());
        state.counters["vertices"] = scene->mMeshes[0]->mNumVertices;
    }
}

static void makeStrip(benchmark::State& state)
{
    // The benchmark's argument, 0 or 1, becomes the `shuffled` flag.
    auto element =
        ZDRMeshElementCreateWithIndexes(kZDRMeshElementTriangles, makeIndexes(state.range(0)), 4);
    int64_t length = 0;
    for (auto _ : state)
        length = ZDRMeshElementGetIndexCount(ZDRMeshElementCreateTriangleStrip(element).get());
    state.counters["indexes"] = double(length);
}

static void makeStripPeer(benchmark::State& state)
{
    auto indexes = makeIndexes(state.range(0));
    size_t vertexCount = (kSide + 1) * (kSide + 1), length = 0;
    for (auto _ : state) {
        // Both buffers are allocated inside the loop, so the cost of making room for the result is
        // counted.
        std::vector<uint32_t> ordered(indexes.size());
        // Room for the longest possible strip, as the real length is known only afterwards.
        std::vector<uint32_t> strip(meshopt_stripifyBound(indexes.size()));
        // Reorders the triangles to suit strips first; `meshopt_stripify` depends on a good order
        // for a short result.
        meshopt_optimizeVertexCacheStrip(
            ordered.data(), indexes.data(), indexes.size(), vertexCount);
        // A restart index of 0 means that separate strips are joined by degenerate triangles,
        // whose indexes are part of `length`.
        length = meshopt_stripify(strip.data(), ordered.data(), ordered.size(), vertexCount, 0);
        benchmark::DoNotOptimize(strip.data());
    }
    state.counters["indexes"] = double(length);
}

BENCHMARK(makeNormals)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(processPeer, normals, 0, aiProcess_GenSmoothNormals)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();
BENCHMARK(makeTangents)->Unit(benchmark::kMillisecond);
// Assimp needs normals to compute tangents, so they are made in the untimed part.
BENCHMARK_CAPTURE(processPeer, tangents, aiProcess_GenSmoothNormals, aiProcess_CalcTangentSpace)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();
BENCHMARK(weld)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(processPeer, welding, 0, aiProcess_JoinIdenticalVertices)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();
BENCHMARK(makeStrip)->Arg(0)->Arg(1)->ArgName("shuffled")->Unit(benchmark::kMillisecond);
BENCHMARK(makeStripPeer)->Arg(0)->Arg(1)->ArgName("shuffled")->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
