// What is attached to nodes. It joins and leaves the scene with its node.

#include "Host/Base/HBBox.h"
#include "ZandorRuntime/Animation/ZDRAnimatableParamController.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLOD.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"
#include "ZandorRuntime/Core/ZDRNodeLODTable.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXNodeHFFilterPass.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/Engine/ZDRRendererDelegate.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"
#include "ZandorRuntime/Primitives/ZDRFloor.h"

// Most attachments live in the node's attribute dictionary, with a flag bit that getters test
// before they look there; the geometry has a field of its own. Setters store the value and its bit
// together, move entities in and out of the node's scenes, and then refresh what depends on them:
// boxes, render passes, controllers and the table of levels of detail. When a node joins or leaves
// a scene, ZDRNodeSetSceneID registers or removes it there, then passes the change on to its
// attachments, its geometry and its children.
static void postEvent(ZDRNode* node, ZDRPipelineEvent event, HBString* key = nullptr)
{
    ZDRScenePostPipelineEvent(ZDRGetScene(node).get(), event, node, key);
}

// Attachments

// The attribute, without a look into the dictionary when there is none.
template <class T> static T* attachment(const ZDRNode* node, HBString* key, ZDRNodeFlag flag)
{
    // The bit decides: a value stored under the key without it is not found. A value of another
    // type gives null, too.
    return node->flags & flag ? HBCast<T>(ZDREntityGetAttribute(node, key)) : nullptr;
}

// Dictionary and bit have to change together, or the getters would miss the value. Null removes
// the attribute and clears the bit.
static void setAttachment(ZDRNode* node, HBString* key, ZDRNodeFlag flag, HBObject* value)
{
    ZDREntitySetAttribute(node, key, value, ZDRGetSceneID(node) != 0);
    ZDRNodeSetFlag(node, flag, value != nullptr);
}

// The same for what joins the node's scene.
static void setEntityAttachment(ZDRNode* node, HBString* key, ZDRNodeFlag flag, ZDREntity* value)
{
    // The old entity leaves the scenes while it is still attached, and the new one joins after it
    // has been stored. The reference keeps the old one alive for the second comparison. Setting
    // the same entity again moves nothing, but still writes the attribute.
    HBRef<ZDREntity> old = attachment<ZDREntity>(node, key, flag);
    if (old != value)
        ZDRSetIsInScenesOf(node, old, false);
    setAttachment(node, key, flag, value);
    if (old != value)
        ZDRSetIsInScenesOf(node, value, true);
}

ZDRLight* ZDRNodeGetLight(const ZDRNode* node)
{
    return attachment<ZDRLight>(node, kZDRLightKey, kZDRNodeHasLight);
}

void ZDRNodeSetLight(ZDRNode* node, ZDRLight* light)
{
    // Asked before and after the change, since either light may be the one that needs passes. If
    // the answer goes from true to false, the passes are outdated just as they are the other way
    // round.
    bool neededPasses = ZDRNodeNeedsPasses(node);
    setEntityAttachment(node, kZDRLightKey, kZDRNodeHasLight, light);
    postEvent(node, kZDRPipelineEventLightAttached);
    if (neededPasses || ZDRNodeNeedsPasses(node))
        ZDRSceneInvalidatePasses(ZDRGetScene(node).get());
}

ZDRCamera* ZDRNodeGetCamera(const ZDRNode* node)
{
    return attachment<ZDRCamera>(node, kZDRCameraKey, kZDRNodeHasCamera);
}

void ZDRNodeSetCamera(ZDRNode* node, ZDRCamera* camera)
{
    setEntityAttachment(node, kZDRCameraKey, kZDRNodeHasCamera, camera);
}

bool ZDRNodeHasCamera(const ZDRNode* node)
{
    return node->flags & kZDRNodeHasCamera;
}

ZDRMorpher* ZDRNodeGetMorpher(const ZDRNode* node)
{
    return attachment<ZDRMorpher>(node, kZDRMorpherKey, kZDRNodeHasMorpher);
}

