#pragma once

#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Math/ZDRFrustum.h"

// A node with a camera from which the whole scene is seen, in its own place once it stands under
// the scene's root, in viewports that are at least as wide as high. With a margin it looks down at
// the scene from a corner. Null for a scene in which nothing can be seen.
HBRef<ZDRNode> ZDRCreateDefaultCameraNode(ZDRScene* scene, bool withMargin);

// Six planes in the order right, left, bottom, top, far, near; the inside is on their positive
// side. The first is false for a node without camera. The viewport is (x, y, width, height).
bool ZDRComputeFrustumPlanesFromNode(ZDRNode* node, const ZDRVector4& viewport, ZDRPlane* planes);
void ZDRExtractFrustumPlanesFromMVP(const ZDRMatrix4x4& matrix, ZDRPlane* planes);

// The plane through the node's origin, in world space, whose normal is a direction of the node.
void ZDRComputeMirrorPlane(ZDRNode* node, const ZDRVector3& normal, ZDRPlane* plane);
// The reflection about that plane for the scene's up axis.
void ZDRComputeMirrorMatrix(ZDRScene* scene, ZDRNode* mirror, ZDRMatrix4x4* matrix);
