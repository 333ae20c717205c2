/*
 * Checks that the profiler merges nested timers into a tree of named sections with call counts,
 * and that seconds are written in a fitting unit. The profiler keeps its state between calls, so
 * the test that gives it a buffer also has to take it back.
 */
#include "ZandorRuntime/Engine/ZDRProfiler.h"

#include <gtest/gtest.h>

#include <string>

static std::string sections()
{
    std::string text;
    ZDRProfilerProcessFrame(
        [](const ZDRProfilerBlock* block, uint32_t depth, void* context) {
            *static_cast<std::string*>(context) +=
                std::to_string(depth) + block->name + " " + std::to_string(block->callCount) + ";";
        },
        &text);
    return text;
}

TEST(ZDRProfiler, NestsSectionsAsTheyAreCalled)
{
    alignas(8) char buffer[4 * sizeof(ZDRProfilerBlock)]; // three beside the root
    ZDRProfilerCreate(buffer, sizeof buffer);
    ZDRProfilerEnable(true);
    ZDRProfilerStartTimer("frame");
    for (int i = 0; i < 2; i++) {
        ZDRProfilerStartTimer("cull");
        ZDRProfilerEndTimer();
    }
    ZDRProfilerStartTimer("draw");
    ZDRProfilerStartTimer("no room"); // its end must not end another one
    ZDRProfilerEndTimer();
    ZDRProfilerEndTimer();
    // This lands in the block of the two earlier calls, since name and parent are the same: 2 + 1
    // = 3.
    ZDRProfilerStartTimer("cull");
    ZDRProfilerEndTimer();
    ZDRProfilerEndTimer();
    EXPECT_EQ(sections(), "0frame 1;1cull 3;1draw 1;");
    ZDRProfilerEndFrame();
    EXPECT_EQ(sections(), "");
    ZDRProfilerEnable(false);
    // The buffer lies on the stack, so the profiler must let go of it before the test returns.
    ZDRProfilerCreate(nullptr, 0);
}

TEST(ZDRProfiler, WritesTimesInReadableUnits)
{
    const std::pair<double, const char*> cases[] = {
        {5e-7, "500.000 ns"}, {2e-5, "20.000 us"}, {0.25, "250.000 ms"}, {2, "2.000 s"}};
    for (auto [seconds, expected] : cases) {
        char text[32];
        ZDRConvertTimeToString(text, sizeof text, seconds);
        EXPECT_STREQ(text, expected);
    }
}