void ZDRNodeSetMorpher(ZDRNode* node, ZDRMorpher* morpher)
{
    setEntityAttachment(node, kZDRMorpherKey, kZDRNodeHasMorpher, morpher);
    // The morpher gets its input before the update below announces that what is drawn has changed.
    if (morpher)
        ZDRMorpherInputGeometryDidChange(morpher, node->geometry);
    ZDRNodeGeometryDidUpdate(node);
}

ZDRSkinner* ZDRNodeGetSkinner(const ZDRNode* node)
{
    return attachment<ZDRSkinner>(node, kZDRSkinnerKey, kZDRNodeHasSkinner);
}

static void updateSkinnerInput(ZDRNode* node)
{
    if (ZDRSkinner* skinner = ZDRNodeGetSkinner(node))
        ZDRSkinnerInputGeometryDidChange(skinner, node->geometry);
}

void ZDRNodeSetSkinner(ZDRNode* node, ZDRSkinner* skinner)
{
    setEntityAttachment(node, kZDRSkinnerKey, kZDRNodeHasSkinner, skinner);
    if (skinner) {
        // Only done for a new skinner. Removing one leaves the mark, which says no more than that
        // there may be a skinner at or below the node.
        ZDRNodeMarkSkinnerHolders(node);
        ZDRSkinnerNodeDidMove(skinner, node);
    }
    // Reads the skinner back from the node, so it has to follow the attaching; after a removal it
    // does nothing.
    updateSkinnerInput(node);
    ZDRNodeGeometryDidUpdate(node);
}

HBDictionary* ZDRNodeGetLightmapInfo(const ZDRNode* node)
{
    return attachment<HBDictionary>(node, kZDRLightmapInfoKey, kZDRNodeHasLightmapInfo);
}

void ZDRNodeSetLightmapInfo(ZDRNode* node, HBDictionary* info)
{
    setAttachment(node, kZDRLightmapInfoKey, kZDRNodeHasLightmapInfo, info);
}

ZDRRendererDelegate* ZDRNodeGetRendererDelegate(const ZDRNode* node)
{
    return attachment<ZDRRendererDelegate>(
        node, kZDRRendererDelegateKey, kZDRNodeHasRendererDelegate);
}

void ZDRNodeSetRendererDelegate(ZDRNode* node, ZDRRendererDelegate* delegate)
{
    setAttachment(node, kZDRRendererDelegateKey, kZDRNodeHasRendererDelegate, delegate);
    ZDRNodeMarkBoxesDirty(node, true);
}

HBArray* ZDRNodeGetConstraints(const ZDRNode* node)
{
    return attachment<HBArray>(node, kZDRConstraintsKey, kZDRNodeHasConstraints);
}

void ZDRNodeSetConstraints(ZDRNode* node, HBArray* constraints)
{
    setAttachment(node, kZDRConstraintsKey, kZDRNodeHasConstraints, constraints);
    // Outside of a scene nothing is registered; ZDRNodeRegisterWithScene makes up for it when the
    // node joins one. Null is registered as well, so the scene learns of a removal.
    if (auto scene = ZDRGetScene(node))
        ZDRSceneRegisterNodeConstrains(scene, node);
}

ZDRAnimatableParamController* ZDRNodeGetFiltersParamController(const ZDRNode* node)
{
    return attachment<ZDRAnimatableParamController>(node, kZDRFiltersKey, kZDRNodeHasFilters);
}

HBArray* ZDRNodeGetFilters(const ZDRNode* node)
{
    // The attribute holds a controller that wraps the array, not the array itself.
    ZDRAnimatableParamController* controller = ZDRNodeGetFiltersParamController(node);
    return controller ? HBCast<HBArray>(ZDRAnimatableParamControllerGetObject(controller))
                      : nullptr;
}

