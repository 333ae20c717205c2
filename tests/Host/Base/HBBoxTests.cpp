/*
 * Checks that a box or a callable gives its content back only when asked for exactly the type it
 * was made with, and null otherwise.
 */
#include "Host/Base/HBBox.h"

#include <gtest/gtest.h>

#include <array>

TEST(HBBox, GivesBackOnlyTheTypeItHolds)
{
    using Vector = std::array<double, 3>;
    auto box = HBBoxCreate(Vector{1, 2, 3});
    ASSERT_TRUE(HBBoxGet<Vector>(box));
    EXPECT_EQ(*HBBoxGet<Vector>(box), (Vector{1, 2, 3}));
    EXPECT_EQ((HBBoxGet<std::array<double, 4>>(box)), nullptr);
    EXPECT_EQ(HBBoxGet<int>(nullptr), nullptr);

    // A box that holds a null pointer is not an empty one: the getter answers with the address of
    // the held null.
    auto pointer = HBBoxCreate<void*>(nullptr);
    ASSERT_TRUE(HBBoxGet<void*>(pointer));
    EXPECT_EQ(*HBBoxGet<void*>(pointer), nullptr);
}

TEST(HBBox, IsEqualByTypeAndValue)
{
    auto one = HBBoxCreate(1);
    EXPECT_TRUE(HBEqual(one, HBBoxCreate(1).get()));
    EXPECT_EQ(HBHash(one), HBHash(HBBoxCreate(1).get()));
    EXPECT_FALSE(HBEqual(one, HBBoxCreate(2).get()));
    // The same number as a long is another type, so the boxes differ.
    EXPECT_FALSE(HBEqual(one, HBBoxCreate(1L).get()));
}

TEST(HBCallable, IsCalledOnlyWithItsSignature)
{
    int offset = 10;
    auto callable = HBCallableCreate<int(int)>([offset](int value) { return value + offset; });
    ASSERT_TRUE(HBCallableGet<int(int)>(callable));
    EXPECT_EQ((*HBCallableGet<int(int)>(callable))(5), 15);
    // The parameter matches and only the result differs, which is enough for a refusal.
    EXPECT_EQ(HBCallableGet<void(int)>(callable), nullptr);
    EXPECT_EQ(HBCallableGet<int(int)>(HBBoxCreate(1).get()), nullptr);
}
