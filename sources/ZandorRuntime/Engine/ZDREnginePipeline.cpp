/*
 * Keeps ready, from frame to frame, what drawing a scene needs: renderer elements linked by
 * material, sets of nodes by attachment, and the lights. ZDREnginePipelineApplyNotificationQueue
 * brings them up to date. It takes the changes out of the queue, walks the whole tree the first
 * time and after a reset, then applies the changes of nodes, of materials and, last, of lights.
 * Work on lights is put off through lightsAreDirty, and a change counter lets a context notice
 * that its list is old. Observing has to be started first, or applying does nothing.
 */
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNodeLODTable.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDREngineNotificationQueue.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

using Pipeline = ZDREnginePipeline;
using Element = ZDRRendererElement;

// The type

static void finalize(HBObject* pipeline)
{
    ZDREnginePipelineStopObserving(static_cast<Pipeline*>(pipeline));
}

static HBRef<HBString> copyDescription(const HBObject* pipeline)
{
    return HBStringCreateWithFormat("<ZDREnginePipeline %p>", static_cast<const void*>(pipeline));
}

constinit HBClass kZDREnginePipelineContextClass{
    .name = "ZDREnginePipeline",
    .finalize = finalize,
    .copyDescription = copyDescription,
};

uint32_t ZDREnginePipelineGetTypeID()
{
    return ZDRTypeRegister(kZDREnginePipelineContextClass);
}

HBRef<Pipeline> ZDREnginePipelineCreate()
{
    auto pipeline = HBCreate<Pipeline>();
    pipeline->elementStore = ZDRRendererElementStoreCreate();
    return pipeline;
}

// Before the first frame nothing is listened to: many scenes are never drawn.
void ZDREnginePipelineStartObserving(Pipeline* pipeline)
{
    if (pipeline->notificationQueue)
        return;
    pipeline->notificationQueue = ZDREngineNotificationQueueCreate();
    // The ID is copied once, here, so the pipeline must have its scene before it starts to
    // observe.
    pipeline->notificationQueue->sceneID = pipeline->sceneID;
    // Holds until the first ZDREnginePipelineApplyNotificationQueue, which clears it, registers
    // the observer and walks the tree.
    pipeline->notificationQueue->ignoresEvents = true;
}

void ZDREnginePipelineStopObserving(Pipeline* pipeline)
{
    if (!pipeline->notificationQueue)
        return;
    // The observer goes first, while there is still a queue to name it by.
    ZDREngineNotificationQueueStopObserving(pipeline->notificationQueue);
    pipeline->notificationQueue = nullptr;
}

void ZDREnginePipelineReset(Pipeline* pipeline)
{
    pipeline->materials.clear();
    ZDRRendererElementStoreClear(pipeline->elementStore);
    for (auto& nodes : pipeline->nodeSets)
        nodes.clear();
    if (ZDREngineNotificationQueue* queue = pipeline->notificationQueue) {
        // Set before the purge, so that new events are turned away while the old ones are thrown
        // out. The flag also makes the next frame add the whole tree again.
        queue->ignoresEvents = true;
        ZDREngineNotificationQueueCreateCopyAndPurge(queue); // what the old tree has left
    }
}

ZDREngineNotificationQueue* ZDREnginePipelineGetNotificationQueue(const Pipeline* pipeline)
{
    return pipeline ? pipeline->notificationQueue.get() : nullptr;
}

ZDRRendererElementStore* ZDREnginePipelineGetRendererElementStore(const Pipeline* pipeline)
{
    return pipeline->elementStore;
}

// Sets of nodes

static const HBString* keyOfSet(int32_t set)
{
    // The order is that of ZDREngineNodeSet, and through it that of the attachment bits in an
    // event word. The assertion catches a missing key but not a swapped one.
    const HBString* const keys[] = {kZDRGeometryKey, kZDRCameraKey, kZDRLightKey, kZDRSkinnerKey,
        kZDRMorpherKey, kZDRRendererDelegateKey};
    static_assert(std::size(keys) == kZDREngineNodeSetCount);
    return keys[set];
}

