/*
 * Locks a buffer object twice and unlocks it three times: the count goes 2, 1, 0 and stays at 0.
 * One line is logged, and the buffer keeps its id.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRBufferObject.h"

#include "LogLines.h"

TEST(ZDRVRAMResource, IsNeverUnlockedMoreOftenThanLocked)
{
    LogLines log;
    auto buffer = ZDRBufferObjectCreate(7, kZDRBufferObjectTargetIndices, 64);
    ZDRVRAMResourceLock(buffer);
    ZDRVRAMResourceLock(buffer);
    EXPECT_EQ(ZDRVRAMResourceUnlock(buffer), 1u);
    EXPECT_EQ(ZDRVRAMResourceUnlock(buffer), 0u);
    EXPECT_EQ(ZDRVRAMResourceUnlock(buffer), 0u);
    EXPECT_EQ(ZDRVRAMResourceLockCount(buffer), 0u);
    EXPECT_EQ(log.take().size(), 1u);
    EXPECT_EQ(ZDRBufferObjectGetBufferID(buffer), 7u);
}
