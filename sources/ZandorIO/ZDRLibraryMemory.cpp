/*
 * Estimates how many bytes the images or the geometries of a library take for drawing; other kinds
 * count as 0. For images, the materials are gone through first to learn in which sizes each image
 * is needed, and the images are summed up afterwards. For geometries, the vertex sources and
 * indexes of their meshes are added up, each mesh once.
 */
#include "Host/Base/HBArray.h"
#include "Host/Base/HBData.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfile.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRSourceAccessor.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Foundation/ZDRUtils.h"

// Images take the memory of the textures that materials make of them.

namespace {

// Both flags may be set for one image, when samplers of different needs use it; it then counts as
// two textures.
struct ImageUse {
    bool needsPowerOfTwo = false, keepsSize = false;
};

} // namespace

static void noteUse(HBTable<ZDRImage*, ImageUse>& uses, const ZDREffectSlot* slot)
{
    ZDRImage* image = slot ? ZDREffectSlotGetImage(slot) : nullptr;
    if (!image)
        return;
    // A slot without a sampler is judged by the default one, so it still counts as a use.
    const ZDRTextureSampler* sampler =
        slot->textureSampler ? slot->textureSampler.get() : ZDRTextureSamplerGetDefault();
    if (ZDRRendererContextTextureSamplerImpliesPow2TextureSize(sampler))
        uses[image].needsPowerOfTwo = true;
    else
        uses[image].keepsSize = true;
}

static uint64_t memoryOfImages(ZDRLibrary* library)
{
    HBTable<ZDRImage*, ImageUse> uses;
    auto materials =
        ZDRLibraryCopyEntriesWithKind(library, HBClassGetTypeID(kZDRMaterialContextClass));
    for (ZDRMaterial* entry : HBEach<ZDRMaterial>(materials)) {
        auto profile = ZDRMaterialGetCommonProfile(entry);
        // A material without a common profile adds no uses. Slots that are null or have no image
        // are sorted out in noteUse.
        for (int32_t property = 0; profile && property < 14; property++)
            noteUse(uses, ZDREffectCommonProfileGetEffectSlot(profile, property, false));
    }
    uint64_t memory = 0;
    auto images = ZDRLibraryCopyEntriesWithKind(library, HBClassGetTypeID(kZDRImageContextClass));
    for (ZDRImage* image : HBEach<ZDRImage>(images)) {
        HBData* data = ZDRImageGetData(image);
        // Compressed data counts with its own length, whether or not a material uses the image.
        if (ZDRImageIsPVRTC(image) && data) {
            memory += uint64_t(data->length());
            continue;
        }
        ImageUse use = uses.get(image);
        // An image that no material of this library uses gets no texture and adds nothing.
        if (!use.needsPowerOfTwo && !use.keepsSize)
            continue;
        ZDRVector2 size = ZDRImageGetSize(image);
        auto width = int64_t(size.x), height = int64_t(size.y);
        // Four bytes per pixel, without mipmaps. An image of 300 by 200 that keeps its size adds
        // 300 * 200 * 4 = 240000 bytes, and the power-of-two copy comes on top if both are needed.
        if (use.needsPowerOfTwo)
            memory += uint64_t(ZDRMakePowerOfTwo(width)) * uint64_t(ZDRMakePowerOfTwo(height)) * 4;
        if (use.keepsSize)
            memory += uint64_t(width) * uint64_t(height) * 4;
    }
    return memory;
}

// Sources without an accessor and elements without indexes add nothing. Data that two meshes share
// is counted for each of them.
static uint64_t memoryOfMesh(ZDRMesh* mesh)
{
    uint64_t memory = 0;
    auto sources = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources)) {
        if (auto accessor = ZDRMeshSourceGetAccessor(source))
            memory += uint64_t(ZDRSourceAccessorGetLength(accessor));
    }
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
        if (HBData* indexes = ZDRMeshElementGetIndexes(ZDRMeshGetElementAtIndex(mesh, i)))
            memory += uint64_t(indexes->length());
    }
    return memory;
}

static uint64_t memoryOfGeometries(ZDRLibrary* library, uint32_t type)
{
    HBTable<ZDRMesh*, bool> meshes;
    uint64_t memory = 0;
    auto geometries = ZDRLibraryCopyEntriesWithKind(library, type);
    for (ZDRGeometry* entry : HBEach<ZDRGeometry>(geometries)) {
        ZDRMesh* mesh = ZDRGeometryGetMesh(entry);
        // set() is true just for a mesh that isn't in the table yet, so geometries that share a
        // mesh count it once.
        if (mesh && meshes.set(mesh, true))
            memory += memoryOfMesh(mesh);
    }
    return memory;
}

uint64_t ZDRLibraryGetMemoryUsageForKind(ZDRLibrary* library, uint32_t type)
{
    if (type == HBClassGetTypeID(kZDRImageContextClass))
        return memoryOfImages(library);
    return HBTypeIsZDRGeometry(type) ? memoryOfGeometries(library, type) : 0;
}
