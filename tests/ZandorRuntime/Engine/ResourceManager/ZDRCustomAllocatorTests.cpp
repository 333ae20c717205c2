/*
 * Tests how an allocator cuts blocks out of a heap's range of offsets and joins them when they are
 * freed, and how a group adds heaps once the ones it has are full. The blocks are judged by offset
 * and size alone.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRCustomAllocatorGroup.h"

#include <gtest/gtest.h>

using Ranges = std::vector<std::pair<uint64_t, uint64_t>>; // offset, size

// Keeps the order of the list, so a comparison checks the order of the free blocks, too.
static Ranges freeRanges(const ZDRCustomAllocator* allocator)
{
    Ranges ranges;
    for (ZDRMemoryBlock* block : allocator->freeBlocks)
        ranges.push_back({block->offset, block->size});
    return ranges;
}

TEST(ZDRCustomAllocator, MergesWhatComesBackWithItsNeighbours)
{
    auto allocator = ZDRCustomAllocatorCreateWithHeapSize(1000, nullptr, nullptr);
    auto a = ZDRCustomAllocatorAllocBlock(allocator, 100);
    auto b = ZDRCustomAllocatorAllocBlock(allocator, 200);
    auto c = ZDRCustomAllocatorAllocBlock(allocator, 300);
    EXPECT_EQ(freeRanges(allocator), (Ranges{{600, 400}}));
    // Nothing next to b is free yet. Then a joins it to 0..300, and c, at 300..600, closes the gap
    // to the rest at 600.
    ZDRMemoryBlockFree(b);
    ZDRMemoryBlockFree(a);
    EXPECT_EQ(freeRanges(allocator), (Ranges{{0, 300}, {600, 400}}));
    ZDRMemoryBlockFree(c);
    EXPECT_EQ(freeRanges(allocator), (Ranges{{0, 1000}}));

    EXPECT_EQ(ZDRCustomAllocatorAllocBlock(allocator, 1001), nullptr);
    auto all = ZDRCustomAllocatorAllocBlock(allocator, 1000);
    EXPECT_EQ(all->size, 1000u);
    EXPECT_EQ(ZDRCustomAllocatorBiggestFreeBlock(allocator), nullptr);
    EXPECT_EQ(ZDRCustomAllocatorAllocBlock(allocator, 1), nullptr);
}

TEST(ZDRCustomAllocator, PrefersTheBlockThatFitsBestAndWasFreedLast)
{
    auto allocator = ZDRCustomAllocatorCreateWithHeapSize(1000, nullptr, nullptr);
    std::vector<ZDRMemoryBlock*> blocks;
    for (int i = 0; i < 10; i++)
        blocks.push_back(ZDRCustomAllocatorAllocBlock(allocator, 100));
    // Blocks 7 and 8 join to 200 at offset 700, the others stay alone with 100 each. A request for
    // 80 fits 100, 300 and 500 equally well, and 300 was freed last; 150 fits only at 700.
    for (int i : {1, 5, 3, 7, 8})
        ZDRMemoryBlockFree(blocks[i]);
    EXPECT_EQ(ZDRCustomAllocatorAllocBlock(allocator, 80)->offset, 300u);
    EXPECT_EQ(ZDRCustomAllocatorAllocBlock(allocator, 150)->offset, 700u);
}

// The user data counts the heaps that may still be made; null tells the group that there are no
// more.
static HBRef<HBObject> makeHeap(void* userData, uint64_t size)
{
    auto left = static_cast<int*>(userData);
    if (!*left)
        return nullptr;
    --*left;
    return ZDRCustomAllocatorCreateWithHeapSize(size, nullptr, nullptr);
}

TEST(ZDRCustomAllocatorGroup, AddsHeapsWhileTheyCanBeHad)
{
    int heapsLeft = 2;
    auto group = ZDRCustomAllocatorGroupCreate(1000, makeHeap, &heapsLeft);
    auto first = ZDRCustomAllocatorGroupAllocatorForSize(group, 1000);
    ASSERT_TRUE(first);
    // Fills the first heap, so that even a request for 1 needs another one.
    ZDRCustomAllocatorAllocBlock(first, 1000);
    auto second = ZDRCustomAllocatorGroupAllocatorForSize(group, 1);
    ASSERT_TRUE(second);
    EXPECT_NE(first, second);
    // The second heap was the last, and 1001 is more than either could hold.
    EXPECT_EQ(ZDRCustomAllocatorGroupAllocatorForSize(group, 1001), nullptr);
    ZDRCustomAllocatorAllocBlock(second, 1000);
    EXPECT_EQ(ZDRCustomAllocatorGroupAllocatorForSize(group, 1), nullptr);
    EXPECT_EQ(ZDRCustomAllocatorGroupAllocatorsCount(group), 2);
}
