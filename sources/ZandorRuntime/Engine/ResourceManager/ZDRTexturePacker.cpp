/*
 * Gives small textures a rectangle in a GL texture that they share. An allocation tries the
 * atlases in the order in which they were made and adds one when none has room. The texture that
 * comes back has the atlas's GL name with an offset and a size of its own. A release needs that
 * offset and size to hand the rectangle back, and it deletes the atlas once its rectangle packer
 * is empty.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexturePacker.h"

#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

#include <algorithm>

constinit HBClass kZDRTexturePackerContextClass{.name = "ZDRTexturePacker"};

uint32_t ZDRTexturePackerGetTypeID()
{
    return ZDRTypeRegister(kZDRTexturePackerContextClass);
}

HBRef<ZDRTexturePacker> ZDRTexturePackerCreateWithSize(double width, double height)
{
    auto packer = HBCreate<ZDRTexturePacker>();
    packer->width = width;
    packer->height = height;
    return packer;
}

static ZDRTexture* atlasOf(const ZDRRectanglePacker* packer)
{
    // addAtlas stores a ZDRTexture here, which is what makes the unchecked cast valid.
    return static_cast<ZDRTexture*>(ZDRRectanglePackerGetTexture(packer));
}

static bool placeTexture(ZDRRectanglePacker* packer, ZDRTexture* texture)
{
    ZDRRect rect;
    // Nothing is written to the texture before a rectangle is found, so after a failure the same
    // object can be tried on the next atlas.
    if (!ZDRRectanglePackerGetRectWithSize(
            packer, &rect, float(texture->width), float(texture->height)))
        return false;
    const ZDRTexture* atlas = atlasOf(packer);
    texture->offsetX = rect.x;
    texture->offsetY = rect.y;
    texture->packer = packer;
    texture->name = atlas->name;
    texture->targetMode = atlas->targetMode;
    texture->format = atlas->format;
    texture->hasMipmaps = false;
    return true;
}

static HBRef<ZDRRectanglePacker> addAtlas(ZDRTexturePacker* packer, ZDRRendererContext* context)
{
    auto atlas = ZDRRendererContextCreateTextureWithSize(
        context, packer->width, packer->height, ZDRTextureSamplerGetDefault(), false);
    if (!atlas) {
        ZDRLogErr("failed to create a new texture");
        return nullptr;
    }
    auto rectangles = ZDRRectanglePackerCreateWithSize(float(packer->width), float(packer->height));
    // This link is the way from a rectangle back to its GL texture: placeTexture and the release
    // both go through it.
    ZDRRectanglePackerSetTexture(rectangles, atlas);
    packer->packers.push_back(rectangles);
    return rectangles;
}

HBRef<ZDRTexture> ZDRTexturePackerAllocateTextureWithSize(
    ZDRTexturePacker* packer, ZDRRendererContext* context, double width, double height)
{
    auto texture = ZDRTextureCreate();
    texture->width = width;
    texture->height = height;
    for (const auto& rectangles : packer->packers) {
        if (placeTexture(rectangles, texture))
            return texture;
    }
    auto rectangles = addAtlas(packer, context);
    // Even a new atlas can fail: 600 by 600 texels don't fit into one of 512 by 512.
    if (rectangles && placeTexture(rectangles, texture))
        return texture;
    ZDRLogErr("failed to find a rect in packers");
    return nullptr;
}

bool ZDRTexturePackerReleaseTexture(
    ZDRTexturePacker* packer, ZDRRendererContext* context, ZDRTexture* texture)
{
    HBRef<ZDRRectanglePacker> rectangles = texture->packer;
    if (!rectangles)
        return false;
    // The rectangle is rebuilt from the texture, so its offset and size must not have changed
    // since placeTexture set them.
    ZDRRectanglePackerReleaseRect(rectangles,
        {float(texture->offsetX), float(texture->offsetY), float(texture->width),
            float(texture->height)});
    if (ZDRRectanglePackerIsEmpty(rectangles)) {
        ZDRRendererContextDeleteTexture(context, atlasOf(rectangles));
        auto found = std::find(packer->packers.begin(), packer->packers.end(), rectangles);
        if (found != packer->packers.end())
            packer->packers.erase(found);
        else
            ZDRLogErr("cannot find packer address in packer list");
    }
    texture->packer = nullptr;
    // Other textures may still use the same GL name, so it is forgotten here and not deleted.
    texture->name = 0;
    texture->targetMode = 0;
    return true;
}

void ZDRtexturePackerGetPackerSize(const ZDRTexturePacker* packer, double* width, double* height)
{
    *width = packer->width;
    *height = packer->height;
}

const std::vector<HBRef<ZDRRectanglePacker>>& ZDRTexturePackerGetRectanglePackers(
    const ZDRTexturePacker* packer)
{
    return packer->packers;
}
