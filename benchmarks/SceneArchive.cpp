// Saving and loading scenes, beside OpenSceneGraph's binary format.

#include "Host/Base/HBFile.h"
#include "ZandorIO/ZDRSceneArchive.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <benchmark/benchmark.h>

#include <osg/Geode>
#include <osg/Geometry>
#include <osg/MatrixTransform>
#include <osgDB/ReadFile>
#include <osgDB/WriteFile>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>

namespace {

// Times writing a scene to disk and reading it back, beside the same work in OpenSceneGraph.
// makeOurs and makeTheirs build equal trees from one Sheet, with parentOf giving the shape and the
// nodes sharing a fixed set of geometries in turn. The benchmarks then save to or load from a path
// inside a Folder, a fresh temporary directory that is deleted with its contents when it goes out
// of scope, so it has to outlive each use of the path. One group compares the two formats on a
// large scene, the other shows how our cost grows with node count and tree shape.
class Folder {
public:
    Folder()
    {
        if (!mkdtemp(path.data()))
            std::abort();
    }
    ~Folder() { std::filesystem::remove_all(path); }
    std::string file(const char* name) const { return path + "/" + name; }

private:
    // Has to end in six X letters, which mkdtemp replaces in place to make a unique name. Being a
    // member initialiser it is ready before the constructor body runs.
    std::string path = std::filesystem::temp_directory_path() / "vorlane-XXXXXX";
};

// A waving sheet of width × height vertices.
struct Sheet {
    // All three lists are in the same vertex order, row by row, so vertex (x, y) is number y *
    // width + x. It takes 3, 3 and 2 floats in them.
    std::vector<float> positions, normals, coordinates;
    std::vector<uint16_t> triangles;

    Sheet(int width, int height)
    {
        for (int y = 0; y < height; y++) {
            for (int x = 0; x < width; x++) {
                // The height is sin(x), so its slope is cos(x), and the normal is (-slope, 0, 1)
                // divided by its length. At x = 0 the slope is 1 and the length 1.414, which gives
                // (-0.707, 0, 0.707).
                float slope = std::cos(float(x)), length = std::hypot(slope, 1.f);
                positions.insert(positions.end(), {float(x), float(y), std::sin(float(x))});
                normals.insert(normals.end(), {-slope / length, 0, 1 / length});
                coordinates.insert(
                    coordinates.end(), {float(x) / float(width), float(y) / float(height)});
            }
        }
        // There is one cell fewer than vertices each way: 40 × 50 vertices give 39 × 49 = 1911
        // cells, 3822 triangles and 11,466 indexes. A single row or column gives none.
        for (int y = 0; y + 1 < height; y++) {
            for (int x = 0; x + 1 < width; x++) {
                // Indexes have 16 bits, so a sheet may have at most 65,536 vertices. In one 40
                // wide the first cell has corners 0, 1, 40 and 41, and its triangles 0 1 40 and 1
                // 41 40 wind the same way, towards the side the normals point to.
                auto a = uint16_t(y * width + x), b = uint16_t(a + 1);
                auto c = uint16_t(a + width), d = uint16_t(c + 1);
                triangles.insert(triangles.end(), {a, b, c, b, d, c});
            }
        }
    }
};

int parentOf(int node, int childCount)
{
    // Nodes are numbered level by level. With 8 children, nodes 1 to 8 belong to node 0, and node
    // 9 to (9 - 1) / 8 = 1. Callers pass 1 or more, and the parent's number is then below the
    // node's, so the parent has been built already.
    return childCount ? (node - 1) / childCount : 0;
}

constexpr int kGeometryCount = 1000;

HBRef<ZDRMeshSource> makeSource(
    ZDRMeshSourceSemantic semantic, int64_t components, const std::vector<float>& numbers)
{
    auto data = HBDataCreate(numbers.data(), int64_t(numbers.size() * sizeof(float)));
    // Counts vectors, not floats: 6000 floats of 3 components are 2000 vertices. The size of the
    // data above is in bytes.
    auto count = int64_t(numbers.size()) / components;
    return ZDRMeshSourceCreate(data, semantic, count, components, kHBNumberTypeFloat);
}

HBRef<ZDRGeometry> makeGeometry(const Sheet& sheet)
{
    auto mesh = ZDRMeshCreate();
    ZDRMeshAddSource(mesh, makeSource(kZDRMeshSemanticVertex, 3, sheet.positions).get());
    ZDRMeshAddSource(mesh, makeSource(kZDRMeshSemanticNormal, 3, sheet.normals).get());
    ZDRMeshAddSource(mesh, makeSource(kZDRMeshSemanticTexcoord, 2, sheet.coordinates).get());
    auto element = ZDRMeshElementCreate();
    auto size = int64_t(sheet.triangles.size() * sizeof(uint16_t));
    ZDRMeshElementSetIndexes(element, HBDataCreate(sheet.triangles.data(), size).get(), 2);
    // The count is in triangles, so the indexes are divided by 3, while the 2 above is the bytes
    // of one index.
    ZDRMeshElementSetCount(element, int64_t(sheet.triangles.size()) / 3);
    ZDRMeshAppendElement(mesh, element);
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, mesh);
    return geometry;
}

