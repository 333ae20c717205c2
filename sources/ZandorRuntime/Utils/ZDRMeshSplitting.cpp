/*
 * Cuts a mesh with too many vertices into parts that keep within a limit. Element by element,
 * primitives join a growing part until it is full or the next one does not fit; the part then
 * becomes a child node with its own geometry. Vertices used by several parts are copied into each
 * of them. For a whole tree the nodes are listed before the first is changed, and nodes that share
 * a geometry get copies of the first one's container.
 */
#include "ZandorRuntime/Utils/ZDRMeshSplitting.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

namespace {

// The values of some vertices, in the type of the source. A value that a short source lacks is
// zero, in colours one, as it reads in the whole mesh.
HBRef<ZDRMeshSource> createSourceWithVertices(
    const ZDRMeshSource* source, const std::vector<uint32_t>& vertices)
{
    const ZDRSourceAccessor* from = ZDRMeshSourceGetAccessor(source);
    int64_t length = ZDRSourceAccessorGetPlatformValueLength(from);
    // Values start at multiples of 4 bytes: a length of 6 gives a stride of 8 and a padding of 2.
    int64_t stride = (length + 3) / 4 * 4;
    auto accessor = ZDRSourceAccessorCreate(ZDRSourceAccessorGetComponentsValueType(from),
        ZDRSourceAccessorGetComponentsCountPerValue(from), int64_t(vertices.size()), stride, 0);
    ZDRSourceAccessorSetPadding(accessor, stride - length);
    auto data = HBMutableDataCreate(int64_t(vertices.size()) * stride);
    if (!data)
        return nullptr;
    auto part = ZDRMeshSourceCreateWithData(accessor, data, source->semantic);
    ZDRVertexWriter writer(part);
    int64_t count = ZDRVertexReader(source).count();
    uint8_t* to = data->mutableBytes();
    for (size_t i = 0; i < vertices.size(); i++, to += stride) {
        static constexpr double kWhite[] = {1, 1, 1, 1};
        if (vertices[i] < count)
            std::memcpy(to, ZDRSourceAccessorGetValuePtrAtIndex(from, vertices[i]), size_t(length));
        else if (source->semantic == kZDRMeshSemanticColor)
            writer.write(int64_t(i), kWhite, 4);
    }
    return part;
}

// Of the lists that strips become, too.
size_t cornersOfType(ZDRMeshElementType type)
{
    return type == kZDRMeshElementPoints ? 1 : type == kZDRMeshElementLines ? 2 : 3;
}

// Splits the mesh of one node, once. The order of the fields matters for the constructor: the mesh
// is read from the geometry, and the places are counted from the mesh.
class Splitter {
public:
    Splitter(ZDRNode* node, int64_t maximumVertexCount);
    ZDRNode* split();

private:
    void splitElement(int64_t index);
    bool addPrimitive(const uint32_t* corners, size_t count);
    void forgetVerticesFrom(size_t first);
    HBRef<ZDRGeometry> createPartGeometry(int64_t element) const;
    void finishPart(int64_t element);

    ZDRNode* node;
    HBRef<ZDRGeometry> geometry;
    HBRef<ZDRMesh> mesh;
    HBRef<ZDRNode> container;
    int64_t partCount = 0;
    size_t maximumVertexCount;

    // The part that grows now: its vertices, the place of each vertex among them plus 1, and the
    // corners of its primitives.
    std::vector<uint32_t> vertices, places, indexes;
};

Splitter::Splitter(ZDRNode* node, int64_t maximumVertexCount)
    : node(node)
    , geometry(node->geometry)
    , mesh(ZDRGeometryGetMesh(geometry))
    , container(ZDRNodeCreate())
    , maximumVertexCount(size_t(std::max<int64_t>(maximumVertexCount, 3)))
    , places(size_t(ZDRVertexReader(ZDRMeshGetVertices(mesh)).count()))
{
    HBString* name = ZDRNodeGetName(node);
    ZDRNodeSetName(container,
        name ? HBStringCreateWithFormat("%@-splitContainer", name).get() : "splitContainer"_hb);
}

// The references held here keep the geometry and the mesh alive after the node drops its own. The
// container stays valid for the caller as a child of the node.
ZDRNode* Splitter::split()
{
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++)
        splitElement(i);
    ZDRNodeAddChildNode(node, container);
    ZDRNodeSetGeometry(node, nullptr);
    return container;
}

// A part ends as soon as it is full. An element that ends there gets no empty part: without
// vertices that would count as a point at the origin, and stretch the boxes of the nodes above.
void Splitter::splitElement(int64_t index)
{
    ZDRIndexReader reader(ZDRMeshGetElementAtIndex(mesh, index), int64_t(places.size()));
    // Strips arrive as separate triangles, so each step of the loop covers one whole primitive.
    std::vector<uint32_t> corners = ZDRMeshElementListPrimitives(reader);
    size_t count = cornersOfType(reader.type());
    for (size_t i = 0; i < corners.size(); i += count) {
        // The second try starts with an empty part and succeeds, as a primitive has at most 3
        // corners and the limit is at least 3. With a limit of 5 and triangles (0, 1, 2), (2, 1,
        // 3) and (4, 5, 6), the third is refused at vertex 4 and opens the next part.
        if (!addPrimitive(&corners[i], count)) {
            finishPart(index);
            addPrimitive(&corners[i], count);
        }
        if (vertices.size() == maximumVertexCount)
            finishPart(index);
    }
    if (!indexes.empty())
        finishPart(index);
}

