/*
 * Keeps what nodes draw: a mesh, a list of materials with bind infos beside it, an override
 * material, an optional box and levels of detail, which are geometries too. A setter stores the
 * new value, updates the back link or scene membership of what came in and went out, then tells
 * the nodes counted in trackedNodes. Those counts are guarded by one recursive mutex and passed
 * down into the levels, so a change in a level's geometry also reaches the nodes that show its
 * parent. Readers get the mesh through ZDRGeometryGetMesh, which first lets a validation callback
 * rebuild it.
 */
#include "ZandorRuntime/Core/ZDRGeometryInternal.h"

#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDREntityModelPath.h"
#include "ZandorRuntime/Core/ZDRLOD.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMeshInternal.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"

#include <algorithm>
#include <cassert>
#include <memory>

// Takes a null array as an empty one, since a geometry without levels has no array, and skips
// entries for which the lookup gives null.
template <class Block> static void forEachLevel(const HBArray* levels, Block&& block)
{
    for (int64_t i = 0; levels && i < levels->count(); i++) {
        if (auto level = levels->at<ZDRLOD>(i))
            block(level);
    }
}

static void trackNodeInLevels(const HBArray* levels, ZDRNode* node, bool track)
{
    // Tracking a level's geometry comes back here for that geometry's own levels, so a node is
    // passed down through nested levels. A level may have no geometry yet and is then skipped.
    forEachLevel(levels, [=](ZDRLOD* level) {
        if (level->geometry)
            (track ? ZDRGeometryTrackNode : ZDRGeometryUntrackNode)(level->geometry, node);
    });
}

// The type

static void initialize(HBObject* object)
{
    ZDRGeometryInit(static_cast<ZDRGeometry*>(object));
}

// Both arrays must exist from here on: the code below uses them without a null test, and an empty
// array stands for no materials. The array of levels, in contrast, may stay null.
void ZDRGeometryInit(ZDRGeometry* geometry)
{
    geometry->materials = HBMutableArrayCreate();
    geometry->bindInfos = HBMutableArrayCreate();
}

static void finalize(HBObject* object)
{
    // Posted first, so that observers still find the geometry with its mesh and materials in
    // place.
    ZDRNotificationCenterPostNotification(
        ZDRNotificationCenterGetSharedInstance(), kZDRNotificationGeometryWillDie, object);
    auto geometry = static_cast<ZDRGeometry*>(object);
    // Reads the field and not ZDRGeometryGetMesh, whose callback could build a new mesh for a
    // geometry that is ending. The mesh has to forget the geometry here, or it would keep a
    // pointer to freed memory.
    if (geometry->mesh)
        ZDRMeshRemoveGeometry(geometry->mesh, geometry);
}

HBRef<HBString> ZDRGeometryHBCopyFormatDescription(const HBObject* object)
{
    // The const is cast away because ZDRGeometryGetMesh may run the validation callback, so merely
    // describing a geometry can change its mesh.
    auto geometry = static_cast<ZDRGeometry*>(const_cast<HBObject*>(object));
    return HBStringCreateWithFormat("<%s:%p mesh:%p materials:%ld>", object->objectClass()->name,
        static_cast<const void*>(geometry), static_cast<const void*>(ZDRGeometryGetMesh(geometry)),
        ZDRGeometryGetMaterialsAndBindInfoCount(geometry));
}

void ZDRGeometryResolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    auto geometry = static_cast<ZDRGeometry*>(object);
    // Paths that the entity itself resolves win. What is left is tried as firstMaterial, with the
    // rest of the path handed to material 0; with no materials, or with another word, the result
    // isn't touched here.
    if (ZDRResolveEntityPath(geometry, path, result))
        return;
    ZDRMaterial* material = ZDRGeometryGetMaterialAtIndex(geometry, 0);
    if (material && path.word() == "firstMaterial")
        ZDRResolveModelPath(material, path.next(), result);
}