// All nodes directly under the root when childCount is 0.
HBRef<ZDRScene> makeOurs(int nodeCount, int childCount, const Sheet& sheet)
{
    // Each geometry gets a mesh of its own, though the contents are equal. The nodes take them in
    // turn: with 10,000 nodes, geometry 0 serves nodes 0, 1000, 2000 and so on, ten in all.
    std::vector<HBRef<ZDRGeometry>> geometries;
    for (int i = 0; i < kGeometryCount; i++)
        geometries.push_back(makeGeometry(sheet));
    std::vector<HBRef<ZDRNode>> nodes;
    for (int i = 0; i < nodeCount; i++) {
        auto node = ZDRNodeCreate();
        ZDRNodeSetName(node, HBStringCreate("node-" + std::to_string(i)).get());
        ZDRTransforms* transforms = ZDRNodeGetTransform(node);
        ZDRTransformsSetEulerRotation(transforms, {0, double(i) / nodeCount, 0});
        ZDRTransformsSetPosition(transforms, {double(i), 1, 0});
        ZDRNodeSetGeometry(node, geometries[size_t(i % kGeometryCount)]);
        if (i) {
            int parent = parentOf(i, childCount);
            // Siblings have consecutive numbers, so if the previous node has the same parent it is
            // that parent's last child so far. Passing it says where to insert, with no search for
            // the end of up to 100,000 children. Node 9 of a tree of 8 starts a new parent and
            // passes null.
            bool hasSibling = i > 1 && parentOf(i - 1, childCount) == parent;
            ZDRNodeInsertChildNodeAfterChild(
                nodes[size_t(parent)], node, hasSibling ? nodes.back().get() : nullptr);
        }
        nodes.push_back(node);
    }
    auto scene = ZDRSceneCreate();
    ZDRSceneSetRootNode(scene, nodes[0]);
    return scene;
}

template <class Array> osg::ref_ptr<Array> makeArray(const std::vector<float>& numbers)
{
    // Turns a count of floats into one of vectors: 6000 floats of 4 bytes, divided by the 12 bytes
    // of a Vec3, are 2000.
    osg::ref_ptr<Array> array =
        new Array(unsigned(numbers.size() * sizeof(float) / sizeof(typename Array::value_type)));
    array->setBinding(osg::Array::BIND_PER_VERTEX);
    // The array's vectors are plain floats side by side, so the numbers can be copied in as one
    // run. This holds only for arrays of float vectors.
    std::copy(numbers.begin(), numbers.end(),
        const_cast<float*>(static_cast<const float*>(array->getDataPointer())));
    return array;
}

osg::ref_ptr<osg::Node> makeTheirs(int nodeCount, int childCount, const Sheet& sheet)
{
    std::vector<osg::ref_ptr<osg::Geode>> geodes;
    for (int i = 0; i < kGeometryCount; i++) {
        osg::ref_ptr<osg::Geometry> geometry = new osg::Geometry;
        geometry->setVertexArray(makeArray<osg::Vec3Array>(sheet.positions));
        geometry->setNormalArray(makeArray<osg::Vec3Array>(sheet.normals));
        geometry->setTexCoordArray(0, makeArray<osg::Vec2Array>(sheet.coordinates));
        geometry->addPrimitiveSet(new osg::DrawElementsUShort(
            GL_TRIANGLES, unsigned(sheet.triangles.size()), sheet.triangles.data()));
        geodes.push_back(new osg::Geode);
        geodes.back()->addDrawable(geometry);
    }
    std::vector<osg::ref_ptr<osg::MatrixTransform>> nodes;
    for (int i = 0; i < nodeCount; i++) {
        // OpenSceneGraph multiplies row vectors, so the left matrix acts first: the node is turned
        // about y and then moved. The other order would swing its position round the origin.
        osg::ref_ptr<osg::MatrixTransform> node = new osg::MatrixTransform(
            osg::Matrix::rotate(double(i) / nodeCount, 0, 1, 0) * osg::Matrix::translate(i, 1, 0));
        node->setName("node-" + std::to_string(i));
        node->addChild(geodes[size_t(i % kGeometryCount)]);
        if (i)
            nodes[size_t(parentOf(i, childCount))]->addChild(node);
        nodes.push_back(node);
    }
    // The root's references keep the whole tree once the local lists are gone.
    return nodes[0];
}

