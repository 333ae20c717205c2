// Bent and blended meshes beside the plain loops that do the same sums, and beside osgAnimation.
// What is compared takes turns, and the least processor time of each counts.

#include "ProcessorTime.h"
#include "ZandorRuntime/Controllers/ZDRMeshBending.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"

#include <array>
#include <benchmark/benchmark.h>
#include <functional>
#include <malloc.h>
#include <osgAnimation/MorphGeometry>
#include <osgAnimation/RigGeometry>
#include <osgAnimation/RigTransformSoftware>
#include <osgAnimation/Skeleton>
#include <random>

// Asks malloc to serve large blocks from its heap rather than by mapping, and to keep freed memory
// rather than return it to the kernel, so that fresh pages disturb the times less. The sum has no
// meaning: it lets one initialiser make both calls before main.
static const int memoryIsKept =
    mallopt(M_MMAP_THRESHOLD, 1 << 30) + mallopt(M_TRIM_THRESHOLD, 1 << 30);

// Runs both sides in each iteration, ours first, and reports their times and the ratio. With 3 ms
// against 4 ms "times the peer's" is 0.75, so below 1 ours is faster. The clock must return
// seconds, as the counters multiply by 1000.
static void compare(benchmark::State& state, const std::function<void()>& ours,
    const std::function<void()>& peer, double (*clock)() = processorTime)
{
    Fastest times[2];
    for (auto _ : state) {
        for (int i = 0; i < 2; i++) {
            double start = clock();
            (i ? peer : ours)();
            times[i].add(clock() - start);
        }
    }
    state.counters["ms"] = times[0].time * 1000;
    state.counters["peer's ms"] = times[1].time * 1000;
    state.counters["times the peer's"] = times[0].time / times[1].time;
}