HBRef<HBArray> ZDRGeometryCopyInstanceVariables(HBObject* object)
{
    auto geometry = static_cast<ZDRGeometry*>(object);
    // These entries carry the address of the field, marked as a slot, whereas the name is passed
    // as the object itself because it comes from a getter. The mesh slot shows the field as it is,
    // without validation.
    auto slot = [](HBString* name, const void* address) -> ZDRInstanceVariable {
        return {name, kZDRBaseTypePtr, address, kZDRTypeSemanticObjectSlot};
    };
    return ZDRInstanceVariablesCreate({
        {"name"_hb, kZDRBaseTypePtr, ZDRGeometryGetName(geometry), kZDRTypeSemanticObject},
        slot("mesh"_hb, &geometry->mesh),
        slot("overrideMaterial"_hb, &geometry->overrideMaterial),
        slot("materials"_hb, &geometry->materials),
        slot("bindInfos"_hb, &geometry->bindInfos),
        slot("levelsOfDetail"_hb, &geometry->levelsOfDetail),
        {"SceneID"_hb, kZDRBaseTypePtr, &geometry->sceneID},
    });
}

bool ZDRGeometryGetBoundingBox(
    HBObject* object, bool flag, ZDRVector3* minimum, ZDRVector3* maximum)
{
    auto geometry = static_cast<ZDRGeometry*>(object);
    // An explicit box wins over the mesh, which then needn't exist or have positions, and the
    // validation callback isn't run. Without one, the answer is false when there is no mesh or it
    // has no positions.
    if (geometry->explicitBox) {
        ZDRAABBGetExtrema(*geometry->explicitBox, minimum, maximum);
        return true;
    }
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    return mesh && ZDRMeshHasPositions(mesh) && ZDRGetBoundingBox(mesh, flag, minimum, maximum);
}

// Worked out from the mesh alone, after validation; an explicit box plays no part in it.
bool ZDRGeometryGetBoundingSphere(HBObject* object, bool flag, ZDRSphere* sphere)
{
    ZDRMesh* mesh = ZDRGeometryGetMesh(static_cast<ZDRGeometry*>(object));
    return mesh && ZDRMeshHasPositions(mesh) && ZDRGetBoundingSphere(mesh, flag, sphere);
}

// Materials and levels of detail are in the scenes of the geometry.
void ZDRGeometrySetSceneID(HBObject* object, uint64_t sceneID, bool isIn)
{
    auto geometry = static_cast<ZDRGeometry*>(object);
    for (ZDRMaterial* material : HBEach<ZDRMaterial>(geometry->materials))
        ZDRSetIsInScene(material, sceneID, isIn);
    forEachLevel(
        geometry->levelsOfDetail, [=](ZDRLOD* level) { ZDRSetIsInScene(level, sceneID, isIn); });
}

// The first match counts, in the order geometry, materials, mesh. The mesh comes last, so its
// validation is spared when something before it matches. Levels of detail and the override
// material aren't searched.
HBObject* ZDRGeometrySearchByID(HBObject* object, HBObject* identifier)
{
    auto geometry = static_cast<ZDRGeometry*>(object);
    if (ZDREqual(geometry->identifier, identifier))
        return geometry;
    for (HBObject* material : *geometry->materials) {
        if (HBObject* found = ZDRSearchByID(material, identifier))
            return found;
    }
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    return mesh ? ZDRSearchByID(mesh, identifier) : nullptr;
}

// Makes a plain geometry whatever the type of the object, so a derived type with fields of its own
// needs its own word for this.
static HBRef<HBObject> createCopy(HBObject* object)
{
    auto copy = ZDRGeometryCreate();
    ZDRGeometryCopy(static_cast<ZDRGeometry*>(object), copy);
    return copy;
}

static void shadingDidUpdate(HBObject* object)
{
    ZDRGeometryShadingDidUpdate(static_cast<ZDRGeometry*>(object));
}

