#pragma once

#include "ZandorRuntime/Foundation/ZDRIndexSet.h"

#include <memory>
#include <vector>

extern HBClass kZDRAllocatorContextClass;

// Hands out blocks of one size from chunks of many. Blocks that were given back are used again,
// lowest address first, and a chunk goes back to the system as soon as all its blocks are free.
// Not locked.
struct ZDRAllocator : HBObject {
    static constexpr HBClass& kClass = kZDRAllocatorContextClass;

    struct Chunk {
        std::unique_ptr<std::byte[]> memory; // null after all its blocks were given back
        int64_t freeCount = 0;
    };

    int64_t blockSize = 0;
    int64_t blocksPerChunk = 1;
    std::vector<Chunk> chunks;
    HBRef<ZDRIndexSet> freeBlocks; // block b lies in chunk b / blocksPerChunk
    int64_t releasedChunkCount = 0;
    size_t recentChunk = 0; // where the last block was given back: most often the next one is, too
};

uint32_t ZDRAllocatorGetTypeID();
HBRef<ZDRAllocator> ZDRAllocatorCreate(int64_t blockSize, int64_t blocksPerChunk);

// A block with undefined content, aligned as its size allows, to 16 at most.
void* ZDRAllocatorNew(ZDRAllocator* allocator);
void ZDRAllocatorDelete(ZDRAllocator* allocator, void* block);

// Frees all chunks; every block handed out becomes invalid. Releasing the allocator does the same.
void ZDRAllocatorFree(ZDRAllocator* allocator);
