/*
 * Computes output meshes from input meshes in three ways: by random offsets to positions, by
 * blending positions and normals towards a target mesh, and by repeated subdivision of the
 * elements. The setters go through change(), which clears upToDate only if the value differs. Each
 * eval() sets the flag again before its early exits, so a deformer rests until a value changes or
 * one before it in the stack has run. Results are computed from the input and not from the last
 * output, so they don't add up over the frames.
 */
#include "ZandorRuntime/FXDeformer/ZDRFXDeformers.h"

#include "ZandorRuntime/Core/ZDREdgeArray.h"
#include "ZandorRuntime/Core/ZDRMeshSubdivide.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cstdlib>

constinit HBClass kZDRFXDeformerNoiseContextClass{
    .name = "ZDRFXDeformerNoise", .base = &kZDRFXDeformerContextClass};
constinit HBClass kZDRFXDeformerMorphContextClass{
    .name = "ZDRFXDeformerMorph", .base = &kZDRFXDeformerContextClass};
constinit HBClass kZDRFXDeformerSubdivideContextClass{
    .name = "ZDRFXDeformerSubdivide", .base = &kZDRFXDeformerContextClass};

template <class Deformer, class T>
static void change(Deformer* deformer, T Deformer::*member, const T& value)
{
    // Setting the same value in each frame therefore costs no evaluation.
    if (deformer->*member == value)
        return;
    deformer->*member = value;
    deformer->upToDate = false;
}

static ZDRMeshSource* sourceOf(const ZDRMesh* mesh, ZDRMeshSourceSemantic semantic, int64_t set)
{
    return ZDRMeshGetSourceWithSemanticAtIndex(mesh, semantic, set);
}

// Noise

HBRef<ZDRFXDeformerNoise> ZDRFXDeformerNoiseCreate()
{
    return HBCreate<ZDRFXDeformerNoise>();
}

double ZDRFXDeformerNoiseGetAmount(const ZDRFXDeformerNoise* deformer)
{
    return deformer->amount;
}

void ZDRFXDeformerNoiseSetAmount(ZDRFXDeformerNoise* deformer, double amount)
{
    change(deformer, &ZDRFXDeformerNoise::amount, amount);
}

uint32_t ZDRFXDeformerNoiseGetSeed(const ZDRFXDeformerNoise* deformer)
{
    return deformer->seed;
}

void ZDRFXDeformerNoiseSetSeed(ZDRFXDeformerNoise* deformer, uint32_t seed)
{
    change(deformer, &ZDRFXDeformerNoise::seed, seed);
}

namespace {

// The numbers of rand() after srand(seed), which stay those of the application.
class Random {
public:
    // The size of the state selects the generator: 128 bytes give the one that rand() uses by
    // default. The object must not be copied, as data keeps pointers into state.
    explicit Random(uint32_t seed) { initstate_r(seed, state, sizeof state, &data); }
    double next() // 0 up to, but not, 1
    {
        int32_t number = 0;
        random_r(&data, &number);
        // The number has 31 bits, so the largest, 2147483647, still gives less than 1, and
        // 1073741824 gives 0.5.
        return number * 0x1p-31;
    }

private:
    char state[128] = {};
    // Has to be zero before initstate_r(), which looks for an earlier state in it.
    random_data data{};
};

} // namespace

