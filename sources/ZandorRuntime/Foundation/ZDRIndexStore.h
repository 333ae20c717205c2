#pragma once

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Foundation/ZDRIndexSet.h"

extern HBClass kZDRIndexStoreContextClass;

// Gives keys small dense numbers that fit in the bit fields of a sort key. A key is any number or
// address; it is compared as such and never followed. Not locked.
struct ZDRIndexStore : HBObject {
    static constexpr HBClass& kClass = kZDRIndexStoreContextClass;

    struct Entry {
        int64_t index = kHBNotFound; // kHBNotFound: the store was full when the key came
        int64_t useCount = 0;
    };

    HBTable<uintptr_t, Entry> entries;
    HBRef<ZDRIndexSet> freeIndexes;
    int64_t maxIndex = 0;
    int64_t capacity = 0;
    std::vector<int64_t> ranks; // by index, valid while ranksValid
    bool ranksValid = false;
};

uint32_t ZDRIndexStoreGetTypeID();
HBRef<ZDRIndexStore> ZDRIndexStoreCreateWithCapacity(int64_t capacity);

// A new key gets the lowest free index, a known one keeps its index and is used once more. A full
// store logs an error and gives kHBNotFound.
int64_t ZDRIndexStoreAddIndexForKey(ZDRIndexStore* store, uintptr_t key);
bool ZDRIndexStoreAddIndexForKeyCheckingIfPresent(ZDRIndexStore* store, uintptr_t key); // is new

// One use less; the last one frees the index. An unknown key changes nothing.
void ZDRIndexStoreRemoveIndexForKey(ZDRIndexStore* store, uintptr_t key);
void ZDRIndexStoreRemoveAllIndexes(ZDRIndexStore* store);

int64_t ZDRIndexStoreGetIndexForKey(const ZDRIndexStore* store, uintptr_t key); // or kHBNotFound
int64_t ZDRIndexStoreGetMaxIndex(const ZDRIndexStore* store); // the highest in use, 0 when none is
int64_t ZDRIndexStoreGetCount(const ZDRIndexStore* store);    // number of keys

// The place of the key among all keys, or kHBNotFound when it has no index. Keys are ordered by
// their low 32 bits as a signed number, so negative priorities come first, then as a whole.
int64_t ZDRIndexStoreGetOrderedIndexForKey(ZDRIndexStore* store, uintptr_t key);
