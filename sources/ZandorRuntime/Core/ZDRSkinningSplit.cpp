/*
 * Cuts the primitives of a mesh element into parts that each need few enough joints, and makes an
 * element of each part. The influences come from the skin, and the joints source of the mesh tells
 * which vertices are in use already. Splitter fills one part after the other and collects what has
 * to change. Only when it has succeeded are vertices copied in mesh and skin, joints and weights
 * written and elements made. Elements of one mesh are tied together by the joints source: what is
 * written for one marks its vertices as taken for the next.
 */
#include "ZandorRuntime/Core/ZDRSkinningSplit.h"

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

namespace {

// Fills parts greedily: only the last one is open, and `numbers` and `places` describe that one
// alone. `isTaken` spans all parts and belongs to the caller.
class Splitter {
public:
    Splitter(const ZDRSkinInfluences& influences, std::vector<bool>& isTaken)
        : influences(influences)
        , isTaken(isTaken)
    {
        // add() works on the last part, so there has to be one from the start. Without any
        // primitive the result is this one empty part.
        split.parts.emplace_back();
    }

    bool add(std::span<const uint32_t> primitive);
    ZDRSkinningSplit split;

private:
    // How many joints the primitive adds to the part. One that is new counts for each vertex that
    // it moves. Nothing when a vertex has too many.
    std::optional<int64_t> countNewJoints(std::span<const uint32_t> primitive) const;
    uint32_t take(uint32_t vertex);
    void place(uint32_t vertex, uint32_t number);

    const ZDRSkinInfluences& influences;
    // Grows by one with each copy, so its size is the number that the next copy gets.
    std::vector<bool>& isTaken;
    HBTable<uint32_t, uint32_t> numbers; // in this part, by vertex
    HBTable<int32_t, uint8_t> places;    // in this part, by joint
};

} // namespace

std::optional<int64_t> Splitter::countNewJoints(std::span<const uint32_t> primitive) const
{
    int64_t newJoints = 0;
    for (uint32_t vertex : primitive) {
        // Its joints came into the part together with it.
        if (numbers.find(vertex))
            continue;
        int64_t first = influences.starts[vertex], end = influences.starts[vertex + 1];
        if (end - first > kZDRMaximumJointsPerVertex) {
            ZDRLogWarn("Too many influencing joints (%ld > 4) on the vertex #%ld, falling back to "
                       "software skinning rendering",
                end - first, int64_t(vertex));
            return std::nullopt;
        }
        // A joint is not entered here, so the sum can be too high but not too low. Three vertices
        // that share one new joint count 3: with 18 joints in the part and a limit of 20, 18 + 3 =
        // 21 opens a new part, although 19 places would have done.
        for (int64_t i = first; i < end; i++)
            newJoints += !places.find(influences.joints[i]);
    }
    return newJoints;
}

bool Splitter::add(std::span<const uint32_t> primitive)
{
    // A new part has room for any primitive.
    static_assert(3 * kZDRMaximumJointsPerVertex <= kZDRMaximumJointsPerElement);
    // Counting comes before any change to the parts, so a refused primitive leaves no half of
    // itself behind.
    auto newJoints = countNewJoints(primitive);
    if (!newJoints)
        return false;
    // A primitive goes into one part as a whole. The count was made against the old part but needs
    // no repeating for the new one, where 3 vertices with 4 joints each take 12 places at most.
    if (*newJoints + int64_t(places.size()) > kZDRMaximumJointsPerElement) {
        split.parts.emplace_back();
        // Forgetting the numbers makes a vertex from an earlier part get a new one here, as its
        // joints have other places in this part's list.
        numbers.clear();
        places.clear();
    }
    for (uint32_t vertex : primitive)
        split.parts.back().indexes.push_back(take(vertex));
    return true;
}