bool ZDRFXDeformerNoise::eval(ZDRMesh* input, ZDRMesh* output, ZDRNode*, double)
{
    upToDate = true;
    if (!input || !output)
        return true;
    // The whole width of the interval, rounded to float first. With an amount of 0.5 it is 1, and
    // a random 0.75 moves a coordinate by (0.75 - 0.5) * 1 = 0.25.
    auto range = double(float(2 * amount));
    // Made anew for each evaluation, so the same seed and input give the same offsets. All sets
    // draw from this one sequence.
    Random random(seed);
    for (int64_t set = 0; auto source = sourceOf(input, kZDRMeshSemanticVertex, set); set++) {
        auto result = sourceOf(output, kZDRMeshSemanticVertex, set);
        ZDRVertexReader from(source);
        // Vertices are written by their number in the input, so both sources need the same count.
        // A set that fails is left out and the next one is tried.
        if (!result || ZDRVertexReader(result).count() != from.count()) {
            ZDRLogErr("_ZDRFXDeformerNoiseEval, invalid output source");
            continue;
        }
        ZDRVertexWriter to(result);
        for (int64_t i = 0; i < from.count(); i++) {
            ZDRVector3 position = from.vector3(i);
            // Each vertex takes three numbers, in the order x, y, z. Another order would give
            // another shape for the same seed.
            for (double* number : {&position.x, &position.y, &position.z})
                *number += (random.next() - 0.5) * range;
            to.set(i, position);
        }
    }
    return true;
}

// Morph

HBRef<ZDRFXDeformerMorph> ZDRFXDeformerMorphCreate()
{
    return HBCreate<ZDRFXDeformerMorph>();
}

double ZDRFXDeformerMorphGetAmount(const ZDRFXDeformerMorph* deformer)
{
    return deformer->amount;
}

void ZDRFXDeformerMorphSetAmount(ZDRFXDeformerMorph* deformer, double amount)
{
    change(deformer, &ZDRFXDeformerMorph::amount, amount);
}

ZDRMesh* ZDRFXDeformerMorphGetTarget(const ZDRFXDeformerMorph* deformer)
{
    return deformer->target;
}

void ZDRFXDeformerMorphSetTarget(ZDRFXDeformerMorph* deformer, ZDRMesh* target)
{
    change(deformer, &ZDRFXDeformerMorph::target, HBRef(target));
}

bool ZDRFXDeformerMorph::eval(ZDRMesh* input, ZDRMesh* output, ZDRNode*, double)
{
    upToDate = true;
    if (!input || !output || !target)
        return true;
    auto share = double(float(amount));
    for (auto semantic : {kZDRMeshSemanticVertex, kZDRMeshSemanticNormal}) {
        // A target without normals morphs positions only, and this is no error.
        if (!sourceOf(target, semantic, 0))
            continue;
        for (int64_t set = 0; auto source = sourceOf(input, semantic, set); set++) {
            auto result = sourceOf(output, semantic, set);
            ZDRVertexReader from(source), towards(sourceOf(target, semantic, set));
            // An empty target source must be refused here, since the index below would become -1.
            if (!result || ZDRVertexReader(result).count() != from.count() || !towards.count()) {
                ZDRLogErr("_ZDRFXDeformerMorphEval, invalid output source");
                continue;
            }
            ZDRVertexWriter to(result);
            for (int64_t i = 0; i < from.count(); i++) {
                ZDRVector3 value;
                // With 3 vertices in the target, vertex 5 goes towards vertex 2. A share of 0.25
                // takes a coordinate from 0 to 2 if the target has 8.
                ZDRVector3Lerp(from.vector3(i), towards.vector3(std::min(i, towards.count() - 1)),
                    &value, share);
                to.set(i, value);
            }
        }
    }
    return true;
}

// Subdivision

HBRef<ZDRFXDeformerSubdivide> ZDRFXDeformerSubdivideCreate()
{
    return HBCreate<ZDRFXDeformerSubdivide>();
}

uint32_t ZDRFXDeformerSubdivideGetIteration(const ZDRFXDeformerSubdivide* deformer)
{
    return deformer->iteration;
}

void ZDRFXDeformerSubdivideSetIteration(ZDRFXDeformerSubdivide* deformer, uint32_t iteration)
{
    change(deformer, &ZDRFXDeformerSubdivide::iteration, iteration);
}

bool ZDRFXDeformerSubdivideGetSmooth(const ZDRFXDeformerSubdivide* deformer)
{
    return deformer->smooth;
}

