/*
 * Lists edges as pairs of vertex numbers. A list is either filled at once from the triangles of a
 * mesh element, or made empty with a fixed capacity and filled edge by edge. In both cases the
 * capacity is the limit for adding, and the getters hand out pointers into the list itself.
 */
#include "ZandorRuntime/Core/ZDREdgeArray.h"

#include "ZandorRuntime/Core/ZDRFaces.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRTriangleEdges.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

constinit HBClass kZDREdgeArrayContextClass{.name = "ZDREdgeArray"};

uint32_t ZDREdgeArrayGetTypeID()
{
    return ZDRTypeRegister(kZDREdgeArrayContextClass);
}

HBRef<ZDREdgeArray> ZDREdgeArrayCreateFromMeshElement(const ZDRMesh* mesh, int64_t elementIndex)
{
    const ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, elementIndex);
    // The mesh has no such element.
    if (!element)
        return nullptr;
    return ZDREdgeArrayCreateFromMeshElement(
        element, ZDRVertexReader(ZDRMeshGetVertices(mesh)).count());
}

HBRef<ZDREdgeArray> ZDREdgeArrayCreateFromMeshElement(
    const ZDRMeshElement* element, int64_t vertexCount)
{
    auto array = HBCreate<ZDREdgeArray>();
    ZDRFaces faces(element, vertexCount);
    ZDRTriangleEdges(faces.corners, vertexCount).forEachEdge([&](uint32_t a, uint32_t b, auto) {
        array->edges.push_back({a, b});
    });
    // Leaves no room, so that adding to a list made from an element is refused.
    array->capacity = int64_t(array->edges.size());
    return array;
}

HBRef<ZDREdgeArray> ZDREdgeArrayCreateMutableWithCapacity(int64_t capacity)
{
    auto array = HBCreate<ZDREdgeArray>();
    // As adding stops at the capacity, the reserved memory is never outgrown and pointers to the
    // edges stay valid.
    array->edges.reserve(size_t(capacity));
    array->capacity = capacity;
    return array;
}

void ZDREdgeArrayAddEdge(ZDREdgeArray* array, uint64_t first, uint64_t second)
{
    // An edge too many is dropped and logged.
    if (int64_t(array->edges.size()) >= array->capacity)
        return ZDRLogErr("ZDREdgeArrayAddEdge out of capacity");
    array->edges.push_back({first, second});
}

int64_t ZDREdgeArrayGetCount(const ZDREdgeArray* array)
{
    return int64_t(array->edges.size());
}

const ZDREdge* ZDREdgeArrayGetEdges(const ZDREdgeArray* array)
{
    return array->edges.data();
}

const ZDREdge* ZDREdgeArrayGetEdgeAtIndex(const ZDREdgeArray* array, int64_t index)
{
    return &array->edges[size_t(index)];
}
