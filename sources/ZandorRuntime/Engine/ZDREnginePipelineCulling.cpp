// Finds the renderer elements of a tree that can be seen.

#include "ZandorRuntime/Core/ZDRLOD.h"
#include "ZandorRuntime/Core/ZDRNodeLODTable.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/Math/ZDRFrustum.h"
#include "ZandorRuntime/Math/ZDRSphere.h"

#include <algorithm>
#include <cmath>

using Culling = ZDREngineCulling;

// Levels of detail

static double projectedRadius(const Culling& culling, ZDRNode* node)
{
    // The result is 0 for a node without a sphere, which passes each threshold that isn't negative
    // and so ends at the last level.
    ZDRSphere sphere;
    if (!ZDRGetBoundingSphere(node, false, &sphere))
        return 0;
    const ZDRMatrix4x4& world = ZDRNodeGetWorldMatrix(node);
    ZDRVector3 center, scale, right, up, backwards;
    ZDRVector3MultMatrix4x4(sphere.center, world, &center);
    ZDRMatrix4x4GetScale(world, &scale);
    // The largest of the three scales keeps the radius from coming out too small for a node scaled
    // unevenly: a radius of 2 and scales of 1, 3 and 2 give 6.
    double radius = sphere.radius * std::max({scale.x, scale.y, scale.z});
    ZDRMatrix4x4GetAxis(culling.inverseView, &right, &up, &backwards);
    ZDRVector3 projectedCenter, projectedEdge;
    // The edge lies to the upper right of the centre as the eye sees it, hence the axes of the
    // inverse view. When either point can't be projected, the infinite radius exceeds each finite
    // threshold, and the node keeps its own elements.
    if (!ZDRMatrix4x4Project(culling.viewProjection, center, &projectedCenter)
        || !ZDRMatrix4x4Project(
            culling.viewProjection, center + (right + up) * radius, &projectedEdge))
        return INFINITY; // as large as can be
    double distance =
        std::hypot(projectedEdge.x - projectedCenter.x, projectedEdge.y - projectedCenter.y);
    // A distance of 0.2 in a viewport of 1000 by 500 gives 0.5 * 0.2 * 1000 = 100.
    return 0.5 * distance * std::max(culling.viewportWidth, culling.viewportHeight);
}

static int32_t chooseLevel(const Culling& culling, ZDRNode* node, const ZDRNodeLODTable* table)
{
    // Counts the levels passed until the first that isn't, so the thresholds must be in order:
    // falling for radii, rising for distances. With distances of 10, 20 and 30, a node 25 away
    // gets 2, which means levels()[1]; 0 means the node's own elements.
    auto countLeading = [table](auto&& isPassed) {
        int32_t level = 0;
        while (level < table->levelCount && isPassed(table->levels()[level].threshold))
            level++;
        return level;
    };
    if (table->thresholdType == kZDRLODScreenSpaceRadius) {
        double radius = projectedRadius(culling, node);
        return countLeading([radius](float threshold) { return threshold >= radius; });
    }
    ZDRVector3 place;
    ZDRNodeGetWorldPosition(node, &place);
    const ZDRPlane& plane = culling.pointOfViewPlane;
    // Measured along the line of sight, not straight to the eye, and 0 for what lies behind it.
    double distance = std::max(0.0, ZDRVector3Dot(plane.normal(), place) + plane.d);
    return countLeading([distance](float threshold) { return threshold <= distance; });
}

// Elements

static void pushElements(Culling& culling, ZDRNode* node)
{
    ZDRRendererElementSpan span = node->rendererElementSpan;
    uint32_t count = ZDRRendererElementSpanGetCount(span);
    if (node->flags & kZDRNodeHasFilters && !(node->flags & kZDRNodeHasRendererDelegate))
        count--; // the last one shows what the filters have made
    if (node->flags & kZDRNodeHasLevelsOfDetail && node->levelOfDetailTable) {
        if (int32_t level = chooseLevel(culling, node, node->levelOfDetailTable.get())) {
            // A chosen level replaces the span and the count together, so the one taken off for
            // the filters matters only for the node's own elements.
            span = node->levelOfDetailTable->levels()[level - 1].span;
            count = ZDRRendererElementSpanGetCount(span);
        }
    }
    // The index is added from bit 16 on: the third element adds 0x20000.
    for (uint32_t i = 0; i < count; i++)
        culling.elements[culling.elementCount++] = uint32_t(span) + (i << 16);
}

