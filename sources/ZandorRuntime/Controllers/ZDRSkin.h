#pragma once

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Controllers/ZDRMeshParts.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <atomic>
#include <memory>

struct ZDRGeometry;
struct ZDRMesh;
struct ZDRMeshElement;

extern HBClass kZDRSkinContextClass;

// Which joints move which vertices, and how much. Copies of a character share it, and it is in all
// their scenes.
struct ZDRSkin : ZDREntity {
    static constexpr HBClass& kClass = kZDRSkinContextClass;

    HBRef<ZDRGeometry> baseGeometry;
    std::vector<ZDRMatrix4x4> inverseBindMatrices;           // one for each joint
    ZDRMatrix4x4 defaultShapeMatrix = kZDRMatrix4x4Identity; // comes before them

    // The influences of vertex v are those from starts[v] to starts[v + 1]. There may be more than
    // the geometry has vertices.
    std::vector<int64_t> starts;
    std::vector<int16_t> joints;
    std::vector<float> weights; // used as they are: they need not add up to 1

    std::atomic<int32_t> skinnerCount = 0; // that use it, in any scene
    uint32_t changeCount = 1;

    // The joints of each element that the GPU bends. Only the skin of a prepared mesh has them.
    HBTable<ZDRMeshElement*, std::vector<int32_t>> jointsOfElements;

    // What the GPU draws in place of the base mesh: its elements are cut so that each needs few
    // joints, and vertices carry their influences.
    struct Prepared {
        ZDRMeshParts base;
        HBRef<ZDRMesh> mesh; // null: only the CPU can bend it
        HBTable<ZDRMeshElement*, std::vector<int32_t>> jointsOfElements;
        std::vector<uint32_t> originalElements; // whose material each one has
    };
    std::unique_ptr<Prepared> prepared;
};

uint32_t ZDRSkinGetTypeID();
HBRef<ZDRSkin> ZDRSkinCreate();
// With room for all that, filled with zeros, for the caller to fill in.
HBRef<ZDRSkin> ZDRSkinCreateWith(ZDRGeometry* geometry, int16_t jointsCount, int64_t weightsCount);
HBRef<ZDRSkin> ZDRSkinCreateCopy(const ZDRSkin* skin);

ZDRGeometry* ZDRSkinGetBaseGeometry(const ZDRSkin* skin);
// The influences stay, for whoever sets the old one again. One with more vertices is not bent,
// after an error line.
void ZDRSkinSetBaseGeometry(ZDRSkin* skin, ZDRGeometry* geometry);
int64_t ZDRSkinGetJointsCount(const ZDRSkin* skin);
int64_t ZDRSkinGetWeightsCount(const ZDRSkin* skin);
void ZDRSkinSetWeightsCount(ZDRSkin* skin, int64_t count); // keeps the first ones
ZDRMatrix4x4* ZDRSkinGetInverseBindMatricesPtr(ZDRSkin* skin);
const ZDRMatrix4x4* ZDRSkinGetDefaultShapeMatrix(const ZDRSkin* skin);
void ZDRSkinSetDefaultShapeMatrix(ZDRSkin* skin, const ZDRMatrix4x4& matrix);
uint32_t ZDRSkinGetMaxInfluencesPerVertex(const ZDRSkin* skin);
bool ZDRSkinFitsMesh(const ZDRSkin* skin, const ZDRMesh* mesh); // it has influences for each vertex
bool ZDRSkinCanBeArchived(const ZDRSkin* skin);

// Valid until a vertex is appended; all null when there are none. The second form is for readers
// that fill a new skin.
void ZDRSkinGetVertexWeightsPointers(
    const ZDRSkin* skin, const int64_t** starts, const int16_t** joints, const float** weights);
void ZDRSkinGetVertexWeightsPointers(
    ZDRSkin* skin, int64_t** starts, int16_t** joints, float** weights);

// For the GPU.

ZDRMesh* ZDRSkinGetMeshForGPU(ZDRSkin* skin); // made on demand; null when it can't be had
uint32_t ZDRSkinGetOriginalElement(const ZDRSkin* skin, const ZDRMesh* mesh, uint32_t element);
// What the cutting of elements calls, after it has done the same in the sources of the mesh.
void ZDRSkinAppendCopyOfVertex(ZDRSkin* skin, int64_t vertex);
void ZDRSkinSetJointsForElement(
    ZDRSkin* skin, ZDRMeshElement* element, const int32_t* joints, int64_t count);