static std::vector<float> randomNumbers(int64_t count)
{
    // The seed is fixed, so equal counts give equal numbers. makeMesh, makeTheirs and PlainBend
    // rely on this to work on the same vertices without passing them around.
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
    // Three floats of four bytes for each vertex. Positions and normals are both read from this
    // data, so the normals equal the positions and do not have unit length.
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

static osg::ref_ptr<osg::Geometry> makeTheirs(int64_t vertexCount)
{
    auto numbers = randomNumbers(vertexCount * 3);
    // The normals are a copy of the positions, which gives the same mesh as makeMesh with normals.
    osg::ref_ptr<osg::Vec3Array> positions = new osg::Vec3Array, normals = new osg::Vec3Array;
    for (size_t i = 0; i < numbers.size(); i += 3)
        positions->push_back({numbers[i], numbers[i + 1], numbers[i + 2]});
    *normals = *positions;
    osg::ref_ptr<osg::Geometry> geometry = new osg::Geometry;
    geometry->setVertexArray(positions);
    geometry->setNormalArray(normals, osg::Array::BIND_PER_VERTEX);
    return geometry;
}

// A million vertices, four of fifty joints each

static constexpr int64_t kVertices = 1000000;
static constexpr int kJoints = 50;

// Gives each vertex four random joints of equal weight, 0.25 each, which add up to 1. The random
// seed is fixed, so repeated runs have the same skin.
static HBRef<ZDRSkin> makeSkin(const HBRef<ZDRMesh>& mesh, int64_t vertexCount)
{
    auto skin = ZDRSkinCreateWith(geometryOf(mesh).get(), kJoints, vertexCount * 4);
    std::mt19937 random(2);
    for (int64_t i = 0; i < vertexCount * 4; i++) {
        skin->joints[size_t(i)] = int16_t(random() % kJoints);
        skin->weights[size_t(i)] = 0.25f;
    }
    // One entry more than there are vertices: the influences of vertex v run from starts[v] to
    // starts[v + 1], so 8 to 12 for vertex 2. The last entry closes the last vertex.
    for (int64_t i = 0; i <= vertexCount; i++)
        skin->starts[size_t(i)] = i * 4;
    return skin;
}

static std::vector<ZDRMatrix4x4> makeJoints()
{
    std::vector<ZDRMatrix4x4> joints(kJoints);
    for (int i = 0; i < kJoints; i++) {
        // Every joint gets a turn and a place of its own, so that blending them does not come down
        // to one matrix.
        ZDRMatrix4x4MakeEulerRotation(&joints[size_t(i)], {0.1 * i, 0.2 * i, 0.3 * i});
        ZDRMatrix4x4Translate(&joints[size_t(i)], {1. * i, 2, 3});
    }
    return joints;
}

namespace {

struct Bent {
    // Members are initialised in this order, and later ones use earlier ones: the skin and the
    // result need the mesh, and the matrices need the joints.
    HBRef<ZDRMesh> mesh = makeMesh(kVertices, true);
    HBRef<ZDRSkin> skin = makeSkin(mesh, kVertices);
    HBRef<ZDRMesh> result = ZDRMeshCreateWorkingCopy(mesh);
    std::vector<ZDRMatrix4x4> joints = makeJoints();
    std::vector<ZDRJointMatrix> matrices{joints.begin(), joints.end()};
    ZDRMeshBending bending;

    void operator()() { bending.bend(mesh, skin, matrices, result); }
};

// Four influences of each vertex, in vectors of four numbers.
struct PlainBend {
    typedef float Four __attribute__((vector_size(16)));

    // Borrowed, so the Bent that holds the skin has to outlive this.
    const ZDRSkin* skin;
    std::vector<float> numbers = randomNumbers(kVertices * 3);
    std::vector<float> positions = numbers, normals = numbers;
    std::vector<std::array<Four, 4>> joints;

    explicit PlainBend(const ZDRSkin* skin)
        : skin(skin)
    {
        for (const ZDRMatrix4x4& m : makeJoints()) {
            auto& joint = joints.emplace_back();
            // Takes the first three numbers of each row and leaves the fourth at 0. Rows 0 to 2
            // hold the turned axes and row 3 the translation, as the sums below use them.
            for (int row = 0; row < 4; row++) {
                const double* numbers = m.m + row * 4;
                joint[size_t(row)] =
                    Four{float(numbers[0]), float(numbers[1]), float(numbers[2]), 0};
            }
        }
    }

    void operator()()
    {
        const int16_t* jointsOfVertices = skin->joints.data();
        const float* weights = skin->weights.data();
        for (size_t v = 0; v < kVertices; v++) {
            // The four matrices are blended first, row by row, and the vertex is then transformed
            // once by the result. The range v * 4 to v * 4 + 4 assumes exactly four influences for
            // each vertex, as makeSkin gives them, and so does not look at `starts`.
            Four x{}, y{}, z{}, t{};
            for (size_t i = v * 4; i < v * 4 + 4; i++) {
                const auto& joint = joints[size_t(jointsOfVertices[i])];
                x += joint[0] * weights[i];
                y += joint[1] * weights[i];
                z += joint[2] * weights[i];
                t += joint[3] * weights[i];
            }
            const float* p = &numbers[v * 3];
            // One product serves both results: without the translation it is the normal, with it
            // the position. This works only because the mesh's normals are equal to its positions.
            Four turned = x * p[0] + y * p[1] + z * p[2], moved = turned + t;
            Four square = turned * turned;
            turned /= std::sqrt(square[0] + square[1] + square[2]);
            // The vectors have a fourth number, which the packed output has no room for.
            for (int c = 0; c < 3; c++) {
                positions[v * 3 + size_t(c)] = moved[c];
                normals[v * 3 + size_t(c)] = turned[c];
            }
        }
        benchmark::ClobberMemory();
    }
};

} // namespace

static void bend(benchmark::State& state)
{
    Bent bent;
    PlainBend plain(bent.skin);
    compare(
        state, [&] { bent(); }, [&] { plain(); });
}
BENCHMARK(bend)->Iterations(25)->Unit(benchmark::kMillisecond);

static osg::ref_ptr<osgAnimation::VertexInfluenceMap> makeInfluences(const ZDRSkin* skin)
{
    osg::ref_ptr<osgAnimation::VertexInfluenceMap> map = new osgAnimation::VertexInfluenceMap;
    for (size_t i = 0; i < skin->joints.size(); i++) {
        // The joint's index in decimal is its name, and bendBesideOSG names its bones in the same
        // way. Influence i belongs to vertex i / 4, so influence 6 is the third of vertex 1.
        std::string name = std::to_string(skin->joints[i]);
        (*map)[name].setName(name);
        (*map)[name].push_back({unsigned(i / 4), skin->weights[i]});
    }
    return map;
}

static void bendBesideOSG(benchmark::State& state)
{
    Bent bent;
    osg::ref_ptr<osgAnimation::Skeleton> skeleton = new osgAnimation::Skeleton;
    auto joints = makeJoints();
    for (int i = 0; i < kJoints; i++) {
        osg::ref_ptr<osgAnimation::Bone> bone = new osgAnimation::Bone(std::to_string(i));
        bone->setMatrixInSkeletonSpace(osg::Matrix(joints[size_t(i)].m));
        skeleton->addChild(bone);
    }
    // The source geometry, the influences and the skeleton are all set before the vertex sets and
    // the matrix are worked out from them. The first update comes before the measurement, so that
    // only repeated bending is compared.
    osg::ref_ptr<osgAnimation::RigGeometry> rig = new osgAnimation::RigGeometry;
    rig->setSourceGeometry(makeTheirs(kVertices));
    rig->setInfluenceMap(makeInfluences(bent.skin));
    skeleton->addChild(rig);
    rig->setSkeleton(skeleton);
    rig->buildVertexInfluenceSet();
    rig->computeMatrixFromRootSkeleton();
    rig->update(); // prepares itself
    compare(
        state, [&] { bent(); }, [&] { rig->update(); });
}
BENCHMARK(bendBesideOSG)->Iterations(7)->Unit(benchmark::kMillisecond);

// A hundred characters of fifty joints

namespace {

struct Crowd {
    std::vector<HBRef<ZDRNode>> nodes, joints;
    double x = 0;

    explicit Crowd(bool isSoftware)
    {
        auto mesh = makeMesh(1000, false);
        ZDRMeshAppendElement(mesh, makePoints(1000).get());
        auto skin = makeSkin(mesh, 1000);
        for (size_t i = 0; i < skin->joints.size(); i++) // neighbours follow the same joints
            skin->joints[i] = int16_t(i / 4 * (kJoints - 3) / 1000 + i % 4);
        for (int i = 0; i < 100; i++) {
            auto list = HBMutableArrayCreate();
            for (int k = 0; k < kJoints; k++) {
                joints.push_back(ZDRNodeCreate());
                list->append(joints.back());
            }
            // Every character has its own copy of the skin and its own joints, while all of them
            // show the same base geometry.
            auto skinner = ZDRSkinnerCreateWith(ZDRSkinCreateCopy(skin).get());
            ZDRSkinnerSetForcesSoftwareRendering(skinner, isSoftware);
            ZDRSkinnerSetJoints(skinner, list);
            nodes.push_back(ZDRNodeCreate());
            ZDRTransformsSetPosition(nodes.back()->transforms, {1. * i, 0, 0});
            ZDRNodeSetGeometry(nodes.back(), skin->baseGeometry);
            ZDRNodeSetSkinner(nodes.back(), skinner);
        }
        // The first update happens here, so that the benchmarks time later ones only.
        update();
    }

    static HBRef<ZDRMeshElement> makePoints(uint32_t count)
    {
        std::vector<uint32_t> indexes(count);
        for (uint32_t i = 0; i < count; i++)
            indexes[i] = i;
        return ZDRMeshElementCreateWithIndexes(kZDRMeshElementPoints, indexes, 2);
    }

    void move()
    {
        // Each call gives a position not used before, so no joint keeps its old place.
        x += 0.01;
        for (const auto& joint : joints) {
            ZDRTransformsSetPosition(joint->transforms, {x, 0, 0});
            ZDRNodeTransformDidChange(joint);
            // The result is dropped. Asking here puts the cost of that request before the point
            // where the benchmarks start their clocks.
            ZDRNodeGetWorldMatrix(joint);
        }
    }

    void update()
    {
        for (const auto& node : nodes)
            ZDRSkinnerUpdateCurrentMesh(ZDRNodeGetSkinner(node), node);
    }
};

} // namespace

// The matrices of all elements, as a frame asks for them.
static void takePalettes(const Crowd& crowd)
{
    for (const auto& node : crowd.nodes) {
        ZDRSkinner* skinner = ZDRNodeGetSkinner(node);
        ZDRMesh* mesh = ZDRSkinnerGetShownMesh(skinner);
        for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
            int64_t count = 0;
            // The matrices are not used further, so this keeps the calls from being optimised
            // away.
            benchmark::DoNotOptimize(ZDRSkinnerGetJointMatricesForElement(
                skinner, ZDRMeshGetElementAtIndex(mesh, i), &count));
        }
    }
}

