#pragma once

#include "Host/Base/HBLock.h"
#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRResourceCacheContextClass;

// Gives one source one resource: an image, or an image that the application renders. Sources are
// URLs and paths of files, encoded data or any object that a client set as contents. Resources are
// not kept, and leave the cache when they die.
struct ZDRResourceCache : HBObject {
    static constexpr HBClass& kClass = kZDRResourceCacheContextClass;

    struct Entry {
        HBObject* resource = nullptr; // not retained
        double fileStamp = 0;         // when the entry was made; 0 for what is no file
    };
    HBTable<HBRef<HBObject>, Entry, HBObjectsByValue> entries; // by source
    HBTable<HBObject*, std::vector<HBRef<HBObject>>> sources;  // by resource, the latest last
    HBMutex mutex{"resource cache"};
};

uint32_t ZDRResourceCacheGetTypeID();
HBRef<ZDRResourceCache> ZDRResourceCacheCreate();
ZDRResourceCache* ZDRResourceCacheGetSharedInstance();

// Null also, after a warning, when the source's file has changed.
HBRef<HBObject> ZDRResourceCacheGetResource(ZDRResourceCache* cache, HBObject* source);
void ZDRResourceCacheAddResource(ZDRResourceCache* cache, HBObject* source, HBObject* resource);
HBRef<HBObject> ZDRResourceCacheGetSource(ZDRResourceCache* cache, HBObject* resource);
void ZDRResourceCacheRemoveResource(ZDRResourceCache* cache, HBObject* resource);
