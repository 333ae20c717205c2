#pragma once

#include "ZandorRuntime/Core/ZDRGeometry.h"

// One geometry for a whole subtree, in the space of its first node: shown by a copy of that node
// alone it looks like the subtree. Elements of one material that draw in the same way become one,
// so that this takes a few draw calls. Nodes stay as they are. Elements with transparency are
// merged only on request, since they can't be sorted by depth then. Hidden nodes show, and the
// opacity of nodes is lost. Floors are left out.
//
// Characters and blended shapes have the form in which they are seen now, or `atRest` that of their
// geometry, for a copy that bends it itself.
HBRef<ZDRGeometry> ZDRCreateFlattenedGeometryFromNodeHierarchy(
    ZDRNode* node, bool mergeTransparent = true, bool atRest = false);
// The same; also a geometry.
HBRef<ZDRGeometry> ZDRCreateFlattenedMeshFromNodeHierarchy(ZDRNode* node);

// For a mesh whose vertices have been mirrored: turns its triangles, to face along their normals
// again.
void ZDRMeshTurnElements(ZDRMesh* mesh);
