#include "ZandorRuntime/Foundation/ZDRObjectPool.h"

#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <gtest/gtest.h>

TEST(ZDRObjectPool, HandsOutAgainWhatWasGivenBack)
{
    auto pool = ZDRObjectPoolCreate(ZDRValueGetTypeID(), 2);
    auto first = HBCast<ZDRValue>(ZDRObjectPoolNewObject(pool));
    auto second = ZDRObjectPoolNewObject(pool);
    auto third = ZDRObjectPoolNewObject(pool);
    EXPECT_TRUE(first != second && second != third && third != first);

    first->count = 5;
    ZDRObjectPoolReleaseObject(pool, second);
    ZDRObjectPoolReleaseObject(pool, first);
    ZDRObjectPoolReleaseObject(pool, first);   // no longer in use
    ZDRObjectPoolReleaseObject(pool, kHBTrue); // never was
    EXPECT_EQ(ZDRObjectPoolNewObject(pool), first);
    EXPECT_EQ(first->count, 5);
    EXPECT_EQ(ZDRObjectPoolNewObject(pool), second);

    HBWeak<HBObject> weak = first;
    ZDRObjectPoolReset(pool);
    EXPECT_EQ(weak.get(), nullptr);
    EXPECT_NE(ZDRObjectPoolNewObject(pool), nullptr);
}
