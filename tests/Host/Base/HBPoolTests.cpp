#include "Host/Base/HBPool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>
#include <thread>

static constexpr size_t kSizes[] = {1, 16, 40, 128, 129, 5000};

namespace {

struct Block {
    uint64_t* memory = nullptr;
    size_t size = 0;
};

} // namespace

static Block take(size_t size, uint64_t mark)
{
    auto memory = static_cast<uint64_t*>(HBAllocateBlock(std::max(size, sizeof mark)));
    *memory = mark;
    return {memory, std::max(size, sizeof mark)};
}

// Threads swap blocks through shared places and free what others have taken. A block that is handed
// out twice loses its mark.
TEST(HBPool, HandsOutNoBlockTwice)
{
    struct Place {
        std::mutex mutex;
        Block block;
        uint64_t mark = 0;
    };
    std::vector<Place> places(2000);
    std::atomic<int> lost = 0;
    auto work = [&](uint64_t thread) {
        for (uint64_t i = 0; i < 60000; i++) {
            uint64_t mark = thread << 32 | i;
            Block block = take(kSizes[i % std::size(kSizes)], mark);
            Place& place = places[(i * 7919 + thread * 31) % places.size()];
            {
                std::lock_guard lock(place.mutex);
                std::swap(place.block, block);
                std::swap(place.mark, mark);
            }
            if (!block.memory)
                continue;
            lost += *block.memory != mark;
            *block.memory = 0;
            HBFreeBlock(block.memory, block.size);
        }
    };
    for (int round = 0; round < 3; round++) { // what a thread leaves is there for the next ones
        std::vector<std::thread> threads;
        for (uint64_t thread = 1; thread <= 4; thread++)
            threads.emplace_back(work, thread);
        for (auto& thread : threads)
            thread.join();
    }
    EXPECT_EQ(lost, 0);
    for (Place& place : places)
        HBFreeBlock(place.block.memory, place.block.size);
}

TEST(HBPool, UsesTheSameMemoryAgain)
{
    std::vector<Block> blocks(100000);
    std::vector<uint64_t*> addresses[2];
    for (auto& round : addresses) {
        for (Block& block : blocks) {
            block = take(48, 1);
            round.push_back(block.memory);
        }
        for (Block& block : blocks)
            HBFreeBlock(block.memory, block.size);
        std::sort(round.begin(), round.end());
    }
    std::vector<uint64_t*> both;
    std::set_intersection(addresses[0].begin(), addresses[0].end(), addresses[1].begin(),
        addresses[1].end(), std::back_inserter(both));
#ifndef __SANITIZE_ADDRESS__ // every block is one of malloc's there
    EXPECT_GT(both.size(), blocks.size() * 9 / 10);
#endif
}

namespace {

// Is there before the thread uses any pool, and so ends after all that pools keep for the thread.
struct LastOfAThread {
    Block block;
    ~LastOfAThread()
    {
        HBFreeBlock(block.memory, block.size);
        Block another = take(80, 1);
        HBFreeBlock(another.memory, another.size);
    }
};

} // namespace

TEST(HBPool, TakesBackWhatEndingThreadsFreeLast)
{
    std::set<uint64_t*> addresses;
    for (int i = 0; i < 1000; i++) {
        std::thread([&] {
            static thread_local LastOfAThread last;
            last.block = take(80, 1);
            addresses.insert(last.block.memory);
        }).join();
    }
#ifndef __SANITIZE_ADDRESS__
    EXPECT_LT(addresses.size(), 10u);
#endif
}
