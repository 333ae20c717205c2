/*
 * Walks from a scene through its nodes, geometries and materials down to images, mesh sources and
 * mesh elements, and asks the engine context for the resident form of each. Every level takes the
 * same abort test and answers false when the work was cut short. A second use of the slot walk
 * uploads nothing: it gathers the images and samplers of a scene into two parallel arrays.
 */
#include "ZandorRuntime/Engine/ZDRWarmup.h"

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

// Indices into the profile's slots, in the order they are visited. A property that isn't listed
// here is neither warmed nor gathered.
static constexpr int32_t kSlots[] = {kZDREffectPropertyAmbient, kZDREffectPropertyDiffuse,
    kZDREffectPropertyReflective, kZDREffectPropertySpecular, kZDREffectPropertyEmission,
    kZDREffectPropertyTransparent, kZDREffectPropertyFilter, kZDREffectPropertyNormal};

// Calls visit(image, sampler or null) for each slot; the image is null for a slot without one.
// Ends when it says false.
template <class Visit> static bool forEachSlot(const ZDRMaterial* material, Visit&& visit)
{
    const ZDREffectCommonProfile* profile =
        material ? ZDRMaterialGetCommonProfile(material) : nullptr;
    // Having nothing to visit counts as a finished walk, so a null material doesn't look like an
    // abort.
    if (!profile)
        return true;
    for (int32_t property : kSlots) {
        const ZDREffectSlot* slot = profile->slots[property];
        if (!visit(slot ? slot->image.get() : nullptr, slot ? slot->textureSampler.get() : nullptr))
            return false;
    }
    return true;
}

static bool goesOn(const ZDRWarmupAbortBlock& abort)
{
    // An empty std::function throws when called, so it is tested first; without a test the work
    // runs to its end.
    return !abort || !abort();
}

bool ZDRWarmupMaterialVRAMResourcesForEngineContext(
    ZDRMaterial* material, ZDREngineContext* context, const ZDRWarmupAbortBlock& abort)
{
    // Slots without an image ask the test too, so a material with a common profile asks it up to
    // eight times.
    return forEachSlot(material, [&](ZDRImage* image, ZDRTextureSampler* sampler) {
        if (image)
            ZDREngineContextGetResidentImage(context, image, sampler);
        return goesOn(abort);
    });
}

bool ZDRWarmupGeometryVRAMResourcesForEngineContext(
    ZDRGeometry* geometry, ZDREngineContext* context, const ZDRWarmupAbortBlock& abort)
{
    for (int64_t i = 0; i < ZDRGeometryGetMaterialsAndBindInfoCount(geometry); i++) {
        // The result isn't used, because the test is asked again right below. An abort block must
        // therefore go on saying true once it has said so.
        ZDRWarmupMaterialVRAMResourcesForEngineContext(
            ZDRGeometryGetMaterialAtIndex(geometry, i), context, abort);
        if (!goesOn(abort))
            return false;
    }
    HBRef<ZDRMesh> mesh = ZDRGeometryGetMesh(geometry);
    if (!mesh)
        return true;
    auto sources = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources)) {
        // A source without data is logged and passed over; the remaining sources and the elements
        // are still uploaded.
        if (ZDRMeshSourceGetData(source))
            ZDREngineContextGetResidentMeshSource(context, source);
        else
            ZDRLogWarn("WARNING: NULL data in mesh source (warming geometry)");
        if (!goesOn(abort))
            return false;
    }
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
        ZDREngineContextGetResidentMeshElement(context, ZDRMeshGetElementAtIndex(mesh, i));
        if (!goesOn(abort))
            return false;
    }
    return true;
}

bool ZDRWarmupNodeTreeVRAMResourcesForEngineContext(
    ZDRNode* root, ZDREngineContext* context, const ZDRWarmupAbortBlock& abort)
{
    bool isWhole = true;
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        if (ZDRSkinner* skinner = ZDRNodeGetSkinner(node))
            ZDRSkinnerMakeCurrentMesh(skinner, node);
        if (ZDRGeometry* geometry = ZDRNodeGetGeometry(node))
            isWhole = ZDRWarmupGeometryVRAMResourcesForEngineContext(geometry, context, abort);
        // Stopping at the first false also preserves it: the next node with a geometry would
        // overwrite isWhole. Nodes without a geometry leave it as it was.
        return isWhole ? kZDRNodeWalkOn : kZDRNodeWalkStop;
    });
    return isWhole;
}

bool ZDRWarmupSceneVRAMResourcesForEngineContext(
    ZDRScene* scene, ZDREngineContext* context, const ZDRWarmupAbortBlock& abort)
{
    return ZDRWarmupNodeTreeVRAMResourcesForEngineContext(
        ZDRSceneGetRootNode(scene), context, abort);
}

void ZDRSceneAppendImagesAndTextureSamplers(
    ZDRScene* scene, HBMutableArray* images, HBMutableArray* samplers)
{
    using Pairs = HBTable<ZDRImage*, ZDRTextureSampler*>;
    // Keyed by image, so one that several materials share is appended once. Two tables let the 2D
    // images come first wherever the walk meets them.
    Pairs plain, others;
    ZDRNodeApplyHierarchy(ZDRSceneGetRootNode(scene), [&](ZDRNode* node) {
        ZDRGeometry* geometry = ZDRNodeGetGeometry(node);
        int64_t count = geometry ? ZDRGeometryGetMaterialsAndBindInfoCount(geometry) : 0;
        for (int64_t i = 0; i < count; i++) {
            forEachSlot(ZDRGeometryGetMaterialAtIndex(geometry, i),
                [&](ZDRImage* image, ZDRTextureSampler* sampler) {
                    // A slot without a sampler gets the default one, so that each image has a
                    // partner.
                    if (image)
                        (image->type == kZDRImageType2D ? plain : others)
                            .set(image, sampler ? sampler : ZDRTextureSamplerGetDefault());
                    return true;
                });
        }
        return kZDRNodeWalkOn;
    });
    for (const Pairs* pairs : {&plain, &others}) {
        for (auto [image, sampler] : *pairs) {
            // Both arrays grow in step and keep what they held, so the places match only if they
            // were equally long before the call.
            images->append(image);
            samplers->append(sampler);
        }
    }
}
