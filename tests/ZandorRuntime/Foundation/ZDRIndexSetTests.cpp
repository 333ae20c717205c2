#include "ZandorRuntime/Foundation/ZDRIndexSet.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

static std::string describe(const HBRef<ZDRIndexSet>& set)
{
    return HBCopyDescription(set)->utf8();
}

// The description that a set with these indexes must have, with each run of them as one range.
static std::string describe(const std::set<int64_t>& indexes)
{
    if (indexes.empty())
        return "indexSet (no index)";
    std::string text;
    int ranges = 0;
    for (auto at = indexes.begin(); at != indexes.end(); ranges++) {
        int64_t first = *at, last = first;
        while (++at != indexes.end() && *at == last + 1)
            last++;
        text += (ranges ? " " : "") + std::to_string(first);
        text += last > first ? "-" + std::to_string(last) : "";
    }
    return "indexSet [number of indexes: " + std::to_string(indexes.size()) + " (in "
        + std::to_string(ranges) + " ranges), indexes: (" + text + ")]";
}

TEST(ZDRIndexSet, DescribesItsRanges)
{
    auto set = ZDRIndexSetCreateWithIndexesInRange(1, 3);
    ZDRIndexSetAddIndexesInRange(set, 7, 2);
    EXPECT_EQ(describe(set), "indexSet [number of indexes: 5 (in 2 ranges), indexes: (1-3 7-8)]");
}

TEST(ZDRIndexSet, BehavesLikeAnOrderedSet)
{
    std::mt19937 random(7);
    auto below = [&](int64_t end) { return int64_t(random() % uint64_t(end)); };
    auto set = ZDRIndexSetCreate();
    std::set<int64_t> expected;
    for (int step = 0; step < 10000; step++) {
        int64_t start = below(300), length = below(12), probe = below(310);
        bool adds = random() % 2;
        (adds ? ZDRIndexSetAddIndexesInRange : ZDRIndexSetRemoveIndexesInRange)(set, start, length);
        for (int64_t index = start; index < start + length; index++) {
            if (adds)
                expected.insert(index);
            else
                expected.erase(index);
        }

        auto at = [&](auto place) { return place == expected.end() ? kHBNotFound : *place; };
        auto before = [&](auto place) {
            return place == expected.begin() ? kHBNotFound : *--place;
        };
        ASSERT_EQ(describe(set), describe(expected)) << "step " << step;
        ASSERT_EQ(ZDRIndexSetGetCount(set), int64_t(expected.size()));
        ASSERT_EQ(ZDRIndexSetGetFirstIndex(set), at(expected.begin()));
        ASSERT_EQ(ZDRIndexSetGetLastIndex(set), before(expected.end()));
        ASSERT_EQ(ZDRIndexSetContainsIndex(set, probe), expected.contains(probe));
        ASSERT_EQ(ZDRIndexSetGetIndexGreaterThanIndex(set, probe), at(expected.upper_bound(probe)));
        ASSERT_EQ(ZDRIndexSetGetIndexGreaterOrEqualThanIndex(set, probe),
            at(expected.lower_bound(probe)));
        ASSERT_EQ(
            ZDRIndexSetGetIndexLessThanIndex(set, probe), before(expected.lower_bound(probe)));
        ASSERT_EQ(ZDRIndexSetGetIndexLessOrEqualThanIndex(set, probe),
            before(expected.upper_bound(probe)));
    }
}

TEST(ZDRIndexSet, KeepsToTheIndexesThereAre)
{
    constexpr int64_t kLast = std::numeric_limits<int64_t>::max();
    auto set = ZDRIndexSetCreateWithIndexesInRange(kLast - 2, 10);
    EXPECT_EQ(ZDRIndexSetGetLastIndex(set), kLast - 1);
    EXPECT_EQ(ZDRIndexSetGetIndexGreaterThanIndex(set, kLast), kHBNotFound);
    ZDRIndexSetRemoveIndexesInRange(set, kLast - 1, kLast);
    EXPECT_EQ(ZDRIndexSetGetCount(set), 1);

    ZDRIndexSetAddIndexesInRange(set, 5, -3);
    EXPECT_EQ(ZDRIndexSetGetCount(set), 1);
    EXPECT_FALSE(ZDRIndexSetContainsIndex(ZDRIndexSetCreate().get(), kHBNotFound));
}

TEST(ZDRIndexSet, ListsItsIndexesInPortions)
{
    auto set = ZDRIndexSetCreateWithIndexesInRange(3, 5);
    ZDRIndexSetAddIndex(set, 12);
    HBRange range{4, 10};
    int64_t buffer[4] = {};
    EXPECT_EQ(ZDRIndexSetGetIndexes(set, buffer, 2, &range), 2);
    EXPECT_EQ(std::vector(buffer, buffer + 2), (std::vector<int64_t>{4, 5}));
    EXPECT_EQ(range, (HBRange{6, 8}));
    EXPECT_EQ(ZDRIndexSetGetIndexes(set, buffer, 4, &range), 3);
    EXPECT_EQ(std::vector(buffer, buffer + 3), (std::vector<int64_t>{6, 7, 12}));
    EXPECT_EQ(ZDRIndexSetGetIndexes(set, buffer, 4, &range), 0);
}

TEST(ZDRIndexSet, CombinesSets)
{
    auto a = ZDRIndexSetCreateWithIndexesInRange(0, 10);
    auto b = ZDRIndexSetCreateWithIndexesInRange(5, 10);
    ZDRIndexSetRemoveIndex(b, 7);
    EXPECT_EQ(describe(ZDRIndexSetCreateUnionOfIndexSets(a, b)),
        "indexSet [number of indexes: 15 (in 1 ranges), indexes: (0-14)]");
    EXPECT_EQ(describe(ZDRIndexSetCreateIntersectionOfIndexSets(a, b)),
        "indexSet [number of indexes: 4 (in 2 ranges), indexes: (5-6 8-9)]");

    auto copy = ZDRIndexSetCreateWithIndexSet(b);
    EXPECT_TRUE(ZDRIndexSetIsEqualToIndexSet(copy, b));
    ZDRIndexSetRemoveIndexes(copy, a);
    EXPECT_EQ(describe(copy), "indexSet [number of indexes: 5 (in 1 ranges), indexes: (10-14)]");
    EXPECT_FALSE(ZDRIndexSetIsEqualToIndexSet(copy, b));
    ZDRIndexSetRemoveIndexes(copy, copy);
    EXPECT_EQ(describe(copy), "indexSet (no index)");
    ZDRIndexSetAddIndexes(copy, b);
    EXPECT_TRUE(ZDRIndexSetIsEqualToIndexSet(copy, b));
}
