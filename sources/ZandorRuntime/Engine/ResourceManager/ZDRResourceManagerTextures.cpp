/*
 * Keeps the textures of images, and the texture proxies of image proxies, and holds the former
 * within a cache limit. A request looks in the tables under the residency mutex, makes what is
 * missing without it, and stores the result, where the first one stored wins. Textures made here
 * are also in a list ordered by use, from whose end the cache is emptied; attached ones are in
 * neither the list nor the sum. What is taken out of the tables is gathered under the lock and
 * deleted after it.
 */
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextInternal.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRImageProxy.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManagerInternal.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTextureProxy.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

// Tables, under the residency mutex

static uint64_t sizeInCache(const ZDRTexture* texture)
{
    return uint64_t(texture->width) * uint64_t(texture->height) * 4;
}

// One image is there once for each use of mipmaps and each texture type.
static int32_t samplerKeyOf(const ZDRImage* image, const ZDRTextureSampler* sampler)
{
    // The lowest bit is the use of mipmaps, the rest the texture type: type 3 with mipmaps gives
    // 7, without them 6.
    return (ZDRTextureSamplerUseMipmaps(sampler) ? 1 : 0)
        + 2 * ZDRRendererContextInferTextureTypeForImageTypeAndTextureSampler(image->type, sampler);
}

static ZDRTexture* findTexture(const ZDRResourceManager::ImageEntry& entry, int32_t samplerKey)
{
    // An attached texture serves every sampler, whatever the key.
    if (entry.attached)
        return entry.attached;
    for (auto& [key, texture] : entry.textures) {
        if (key == samplerKey)
            return texture;
    }
    return nullptr;
}

// The counterpart of what store adds. Call it once for a texture in the list and not for an
// attached one: the sum is unsigned and would wrap round below zero.
static void forgetUse(ZDRResourceManager* manager, ZDRTexture* texture)
{
    ZDRListRemoveLinkableObject(manager->residentTextures, texture);
    manager->usedTextureCacheSize -= sizeInCache(texture);
}

// Drops the whole entry, and with it the mark of an unreadable image, so that the next request
// tries to read it again. The textures go into the caller's list first, which keeps them alive
// until the lock is gone.
void ZDRResourceManagerTakeImage(
    ZDRResourceManager* manager, const ZDRImage* image, ZDRResources* taken)
{
    auto* entry = manager->images.find(image);
    if (!entry)
        return;
    for (auto& [key, texture] : entry->textures) {
        taken->push_back(texture);
        forgetUse(manager, texture);
    }
    // No forgetUse here, since an attached texture was never counted.
    if (entry->attached)
        taken->push_back(entry->attached);
    manager->images.remove(image);
}

// Images

static bool drawInOneGLContext(const std::vector<HBRef<ZDRRendererContext>>& contexts)
{
    return std::all_of(contexts.begin(), contexts.end(),
        [&](const auto& context) { return context->glContext == contexts.front()->glContext; });
}

// Least recently used first, but nothing that this frame has asked for. Frames on several GL
// contexts don't wait for each other, so then the limit is passed over.
static void keepWithinCache(ZDRResourceManager* manager, uint64_t size)
{
    ZDRResources taken;
    {
        // Whoever needs both mutexes must take them in this order, or two threads could block each
        // other.
        std::lock_guard commandLock(manager->commandMutex);
        std::lock_guard lock(manager->residencyMutex);
        // A texture larger than the whole limit wouldn't fit even into an empty cache, so nothing
        // is thrown out for it.
        if (size > manager->textureCacheSize || !drawInOneGLContext(manager->rendererContexts))
            return;
        // With a limit of 100 MB, 90 in use and 20 wanted, textures go until at most 80 are left.
        while (manager->usedTextureCacheSize + size > manager->textureCacheSize) {
            auto texture =
                static_cast<ZDRTexture*>(ZDRListGetLastLinkableObject(manager->residentTextures));
            // The list is ordered by use, so if the last one was used in this frame, so were those
            // before it.
            if (!texture || texture->lastUse == manager->flushCount)
                break;
            taken.push_back(texture);
            forgetUse(manager, texture);
            // Found by the source that store has set. The image's entry stays, perhaps with no
            // textures left in it.
            auto& entry = manager->images[static_cast<const ZDRImage*>(texture->source)];
            std::erase_if(entry.textures, [&](auto& other) { return other.texture == texture; });
        }
    }
    ZDRResourceManagerDelete(manager, taken);
}

