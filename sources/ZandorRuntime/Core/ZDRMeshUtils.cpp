/*
 * Builds, merges, transforms, interleaves and measures meshes. The functions that return a mesh
 * work on a copy or a new one and put fresh sources into it, so the mesh they were given stays as
 * it is; only the last few, which convert strips and shrink components, change what they get in
 * place. Vertex loops take their limit from ZDRVertexReader, which counts the values that are
 * really there. Merging depends on one running vertex offset that the elements and the sources
 * must agree on.
 */
#include "ZandorRuntime/Core/ZDRMeshUtils.h"

#include "ZandorRuntime/Core/ZDRComponent.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRSourceAccessorInternal.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cassert>
#include <cfloat>
#include <cmath>

HBRef<ZDRMesh> ZDRMeshCreateWithMeshSourcesAndMeshElements(
    const HBArray* sources, const HBArray* elements)
{
    auto mesh = ZDRMeshCreate();
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources))
        ZDRMeshAddSource(mesh, source);
    for (ZDRMeshElement* element : HBEach<ZDRMeshElement>(elements))
        ZDRMeshAppendElement(mesh, element);
    return mesh;
}

HBRef<ZDRGeometry> ZDRGeometryCreateWithMeshSourcesAndMeshElements(
    const HBArray* sources, const HBArray* elements)
{
    auto mesh = ZDRMeshCreateWithMeshSourcesAndMeshElements(sources, elements);
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, mesh);
    return geometry;
}

// Merging

// One source with the values of all meshes, in order.
static HBRef<ZDRMeshSource> createMergedSource(
    const HBArray* meshes, ZDRMeshSourceSemantic semantic, int64_t components, int64_t vertexCount)
{
    auto merged =
        ZDRMeshSourceCreateMutable(nullptr, semantic, vertexCount, components, kHBNumberTypeFloat);
    if (!merged)
        return nullptr;
    ZDRVertexWriter writer(merged);
    int64_t next = 0;
    for (ZDRMesh* mesh : HBEach<ZDRMesh>(meshes)) {
        // Only the first set of an attribute is merged. The loop below runs over the mesh's
        // positions and not over this attribute, so a mesh that lacks it still fills its share of
        // places and the later meshes stay in step with their shifted indices.
        ZDRVertexReader reader(ZDRMeshGetSourceWithSemanticAtIndex(mesh, semantic, 0));
        int64_t count = ZDRVertexReader(ZDRMeshGetVertices(mesh)).count();
        for (int64_t i = 0; i < count; i++)
            writer.set(next++, reader.vector3(i));
    }
    // Only now, since the writer needs a mutable source.
    ZDRMeshSourceMakeImmutable(merged);
    return merged;
}

// The element for vertices that begin at `first`. A strip stays one unless it names a vertex that
// is not there: among more vertices there might be one.
static HBRef<ZDRMeshElement> createShiftedElement(
    const ZDRMeshElement* element, int64_t vertexCount, int64_t first)
{
    ZDRIndexReader reader(element, vertexCount);
    ZDRMeshElementType type = element->type;
    std::vector<uint32_t> indexes;
    // The loop stops at the first index without a vertex. In a mesh of 4 vertices the strip 0 1 2
    // 9 yields three indices of four, which sends it to the list below.
    if (type == kZDRMeshElementTriangleStrip) {
        for (int64_t i = 0; i < reader.indexCount() && reader.hasVertex(reader[i]); i++)
            indexes.push_back(reader[i]);
    }
    // Also the way for the other types: their list is still empty here, so it is shorter than the
    // element's unless that has no indices. They keep their type, and only a broken strip becomes
    // a list of triangles.
    if (int64_t(indexes.size()) < reader.indexCount()) {
        indexes = ZDRMeshElementListPrimitives(reader);
        if (type == kZDRMeshElementTriangleStrip)
            type = kZDRMeshElementTriangles;
    }
    for (uint32_t& index : indexes)
        index += uint32_t(first);
    // The highest index is first + vertexCount - 1, so up to 65535 vertices two bytes do and the
    // index 0xFFFF is never needed in them. The choice is made for each element: early meshes can
    // keep two bytes while later ones take four.
    return ZDRMeshElementCreateWithIndexes(type, indexes, first + vertexCount > 0xFFFF ? 4 : 2);
}

