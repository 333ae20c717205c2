#pragma once

#include "ZandorRuntime/Core/ZDRGeometry.h"

// One geometry for a whole subtree, in the space in which its first node stands: the transform of
// that node itself is left out. Elements of one material that draw in the same way become one, so
// that the subtree takes a few draw calls. Nodes stay as they are. Elements with transparency are
// merged only on request, since they can't be sorted by depth then.
HBRef<ZDRGeometry> ZDRCreateFlattenedGeometryFromNodeHierarchy(
    ZDRNode* node, bool mergeTransparent = true);
// The same; also a geometry.
HBRef<ZDRGeometry> ZDRCreateFlattenedMeshFromNodeHierarchy(ZDRNode* node);
