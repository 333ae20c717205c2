#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"

// A sphere of triangles of nearly equal size: an icosahedron, each of whose triangles becomes four
// the more often, the more segments are wanted. The texture goes once round the y axis and is
// closed at x = 0, z > 0. Null, after an error log, when there would be too many triangles.
HBRef<ZDRMesh> ZDRMeshCreateGeosphere(ZDRMeshElementType type, int64_t segments, double radius);
