/*
 * Spreads allocations over several heaps of equal size and adds a heap when none has room. It only
 * picks the allocator; the caller then takes the block from it with ZDRCustomAllocatorAllocBlock.
 * The group owns its allocators, and the pointers it returns are borrowed.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRCustomAllocatorGroup.h"

constinit HBClass kZDRCustomAllocatorGroupContextClass{
    .name = "ZDRCustomAllocatorGroup",
    .create = HBCreateInstance<ZDRCustomAllocatorGroup>,
};

static ZDRCustomAllocator* addAllocator(ZDRCustomAllocatorGroup* group)
{
    auto allocator =
        ZDRCustomAllocatorCreateWithHeapSize(group->heapSize, group->createHeap, group->userData);
    if (!allocator)
        return nullptr;
    return group->allocators.emplace_back(std::move(allocator));
}

HBRef<ZDRCustomAllocatorGroup> ZDRCustomAllocatorGroupCreate(
    uint64_t heapSize, ZDRHeapCreateCallback callback, void* userData)
{
    auto group = HBCreate<ZDRCustomAllocatorGroup>();
    group->heapSize = heapSize;
    group->createHeap = callback;
    group->userData = userData;
    // If this first heap can't be had, the group is still returned, without allocators, and the
    // next request tries again.
    addAllocator(group);
    return group;
}

ZDRCustomAllocator* ZDRCustomAllocatorGroupAllocatorForSize(
    ZDRCustomAllocatorGroup* group, uint64_t size)
{
    if (size > group->heapSize)
        return nullptr;
    for (ZDRCustomAllocator* allocator : group->allocators) {
        // The biggest free block alone tells whether a size fits. With heaps of 100 whose biggest
        // are 20 and 60, a request for 40 goes to the second and one for 70 to a new heap.
        ZDRMemoryBlock* biggest = ZDRCustomAllocatorBiggestFreeBlock(allocator);
        if (biggest && biggest->size >= size)
            return allocator;
    }
    return addAllocator(group);
}

const std::vector<HBRef<ZDRCustomAllocator>>& ZDRCustomAllocatorGroupAllocators(
    const ZDRCustomAllocatorGroup* group)
{
    return group->allocators;
}

int64_t ZDRCustomAllocatorGroupAllocatorsCount(const ZDRCustomAllocatorGroup* group)
{
    return int64_t(group->allocators.size());
}
