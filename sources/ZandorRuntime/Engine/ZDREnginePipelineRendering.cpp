// Draws a tree: culls, sorts, and hands the renderer elements to the state.

#include "Host/Base/HBClock.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDRDebugInfos.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/Engine/ZDRRendererElementState.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <span>

using SubTree = ZDREngineSubTree;
using Level = ZDREnginePipeline::Level;

static ZDREngineCulling makeCulling(const SubTree& tree, ZDRNode* root)
{
    ZDRRendererContext* renderer = tree.engineContext->rendererContext;
    const ZDRMatrix4x4& view = ZDRRendererContextGetMatrix4x4(renderer, kZDRTransformStackView);
    ZDREngineCulling culling;
    std::copy(renderer->frustumPlanes, renderer->frustumPlanes + 6, culling.frustumPlanes);
    ZDRMatrix4x4Mult(view, ZDRRendererContextGetMatrix4x4(renderer, kZDRTransformStackProjection),
        &culling.viewProjection);
    culling.inverseView = kZDRMatrix4x4Identity;
    ZDRMatrix4x4Invert(view, &culling.inverseView);
    ZDRVector4 viewport = ZDRRendererContextGetViewport(renderer);
    culling.viewportWidth = viewport.z;
    culling.viewportHeight = viewport.w;
    // Only levels chosen by distance read this plane. A node looks along its negative z axis, so
    // the normal points ahead and what lies in front has a positive distance.
    if (tree.pointOfView) {
        ZDRVector3 place, front;
        ZDRNodeGetWorldPosition(tree.pointOfView, &place);
        ZDRVector3RotateAndScale({0, 0, -1}, ZDRNodeGetWorldMatrix(tree.pointOfView), &front);
        ZDRPlaneMakeWithVectors(&culling.pointOfViewPlane, place, front);
    }
    culling.root = root;
    culling.mirrorNode = tree.mirrorNode;
    culling.leavesOutFloors = tree.ignoresInfiniteFloors;
    culling.overridesMaterials = tree.pass && ZDRFXRenderPassIsOverridingPrograms(tree.pass);
    return culling;
}

// In the eye, looking backwards, also in a mirror.
static ZDRPlane makeEyePlane(const ZDRRendererContext* renderer)
{
    // These four give a point's z in the space of the eye, which is negative in front of it: with
    // an unturned eye at z = 5, view[14] is -5, and a point at z = 3 comes out as -2.
    const double* view = ZDRRendererContextGetMatrix4x4(renderer, kZDRTransformStackView).m;
    return {view[2], view[6], view[10], view[14]};
}

// Lines around and in the nodes

static void drawBoundingBox(ZDRDebugInfos* infos, ZDRNode* node)
{
    if (ZDRSkinner* skinner = ZDRNodeGetSkinner(node))
        ZDRSkinnerDrawDebug(skinner, infos, node);
    ZDRAABB box;
    if (ZDRNodeGetBoundingBox(node, false, &box)) {
        float green = ZDRNodeIsAlwaysRendered(node) ? 0 : 1;
        ZDRDebugInfosDrawBox(infos, box, &ZDRNodeGetWorldMatrix(node), {1, green, 0.9f, 1});
    }
}

static void drawBoundingSphere(ZDRDebugInfos* infos, ZDRNode* node)
{
    ZDRSphere sphere;
    if (ZDRGetBoundingSphere(node, false, &sphere))
        ZDRDebugInfosDrawSphere(infos, sphere, &ZDRNodeGetWorldMatrix(node), {1, 0.9f, 1, 1});
}

static void drawLines(const SubTree& tree, ZDRNode* root)
{
    ZDRDebugInfos* infos = tree.engineContext->debugInfos;
    if (tree.mirrorNode || !infos
        || !(tree.showsBoundingBoxes || tree.showsBoundingSpheres || tree.showsAxes))
        return;
    // This walk goes over the whole tree, not over the elements found, so nodes outside of the
    // frustum get their lines, too.
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        if (ZDRNodeIsHiddenOrTransparent(node))
            return kZDRNodeWalkSkipChildren;
        if (tree.showsBoundingBoxes)
            drawBoundingBox(infos, node);
        if (tree.showsBoundingSpheres)
            drawBoundingSphere(infos, node);
        if (tree.showsAxes)
            ZDRDebugInfosDrawAxes(infos, ZDRNodeGetWorldMatrix(node));
        return kZDRNodeWalkOn;
    });
}

// A tree

// New elements are sorted by their programs, too. Else the first frame would draw others together
// than the second, and compile programs that nobody needs then.
static void makeHashCodes(
    const SubTree& tree, std::span<const ZDRRendererElementReference> references)
{
    const ZDRRendererElementStore* store = tree.pipeline->elementStore;
    for (size_t i = 0; i < references.size(); i++) {
        if (i + 8 < references.size())
            __builtin_prefetch(ZDRRendererElementStoreGetElement(store, references[i + 8]));
        ZDRRendererElement* element = ZDRRendererElementStoreGetElement(store, references[i]);
        if (!(element->flags & kZDRRendererElementHasSortKey) && element->node)
            ZDRRendererElementGetHashCodeForRenderPass(element, nullptr, tree.engineContext);
    }
}

