#pragma once

#include "Host/Base/HBLock.h"
#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRResourceCacheContextClass;

// Gives one source one resource: an image, or an image that the application renders. Sources are
// URLs and paths of files, encoded data or any object that a client set as contents. Resources are
// not kept, and leave the cache when they die. A file that another one has replaced counts as
// changed.
struct ZDRResourceCache : HBObject {
    static constexpr HBClass& kClass = kZDRResourceCacheContextClass;

    HBTable<HBRef<HBObject>, HBObject*, HBObjectsByValue> resources; // by source
    HBTable<HBObject*, HBRef<HBObject>> sources;                     // by resource
    HBTable<HBRef<HBObject>, double, HBObjectsByValue> stamps;       // of files, by source
    HBMutex mutex{"resource cache"};
};

uint32_t ZDRResourceCacheGetTypeID();
HBRef<ZDRResourceCache> ZDRResourceCacheCreate();
ZDRResourceCache* ZDRResourceCacheGetSharedInstance();

HBRef<HBObject> ZDRResourceCacheGetResource(ZDRResourceCache* cache, HBObject* source);
void ZDRResourceCacheAddResource(ZDRResourceCache* cache, HBObject* source, HBObject* resource);
HBRef<HBObject> ZDRResourceCacheGetSource(ZDRResourceCache* cache, HBObject* resource);
void ZDRResourceCacheRemoveResource(ZDRResourceCache* cache, HBObject* resource);
