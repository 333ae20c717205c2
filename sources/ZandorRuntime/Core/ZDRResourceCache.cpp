/*
 * Maps sources to resources and back under one mutex. Entries retain their sources but not their
 * resources, so the cache depends on the notifications that images and image proxies post when
 * they die: it observes them from its creation to its finalization and drops the address they
 * carry. A lookup also compares the time stamp of a file, and forgets the entry when it differs.
 */
#include "ZandorRuntime/Core/ZDRResourceCache.h"

#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

// Addresses of the constants, because their values are set in another source file, possibly after
// this table. They are read when a cache is created.
static HBString* const* const kDeaths[] = {
    &kZDRNotificationImageWillDie, &kZDRNotificationImageProxyWillDie};

// On the thread that has released the resource last, while its memory is still there.
static void resourceWillDie(
    HBNotificationCenter*, HBObject* cache, HBString*, const void* object, HBObject*)
{
    int64_t address;
    if (HBNumberGet(static_cast<const HBObject*>(object), &address)) {
        ZDRResourceCacheRemoveResource(
            static_cast<ZDRResourceCache*>(cache), reinterpret_cast<HBObject*>(uintptr_t(address)));
    }
}

static void initialize(HBObject* cache)
{
    // Must observe any object: the posts carry a new number, not the image itself.
    for (HBString* const* death : kDeaths)
        HBNotificationAddObserver(cache, resourceWillDie, *death, nullptr);
}

static void finalize(HBObject* cache)
{
    // Null for both takes away all observers of this cache; otherwise a later death would call
    // back with a cache that is gone.
    HBNotificationRemoveObserver(cache, nullptr, nullptr);
}

static HBRef<HBString> copyDescription(const HBObject* cache)
{
    return HBStringCreateWithFormat("<ZDRResourceCache 0x%lx>", reinterpret_cast<uintptr_t>(cache));
}

constinit HBClass kZDRResourceCacheContextClass{
    .name = "ZDRResourceCache",
    .init = initialize,
    .finalize = finalize,
    .copyDescription = copyDescription,
};

uint32_t ZDRResourceCacheGetTypeID()
{
    return ZDRTypeRegister(kZDRResourceCacheContextClass);
}

HBRef<ZDRResourceCache> ZDRResourceCacheCreate()
{
    return HBCreate<ZDRResourceCache>();
}

ZDRResourceCache* ZDRResourceCacheGetSharedInstance()
{
    static ZDRResourceCache* const cache = ZDRResourceCacheCreate().leak();
    return cache;
}

static auto findSource(std::vector<HBRef<HBObject>>& sources, const HBObject* source)
{
    return std::find_if(sources.begin(), sources.end(),
        [source](const HBRef<HBObject>& other) { return HBEqual(other, source); });
}

static double getFileStamp(const HBObject* source)
{
    return HBCast<HBURL>(source) || HBCast<HBString>(source) ? VORGetFileTimestampAtURL(source) : 0;
}

// Sources are released after the cache is unlocked: they may be anything, and run code of their
// own.
using Released = std::vector<HBRef<HBObject>>;

static void removeEntry(ZDRResourceCache* cache, HBObject* source, Released* released)
{
    // The key must be present. Taking a reference before the removal keeps the source from being
    // released under the lock.
    released->push_back(*cache->entries.findKey(source));
    cache->entries.remove(source);
}

HBRef<HBObject> ZDRResourceCacheGetResource(ZDRResourceCache* cache, HBObject* source)
{
    if (!source)
        return nullptr;
    double stamp = getFileStamp(source);
    // Declared outside the locked block, so it is emptied after the unlock. A source that dies may
    // post its own death, which leads back here and to the same mutex.
    Released released;
    {
        std::lock_guard lock(cache->mutex);
        auto entry = cache->entries.find(source);
        if (!entry)
            return nullptr;
        HBObject* resource = entry->resource;
        // A stamp of 0 skips the comparison. The resource may have lost its last reference while
        // its notification is still waiting for the lock; tryRetain then fails and the answer is
        // null.
        if (!stamp || stamp == entry->fileStamp)
            return HBRef<HBObject>::adopt(resource->tryRetain() ? resource : nullptr);
        removeEntry(cache, source, &released);
        auto& sources = cache->sources[resource];
        auto known = findSource(sources, source);
        if (known != sources.end()) {
            released.push_back(std::move(*known));
            sources.erase(known);
        }
    }
    ZDRLogWarn("ZDRResourceCacheGetResource - image changed on disk - ignore cache");
    return nullptr;
}

void ZDRResourceCacheAddResource(ZDRResourceCache* cache, HBObject* source, HBObject* resource)
{
    if (!source || !resource)
        return;
    double stamp = getFileStamp(source);
    // Has to stand before the lock: locals are destroyed in reverse order, so the mutex is free
    // when the sources go.
    Released released;
    std::lock_guard lock(cache->mutex);
    // This may replace another resource, which keeps the source in its own list. Removal therefore
    // compares the resource before it drops an entry.
    cache->entries.set(source, {resource, stamp});
    auto& sources = cache->sources[resource];
    // Clients get back the very object that they gave last, not one that equals it.
    auto known = findSource(sources, source);
    // The newest moves to the end, where ZDRResourceCacheGetSource looks. Adding a second A to the
    // list A, B leaves B and the new A.
    if (known != sources.end()) {
        released.push_back(std::move(*known));
        sources.erase(known);
    }
    sources.push_back(source);
}

HBRef<HBObject> ZDRResourceCacheGetSource(ZDRResourceCache* cache, HBObject* resource)
{
    std::lock_guard lock(cache->mutex);
    auto sources = cache->sources.find(resource);
    // A list can be empty after a changed file has taken its last source.
    if (!sources || sources->empty())
        return nullptr;
    return sources->back();
}

// The resource may be dying: only its address counts. Another one may have taken its place under a
// source.
void ZDRResourceCacheRemoveResource(ZDRResourceCache* cache, HBObject* resource)
{
    Released released;
    std::lock_guard lock(cache->mutex);
    auto sources = cache->sources.find(resource);
    if (!sources)
        return;
    for (HBRef<HBObject>& source : *sources) {
        auto entry = cache->entries.find(source.get());
        if (entry && entry->resource == resource)
            removeEntry(cache, source, &released);
        // Moved out so that removing the list below releases no source under the lock. It comes
        // after removeEntry, which still needs the source as key.
        released.push_back(std::move(source));
    }
    cache->sources.remove(resource);
}
