#pragma once

#include "Host/Base/HBObject.h"

#include <vector>

struct ZDRMesh;

// The sources and elements that a mesh had when something was made from it.
class ZDRMeshParts {
public:
    ZDRMeshParts() = default;
    explicit ZDRMeshParts(ZDRMesh* mesh);
    bool areAllOf(const ZDRMesh* other) const; // is that mesh, and it has these and no others

    HBRef<ZDRMesh> mesh;

private:
    std::vector<HBRef<HBObject>> parts;
};
