#include "ZandorRuntime/Foundation/ZDRStack.h"

#include "ZandorRuntime/Foundation/ZDRBlob.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <gtest/gtest.h>

TEST(ZDRStack, FindsAgainWhatAPopLeft)
{
    auto stack = ZDRStackCreate(2, kHBTypeStackCallBacks);
    auto bottom = ZDRValueCreate(kZDRBaseTypeInt, 1), top = ZDRValueCreate(kZDRBaseTypeInt, 1);
    ZDRStackSetValue(stack, bottom);
    ZDRStackPush(stack);
    EXPECT_EQ(ZDRStackGetValue(stack), nullptr);
    ZDRStackSetValue(stack, top);
    ZDRStackSetValue(stack, top);
    EXPECT_EQ(top->retainCount(), 2u);
    ZDRStackPop(stack);
    EXPECT_EQ(ZDRStackGetValue(stack), bottom);
    ZDRStackPush(stack);
    EXPECT_EQ(*ZDRStackGetCurrentStackData(stack), top);

    ZDRStackPop(stack);
    ZDRStackReset(stack);
    EXPECT_EQ(top->retainCount(), 1u);
    ZDRStackPush(stack);
    EXPECT_EQ(ZDRStackGetValue(stack), nullptr);
}

TEST(ZDRStack, GrowsByDoublingUpToAThousandEntries)
{
    auto stack = ZDRStackCreate(64, nullptr);
    std::vector<size_t> capacities{64};
    for (int i = 0; i < 4000; i++) {
        ZDRStackPush(stack);
        if (stack->storage.size() != capacities.back())
            capacities.push_back(stack->storage.size());
        EXPECT_EQ(ZDRStackGetValue(stack), nullptr);
    }
    EXPECT_EQ(capacities, (std::vector<size_t>{64, 128, 256, 512, 1024, 2048, 3072, 4096}));
}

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
