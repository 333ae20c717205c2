/*
 * Merges the drawn nodes of a tree into one geometry in the space of the start node. A walk over
 * the tree records an instance for each mesh and a part for each of its elements, grouped by what
 * can be drawn together. Afterwards the indices of the parts are joined into new elements, and the
 * vertices of the instances are written into common sources. Both halves meet in firstVertex,
 * given out during the walk: indices are shifted by it and vertices are written from it on. The
 * same index code also turns the triangles of a single mesh round.
 */
#include "ZandorRuntime/Utils/ZDRFlattening.h"

#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProfile.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Math/ZDRMirror.h"

#include <algorithm>

namespace {

// A node that is drawn. Its vertices stand behind those of the nodes before it.
struct Instance {
    HBRef<ZDRMesh> mesh;
    ZDRMatrix4x4 matrix;
    // True when the triangles have to be turned round, not simply when the matrix mirrors.
    bool isMirrored;
    int64_t firstVertex;
    int64_t vertexCount;
};

// An element with what paints it. Before merging it belongs to one instance; in the merged list
// the element is a new one, and the last three fields are leftovers of the first part that nobody
// reads.
struct Part {
    HBRef<ZDRMeshElement> element;
    HBRef<ZDRMaterial> material; // null without one
    HBRef<ZDREffectCommonProfileBindInfo> bindInfo;
    bool isMirrored;
    int64_t firstVertex;
    int64_t vertexCount;
};

// What draws in the same way: | type 2 | no normals 1 | double-sided 1 | opaque 1 |
using Kind = int32_t;
constexpr Kind kOpaque = 1;
constexpr Kind kDoubleSided = 2;
constexpr Kind kLacksNormals = 4; // they become zeros, for which the engine makes some

// No material, or a profile of neither kind, counts as opaque.
bool isOpaque(ZDRMaterial* material)
{
    ZDREffectProfile* profile = material ? ZDRMaterialGetPreferredProfile(material) : nullptr;
    if (auto common = HBCast<ZDREffectCommonProfile>(profile))
        return ZDREffectCommonProfileIsOpaque(common);
    auto program = HBCast<ZDRFXGLSLProfile>(profile);
    return !program || ZDRFXGLSLProfileIsOpaque(program);
}

// Good for one use: collect, then createGeometry. The walk must be over before anything is merged,
// because the size of an index and the length of the sources come from the final vertexCount. A
// second createGeometry would append the same parts to the merged list again.
class Flattener {
public:
    Flattener(bool mergeTransparent, bool atRest)
        : mergeTransparent(mergeTransparent)
        , atRest(atRest)
    {
    }

    void collect(ZDRNode* start);
    HBRef<ZDRGeometry> createGeometry();

private:
    void collectNode(ZDRNode* node);
    ZDRMesh* meshOf(ZDRNode* node) const;
    void mergeGroups();
    void mergeParts(const std::vector<Part>& parts, bool merge);
    void giveAllPartsAMaterial();
    int64_t componentCountOf(ZDRMeshSourceSemantic semantic) const;
    void addSources(ZDRMesh* mesh, ZDRMeshSourceSemantic semantic) const;
    HBRef<ZDRMeshSource> createSource(
        ZDRMeshSourceSemantic semantic, int64_t inputSet, int64_t componentCount) const;