static constexpr ZDRProtocolWords protocols{
    .resolveModelPath = ZDRGeometryResolveModelPath,
    .copyInstanceVariables = ZDRGeometryCopyInstanceVariables,
    .getBoundingBox = ZDRGeometryGetBoundingBox,
    .getBoundingSphere = ZDRGeometryGetBoundingSphere,
    .setSceneID = ZDRGeometrySetSceneID,
    .searchByID = ZDRGeometrySearchByID,
    .initWithPropertyList = ZDRGeometryInitWithPropertyList,
    .copyPropertyList = ZDRGeometryCopyPropertyList,
    .finalizeDeserialization = ZDRGeometryFinalizeDeserialization,
    .fillLibraryForSerialization = ZDRGeometryFillLibraryForSerialization,
    .createCopy = createCopy,
    .shadingDidUpdate = shadingDidUpdate,
};

// Being constinit, the class is complete before any dynamic initialisation runs, so static objects
// in other files can use it.
constinit HBClass kZDRGeometryContextClass{
    .name = "ZDRGeometry",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRGeometry>,
    .init = initialize,
    .finalize = finalize,
    .copyDescription = ZDRGeometryHBCopyFormatDescription,
    .protocols = &protocols,
};

uint32_t ZDRGeometryGetTypeID()
{
    return ZDRTypeRegister(kZDRGeometryContextClass);
}

bool HBTypeIsZDRGeometry(uint32_t typeID)
{
    return HBClassIsKindOf(HBClassWithTypeID(typeID), &kZDRGeometryContextClass);
}

HBRef<ZDRGeometry> ZDRGeometryCreate()
{
    return HBCreate<ZDRGeometry>();
}

// Copies

HBRef<ZDRGeometry> ZDRGeometryCreateCopy(ZDRGeometry* geometry)
{
    return HBCast<ZDRGeometry>(ZDRCreateCopy(geometry));
}

// The new arrays are in place before any scene is told. Materials that come in are entered before
// the old ones leave, and the reference in old keeps those alive until then.
static void copyMaterials(const ZDRGeometry* source, ZDRGeometry* destination)
{
    HBRef<HBArray> old = destination->materials;
    destination->materials = HBArrayCreateMutableCopy(source->materials);
    destination->bindInfos = HBArrayCreateMutableCopy(source->bindInfos);
    for (ZDRMaterial* material : HBEach<ZDRMaterial>(destination->materials))
        ZDRSetIsInScenesOf(destination, material, true);
    for (ZDRMaterial* material : HBEach<ZDRMaterial>(old))
        ZDRSetIsInScenesOf(destination, material, false);
}

void ZDRGeometryCopy(ZDRGeometry* source, ZDRGeometry* destination)
{
    // A copy onto itself would only exchange the mesh and materials for the same ones and send
    // needless notifications.
    if (source == destination)
        return;
    // Validates the source first, so the destination gets its current mesh and not one that is
    // still to be rebuilt.
    ZDRGeometrySetMesh(destination, ZDRGeometryGetMesh(source));
    copyMaterials(source, destination);
    ZDRGeometrySetLOD(destination, source->levelsOfDetail);
    if (HBString* name = ZDRGeometryGetName(source))
        ZDRGeometrySetName(destination, name);
    destination->validationCallback = source->validationCallback;
    // The box is owned by one geometry, so the destination needs an allocation of its own.
    if (source->explicitBox)
        destination->explicitBox = std::make_unique<ZDRAABB>(*source->explicitBox);
    ZDREntityCopyTo(source, destination);
}

HBString* ZDRGeometryGetName(const ZDRGeometry* geometry)
{
    return ZDREntityGetName(geometry);
}

void ZDRGeometrySetName(ZDRGeometry* geometry, HBString* name)
{
    ZDREntitySetName(geometry, name);
}

// The nodes that show the geometry. They end on any thread, whatever that has locked.

static constinit HBRecursiveMutex nodesMutex{"nodes of geometries", HBLockPlace::GeometryNodes};