// The elements that are to be drawn, in their order.
static std::span<const ZDRRendererElementReference> findElements(
    const SubTree& tree, ZDRNode* root, Level& level)
{
    ZDRRendererElementStore* store = tree.pipeline->elementStore;
    ZDRRendererContextStats& stats = tree.engineContext->rendererContext->stats;
    // Culling appends without looking at the size, so the room must be there before it. The array
    // never shrinks, and a later frame can use it again.
    if (level.visibleElements.size() < store->elementCount)
        level.visibleElements.resize(store->elementCount);
    double start = HBClockNow();
    ZDREngineCulling culling = makeCulling(tree, root);
    culling.elements = level.visibleElements.data();
    ZDREnginePipelineCull(culling);
    level.visibleCount = culling.elementCount;
    double culled = HBClockNow();
    stats.cullTime += culled - start;

    drawLines(tree, root);
    makeHashCodes(tree, {culling.elements, size_t(culling.elementCount)});
    ZDRPlane eyePlane = makeEyePlane(tree.engineContext->rendererContext);
    ZDRRendererElementStoreSortRendererElements(
        store, tree.pointOfView ? &eyePlane : nullptr, culling.elements, culling.elementCount);
    // Includes the lines and the hash codes, as it starts where culling has ended.
    stats.sortTime += HBClockNow() - culled;

    int64_t count = culling.elementCount;
    // A limit of 0 means none. With a limit of 10 and 4 steps done, 10 - 1 - 4 leaves 5 elements,
    // the first ones after sorting; once 12 steps are done, the -3 becomes 0. Signed 64 bits keep
    // that from wrapping round.
    if (uint32_t most = tree.engineContext->maxDrawingCommand)
        count = std::clamp<int64_t>(int64_t(most) - 1 - stats.drawStep, 0, count);
    return {culling.elements, size_t(count)};
}

template <size_t size> static void prefetch(const void* start)
{
    for (size_t offset = 0; offset < size; offset += 64)
        __builtin_prefetch(static_cast<const char*>(start) + offset);
}

// Fetches an element some way ahead, and then the place of its node.
static void willDrawElementsAfter(const ZDRRendererElementStore* store,
    std::span<const ZDRRendererElementReference> elements, size_t index)
{
    // The element is fetched three places ahead, so that two steps later its node can be read from
    // it and fetched in turn. Near the end, with fewer than three elements to follow, both are
    // skipped.
    if (index + 3 >= elements.size())
        return;
    prefetch<sizeof(ZDRRendererElement)>(
        ZDRRendererElementStoreGetElement(store, elements[index + 3]));
    if (const ZDRNode* node = ZDRRendererElementStoreGetElement(store, elements[index + 1])->node) {
        prefetch<64>(&node->flags);
        prefetch<sizeof node->worldMatrix>(&node->worldMatrix);
    }
}

static void drawElements(const SubTree& tree, ZDRRendererElementState* state,
    std::span<const ZDRRendererElementReference> elements)
{
    const ZDRRendererElementStore* store = tree.pipeline->elementStore;
    // A reference into the shared statistics: trees drawn from within an element raise the same
    // count, and findElements subtracts it from the limit.
    uint32_t& drawStep = tree.engineContext->rendererContext->stats.drawStep;
    for (size_t next = 0; next < elements.size();) {
        // A run may be drawn as a whole. Then the inner loop only counts: a drawn run of 5 moves
        // next and drawStep on by 5. The run must hold at least one element, or the outer loop
        // would not end.
        auto [count, isDrawn] =
            ZDRRendererElementStateProcessRun(state, store, elements.subspan(next));
        for (size_t end = next + count; next < end; next++, drawStep++) {
            if (isDrawn)
                continue;
            willDrawElementsAfter(store, elements, next);
            auto element = ZDRRendererElementStoreGetElement(store, elements[next]);
            // An element without a node is not drawn but still counts as a step.
            if (element->node)
                ZDRRendererElementStateProcessRendererElement(state, element, &tree);
        }
    }
}

void ZDREnginePipelineRenderSubTree(const SubTree& tree, ZDRNode* root)
{
    // Holds the pipeline until depth has been lowered, even if something drawn lets go of it.
    HBRef<ZDREnginePipeline> pipeline = tree.pipeline;
    if (pipeline->depth == kZDRMaximumRenderingDepth) {
        ZDRLogErr("We just reached the max depth of rendering recursion. Something's wrong...");
        return;
    }
    // Each nested tree takes the next level, with a state and an array of its own, so it can't
    // overwrite the elements that the outer one is still going through.
    Level& level = pipeline->levels[pipeline->depth++];
    if (!level.elementState)
        level.elementState = ZDRRendererElementStateCreate();
    ZDRRendererElementStoreKeepSpans(pipeline->elementStore);
    ZDRRendererElementStateBeginProcessing(level.elementState, tree.pass, tree.engineContext);
    // findElements is an argument, so culling and sorting are over before the first element is
    // drawn, but come after the state has begun.
    drawElements(tree, level.elementState, findElements(tree, root, level));
    ZDRRendererElementStateEndProcessing(level.elementState, tree.pass, tree.engineContext);
    if (tree.engineContext->debugInfos)
        ZDRDebugInfosCommit(tree.engineContext->debugInfos);
    // The references found are in use up to here, so the spans are let go only after the last
    // draw.
    ZDRRendererElementStoreReleaseKeptSpans(pipeline->elementStore);
    // Back at 0, the pipeline takes changes from its notification queue again.
    pipeline->depth--;
}
