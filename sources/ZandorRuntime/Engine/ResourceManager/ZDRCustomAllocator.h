#pragma once

#include "Host/Base/HBObject.h"

#include <vector>

struct ZDRCustomAllocator;

extern HBClass kZDRCustomAllocatorContextClass;

// A range of a heap. Its neighbours are those in address order.
struct ZDRMemoryBlock {
    uint64_t offset = 0;
    uint64_t size = 0;
    ZDRMemoryBlock* previous = nullptr;
    ZDRMemoryBlock* next = nullptr;
    bool used = false;
    ZDRCustomAllocator* allocator = nullptr;
};

ZDRMemoryBlock* ZDRMemoryBlockCreate(ZDRCustomAllocator* allocator, uint64_t offset, uint64_t size,
    ZDRMemoryBlock* previous, ZDRMemoryBlock* next);
void ZDRMemoryBlockFree(ZDRMemoryBlock* block); // back to its allocator

// Makes the memory that is handed out in ranges, a shared GL buffer for example; null: it can't be
// had.
using ZDRHeapCreateCallback = HBRef<HBObject> (*)(void* userData, uint64_t heapSize);

// Hands out ranges of one heap: the smallest free one that is large enough, merged with its
// neighbours when it comes back.
struct ZDRCustomAllocator : HBObject {
    static constexpr HBClass& kClass = kZDRCustomAllocatorContextClass;

    std::vector<ZDRMemoryBlock*> freeBlocks; // by size; of equal ones the newest first
    ZDRMemoryBlock* head = nullptr;          // empty and never free, so that nothing merges into it
    uint64_t heapSize = 0;
    HBRef<HBObject> heap;
};

// The callback may be null: then there is no heap. Null when it gives none.
HBRef<ZDRCustomAllocator> ZDRCustomAllocatorCreateWithHeapSize(
    uint64_t heapSize, ZDRHeapCreateCallback callback, void* userData);

ZDRMemoryBlock* ZDRCustomAllocatorAllocBlock(ZDRCustomAllocator* allocator, uint64_t size);
bool ZDRCustomAllocatorFreeBlock(ZDRCustomAllocator* allocator, ZDRMemoryBlock* block);
ZDRMemoryBlock* ZDRCustomAllocatorBiggestFreeBlock(const ZDRCustomAllocator* allocator); // or null
ZDRMemoryBlock* ZDRCustomAllocatorHead(const ZDRCustomAllocator* allocator);
uint64_t ZDRCustomAllocatorHeapSize(const ZDRCustomAllocator* allocator);
void ZDRCustomAllocatorDump(const ZDRCustomAllocator* allocator); // to standard output