// Those in scenes have the lock of the geometry. The others are changed in flushes alone.
template <class Block> static void forEachNode(const ZDRGeometry* geometry, Block&& block)
{
    // A geometry outside all scenes reaches all its nodes, and so does one in a scene while this
    // thread flushes. Otherwise nodes without a scene are passed over, since the caller's lock
    // doesn't cover them.
    bool reachesAll = !ZDRGetSceneID(geometry) || ZDRTransactionIsFlushingHere();
    // The mutex stays locked while the block runs, so a node can't be untracked by another thread
    // halfway through its update.
    std::lock_guard lock(nodesMutex);
    for (auto [node, count] : geometry->trackedNodes) {
        if (reachesAll || ZDRGetSceneID(node))
            block(node);
    }
}

// Only the step from 0 to 1 is passed down to the levels. The mutex must be recursive, because
// that step calls this function again for the geometries of the levels.
void ZDRGeometryTrackNode(ZDRGeometry* geometry, ZDRNode* node)
{
    std::lock_guard lock(nodesMutex);
    // Counted, since a node can show a geometry both as its own and as a level of detail.
    if (!geometry->trackedNodes[node]++)
        trackNodeInLevels(geometry->levelsOfDetail, node, true);
}

void ZDRGeometryUntrackNode(ZDRGeometry* geometry, ZDRNode* node)
{
    std::lock_guard lock(nodesMutex);
    // Nodes that aren't tracked are ignored. With a count of 2, the first call leaves 1 and stops;
    // the second reaches 0, drops the entry and takes the node out of the levels. This mirrors the
    // tracking, so the counts in the levels stay balanced.
    uint32_t* count = geometry->trackedNodes.find(node);
    if (!count || --*count)
        return;
    geometry->trackedNodes.remove(node);
    trackNodeInLevels(geometry->levelsOfDetail, node, false);
}

void ZDRNotifyGeometryDidChange(ZDRGeometry* geometry)
{
    forEachNode(geometry, ZDRNodeGeometryDidUpdate);
}

void ZDRGeometryBoundingBoxDidUpdate(ZDRGeometry* geometry)
{
    forEachNode(geometry, ZDRNodeBoundingBoxDidUpdate);
}

// Common end of the material setters, to be called once the arrays have their final state.
// Parametric geometries are told as well; for other types the cast gives null.
static void materialsDidChange(ZDRGeometry* geometry)
{
    ZDRNotifyGeometryDidChange(geometry);
    if (auto parametric = HBCast<ZDRParametricGeometry>(geometry))
        ZDRParametricGeometryMaterialDidChange(parametric);
}

// Mesh and box

ZDRMesh* ZDRGeometryGetMesh(ZDRGeometry* geometry)
{
    // Runs at each call, so the callback has to find out by itself whether there is work to do. It
    // may exchange the mesh, which is why the field is read afterwards. A callback that calls this
    // function for the same geometry comes straight back into itself.
    if (geometry->validationCallback)
        geometry->validationCallback(geometry);
    return geometry->mesh;
}

// Swaps the mesh and the back links without telling the nodes; ZDRGeometrySetMesh adds that. The
// field is set last, so it still holds the old mesh while both meshes are told. Null leaves the
// geometry without a mesh.
void ZDRGeometryExchangeMesh(ZDRGeometry* geometry, ZDRMesh* mesh)
{
    if (geometry->mesh)
        ZDRMeshRemoveGeometry(geometry->mesh, geometry);
    if (mesh)
        ZDRMeshAddGeometry(mesh, geometry);
    geometry->mesh = mesh;
}

void ZDRGeometrySetMesh(ZDRGeometry* geometry, ZDRMesh* mesh)
{
    // A missing mesh that is to be built anew has changed nevertheless.
    if (geometry->mesh == mesh && (mesh || !geometry->validationCallback))
        return;
    ZDRGeometryExchangeMesh(geometry, mesh);
    ZDRNotifyGeometryDidChange(geometry);
}

void ZDRGeometrySetValidationCallBack(ZDRGeometry* geometry, void (*callback)(ZDRGeometry*))
{
    geometry->validationCallback = callback;
}

