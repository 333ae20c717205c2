// Saving scenes as COLLADA documents, beside assimp.

#include "ProcessorTime.h"
#include "ZandorKit/Vorlane.h"

#include <assimp/Exporter.hpp>
#include <assimp/scene.h>
#include <benchmark/benchmark.h>

#include <cmath>
#include <filesystem>

// The name is the same in each run, so iterations write over the same file, and the benchmark that
// asked for it removes it after its loop.
static HBRef<HBURL> destination(const char* name)
{
    return HBURLCreateWithFileSystemPath((std::filesystem::temp_directory_path() / name).string());
}

static bool isWritten(const HBRef<VORScene>& scene, const HBRef<HBURL>& url)
{
    return scene->writeToURL(url, nullptr, nullptr);
}

// A hilly field with a triangle for each vertex but the last.
struct Field {
    std::vector<VORVector3> positions, normals;
    std::vector<uint32_t> indexes;

    Field(uint32_t width, uint32_t height)
    {
        for (uint32_t y = 0; y < height; y++) {
            for (uint32_t x = 0; x < width; x++) {
                // The surface is y = sin(x) in these coordinates, and its slope is the cosine. The
                // normal is therefore (-slope, 1, 0), divided by its length.
                double slope = std::cos(x * 0.1), length = std::hypot(slope, 1);
                positions.push_back({x * 0.1, std::sin(x * 0.1), y * 0.1});
                normals.push_back({-slope / length, 1 / length, 0});
            }
        }
        for (uint32_t i = 0; i < width * height; i++) {
            // Keeps first + width inside the field. With 1000 × 500 vertices the limit is 498,999,
            // whose third corner is 499,999, the last vertex. All later triangles repeat that one,
            // which keeps their number equal to that of the vertices. The height has to be at
            // least 2, as the limit would wrap around below zero otherwise.
            uint32_t first = std::min(i, width * (height - 1) - 1);
            indexes.insert(indexes.end(), {first, first + 1, first + width});
        }
    }
};

static HBRef<VORScene> makeScene(const Field& field)
{
    auto count = int64_t(field.positions.size());
    // The size in bytes, four for each 32-bit index. The 4 at the end of the element's arguments
    // has to agree with it.
    auto indexes = HBDataCreate(field.indexes.data(), int64_t(4 * field.indexes.size()));
    auto geometry = VORGeometry::geometryWithSources(
        {VORGeometrySource::geometrySourceWithVertices(field.positions.data(), count),
            VORGeometrySource::geometrySourceWithNormals(field.normals.data(), count)},
        {VORGeometryElement::geometryElementWithData(
            indexes, VORGeometryPrimitiveTypeTriangles, int64_t(field.indexes.size() / 3), 4)});
    geometry->setFirstMaterial(VORMaterial::material());
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(geometry));
    return scene;
}

// Takes what it is given.
static std::unique_ptr<aiScene> makePeerScene(const Field& field)
{
    auto scene = std::make_unique<aiScene>();
    // The assignment in the brackets sets the count and the array's size together. aiScene deletes
    // its materials, meshes and nodes in its destructor, so all of them must come from new and
    // must not be owned elsewhere.
    scene->mMaterials = new aiMaterial* [scene->mNumMaterials = 1] { new aiMaterial };
    auto mesh = new aiMesh;
    scene->mMeshes = new aiMesh* [scene->mNumMeshes = 1] { mesh };
    mesh->mPrimitiveTypes = aiPrimitiveType_TRIANGLE;
    mesh->mNumVertices = unsigned(field.positions.size());
    mesh->mVertices = new aiVector3D[mesh->mNumVertices];
    mesh->mNormals = new aiVector3D[mesh->mNumVertices];
    // The same vertices as in makeScene, but narrowed from double to float, which is what assimp's
    // vectors hold here.
    for (size_t i = 0; i < field.positions.size(); i++) {
        auto &a = field.positions[i], &b = field.normals[i];
        mesh->mVertices[i] = {float(a.x), float(a.y), float(a.z)};
        mesh->mNormals[i] = {float(b.x), float(b.y), float(b.z)};
    }
    mesh->mNumFaces = unsigned(field.indexes.size() / 3);
    mesh->mFaces = new aiFace[mesh->mNumFaces];
    for (size_t i = 0; i < mesh->mNumFaces; i++) {
        mesh->mFaces[i].mNumIndices = 3;
        mesh->mFaces[i].mIndices = new unsigned[3]{
            field.indexes[3 * i], field.indexes[3 * i + 1], field.indexes[3 * i + 2]};
    }
    scene->mRootNode = new aiNode("root");
    // The 0 is an index into the scene's meshes, not a pointer.
    scene->mRootNode->mMeshes = new unsigned[scene->mRootNode->mNumMeshes = 1]{0};
    return scene;
}

static void WriteTriangles(benchmark::State& state)
{
    Field field(1000, 500);
    auto scene = makeScene(field);
    auto peerScene = makePeerScene(field);
    // Two files, so that neither writer touches what the other has written.
    auto url = destination("vorlane-field.dae");
    auto peerPath = destination("assimp-field.dae")->copyFileSystemPath();
    Fastest ours, peer;
    for (auto _ : state) {
        double start = processorTime();
        if (!isWritten(scene, url))
            return state.SkipWithError("not written");
        ours.add(processorTime() - start);
        start = processorTime();
        // The exporter is made within the timed part, so its construction counts for assimp.
        Assimp::Exporter exporter;
        // Export returns zero for success, so any other value leads to the error.
        if (exporter.Export(peerScene.get(), "collada", std::string(peerPath->text())))
            return state.SkipWithError(exporter.GetErrorString());
        peer.add(processorTime() - start);
    }
    state.counters["ms"] = ours.time * 1000;
    // The peer's time is on top, so 2 means that assimp takes twice as long.
    state.counters["faster than assimp"] = peer.time / ours.time;
    for (const auto& path : {url->copyFileSystemPath(), peerPath})
        std::filesystem::remove(path->text());
}
BENCHMARK(WriteTriangles)->Iterations(5)->Unit(benchmark::kMillisecond);

// Ten times as many should take ten times as long.
static void WriteNodes(benchmark::State& state)
{
    auto url = destination("vorlane-nodes.dae");
    auto makeNodes = [](int count) {
        auto scene = VORScene::scene();
        // Each step makes a group and nine children, ten nodes in all, so 10,000 means 1000
        // groups. The count should be a multiple of ten. The root is not included.
        for (int i = 0; i < count; i += 10) {
            auto group = VORNode::node();
            for (int k = 1; k < 10; k++) {
                auto node = VORNode::node();
                node->setName("node"_hb);
                node->setPosition({double(i), double(k), 0});
                group->addChildNode(node);
            }
            scene->rootNode()->addChildNode(group);
        }
        return scene;
    };
    auto few = makeNodes(10'000), many = makeNodes(100'000);
    Fastest brief, full;
    for (auto _ : state) {
        double start = processorTime();
        // The result is kept and tested after the second file, so that the test stays out of the
        // first measurement.
        bool isWhole = isWritten(few, url);
        brief.add(processorTime() - start);
        start = processorTime();
        if (!isWritten(many, url) || !isWhole)
            return state.SkipWithError("not written");
        full.add(processorTime() - start);
    }
    state.counters["ms"] = full.time * 1000;
    // About 10 if the time grows with the number of nodes, and clearly more if it grows faster.
    state.counters["of a tenth"] = full.time / brief.time;
    std::filesystem::remove(url->copyFileSystemPath()->text());
}
BENCHMARK(WriteNodes)->Iterations(5)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