    // At rest, skinners and morphers are ignored and the plain mesh of the geometry is taken.
    bool mergeTransparent, atRest;
    // Of the nodes from the start to the current one, into the space of the start.
    std::vector<ZDRMatrix4x4> matrices;
    std::vector<Instance> instances;
    int64_t vertexCount = 0;
    HBTable<Kind, HBTable<ZDRMaterial*, std::vector<Part>>> groups;
    std::vector<Part> merged; // the new elements
};

// Collecting

void Flattener::collect(ZDRNode* start)
{
    ZDRNodeIterateCallbacks callbacks{
        .willIterateSubtree = [](ZDRNode* node, void* context) -> int64_t {
            auto& matrices = static_cast<Flattener*>(context)->matrices;
            ZDRMatrix4x4 matrix = kZDRMatrix4x4Identity; // of the start
            // The stack is empty only at the start, whose own transform is thus left out. For
            // other nodes the top is the matrix of the parent.
            if (!matrices.empty())
                ZDRMatrix4x4Mult(
                    ZDRTransformsGetMatrix(node->transforms), matrices.back(), &matrix);
            // Has to be pushed before the node is processed, as collectNode reads the top; the pop
            // after the subtree brings back the matrix of the parent for the siblings.
            matrices.push_back(matrix);
            return kZDRNodeIterationContinue;
        },
        .process = [](ZDRNode* node, void* context) -> int64_t {
            static_cast<Flattener*>(context)->collectNode(node);
            return kZDRNodeIterationContinue;
        },
        .didIterateSubtree =
            [](ZDRNode*, void* context) { static_cast<Flattener*>(context)->matrices.pop_back(); },
    };
    ZDRNodeIterateTree(start, callbacks, false, this);
}

// Null for what isn't merged.
ZDRMesh* Flattener::meshOf(ZDRNode* node) const
{
    // Only the node itself is left out; the walk goes on to its children.
    if (!node->geometry || ZDRNodeIsGizmo(node) || ZDRNodeGetFloor(node))
        return nullptr;
    ZDRSkinner* skinner = atRest ? nullptr : ZDRNodeGetSkinner(node);
    // A skinner that yields no mesh falls through to the morpher, then to the plain mesh.
    if (ZDRMesh* bent = skinner ? ZDRSkinnerGetSkinnedMesh(skinner, node) : nullptr)
        return bent;
    ZDRMorpher* morpher = atRest ? nullptr : ZDRNodeGetMorpher(node);
    if (!morpher)
        return ZDRGeometryGetMesh(node->geometry);
    ZDRMorpherUpdateIfNeeded(morpher, node);
    return ZDRMorpherGetMorphedMesh(morpher);
}

void Flattener::collectNode(ZDRNode* node)
{
    ZDRGeometry* geometry = node->geometry;
    ZDRMesh* mesh = meshOf(node);
    // Returns before anything is counted, so a skipped node takes up no vertices.
    if (!mesh || !ZDRMeshGetVertices(mesh) || !ZDRMeshGetElementsCount(mesh))
        return;
    const ZDRSkinner* skinner = atRest ? nullptr : ZDRNodeGetSkinner(node);
    bool isBentMirrored = skinner && ZDRSkinnerMirrorsMesh(skinner, mesh);
    // Two mirrorings cancel out: if the matrix and the skinner both mirror, the triangles stay as
    // they are. The first vertex is the total so far, so nodes with 8, 24 and 10 vertices begin at
    // 0, 8 and 32.
    Instance instance{mesh, matrices.back(),
        ZDRMatrix4x4IsMirror(matrices.back()) != isBentMirrored, vertexCount,
        ZDRVertexReader(ZDRMeshGetVertices(mesh)).count()};
    vertexCount += instance.vertexCount;

    int64_t materialCount = ZDRGeometryGetMaterialsAndBindInfoCount(geometry);
    // Either of these makes all elements of the node count as transparent, even with opaque
    // materials.
    bool blends = ZDRNodeGetWorldAlpha(node) < 1
        || ZDRMeshContainsSourcesWithSemantic(mesh, kZDRMeshSemanticEdgeAA);
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
        Part part{ZDRMeshGetElementAtIndex(mesh, i), ZDRGeometryGetMaterialAtIndex(geometry, i),
            nullptr, instance.isMirrored, instance.firstVertex, instance.vertexCount};
        // Bind infos repeat like this: with 2 materials, element 3 takes the one at 3 % 2 = 1. The
        // test also keeps a count of 0 away from the remainder.
        if (part.material)
            part.bindInfo = ZDRGeometryGetBindInfoAtIndex(geometry, i % materialCount);
        // From here on each part has one, so that mergeParts can compare them.
        if (!part.bindInfo)
            part.bindInfo = ZDREffectCommonProfileBindInfoCreate();
        // An opaque, double-sided element with normals gets type * 8 + 3; without normals it would
        // be type * 8 + 7. Different kinds never end up in one element.
        Kind kind = ZDRMeshElementGetType(part.element) << 3
            | (ZDRMeshGetNormals(mesh) ? 0 : kLacksNormals)
            | (part.material && ZDRMaterialIsDoubleSided(part.material) ? kDoubleSided : 0)
            | (!blends && isOpaque(part.material) ? kOpaque : 0);
        groups[kind][part.material].push_back(std::move(part));
    }
    instances.push_back(std::move(instance));
}

// Elements

// The indices of several elements in one list. Triangles of mirrored nodes are turned round, to
// face along their normals again.
class IndexList {
public:
    explicit IndexList(ZDRMeshElementType type)
        : type(type)
    {
    }