// False when nothing below the node is seen, either.
static bool pushNode(Culling& culling, ZDRNode* node)
{
    if (ZDRNodeIsHiddenOrTransparent(node))
        return false;
    if (!node->rendererElementSpan)
        return true;
    bool isLeftOut =
        node->flags & kZDRNodeHasFloor && (culling.leavesOutFloors || node == culling.mirrorNode);
    // Only the floor itself is left out; its children are still looked at.
    if (isLeftOut)
        return true;
    // Its last element draws it and all below it through the filters.
    if (node->flags & kZDRNodeHasFilters && node != culling.root && !culling.overridesMaterials
        && !(node->flags & kZDRNodeHasRendererDelegate)) {
        uint32_t last = ZDRRendererElementSpanGetCount(node->rendererElementSpan) - 1;
        culling.elements[culling.elementCount++] =
            uint32_t(node->rendererElementSpan) + (last << 16);
        return false;
    }
    pushElements(culling, node);
    return true;
}

static void cullInside(Culling& culling, ZDRNode* start)
{
    ZDRNodeApplyHierarchy(start, [&](ZDRNode* node) -> int32_t {
        return pushNode(culling, node) ? kZDRNodeWalkOn : kZDRNodeWalkSkipChildren;
    });
}

// The walk reads what nodes have cached, and calls them only for what is out of date.

static const ZDRMatrix4x4& worldMatrix(ZDRNode* node)
{
    return node->flags & kZDRNodeWorldMatrixDirty ? ZDRNodeGetWorldMatrix(node) : node->worldMatrix;
}

// Fetches the place and the box of a node that probably comes soon: siblings mostly lie side by
// side.
static void willClassifyNodesAfter(const ZDRNode* node)
{
    // Ten nodes on, if they lie in one row. The address is only a hint and may point at no node,
    // as a prefetch doesn't fault.
    auto place = reinterpret_cast<uintptr_t>(&node->worldMatrix) + 10 * sizeof(ZDRNode);
    for (size_t line = 0; line < 3; line++)
        __builtin_prefetch(reinterpret_cast<const void*>(place + 64 * line));
}

static int classify(const Culling& culling, ZDRNode* node)
{
    constexpr uint32_t dirty = kZDRNodeAlwaysRenderedDirty | kZDRNodeAlwaysRendered;
    // Intersects rather than inside, so that the nodes below are still classified one by one.
    if (node->flags & dirty && ZDRNodeIsAlwaysRendered(node))
        return kZDRFrustumIntersects;
    ZDRAABB box;
    if (node->flags & kZDRNodeSubtreeBoxDirty) {
        if (!ZDRNodeGetBoundingBox(node, true, &box))
            return kZDRFrustumOutside;
    } else {
        box = node->box;
    }
    // A negative extent marks an empty box, with nothing to see in the whole subtree.
    if (box.halfExtents.x < 0)
        return kZDRFrustumOutside;
    return ZDRFrustumClassifyLocalBox(culling.frustumPlanes, box, worldMatrix(node));
}

void ZDREnginePipelineCull(Culling& culling)
{
    ZDRNodeApplyHierarchy(culling.root, [&](ZDRNode* node) -> int32_t {
        willClassifyNodesAfter(node);
        if (ZDRNodeIsHiddenOrTransparent(node))
            return kZDRNodeWalkSkipChildren;
        int place = classify(culling, node);
        // The box covers the whole subtree, so nothing below needs a test of its own. cullInside
        // starts with this node, too, so it isn't pushed here; a node without children goes the
        // shorter way through pushNode.
        if (place == kZDRFrustumInside && node->firstChild) {
            cullInside(culling, node);
            return kZDRNodeWalkSkipChildren;
        }
        if (place == kZDRFrustumOutside)
            return kZDRNodeWalkSkipChildren;
        return pushNode(culling, node) ? kZDRNodeWalkOn : kZDRNodeWalkSkipChildren;
    });
}
