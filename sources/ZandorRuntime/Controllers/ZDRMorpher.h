#pragma once

#include "ZandorRuntime/Controllers/ZDRMeshBending.h"
#include "ZandorRuntime/Controllers/ZDRMeshParts.h"
#include "ZandorRuntime/Core/ZDREntity.h"

struct ZDRGeometry;
struct ZDRMesh;
struct ZDRMorph;
struct ZDRNode;

extern HBClass kZDRMorpherContextClass;

// Blends the shapes of a node's geometry into a mesh of its own.
struct ZDRMorpher : ZDREntity {
    static constexpr HBClass& kClass = kZDRMorpherContextClass;

    HBRef<ZDRMorph> morph;
    HBRef<ZDRGeometry> baseGeometry;    // the node's
    HBRef<ZDRGeometry> morphedGeometry; // null until it is asked for

    // With what it was last blended.
    ZDRMeshParts base;
    std::vector<uint32_t> sharers;    // of its normals
    std::vector<ZDRMeshState> shapes; // of the targets
    uint32_t changeCount = 0;         // of the morph
    int32_t calculationMode = 0;
    std::vector<float> weights;
    uint32_t blendCount = 0;
};

uint32_t ZDRMorpherGetTypeID();
HBRef<ZDRMorpher> ZDRMorpherCreate(); // with an empty morph
HBRef<ZDRMorpher> ZDRMorpherCreateWith(ZDRMorph* morph);
HBRef<ZDRMorpher> ZDRMorpherCreateCopy(ZDRMorpher* morpher); // with a morph of its own
ZDRMorph* ZDRMorpherGetMorph(const ZDRMorpher* morpher);
void ZDRMorpherSetMorph(ZDRMorpher* morpher, ZDRMorph* morph);

void ZDRMorpherInputGeometryDidChange(ZDRMorpher* morpher, ZDRGeometry* geometry);
ZDRGeometry* ZDRMorpherGetMorphedGeometry(ZDRMorpher* morpher); // null without a base
ZDRMesh* ZDRMorpherGetMorphedMesh(ZDRMorpher* morpher);
void ZDRMorpherUpdateIfNeeded(ZDRMorpher* morpher, ZDRNode* node); // in each frame
