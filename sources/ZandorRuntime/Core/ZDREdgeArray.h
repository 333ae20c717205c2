#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

#include <vector>

struct ZDRMesh;
struct ZDRMeshElement;

extern HBClass kZDREdgeArrayContextClass;

struct ZDREdge {
    uint64_t first, second; // vertices
    bool operator==(const ZDREdge&) const = default;
};

// Edges without direction. Those of an element are listed once each, with the smaller vertex first,
// and sorted.
struct ZDREdgeArray : HBObject {
    static constexpr HBClass& kClass = kZDREdgeArrayContextClass;

    std::vector<ZDREdge> edges;
    int64_t capacity = 0;
};

uint32_t ZDREdgeArrayGetTypeID();
HBRef<ZDREdgeArray> ZDREdgeArrayCreateFromMeshElement(const ZDRMesh* mesh, int64_t elementIndex);
HBRef<ZDREdgeArray> ZDREdgeArrayCreateFromMeshElement(
    const ZDRMeshElement* element, int64_t vertexCount);

HBRef<ZDREdgeArray> ZDREdgeArrayCreateMutableWithCapacity(int64_t capacity);
void ZDREdgeArrayAddEdge(ZDREdgeArray* array, uint64_t first, uint64_t second); // while it has room

int64_t ZDREdgeArrayGetCount(const ZDREdgeArray* array);
const ZDREdge* ZDREdgeArrayGetEdges(const ZDREdgeArray* array);
const ZDREdge* ZDREdgeArrayGetEdgeAtIndex(const ZDREdgeArray* array, int64_t index); // in range
