#pragma once

#include "Host/Base/HBObject.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <span>
#include <vector>

struct ZDRMesh;
struct ZDRSkin;

// A copy whose positions, normals and tangents can be written. The rest is shared.
HBRef<ZDRMesh> ZDRMeshCreateWorkingCopy(ZDRMesh* mesh);
// The mesh has got some since: it is time for a new copy.
bool ZDRMeshLacksTangentsOf(const ZDRMesh* copy, const ZDRMesh* mesh);

// Bends a mesh into a working copy of it, as the GPU does: positions by the sum of the joints'
// matrices, normals by that of their inverse transposes. Keeps its memory for the next time.
class ZDRMeshBending {
public:
    void bend(
        ZDRMesh* mesh, const ZDRSkin* skin, std::span<const ZDRMatrix4x4> matrices, ZDRMesh* bent);

    // The first three columns of a matrix for row vectors, as its rows, in floats.
    struct Joint {
        typedef float Four __attribute__((vector_size(16)));
        Four x, y, z, translation;
    };

private:
    std::vector<Joint> joints;
    std::vector<Joint> turns; // none when the joints' own will do
};