    void append(const Part& part)
    {
        ZDRIndexReader reader(part.element, part.vertexCount);
        // In a strip the winding depends on the place of a triangle, so swapping corners as below
        // would not work.
        if (type == kZDRMeshElementTriangleStrip)
            return appendStrip(reader, part);
        size_t first = indexes.size();
        // Index 5 of a node whose vertices begin at 8 becomes 13.
        for (uint32_t vertex : ZDRMeshElementListPrimitives(reader))
            indexes.push_back(vertex + uint32_t(part.firstVertex));
        // Lines and points have no side to face.
        if (type != kZDRMeshElementTriangles || !part.isMirrored)
            return;
        // Turns 0, 1, 2 into 0, 2, 1. Begins at the indices just added, since those of earlier
        // parts are already right, and counts on whole triples.
        for (size_t i = first; i < indexes.size(); i += 3)
            std::swap(indexes[i + 1], indexes[i + 2]);
    }

    HBRef<ZDRMeshElement> createElement(uint32_t bytesPerIndex) const
    {
        return ZDRMeshElementCreateWithIndexes(type, indexes, bytesPerIndex);
    }

private:
    // An index without a vertex ends the strip; another one begins behind it.
    void appendStrip(const ZDRIndexReader& reader, const Part& part)
    {
        int64_t begin = 0;
        // Goes one step past the last index, so that the end of the list closes the last run as a
        // gap would.
        for (int64_t i = 0; i <= reader.indexCount(); i++) {
            if (i < reader.indexCount() && reader.hasVertex(reader[i]))
                continue;
            // Fewer than three indices make no triangle.
            if (i - begin >= 3)
                appendRun(reader, begin, i, part);
            begin = i + 1;
        }
    }

    // Strips are joined by repeated indices, whose triangles have no area. The number of them keeps
    // the winding: a triangle at an odd place is turned round.
    void appendRun(const ZDRIndexReader& reader, int64_t begin, int64_t end, const Part& part)
    {
        auto base = uint32_t(part.firstVertex);
        // Triangle n of a strip begins at index n. A run that begins at 3 was odd in its old strip
        // and must be odd in the new one, too; mirroring flips that.
        bool isOdd = (begin + part.isMirrored) % 2; // the place for the first triangle
        if (!indexes.empty()) {
            // After 0, 1, 2 an even run 7, 8, 9 is joined as 2, 2, 7: three more make six, and the
            // run begins at place 6. An odd one gets only 2, 7 and begins at place 5.
            indexes.push_back(indexes.back());
            if ((indexes.size() + 1) % 2 != isOdd)
                indexes.push_back(indexes.back());
            indexes.push_back(reader[begin] + base);
        } else if (isOdd) {
            // Nothing to join yet: the first index twice moves the first triangle from place 0 to
            // place 1.
            indexes.push_back(reader[begin] + base);
        }
        for (int64_t i = begin; i < end; i++)
            indexes.push_back(reader[i] + base);
    }

    ZDRMeshElementType type;
    std::vector<uint32_t> indexes;
};

void Flattener::mergeParts(const std::vector<Part>& parts, bool merge)
{
    // With 65535 vertices the highest index is 65534, so the value 65535, which ends a strip in
    // common graphics interfaces, is never a vertex in a 2-byte list.
    uint32_t bytesPerIndex = vertexCount < 65536 ? 2 : 4;
    // When merging, the loop runs once over all parts; otherwise each part becomes an element of
    // its own.
    for (size_t first = 0, last; first < parts.size(); first = last) {
        Part result = parts[first];
        // Read now, because the new element takes the place of this one below.
        bool isDoubleSided = ZDRMeshElementGetDoubleSided(result.element);
        IndexList indexes(ZDRMeshElementGetType(result.element));
        last = merge ? parts.size() : first + 1;
        for (size_t i = first; i < last; i++) {
            indexes.append(parts[i]);
            // Differing bind infos don't stop the merge: the one of the first part goes for all.
            if (!HBEqual(parts[i].bindInfo, result.bindInfo))
                ZDRLogWarn("Merging 2 renderer elements with different bind infos");
        }
        result.element = indexes.createElement(bytesPerIndex);
        ZDRMeshElementSetDoubleSided(result.element, isDoubleSided);
        merged.push_back(std::move(result));
    }
}

