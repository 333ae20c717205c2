#include "LogLines.h"
#include "TemporaryFolder.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <csignal>
#include <sys/wait.h>
#include <unistd.h>

using Lines = std::vector<std::string>;

struct FamilyCase {
    ZDRLogFamily& family;
    const char *prefix, *warningKey, *debugKey;
    friend void PrintTo(const FamilyCase& value, std::ostream* out) { *out << value.warningKey; }
};

// The switches are read only once in a process.
class ZDRLogFamiliesAlone : public testing::TestWithParam<FamilyCase> {
protected:
    ZDRLogFamiliesAlone() { setenv("XDG_CONFIG_HOME", folder.path.c_str(), true); }

    void prefer(const char* key, const char* value) const
    {
        folder.write("vorlane.conf", std::string("[vorlane-tests]\n") + key + "=" + value + "\n");
    }

    TemporaryFolder folder;
    LogLines log;
};

TEST_P(ZDRLogFamiliesAlone, WriteWarningsWhenThePreferenceSaysSoAtTheFirstOne)
{
    auto [family, prefix, warningKey, debugKey] = GetParam();
    prefer(warningKey, "2");
    family.warning("%d %@", 3, "items"_hb);
    EXPECT_EQ(log.take(), Lines{prefix + std::string("warning, 3 items")});
    prefer(warningKey, "0");
    family.warning("again");
    family.plain("line");
    EXPECT_EQ(log.take(), Lines{prefix + std::string("warning, again")});
}

TEST_P(ZDRLogFamiliesAlone, WriteOnlyErrorsWithoutPreferences)
{
    auto [family, prefix, warningKey, debugKey] = GetParam();
    family.warning("3 items");
    prefer(warningKey, "true");
    family.warning("3 items");
    EXPECT_EQ(log.take(), Lines());
    family.error("100%% of %s", "it");
    EXPECT_EQ(log.take(), Lines{prefix + std::string("error, 100% of it")});
}

TEST_P(ZDRLogFamiliesAlone, WriteDebugLinesUnderTheirOwnPreference)
{
    auto [family, prefix, warningKey, debugKey] = GetParam();
    prefer(debugKey, "true");
    family.plain("line");
    family.warning("3 items");
    EXPECT_EQ(log.take(), Lines{prefix + std::string("line")});
}

INSTANTIATE_TEST_SUITE_P(, ZDRLogFamiliesAlone,
    testing::Values(
        FamilyCase{kZDRLogFamily, "Vorlane: ", "ZDREnableLogging", "ZDREnableDebugLogging"},
        FamilyCase{
            kZDRIOLogFamily, "Vorlane IO: ", "ZDRIOEnableLogging", "ZDRIOEnableDebugLogging"}),
    [](const auto& family) { return family.index ? "IO" : "Runtime"; });

TEST(ZDRLog, AFailedAssertionIsReportedAndGoesOn)
{
    LogLines log;
    EXPECT_EQ(ZDRRaiseAssert("count > 0", "a.cpp", "run", 7, "%d nodes", 0), 0);
    EXPECT_EQ(log.take(),
        Lines{"Vorlane: error, Assertion failure (count > 0) - 0 nodes - file:a.cpp function:run"});
}

TEST(ZDRLog, ACrashReachesAPipeWhole)
{
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    std::fflush(stdout);
    pid_t child = fork();
    if (!child) {
        signal(SIGABRT, SIG_DFL);
        dup2(ends[1], STDOUT_FILENO);
        ZDRCrash("a.cpp", "run", 7, "no scene");
    }
    close(ends[1]);
    char text[200] = {};
    for (size_t length = 0; ssize_t count = read(ends[0], text + length, 199 - length);)
        length += size_t(count);
    close(ends[0]);
    int status;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGABRT);
    EXPECT_STREQ(text, "Assertion failure in run (a.cpp:7): no scene\n[Vorlane] run no scene");
}
