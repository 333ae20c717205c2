#pragma once

#include "ZandorRuntime/Core/ZDRNode.h"

// Meshes with more vertices than a renderer can index are cut into parts. The parts hang under a
// new child of the node, "<name>-splitContainer", as "<that name>-split0" and so on; the node
// itself loses its geometry. Skinned and morphed nodes stay whole. The limit is at least 3.

// The new child, or null when nothing had to be cut. The node owns it.
ZDRNode* ZDRSplitMeshIfNeeded(ZDRNode* node, int64_t maximumVertexCount);

// The node and its descendants. Nodes with the same geometry get parts with the same geometries.
void ZDRSplitMeshesIfNeededInNodeTree(ZDRNode* root, int64_t maximumVertexCount);
