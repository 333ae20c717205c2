#pragma once

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Math/ZDRAABB.h"

#include <memory>

struct ZDREffectCommonProfileBindInfo;
struct ZDRMaterial;
struct ZDRMesh;
struct ZDRNode;

extern HBClass kZDRGeometryContextClass;

// What a node draws: a mesh, and a material for each of its elements. Floors, primitives, shapes
// and text begin with it and build their mesh in the validation callback.
struct ZDRGeometry : ZDREntity {
    static constexpr HBClass& kClass = kZDRGeometryContextClass;

    HBRef<ZDRMesh> mesh;
    HBRef<ZDRMaterial> overrideMaterial;      // drawn in place of all materials
    HBRef<HBMutableArray> materials;          // fewer than elements repeat
    HBRef<HBMutableArray> bindInfos;          // one for each material
    HBRef<HBArray> levelsOfDetail;            // of ZDRLOD
    HBTable<ZDRNode*, uint32_t> trackedNodes; // not retained; how often each was tracked
    std::unique_ptr<ZDRAABB> explicitBox;
    void (*validationCallback)(ZDRGeometry*) = nullptr;
};

uint32_t ZDRGeometryGetTypeID();
HBRef<ZDRGeometry> ZDRGeometryCreate();
void ZDRGeometryInit(ZDRGeometry* geometry); // what derived types call when they are made
// Share the mesh, the materials and the levels of detail. The override material is not copied.
HBRef<ZDRGeometry> ZDRGeometryCreateCopy(ZDRGeometry* geometry); // of the same type
void ZDRGeometryCopy(ZDRGeometry* source, ZDRGeometry* destination);
bool HBTypeIsZDRGeometry(uint32_t typeID); // also the derived types

HBString* ZDRGeometryGetName(const ZDRGeometry* geometry);
void ZDRGeometrySetName(ZDRGeometry* geometry, HBString* name);

ZDRMesh* ZDRGeometryGetMesh(ZDRGeometry* geometry); // brought up to date; may be null
void ZDRGeometrySetMesh(ZDRGeometry* geometry, ZDRMesh* mesh);
void ZDRGeometrySetValidationCallBack(ZDRGeometry* geometry, void (*callback)(ZDRGeometry*));
// After elements have been added to the mesh, removed or changed: the engine builds what it draws
// of them anew. New vertices need no call.
void ZDRNotifyGeometryDidChange(ZDRGeometry* geometry);

// Stands in for the box of the mesh. Null removes it.
void ZDRGeometrySetBoundingBox(ZDRGeometry* geometry, const ZDRAABB* box);

// Materials. Those of a geometry in a scene belong to the scene. An index outside the list is
// logged and changes nothing.

int64_t ZDRGeometryGetMaterialsAndBindInfoCount(const ZDRGeometry* geometry);
ZDRMaterial* ZDRGeometryGetMaterialAtIndex(const ZDRGeometry* geometry, int64_t element); // repeats
ZDREffectCommonProfileBindInfo* ZDRGeometryGetBindInfoAtIndex(
    const ZDRGeometry* geometry, int64_t index);
int64_t ZDRGeometryGetIndexOfMaterial(const ZDRGeometry* geometry, const ZDRMaterial* material);
void ZDRGeometryAppendMaterial(ZDRGeometry* geometry, ZDRMaterial* material);
void ZDRGeometryAppendMaterialWithBindInfo(
    ZDRGeometry* geometry, ZDRMaterial* material, ZDREffectCommonProfileBindInfo* bindInfo);
void ZDRGeometryInsertMaterialWithBindInfoAtIndex(ZDRGeometry* geometry, ZDRMaterial* material,
    ZDREffectCommonProfileBindInfo* bindInfo, int64_t index);
void ZDRGeometryReplaceMaterialAtIndex(ZDRGeometry* geometry, ZDRMaterial* material, int64_t index);
void ZDRGeometryReplaceMaterialAndBindInfoAtIndex(ZDRGeometry* geometry, ZDRMaterial* material,
    ZDREffectCommonProfileBindInfo* bindInfo, int64_t index);
void ZDRGeometryRemoveMaterialAndBindInfoAtIndex(ZDRGeometry* geometry, int64_t index);
void ZDRGeometryRemoveAllMaterialsAndBindInfo(ZDRGeometry* geometry);

ZDRMaterial* ZDRGeometryGetOverrideMaterial(const ZDRGeometry* geometry);
void ZDRGeometrySetOverrideMaterial(ZDRGeometry* geometry, ZDRMaterial* material);

// Never culled, because a program of the application draws it.
bool ZDRGeometryIsAlwaysRendered(ZDRGeometry* geometry);
void ZDRGeometryShadingDidUpdate(ZDRGeometry* geometry);

HBArray* ZDRGeometryGetLOD(const ZDRGeometry* geometry); // of ZDRLOD
void ZDRGeometrySetLOD(ZDRGeometry* geometry, HBArray* levelsOfDetail);

// Nodes that show the geometry are told when it changes. They are not retained.
void ZDRGeometryTrackNode(ZDRGeometry* geometry, ZDRNode* node);
void ZDRGeometryUntrackNode(ZDRGeometry* geometry, ZDRNode* node);

// Deprecated; each says so once.
void ZDRGeometryRemoveMaterialAtIndex(ZDRGeometry* geometry, int64_t index);
void ZDRGeometryRemoveAllMaterials(ZDRGeometry* geometry);
void ZDRGeometryInsertMaterialAtIndex(ZDRGeometry* geometry, ZDRMaterial* material, int64_t index);
int64_t ZDRGeometryGetMaterialsCount(const ZDRGeometry* geometry);
