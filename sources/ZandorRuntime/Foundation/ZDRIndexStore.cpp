/*
 * Maps keys to indexes drawn from a set of free ones, with a use count for each key. Adding goes
 * through useKey, which takes an index on the first use of a key, and the last removal puts it
 * back. Both of these mark the ranks as stale, and the next ordered lookup sorts the keys again.
 * The rank table is sized by maxIndex, which therefore has to follow the set of free indexes.
 */
#include "ZandorRuntime/Foundation/ZDRIndexStore.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

#include <algorithm>

constinit HBClass kZDRIndexStoreContextClass{.name = "ZDRIndexStore"};

uint32_t ZDRIndexStoreGetTypeID()
{
    return ZDRTypeRegister(kZDRIndexStoreContextClass);
}

HBRef<ZDRIndexStore> ZDRIndexStoreCreateWithCapacity(int64_t capacity)
{
    auto store = HBCreate<ZDRIndexStore>();
    store->capacity = capacity;
    store->freeIndexes = ZDRIndexSetCreateWithIndexesInRange(0, capacity);
    return store;
}

static int64_t takeFreeIndex(ZDRIndexStore* store)
{
    int64_t index = ZDRIndexSetGetFirstIndex(store->freeIndexes);
    if (index == kHBNotFound) {
        ZDRLogErr("indexstore::_getNextFreeIndex - no more free index");
        return kHBNotFound;
    }
    ZDRIndexSetRemoveIndex(store->freeIndexes, index);
    store->maxIndex = std::max(store->maxIndex, index);
    return index;
}

static const ZDRIndexStore::Entry& useKey(ZDRIndexStore* store, uintptr_t key)
{
    ZDRIndexStore::Entry& entry = store->entries[key];
    // The count goes up even when no index was left. Such a key holds kHBNotFound and does not try
    // again on later uses, even if indexes have been freed since; it must first be removed as
    // often as it was added.
    if (entry.useCount++ == 0) {
        entry.index = takeFreeIndex(store);
        // A new key can shift the place of the others, so the whole table of ranks is stale.
        store->ranksValid = false;
    }
    return entry;
}

int64_t ZDRIndexStoreAddIndexForKey(ZDRIndexStore* store, uintptr_t key)
{
    return useKey(store, key).index;
}

bool ZDRIndexStoreAddIndexForKeyCheckingIfPresent(ZDRIndexStore* store, uintptr_t key)
{
    // The count has already been raised, so 1 means that this very call brought the key in, with
    // or without an index.
    return useKey(store, key).useCount == 1;
}

static void freeIndex(ZDRIndexStore* store, int64_t index)
{
    ZDRIndexSetAddIndex(store->freeIndexes, index);
    // Whatever lies above the highest index in use is free, so it is the last free range.
    if (index == store->maxIndex) {
        // The index must be back in the set by now. With a capacity of 8 and 0, 1 and 2 in use,
        // freeing 2 makes the last free range (2, 6) and the maximum 1. Had 1 been free already,
        // the range would be (1, 7) and the maximum 0. When nothing is in use the range starts at
        // 0, and the -1 is raised to 0.
        int64_t lastFree = ZDRIndexSetGetLastRange(store->freeIndexes).location;
        store->maxIndex = std::max<int64_t>(lastFree - 1, 0);
    }
}

void ZDRIndexStoreRemoveIndexForKey(ZDRIndexStore* store, uintptr_t key)
{
    ZDRIndexStore::Entry* entry = store->entries.find(key);
    if (!entry || --entry->useCount > 0)
        return;
    // The entry lies in the table, so its index is read before the key is removed.
    int64_t index = entry->index;
    store->entries.remove(key);
    store->ranksValid = false;
    if (index != kHBNotFound)
        freeIndex(store, index);
}

void ZDRIndexStoreRemoveAllIndexes(ZDRIndexStore* store)
{
    store->entries.clear();
    store->freeIndexes = ZDRIndexSetCreateWithIndexesInRange(0, store->capacity);
    store->maxIndex = 0;
    store->ranksValid = false;
}

int64_t ZDRIndexStoreGetIndexForKey(const ZDRIndexStore* store, uintptr_t key)
{
    return store->entries.get(key).index;
}

int64_t ZDRIndexStoreGetMaxIndex(const ZDRIndexStore* store)
{
    return store->maxIndex;
}

int64_t ZDRIndexStoreGetCount(const ZDRIndexStore* store)
{
    return int64_t(store->entries.size());
}

static void rankKeys(ZDRIndexStore* store)
{
    struct Ranked {
        int32_t priority;
        uintptr_t key;
        int64_t index;
        // Compares the members in the order of their declaration. Keys are unique, so the index
        // never decides.
        auto operator<=>(const Ranked&) const = default;
    };
    std::vector<Ranked> ranked;
    ranked.reserve(store->entries.size());
    for (auto [key, entry] : store->entries)
        ranked.push_back({int32_t(uint32_t(key)), key, entry.index});
    std::ranges::sort(ranked);

    // Keys 5, 0xFFFFFFFF and 3 with the indexes 0, 1 and 2 have the priorities 5, -1 and 3, which
    // gives the ranks 2, 0 and 1. A key without an index still takes up a rank but has no slot to
    // store it in.
    store->ranks.assign(size_t(store->maxIndex) + 1, kHBNotFound);
    for (size_t rank = 0; rank < ranked.size(); rank++) {
        if (ranked[rank].index != kHBNotFound)
            store->ranks[size_t(ranked[rank].index)] = int64_t(rank);
    }
    store->ranksValid = true;
}

int64_t ZDRIndexStoreGetOrderedIndexForKey(ZDRIndexStore* store, uintptr_t key)
{
    int64_t index = ZDRIndexStoreGetIndexForKey(store, key);
    if (index == kHBNotFound)
        return kHBNotFound;
    if (!store->ranksValid)
        rankKeys(store);
    return store->ranks[size_t(index)];
}
