#pragma once

#include "ZandorRuntime/Core/ZDRIndexReader.h"

// The triangles of an element, each under the number of its primitive: in a strip also those that
// only join its parts, and all in the order of their indices.
struct ZDRFaces {
    ZDRFaces(const ZDRMeshElement* element, int64_t vertexCount);

    std::vector<uint32_t> corners; // three for each face
    // By place in `corners`, since faces without vertices are left out.
    std::vector<uint32_t> numbers;
};