void ZDRNodeSetFilters(ZDRNode* node, HBArray* filters)
{
    HBRef<ZDRAnimatableParamController> controller;
    // An empty array counts as null: no controller is made, the bit is cleared and
    // ZDRNodeGetFilters answers null.
    if (filters && filters->count()) {
        controller =
            ZDRAnimatableParamControllerCreate(filters, kZDRHFFilterParamControllerCallbacks);
    }
    setAttachment(node, kZDRFiltersKey, kZDRNodeHasFilters, controller);
    auto scene = ZDRGetScene(node);
    if (!scene)
        return;
    ZDRSceneRegisterNodeFilters(scene, node);
    // Filters change the answer of ZDRNodeGetRenderableAttributeKey, so the node is taken out of
    // rendering and then appears anew.
    ZDREnginePipelineRemoveNodeFromRendering(ZDRSceneGetEnginePipeline(scene), node);
    ZDRNodeUpdateVisibility(node, ZDRNodeAppearance::Shown);
}

HBCallable* ZDRNodeGetPushBlock(const ZDRNode* node)
{
    // This attribute has no flag bit, so each call looks into the dictionary.
    return HBCast<HBCallable>(ZDREntityGetAttribute(node, kZDRPushBlockKey));
}

void ZDRNodeSetPushBlock(ZDRNode* node, HBCallable* block)
{
    ZDREntitySetAttribute(node, kZDRPushBlockKey, block, ZDRGetSceneID(node) != 0);
}

// Geometry

ZDRGeometry* ZDRNodeGetGeometry(const ZDRNode* node)
{
    return node->geometry;
}

ZDRGeometry* ZDRNodeGetFloor(const ZDRNode* node)
{
    return node->flags & kZDRNodeHasFloor ? node->geometry.get() : nullptr;
}

void ZDRNodeSetGeometry(ZDRNode* node, ZDRGeometry* geometry)
{
    // There is no shortcut for the same geometry: it leaves the scenes and joins them again. The
    // reference keeps the old one alive until it has been untracked.
    HBRef<ZDRGeometry> old = std::exchange(node->geometry, geometry);
    if (old) {
        ZDRGeometryUntrackNode(old, node);
        ZDRSetIsInScenesOf(node, old, false);
    }
    if (ZDRGetSceneID(node)) {
        ZDRNotificationCenterPostNotification(ZDRNotificationCenterGetSharedInstance(),
            kZDRNotificationEntityAttributeDidChange, node, kZDRGeometryKey);
    }
    ZDRSetIsInScenesOf(node, geometry, true);
    if (geometry) // which tells its nodes of changes under the lock of its scenes
        ZDRGeometryTrackNode(geometry, node);

    bool isFloor = HBCast<ZDRFloor>(geometry) != nullptr;
    // The bit still describes the old geometry here, so it must not be updated before this test.
    // When a floor gives way to another geometry, isFloor is false but the bit is set, and the
    // passes are invalidated.
    if (isFloor || node->flags & kZDRNodeHasFloor)
        ZDRSceneInvalidatePasses(ZDRGetScene(node).get());
    ZDRNodeSetFlag(node, kZDRNodeHasFloor, isFloor);

    // Both controllers work on the node's geometry and must learn of the new one, or they would go
    // on with the old input.
    if (ZDRMorpher* morpher = ZDRNodeGetMorpher(node))
        ZDRMorpherInputGeometryDidChange(morpher, geometry);
    updateSkinnerInput(node);
    // Builds the table for the new geometry and also posts the attachment event, so only the boxes
    // are left to mark.
    ZDRNodeGeometryLODDidUpdate(node);
    ZDRNodeMarkBoxesDirty(node, true);
}

void ZDRNodeGeometryDidUpdate(ZDRNode* node)
{
    ZDRNodeMarkBoxesDirty(node, true);
    postEvent(node, kZDRPipelineEventAttachment, kZDRGeometryKey);
}

// A delegate goes before filters, and filters before the geometry: a node with both filters and a
// geometry answers with the filters.
ZDRNodeRenderable ZDRNodeGetRenderableAttributeKey(const ZDRNode* node)
{
    if (ZDRNodeGetRendererDelegate(node))
        return kZDRNodeRenderableDelegate;
    if (ZDRNodeGetFilters(node))
        return kZDRNodeRenderableFilters;
    return node->geometry ? kZDRNodeRenderableGeometry : kZDRNodeRenderableNone;
}