void ZDRGeometrySetBoundingBox(ZDRGeometry* geometry, const ZDRAABB* box)
{
    // Null takes the explicit box away, so the mesh decides again. If there was none, nothing
    // changes and the nodes aren't told.
    if (!box && !geometry->explicitBox)
        return;
    geometry->explicitBox = box ? std::make_unique<ZDRAABB>(*box) : nullptr;
    ZDRNotifyGeometryDidChange(geometry);
}

// Materials

int64_t ZDRGeometryGetMaterialsAndBindInfoCount(const ZDRGeometry* geometry)
{
    return geometry->materials->count();
}

ZDRMaterial* ZDRGeometryGetMaterialAtIndex(const ZDRGeometry* geometry, int64_t element)
{
    int64_t count = geometry->materials->count();
    // Elements beyond the last material start again from the first: with 3 materials, element 4
    // gets material 4 % 3 = 1. The test for an empty list also prevents a division by zero.
    return count ? static_cast<ZDRMaterial*>(geometry->materials->at(element % count)) : nullptr;
}

ZDREffectCommonProfileBindInfo* ZDRGeometryGetBindInfoAtIndex(
    const ZDRGeometry* geometry, int64_t index)
{
    // Unlike materials, bind infos don't wrap round, and their list can be shorter than that of
    // the materials. An index that is good for a material may therefore have no bind info.
    return static_cast<ZDREffectCommonProfileBindInfo*>(geometry->bindInfos->at(index));
}

int64_t ZDRGeometryGetIndexOfMaterial(const ZDRGeometry* geometry, const ZDRMaterial* material)
{
    return geometry->materials->indexOfIdentical(material);
}

// Materials can be appended without a bind info. Those before `count` get the default one, so that
// each bind info stands at the place of its material.
static void fillBindInfos(ZDRGeometry* geometry, int64_t count)
{
    while (geometry->bindInfos->count() < count)
        geometry->bindInfos->append(ZDREffectCommonProfileBindInfoCreate());
}

static HBRef<ZDREffectCommonProfileBindInfo> orDefault(ZDREffectCommonProfileBindInfo* bindInfo)
{
    return bindInfo ? HBRef(bindInfo) : ZDREffectCommonProfileBindInfoCreate();
}

static bool hasMaterialAt(const ZDRGeometry* geometry, int64_t index)
{
    // As an unsigned number a negative index becomes huge, so one comparison rejects both ends:
    // with 3 materials, -1 and 3 both fail.
    if (uint64_t(index) < uint64_t(geometry->materials->count()))
        return true;
    ZDRLogErr("A geometry has no material at %ld", index);
    return false;
}

void ZDRGeometryAppendMaterial(ZDRGeometry* geometry, ZDRMaterial* material)
{
    ZDRGeometryAppendMaterialWithBindInfo(
        geometry, material, ZDREffectCommonProfileBindInfoCreate().get());
}

void ZDRGeometryAppendMaterialWithBindInfo(
    ZDRGeometry* geometry, ZDRMaterial* material, ZDREffectCommonProfileBindInfo* bindInfo)
{
    // Without a bind info the list just stays shorter. With 3 materials and 1 bind info, a new
    // pair first gets 2 defaults, so that both halves land at place 3. This must happen before the
    // material is appended, while the count is still its future place.
    if (bindInfo) {
        fillBindInfos(geometry, geometry->materials->count());
        geometry->bindInfos->append(bindInfo);
    }
    geometry->materials->append(material);
    ZDRSetIsInScenesOf(geometry, material, true);
    materialsDidChange(geometry);
}

void ZDRGeometryInsertMaterialWithBindInfoAtIndex(ZDRGeometry* geometry, ZDRMaterial* material,
    ZDREffectCommonProfileBindInfo* bindInfo, int64_t index)
{
    // The place just after the last is allowed here, though hasMaterialAt would refuse it. On this
    // way a null bind info stays absent, while further in it becomes a default.
    if (index == geometry->materials->count())
        return ZDRGeometryAppendMaterialWithBindInfo(geometry, material, bindInfo);
    if (!hasMaterialAt(geometry, index))
        return;
    fillBindInfos(geometry, index);
    // Something must be inserted even for a null bind info, or those after it would no longer
    // stand beside their materials.
    geometry->bindInfos->insert(index, orDefault(bindInfo).get());
    geometry->materials->insert(index, material);
    ZDRSetIsInScenesOf(geometry, material, true);
    materialsDidChange(geometry);
}