// Puts an opaque image that fits into a texture shared with others, if manager, context and
// sampler all allow it. Null isn't an error: the image then gets a texture of its own.
static HBRef<ZDRTexture> packTexture(ZDRResourceManager* manager, ZDRImage* image,
    const ZDRTextureSampler* sampler, ZDRRendererContext* context)
{
    ZDRVector2 size = ZDRImageGetSize(image);
    if (!manager->allowsTexturePacking || !ZDRRendererContextGetEnableTexturePacking(context)
        || !ZDRRendererContextTextureSamplerAllowsPacking(sampler)
        || size.x > manager->texturePacker->width || size.y > manager->texturePacker->height
        || ZDRImageHasAlpha(image))
        return nullptr;
    // Held during the upload too, so that allocating a place and filling it are one step for other
    // users of the packer.
    std::lock_guard lock(manager->packerMutex);
    auto texture =
        ZDRTexturePackerAllocateTextureWithSize(manager->texturePacker, context, size.x, size.y);
    if (texture)
        ZDRRendererContextUpdateSubTextureWithImage(context, uint32_t(texture->name),
            int32_t(texture->offsetX), int32_t(texture->offsetY), image);
    return texture;
}

static HBRef<ZDRTexture> makeTexture(ZDRResourceManager* manager, ZDRImage* image,
    ZDRTextureSampler* sampler, ZDRRendererContext* context)
{
    // Cube images skip the size check, the cache limit and the packer.
    if (image->type == kZDRImageTypeCube)
        return ZDRRendererContextCreateTextureWithImage(context, image, sampler);
    ZDRVector2 size = ZDRImageGetSize(image);
    // Written with a negation so that a size that is not a number fails too, not only one below 1.
    if (!(size.x >= 1 && size.y >= 1)) {
        static std::atomic<bool> wasSaid = false;
        if (const HBURL* url = ZDRImageGetURL(image))
            ZDRLogErr("can't read the picture %@", url);
        else if (!wasSaid.exchange(true))
            ZDRLogWarn("ZDRResourceManagerMakeImageResident invalid image");
        return nullptr;
    }
    uint64_t length = uint64_t(size.x) * uint64_t(size.y) * 4;
    // A limit of 0 means none. A picture of 1024 by 512 asks for 2097152 bytes; one above the
    // limit is logged but made all the same.
    if (uint64_t limit = ZDRResourceManagerGetTextureCacheSize(manager)) {
        if (length > limit)
            ZDRLogWarn("single texture is larger than memory limit");
        keepWithinCache(manager, length);
    }
    if (auto texture = packTexture(manager, image, sampler, context))
        return texture;
    return ZDRRendererContextCreateTextureWithImage(context, image, sampler);
}

// The first one to come stays. Null for an image that can't be read.
static HBRef<ZDRTexture> store(ZDRResourceManager* manager, const ZDRImage* image,
    int32_t samplerKey, const HBRef<ZDRTexture>& texture)
{
    std::lock_guard lock(manager->residencyMutex);
    auto& entry = manager->images[image];
    // Comes before the test for null, so that a failed attempt doesn't mark an image as unreadable
    // when another thread has got a texture for it.
    if (ZDRTexture* other = findTexture(entry, samplerKey))
        return other;
    if (!texture) {
        entry.isUnreadable = true;
        return nullptr;
    }
    entry.textures.push_back({samplerKey, texture});
    // keepWithinCache finds the image's entry by this when it throws the texture out.
    texture->source = const_cast<ZDRImage*>(image);
    texture->lastUse = manager->flushCount;
    manager->usedTextureCacheSize += sizeInCache(texture);
    ZDRListAddLinkableObjectFirst(manager->residentTextures, texture);
    return texture;
}