void ZDRFXDeformerSubdivideSetSmooth(ZDRFXDeformerSubdivide* deformer, bool smooth)
{
    change(deformer, &ZDRFXDeformerSubdivide::smooth, smooth);
}

// Each time from the input again. Every source grows with the vertices.
static void beginWith(ZDRMesh* input, ZDRMesh* output)
{
    // Goes through all semantics, not just the two in the channel mask, because the others are
    // still shared with the input and would grow there too. It also drops the vertices that an
    // earlier evaluation has appended to the output.
    for (int semantic = 0; semantic < kZDRMeshSemanticCount; semantic++) {
        for (int64_t set = 0; auto source = sourceOf(input, ZDRMeshSourceSemantic(semantic), set);
             set++) {
            auto copy = ZDRMeshSourceCreateMutableCopy(source);
            ZDRMeshSetSourceWithInputSet(output, copy, set);
        }
    }
    // An earlier evaluation has replaced the elements of the output, so they are taken from the
    // input again.
    auto elements = HBMutableArrayCreate();
    for (ZDRMeshElement* element : HBEach<ZDRMeshElement>(ZDRMeshGetMeshElements(input)))
        elements->append(ZDRMeshElementCreateCopy(element));
    ZDRMeshSetMeshElements(output, elements);
}

// What is no position and no normal lies midway between the ends of its edge.
static void addMiddles(ZDRMesh* mesh, const ZDREdgeArray* edges, int64_t first)
{
    auto all = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(all)) {
        // A source that no longer has the old count was already extended by the subdivision itself
        // and is left alone. This test is what keeps positions and normals from being extended
        // twice.
        if (ZDRMeshSourceGetCount(source) != first
            || !ZDRMeshSourcePrepareAppend(source, int64_t(edges->edges.size())))
            continue;
        // Made after the append, as the writer goes beyond the old end.
        ZDRVertexReader reader(source);
        ZDRVertexWriter writer(source);
        // The middle of edge e becomes vertex first + e: with 4 vertices and 5 edges, these are
        // vertices 4 to 8. The indexes of the new element have to follow the same numbering.
        int64_t vertex = first;
        for (auto [p, q] : edges->edges) {
            ZDRVector4 a = reader.vector4(int64_t(p)), b = reader.vector4(int64_t(q)), middle;
            ZDRVector4Lerp(a, b, &middle, 0.5);
            writer.set(vertex++, middle);
        }
    }
}

static void subdivideElement(ZDRMesh* mesh, int64_t index, bool smooth)
{
    ZDRMeshSource *positions = ZDRMeshGetVertices(mesh), *normals = ZDRMeshGetNormals(mesh);
    ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, index);
    // Count and edges are taken before the subdivision, which adds vertices. Both describe the old
    // element, and addMiddles() needs them in that state.
    int64_t count = ZDRMeshSourceGetCount(positions);
    auto edges = ZDREdgeArrayCreateFromMeshElement(element, count);
    auto made = ZDRMeshSubdivide(mesh, index, element, positions, normals, nullptr, smooth);
    // Without a new element the old one stays, and no source is extended.
    if (!made)
        return;
    ZDRMeshReplaceElementAtIndex(mesh, made, index);
    addMiddles(mesh, edges, count);
}

bool ZDRFXDeformerSubdivide::eval(ZDRMesh* input, ZDRMesh* output, ZDRNode* node, double)
{
    upToDate = true;
    if (!input || !output || !ZDRMeshGetVertices(input))
        return false;
    beginWith(input, output);
    // Each pass works on the result of the one before, so 3 passes make 4 * 4 * 4 = 64 triangles
    // of one. Within a pass, a later element starts from the vertex count that the earlier ones
    // have left.
    for (uint32_t pass = 0; pass < iteration; pass++) {
        for (int64_t i = 0; i < ZDRMeshGetElementsCount(output); i++)
            subdivideElement(output, i, smooth);
    }
    if (node)
        ZDRNodeGeometryDidUpdate(node); // it has other elements now
    return true;
}