void ZDRGeometryReplaceMaterialAtIndex(ZDRGeometry* geometry, ZDRMaterial* material, int64_t index)
{
    ZDRGeometryReplaceMaterialAndBindInfoAtIndex(
        geometry, material, ZDREffectCommonProfileBindInfoCreate().get(), index);
}

void ZDRGeometryReplaceMaterialAndBindInfoAtIndex(ZDRGeometry* geometry, ZDRMaterial* material,
    ZDREffectCommonProfileBindInfo* bindInfo, int64_t index)
{
    if (!hasMaterialAt(geometry, index))
        return;
    // The reference keeps the old material alive after the array has let go of it, until it has
    // left the scenes.
    HBRef<ZDRMaterial> old = ZDRGeometryGetMaterialAtIndex(geometry, index);
    // Fills up to and including the place itself, as replace needs an entry there: for index 2 and
    // 1 bind info, 2 defaults are added.
    fillBindInfos(geometry, index + 1);
    geometry->bindInfos->replace(index, orDefault(bindInfo).get());
    geometry->materials->replace(index, material);
    ZDRSetIsInScenesOf(geometry, material, true);
    ZDRSetIsInScenesOf(geometry, old, false);
    materialsDidChange(geometry);
}

void ZDRGeometryRemoveMaterialAndBindInfoAtIndex(ZDRGeometry* geometry, int64_t index)
{
    if (!hasMaterialAt(geometry, index))
        return;
    // Done before the removal, since afterwards the index would name the next material or none.
    ZDRSetIsInScenesOf(geometry, ZDRGeometryGetMaterialAtIndex(geometry, index), false);
    geometry->materials->remove(index);
    geometry->bindInfos->remove(index);
    materialsDidChange(geometry);
}

void ZDRGeometryRemoveAllMaterialsAndBindInfo(ZDRGeometry* geometry)
{
    geometry->materials->removeAll();
    geometry->bindInfos->removeAll();
    materialsDidChange(geometry);
}

ZDRMaterial* ZDRGeometryGetOverrideMaterial(const ZDRGeometry* geometry)
{
    return geometry->overrideMaterial;
}

void ZDRGeometrySetOverrideMaterial(ZDRGeometry* geometry, ZDRMaterial* material)
{
    // The old material leaves the scenes while the field still refers to it; the assignment may
    // drop its last reference.
    ZDRSetIsInScenesOf(geometry, geometry->overrideMaterial, false);
    geometry->overrideMaterial = material;
    ZDRSetIsInScenesOf(geometry, material, true);
    ZDRGeometryShadingDidUpdate(geometry);
}

static bool hasOwnProgram(ZDRMaterial* material)
{
    // A GLSL profile on the material is what counts as a program of its own.
    return ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, false) != nullptr;
}

bool ZDRGeometryIsAlwaysRendered(ZDRGeometry* geometry)
{
    if (geometry->overrideMaterial && hasOwnProgram(geometry->overrideMaterial))
        return true;
    // The materials are asked even when there is an override material, so one program among them
    // is enough.
    return std::any_of(geometry->materials->begin(), geometry->materials->end(),
        [](HBObject* material) { return hasOwnProgram(static_cast<ZDRMaterial*>(material)); });
}

void ZDRGeometryShadingDidUpdate(ZDRGeometry* geometry)
{
    auto scene = ZDRGetScene(geometry);
    // The scene gets an event for each material before the nodes are told. The override material
    // gets none here, though setting it ends in this function.
    for (HBObject* material : *geometry->materials)
        ZDRScenePostPipelineEvent(scene, kZDRPipelineEventShading, material);
    materialsDidChange(geometry);
}

