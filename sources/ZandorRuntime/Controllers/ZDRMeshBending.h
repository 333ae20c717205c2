#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <span>

struct ZDRSkin;

// A copy whose positions, normals and tangents can be written. The rest is shared.
HBRef<ZDRMesh> ZDRMeshCreateWorkingCopy(ZDRMesh* mesh);

// Bends the mesh into a working copy of it, as the GPU does: positions by the sum of the joints'
// matrices, normals by that of their inverse transposes.
void ZDRMeshBend(
    ZDRMesh* mesh, const ZDRSkin* skin, std::span<const ZDRMatrix4x4> joints, ZDRMesh* bent);