// The number of the vertex in this part.
uint32_t Splitter::take(uint32_t vertex)
{
    if (auto number = numbers.find(vertex))
        return *number;
    uint32_t number = vertex;
    // The first use keeps the vertex's own number, a later part gets a copy. With 100 vertices,
    // vertex 7 stays 7 in the first part; in the second it becomes 100, and the first entry of
    // `copies` is 7.
    if (isTaken[vertex]) {
        number = uint32_t(isTaken.size());
        isTaken.push_back(true);
        split.copies.push_back(vertex);
    }
    isTaken[number] = true;
    numbers[vertex] = number;
    // Reached once for each vertex of a part, since later uses return early with the known number.
    place(vertex, number);
    return number;
}

void Splitter::place(uint32_t vertex, uint32_t number)
{
    ZDRSkinningSplit::Vertex placed{number, 0, {}, {}};
    auto& joints = split.parts.back().joints;
    for (int64_t i = influences.starts[vertex]; i < influences.starts[vertex + 1]; i++) {
        int32_t joint = influences.joints[i];
        // The place is the length of the list before the joint joins it: with joints 12 and 5
        // present, joint 9 gets place 2.
        if (!places.find(joint)) {
            places[joint] = uint8_t(joints.size());
            joints.push_back(joint);
        }
        // There is room for 4 influences. countNewJoints() has turned away vertices with more
        // before they get here.
        placed.places[placed.influenceCount] = places[joint];
        placed.weights[placed.influenceCount++] = influences.weights[i];
    }
    split.vertices.push_back(placed);
}

std::optional<ZDRSkinningSplit> ZDRSkinningSplitCreate(std::span<const uint32_t> indexes,
    int indexesPerPrimitive, const ZDRSkinInfluences& influences, std::vector<bool>& isTaken)
{
    Splitter splitter(influences, isTaken);
    // The number of indexes must be a multiple of `indexesPerPrimitive`, or the last subspan would
    // reach past the end.
    for (size_t i = 0; i < indexes.size(); i += size_t(indexesPerPrimitive)) {
        if (!splitter.add(indexes.subspan(i, size_t(indexesPerPrimitive))))
            return std::nullopt;
    }
    return std::move(splitter.split);
}

// With a skin and a mesh

static constexpr uint8_t kNoJoint = 255; // as first joint of a vertex that no part uses yet

static std::vector<bool> takenVertices(const ZDRMeshSource* joints)
{
    std::vector<bool> taken(size_t(ZDRMeshSourceGetCount(joints)));
    ZDRVertexReader reader(joints);
    for (int64_t i = 0; i < reader.count(); i++)
        taken[size_t(i)] = uint8_t(int(reader.vector2(i).x)) != kNoJoint; // signed or not
    return taken;
}

static bool isForSkinning(const ZDRMeshSource* source, int64_t componentSize)
{
    // writeVertices() copies up to 4 raw bytes or floats into a value, so the component count and
    // size must match that.
    return source && source->accessor
        && source->accessor->componentsCountPerValue >= kZDRMaximumJointsPerVertex
        && ZDRSizeOfBaseType(source->accessor->baseType) == componentSize;
}

// Leaves exactly one value for each vertex: new ones come behind them. A colour that is not there
// is white, everything else zero.
static void fitToVertices(ZDRMeshSource* source, int64_t vertexCount)
{
    int64_t count = ZDRMeshSourceGetCount(source);
    ZDRMeshSourceRemoveValuesInRange(source, vertexCount, count - vertexCount);
    if (count >= vertexCount || !ZDRMeshSourcePrepareAppend(source, vertexCount - count)
        || source->semantic != kZDRMeshSemanticColor)
        return;
    ZDRVertexWriter writer(source);
    for (int64_t i = count; i < vertexCount; i++)
        writer.set(i, ZDRVector4{1, 1, 1, 1});
}

