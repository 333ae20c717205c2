/*
 * Tests a packer that cuts rectangles out of one area and joins them again when they are released.
 * The free space forms a tree: a cut leaves a smaller piece beside the rectangle and a larger one
 * beyond it, and both can be cut further.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRRectanglePacker.h"

#include "LogLines.h"

#include <gtest/gtest.h>

TEST(ZDRRectanglePacker, SplitsWhatIsFreeAndMergesWhatComesBack)
{
    auto packer = ZDRRectanglePackerCreateWithSize(100, 100);
    ZDRRect first, second;
    ASSERT_TRUE(ZDRRectanglePackerGetRectWithSize(packer, &first, 60, 30));
    EXPECT_EQ(first, ZDRRectMake(0, 0, 60, 30));
    // The 100 by 100 area is cut at height 30: 40 by 30 stay beside the rectangle, and 100 by 70
    // over the full width.
    EXPECT_EQ(packer->root->smaller->rect, ZDRRectMake(60, 0, 40, 30));
    EXPECT_EQ(packer->root->larger->rect, ZDRRectMake(0, 30, 100, 70));

    ASSERT_TRUE(ZDRRectanglePackerGetRectWithSize(packer, &second, 40, 30));
    EXPECT_EQ(second, ZDRRectMake(60, 0, 40, 30));
    // One row more than the 70 that are left.
    EXPECT_FALSE(ZDRRectanglePackerGetRectWithSize(packer, &second, 100, 71));

    EXPECT_TRUE(ZDRRectanglePackerReleaseRect(packer, first));
    EXPECT_FALSE(ZDRRectanglePackerIsEmpty(packer));
    // Spelled out, so it doesn't depend on what the failed request left in the variable.
    EXPECT_TRUE(ZDRRectanglePackerReleaseRect(packer, ZDRRectMake(60, 0, 40, 30)));
    EXPECT_TRUE(ZDRRectanglePackerIsEmpty(packer));

    LogLines log;
    // What is free already can't be released again.
    EXPECT_FALSE(ZDRRectanglePackerReleaseRect(packer, first));
    EXPECT_EQ(log.take().size(), 1u);
}

TEST(ZDRRectanglePacker, HandsOutAgainWhatCameBack)
{
    auto packer = ZDRRectanglePackerCreateWithSize(100, 100);
    ZDRRect first, rest;
    ASSERT_TRUE(ZDRRectanglePackerGetRectWithSize(packer, &first, 60, 30));
    ASSERT_TRUE(ZDRRectanglePackerGetRectWithSize(packer, &rest, 40, 30));
    // Now the area is full, so what is handed out later can only come from the released rectangle.
    ASSERT_TRUE(ZDRRectanglePackerGetRectWithSize(packer, &rest, 100, 70));
    ZDRRectanglePackerReleaseRect(packer, first);
    ZDRRect again;
    ASSERT_TRUE(ZDRRectanglePackerGetRectWithSize(packer, &again, 50, 30));
    EXPECT_EQ(again, ZDRRectMake(0, 0, 50, 30));
    EXPECT_TRUE(ZDRRectanglePackerReleaseRect(packer, again));
    // A width of 60 fits only if the strip of 10 left by the cut has joined the 50 again.
    EXPECT_TRUE(ZDRRectanglePackerGetRectWithSize(packer, &again, 60, 30));
}

TEST(ZDRRectanglePacker, GetsItsPaddingBack)
{
    auto packer = ZDRRectanglePackerCreateWithSize(100, 100);
    ZDRRectanglePackerSetPadding(packer, 2, 2);
    ZDRRect rect;
    // With padding, 99 + 2 is more than the area has, but the request still succeeds. Asking for
    // all 100 afterwards shows that no strip was lost.
    ASSERT_TRUE(ZDRRectanglePackerGetRectWithSize(packer, &rect, 99, 99));
    ASSERT_TRUE(ZDRRectanglePackerReleaseRect(packer, rect));
    EXPECT_TRUE(ZDRRectanglePackerGetRectWithSize(packer, &rect, 100, 100));
}
