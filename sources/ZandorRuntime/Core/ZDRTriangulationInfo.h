#pragma once

#include "ZandorRuntime/Core/ZDREdgeArray.h"
#include "ZandorRuntime/Foundation/ZDRIndexSet.h"

#include <array>

struct ZDRMeshSource;

extern HBClass kZDRTriangulationInfoContextClass;

// Which faces meet at the vertices and edges of an element.
struct ZDRTriangulationInfo : HBObject {
    static constexpr HBClass& kClass = kZDRTriangulationInfoContextClass;

    std::vector<HBRef<ZDRIndexSet>> facesAtVertex; // null for a vertex without faces
    std::vector<HBRef<ZDRIndexSet>> facesAtEdge;
    std::vector<std::array<uint64_t, 3>> edgesAtFace; // in ascending order, then zeros
};

uint32_t ZDRTriangulationInfoGetTypeID();
// Edges are numbered as in the array; without one there is nothing to say of them. Null when the
// source has no value.
HBRef<ZDRTriangulationInfo> ZDRTriangulationInfoCreateFromMeshElement(
    const ZDRMeshElement* element, const ZDRMeshSource* vertices, const ZDREdgeArray* edges);

// Of numbers that are in range.
const ZDRIndexSet* ZDRTriangulationInfoGetFacesAtVertexIndex(
    const ZDRTriangulationInfo* info, int64_t vertex);
const ZDRIndexSet* ZDRTriangulationInfoGetFacesAtEdgeIndex(
    const ZDRTriangulationInfo* info, int64_t edge);
const uint64_t* ZDRTriangulationInfoGetEdgesAtFaceIndex(
    const ZDRTriangulationInfo* info, int64_t face); // three

// Joins the faces at edges that lie in the same place with different vertices. The map has a number
// for each edge: its equivalent, or -1.
void ZDRTriangulationInfoMergeEdgesWithEquivalenceMapTable(
    ZDRTriangulationInfo* info, const int64_t* map);
