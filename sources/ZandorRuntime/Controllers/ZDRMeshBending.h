#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <emmintrin.h>
#include <span>
#include <vector>

struct ZDRSkin;

// What a mesh was when something was made from it. Its sources may have been replaced since.
struct ZDRMeshState {
    HBRef<ZDRMesh> mesh;
    HBRef<ZDRMeshSource> positions;

    ZDRMeshState() = default;
    explicit ZDRMeshState(ZDRMesh* mesh);
    bool operator==(const ZDRMeshState& other) const = default;
};

// A copy whose positions, normals and tangents can be written. The rest is shared.
HBRef<ZDRMesh> ZDRMeshCreateWorkingCopy(ZDRMesh* mesh);

// A joint's matrix as the GPU has it: three rows, whose products with a vertex are its new x, y and
// z.
struct ZDRJointMatrix {
    typedef float Four __attribute__((vector_size(16)));
    Four x, y, z;

    ZDRJointMatrix() = default;
    explicit ZDRJointMatrix(const ZDRMatrix4x4& matrix)
    {
        auto row = [&matrix](int i) {
            const double* numbers = matrix.m + i * 4;
            return _mm_movelh_ps(
                _mm_cvtpd_ps(_mm_loadu_pd(numbers)), _mm_cvtpd_ps(_mm_loadu_pd(numbers + 2)));
        };
        x = row(0);
        y = row(1);
        z = row(2);
        Four translation = row(3);
        _MM_TRANSPOSE4_PS(x, y, z, translation);
    }
    bool operator==(const ZDRJointMatrix& other) const
    {
        return _mm_movemask_ps(_mm_and_ps(_mm_cmpeq_ps(x, other.x),
                   _mm_and_ps(_mm_cmpeq_ps(y, other.y), _mm_cmpeq_ps(z, other.z))))
            == 15;
    }
};

// Bends a mesh into a working copy of it, as the GPU does: positions by the sum of the joints'
// matrices, normals by that of their inverse transposes. Keeps its memory for the next time.
class ZDRMeshBending {
public:
    void bend(ZDRMesh* mesh, const ZDRSkin* skin, std::span<const ZDRJointMatrix> matrices,
        ZDRMesh* bent);

    // What a vertex' x, y and z are multiplied by. Vertices sum these up.
    struct Joint {
        ZDRJointMatrix::Four x, y, z, translation;
    };

private:
    std::vector<Joint> joints;
    std::vector<Joint> turns; // none when the joints' own will do
};