static void moveCrowd(benchmark::State& state)
{
    Crowd crowd(false);
    // One matrix for each joint of the crowd, 5000 in all. The loop below does two products for
    // each, about the least that a palette needs, and serves as the measure for the real update.
    std::vector<ZDRMatrix4x4> binds(100 * kJoints, makeJoints()[3]), worlds = binds, out = binds;
    ZDRMatrix4x4 toNode = makeJoints()[7];
    Fastest ours, products;
    for (auto _ : state) {
        crowd.move();
        double start = processorTime();
        crowd.update();
        takePalettes(crowd);
        ours.add(processorTime() - start);
        start = processorTime();
        for (size_t i = 0; i < out.size(); i++) {
            ZDRMatrix4x4Mult(binds[i], worlds[i], &out[i]);
            // The result goes back into the matrix that is also the first factor.
            ZDRMatrix4x4Mult(out[i], toNode, &out[i]);
        }
        benchmark::DoNotOptimize(out.data());
        benchmark::ClobberMemory();
        products.add(processorTime() - start);
    }
    state.counters["ms"] = ours.time * 1000;
    state.counters["products' ms"] = products.time * 1000;
    // 1 would mean that updating and fetching palettes costs no more than the bare products.
    state.counters["times the products"] = ours.time / products.time;
}
BENCHMARK(moveCrowd)->Iterations(300);

