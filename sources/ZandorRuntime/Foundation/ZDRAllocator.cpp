/*
 * Cuts blocks of equal size from larger chunks and adds a chunk only when no block is free. Blocks
 * are numbered through all chunks, and freeBlocks holds the numbers of the free ones. A chunk
 * whose blocks are all free loses its memory but keeps its place in the vector, so the numbers of
 * the other blocks stay valid. When no chunk has memory left, the bookkeeping starts again from
 * nothing.
 */
#include "ZandorRuntime/Foundation/ZDRAllocator.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

constinit HBClass kZDRAllocatorContextClass{.name = "ZDRAllocator"};

uint32_t ZDRAllocatorGetTypeID()
{
    return ZDRTypeRegister(kZDRAllocatorContextClass);
}

HBRef<ZDRAllocator> ZDRAllocatorCreate(int64_t blockSize, int64_t blocksPerChunk)
{
    auto allocator = HBCreate<ZDRAllocator>();
    allocator->blockSize = blockSize;
    // At least 1, because block numbers are divided by it.
    allocator->blocksPerChunk = std::max<int64_t>(blocksPerChunk, 1);
    allocator->freeBlocks = ZDRIndexSetCreate();
    return allocator;
}

static std::unique_ptr<std::byte[]> allocateChunk(const ZDRAllocator* allocator)
{
    return std::make_unique_for_overwrite<std::byte[]>(
        size_t(allocator->blockSize * allocator->blocksPerChunk));
}

static void addChunk(ZDRAllocator* allocator)
{
    // With 8 blocks per chunk, the third chunk begins at block 16.
    int64_t firstBlock = int64_t(allocator->chunks.size()) * allocator->blocksPerChunk;
    allocator->chunks.push_back({allocateChunk(allocator), allocator->blocksPerChunk});
    ZDRIndexSetAddIndexesInRange(allocator->freeBlocks, firstBlock, allocator->blocksPerChunk);
}

void* ZDRAllocatorNew(ZDRAllocator* allocator)
{
    if (ZDRIndexSetGetCount(allocator->freeBlocks) == 0)
        addChunk(allocator);
    int64_t block = ZDRIndexSetGetFirstIndex(allocator->freeBlocks);
    ZDRAllocator::Chunk& chunk = allocator->chunks[size_t(block / allocator->blocksPerChunk)];
    // The blocks of a released chunk are still in the free set, so its memory is allocated again
    // only when one is needed.
    if (!chunk.memory) {
        chunk.memory = allocateChunk(allocator);
        allocator->releasedChunkCount--;
    }
    ZDRIndexSetRemoveIndex(allocator->freeBlocks, block);
    chunk.freeCount--;
    // With 8 blocks of 32 bytes per chunk, block 19 is in chunk 2 at offset 19 % 8 * 32 = 96.
    return &chunk.memory[size_t(block % allocator->blocksPerChunk * allocator->blockSize)];
}

// The number of the block at an address, or kHBNotFound.
static int64_t findBlock(ZDRAllocator* allocator, const void* address)
{
    auto wanted = reinterpret_cast<uintptr_t>(address);
    auto chunkSize = uintptr_t(allocator->blockSize * allocator->blocksPerChunk);
    size_t chunkCount = allocator->chunks.size();
    for (size_t i = 0; i < chunkCount; i++) {
        // Starts at the recent chunk and wraps around: from 2 of 4, the order is 2, 3, 0, 1.
        size_t at = (allocator->recentChunk + i) % chunkCount;
        auto memory = reinterpret_cast<uintptr_t>(allocator->chunks[at].memory.get());
        // The difference is unsigned, so an address below the chunk wraps to a huge number and one
        // comparison checks both ends.
        if (memory && wanted - memory < chunkSize) {
            allocator->recentChunk = at;
            return int64_t(at) * allocator->blocksPerChunk
                + int64_t(wanted - memory) / allocator->blockSize;
        }
    }
    return kHBNotFound;
}

void ZDRAllocatorDelete(ZDRAllocator* allocator, void* address)
{
    int64_t block = findBlock(allocator, address);
    if (block == kHBNotFound) {
        ZDRLogErr("ZDRAllocatorDelete - unknown address");
        return;
    }
    ZDRIndexSetAddIndex(allocator->freeBlocks, block);
    // findBlock() has just set recentChunk to the chunk of this block.
    ZDRAllocator::Chunk& chunk = allocator->chunks[allocator->recentChunk];
    if (++chunk.freeCount < allocator->blocksPerChunk)
        return;
    chunk.memory = nullptr;
    if (++allocator->releasedChunkCount == int64_t(allocator->chunks.size()))
        ZDRAllocatorFree(allocator);
}

void ZDRAllocatorFree(ZDRAllocator* allocator)
{
    allocator->chunks.clear();
    allocator->releasedChunkCount = 0;
    allocator->recentChunk = 0;
    ZDRIndexSetRemoveAllIndexes(allocator->freeBlocks);
}