// A skinner that shows no mesh falls through to the morpher. The morpher's answer is final, even
// if it is null; the plain mesh is only for nodes without one.
ZDRMesh* ZDRNodeGetPresentationMesh(const ZDRNode* node)
{
    ZDRSkinner* skinner = ZDRNodeGetSkinner(node);
    if (ZDRMesh* shown = skinner ? ZDRSkinnerGetShownMesh(skinner) : nullptr)
        return shown;
    if (ZDRMorpher* morpher = ZDRNodeGetMorpher(node))
        return ZDRMorpherGetMorphedMesh(morpher);
    return node->geometry ? ZDRGeometryGetMesh(node->geometry) : nullptr;
}

// Levels of detail

bool ZDRNodeHasGeometryLOD(const ZDRNode* node)
{
    return node->flags & kZDRNodeHasLevelsOfDetail;
}

static bool hasElementsInLevelsOfDetail(const ZDRNode* node)
{
    const ZDRNodeLODTable* table = node->levelOfDetailTable.get();
    for (int i = 0; table && i < table->levelCount; i++) {
        // A level whose span is 0 has no elements in the store.
        if (table->levels()[i].span)
            return true;
    }
    return false;
}

static std::unique_ptr<ZDRNodeLODTable, ZDRFreed> createLevelOfDetailTable(const HBArray* levels)
{
    if (!levels || !levels->count())
        return nullptr;
    // The count is kept in 16 bits, so levels past 65535 are ignored.
    auto count = uint16_t(std::min<int64_t>(levels->count(), UINT16_MAX));
    std::unique_ptr<ZDRNodeLODTable, ZDRFreed> table(static_cast<ZDRNodeLODTable*>(
        std::calloc(1, sizeof(ZDRNodeLODTable) + count * sizeof(ZDRNodeLODLevel))));
    // Table and levels share one zeroed block: three levels take the size of the table plus three
    // times that of a level.
    if (!table)
        throw std::bad_alloc();
    table->levelCount = count;
    // One type serves all levels and is taken from the middle one: index 2 of 5, or 0 when there
    // is a single level. As count is at least 1 here, the index is valid.
    table->thresholdType = uint8_t(ZDRLODGetThresholdType(levels->at<ZDRLOD>(count / 2)));
    for (int i = 0; i < count; i++)
        table->levels()[i] = {float(ZDRLODGetThreshold(levels->at<ZDRLOD>(i))), 0};
    return table;
}

void ZDRNodeGeometryLODDidUpdate(ZDRNode* node)
{
    auto scene = ZDRGetScene(node);
    // The spans of the old table name elements that the store still holds.
    bool leavesRendering = scene && hasElementsInLevelsOfDetail(node);
    if (leavesRendering)
        ZDREnginePipelineRemoveNodeFromRendering(ZDRSceneGetEnginePipeline(scene), node);

    // Replaces the table only after the removal above, which still needs the old spans. Those of
    // the new table start at 0.
    node->levelOfDetailTable =
        createLevelOfDetailTable(node->geometry ? ZDRGeometryGetLOD(node->geometry) : nullptr);
    ZDRNodeSetFlag(node, kZDRNodeHasLevelsOfDetail, node->levelOfDetailTable != nullptr);
    ZDRScenePostPipelineEvent(scene, kZDRPipelineEventAttachment, node, kZDRGeometryKey);
    // Brings back only a node that was taken out above; for others the attachment event is enough.
    if (leavesRendering)
        ZDRScenePostPipelineEvent(scene, kZDRPipelineEventNodeShown, node);
}

// The scene

void ZDRNodeRegisterWithScene(ZDRNode* node, ZDRScene* scene)
{
    // World values computed outside of the scene no longer hold, and the node counts as not yet
    // seen. Constraints and filters that were set while it had no scene are registered now.
    ZDRNodeTransformDidChange(node);
    ZDRNodeSetFlag(node, kZDRNodeWasSeen, false);
    if (node->flags & kZDRNodeHasConstraints)
        ZDRSceneRegisterNodeConstrains(scene, node);
    if (node->flags & kZDRNodeHasFilters)
        ZDRSceneRegisterNodeFilters(scene, node);
}