HBRef<ZDRMesh> ZDRMeshCreateByMergingMeshes(const HBArray* meshes)
{
    assert(HBArrayHoldsOnly<ZDRMesh>(meshes));
    // A single mesh is copied with everything it has, while merging keeps only positions, normals
    // and the first texture coordinates as floats. An empty array gives null.
    if (meshes->count() < 2)
        return meshes->count() ? ZDRMeshCreateCopy(meshes->at<ZDRMesh>(0)) : nullptr;
    auto merged = ZDRMeshCreate();
    int64_t vertexCount = 0;
    for (ZDRMesh* mesh : HBEach<ZDRMesh>(meshes)) {
        int64_t count = ZDRVertexReader(ZDRMeshGetVertices(mesh)).count();
        // The elements are shifted by the number of vertices in the meshes before theirs, so the
        // offset grows only after all elements of this mesh are done. With meshes of 100 and 50
        // vertices, index 3 of the second becomes 103.
        for (ZDRMeshElement* element : HBEach<ZDRMeshElement>(mesh->elements)) {
            auto shifted = createShiftedElement(element, count, vertexCount);
            ZDRMeshAppendElement(merged, shifted);
        }
        vertexCount += count;
    }
    // Each of these is made even when no mesh has it. Colours, tangents, joints and weights are
    // not carried over.
    static constexpr std::pair<ZDRMeshSourceSemantic, int64_t> kSources[] = {
        {kZDRMeshSemanticVertex, 3}, {kZDRMeshSemanticNormal, 3}, {kZDRMeshSemanticTexcoord, 2}};
    for (auto [semantic, components] : kSources) {
        auto source = createMergedSource(meshes, semantic, components, vertexCount);
        if (!source)
            return nullptr;
        ZDRMeshAddSource(merged, source);
    }
    return merged;
}

HBRef<ZDRGeometry> ZDRGeometryMergeMeshes(const HBArray* meshes)
{
    auto mesh = ZDRMeshCreateByMergingMeshes(meshes);
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, mesh);
    return geometry;
}

// Transforming

static ZDRVector3 loadValue(ZDRBaseType type, const uint8_t* value, int64_t components)
{
    // Components that the value lacks stay 0. The caller passes at most 3, the size of this array.
    // The numbers are taken as stored, without scaling to a unit.
    double numbers[3] = {};
    int64_t size = ZDRSizeOfBaseType(type);
    for (int64_t i = 0; i < components; i++)
        numbers[i] = ZDRComponentRead(type, value + i * size);
    return {numbers[0], numbers[1], numbers[2]};
}

static void storeValue(
    ZDRBaseType type, uint8_t* value, int64_t components, const ZDRVector3& vector)
{
    const double numbers[] = {vector.x, vector.y, vector.z};
    // Whole-number types get the nearest value, so 89.8 is stored as 90. Half floats are named
    // separately so that they keep their fractions.
    bool isFloating = ZDRBaseTypeIsFloatingValue(type) || type == kZDRBaseTypeHalf;
    int64_t size = ZDRSizeOfBaseType(type);
    for (int64_t i = 0; i < components; i++)
        ZDRComponentWrite(type, value + i * size, isFloating ? numbers[i] : std::round(numbers[i]));
}

// Changes the values in place, so callers pass the accessor of a copy or of a destination. Nothing
// happens when the data is not mutable or the range is not all there. Lengths are not restored:
// directions come out as long as the matrix makes them.
void ZDRTransformFloatsInAccessor(const ZDRSourceAccessor* accessor, int64_t first, int64_t count,
    const ZDRMatrix4x4& matrix, bool asDirections)
{
    auto data = HBCast<HBMutableData>(ZDRSourceAccessorGetData(accessor));
    if (!data || !ZDRSourceAccessorHoldsValues(accessor, first, count))
        return;
    ZDRMatrix4x4 m = matrix;
    // At most x, y and z change; a fourth component keeps its bytes.
    int64_t components = std::min<int64_t>(accessor->componentsCountPerValue, 3);
    bool hasFloats = accessor->baseType == kZDRBaseTypeFloat && components == 3;
    uint8_t* value = data->mutableBytes() + accessor->offset + first * accessor->stride;
    for (int64_t i = 0; i < count; i++, value += accessor->stride) {
        ZDRVector3 vector;
        float floats[3];
        if (hasFloats) {
            // Copied by memcpy, since offset and stride need not align the value for floats.
            std::memcpy(floats, value, sizeof floats);
            vector = {floats[0], floats[1], floats[2]};
        } else {
            vector = loadValue(accessor->baseType, value, components);
        }
        if (asDirections)
            ZDRVector3Rotate(vector, m, &vector);
        else
            ZDRVector3MultMatrix4x4(vector, m, &vector);
        if (hasFloats) {
            floats[0] = float(vector.x), floats[1] = float(vector.y), floats[2] = float(vector.z);
            std::memcpy(value, floats, sizeof floats);
        } else {
            storeValue(accessor->baseType, value, components, vector);
        }
    }
}