int32_t ZDREngineNodeSetForKey(const HBString* key)
{
    // Keys are compared as pointers: only the constants themselves match, not another string with
    // the same letters. An unknown key gives kZDREngineNodeSetCount, which callers must check
    // before they use it as an index.
    int32_t set = 0;
    while (set < kZDREngineNodeSetCount && keyOfSet(set) != key)
        set++;
    return set;
}

Pipeline::NodeSet* ZDREnginePipelineGetNodesForKey(Pipeline* pipeline, const HBString* key)
{
    int32_t set = ZDREngineNodeSetForKey(key);
    return set < kZDREngineNodeSetCount ? &pipeline->nodeSets[set] : nullptr;
}

int64_t ZDREnginePipelineGetValuesCountForKey(Pipeline* pipeline, const HBString* key)
{
    auto nodes = ZDREnginePipelineGetNodesForKey(pipeline, key);
    return nodes ? int64_t(nodes->size()) : 0;
}

void ZDREnginePipelineRemoveNodesForKey(Pipeline* pipeline, const HBString* key)
{
    if (auto nodes = ZDREnginePipelineGetNodesForKey(pipeline, key))
        nodes->clear();
}

bool ZDREnginePipelineAddNodeForKeyIfAbsent(Pipeline* pipeline, ZDRNode* node, const HBString* key)
{
    auto nodes = ZDREnginePipelineGetNodesForKey(pipeline, key);
    return nodes && nodes->set(node);
}

bool ZDREnginePipelineRemoveNodeForKey(Pipeline* pipeline, ZDRNode* node, const HBString* key)
{
    auto nodes = ZDREnginePipelineGetNodesForKey(pipeline, key);
    return nodes && nodes->remove(node);
}

void ZDREnginePipelineRemoveNodeForAllKeys(Pipeline* pipeline, ZDRNode* node)
{
    for (auto& nodes : pipeline->nodeSets)
        nodes.remove(node);
}

// Renderer elements, linked by material

static void trackMaterial(Pipeline* pipeline, Element* element)
{
    if (!element->material)
        return;
    // The entry for a material comes into being with its first element.
    Element*& first = pipeline->materials[element->material.get()].firstElement;
    element->nextOfMaterial = first;
    if (first)
        first->previousOfMaterial = element;
    // New elements go to the front: with A in the list, adding B makes B first, B's next A and A's
    // previous B. B's own previous must be null already, as untrackMaterial leaves it.
    first = element;
}

static void untrackMaterial(Pipeline* pipeline, Element* element)
{
    if (!element->material)
        return;
    Element *previous = element->previousOfMaterial, *next = element->nextOfMaterial;
    if (next)
        next->previousOfMaterial = previous;
    // With a neighbour before it, the element is just bridged. As the first of several it hands
    // the head to the next. Without neighbours it counts as the last one, and the whole entry
    // goes, remembered hash codes included. An element must therefore be tracked, under this same
    // material, when it comes here, or the list of others would be dropped.
    if (previous)
        previous->nextOfMaterial = next;
    else if (next)
        pipeline->materials[element->material.get()].firstElement = next;
    else
        pipeline->materials.remove(element->material.get());
    // Cleared so that the element can be tracked again.
    element->previousOfMaterial = element->nextOfMaterial = nullptr;
}

template <class Block> static void forEachElement(Pipeline* pipeline, ZDRNode* node, Block&& block)
{
    auto visit = [&](ZDRRendererElementSpan span) {
        for (uint32_t i = 0; i < ZDRRendererElementSpanGetCount(span); i++)
            block(ZDRRendererElementStoreGetElementInSpanAtIndex(pipeline->elementStore, span, i));
    };
    // A node's elements lie in its own span and in one span for each level of detail. Without a
    // table the loop below doesn't run.
    visit(node->rendererElementSpan);
    const ZDRNodeLODTable* table = node->levelOfDetailTable.get();
    for (int i = 0; table && i < table->levelCount; i++)
        visit(table->levels()[i].span);
}

static void addElements(Pipeline* pipeline, ZDRNode* node)
{
    ZDRNodeRenderable kind = ZDRNodeGetRenderableAttributeKey(node);
    // A node with nothing to draw, such as one with only a light, gets no span.
    if (kind == kZDRNodeRenderableNone)
        return;
    node->rendererElementSpan =
        ZDRRendererElementStoreAllocateSpanForNode(pipeline->elementStore, node, kind);
    forEachElement(pipeline, node, [&](Element* element) { trackMaterial(pipeline, element); });
}