void ZDRMeshAppendCopiesOfVertices(
    ZDRMesh* mesh, int64_t vertexCount, std::span<const uint32_t> vertices)
{
    auto sources = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources)) {
        // Comes before the copies are appended, so that the first lands exactly at `vertexCount`,
        // the number that Splitter gave it. In a longer or shorter source the numbers would point
        // to the wrong values.
        fitToVertices(source, vertexCount);
        for (uint32_t vertex : vertices)
            ZDRMeshSourceAppendCopyOfElement(source, vertex);
    }
}

static void writeVertices(std::span<const ZDRSkinningSplit::Vertex> vertices,
    const ZDRMeshSource* jointsSource, const ZDRMeshSource* weightsSource)
{
    for (const ZDRSkinningSplit::Vertex& vertex : vertices) {
        void* joints =
            ZDRSourceAccessorGetMutableValuePtrAtIndex(jointsSource->accessor, vertex.number);
        void* weights =
            ZDRSourceAccessorGetMutableValuePtrAtIndex(weightsSource->accessor, vertex.number);
        if (!joints || !weights)
            return;
        // Only as many components as the vertex has influences are replaced; the others keep their
        // values.
        std::memcpy(joints, vertex.places, vertex.influenceCount);
        std::memcpy(weights, vertex.weights, vertex.influenceCount * sizeof(float));
    }
}

HBRef<HBArray> ZDRMeshElementCreateSplittedElementsForSkinning(
    ZDRMeshElement* element, ZDRSkin* skin, ZDRMesh* mesh)
{
    ZDRMeshSource* joints = ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticJoints, 0);
    ZDRMeshSource* weights = ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticWeights, 0);
    ZDRSkinInfluences influences{};
    ZDRSkinGetVertexWeightsPointers(
        skin, &influences.starts, &influences.joints, &influences.weights);
    if (!isForSkinning(joints, sizeof(uint8_t)) || !isForSkinning(weights, sizeof(float))
        || !influences.starts)
        return nullptr;

    std::vector<bool> isTaken = takenVertices(joints);
    // Kept from before the split, which lengthens `isTaken`. Afterwards its size is the count
    // including the copies.
    auto vertexCount = int64_t(isTaken.size());
    ZDRIndexReader reader(element, vertexCount);
    // Neighbours in a strip can end up in different parts, so its triangles are listed one by one.
    auto type =
        reader.type() == kZDRMeshElementTriangleStrip ? kZDRMeshElementTriangles : reader.type();
    int perPrimitive = type == kZDRMeshElementTriangles ? 3 : type == kZDRMeshElementLines ? 2 : 1;
    auto indexes = ZDRMeshElementListPrimitives(reader);
    auto split = ZDRSkinningSplitCreate(indexes, perPrimitive, influences, isTaken);
    // Up to here no vertex has been copied and no joint written.
    if (!split)
        return nullptr;
    // The copies must exist before writeVertices(), which addresses them by their new numbers.
    // They start with the joints of their originals and get their own places there.
    if (!split->copies.empty())
        ZDRMeshAppendCopiesOfVertices(mesh, vertexCount, split->copies);
    // The same order as in the mesh keeps the vertex numbers of skin and mesh equal.
    for (uint32_t vertex : split->copies)
        ZDRSkinAppendCopyOfVertex(skin, vertex);
    writeVertices(split->vertices, joints, weights);

    // Copies can make the old index length too small: 65530 vertices and 10 copies reach index
    // 65539, which 16 bits cannot hold. It does not shrink below that of the element.
    uint32_t indexLength =
        std::max(reader.indexLength(), ZDRBytesPerIndexForVertexCount(int64_t(isTaken.size())));
    auto parts = HBMutableArrayCreate();
    for (const ZDRSkinningSplit::Part& part : split->parts) {
        auto made = ZDRMeshElementCreateWithIndexes(type, part.indexes, indexLength);
        made->doubleSided = element->doubleSided;
        // The joints written into the vertices are places in this list, so it has to keep the
        // order in which Splitter built it.
        ZDRSkinSetJointsForElement(skin, made, part.joints.data(), int64_t(part.joints.size()));
        parts->append(made);
    }
    return parts;
}
