#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"

struct ZDRMeshElement;
struct ZDRMorpher;

extern HBClass kZDRSkinContextClass;

// Which joints move which vertices.
struct ZDRSkin : ZDREntity {
    static constexpr HBClass& kClass = kZDRSkinContextClass;
};

void ZDRSkinSetInfluencingMorpher(ZDRSkin* skin, ZDRMorpher* morpher);

uint32_t ZDRSkinGetMaxInfluencesPerVertex(const ZDRSkin* skin);

// The influences of vertex v are those from starts[v] to starts[v + 1]. Valid until a vertex is
// appended; all null when there are none.
void ZDRSkinGetVertexWeightsPointers(
    const ZDRSkin* skin, const int64_t** starts, const int16_t** joints, const float** weights);
// After the same has been done in the sources of the mesh.
void ZDRSkinAppendCopyOfVertex(ZDRSkin* skin, int64_t vertex);
// The joints that hardware needs to bend this element.
void ZDRSkinSetJointsForElement(
    ZDRSkin* skin, ZDRMeshElement* element, const int32_t* joints, int64_t count);
