#pragma once

#include "Host/Base/HBData.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Math/ZDRVector3.h"

#include <memory>
#include <span>
#include <vector>

struct ZDRMesh;
struct ZDRMeshSource;
struct ZDRSkin;

extern HBClass kZDRMeshElementContextClass;

enum ZDRMeshElementType : int32_t {
    kZDRMeshElementTriangles = 0,
    kZDRMeshElementTriangleStrip = 1, // n primitives take n + 2 indices
    kZDRMeshElementLines = 2,
    kZDRMeshElementPoints = 3,
};

// Which vertices of a mesh form primitives. Everything here trusts its arguments; what walks over
// all primitives uses ZDRIndexReader.
struct ZDRMeshElement : ZDREntity {
    static constexpr HBClass& kClass = kZDRMeshElementContextClass;

    HBRef<HBData> indexes;
    uint32_t count = 0; // of primitives
    ZDRMeshElementType type = kZDRMeshElementTriangles;
    uint32_t bytesPerIndex = 0; // 1, 2 or 4
    bool doubleSided = false;
    HBRef<ZDRMeshSource> primitiveNormals; // if given; else each mesh makes its own
    ZDRVector3 boxMinimum, boxMaximum;     // in the mesh that was last asked for it
};

HBRef<ZDRMeshElement> ZDRMeshElementCreate(); // triangles, none yet
// The width is 1, 2 or 4 bytes and must hold every index.
HBRef<ZDRMeshElement> ZDRMeshElementCreateWithIndexes(
    ZDRMeshElementType type, std::span<const uint32_t> indexes, uint32_t bytesPerIndex);
ZDRMeshElement* ZDRMeshElementGetEmptyElement(); // one for the whole process
HBRef<ZDRMeshElement> ZDRMeshElementCreateCopy(ZDRMeshElement* element); // shares the indices
HBRef<ZDRMeshElement> ZDRMeshElementCreateDeepCopy(ZDRMeshElement* element);

HBData* ZDRMeshElementGetIndexes(const ZDRMeshElement* element, uint32_t* bytesPerIndex = nullptr);
// Data that the element has already changes nothing, whatever the bytes per index.
void ZDRMeshElementSetIndexes(ZDRMeshElement* element, HBData* indexes, uint32_t bytesPerIndex);
int64_t ZDRMeshElementGetCount(const ZDRMeshElement* element);
void ZDRMeshElementSetCount(ZDRMeshElement* element, int64_t count);
ZDRMeshElementType ZDRMeshElementGetType(const ZDRMeshElement* element);
void ZDRMeshElementSetType(ZDRMeshElement* element, ZDRMeshElementType type);
bool ZDRMeshElementGetDoubleSided(const ZDRMeshElement* element);
void ZDRMeshElementSetDoubleSided(ZDRMeshElement* element, bool doubleSided);
ZDRMeshSource* ZDRMeshElementGetPrimitiveNormals(const ZDRMeshElement* element);
void ZDRMeshElementSetPrimitiveNormals(ZDRMeshElement* element, ZDRMeshSource* normals);

int64_t ZDRMeshElementGetIndexCountPerPrimitive(const ZDRMeshElement* element); // a strip's is 1
int64_t ZDRMeshElementGetIndexCount(const ZDRMeshElement* element);
int64_t ZDRMeshElementGetIndex(const ZDRMeshElement* element, int64_t primitive, int64_t corner);

// Some of the primitives; those of a strip become a list of triangles.
HBRef<ZDRMeshElement> ZDRMeshElementCreateSplittedElement(
    ZDRMeshElement* element, int64_t firstPrimitive, int64_t count);
// All primitives in one element. Null for none, for strips, and for indices of different widths.
HBRef<ZDRMeshElement> ZDRMeshElementCreateByMergingElements(const HBArray* elements);

// Hardware skinning: at most 4 joints for a vertex and 20 for an element.
inline constexpr int64_t kZDRMaximumJointsPerVertex = 4;
inline constexpr int64_t kZDRMaximumJointsPerElement = 20;

// Cuts an element into parts that can be skinned by hardware, and tells the skin the joints of each
// part. Fills the mesh's sources of joints and weights; vertices that belong to several parts are
// doubled in all of the mesh's sources, which must be mutable. Null when it can't be done.
HBRef<HBArray> ZDRMeshElementCreateSplittedElementsForSkinning(
    ZDRMeshElement* element, ZDRSkin* skin, ZDRMesh* mesh);

// Walks over the primitives in order. Strips are joined by repeated indices, which it skips; the
// winding of their odd triangles is left alone.
struct ZDRPrimitiveIndexesEnumerator {
    int64_t count = 0; // of primitives so far
    HBRef<ZDRMeshElement> element;
    int64_t cursor = 0; // the next index
};

using ZDRPrimitiveIndexesEnumeratorRef = std::unique_ptr<ZDRPrimitiveIndexesEnumerator>;
ZDRPrimitiveIndexesEnumeratorRef ZDRPrimitiveIndexesCreateEnumeratorForMeshElement(
    ZDRMeshElement* element);
// False at the end. The output has room for 3.
bool ZDRPrimitiveIndexesEnumeratorNextPrimitiveIndexes(
    ZDRPrimitiveIndexesEnumerator* enumerator, int64_t* indexes);
int64_t ZDRPrimitiveIndexesEnumeratorPerPrimitiveVerticesCount(
    const ZDRPrimitiveIndexesEnumerator* enumerator);