// False, with nothing changed, when the part is full before the last corner.
bool Splitter::addPrimitive(const uint32_t* corners, size_t count)
{
    // Marks where to cut the list if the primitive is refused. The order of corners counts: with a
    // limit of 4 and vertices 0, 1, 2 in the part, (2, 1, 3) fits, but (3, 2, 1) fills the part
    // before its last corner.
    size_t before = vertices.size();
    for (size_t i = 0; i < count; i++) {
        uint32_t& place = places[corners[i]];
        if (!place) {
            vertices.push_back(corners[i]);
            place = uint32_t(vertices.size());
        }
        if (vertices.size() == maximumVertexCount && i + 1 < count) {
            forgetVerticesFrom(before);
            return false;
        }
    }
    // Waits until all corners have a place, so a refused primitive leaves no indexes behind.
    for (size_t i = 0; i < count; i++)
        indexes.push_back(places[corners[i]] - 1);
    return true;
}

// Clears only the entries of the dropped vertices, which spares a pass over the whole mesh for
// each part. From 0 it empties the part.
void Splitter::forgetVerticesFrom(size_t first)
{
    for (size_t i = first; i < vertices.size(); i++)
        places[vertices[i]] = 0;
    vertices.resize(first);
}

HBRef<ZDRMeshElement> createElement(
    const ZDRMeshElement* original, const std::vector<uint32_t>& indexes, uint32_t bytesPerIndex)
{
    ZDRMeshElementType type = ZDRMeshElementGetType(original);
    // The indexes are a plain list by now and would draw other triangles if read as a strip.
    if (type == kZDRMeshElementTriangleStrip)
        type = kZDRMeshElementTriangles;
    auto element = ZDRMeshElementCreateWithIndexes(type, indexes, bytesPerIndex);
    ZDRMeshElementSetDoubleSided(element, ZDRMeshElementGetDoubleSided(original));
    return element;
}

uint32_t smallestBytesPerIndex(size_t vertexCount)
{
    // 255 vertices have indexes up to 254 and take one byte each; 256 vertices take two.
    return vertexCount < 256 ? 1 : vertexCount < 65536 ? 2 : 4;
}

HBRef<ZDRGeometry> Splitter::createPartGeometry(int64_t element) const
{
    auto partMesh = ZDRMeshCreate();
    auto partGeometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(partGeometry, partMesh);
    ZDRMeshAppendElement(partMesh,
        createElement(ZDRMeshGetElementAtIndex(mesh, element), indexes,
            smallestBytesPerIndex(vertices.size()))
            .get());
    // All sources get the same vertices in the same order, so one index still picks matching
    // values from each.
    HBRef<HBArray> sources = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources)) {
        if (auto part = createSourceWithVertices(source, vertices))
            ZDRMeshAddSource(partMesh, part);
    }
    if (ZDRMaterial* material = ZDRGeometryGetMaterialAtIndex(geometry, element)) {
        // The number wraps when there are fewer materials than elements: of 3, element 4 takes
        // number 1.
        int64_t index = element % ZDRGeometryGetMaterialsAndBindInfoCount(geometry);
        ZDRGeometryAppendMaterialWithBindInfo(
            partGeometry, material, ZDRGeometryGetBindInfoAtIndex(geometry, index));
    }
    return partGeometry;
}

void Splitter::finishPart(int64_t element)
{
    auto part = ZDRNodeCreate();
    ZDRNodeSetName(part,
        HBStringCreateWithFormat("%@-split%ld", ZDRNodeGetName(container), partCount++).get());
    // Must come before the vertices and indexes are cleared below, since the geometry is built
    // from them.
    ZDRNodeSetGeometry(part, createPartGeometry(element).get());
    ZDRNodeAddChildNode(container, part);
    forgetVerticesFrom(0);
    indexes.clear();
}

bool mustBeSplit(const ZDRNode* node, int64_t maximumVertexCount)
{
    if (!node->geometry || ZDRNodeGetSkinner(node) || ZDRNodeGetMorpher(node))
        return false;
    const ZDRMesh* mesh = ZDRGeometryGetMesh(node->geometry);
    return mesh && ZDRVertexReader(ZDRMeshGetVertices(mesh)).count() > maximumVertexCount;
}

} // namespace

ZDRNode* ZDRSplitMeshIfNeeded(ZDRNode* node, int64_t maximumVertexCount)
{
    return mustBeSplit(node, maximumVertexCount) ? Splitter(node, maximumVertexCount).split()
                                                 : nullptr;
}

void ZDRSplitMeshesIfNeededInNodeTree(ZDRNode* root, int64_t maximumVertexCount)
{
    // Children first: of nodes with one geometry the first gives the parts their names.
    std::vector<ZDRNode*> nodes;
    auto collect = [](ZDRNode* node, void* nodes) -> int64_t {
        static_cast<std::vector<ZDRNode*>*>(nodes)->push_back(node);
        return kZDRNodeIterationContinue;
    };
    ZDRNodeIterateTree(root, {nullptr, collect, nullptr}, true, &nodes);
    // The reference in the key keeps a geometry alive after its nodes let go of it, so a new
    // geometry cannot appear at the same address and be taken for it.
    HBTable<HBRef<ZDRGeometry>, ZDRNode*> containers;
    for (ZDRNode* node : nodes) {
        if (!mustBeSplit(node, maximumVertexCount))
            continue;
        // Held here because the split takes the geometry from the node before it is used as a key.
        HBRef<ZDRGeometry> geometry = node->geometry;
        if (ZDRNode* container = containers.get(geometry)) {
            ZDRNodeAddChildNode(node, ZDRNodeCreateCopy(container, true).get());
            ZDRNodeSetGeometry(node, nullptr);
        } else {
            containers.set(geometry, ZDRSplitMeshIfNeeded(node, maximumVertexCount));
        }
    }
}