bool ZDRTransformAndAppendMeshSource(ZDRMeshSource* destination, const ZDRMeshSource* source,
    const ZDRMatrix4x4* matrix, int64_t first)
{
    // The values are first copied to the destination and then transformed there, so the source is
    // only read. The destination must already have room from `first` on; without a matrix the copy
    // is all that happens.
    if (!ZDRSourceAccessorCopyDataToAccessor(source->accessor, destination->accessor, first)) {
        ZDRLogErr("ZDRSourceAccessorCopyDataToAccessor failed");
        return false;
    }
    bool areDirections = destination->semantic == kZDRMeshSemanticNormal
        || destination->semantic == kZDRMeshSemanticTexTangent;
    if (matrix) {
        ZDRTransformFloatsInAccessor(
            destination->accessor, first, source->accessor->count, *matrix, areDirections);
    }
    return true;
}

static void replaceByTransformedCopy(
    ZDRMesh* mesh, ZDRMeshSource* source, const ZDRMatrix4x4& matrix, bool areDirections)
{
    if (!source)
        return;
    // The mesh may still share this source with the one it was copied from, so the values are
    // changed in a copy that then takes its place.
    auto copy = ZDRMeshSourceCreateDeepCopy(source);
    int64_t count = ZDRVertexReader(copy).count(); // the accessor may promise more
    ZDRTransformFloatsInAccessor(copy->accessor, 0, count, matrix, areDirections);
    ZDRMeshSetSourceWithInputSet(mesh, copy, 0);
}

// Tangents lie in the surface and go with it. Their fourth component says on which side of them the
// other axis of the texture lies, which changes in a mirror.
static void turnTangents(ZDRMesh* mesh, const ZDRMatrix4x4& matrix)
{
    // A negative result is taken for a mirroring matrix, and each w then changes its sign: 1
    // becomes -1.
    double side = ZDRMatrix4x4Dot(matrix) < 0 ? -1 : 1;
    for (int64_t i = 0; i < ZDRMeshGetSourcesCountForSemantic(mesh, kZDRMeshSemanticTexTangent);
         i++) {
        auto tangents = ZDRMeshSourceCreateDeepCopy(
            ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexTangent, i));
        ZDRVertexReader reader(tangents);
        ZDRVertexWriter writer(tangents);
        for (int64_t vertex = 0; vertex < reader.count(); vertex++) {
            auto [x, y, z, w] = reader.vector4(vertex);
            // Only x, y and z are turned; w is a sign and not a direction, so it is kept apart.
            // Each vertex is read before it is written, which lets reader and writer share the
            // copy.
            ZDRVector3 tangent{x, y, z};
            ZDRVector3Rotate(tangent, matrix, &tangent);
            writer.set(vertex, ZDRVector4{tangent.x, tangent.y, tangent.z, w * side});
        }
        ZDRMeshSetSourceWithInputSet(mesh, tangents, i);
    }
}

// The mesh with its positions and tangents where they are to be.
static HBRef<ZDRMesh> createTransformedCopy(ZDRMesh* mesh, const ZDRMatrix4x4& matrix)
{
    // The normals are left to the callers, which treat them differently.
    auto copy = ZDRMeshCreateCopy(mesh);
    replaceByTransformedCopy(copy, ZDRMeshGetVertices(mesh), matrix, false);
    turnTangents(copy, matrix);
    return copy;
}

HBRef<ZDRMesh> ZDRMeshCopyWithTransform(ZDRMesh* mesh, const ZDRMatrix4x4& matrix)
{
    auto copy = createTransformedCopy(mesh, matrix);
    ZDRMatrix4x4 normalMatrix = kZDRMatrix4x4Identity; // stays so for a singular matrix
    // Normals need a matrix of their own when the scale is uneven. If x is doubled, a slope with a
    // normal along (1, 1, 0) becomes flatter towards x and its normal must point along (0.5, 1,
    // 0), while the matrix itself would give (2, 1, 0).
    ZDRMatrix4x4ComputeNormalMatrix(matrix, &normalMatrix);
    replaceByTransformedCopy(copy, ZDRMeshGetNormals(mesh), normalMatrix, true);
    return copy;
}

