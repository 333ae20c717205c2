/*
 * Replaces a scene's node tree by a new root with one merged geometry below it, beside the nodes
 * that carry a camera or a light. Every check comes before the first change, so a scene that fails
 * one keeps its tree as it was: first animations, then what single nodes or materials need, last
 * the size of the merged mesh. The places of cameras and lights are noted while the old tree still
 * stands, since taking it apart changes what their world matrices are made of.
 */
#include "Host/Base/HBTable.h"
#include "ZandorIO/Core/ZDRIOFinalizing.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Utils/ZDRFlattening.h"

static bool hasAnimations(const ZDRScene* scene, ZDRLibrary* library)
{
    const ZDRAnimationManager* manager = ZDRSceneGetAnimationManager(scene);
    if (manager && !ZDRAnimationManagerIsEmpty(manager))
        return true;
    // Clips wait there, and need their nodes.
    return library && ZDRLibraryCopyEntriesWithKind(library, ZDRAnimationGroupGetTypeID())->count();
}

// One geometry has neither of these for a part of it.
static bool staysAsItIs(ZDRNode* node)
{
    static constexpr uint32_t kOfItsOwn = kZDRNodeHasSkinner | kZDRNodeHasMorpher
        | kZDRNodeHasLightmapInfo | kZDRNodeHasFloor | kZDRNodeHasRendererDelegate
        | kZDRNodeHasFilters | kZDRNodeHasConstraints;
    // One such node is enough to keep the whole tree, since the walk in ZDRIOFlattenScene stops at
    // the first.
    return node->flags & kOfItsOwn || ZDRNodeIsHidden(node) || ZDRNodeGetAlpha(node) < 1
        || ZDRNodeGetRenderingPriority(node);
}

// What shows a material becomes one element, which has one choice of texture coordinates.
static bool bindsMaterialsAlike(ZDRNode* root)
{
    // The first use of a material sets the choice, and each later one is compared with it by
    // content. A material that reads set 0 on one node and set 1 on another ends the walk, and the
    // tree stays.
    HBTable<ZDRMaterial*, ZDREffectCommonProfileBindInfo*> choices;
    return !ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        const ZDRGeometry* geometry = node->geometry;
        int64_t count = geometry ? ZDRGeometryGetMaterialsAndBindInfoCount(geometry) : 0;
        for (int64_t i = 0; i < count; i++) {
            ZDRMaterial* material = ZDRGeometryGetMaterialAtIndex(geometry, i);
            auto choice = ZDRGeometryGetBindInfoAtIndex(geometry, i);
            if (!choices.contains(material))
                choices.set(material, choice);
            else if (!HBEqual(choices.get(material), choice))
                return kZDRNodeWalkStop;
        }
        return kZDRNodeWalkOn;
    });
}

static bool fits(ZDRGeometry* geometry, uint64_t videoMemory)
{
    const ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    // Of 1000 MB, 700 may be used by all sources together, and each single one has to stay below
    // 175.
    auto budget = int64_t(double(videoMemory) * 0.7), total = int64_t(0);
    auto sources = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources)) {
        const HBData* data = ZDRMeshSourceGetData(source);
        total += data ? data->length() : 0;
        if (!data || data->length() >= budget / 4 || total > budget)
            return false;
    }
    // A mesh without sources doesn't fit either, so a scene with nothing to merge keeps its tree.
    return sources->count();
}

static void placeAt(ZDRNode* node, const ZDRMatrix4x4& world)
{
    // The matrix becomes the node's own transform, so it gives the world place only below a parent
    // that has none, such as the new root.
    ZDRTransformsResetToIdentity(ZDRNodeGetTransform(node));
    ZDRTransformsSetTransformMatrix(ZDRNodeGetTransform(node), world);
}

void ZDRIOFlattenScene(ZDRScene* scene, ZDRLibrary* library, uint64_t videoMemory)
{
    // Held to the end, so that the old tree outlives its replacement in the scene while nodes are
    // still moved out of it.
    HBRef<ZDRNode> root = ZDRSceneGetRootNode(scene);
    if (hasAnimations(scene, library)
        || ZDRNodeApplyHierarchy(root,
            [](ZDRNode* node) { return staysAsItIs(node) ? kZDRNodeWalkStop : kZDRNodeWalkOn; })
        || !bindsMaterialsAlike(root))
        return;
    auto geometry = ZDRCreateFlattenedGeometryFromNodeHierarchy(root);
    if (!fits(geometry, videoMemory))
        return;
    struct Seat {
        HBRef<ZDRNode> node;
        ZDRMatrix4x4 world;
    };
    // Collected first and moved later, so the tree doesn't change during the walk.
    std::vector<Seat> seats;
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        if (ZDRNodeHasCamera(node) || ZDRNodeGetLight(node))
            seats.push_back({node, ZDRNodeGetWorldMatrix(node)});
        return kZDRNodeWalkOn;
    });
    auto merged = ZDRNodeCreate();
    ZDRNodeSetName(merged, "nodeFromflattenedMesh"_hb);
    // The merged geometry counts as lying in the old root's coordinates, so its node takes over
    // that root's matrix.
    placeAt(merged, ZDRNodeGetWorldMatrix(root));
    ZDRNodeSetGeometry(merged, geometry);

    auto newRoot = ZDRNodeCreate();
    ZDRSceneSetRootNode(scene, newRoot);
    // These nodes themselves, since applications look them up by their identifiers.
    for (auto& [node, world] : seats) {
        // Children with a camera or a light have seats of their own, and the shapes of the others
        // are in the merged geometry.
        while (ZDRNodeHasChildren(node))
            ZDRNodeRemoveFromParentNode(ZDRNodeGetChildNodeAtIndex(node, 0));
        // It is part of the merged geometry by now, and would be drawn twice.
        ZDRNodeSetGeometry(node, nullptr);
        placeAt(node, world);
        ZDRNodeAddChildNode(newRoot, node);
    }
    ZDRNodeAddChildNode(newRoot, merged);
}
