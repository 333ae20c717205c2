/*
 * Tests an allocator that cuts chunks of four 16-byte blocks, looking into its list of chunks and
 * its set of free blocks. Blocks are written over their full size, so that overlapping or short
 * ones can do visible harm.
 */
#include "ZandorRuntime/Foundation/ZDRAllocator.h"

#include "LogLines.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(ZDRAllocator, ReturnsAChunkWhenItsLastBlockIsGivenBack)
{
    auto allocator = ZDRAllocatorCreate(16, 4);
    void* blocks[5];
    for (void*& block : blocks)
        std::memset(block = ZDRAllocatorNew(allocator), 0xAB, 16);
    EXPECT_EQ(allocator->chunks.size(), 2u);

    // This is the only block of the second chunk. Its memory goes, but the entry stays in the
    // list, as the first chunk is still in use.
    ZDRAllocatorDelete(allocator, blocks[4]);
    EXPECT_EQ(allocator->chunks[1].memory, nullptr);

    // The first chunk's block comes first, then the second chunk's memory is there again.
    ZDRAllocatorDelete(allocator, blocks[2]);
    EXPECT_EQ(ZDRAllocatorNew(allocator), blocks[2]);
    void* again[4];
    for (void*& block : again)
        std::memset(block = ZDRAllocatorNew(allocator), 0xCD, 16);
    EXPECT_EQ(allocator->chunks.size(), 2u);

    for (void* block : again)
        ZDRAllocatorDelete(allocator, block);
    EXPECT_EQ(allocator->chunks[1].memory, nullptr);
    for (int i = 0; i < 4; i++)
        ZDRAllocatorDelete(allocator, blocks[i]);
    // With the last used block gone, the whole list is emptied, including the entry without
    // memory.
    EXPECT_TRUE(allocator->chunks.empty());
    EXPECT_NE(ZDRAllocatorNew(allocator), nullptr);
}

TEST(ZDRAllocator, RefusesAForeignAddress)
{
    LogLines log;
    auto allocator = ZDRAllocatorCreate(16, 4);
    auto other = ZDRAllocatorCreate(16, 4);
    ZDRAllocatorNew(allocator);
    ZDRAllocatorDelete(allocator, ZDRAllocatorNew(other));
    EXPECT_EQ(log.take(),
        std::vector<std::string>{"Vorlane: error, ZDRAllocatorDelete - unknown address"});
    // One of four blocks is in use, and the refused address must not add a fourth free one.
    EXPECT_EQ(ZDRIndexSetGetCount(allocator->freeBlocks), 3);
}