HBRef<ZDRMesh> ZDRCreateTransformedGeometry(ZDRMesh* mesh, const ZDRMatrix4x4& matrix)
{
    auto copy = createTransformedCopy(mesh, matrix);
    if (ZDRMeshSource* source = ZDRMeshGetNormals(mesh)) {
        auto normals = ZDRMeshSourceCreateDeepCopy(source);
        ZDRVertexReader reader(source);
        ZDRVertexWriter writer(normals);
        for (int64_t i = 0; i < reader.count(); i++) {
            ZDRVector3 normal = reader.vector3(i);
            // Here the matrix itself is applied to the normals, and each is brought back to unit
            // length, which ZDRMeshCopyWithTransform does not do.
            ZDRVector3RotateAndScale(normal, matrix, &normal);
            ZDRVector3Normalize(&normal);
            writer.set(i, normal);
        }
        ZDRMeshSetSourceWithInputSet(copy, normals, 0);
    }
    return copy;
}

// Interleaving

// What a value takes in a block: its stride, but no more of what lay beside it before.
static int64_t interleavedLength(const ZDRSourceAccessor* accessor)
{
    // A value of 12 bytes from an old block with a stride of 32 takes 12. Three bytes with a
    // stride of 4 keep their padding and take 4, and three bytes packed at a stride of 3 take 3.
    int64_t rounded = (ZDRSourceAccessorGetPlatformValueLength(accessor) + 3) / 4 * 4;
    return std::min(accessor->stride, rounded);
}

HBRef<ZDRMesh> ZDRMeshCreateCopyWithInterleavedSources(ZDRMesh* mesh)
{
    auto sources = ZDRMeshCopyAllSources(mesh);
    // A count of -1 means that no source has been seen yet. The first one sets the count and the
    // others must match it, since a block holds one value of each.
    int64_t stride = 0, count = -1;
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources)) {
        if (count >= 0 && ZDRMeshSourceGetCount(source) != count) {
            ZDRLogWarn("Cannot create an interleaved copy, count mismatch");
            return nullptr;
        }
        count = ZDRMeshSourceGetCount(source);
        // Positions and normals of 12 bytes and texture coordinates of 8 add up to a stride of 32,
        // with offsets of 0, 12 and 24 in the loop below.
        stride += interleavedLength(source->accessor);
    }
    if (count <= 0) // nothing to bring together
        return ZDRMeshCreateCopy(mesh);
    auto data = HBMutableDataCreate(count * stride);
    if (!data)
        return nullptr;

    auto copy = ZDRMeshCreateCopy(mesh);
    // The first source made holds the block. The accessors of the later ones point to it and read
    // the same bytes at their own offsets.
    HBRef<ZDRMeshSource> owner;
    int64_t offset = 0;
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources)) {
        const ZDRSourceAccessor* from = source->accessor;
        auto accessor = ZDRSourceAccessorCreate(
            from->baseType, from->componentsCountPerValue, count, stride, offset);
        accessor->source = owner;
        auto made = owner ? ZDRMeshSourceCreateWithAccessor(accessor, source->semantic)
                          : ZDRMeshSourceCreateWithData(accessor, data, source->semantic);
        if (!owner)
            owner = made;
        // On failure the half-finished copy is dropped; the given mesh has not been touched.
        if (!ZDRSourceAccessorCopyDataToAccessor(from, accessor, 0))
            return nullptr;
        // The set number comes from the given mesh and not from the loop, which runs over all
        // semantics together.
        ZDRMeshSetSourceWithInputSet(copy, made, ZDRMeshGetInputSetForSource(mesh, source));
        // Must be the same length that went into the stride above, or values would overlap or run
        // past the block.
        offset += interleavedLength(from);
    }
    return copy;
}

// Bounding volumes

bool ZDRMeshBarycenter(const ZDRMesh* mesh, ZDRVector3* center)
{
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
    *center = {};
    // The mean of the vertices, whatever the triangles: places that hold several vertices weigh
    // more. Vertices at x = 0, 0 and 3 give 1. Without positions the centre is zero and the result
    // false.
    for (int64_t i = 0; i < positions.count(); i++)
        *center = *center + positions.vector3(i);
    if (positions.count())
        *center = *center / double(positions.count());
    return positions.count() > 0;
}

