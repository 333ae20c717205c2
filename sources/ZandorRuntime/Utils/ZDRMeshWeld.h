#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"

// Which vertex became which when equal vertices were made one.
struct ZDRMeshWeldMaps {
    std::vector<uint32_t> newFromOld;
    std::vector<uint32_t> oldFromNew; // the first of the equal ones
};

// Makes vertices one that are the same byte for byte in all sources. The rest are numbered in the
// order in which they first appear. The mesh gets new sources and elements; others may hold the old
// ones. Empty maps say that nothing has changed: there is no vertex, or no memory.
ZDRMeshWeldMaps ZDRMeshWeldVertices(ZDRMesh* mesh);