// Material i paints element i, so one without would shift all after it.
void Flattener::giveAllPartsAMaterial()
{
    HBRef<ZDRMaterial> plain;
    for (Part& part : merged) {
        if (part.material)
            continue;
        // Created only if needed, and then shared by all parts that lack one.
        if (!plain)
            plain = ZDRMaterialCreate();
        part.material = plain;
    }
}

// Orders by name, then by size. A missing name counts as an empty one and comes first. Equal parts
// keep their order only because the sort is a stable one.
bool comesBefore(const Part& a, const Part& b)
{
    const HBString *nameA = ZDRMaterialGetName(a.material), *nameB = ZDRMaterialGetName(b.material);
    int order = (nameA ? nameA->text() : "").compare(nameB ? nameB->text() : "");
    return order ? order < 0
                 : ZDRMeshElementGetCount(a.element) < ZDRMeshElementGetCount(b.element);
}

// Vertex data

void transform(ZDRMeshSourceSemantic semantic, const Instance& instance,
    const ZDRMatrix4x4& normalMatrix, double* numbers)
{
    // Other semantics, such as colours, pass through here unchanged.
    ZDRVector3 value{numbers[0], numbers[1], numbers[2]};
    if (semantic == kZDRMeshSemanticVertex)
        ZDRVector3MultMatrix4x4(value, instance.matrix, &value);
    else if (semantic == kZDRMeshSemanticNormal)
        ZDRVector3Rotate(value, normalMatrix, &value);
    else if (semantic == kZDRMeshSemanticTexTangent)
        ZDRVector3Rotate(value, instance.matrix, &value);
    if (semantic == kZDRMeshSemanticTexTangent && instance.isMirrored)
        numbers[3] = -numbers[3]; // the side on which the other axis of the texture lies
    numbers[0] = value.x, numbers[1] = value.y, numbers[2] = value.z;
}

void append(const Instance& instance, const ZDRMeshSource* source, ZDRVertexWriter* writer)
{
    ZDRVertexReader reader(source);
    ZDRMeshSourceSemantic semantic = ZDRMeshSourceGetSemantic(source);
    // Under an uneven scale a normal turned by the plain matrix would no longer stand upright on
    // its surface. Tangents lie in the surface and do take the plain matrix.
    ZDRMatrix4x4 normalMatrix = ZDRMatrix4x4GetNormalMatrix(instance.matrix);
    // A position has at least three components once it is turned; for others the writer knows what
    // stands for a missing one.
    int64_t fewest = semantic == kZDRMeshSemanticVertex ? 3 : 0;
    // A position with 2 components is handled with 3, the third starting from 0; other data with 2
    // keep 2. Anything beyond 4 is cut off.
    int64_t numberCount = std::clamp<int64_t>(reader.componentCount(), fewest, 4);
    // A source longer than the positions must not run into the vertices of the next node.
    int64_t count = std::min(reader.count(), instance.vertexCount);
    for (int64_t i = 0; i < count; i++) {
        double numbers[4] = {};
        reader.read(i, numbers, int(numberCount));
        transform(semantic, instance, normalMatrix, numbers);
        writer->write(instance.firstVertex + i, numbers, numberCount);
    }
}

HBRef<ZDRMeshSource> Flattener::createSource(
    ZDRMeshSourceSemantic semantic, int64_t inputSet, int64_t componentCount) const
{
    auto source = ZDRMeshSourceCreateMutable(
        nullptr, semantic, vertexCount, componentCount, kHBNumberTypeFloat);
    if (!source)
        return nullptr;
    ZDRVertexWriter writer(source);
    // Must come before the nodes write theirs, which then replace the white. Zeros would turn the
    // vertices of nodes without colours black.
    if (semantic == kZDRMeshSemanticColor) { // white where a node has none
        static constexpr double ones[] = {1, 1, 1, 1};
        for (int64_t i = 0; i < vertexCount; i++)
            writer.write(i, ones, 4);
    }
    for (const Instance& instance : instances) {
        // A node without this input set is passed over, and its range keeps what it had.
        if (auto part = ZDRMeshGetSourceWithSemanticAtIndex(instance.mesh, semantic, inputSet))
            append(instance, part, &writer);
    }
    // Only after the last write, as the writer works on the mutable source.
    ZDRMeshSourceMakeImmutable(source);
    return source;
}