bool ZDRGeometryBarycenter(ZDRGeometry* geometry, ZDRVector3* center)
{
    const ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    // Without a mesh the centre is left alone; with a mesh that has no positions it is set to
    // zero. Both return false.
    return mesh && ZDRMeshBarycenter(mesh, center);
}

bool ZDRMeshComputeBoundingBox(const ZDRMesh* mesh, ZDRVector3* minimum, ZDRVector3* maximum)
{
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
    // Starts inside out, so the first vertex replaces both corners: (1, 2, 3) and (-1, 5, 0) give
    // (-1, 2, 0) and (1, 5, 3). Without positions the corners stay inside out, so callers must
    // look at the result first.
    ZDRVector3 low{FLT_MAX, FLT_MAX, FLT_MAX}, high = -low;
    for (int64_t i = 0; i < positions.count(); i++) {
        auto [x, y, z] = positions.vector3(i);
        low = {std::min(low.x, x), std::min(low.y, y), std::min(low.z, z)};
        high = {std::max(high.x, x), std::max(high.y, y), std::max(high.z, z)};
    }
    *minimum = low;
    *maximum = high;
    return positions.count() > 0;
}

bool ZDRMeshComputeBoundingSphere(ZDRMesh* mesh, ZDRSphere* sphere)
{
    ZDRVector3 minimum, maximum;
    if (!ZDRGetBoundingBox(mesh, false, &minimum, &maximum))
        return false;
    // The centre is that of the box, and the radius reaches to the farthest vertex instead of the
    // box's corner. Four vertices at distance 1 along x and y get a radius of 1, where the corner
    // would give 1.41. This need not be the smallest sphere possible.
    ZDRVector3 center = (minimum + maximum) * 0.5;
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
    double squared = 0;
    for (int64_t i = 0; i < positions.count(); i++) {
        ZDRVector3 arm = positions.vector3(i) - center;
        // Squares are compared, so that one root at the end is enough.
        squared = std::max(squared, ZDRVector3Dot(arm, arm));
    }
    *sphere = {center, float(std::sqrt(squared))};
    return true;
}

bool ZDRMeshHasPositions(const ZDRMesh* mesh)
{
    return ZDRVertexReader(ZDRMeshGetVertices(mesh)).count() > 0;
}

// Elements and components

bool ZDRMeshElementConvertStripToTriangleList(ZDRMeshElement* element)
{
    // Other types, and strips with indices of another width, are left as they are and also count
    // as success.
    if (element->type != kZDRMeshElementTriangleStrip || element->bytesPerIndex != 2)
        return true;
    auto triangles = ZDRMeshElementListTriangles(ZDRIndexReader(element, INT64_MAX));
    // Two bytes still do, because the list names the same vertices as the strip.
    auto indexes = ZDRIndexDataCreate(triangles, 2);
    ZDRMeshElementSetIndexes(element, indexes, 2);
    element->type = kZDRMeshElementTriangles;
    // The count is of triangles, not indices: a list of 9 indices gives 3. Indices, type and count
    // describe one another and must change together.
    element->count = uint32_t(triangles.size() / 3);
    return true;
}

static void makeCheaper(ZDRMesh* mesh, ZDRMeshSourceSemantic semantic, ZDRBaseType type)
{
    for (int64_t i = 0; i < ZDRMeshGetSourcesCountForSemantic(mesh, semantic); i++) {
        ZDRMeshSource* source = ZDRMeshGetSourceWithSemanticAtIndex(mesh, semantic, i);
        if (!source->accessor || source->accessor->baseType == type)
            continue;
        // The conversion gives null for sources that are not float or are interleaved, and these
        // stay in the mesh as they were. A copy takes the same set number, so the loop's count
        // holds.
        if (auto copy = ZDRMeshSourceCreateCopyWithComponentsBaseType(source, type))
            ZDRMeshSetSourceWithInputSet(mesh, copy, i);
    }
}

void ZDRGeometryMakeSourcesCheaperWhenRelevant(ZDRGeometry* geometry, const HBDictionary*)
{
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    if (!mesh)
        return;
    // Components of normals run from -1 to 1 and need signed bytes; those of colours run from 0 to
    // 1 and can use the whole unsigned range. Three floats shrink from 12 bytes to 4. The mesh
    // itself is changed, so other geometries that show it see the new sources too.
    makeCheaper(mesh, kZDRMeshSemanticNormal, kZDRBaseTypeChar);
    makeCheaper(mesh, kZDRMeshSemanticColor, kZDRBaseTypeUChar);
}
