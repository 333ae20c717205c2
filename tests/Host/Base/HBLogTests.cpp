/*
 * Follows log and console lines to where they end up: in a sink function if one is set, otherwise
 * on standard error. The sink is shared by the whole process, so it's taken off again before the
 * fallback is checked. A second test writes from several threads at once.
 */
#include "Host/Base/HBLog.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

TEST(HBLog, ASinkGetsWhatElseGoesToStandardError)
{
    std::vector<std::pair<HBLogKind, std::string>> lines;
    HBLogSetSink([&](HBLogKind kind, std::string_view line) { lines.emplace_back(kind, line); });
    testing::internal::CaptureStderr();
    // The line is text and not a format, so "%s" must come out unchanged.
    HBLogLine("100%s");
    HBConsoleLine("plain");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    EXPECT_EQ(lines,
        (std::vector<std::pair<HBLogKind, std::string>>{
            {HBLogKind::Log, "100%s"}, {HBLogKind::Console, "plain"}}));

    HBLogSetSink(nullptr);
    testing::internal::CaptureStderr();
    HBLogLine("100%s");
    HBConsoleLine("plain");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "100%s\nplain\n");
}

TEST(HBLog, LinesOfSeveralThreadsDoNotMix)
{
    constexpr int kThreads = 4, kLines = 200;
    testing::internal::CaptureStderr();
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; i++) {
        threads.emplace_back([i] {
            for (int line = 0; line < kLines; line++)
                HBConsoleLine(std::string(500, char('a' + i)));
        });
    }
    for (auto& thread : threads)
        thread.join();
    std::string output = testing::internal::GetCapturedStderr();
    // Each line has 500 letters and a newline: 4 * 200 * 501 = 400,800 bytes.
    ASSERT_EQ(output.size(), size_t(kThreads * kLines * 501));
    // A line broken up by another thread would mix letters within a block or shift its newline.
    for (size_t start = 0; start < output.size(); start += 501)
        ASSERT_EQ(output.substr(start, 501), std::string(500, output[start]) + "\n");
}