// Levels of detail

HBArray* ZDRGeometryGetLOD(const ZDRGeometry* geometry)
{
    return geometry->levelsOfDetail;
}

// Nodes and scenes would be handed round for ever.
static bool levelsLeadTo(const HBArray* levels, const ZDRGeometry* geometry)
{
    bool found = false;
    forEachLevel(levels, [&](const ZDRLOD* level) {
        found |= level->geometry == geometry
            || (level->geometry && levelsLeadTo(level->geometry->levelsOfDetail, geometry));
    });
    return found;
}

void ZDRGeometrySetLOD(ZDRGeometry* geometry, HBArray* levels)
{
    assert(HBArrayHoldsOnly<ZDRLOD>(levels));
    if (levelsLeadTo(levels, geometry)) {
        ZDRLogErr("A geometry can't be a level of detail of itself");
        return;
    }
    // The old array is kept until the end, as its levels still have to leave the scenes and give
    // up the nodes.
    HBRef<HBArray> old = std::exchange(geometry->levelsOfDetail, levels);
    forEachLevel(levels, [=](ZDRLOD* level) { ZDRSetIsInScenesOf(geometry, level, true); });
    forEachLevel(old, [=](ZDRLOD* level) { ZDRSetIsInScenesOf(geometry, level, false); });
    std::lock_guard lock(nodesMutex);
    // Goes through the tracked nodes directly, not with forEachNode, because nodes outside scenes
    // have to be counted in the levels too. A node is passed down once, whatever its count, just
    // as in ZDRGeometryTrackNode.
    for (auto [node, count] : geometry->trackedNodes) {
        // New levels come before old ones, so a geometry in both arrays goes from 1 to 2 and back
        // to 1. The other way round it would reach 0 and needlessly take the node out of its own
        // levels and put it back.
        trackNodeInLevels(levels, node, true);
        trackNodeInLevels(old, node, false);
        ZDRNodeGeometryLODDidUpdate(node);
    }
}

// Deprecated

static void warnOnce(std::atomic<bool>& warned, const char* name, const char* better)
{
    // The flag is touched only when warnings are logged, so one that was silent at first can still
    // appear later. The exchange lets a single thread through when several arrive together. Each
    // caller has a flag of its own, which gives one warning per function.
    if (ZDRShouldLogWarn() && !warned.exchange(true))
        ZDRLogWarn("%s is deprecated please use %s instead\n", name, better);
}

void ZDRGeometryRemoveMaterialAtIndex(ZDRGeometry* geometry, int64_t index)
{
    static std::atomic<bool> warned;
    warnOnce(warned, __func__, "ZDRGeometryRemoveMaterialAndBindInfoAtIndex");
    ZDRGeometryRemoveMaterialAndBindInfoAtIndex(geometry, index);
}

void ZDRGeometryRemoveAllMaterials(ZDRGeometry* geometry)
{
    static std::atomic<bool> warned;
    warnOnce(warned, __func__, "ZDRGeometryRemoveAllMaterialsAndBindInfo");
    ZDRGeometryRemoveAllMaterialsAndBindInfo(geometry);
}

void ZDRGeometryInsertMaterialAtIndex(ZDRGeometry* geometry, ZDRMaterial* material, int64_t index)
{
    static std::atomic<bool> warned;
    warnOnce(warned, __func__, "ZDRGeometryInsertMaterialWithBindInfoAtIndex");
    // Passes a fresh default bind info rather than null, so that appending through this function
    // also keeps both lists equally long.
    ZDRGeometryInsertMaterialWithBindInfoAtIndex(
        geometry, material, ZDREffectCommonProfileBindInfoCreate().get(), index);
}

int64_t ZDRGeometryGetMaterialsCount(const ZDRGeometry* geometry)
{
    static std::atomic<bool> warned;
    warnOnce(warned, __func__, "ZDRGeometryGetMaterialsAndBindInfoCount");
    return ZDRGeometryGetMaterialsAndBindInfoCount(geometry);
}
