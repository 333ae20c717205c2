// What is seen of nodes: opacity, visibility and the order of drawing.

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

// Opacity

float ZDRNodeGetAlpha(const ZDRNode* node)
{
    return node->opacity;
}

// Multiplies the opacities from the root down: 0.5 below 0.5 gives 0.25. The climb ends at the
// first clean node. Ancestors are made clean on the way, so a clean node never has a dirty one
// above it, and the marking relies on that.
float ZDRNodeGetWorldAlpha(ZDRNode* node)
{
    if (node->flags & kZDRNodeWorldOpacityDirty) {
        float above = node->parent ? ZDRNodeGetWorldAlpha(node->parent) : 1;
        node->worldOpacity = node->opacity * above;
        node->flags &= ~kZDRNodeWorldOpacityDirty;
    }
    return node->worldOpacity;
}

void ZDRNodeMarkWorldOpacityDirty(ZDRNode* node, ZDRScene* scene)
{
    // The node itself is announced even when it was dirty; nothing below it is clean then.
    if (scene)
        node->flags &= ~kZDRNodeWorldOpacityDirty;
    ZDRNodeApplyHierarchy(node, [scene](ZDRNode* other) {
        // Below a dirty node all are dirty already, so the walk can leave out its children.
        if (other->flags & kZDRNodeWorldOpacityDirty)
            return kZDRNodeWalkSkipChildren;
        other->flags |= kZDRNodeWorldOpacityDirty;
        ZDRScenePostPipelineEvent(scene, kZDRPipelineEventOpacity, other);
        return kZDRNodeWalkOn;
    });
}

// What was drawn as opaque is drawn as transparent now, or the other way round. Below a transparent
// node nothing changes.
static void announceOpacity(ZDRNode* node, ZDRScene* scene)
{
    ZDRNodeApplyHierarchy(node, [&](ZDRNode* other) {
        // A child with its own opacity below 1 is transparent before and after, and so is all
        // below it. The starting node is let through, since its own opacity may be what has
        // changed.
        if (other != node && other->opacity < 1)
            return kZDRNodeWalkSkipChildren;
        ZDRScenePostPipelineEvent(scene, kZDRPipelineEventOpacity, other);
        return kZDRNodeWalkOn;
    });
}

void ZDRNodeSetAlpha(ZDRNode* node, float opacity)
{
    float old = node->opacity;
    if (opacity == old)
        return;
    node->opacity = opacity;
    // Only crossing 1 changes how the node is drawn. From 0.8 to 0.3 it stays transparent, and
    // marking is enough; from 1 to 0.8 the scene must be told.
    if ((opacity >= 1) == (old >= 1)) {
        ZDRNodeMarkWorldOpacityDirty(node);
        return;
    }
    auto scene = ZDRGetScene(node);
    ZDRNodeMarkWorldOpacityDirty(node, scene);
    // Reaches also the nodes that were dirty before, which the marking has passed over.
    if (scene)
        announceOpacity(node, scene);
}

// Visibility

bool ZDRNodeIsHidden(const ZDRNode* node)
{
    return node->hidden;
}

// Climbs until it meets a hidden node or runs past the root. Null gives false.
bool ZDRNodeIsHiddenOrIsHiddenByAncestor(const ZDRNode* node)
{
    while (node && !node->hidden)
        node = node->parent;
    return node != nullptr;
}

// Looks at the node's own values only, not at those of its ancestors.
bool ZDRNodeIsHiddenOrTransparent(const ZDRNode* node)
{
    return node->hidden || node->opacity <= 0;
}

bool ZDRNodeNeedsPasses(const ZDRNode* node)
{
    const ZDRLight* light = ZDRNodeGetLight(node);
    return (light && ZDRLightGetCastShadow(light)) || ZDRNodeGetFloor(node);
}

