/*
 * Builds tables that link the faces of a mesh element with its vertices and edges. Creation sizes
 * the tables, walks the corners to fill the vertex sets, and, if there is an edge array, looks up
 * each edge among the sorted triangle sides. The getters then index these tables directly, without
 * range checks. Merging is a separate, later step that works on the finished edge sets.
 */
#include "ZandorRuntime/Core/ZDRTriangulationInfo.h"

#include "ZandorRuntime/Core/ZDRFaces.h"
#include "ZandorRuntime/Core/ZDRTriangleEdges.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

constinit HBClass kZDRTriangulationInfoContextClass{.name = "ZDRTriangulationInfo"};

uint32_t ZDRTriangulationInfoGetTypeID()
{
    return ZDRTypeRegister(kZDRTriangulationInfoContextClass);
}

static void findFacesAtVertices(ZDRTriangulationInfo* info, const ZDRFaces& faces)
{
    // Each triangle has three entries in corners and one in numbers, so corners 3 to 5 belong to
    // faces.numbers[1]. The set is made at the first face, which leaves null at vertices that have
    // none.
    for (size_t i = 0; i < faces.corners.size(); i++) {
        auto& set = info->facesAtVertex[faces.corners[i]];
        if (!set)
            set = ZDRIndexSetCreate();
        ZDRIndexSetAddIndex(set, faces.numbers[i / 3]);
    }
}

// An edge belongs to the faces that have it as a side. That from a vertex to itself is a side only
// of faces that name the vertex twice.
static void findFacesAtEdges(
    ZDRTriangulationInfo* info, const ZDRFaces& faces, const ZDREdgeArray* edges)
{
    ZDRTriangleEdges sides(faces.corners, int64_t(info->facesAtVertex.size()));
    std::vector<uint8_t> edgeCounts(info->edgesAtFace.size());
    for (uint64_t edge = 0; edge < edges->edges.size(); edge++) {
        auto [first, second] = edges->edges[edge];
        auto set = ZDRIndexSetCreate();
        // No face has the number -1, so the first side always counts. Sides come in the order of
        // the triangles, so those of one triangle are neighbours and comparing with the last face
        // is enough: corners 5 5 7 have the side 5-7 twice.
        int64_t last = -1;
        for (auto side : sides.sidesBetween(first, second)) {
            uint32_t face = faces.numbers[side.corner() / 3];
            if (face == last)
                continue; // has the side twice
            last = face;
            ZDRIndexSetAddIndex(set, face);
            // A face has room for three edges, but an array that names an edge repeatedly could
            // bring more; those are left out here, though the edge's set still gets the face.
            // Edges are visited in ascending order, which keeps the row sorted.
            if (edgeCounts[face] < 3)
                info->edgesAtFace[face][edgeCounts[face]++] = edge;
        }
        info->facesAtEdge[edge] = set;
    }
}

HBRef<ZDRTriangulationInfo> ZDRTriangulationInfoCreateFromMeshElement(
    const ZDRMeshElement* element, const ZDRMeshSource* vertices, const ZDREdgeArray* edges)
{
    int64_t vertexCount = ZDRVertexReader(vertices).count();
    if (!vertexCount)
        return nullptr;
    auto info = HBCreate<ZDRTriangulationInfo>();
    info->facesAtVertex.resize(size_t(vertexCount));
    // Sized by the element's primitives, because face numbers index it. Without an edge array the
    // rows stay zero and facesAtEdge stays empty.
    info->edgesAtFace.resize(size_t(ZDRIndexReader(element, vertexCount).primitiveCount()));
    ZDRFaces faces(element, vertexCount);
    findFacesAtVertices(info, faces);
    if (edges) {
        info->facesAtEdge.resize(edges->edges.size());
        findFacesAtEdges(info, faces, edges);
    }
    return info;
}

const ZDRIndexSet* ZDRTriangulationInfoGetFacesAtVertexIndex(
    const ZDRTriangulationInfo* info, int64_t vertex)
{
    return info->facesAtVertex[size_t(vertex)];
}

const ZDRIndexSet* ZDRTriangulationInfoGetFacesAtEdgeIndex(
    const ZDRTriangulationInfo* info, int64_t edge)
{
    return info->facesAtEdge[size_t(edge)];
}

const uint64_t* ZDRTriangulationInfoGetEdgesAtFaceIndex(
    const ZDRTriangulationInfo* info, int64_t face)
{
    return info->edgesAtFace[size_t(face)].data();
}

void ZDRTriangulationInfoMergeEdgesWithEquivalenceMapTable(
    ZDRTriangulationInfo* info, const int64_t* map)
{
    auto& faces = info->facesAtEdge;
    for (size_t edge = 0; edge < faces.size(); edge++) {
        int64_t equivalent = map[edge];
        // A pair is joined from its lower edge only. With the map 2 -1 0, edge 0 joins with edge
        // 2, and edge 2 is skipped because 0 lies below it. This test also drops -1 and an edge
        // mapped to itself.
        if (equivalent <= int64_t(edge) || size_t(equivalent) >= faces.size())
            continue;
        auto all = ZDRIndexSetCreateUnionOfIndexSets(faces[edge], faces[size_t(equivalent)]);
        // Both edges now share one set object, so a later change to it would show at both. The
        // rows of edgesAtFace keep their numbers.
        faces[edge] = faces[size_t(equivalent)] = all;
    }
}