HBRef<ZDRTexture> ZDRResourceManagerMakeImageResident(ZDRResourceManager* manager, ZDRImage* image,
    ZDRTextureSampler* sampler, ZDRRendererContext* context)
{
    if (!sampler)
        sampler = ZDRTextureSamplerGetDefault();
    int32_t samplerKey = samplerKeyOf(image, sampler);
    HBRef<ZDRTexture> texture;
    {
        std::lock_guard lock(manager->residencyMutex);
        if (const auto* entry = manager->images.find(image)) {
            texture = findTexture(*entry, samplerKey);
            // An image that failed once is not read again for each frame. Removing it or attaching
            // a texture clears the mark.
            if (!texture && entry->isUnreadable)
                return nullptr;
            // Attached textures are not in the list, so there is no place to move.
            if (texture && texture->isInList) {
                texture->lastUse = manager->flushCount;
                ZDRListMoveLinkableObjectFirst(manager->residentTextures, texture);
            }
        }
    }
    if (!texture) {
        // Made without the residency mutex, which makeTexture takes itself to read the limit and
        // to make room.
        auto made = makeTexture(manager, image, sampler, context);
        texture = store(manager, image, samplerKey, made);
        // Another thread's texture was stored first, so this one is of no use and goes.
        if (made && made != texture)
            ZDRResourceManagerDelete(manager, {made});
        ZDRImageReleaseBitmapCache(image); // the pixels live on the GPU now
    }
    if (texture)
        ZDRRendererContextWaitForResource(context, texture);
    return texture;
}

bool ZDRResourceManagerIsImageResident(ZDRResourceManager* manager, const ZDRImage* image)
{
    std::lock_guard lock(manager->residencyMutex);
    const auto* entry = manager->images.find(image);
    // An entry alone proves nothing: it may only mark an unreadable image, or have lost its
    // textures to the cache limit.
    return entry && (entry->attached || !entry->textures.empty());
}

void ZDRResourceManagerRemoveResidentImage(ZDRResourceManager* manager, const ZDRImage* image)
{
    ZDRResources taken;
    {
        std::lock_guard lock(manager->residencyMutex);
        ZDRResourceManagerTakeImage(manager, image, &taken);
    }
    ZDRResourceManagerDelete(manager, taken);
}

// The attached texture takes the place of all the image's textures, for every sampler, and the
// cache limit never throws it out. Attaching the same GL name again changes nothing.
void ZDRResourceManagerMakeTextureResident(
    ZDRResourceManager* manager, ZDRImage* image, ZDRTextureSampler*, ZDRTexture* texture)
{
    ZDRResources taken;
    {
        std::lock_guard lock(manager->residencyMutex);
        const auto* entry = manager->images.find(image);
        if (entry && entry->attached && entry->attached->name == texture->name)
            return;
        // Has to come before the new entry is filled, as it removes the image's entry as a whole.
        ZDRResourceManagerTakeImage(manager, image, &taken);
        manager->images[image].attached = texture;
        texture->isAttachment = true;
        texture->source = image;
    }
    ZDRResourceManagerDelete(manager, taken);
}

// Image proxies

static HBRef<ZDRTextureProxy> findProxy(ZDRResourceManager* manager,
    const ZDRRendererContext* context, const ZDRImageProxy* imageProxy, bool usesMipmaps)
{
    std::lock_guard lock(manager->residencyMutex);
    auto& proxies = ZDRResourceManagerEntryForContext(manager, context).textureProxies;
    if (const auto* entries = proxies.find(imageProxy)) {
        for (auto& entry : *entries) {
            if (entry.usesMipmaps == usesMipmaps)
                return entry.proxy;
        }
    }
    return nullptr;
}

HBRef<ZDRTexture> ZDRResourceManagerMakeImageProxyResident(ZDRResourceManager* manager,
    ZDRImageProxy* imageProxy, ZDRTextureSampler* sampler, ZDRRendererContext* context,
    ZDREngineContext* engineContext)
{
    if (!sampler)
        sampler = ZDRTextureSamplerGetDefault();
    bool usesMipmaps = ZDRTextureSamplerUseMipmaps(sampler);
    auto proxy = findProxy(manager, context, imageProxy, usesMipmaps);
    if (!proxy) {
        // Only this thread has the GL context, so that nobody else makes one for it.
        proxy = ZDRImageProxyCopyTextureProxy(imageProxy, sampler, context);
        if (!proxy)
            return nullptr;
        proxy->source = imageProxy;
        std::lock_guard lock(manager->residencyMutex);
        auto& proxies = ZDRResourceManagerEntryForContext(manager, context).textureProxies;
        proxies[imageProxy].push_back({usesMipmaps, proxy});
    }
    // The proxy is kept, but its texture is asked for on each call, without the residency mutex.
    return ZDRTextureProxyGetTexture(proxy, engineContext, sampler);
}