// 0 for what is left out: joints, weights and edges.
int64_t Flattener::componentCountOf(ZDRMeshSourceSemantic semantic) const
{
    // The entries after the first five are filled with 0 by the language, and addSources leaves
    // out a semantic on that 0.
    static constexpr int64_t kComponents[kZDRMeshSemanticCount] = {3, 3, 4, 2, 4};
    if (semantic != kZDRMeshSemanticVertex || instances.empty())
        return kComponents[semantic];
    // As the first node has them, but a position that is turned needs three.
    ZDRVertexReader positions(ZDRMeshGetVertices(instances.front().mesh));
    return std::clamp<int64_t>(positions.componentCount(), 3, 4);
}

void Flattener::addSources(ZDRMesh* mesh, ZDRMeshSourceSemantic semantic) const
{
    int64_t components = componentCountOf(semantic), sourceCount = 0;
    for (const Instance& instance : instances) {
        int64_t count = ZDRMeshGetSourcesCountForSemantic(instance.mesh, semantic);
        // The node with the most input sets decides: if one has 2 and another has 1, the result
        // has 2.
        sourceCount = std::max(sourceCount, count);
        // Warns once for each source that is dropped.
        for (int64_t i = 0; i < count && !components; i++)
            ZDRLogWarn("__MergeMeshSources unknown source type\n");
    }
    for (int64_t inputSet = 0; inputSet < sourceCount && components; inputSet++) {
        if (auto source = createSource(semantic, inputSet, components))
            ZDRMeshAddSource(mesh, source);
    }
}

// The result

void Flattener::mergeGroups()
{
    bool hasMaterials = false;
    for (auto [kind, materials] : groups) {
        for (auto [material, parts] : materials) {
            hasMaterials |= material != nullptr;
            // Parts without a material are never merged, and transparent ones only on request.
            mergeParts(parts, material && (mergeTransparent || kind & kOpaque));
        }
    }
    // Without this the result would gain plain materials that no node had.
    if (!hasMaterials)
        return;
    // Before sorting, since the comparison reads the name of each material.
    giveAllPartsAMaterial();
    std::stable_sort(merged.begin(), merged.end(), comesBefore);
}

HBRef<ZDRGeometry> Flattener::createGeometry()
{
    mergeGroups();
    auto geometry = ZDRGeometryCreate();
    auto mesh = ZDRMeshCreate();
    for (const Part& part : merged) {
        ZDRMeshAppendElement(mesh, part.element);
        // By now either all parts have a material or none has, so materials and elements keep the
        // same index.
        if (part.material)
            ZDRGeometryAppendMaterialWithBindInfo(geometry, part.material, part.bindInfo);
    }
    for (int32_t semantic = 0; semantic < kZDRMeshSemanticCount; semantic++)
        addSources(mesh, ZDRMeshSourceSemantic(semantic));
    ZDRGeometrySetMesh(geometry, mesh);
    return geometry;
}

} // namespace

HBRef<ZDRGeometry> ZDRCreateFlattenedGeometryFromNodeHierarchy(
    ZDRNode* node, bool mergeTransparent, bool atRest)
{
    Flattener flattener(mergeTransparent, atRest);
    flattener.collect(node);
    return flattener.createGeometry();
}

HBRef<ZDRGeometry> ZDRCreateFlattenedMeshFromNodeHierarchy(ZDRNode* node)
{
    return ZDRCreateFlattenedGeometryFromNodeHierarchy(node);
}

// Turns all triangles of a mesh round in place. Each element goes through the index list as a
// mirrored part with a shift of 0: a triangle 0, 1, 2 becomes 0, 2, 1, and a strip 0, 1, 2, 3
// becomes 0, 0, 1, 2, 3.
void ZDRMeshTurnElements(ZDRMesh* mesh)
{
    int64_t vertexCount = ZDRVertexReader(ZDRMeshGetVertices(mesh)).count();
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
        ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, i);
        IndexList indexes(ZDRMeshElementGetType(element));
        indexes.append({element, nullptr, nullptr, true, 0, vertexCount});
        auto turned = indexes.createElement(ZDRBytesPerIndexForVertexCount(vertexCount));
        // The new element knows only its type and indices; what else the old one carries is handed
        // over before it is replaced.
        ZDREntityCopyTo(element, turned);
        ZDRMeshElementSetDoubleSided(turned, ZDRMeshElementGetDoubleSided(element));
        // Takes the same place, so that material i still paints element i.
        ZDRMeshReplaceElementAtIndex(mesh, turned, i);
    }
}
