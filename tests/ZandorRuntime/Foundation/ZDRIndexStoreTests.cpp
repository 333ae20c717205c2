#include "ZandorRuntime/Foundation/ZDRIndexStore.h"

#include "LogLines.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

TEST(ZDRIndexStore, GivesTheLowestFreeIndexUntilItIsFull)
{
    LogLines log;
    auto store = ZDRIndexStoreCreateWithCapacity(3);
    for (uintptr_t key : {0, 1, 2})
        EXPECT_EQ(ZDRIndexStoreAddIndexForKey(store, key), int64_t(key));
    EXPECT_EQ(ZDRIndexStoreAddIndexForKey(store, 3), kHBNotFound);
    EXPECT_EQ(log.take(),
        std::vector<std::string>{
            "Vorlane: error, indexstore::_getNextFreeIndex - no more free index"});

    ZDRIndexStoreRemoveIndexForKey(store, 1);
    ZDRIndexStoreRemoveIndexForKey(store, 77);
    EXPECT_EQ(ZDRIndexStoreAddIndexForKey(store, 3), kHBNotFound); // keeps what it got
    EXPECT_EQ(ZDRIndexStoreGetOrderedIndexForKey(store, 3), kHBNotFound);
    EXPECT_EQ(ZDRIndexStoreAddIndexForKey(store, 4), 1);
    EXPECT_EQ(ZDRIndexStoreGetCount(store), 4);

    // Freeing the key without an index frees none.
    ZDRIndexStoreRemoveIndexForKey(store, 3);
    ZDRIndexStoreRemoveIndexForKey(store, 3);
    EXPECT_EQ(ZDRIndexStoreGetCount(store), 3);
    EXPECT_EQ(ZDRIndexStoreAddIndexForKey(store, 5), kHBNotFound);
}

TEST(ZDRIndexStore, CountsTheUsesOfAKey)
{
    auto store = ZDRIndexStoreCreateWithCapacity(INT32_MAX);
    EXPECT_TRUE(ZDRIndexStoreAddIndexForKeyCheckingIfPresent(store, 10));
    EXPECT_FALSE(ZDRIndexStoreAddIndexForKeyCheckingIfPresent(store, 10));
    ZDRIndexStoreRemoveIndexForKey(store, 10);
    EXPECT_EQ(ZDRIndexStoreGetIndexForKey(store, 10), 0);
    ZDRIndexStoreRemoveIndexForKey(store, 10);
    EXPECT_EQ(ZDRIndexStoreGetIndexForKey(store, 10), kHBNotFound);
    EXPECT_EQ(ZDRIndexStoreAddIndexForKey(store, 20), 0);
}

TEST(ZDRIndexStore, TheMaximumIndexFollowsRemovalsDown)
{
    auto store = ZDRIndexStoreCreateWithCapacity(3);
    for (uintptr_t key : {10, 11, 12})
        ZDRIndexStoreAddIndexForKey(store, key);
    ZDRIndexStoreRemoveIndexForKey(store, 11);
    EXPECT_EQ(ZDRIndexStoreGetMaxIndex(store), 2);
    ZDRIndexStoreRemoveIndexForKey(store, 12);
    EXPECT_EQ(ZDRIndexStoreGetMaxIndex(store), 0);
    ZDRIndexStoreAddIndexForKey(store, 13);
    EXPECT_EQ(ZDRIndexStoreGetMaxIndex(store), 1);
    ZDRIndexStoreRemoveAllIndexes(store);
    EXPECT_EQ(ZDRIndexStoreGetMaxIndex(store), 0);
    EXPECT_EQ(ZDRIndexStoreAddIndexForKey(store, 14), 0);
}

TEST(ZDRIndexStore, RanksNegativePrioritiesFirst)
{
    auto store = ZDRIndexStoreCreateWithCapacity(INT32_MAX);
    const uintptr_t keys[] = {30, 0, uint32_t(-1), 10};
    const int64_t ranks[] = {3, 1, 0, 2};
    for (uintptr_t key : keys)
        ZDRIndexStoreAddIndexForKey(store, key);
    for (int i = 0; i < 4; i++)
        EXPECT_EQ(ZDRIndexStoreGetOrderedIndexForKey(store, keys[i]), ranks[i]);
    ZDRIndexStoreRemoveIndexForKey(store, 0);
    EXPECT_EQ(ZDRIndexStoreGetOrderedIndexForKey(store, 30), 2);
}

TEST(ZDRIndexStore, RanksAnyKeysWithoutGaps)
{
    std::mt19937_64 random(3);
    auto store = ZDRIndexStoreCreateWithCapacity(INT32_MAX);
    std::vector<uintptr_t> keys(100000);
    for (uintptr_t& key : keys)
        ZDRIndexStoreAddIndexForKey(store, key = random());
    std::vector<int64_t> ranks;
    for (uintptr_t key : keys)
        ranks.push_back(ZDRIndexStoreGetOrderedIndexForKey(store, key));
    std::ranges::sort(ranks);
    for (size_t i = 0; i < ranks.size(); i++)
        ASSERT_EQ(ranks[i], int64_t(i));
}