static void postponeProxies(
    ZDRResourceManager::GLContextEntry& entry, const ZDRImageProxy* imageProxy)
{
    auto* proxies = entry.textureProxies.find(imageProxy);
    if (!proxies)
        return;
    for (auto& [usesMipmaps, proxy] : *proxies) {
        // The proxy waits in pendingProxies after its image proxy has let it go, and must not name
        // it any longer.
        proxy->source = nullptr;
        entry.pendingProxies.push_back(proxy);
    }
    entry.textureProxies.remove(imageProxy);
}

void ZDRResourceManagerRemoveResidentTextureProxy(
    ZDRResourceManager* manager, const ZDRImageProxy* imageProxy)
{
    std::lock_guard lock(manager->residencyMutex);
    // Needs no current GL context, since the proxies are only queued, each in the entry of the GL
    // context it belongs to.
    for (auto [glContext, entry] : manager->glContexts)
        postponeProxies(*entry, imageProxy);
}

void ZDRResourceManagerPostponeAllTextureProxy(
    ZDRResourceManager* manager, const ZDRRendererContext* context)
{
    std::lock_guard lock(manager->residencyMutex);
    auto& entry = ZDRResourceManagerEntryForContext(manager, context);
    // postponeProxies removes the key it is given, so the loop starts from the first one each time
    // instead of walking a table that changes. That also makes it end.
    while (!entry.textureProxies.empty())
        postponeProxies(entry, (*entry.textureProxies.begin()).key);
}

void ZDRResourceManagerRemoveAllTextureProxy(
    ZDRResourceManager* manager, ZDRRendererContext* context)
{
    // The order matters: the flush cleans up only what has been queued before it.
    ZDRResourceManagerPostponeAllTextureProxy(manager, context);
    ZDRResourceManagerFlush(manager, context);
}

// Settings and figures

uint64_t ZDRResourceManagerGetTextureCacheSize(ZDRResourceManager* manager)
{
    std::lock_guard lock(manager->residencyMutex);
    return manager->textureCacheSize;
}

void ZDRResourceManagerSetTextureCacheSize(ZDRResourceManager* manager, uint64_t size)
{
    std::lock_guard lock(manager->residencyMutex);
    // Throws nothing out by itself. A smaller limit takes effect when the next texture is made,
    // and 0 turns it off.
    manager->textureCacheSize = size;
}

uint64_t ZDRResourceManagerGetUsedTextureCacheSize(ZDRResourceManager* manager)
{
    std::lock_guard lock(manager->residencyMutex);
    return manager->usedTextureCacheSize;
}

bool ZDRResourceManagerGetAllowsTexturePacking(const ZDRResourceManager* manager)
{
    return manager->allowsTexturePacking;
}

void ZDRResourceManagerSetAllowsTexturePacking(ZDRResourceManager* manager, bool allow)
{
    // Counts for textures made from now on; those already packed stay where they are.
    manager->allowsTexturePacking = allow;
}

std::vector<HBRef<ZDRRectanglePacker>> ZDRResourceManagerGetPackers(ZDRResourceManager* manager)
{
    std::lock_guard lock(manager->packerMutex);
    // A copy, so the caller can walk it without the packer mutex.
    return manager->texturePacker->packers;
}

int64_t ZDRResourceManagerGetCountOfResidentTexture(ZDRResourceManager* manager)
{
    std::lock_guard lock(manager->residencyMutex);
    return ZDRListGetCount(manager->residentTextures);
}

HBRef<ZDRTexture> ZDRResourceManagerGetResidentTextureAtIndex(
    ZDRResourceManager* manager, int64_t index)
{
    // Each use moves a texture to the front, so the same index may give another texture on the
    // next call.
    std::lock_guard lock(manager->residencyMutex);
    return static_cast<ZDRTexture*>(
        ZDRListGetLinkableObjectAtIndex(manager->residentTextures, index));
}
