#include "ZandorRuntime/Engine/ResourceManager/ZDRBufferObject.h"

#include <gtest/gtest.h>

TEST(ZDRVRAMResource, IsNeverUnlockedMoreOftenThanLocked)
{
    auto buffer = ZDRBufferObjectCreate(7, kZDRBufferObjectTargetIndices, 64);
    ZDRVRAMResourceLock(buffer);
    ZDRVRAMResourceLock(buffer);
    EXPECT_EQ(ZDRVRAMResourceUnlock(buffer), 1u);
    EXPECT_EQ(ZDRVRAMResourceUnlock(buffer), 0u);
    EXPECT_EQ(ZDRVRAMResourceUnlock(buffer), 0u);
    EXPECT_EQ(ZDRVRAMResourceLockCount(buffer), 0u);
    EXPECT_EQ(ZDRBufferObjectGetBufferID(buffer), 7u);
}
