/*
 * Runs the hash table and a plain list through the same random operations and compares them after
 * each step. The list keeps insertion order, so it also fixes the order in which the table must be
 * walked. Further tests cover lookup by other text types and the independence of copies.
 */
#include "Host/Base/HBTable.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

// A list that is searched from the front: what the table must look like from outside.
struct SlowTable {
    std::vector<std::pair<int, int>> entries;

    auto locate(int key)
    {
        return std::find_if(
            entries.begin(), entries.end(), [&](const auto& entry) { return entry.first == key; });
    }
    void set(int key, int value)
    {
        auto at = locate(key);
        if (at == entries.end())
            entries.push_back({key, value});
        else
            at->second = value;
    }
    bool remove(int key)
    {
        auto at = locate(key);
        if (at == entries.end())
            return false;
        entries.erase(at);
        return true;
    }
};

class RandomTable : public testing::TestWithParam<int> { };

// Keys are multiples of a large power of two, as addresses in a pool are. 0 is one of them.
TEST_P(RandomTable, HoldsWhatAListWouldInItsOrder)
{
    // The fixed seed makes a failure repeatable.
    std::minstd_rand random(7);
    HBTable<int, int> table;
    SlowTable list;
    for (int i = 0; i < 20000; i++) {
        int key = int(random() % unsigned(GetParam())) << 12;
        // Every 2000 steps the odds turn from six sets in eight to two in eight, so the table
        // grows and shrinks repeatedly and is also tested when many entries have been removed.
        bool growing = i / 2000 % 2 == 0;
        if (int(random() % 8) < (growing ? 6 : 2)) {
            table.set(key, i);
            list.set(key, i);
        } else {
            ASSERT_EQ(table.remove(key), list.remove(key));
        }
        ASSERT_EQ(table.size(), list.entries.size());
        ASSERT_EQ(table.contains(key), list.locate(key) != list.entries.end());
        // Walking everything is slow, so it is done at every hundredth step.
        if (i % 100)
            continue;
        std::vector<std::pair<int, int>> entries;
        for (auto [key, value] : table) {
            entries.push_back({key, value});
            ASSERT_EQ(*table.find(key), value);
        }
        ASSERT_EQ(entries, list.entries);
    }
}

// The parameter is the number of different keys, which bounds the size of the table.
INSTANTIATE_TEST_SUITE_P(Sizes, RandomTable, testing::Values(3, 12, 40, 700));

TEST(HBTable, FindsTextsByTheirCharacters)
{
    HBTable<std::string, int> table;
    for (int i = 0; i < 20; i++)
        table[std::to_string(i)] = i;
    std::string key = "17";
    EXPECT_EQ(table.get(key.c_str()), 17);
    EXPECT_EQ(table.get(std::string_view(key)), 17);
    EXPECT_EQ(table.get("20", -1), -1);
}

TEST(HBTable, ACopyIsATableOfItsOwn)
{
    HBTable<HBRef<HBString>, int> table;
    auto text = HBStringCreate("once");
    table[text] = 1;
    auto copy = table;
    table[text] = 2;
    EXPECT_EQ(copy.get(text), 1);
    // One reference is the local variable, the others are the keys of the two tables.
    EXPECT_EQ(text->retainCount(), 3u);
}
