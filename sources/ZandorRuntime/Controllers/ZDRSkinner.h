#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Math/ZDRAABB.h"

struct ZDRGeometry;
struct ZDRMesh;
struct ZDRMeshElement;
struct ZDRNode;
struct ZDRSkin;
struct ZDRVector4;

extern HBClass kZDRSkinnerContextClass;

// Bends a node's geometry with the joints of a skeleton.
struct ZDRSkinner : ZDREntity {
    static constexpr HBClass& kClass = kZDRSkinnerContextClass;
};

HBRef<ZDRSkinner> ZDRSkinnerCreate();
ZDRSkin* ZDRSkinnerGetSkin(const ZDRSkinner* skinner);
void ZDRSkinnerInputGeometryDidChange(ZDRSkinner* skinner, ZDRGeometry* geometry);
ZDRMesh* ZDRSkinnerGetSkinnedMesh(ZDRSkinner* skinner);
bool ZDRSkinnerUsesSoftwareRendering(const ZDRSkinner* skinner);
void ZDRSkinnerSetForcesSoftwareRendering(ZDRSkinner* skinner, bool flag);
bool ZDRSkinnerUpdateCurrentMesh(ZDRSkinner* skinner, ZDRNode* node);
void ZDRSkinnerMakeCurrentMesh(ZDRSkinner* skinner, ZDRNode* node);
// The rows of the joints' matrices that bend this element on the GPU, three for each joint.
const ZDRVector4* ZDRSkinnerGetJointMatricesForElement(
    ZDRSkinner* skinner, ZDRMeshElement* element, int64_t* rowCount);
// Around the joints, in the node's space.
void ZDRSkinnerGetBoundingBox(ZDRSkinner* skinner, ZDRNode* node, ZDRAABB* box);
