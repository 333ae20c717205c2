#include "ZandorRuntime/Foundation/ZDRBlob.h"

#include <gtest/gtest.h>

TEST(ZDRBlob, GrowsOrTellsThatItCannot)
{
    ZDRBlob blob;
    ZDRBlobInitialize(&blob, 0);
    ASSERT_TRUE(ZDRBlobGrow(&blob, 10));
    EXPECT_EQ(blob.capacity, 10u);
    blob.bytes[9] = 42;
    EXPECT_FALSE(ZDRBlobGrow(&blob, UINT32_MAX - 9));
    EXPECT_FALSE(ZDRBlobGrow(&blob, uint64_t(1) << 32));
    EXPECT_EQ(blob.length, 10u);
    ASSERT_TRUE(ZDRBlobGrow(&blob, 1));
    EXPECT_EQ(blob.capacity, 20u);
    EXPECT_EQ(blob.length, 11u);
    EXPECT_EQ(blob.bytes[9], 42);
    ZDRBlobFinalize(&blob);
    ASSERT_TRUE(ZDRBlobGrow(&blob, 3)); // the old capacity has no bytes any more
    blob.bytes[2] = 1;
    ZDRBlobFinalize(&blob);
}
