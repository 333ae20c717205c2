/*
 * Manages offsets within one heap and never touches the heap's memory. Each block sits in a list
 * linked in address order, which starts at head and covers the heap without gaps; the free ones
 * are also in freeBlocks, sorted by size. Allocating takes a block from the sorted list and splits
 * off what is left over, and freeing merges neighbours through the linked list. A block's size may
 * therefore change only while it is out of freeBlocks.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRCustomAllocator.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

// Deletes used blocks too, so a block pointer must not outlive its allocator.
static void finalize(HBObject* object)
{
    auto allocator = static_cast<ZDRCustomAllocator*>(object);
    for (ZDRMemoryBlock* block = allocator->head; block;)
        delete std::exchange(block, block->next);
}

constinit HBClass kZDRCustomAllocatorContextClass{
    .name = "ZDRCustomAllocator",
    .create = HBCreateInstance<ZDRCustomAllocator>,
    .finalize = finalize,
};

// Sets only the new block's own links; the caller has to point the neighbours at it.
ZDRMemoryBlock* ZDRMemoryBlockCreate(ZDRCustomAllocator* allocator, uint64_t offset, uint64_t size,
    ZDRMemoryBlock* previous, ZDRMemoryBlock* next)
{
    return new ZDRMemoryBlock{offset, size, previous, next, false, allocator};
}

void ZDRMemoryBlockFree(ZDRMemoryBlock* block)
{
    ZDRCustomAllocatorFreeBlock(block->allocator, block);
}

// The first free block of at least this size.
static auto firstOfSize(std::vector<ZDRMemoryBlock*>& blocks, uint64_t size)
{
    return std::lower_bound(blocks.begin(), blocks.end(), size,
        [](const ZDRMemoryBlock* block, uint64_t size) { return block->size < size; });
}

static void addToFreeBlocks(ZDRCustomAllocator* allocator, ZDRMemoryBlock* block)
{
    block->used = false;
    // Inserting before blocks of equal size keeps the order and makes the newest the first to be
    // reused.
    allocator->freeBlocks.insert(firstOfSize(allocator->freeBlocks, block->size), block);
}

// Before the block's size changes: the list is ordered by it.
static void removeFromFreeBlocks(ZDRCustomAllocator* allocator, ZDRMemoryBlock* block)
{
    auto& blocks = allocator->freeBlocks;
    // Several blocks can have the same size, so the search starts at the first of them and goes on
    // by address.
    auto found = std::find(firstOfSize(blocks, block->size), blocks.end(), block);
    if (found == blocks.end())
        ZDRLogErr("block unknown\n");
    else
        blocks.erase(found);
}

HBRef<ZDRCustomAllocator> ZDRCustomAllocatorCreateWithHeapSize(
    uint64_t heapSize, ZDRHeapCreateCallback callback, void* userData)
{
    HBRef<HBObject> heap = callback ? callback(userData, heapSize) : nullptr;
    if (callback && !heap)
        return nullptr;
    auto allocator = HBCreate<ZDRCustomAllocator>();
    allocator->heap = std::move(heap);
    allocator->heapSize = heapSize;
    // Thanks to this used block of size zero, each block that is handed out has a previous one,
    // and freeing needs no null check for it.
    allocator->head = ZDRMemoryBlockCreate(allocator, 0, 0, nullptr, nullptr);
    allocator->head->used = true;
    allocator->head->next = ZDRMemoryBlockCreate(allocator, 0, heapSize, allocator->head, nullptr);
    addToFreeBlocks(allocator, allocator->head->next);
    return allocator;
}

// What the block has beyond the size becomes a free block behind it.
static void split(ZDRCustomAllocator* allocator, ZDRMemoryBlock* block, uint64_t size)
{
    // Taking 30 from a block at offset 0 with size 100 leaves a free block at offset 30 with size
    // 70. Offsets follow from the sizes asked for; no alignment is added.
    auto rest = ZDRMemoryBlockCreate(
        allocator, block->offset + size, block->size - size, block, block->next);
    if (rest->next)
        rest->next->previous = rest;
    block->next = rest;
    block->size = size;
    addToFreeBlocks(allocator, rest);
}

ZDRMemoryBlock* ZDRCustomAllocatorAllocBlock(ZDRCustomAllocator* allocator, uint64_t size)
{
    // The list is sorted, so the first block that fits is also the smallest that does.
    auto found = firstOfSize(allocator->freeBlocks, size);
    if (found == allocator->freeBlocks.end())
        return nullptr;
    ZDRMemoryBlock* block = *found;
    allocator->freeBlocks.erase(found);
    if (block->size > size)
        split(allocator, block, size);
    block->used = true;
    return block;
}

// Needs a next block that has already left freeBlocks, since it is deleted here.
static void mergeWithNext(ZDRMemoryBlock* block)
{
    ZDRMemoryBlock* next = block->next;
    block->size += next->size;
    block->next = next->next;
    if (block->next)
        block->next->previous = block;
    delete next;
}

bool ZDRCustomAllocatorFreeBlock(ZDRCustomAllocator* allocator, ZDRMemoryBlock* block)
{
    // Blocks of 10, 20 and 30 with the middle one coming back between two free ones become a
    // single block of 60, so two free blocks never stay side by side.
    if (block->next && !block->next->used) {
        removeFromFreeBlocks(allocator, block->next);
        mergeWithNext(block);
    }
    if (!block->previous->used) {
        // The previous block survives the merge and the one passed in is deleted, so the caller
        // must not use its pointer afterwards.
        block = block->previous;
        removeFromFreeBlocks(allocator, block);
        mergeWithNext(block);
    }
    addToFreeBlocks(allocator, block);
    return true;
}

ZDRMemoryBlock* ZDRCustomAllocatorBiggestFreeBlock(const ZDRCustomAllocator* allocator)
{
    return allocator->freeBlocks.empty() ? nullptr : allocator->freeBlocks.back();
}

ZDRMemoryBlock* ZDRCustomAllocatorHead(const ZDRCustomAllocator* allocator)
{
    return allocator->head;
}

uint64_t ZDRCustomAllocatorHeapSize(const ZDRCustomAllocator* allocator)
{
    return allocator->heapSize;
}

void ZDRCustomAllocatorDump(const ZDRCustomAllocator* allocator)
{
    HBPrint("** dump allocator **\nall blocks following head\n");
    for (ZDRMemoryBlock* block = allocator->head; block; block = block->next)
        HBPrint(
            "block:%p offset:%d size:%d used:%d\n", block, block->offset, block->size, block->used);
    HBPrint("free list ordered by size\n");
    for (ZDRMemoryBlock* block : allocator->freeBlocks)
        HBPrint("free block:%p offset:%d size:%d used:%d\n", block, block->offset, block->size,
            block->used);
}