void ZDRNodeUpdateVisibility(ZDRNode* node, ZDRNodeAppearance appearance)
{
    auto scene = ZDRGetScene(node);
    // What a file has hidden already stays on screen while that is written.
    if (!scene || ZDRSceneGetModelValueStorage(scene)->keepsNodesOnScreen)
        return;
    bool passesChange = false;
    ZDRNodeApplyHierarchySkippingHiddenNodes(node, [&](ZDRNode* other) {
        if (appearance == ZDRNodeAppearance::Hidden)
            ZDRSceneNodeWillBeRemoved(scene, other);
        else
            ZDRScenePostPipelineEvent(scene, kZDRPipelineEventNodeShown, other);
        // Nodes that were visible until now and only change parents come as Shown and aren't
        // registered a second time.
        if (appearance == ZDRNodeAppearance::ShownAgain)
            ZDRNodeRegisterWithScene(other, scene);
        // Sent when a light disappears, too.
        if (ZDRNodeGetLight(other))
            ZDRScenePostPipelineEvent(scene, kZDRPipelineEventLightAttached, other);
        passesChange |= ZDRNodeNeedsPasses(other);
        return kZDRNodeWalkOn;
    });
    // Collected during the walk, so that the passes are invalidated once and not for each node.
    if (passesChange)
        ZDRSceneInvalidatePasses(scene);
}

void ZDRNodeSetHidden(ZDRNode* node, bool hidden)
{
    if (bool(node->hidden) == hidden)
        return;
    // The walk skips hidden nodes, so it must run while this one counts as visible: before the
    // flag is set, and after it is cleared.
    if (hidden)
        ZDRNodeUpdateVisibility(node, ZDRNodeAppearance::Hidden);
    node->hidden = hidden;
    if (!hidden)
        ZDRNodeUpdateVisibility(node, ZDRNodeAppearance::ShownAgain);
    // What the node draws is the same as before. Only its share in the boxes above has changed, so
    // its local box can stay.
    ZDRNodeMarkBoxesDirty(node, false);
}

ZDRNodeLook ZDRNodeGetLook(ZDRNode* parent)
{
    // The parent must not be null, because its world opacity is read.
    return {ZDRNodeIsHiddenOrIsHiddenByAncestor(parent), ZDRNodeGetWorldAlpha(parent) >= 1};
}

// Call it when the node already has its new parent. From hidden to visible the nodes are shown
// again, from visible to visible just shown, from visible to hidden removed, and from hidden to
// hidden nothing is told.
void ZDRNodeLookDidChange(ZDRNode* node, const ZDRNodeLook& before)
{
    ZDRNodeLook now = ZDRNodeGetLook(node->parent);
    if (!now.isHidden)
        ZDRNodeUpdateVisibility(
            node, before.isHidden ? ZDRNodeAppearance::ShownAgain : ZDRNodeAppearance::Shown);
    else if (!before.isHidden)
        ZDRNodeUpdateVisibility(node, ZDRNodeAppearance::Hidden);
    // Moving from a parent with world opacity 1 to one with 0.5 is announced, from 0.5 to 0.3
    // isn't.
    if (now.isOpaque != before.isOpaque)
        announceOpacity(node, ZDRGetScene(node).get());
}

int64_t ZDRNodeGetRenderingPriority(const ZDRNode* node)
{
    int64_t priority = 0;
    HBNumberGet(ZDREntityGetAttribute(node, kZDRRenderingPriorityKey), &priority);
    return priority;
}

void ZDRNodeSetRenderingPriority(ZDRNode* node, int64_t priority)
{
    if (ZDRNodeGetRenderingPriority(node) == priority)
        return;
    // 0 is the default that the getter starts from, so it is passed on as null and not as a
    // number.
    HBRef<HBNumber> number = priority ? HBNumberCreate(priority) : nullptr;
    ZDREntitySetAttribute(node, kZDRRenderingPriorityKey, number);
    ZDRScenePostPipelineEvent(ZDRGetScene(node).get(), kZDRPipelineEventRenderingPriority, node);
}

// True if the node or anything below it must always be rendered. The answer is kept until
// ZDRNodeMarkBoxesDirty marks it on the node and all above.
bool ZDRNodeIsAlwaysRendered(ZDRNode* node)
{
    if (!(node->flags & kZDRNodeAlwaysRenderedDirty))
        return node->flags & kZDRNodeAlwaysRendered;
    bool result = false;
    for (ZDRNode* child = node->firstChild; child; child = child->nextSibling)
        result |= ZDRNodeIsAlwaysRendered(child);
    // A fixed box silences the node's own delegate and geometry, but not its children.
    if (!(node->flags & kZDRNodeHasFixedBox)) {
        result |= ZDRNodeGetRendererDelegate(node) != nullptr;
        result |= node->geometry && ZDRGeometryIsAlwaysRendered(node->geometry);
    }
    ZDRNodeSetFlag(node, kZDRNodeAlwaysRendered, result);
    ZDRNodeSetFlag(node, kZDRNodeAlwaysRenderedDirty, false);
    return result;
}