static void removeElements(Pipeline* pipeline, ZDRNode* node)
{
    // The links are in the elements themselves, so they are undone before the store takes the
    // elements back.
    forEachElement(pipeline, node, [&](Element* element) { untrackMaterial(pipeline, element); });
    ZDRRendererElementStoreDeallocateSpanForNode(pipeline->elementStore, node);
}

// Nodes that come, change and go

static constexpr std::pair<ZDREngineNodeSet, ZDRNodeFlag> kAttachments[] = {
    {kZDREngineNodesWithCamera, kZDRNodeHasCamera},
    {kZDREngineNodesWithLight, kZDRNodeHasLight},
    {kZDREngineNodesWithSkinner, kZDRNodeHasSkinner},
    {kZDREngineNodesWithMorpher, kZDRNodeHasMorpher},
    {kZDREngineNodesWithRendererDelegate, kZDRNodeHasRendererDelegate},
};

void ZDREnginePipelineAddNodeToRendering(Pipeline* pipeline, ZDRNode* node)
{
    if (ZDRNodeIsHiddenOrIsHiddenByAncestor(node)) {
        ZDRLogWarn("try to add the node %p which is hidden", static_cast<const void*>(node));
        return;
    }
    // A node with elements has been added already. One without a span passes here each time, which
    // only puts it into the same sets again.
    if (node->rendererElementSpan)
        return;
    addElements(pipeline, node);
    // Geometry isn't among these attachments: it is represented by the elements, and its set isn't
    // filled here.
    for (auto [set, flag] : kAttachments) {
        if (node->flags & flag)
            pipeline->nodeSets[set].set(node);
    }
}

void ZDREnginePipelineUpdateNode(Pipeline* pipeline, ZDRNode* node)
{
    // Elements are made anew, not altered, so this also serves when the kind of renderable has
    // changed. A hidden node ends up without any.
    removeElements(pipeline, node);
    if (!ZDRNodeIsHiddenOrIsHiddenByAncestor(node))
        addElements(pipeline, node);
}

void ZDREnginePipelineRemoveNodeFromRendering(Pipeline* pipeline, ZDRNode* node)
{
    if (!pipeline)
        return;
    removeElements(pipeline, node);
    // It may have lost its light since the last frame.
    if (pipeline->nodeSets[kZDREngineNodesWithLight].remove(node)
        || node->flags & kZDRNodeHasLight) {
        // Either sign is enough: the set knows the light of the last frame, the flag one that was
        // attached since.
        pipeline->lightsAreDirty = true;
        // They keep the node, and nobody may draw the scene again.
        pipeline->lights = HBArrayCreate();
    }
    ZDREnginePipelineRemoveNodeForAllKeys(pipeline, node);
    if (!pipeline->notificationQueue)
        return;
    // Takes the pending changes along, so the next frame doesn't bring the node back. Their camera
    // bit tells of a camera that was taken off before the node went, which the flag no longer
    // shows.
    uint64_t word = ZDREngineNotificationQueueRemoveEntity(pipeline->notificationQueue, node);
    if (node->flags & kZDRNodeHasCamera || word & kZDREngineEventCamera)
        pipeline->cameraChangeCount++;
}

void ZDREnginePipelineSyncNodeAttribute(Pipeline* pipeline, ZDRNode* node, const HBString* key)
{
    int32_t set = ZDREngineNodeSetForKey(key);
    if (set == kZDREngineNodeSetCount)
        return;
    for (auto [attachment, flag] : kAttachments) {
        if (attachment != set)
            continue;
        // The flag says what the node has now and the set what was known, so the set follows the
        // flag. Lights become dirty only if membership changes; one light exchanged for another is
        // noticed by applyToNode through the event bits.
        bool hasChanged = node->flags & flag ? !node->hidden && pipeline->nodeSets[set].set(node)
                                             : pipeline->nodeSets[set].remove(node);
        if (set == kZDREngineNodesWithLight && hasChanged)
            pipeline->lightsAreDirty = true;
    }
    // Cameras, lights, skinners and morphers end here with their sets. Only geometry and renderer
    // delegates decide which elements a node has.
    bool isGeometry = set == kZDREngineNodesWithGeometry;
    if (!isGeometry && set != kZDREngineNodesWithRendererDelegate)
        return;
    // A delegate goes before the geometry, so while there is one a new geometry changes nothing
    // that is drawn.
    bool isCovered =
        isGeometry && ZDRNodeGetRenderableAttributeKey(node) == kZDRNodeRenderableDelegate;
    if (!isCovered && !ZDRNodeIsHiddenOrIsHiddenByAncestor(node))
        ZDREnginePipelineUpdateNode(pipeline, node);
}

