/*
 * Ends the life of GPU resources kept for scene objects: when the objects die, when a renderer
 * context goes, or on request. The deaths of images, programs and mesh data take records out of
 * the tables under residencyMutex and then queue them under commandMutex; the next flush deletes
 * them. The functions that remove everything of one kind skip the queue and delete right after
 * unlocking. Under residencyMutex things are only moved out, while GL calls and client callbacks
 * come after it. Renderer contexts are installed and uninstalled here, and the last one takes all
 * resources along.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"

#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMeshElement.h"
#include "ZandorRuntime/Core/ZDRMeshSource.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRImageProxy.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManagerInternal.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTextureProxy.h"
#include "ZandorRuntime/FX/ZDRFXProgram.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

// Objects that die

template <class T> static T* addressOf(const void* object)
{
    // The notification carries the address as a number. The object is dying, so the pointer serves
    // as a key and mustn't be followed.
    return reinterpret_cast<T*>(static_cast<const HBNumber*>(object)->integer());
}

// The record stays until the next flush, and forgets its source, whose address may come back.
static void postpone(ZDRResourceManager* manager, ZDRResources&& resources)
{
    if (resources.empty())
        return;
    for (const auto& resource : resources)
        resource->source = nullptr;
    // Callers have left residencyMutex by now; taking commandMutex inside it would reverse the
    // lock order and could deadlock.
    std::lock_guard lock(manager->commandMutex);
    auto& pending = manager->pendingDeletions;
    pending.insert(pending.end(), resources.begin(), resources.end());
}

static void imageWillDie(
    HBNotificationCenter*, HBObject* observer, HBString*, const void* object, HBObject*)
{
    auto manager = static_cast<ZDRResourceManager*>(observer);
    // Declared outside the block, so that the references outlive the lock.
    ZDRResources taken;
    {
        std::lock_guard lock(manager->residencyMutex);
        ZDRResourceManagerTakeImage(manager, addressOf<ZDRImage>(object), &taken);
    }
    postpone(manager, std::move(taken));
}

// Their clients clean up with the renderer context of their own GL context.
static void imageProxyWillDie(
    HBNotificationCenter*, HBObject* observer, HBString*, const void* object, HBObject*)
{
    ZDRResourceManagerRemoveResidentTextureProxy(
        static_cast<ZDRResourceManager*>(observer), addressOf<ZDRImageProxy>(object));
}

static void programWillDie(
    HBNotificationCenter*, HBObject* observer, HBString*, const void* object, HBObject*)
{
    auto manager = static_cast<ZDRResourceManager*>(observer);
    ZDRResources taken;
    {
        std::lock_guard lock(manager->residencyMutex);
        ZDRResourceManagerTakeProgram(manager, addressOf<ZDRFXProgram>(object), &taken);
    }
    postpone(manager, std::move(taken));
}

template <class Table, class Key>
static void takeBuffer(Table& table, const Key* key, ZDRResources* taken)
{
    if (auto* buffer = table.find(key)) {
        // The reference is copied before the entry goes, so that removing it can't release the
        // buffer under the lock.
        taken->push_back(*buffer);
        table.remove(key);
    }
}

static void meshSourceWillDie(
    HBNotificationCenter*, HBObject* observer, HBString*, const void* object, HBObject*)
{
    auto manager = static_cast<ZDRResourceManager*>(observer);
    ZDRResources taken;
    {
        std::lock_guard lock(manager->residencyMutex);
        takeBuffer(manager->meshSources, addressOf<ZDRMeshSource>(object), &taken);
    }
    postpone(manager, std::move(taken));
}

static void meshElementWillDie(
    HBNotificationCenter*, HBObject* observer, HBString*, const void* object, HBObject*)
{
    auto manager = static_cast<ZDRResourceManager*>(observer);
    ZDRResources taken;
    {
        std::lock_guard lock(manager->residencyMutex);
        takeBuffer(manager->meshElements, addressOf<ZDRMeshElement>(object), &taken);
    }
    postpone(manager, std::move(taken));
}

static std::vector<HBRef<ZDRRendererContext>> copyRendererContexts(ZDRResourceManager* manager)
{
    std::lock_guard lock(manager->commandMutex);
    // A copy, whose references keep the contexts alive while callers use them without the lock.
    return manager->rendererContexts;
}

static void meshWillDie(
    HBNotificationCenter*, HBObject* observer, HBString*, const void* object, HBObject*)
{
    // The manager has no table for meshes, so each renderer context is told at once instead of at
    // the next flush.
    for (const auto& context : copyRendererContexts(static_cast<ZDRResourceManager*>(observer)))
        ZDRRendererContextMeshWillDie(context, addressOf<ZDRMesh>(object));
}

// The type

static void finalize(HBObject* object)
{
    auto manager = static_cast<ZDRResourceManager*>(object);
    // Done first, so that no notification finds the manager half torn down.
    HBNotificationRemoveObserver(manager, nullptr, nullptr);
    ZDRResourceManagerRemoveAllResources(manager, nullptr);
}

constinit HBClass kZDRResourceManagerContextClass{
    .name = "ZDRResourceManager", .finalize = finalize};

uint32_t ZDRResourceManagerGetTypeID()
{
    return ZDRTypeRegister(kZDRResourceManagerContextClass);
}

static constexpr double kAtlasSize = 2048;

HBRef<ZDRResourceManager> ZDRResourceManagerCreate()
{
    static constexpr struct {
        // The address of the variable, read in the loop below, so that the constexpr table doesn't
        // need the name's value at compile time.
        HBString* const* name;
        HBNotificationCallback callback;
    } kDeaths[] = {
        {&kZDRNotificationImageWillDie, imageWillDie},
        {&kZDRNotificationImageProxyWillDie, imageProxyWillDie},
        {&kZDRNotificationProgramWillDie, programWillDie},
        {&kZDRNotificationMeshSourceWillDie, meshSourceWillDie},
        {&kZDRNotificationMeshElementWillDie, meshElementWillDie},
        {&kZDRNotificationMeshWillDie, meshWillDie},
    };
    auto manager = HBCreate<ZDRResourceManager>();
    manager->residentTextures = ZDRListCreate();
    manager->texturePacker = ZDRTexturePackerCreateWithSize(kAtlasSize, kAtlasSize);
    for (auto& death : kDeaths)
        HBNotificationAddObserver(manager, death.callback, *death.name, nullptr);
    return manager;
}

ZDRResourceManager::GLContextEntry& ZDRResourceManagerEntryForContext(
    ZDRResourceManager* manager, const ZDRRendererContext* context)
{
    // This takes no lock: the caller must hold residencyMutex. The entry is allocated on its own,
    // so the reference stays good when the table grows, until the GL context is forgotten.
    auto& entry = manager->glContexts[context->glContext.get()];
    if (!entry)
        entry = std::make_unique<ZDRResourceManager::GLContextEntry>();
    return *entry;
}

// Deleting

static void deleteResource(ZDRResourceManager* manager, ZDRVRAMResource* resource)
{
    if (auto texture = HBCast<ZDRTexture>(resource)) {
        // Only a texture with a packer touches the shared one. For it the lock is held until the
        // branch ends, across both the release and a deletion that may follow.
        std::unique_lock lock(manager->packerMutex, std::defer_lock);
        if (texture->packer)
            lock.lock();
        // A texture without a packer, or one that the packer doesn't take back, is deleted by
        // itself.
        if (!texture->packer
            || !ZDRTexturePackerReleaseTexture(manager->texturePacker, nullptr, texture))
            ZDRRendererContextDeleteTexture(nullptr, texture);
    } else if (auto buffer = HBCast<ZDRBufferObject>(resource)) {
        ZDRRendererContextDeleteBufferObject(nullptr, buffer);
    } else {
        ZDRRendererContextDeleteProgramObject(nullptr, resource);
    }
}

// Must be called without residencyMutex, since this issues GL.
void ZDRResourceManagerDelete(ZDRResourceManager* manager, const ZDRResources& resources)
{
    for (const auto& resource : resources)
        deleteResource(manager, resource);
}

void ZDRResourceManagerDropVertexArrays(ZDRResourceManager* manager)
{
    // Copying the list takes commandMutex, so this mustn't be called with residencyMutex held.
    for (const auto& context : copyRendererContexts(manager))
        ZDRRendererContextForgetVertexArrays(context);
}

using Proxies = std::vector<HBRef<ZDRTextureProxy>>;

static void cleanUp(const Proxies& proxies, ZDRRendererContext* context)
{
    for (const auto& proxy : proxies) {
        auto cleanup = proxy->callbacks.cleanup;
        if (cleanup && !ZDRVRAMResourceLockCount(proxy))
            cleanup(context, proxy->proxySource);
    }
}

static Proxies takePendingProxies(ZDRResourceManager* manager, const ZDRRendererContext* context)
{
    Proxies proxies;
    std::lock_guard lock(manager->residencyMutex);
    if (auto* entry = manager->glContexts.find(context->glContext.get()))
        proxies.swap((*entry)->pendingProxies);
    return proxies;
}

void ZDRResourceManagerFlush(ZDRResourceManager* manager, ZDRRendererContext* context)
{
    ZDRResources resources;
    {
        std::lock_guard lock(manager->commandMutex);
        // Swapping empties the queue in one step. What dies during the deletion below waits for
        // the next flush.
        resources.swap(manager->pendingDeletions);
    }
    ZDRResourceManagerDelete(manager, resources);
    // Clients clean up in their own GL context, so without a context their proxies stay pending.
    if (context)
        cleanUp(takePendingProxies(manager, context), context);
    std::lock_guard lock(manager->residencyMutex);
    manager->flushCount++;
}

// Renderer contexts

void ZDRResourceManagerInstallRendererContext(
    ZDRResourceManager* manager, ZDRRendererContext* context)
{
    std::lock_guard lock(manager->commandMutex);
    manager->rendererContexts.push_back(context);
}

void ZDRResourceManagerUninstallRendererContext(
    ZDRResourceManager* manager, ZDRRendererContext* context)
{
    HBRef<ZDRRendererContext> kept = context; // released after unlocking
    // The second flag is true until another context is found. With an empty list it stays true, so
    // the last context also flushes.
    bool isLast = false, isLastOfGLContext = true;
    {
        std::lock_guard lock(manager->commandMutex);
        auto& contexts = manager->rendererContexts;
        auto found = std::find(contexts.begin(), contexts.end(), kept);
        if (found == contexts.end()) {
            ZDRLogErr("rendererContext is not tracked by the resource manager");
            return;
        }
        contexts.erase(found);
        isLast = contexts.empty();
        // Another context counts only if it has the same GL context and doesn't draw a texture. If
        // A and B share one, uninstalling A gives false for a B without drawsTexture and true for
        // a B with it.
        for (const auto& other : contexts)
            isLastOfGLContext &= other->drawsTexture || other->glContext != context->glContext;
        // With the lock: another thread may install one right after this, and makes its own.
        if (isLastOfGLContext)
            ZDRResourceManagerPostponeAllTextureProxy(manager, context);
    }
    // Runs the cleanups just postponed while this context can still be used for them.
    if (isLastOfGLContext)
        ZDRResourceManagerFlush(manager, context);
    if (isLast)
        ZDRResourceManagerRemoveAllResources(manager, nullptr); // its proxies have gone
}

void ZDRResourceManagerForgetGLContext(ZDRResourceManager* manager, const HGLContext* glContext)
{
    std::unique_ptr<ZDRResourceManager::GLContextEntry> entry;
    {
        std::lock_guard lock(manager->residencyMutex);
        if (auto* found = manager->glContexts.find(glContext)) {
            // Moved out, so that its tables are destroyed after unlocking.
            entry = std::move(*found);
            manager->glContexts.remove(glContext);
        }
    }
    if (!entry)
        return;
    for (auto [program, object] : entry->programs)
        ZDRRendererContextDeleteProgramObject(nullptr, object);
}

// Removing everything

void ZDRResourceManagerRemoveAllImages(ZDRResourceManager* manager)
{
    ZDRResources taken;
    {
        std::lock_guard lock(manager->residencyMutex);
        // The keys are collected first: taking an image changes the table, which mustn't happen
        // while it is being walked.
        std::vector<const ZDRImage*> images;
        for (auto [image, entry] : manager->images)
            images.push_back(image);
        for (const ZDRImage* image : images)
            ZDRResourceManagerTakeImage(manager, image, &taken);
    }
    ZDRResourceManagerDelete(manager, taken);
}

template <class Table> static void removeAllBuffers(ZDRResourceManager* manager, Table& table)
{
    // Swapping takes the whole table in one step and leaves an empty one for threads that go on
    // drawing.
    Table taken;
    {
        std::lock_guard lock(manager->residencyMutex);
        taken.swap(table);
    }
    if (taken.empty())
        return;
    for (auto [key, buffer] : taken)
        ZDRRendererContextDeleteBufferObject(nullptr, buffer);
    // A GL vertex array records the buffers it was set up with, so one made with a deleted buffer
    // mustn't be used again. The early return above spares this when there was nothing to delete.
    ZDRResourceManagerDropVertexArrays(manager);
}

void ZDRResourceManagerRemoveAllMeshSources(ZDRResourceManager* manager)
{
    removeAllBuffers(manager, manager->meshSources);
}

void ZDRResourceManagerRemoveAllMeshElements(ZDRResourceManager* manager, ZDRRendererContext*)
{
    removeAllBuffers(manager, manager->meshElements);
}

void ZDRResourceManagerRemoveAllPrograms(ZDRResourceManager* manager)
{
    std::vector<decltype(ZDRResourceManager::GLContextEntry::programs)> programs;
    // Not read below: it holds the references until the end, so that clearing programsByHash
    // releases nothing under the lock.
    std::vector<decltype(ZDRResourceManager::GLContextEntry::programsByHash)> hashes;
    {
        std::lock_guard lock(manager->residencyMutex);
        for (auto [glContext, entry] : manager->glContexts) {
            programs.push_back(std::exchange(entry->programs, {}));
            hashes.push_back(std::exchange(entry->programsByHash, {}));
        }
    }
    for (const auto& table : programs) {
        for (auto [program, object] : table)
            ZDRRendererContextDeleteProgramObject(nullptr, object); // shared ones only once
    }
}

void ZDRResourceManagerRemoveAllResources(ZDRResourceManager* manager, ZDRRendererContext* context)
{
    // What has been queued goes first. Each step locks by itself, so the whole isn't atomic: what
    // another thread makes resident meanwhile may remain.
    ZDRResourceManagerFlush(manager, context);
    ZDRResourceManagerRemoveAllImages(manager);
    ZDRResourceManagerRemoveAllMeshElements(manager, context);
    ZDRResourceManagerRemoveAllMeshSources(manager);
    ZDRResourceManagerRemoveAllPrograms(manager);
    if (context)
        ZDRResourceManagerRemoveAllTextureProxy(manager, context);
}

void ZDRResourceManagerReleaseResidentVRAMResource(
    ZDRResourceManager* manager, ZDRVRAMResource* resource, ZDRRendererContext* context)
{
    // Removal goes by the source, not by this record. A postponed record has a null source, so
    // only resident ones may be passed.
    HBObject* source = resource->source;
    if (auto buffer = HBCast<ZDRBufferObject>(resource)) {
        // The target tells which table has the buffer, and so which type the source is.
        if (buffer->target == kZDRBufferObjectTargetVertices)
            ZDRResourceManagerRemoveResidentMeshSource(
                manager, static_cast<ZDRMeshSource*>(source), context);
        else
            ZDRResourceManagerRemoveResidentMeshElement(
                manager, static_cast<ZDRMeshElement*>(source), context);
    } else if (HBCast<ZDRTexture>(resource)) {
        ZDRResourceManagerRemoveResidentImage(manager, static_cast<ZDRImage*>(source));
    } else if (HBCast<ZDRTextureProxy>(resource)) {
        ZDRResourceManagerRemoveResidentTextureProxy(manager, static_cast<ZDRImageProxy*>(source));
    } else {
        // Everything else must be a program, since the cast checks nothing. The deletion happens
        // at once, without waiting for a flush.
        ZDRResources taken;
        {
            std::lock_guard lock(manager->residencyMutex);
            ZDRResourceManagerTakeProgram(manager, static_cast<ZDRFXProgram*>(source), &taken);
        }
        ZDRResourceManagerDelete(manager, taken);
    }
}
