/*
 * Checks that sets compare members by content, report whether a call changed them, and are equal
 * whatever the order of insertion.
 */
#include "Host/Base/HBSet.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBNumber.h"

#include <gtest/gtest.h>

TEST(HBSet, TellsWhetherItHasChanged)
{
    auto set = HBMutableSetCreate();
    EXPECT_TRUE(set->add("a"_hb));
    EXPECT_FALSE(set->add(HBStringCreate("a").get()));
    EXPECT_EQ(set->member(HBStringCreate("a").get()), "a"_hb);
    EXPECT_FALSE(set->add(nullptr));
    EXPECT_FALSE(set->remove("b"_hb));
    EXPECT_TRUE(set->remove("a"_hb));
    EXPECT_EQ(set->count(), 0);
}

TEST(HBSet, IsEqualInAnyOrder)
{
    // The second "a" is dropped, so both sets have two members, and the array made from the first
    // still begins with "a".
    auto first = HBSetCreateWithArray(HBArrayCreate({"a"_hb, kHBTrue, "a"_hb}).get());
    auto second = HBSetCreateWithArray(HBArrayCreate({kHBTrue, "a"_hb}).get());
    EXPECT_TRUE(HBEqual(first, second));
    EXPECT_EQ(HBHash(first), HBHash(second));
    EXPECT_EQ(HBSetCreateArray(first)->at(0), "a"_hb);
}
