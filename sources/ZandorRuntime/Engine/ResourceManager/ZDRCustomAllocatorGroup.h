#pragma once

#include "ZandorRuntime/Engine/ResourceManager/ZDRCustomAllocator.h"

extern HBClass kZDRCustomAllocatorGroupContextClass;

// Heaps of one size, one more whenever those there are full.
struct ZDRCustomAllocatorGroup : HBObject {
    static constexpr HBClass& kClass = kZDRCustomAllocatorGroupContextClass;

    std::vector<HBRef<ZDRCustomAllocator>> allocators;
    uint64_t heapSize = 0;
    ZDRHeapCreateCallback createHeap = nullptr;
    void* userData = nullptr;
};

HBRef<ZDRCustomAllocatorGroup> ZDRCustomAllocatorGroupCreate(
    uint64_t heapSize, ZDRHeapCreateCallback callback, void* userData);

// One that has a free block of this size. Null when the size is above that of the heaps, or when no
// further heap can be had.
ZDRCustomAllocator* ZDRCustomAllocatorGroupAllocatorForSize(
    ZDRCustomAllocatorGroup* group, uint64_t size);

const std::vector<HBRef<ZDRCustomAllocator>>& ZDRCustomAllocatorGroupAllocators(
    const ZDRCustomAllocatorGroup* group);
int64_t ZDRCustomAllocatorGroupAllocatorsCount(const ZDRCustomAllocatorGroup* group);
