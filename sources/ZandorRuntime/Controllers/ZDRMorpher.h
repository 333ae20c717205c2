#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"

struct ZDRGeometry;
struct ZDRMesh;
struct ZDRMorph;
struct ZDRNode;

extern HBClass kZDRMorpherContextClass;

// Blends the shapes of a node's geometry.
struct ZDRMorpher : ZDREntity {
    static constexpr HBClass& kClass = kZDRMorpherContextClass;

    HBRef<HBObject> morph;
};

HBRef<ZDRMorpher> ZDRMorpherCreate();
HBRef<ZDRMorpher> ZDRMorpherCreateWith(ZDRMorph* morph);
ZDRMorph* ZDRMorpherGetMorph(const ZDRMorpher* morpher); // the shapes that it blends
void ZDRMorpherInputGeometryDidChange(ZDRMorpher* morpher, ZDRGeometry* geometry);
ZDRGeometry* ZDRMorpherGetMorphedGeometry(const ZDRMorpher* morpher);
ZDRMesh* ZDRMorpherGetMorphedMesh(const ZDRMorpher* morpher);
void ZDRMorpherUpdateIfNeeded(ZDRMorpher* morpher, ZDRNode* node); // after its weights have changed