void ZDREnginePipelineUpdateNodeRendererElements(Pipeline* pipeline, ZDRNode* node, uint32_t flags)
{
    forEachElement(pipeline, node, [&](Element* element) {
        ZDRRendererElementStoreSyncRendererElement(pipeline->elementStore, element, flags);
    });
}

// Changes since the last frame

static void applyToNode(ZDREntity* entity, uint64_t word, void* context)
{
    auto pipeline = static_cast<Pipeline*>(context);
    auto node = static_cast<ZDRNode*>(entity);
    // Lights and cameras are dealt with before the test for hidden nodes, because they count even
    // if the node isn't to be drawn now.
    if (word & (kZDREngineEventLightAttached | kZDREngineEventOtherLight))
        pipeline->lightsAreDirty = true;
    bool isShown = word & kZDREngineEventNodeShown;
    if (word & kZDREngineEventCamera || (isShown && node->flags & kZDRNodeHasCamera))
        pipeline->cameraChangeCount++;
    if (ZDRNodeIsHiddenOrIsHiddenByAncestor(node))
        return; // it is announced again when it is shown
    // Adding reads the present state of the node, so the single bits of the word needn't be
    // applied as well.
    if (isShown && !node->rendererElementSpan)
        return ZDREnginePipelineAddNodeToRendering(pipeline, node);

    // The bits are those of wordOfEvent: 0x20001 matches at set 5, since 0x1000 << 5 is 0x20000,
    // and leads to the renderer delegate.
    for (int32_t set = 0; set < kZDREngineNodeSetCount; set++) {
        if (word & uint64_t(kZDREngineEventGeometry) << set)
            ZDREnginePipelineSyncNodeAttribute(pipeline, node, keyOfSet(set));
    }
    // Comes after the attachments, which may have replaced the elements that are brought up to
    // date here.
    uint32_t flags = 0;
    if (word & kZDREngineEventOpacity)
        flags |= kZDRRendererElementSyncOpacity;
    if (word & kZDREngineEventPriority)
        flags |= kZDRRendererElementSyncPriority;
    if (flags)
        ZDREnginePipelineUpdateNodeRendererElements(pipeline, node, flags);
}

// Where a material's pictures lie. It counts without pictures, too, where a geometry has GLSL that
// reads the place, and a geometry chooses the channel where the slot doesn't. Of each slot:
//   | 0: 3 | is transformed: 1 | channel + 2: 4 |
static uint64_t placesOfPictures(const ZDREffectCommonProfile* profile)
{
    // Eight slots of 8 bits fill the 64 of the result; a ninth would push the first one out.
    static_assert(kZDREffectSlotCount <= 8);
    uint64_t places = 0;
    for (const ZDREffectSlot* slot : profile->slots) {
        places <<= 8;
        // A transformed slot on channel 1 gives 1 << 4 | 3, or 0x13, and an untransformed one on
        // channel -1 gives 1. The clamp keeps the channel within 0 to 9, so it can't run into the
        // bit for the transform.
        if (slot)
            places |= uint64_t(ZDREffectSlotIsTransformed(slot)) << 4
                | uint64_t(std::clamp(slot->uvSet, -2, 7) + 2);
    }
    return places;
}

