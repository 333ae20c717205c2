/*
 * Reads and writes the fields that all GPU resources have in common and counts their locks,
 * without touching GL. Each lock needs one unlock. The count is not atomic, so threads must take
 * turns.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRVRAMResource.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"

constinit HBClass kZDRVRAMResourceContextClass{.name = "ZDRVRAMResource"};

uint64_t ZDRVRAMResourceGetID(const ZDRVRAMResource* resource)
{
    return resource->name;
}

void ZDRVRAMResourceSetID(ZDRVRAMResource* resource, uint64_t name)
{
    resource->name = name;
}

bool ZDRVRAMResourceIsAttachment(const ZDRVRAMResource* resource)
{
    return resource->isAttachment;
}

HBObject* ZDRVRAMResourceGetSource(const ZDRVRAMResource* resource)
{
    return resource->source;
}

void* ZDRVRAMResourceGetCLMem(const ZDRVRAMResource* resource)
{
    return resource->computeMemory;
}

void ZDRVRAMResourceSetCLMem(ZDRVRAMResource* resource, void* memory)
{
    resource->computeMemory = memory;
}

uint64_t ZDRVRAMResourceLockCount(const ZDRVRAMResource* resource)
{
    return resource->lockCount;
}

void ZDRVRAMResourceLock(ZDRVRAMResource* resource)
{
    resource->lockCount++;
}

uint64_t ZDRVRAMResourceUnlock(ZDRVRAMResource* resource)
{
    // The count is unsigned: taking one from zero would wrap to the largest value and the resource
    // would seem locked for good.
    if (resource->lockCount)
        return --resource->lockCount;
    ZDRLogWarn("unlock not locked ressource\n");
    return 0;
}
