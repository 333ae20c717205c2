#include "ZandorRuntime/Foundation/ZDRStack.h"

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