// Most changes of colours need no other program. False for a material that is seen for the first
// time or draws with a program of its own.
static bool keepsPrograms(Pipeline::MaterialUse& use, ZDRMaterial* material)
{
    if (ZDRMaterialGetPreferredProfile(material)->kind != kZDREffectProfileCommon) {
        // Forgotten on purpose: when the material returns to the common profile, the codes differ
        // and its elements are brought up to date.
        use.hashCodes[0] = nullptr;
        return false;
    }
    // Stands for any light at all. It is made once and kept for the life of the process.
    static const HBArray* const anyLight = HBArrayCreate({ZDRNodeCreate().get()}).leak();
    uint64_t places = placesOfPictures(ZDRMaterialGetCommonProfile(material));
    bool keeps = std::exchange(use.placesOfPictures, places) == places;
    // Elements with and without lights can share the material, so both codes are compared. The
    // loop doesn't stop at a difference, because both have to be remembered for the next change.
    for (int i = 0; i < 2; i++) {
        auto code = ZDRRendererElementProgramHashCodeCreate(
            nullptr, nullptr, nullptr, i ? anyLight : nullptr, true, material);
        keeps &= code == use.hashCodes[i];
        use.hashCodes[i] = std::move(code);
    }
    return keeps;
}

static void applyToMaterial(ZDREntity* entity, uint64_t word, void* context)
{
    auto pipeline = static_cast<Pipeline*>(context);
    auto material = static_cast<ZDRMaterial*>(entity);
    Pipeline::MaterialUse* use = pipeline->materials.find(material);
    // 0x2FF covers the shading bit and the class, so 0x202 is wanted and 0x602, with opacity
    // changed too, passes as well. keepsPrograms comes last because it overwrites what is
    // remembered, which only a change that counts may do.
    if ((word & 0x2FF) != (kZDREngineEventShading | kZDREngineEventClassShading) || !use
        || keepsPrograms(*use, material))
        return;
    // The next link is read after the sync, which must leave the element in this list.
    for (Element* element = use->firstElement; element; element = element->nextOfMaterial) {
        if (element->node)
            ZDRNodeBoundingBoxDidUpdate(element->node);
        ZDRRendererElementStoreSyncRendererElement(
            pipeline->elementStore, element, kZDRRendererElementSyncAfterShading);
    }
}

// Finds the lights of the scene, and whether programs depend on what has changed of them.
static void updateLights(Pipeline* pipeline)
{
    pipeline->lightsAreDirty = false;
    auto scene = ZDRSceneGetSceneWithSceneID(pipeline->sceneID);
    std::vector<HBRef<HBObject>> lights;
    std::vector<uint8_t> hashCodes;
    // A scene that can't be found leaves both false and the list empty.
    pipeline->hasLights = pipeline->hasDirectLights = false;
    if (ZDRNode* root = scene ? ZDRSceneGetRootNode(scene) : nullptr) {
        ZDRNodeApplyHierarchySkippingHiddenNodes(root, [&](ZDRNode* node) {
            const ZDRLight* light = ZDRNodeGetLight(node);
            if (!light)
                return kZDRNodeWalkOn;
            // A black light counts as a light, and as a direct one unless it is ambient, but isn't
            // put into the list. So a black directional light still keeps the default light away.
            pipeline->hasLights = true;
            pipeline->hasDirectLights |= light->type != kZDRLightTypeAmbient;
            if (!ZDRColor4IsBlack(light->color, true)) {
                lights.push_back(node);
                hashCodes.push_back(uint8_t(ZDRLightGetProgramHashCode(light)));
            }
            return kZDRNodeWalkOn;
        });
    }
    // A new array each time: contexts that hold the old one don't see it change under them.
    pipeline->lights = HBArrayCreateWithVector(std::move(lights));
    pipeline->lightsChangeCount++;
    // Tells a scene with only black lights, whose codes are {1}, from one with no light, {0}.
    hashCodes.push_back(pipeline->hasLights);
    // The same codes in the same order mean that programs still fit, for instance when a light has
    // only moved. The elements are then left alone.
    if (hashCodes == pipeline->lightHashCodes)
        return;
    pipeline->lightHashCodes = std::move(hashCodes);
    pipeline->programLightsChangeCount++;
    ZDRRendererElementStoreApplyForAllRendererElements(
        pipeline->elementStore, [&](Element* element) {
            ZDRRendererElementStoreLightsDidChange(pipeline->elementStore, element);
        });
}