bool save(ZDRScene* scene, const std::string& path)
{
    // Held until the write has returned.
    ZDREntityLockScene lock(scene);
    return ZDRIOWriteSceneToURL(
        HBURLCreateWithFileSystemPath(path, false).get(), scene, nullptr, nullptr);
}

HBRef<ZDRScene> load(const std::string& path)
{
    auto url = HBURLCreateWithFileSystemPath(path, false);
    // The source is a temporary and is gone once the scene has been made. loadOurs takes a null
    // result as a failed load.
    return ZDRSceneSourceCreateSceneAtIndex(ZDRSceneSourceCreateWithURL(url).get(), 0, nullptr);
}

// 10,000 nodes over 1,000 geometries of 2,000 vertices.
constexpr int kNodeCount = 10000, kChildCount = 8;
const Sheet& largeSheet()
{
    // Built on the first call and then shared, so both formats are given the same numbers.
    static const Sheet sheet(40, 50);
    return sheet;
}

void reportSize(benchmark::State& state, const std::string& path)
{
    // In megabytes of 1e6 bytes, from the file the last pass left behind.
    state.counters["MB"] = double(std::filesystem::file_size(path)) / 1e6;
}

void saveOurs(benchmark::State& state)
{
    Folder folder;
    std::string path = folder.file("scene.zdr");
    auto scene = makeOurs(kNodeCount, kChildCount, largeSheet());
    for (auto _ : state) {
        if (!save(scene, path))
            state.SkipWithError("not saved");
    }
    reportSize(state, path);
}

void saveTheirs(benchmark::State& state)
{
    Folder folder;
    std::string path = folder.file("scene.osgb");
    auto root = makeTheirs(kNodeCount, kChildCount, largeSheet());
    for (auto _ : state) {
        if (!osgDB::writeNodeFile(*root, path))
            state.SkipWithError("not saved");
    }
    reportSize(state, path);
}

void loadOurs(benchmark::State& state)
{
    Folder folder;
    std::string path = folder.file("scene.zdr");
    // Written once before the loop, so only reading is timed.
    save(makeOurs(kNodeCount, kChildCount, largeSheet()).get(), path);
    for (auto _ : state) {
        auto scene = load(path);
        if (!scene)
            state.SkipWithError("not loaded");
        // Freeing the scene is kept off the clock. The reference has to be dropped here, or it
        // would go at the end of the pass with the clock running.
        state.PauseTiming();
        scene = nullptr;
        state.ResumeTiming();
    }
}

void loadTheirs(benchmark::State& state)
{
    Folder folder;
    std::string path = folder.file("scene.osgb");
    osgDB::writeNodeFile(*makeTheirs(kNodeCount, kChildCount, largeSheet()), path);
    for (auto _ : state) {
        osg::ref_ptr<osg::Node> root = osgDB::readRefNodeFile(path);
        if (!root)
            state.SkipWithError("not loaded");
        state.PauseTiming();
        root = nullptr;
        state.ResumeTiming();
    }
}

// Arguments: nodes, and children of each, or 0 for all under the root.

void saveGrowing(benchmark::State& state)
{
    Folder folder;
    // Four vertices and two triangles a geometry, so that the nodes and not the mesh data decide
    // the time.
    auto scene = makeOurs(int(state.range(0)), int(state.range(1)), Sheet(2, 2));
    for (auto _ : state)
        save(scene, folder.file("scene.zdr"));
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void loadGrowing(benchmark::State& state)
{
    Folder folder;
    std::string path = folder.file("scene.zdr");
    save(makeOurs(int(state.range(0)), int(state.range(1)), Sheet(2, 2)).get(), path);
    // The loaded scene is a temporary that dies inside the timed pass, so here, unlike in
    // loadOurs, freeing it is part of the figure.
    for (auto _ : state)
        benchmark::DoNotOptimize(load(path));
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

} // namespace

// Wall-clock time, since a process waiting for the disk uses no processor time. The eight passes
// are fixed, as one can take long.
BENCHMARK(saveOurs)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(8);
BENCHMARK(saveTheirs)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(8);
BENCHMARK(loadOurs)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(8);
BENCHMARK(loadTheirs)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(8);
// Each node count is run with both shapes, six runs in all, the first a tree of 1000 nodes with 8
// children each.
BENCHMARK(saveGrowing)
    ->ArgsProduct({{1000, 10000, 100000}, {8, 0}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(8);
BENCHMARK(loadGrowing)
    ->ArgsProduct({{1000, 10000, 100000}, {8, 0}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(8);

BENCHMARK_MAIN();