void ZDRNodeMoveToScene(ZDRNode* node, uint64_t sceneID)
{
    auto old = ZDRGetScene(node);
    // A scene must not lose its root, so it gets an empty node in place of one that moves to
    // another scene.
    if (old && ZDRGetSceneID(old) != sceneID && ZDRSceneGetRootNode(old) == node)
        ZDRSceneSetRootNode(old, ZDRNodeCreate().get()); // which takes this one out
    // Asked anew, because replacing the root may already have taken the node out. It leaves the
    // old scene before it joins the next; with a sceneID of 0 it only leaves.
    if (ZDRGetSceneID(node))
        ZDRSetSceneID(node, 0);
    if (sceneID)
        ZDRSetSceneID(node, sceneID);
}

// Geometry and attachments join and leave the scene with their node.
static void passOnScene(ZDRNode* node, uint64_t sceneID, bool isIn)
{
    // Collected and retained first, since an entity that joins or leaves could change the
    // dictionary during the loop. Values that are no entities, such as arrays, have no part in
    // scenes.
    std::vector<HBRef<ZDREntity>> attached;
    if (node->attributes) {
        for (auto [key, value] : *node->attributes) {
            if (HBTypeIsZDREntity(value))
                attached.push_back(static_cast<ZDREntity*>(value));
        }
    }
    for (ZDREntity* entity : attached)
        ZDRSetIsInScene(entity, sceneID, isIn);
    if (!node->geometry)
        return;
    // It may have changed while the node was outside of all scenes.
    if (isIn && ZDRGetSceneID(node->geometry))
        ZDRNodeMarkBoxesDirty(node, true);
    // Has to come after the test above, which asks whether the geometry is already in a scene, as
    // one shared with another node can be. After joining, the answer would say nothing.
    ZDRSetIsInScene(node->geometry, sceneID, isIn);
}

// Animations of other nodes may drive this one.
static void setIsAway(const ZDRScene* scene, const ZDRNode* node, bool isAway)
{
    // The node and its transforms are separate objects for the storage, so both are marked.
    ZDRModelValueStorage* storage = ZDRSceneGetModelValueStorage(scene);
    ZDRModelValueStorageSetIsAway(storage, node, isAway);
    ZDRModelValueStorageSetIsAway(storage, node->transforms, isAway);
}

void ZDRNodeSetSceneID(HBObject* object, uint64_t sceneID, bool isIn)
{
    auto node = static_cast<ZDRNode*>(object);
    auto scene = ZDRSceneGetSceneWithSceneID(sceneID);
    // The skinner is told of the move both on joining and on leaving.
    if (ZDRSkinner* skinner = ZDRNodeGetSkinner(node))
        ZDRSkinnerNodeDidMove(skinner, node);
    if (scene && isIn) {
        setIsAway(scene, node, false);
        ZDRNodeRegisterWithScene(node, scene);
    } else if (scene) {
        setIsAway(scene, node, true); // which may show the node again
        ZDRSceneNodeWillBeRemoved(scene, node);
        ZDRSceneRemoveNodeConstraints(scene, node); // also what is left of old ones
        if (ZDRNodeNeedsPasses(node))
            ZDRSceneInvalidatePasses(scene);
    }
    // Cleared only now, because the removal steps above run while the node still bears the ID of
    // its scene.
    if (!isIn)
        node->sceneID = 0;

    // Runs even if no scene was found for the ID, so attachments and descendants stay in step with
    // the node.
    passOnScene(node, sceneID, isIn);
    for (ZDRNode* child = node->firstChild; child; child = child->nextSibling)
        ZDRSetIsInScene(child, sceneID, isIn);
    // Waits until the whole subtree has joined, and happens once for it: the children reached by
    // the loop above have a parent and skip this.
    if (scene && isIn && !node->parent)
        ZDRNodeUpdateVisibility(node, ZDRNodeAppearance::Shown);
}