static void addAllNodes(Pipeline* pipeline)
{
    // Marked before the scene is looked for, so that lights and camera are refreshed even if it is
    // gone.
    pipeline->lightsAreDirty = true;
    pipeline->cameraChangeCount++;
    auto scene = ZDRSceneGetSceneWithSceneID(pipeline->sceneID);
    ZDRNode* root = scene ? ZDRSceneGetRootNode(scene) : nullptr;
    if (!root)
        return;
    ZDRNodeApplyHierarchySkippingHiddenNodes(root, [pipeline](ZDRNode* node) {
        ZDREnginePipelineAddNodeToRendering(pipeline, node);
        return kZDRNodeWalkOn;
    });
}

void ZDREnginePipelineApplyNotificationQueue(Pipeline* pipeline)
{
    ZDREngineNotificationQueue* queue = pipeline->notificationQueue;
    // While depth isn't 0 the changes stay in the queue for a later call.
    if (pipeline->depth || !queue)
        return;
    auto changes = ZDREngineNotificationQueueCreateCopyAndPurge(queue);
    // From here on events are recorded. This comes before the walk, so that a change made during
    // it is kept for the next frame.
    if (queue->ignoresEvents.exchange(false)) {
        ZDREngineNotificationQueueStartObserving(queue);
        addAllNodes(pipeline);
    }
    if (changes) {
        // Changes of lights have no function of their own; any of them makes the list be built
        // again.
        if (ZDREngineNotificationQueueContainsNotificationsForEntityType(
                changes, ZDRLightGetTypeID()))
            pipeline->lightsAreDirty = true;
        // Nodes go before materials, so that elements just added are already linked when their
        // material is brought up to date.
        ZDREngineNotificationQueueApplyForEntityType(
            changes, ZDRNodeGetTypeID(), applyToNode, pipeline);
        ZDREngineNotificationQueueApplyForEntityType(
            changes, ZDRMaterialGetTypeID(), applyToMaterial, pipeline);
    }
    // Done last and once, however many changes have asked for it.
    if (pipeline->lightsAreDirty)
        updateLights(pipeline);
}

// Lights

// Without direct light of its own, a scene or its renderer can ask for one at the camera.
static bool wantsDefaultLight(const Pipeline* pipeline, const ZDREngineContext* context)
{
    // Ambient light alone doesn't prevent the default light; one of the three options is needed in
    // any case.
    return !pipeline->hasDirectLights
        && (HBIsTrue(ZDRSceneGetAttribute(context->scene, kZDRTriggerOptionsForRealtimeViewer))
            || HBIsTrue(
                ZDRSceneGetAttribute(context->scene, kZDREngineRenderingOptionForceLighting))
            || ZDREngineContextGetBooleanOptionForKey(
                context, kZDREngineRenderingOptionForceLighting, false));
}

HBArray* ZDREnginePipelineGetActiveLights(Pipeline* pipeline, ZDREngineContext* context)
{
    if (pipeline->lightsAreDirty && !pipeline->depth)
        updateLights(pipeline);
    // The context's list is current if it was made at the pipeline's present count.
    bool isCurrent = context->lights && context->lightsChangeCount == pipeline->lightsChangeCount;
    // The exchange stands first so that the flag is used up even when the list is old. With
    // neither sign of change the options needn't be read.
    if (!context->lightsAreDirty.exchange(false) && isCurrent)
        return context->lights;
    bool usesDefaultLight = wantsDefaultLight(pipeline, context);
    // The options were looked at again but give the same answer, so the list stays.
    if (isCurrent && usesDefaultLight == context->usesDefaultLight)
        return context->lights;
    context->lightsChangeCount = pipeline->lightsChangeCount;
    if (std::exchange(context->usesDefaultLight, usesDefaultLight) != usesDefaultLight)
        context->passesAreInvalid = true; // some remember programs for the lights
    context->lights = pipeline->lights;
    if (usesDefaultLight) {
        // The default light belongs to the context, so it goes into a copy; the pipeline's list
        // may be shared with other contexts.
        auto lights = HBArrayCreateMutableCopy(pipeline->lights);
        lights->append(ZDREngineContextGetDefaultLightNode(context));
        context->lights = lights;
    }
    return context->lights;
}

void ZDREnginePipelineInvalidateActiveLights(Pipeline* pipeline)
{
    // Only marks the list. It is built by the next frame or the next request for lights, when
    // depth is 0.
    pipeline->lightsAreDirty = true;
}
