#pragma once

#include "ZandorRuntime/Core/ZDRNode.h"

struct ZDRScene;

// Edits of whole scenes.

// Multiplies all lengths: positions, vertices, and the distances of cameras and lights. What
// several nodes share is scaled once in each call. Animations and the scales of orthographic
// cameras stay as they are.
void ZDRApplyScaleFactorOnScene(ZDRScene* scene, double factor);
void ZDRApplyScaleFactorOnNode(ZDRNode* node, bool recursive, double factor); // null does nothing
void ZDRApplyScaleFactorOnMesh(ZDRGeometry* geometry, double factor);
void ZDRApplyScaleFactorOnGeometry(ZDRMesh* mesh, double factor);
void ZDRApplyScaleFactorOnLight(ZDRLight* light, double factor);
void ZDRApplyScaleFactorOnCamera(ZDRCamera* camera, double factor);

// The geometries of the scene's nodes, each in its node's space or, as a copy, in world space. With
// `skipShared` a geometry counts only at the first node that has it.
HBRef<HBArray> ZDRSceneCopyMeshes(ZDRScene* scene, bool bakeWorldTransform, bool skipShared);

// How the node is turned in the world, without any translation or scale.
void ZDRNodeComputeWorldRotationMatrix(ZDRNode* node, ZDRMatrix4x4* matrix);
HBRef<ZDRTransforms> ZDRNodeCopyWorldRotationTransforms(ZDRNode* node);
