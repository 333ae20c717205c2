/*
 * Estimates what a scene's pictures take as bitmaps and, when that is over the budget, makes
 * smaller copies with one common ratio. Copies are collected in a table from old to new picture,
 * and a single walk over the tree then puts them into the material slots. The old pictures
 * themselves aren't resized.
 */
#include "Host/Base/HBTable.h"
#include "ZandorIO/Core/ZDRIOFinalizing.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDRWarmup.h"

#include <algorithm>
#include <bit>
#include <cmath>

// Four bytes for each pixel: 1024 by 512 gives 2097152.
static double bytesOf(const ZDRVector2& size)
{
    return std::trunc(size.x * size.y * 4);
}

// With a ratio of 2, a length of 600 becomes 300, or 256 as a power of two. 3000 becomes 1024, the
// upper limit, and 3 becomes 2, the lower one.
static double shrink(double length, double ratio, bool toPowerOfTwo)
{
    auto pixels = uint64_t(std::clamp(length / ratio, 2.0, 1024.0));
    return double(toPowerOfTwo ? std::bit_floor(pixels) : pixels);
}

// Null for what can't be made smaller: compressed textures, cubes, and a few pixels.
static HBRef<ZDRImage> createSmallerImage(
    ZDRImage* image, const ZDRTextureSampler* sampler, double ratio)
{
    if (image->type != kZDRImageType2D || ZDRImageIsPVRTC(image) || ZDRImageIsDDS(image))
        return nullptr;
    bool toPowerOfTwo = ZDRRendererContextTextureSamplerImpliesPow2TextureSize(sampler);
    ZDRVector2 size = ZDRImageGetSize(image);
    // The lower limit of shrink would turn a side of one pixel into two, so the old length caps
    // it.
    double width = std::min(size.x, shrink(size.x, ratio, toPowerOfTwo));
    double height = std::min(size.y, shrink(size.y, ratio, toPowerOfTwo));
    if (width * height >= size.x * size.y)
        return nullptr;
    return ZDRImageCreateResizedCopy(image, width, height);
}

// Slots that share a picture find the same copy in the table, so they still share one afterwards.
static void replaceImages(ZDRNode* root, const HBTable<ZDRImage*, HBRef<ZDRImage>>& smaller)
{
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        ZDRGeometry* geometry = ZDRNodeGetGeometry(node);
        int64_t count = geometry ? ZDRGeometryGetMaterialsAndBindInfoCount(geometry) : 0;
        for (int64_t i = 0; i < count; i++) {
            const ZDRMaterial* material = ZDRGeometryGetMaterialAtIndex(geometry, i);
            auto profile = material ? ZDRMaterialGetCommonProfile(material) : nullptr;
            for (int32_t property = 0; profile && property < kZDREffectSlotCount; property++) {
                ZDREffectSlot* slot = profile->slots[property];
                auto image = slot && slot->image ? smaller.find(slot->image.get()) : nullptr;
                if (image)
                    ZDREffectSlotSetImage(slot, *image);
            }
        }
        return kZDRNodeWalkOn;
    });
}

void ZDRIOLimitImageMemory(ZDRScene* scene, uint64_t budget, bool decodeAll)
{
    auto images = HBMutableArrayCreate(), samplers = HBMutableArrayCreate();
    ZDRSceneAppendImagesAndTextureSamplers(scene, images, samplers);
    double total = 0;
    for (ZDRImage* image : HBEach<ZDRImage>(images)) {
        if (decodeAll)
            ZDRImageCacheBitmap(image);
        total += bytesOf(ZDRImageGetSize(image));
    }
    // Both sides are divided, so the square root is the least that fits.
    double excess = total / double(budget), ratio = std::max(std::sqrt(excess), excess / 2);
    HBTable<ZDRImage*, HBRef<ZDRImage>> smaller;
    // Four times the budget gives a ratio of 2, and sixteen times gives 8, as half the excess is
    // then above the root of 4. The loop ends once the total fits, so later pictures may keep
    // their size. A budget of 0 makes the ratio infinite, which shrink turns into two pixels.
    // Entry i of samplers belongs to entry i of images.
    for (int64_t i = 0; i < images->count() && total > double(budget); i++) {
        auto image = static_cast<ZDRImage*>(images->at(i));
        auto copy =
            createSmallerImage(image, static_cast<ZDRTextureSampler*>(samplers->at(i)), ratio);
        if (!copy)
            continue;
        total += bytesOf(ZDRImageGetSize(copy)) - bytesOf(ZDRImageGetSize(image));
        smaller.set(image, copy);
    }
    if (!smaller.empty())
        replaceImages(ZDRSceneGetRootNode(scene), smaller);
}
