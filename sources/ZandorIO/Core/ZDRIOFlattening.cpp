#include "ZandorIO/Core/ZDRIOFinalizing.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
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
    return node->flags & kOfItsOwn || ZDRNodeIsHidden(node) || ZDRNodeGetAlpha(node) < 1
        || ZDRMatrix4x4Dot(ZDRNodeGetWorldMatrix(node)) < 0;
}

static bool fits(ZDRGeometry* geometry, uint64_t videoMemory)
{
    const ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    auto budget = int64_t(double(videoMemory) * 0.7), total = int64_t(0);
    auto sources = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources)) {
        const HBData* data = ZDRMeshSourceGetData(source);
        total += data ? data->length() : 0;
        if (!data || data->length() >= budget / 4 || total > budget)
            return false;
    }
    return sources->count();
}

static void placeAt(ZDRNode* node, const ZDRMatrix4x4& world)
{
    ZDRTransformsResetToIdentity(ZDRNodeGetTransform(node));
    ZDRTransformsSetTransformMatrix(ZDRNodeGetTransform(node), world);
}

void ZDRIOFlattenScene(ZDRScene* scene, ZDRLibrary* library, uint64_t videoMemory)
{
    ZDRNode* root = ZDRSceneGetRootNode(scene);
    if (hasAnimations(scene, library) || ZDRNodeApplyHierarchy(root, [](ZDRNode* node) {
            return staysAsItIs(node) ? kZDRNodeWalkStop : kZDRNodeWalkOn;
        }))
        return;
    auto geometry = ZDRCreateFlattenedGeometryFromNodeHierarchy(root);
    if (!fits(geometry, videoMemory))
        return;
    auto newRoot = ZDRNodeCreate();
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        if (ZDRNodeHasCamera(node) || ZDRNodeGetLight(node)) {
            auto copy = ZDRNodeCreateCopy(node, false);
            ZDRNodeSetGeometry(copy, nullptr);
            placeAt(copy, ZDRNodeGetWorldMatrix(node));
            ZDRNodeAddChildNode(newRoot, copy);
        }
        return kZDRNodeWalkOn;
    });
    auto merged = ZDRNodeCreate();
    ZDRNodeSetName(merged, "nodeFromflattenedMesh"_hb);
    placeAt(merged, ZDRNodeGetWorldMatrix(root));
    ZDRNodeSetGeometry(merged, geometry);
    ZDRNodeAddChildNode(newRoot, merged);
    ZDRSceneSetRootNode(scene, newRoot);
}