static void restInSoftware(benchmark::State& state)
{
    // `resting` is updated in its constructor and never moved afterwards, so its timed update
    // shows what a character bent in software costs when nothing has changed. `moving` gets new
    // joint positions in each iteration.
    Crowd resting(true), moving(false);
    Fastest rest, motion;
    for (auto _ : state) {
        moving.move();
        double start = processorTime();
        moving.update();
        takePalettes(moving);
        motion.add(processorTime() - start);
        start = processorTime();
        resting.update();
        rest.add(processorTime() - start);
    }
    state.counters["ms"] = rest.time * 1000;
    state.counters["times moving on the GPU"] = rest.time / motion.time;
}
BENCHMARK(restInSoftware)->Iterations(300);

// Fifty shapes of 100,000 vertices

static constexpr int kTargets = 50;
static constexpr int64_t kShapeVertices = 100000;

namespace {

struct Blend {
    // The declaration order matters: the constructor makes `morphed` from `mesh`.
    HBRef<ZDRMesh> mesh, morphed;
    HBRef<ZDRMorph> morph = ZDRMorphCreate();
    ZDRMorphShapes shapes;

    explicit Blend(bool hasNormals)
        : mesh(makeMesh(kShapeVertices, hasNormals))
        , morphed(ZDRMeshCreateWorkingCopy(mesh))
    {
        auto targets = HBMutableArrayCreate();
        // The same seed gives all targets the same numbers as the base mesh, but each is a mesh of
        // its own with its own data to read.
        for (int i = 0; i < kTargets; i++)
            targets->append(geometryOf(makeMesh(kShapeVertices, hasNormals)));
        ZDRMorphSetTargets(morph, targets);
        // Fifty weights of 0.01 add up to 0.5, and none is zero, so no target can be left out for
        // having no weight.
        for (int i = 0; i < kTargets; i++)
            ZDRMorphSetWeightAtIndex(morph, i, 0.01f);
    }

    void operator()()
    {
        // The shapes have to be brought up to date first, because the next call takes them as its
        // input. They are a member, so their storage stays between runs.
        ZDRMorphUpdateShapes(morph, &shapes);
        ZDRMorphUpdate(morph, shapes, mesh, morphed);
    }
};

} // namespace

static void blend(benchmark::State& state)
{
    Blend blend(false);
    // Fifty separate copies, so the loop reads as much memory as fifty different targets would
    // need: 15 million floats in each run.
    std::vector<std::vector<float>> targets(kTargets, randomNumbers(kShapeVertices * 3));
    std::vector<float> out(kShapeVertices * 3);
    compare(
        state, [&] { blend(); },
        [&] {
            for (const auto& target : targets) {
                for (size_t i = 0; i < out.size(); i++)
                    out[i] += 0.01f * target[i];
            }
            benchmark::ClobberMemory();
        });
}
BENCHMARK(blend)->Iterations(50)->Unit(benchmark::kMillisecond);

// Of all threads: normals are blended by another one.
static double timeOfAllThreads()
{
    // std::clock counts the processor time of the whole process. Dividing by CLOCKS_PER_SEC gives
    // seconds, the unit that compare expects.
    return double(std::clock()) / CLOCKS_PER_SEC;
}

static void blendBesideOSG(benchmark::State& state)
{
    // With normals, unlike in blend, because the geometry made for osgAnimation has them too.
    Blend blend(true);
    osg::ref_ptr<osgAnimation::MorphGeometry> theirs =
        new osgAnimation::MorphGeometry(*makeTheirs(kShapeVertices));
    for (int i = 0; i < kTargets; i++)
        theirs->addMorphTarget(makeTheirs(kShapeVertices), 0.01f);
    theirs->setMorphTransformImplementation(new osgAnimation::MorphTransformSoftware);
    compare(
        state, [&] { blend(); },
        [&] {
            // The transform does nothing for a geometry that is not marked as dirty, so without
            // this only the first run would do any work.
            theirs->dirty();
            theirs->transformSoftwareMethod();
        },
        timeOfAllThreads);
}
BENCHMARK(blendBesideOSG)->Iterations(50)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
