#pragma once

#include "Host/Base/HBLock.h"
#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Core/ZDRMeshEdgeAntialiasing.h"
#include "ZandorRuntime/Core/ZDRMeshElement.h"
#include "ZandorRuntime/Core/ZDRMeshSource.h"
#include "ZandorRuntime/Math/ZDRSphere.h"

#include <atomic>
#include <memory>

struct ZDRGeometry;

extern HBClass kZDRMeshContextClass;

// The vertices of a geometry and what they form. For each semantic there is a list of sources; the
// place in it is the source's input set. Every change of sources is announced as the mesh's end, so
// that what was built from it for the GPU goes. Several scenes can show the same mesh: what it
// computes on demand is computed once, and its sources and elements stay as they are meanwhile.
struct ZDRMesh : ZDREntity {
    static constexpr HBClass& kClass = kZDRMeshContextClass;

    struct Box {
        ZDRVector3 minimum, maximum;
    };

    HBRef<HBMutableArray> sources[kZDRMeshSemanticCount]; // made on demand
    std::unique_ptr<ZDRSphere> boundingSphere;            // both kept until positions change
    std::unique_ptr<Box> boundingBox;
    HBRef<HBMutableArray> elements = HBMutableArrayCreate();
    // Of each element, for this mesh: others with other positions and normals may share it.
    std::vector<Box> elementBoxes;
    std::vector<HBRef<ZDRMeshSource>> elementNormals; // made on demand
    ZDRMeshSource* primarySource = nullptr; // one that owns its data, if known; not retained
    std::unique_ptr<ZDRMeshEdgeAntialiasingSettings> edgeAntialiasingSettings;
    ZDRMeshEdgeAntialiasingCache* edgeAntialiasingCache = nullptr; // the engine's

    // | 0 | vertices mask 4 | mutable sources known 1 | mutable sources 1 | element boxes valid 1 |
    // The mask names the semantics, from vertex to texcoord, that are blended by morphs.
    std::atomic<uint8_t> flags = 0x18;
    HBMutex computedMutex{"what a mesh computes"};

    // Those that show the mesh, in any scene. Not retained.
    HBMutex geometriesMutex{"geometries of a mesh"};
    HBTable<ZDRGeometry*> geometries;
};

HBRef<ZDRMesh> ZDRMeshCreate();
HBRef<ZDRMesh> ZDRMeshCreateCopy(ZDRMesh* mesh);     // with the same sources and elements
HBRef<ZDRMesh> ZDRMeshCreateDeepCopy(ZDRMesh* mesh); // with copies of them

// Sources

int64_t ZDRMeshAddSource(ZDRMesh* mesh, ZDRMeshSource* source); // its input set
// Replaces the source of that input set, or appends when it is the next one. False, with nothing
// changed, for a later one.
bool ZDRMeshSetSourceWithInputSet(ZDRMesh* mesh, ZDRMeshSource* source, int64_t inputSet);
void ZDRMeshRemoveSource(ZDRMesh* mesh, ZDRMeshSource* source);
void ZDRMeshRemoveSourceWithSemanticAndInputSet(
    ZDRMesh* mesh, ZDRMeshSourceSemantic semantic, int64_t inputSet);

HBArray* ZDRMeshGetSourcesForSemantic(const ZDRMesh* mesh, ZDRMeshSourceSemantic semantic);
int64_t ZDRMeshGetSourcesCountForSemantic(const ZDRMesh* mesh, ZDRMeshSourceSemantic semantic);
bool ZDRMeshContainsSourcesWithSemantic(const ZDRMesh* mesh, ZDRMeshSourceSemantic semantic);
// Null when there is none.
ZDRMeshSource* ZDRMeshGetSourceWithSemanticAtIndex(
    const ZDRMesh* mesh, ZDRMeshSourceSemantic semantic, int64_t index);
ZDRMeshSource* ZDRMeshGetSourceWithSemanticAndInputSet(
    const ZDRMesh* mesh, ZDRMeshSourceSemantic semantic, int64_t inputSet);
ZDRMeshSource* ZDRMeshGetVertices(const ZDRMesh* mesh); // positions
ZDRMeshSource* ZDRMeshGetNormals(const ZDRMesh* mesh);
int64_t ZDRMeshGetInputSetForSource(const ZDRMesh* mesh, const ZDRMeshSource* source); // or -1
HBRef<HBArray> ZDRMeshCopyAllSources(const ZDRMesh* mesh); // by semantic, then by input set

ZDRMeshSource* ZDRMeshGetPrimarySource(ZDRMesh* mesh);
void ZDRMeshMakeSourcesMutable(ZDRMesh* mesh); // copies those that are not
void ZDRMeshMakeSourcesImmutable(ZDRMesh* mesh);
bool ZDRMeshHasMutableSources(ZDRMesh* mesh);

// | colours 1 | texture coordinates 1 | normals 1 | always 1 |, or 0 for null.
uint32_t ZDRMeshComputeClientStateMask(const ZDRMesh* mesh);

// Elements

HBArray* ZDRMeshGetMeshElements(const ZDRMesh* mesh);
void ZDRMeshSetMeshElements(ZDRMesh* mesh, const HBArray* elements); // takes a copy of the list
int64_t ZDRMeshGetElementsCount(const ZDRMesh* mesh);
ZDRMeshElement* ZDRMeshGetElementAtIndex(const ZDRMesh* mesh, int64_t index); // null outside
int64_t ZDRMeshGetIndexOfElement(const ZDRMesh* mesh, const ZDRMeshElement* element); // kHBNotFound
void ZDRMeshAppendElement(ZDRMesh* mesh, ZDRMeshElement* element);
void ZDRMeshInsertElementAtIndex(ZDRMesh* mesh, ZDRMeshElement* element, int64_t index);
void ZDRMeshReplaceElementAtIndex(ZDRMesh* mesh, ZDRMeshElement* element, int64_t index);
void ZDRMeshRemoveElementAtIndex(ZDRMesh* mesh, int64_t index);
void ZDRMeshRemoveElement(ZDRMesh* mesh, ZDRMeshElement* element);
void ZDRMeshRemoveAllElements(ZDRMesh* mesh);

// Shows the edges or the corners of all triangles, with elements of the mesh's own. Does nothing
// when the mesh does not begin with a list of triangles.
void ZDRMeshSetElementType(ZDRMesh* mesh, ZDRMeshElementType type);

void ZDRMeshGetElementBBoxAtIndex(
    ZDRMesh* mesh, int64_t index, ZDRVector3* minimum, ZDRVector3* maximum);
void ZDRMeshUpdateElementsBBoxIfNeeded(ZDRMesh* mesh);
// One normal for each triangle, the mean of its corners' normals, unless the element has been given
// others. Null when there is none. Valid until the mesh's elements or normals change.
ZDRMeshSource* ZDRMeshGetElementPrimitiveNormalsAtIndex(ZDRMesh* mesh, int64_t index);

// After positions have been changed in place. The boxes of the nodes that show the mesh are
// computed anew, as after new positions: the locks of all their scenes must be held.
void ZDRMeshResetBoundingVolumes(ZDRMesh* mesh);

// The last step of reading an archive, when all of its meshes are there: they may share sources.
// Leaves out sources that their data does not hold. False, with the mesh emptied, when an element
// names a vertex that there is not.
bool ZDRMeshFinishDeserialization(ZDRMesh* mesh, HBRef<HBError>* error);
