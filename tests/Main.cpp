// All tests run in a few processes (see CMakeLists.txt). A process names the test that ends it.

#include "TemporaryFolder.h"

#include <csignal>
#include <cstdio>
#include <cstring>
#include <dlfcn.h>
#include <unistd.h>

static constexpr unsigned kSecondsForATest = 300;

static char runningTest[300];

static void nameRunningTest(int signal)
{
    static constexpr char kReason[] = "\n[ STOPPED  ] ";
    (void)!write(STDERR_FILENO, kReason, sizeof kReason - 1);
    (void)!write(STDERR_FILENO, runningTest, strlen(runningTest));
    (void)!write(STDERR_FILENO, "\n", 1);
    raise(signal); // this time with its usual effect
}

// Sanitizers have handlers of their own, which say more.
static void nameTestThatEnds(std::initializer_list<int> signals)
{
    for (int signal : signals) {
        struct sigaction action;
        if (sigaction(signal, nullptr, &action) || action.sa_handler != SIG_DFL)
            continue;
        action.sa_handler = nameRunningTest;
        action.sa_flags = int(SA_RESETHAND);
        sigaction(signal, &action, nullptr);
    }
}

namespace {

class TestWatch : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo& test) override
    {
        std::snprintf(
            runningTest, sizeof runningTest, "%s.%s", test.test_suite_name(), test.name());
        alarm(kSecondsForATest);
    }
    void OnTestEnd(const testing::TestInfo&) override
    {
        alarm(0);
        std::strcpy(runningTest, "after the last test");
    }
    // GoogleTest's own list is missing when it is told to be brief.
    void OnTestProgramEnd(const testing::UnitTest& program) override
    {
        if (!GTEST_FLAG_GET(brief))
            return;
        for (int i = 0; i < program.total_test_suite_count(); i++) {
            const testing::TestSuite& suite = *program.GetTestSuite(i);
            for (int j = 0; j < suite.total_test_count(); j++) {
                const testing::TestInfo& test = *suite.GetTestInfo(j);
                if (test.should_run() && test.result()->Failed())
                    std::printf("[  FAILED  ] %s.%s\n", suite.name(), test.name());
            }
        }
    }
};

} // namespace

#ifdef __SANITIZE_ADDRESS__
// GTK unloads drivers that it has tried. What they keep would have no owner then, and be a leak.
int dlclose(void*) noexcept
{
    return 0;
}
#endif

int main(int argumentCount, char** arguments)
{
    testing::InitGoogleTest(&argumentCount, arguments);
    // Mesa 22.3's software driver can free a fence that one of its threads still signals, and
    // damage the heap. Without these threads it can't.
    setenv("LP_NUM_THREADS", "0", false);
    nameTestThatEnds({SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGALRM});
    testing::UnitTest::GetInstance()->listeners().Append(new TestWatch);

    // Preferences are read once, so all tests get the library's warnings. None writes on the
    // desktop of whoever runs them.
    TemporaryFolder preferences;
    preferences.write(
        "vorlane.conf", "[vorlane-tests]\nZDREnableLogging=true\nZDRIOEnableLogging=true\n");
    preferences.write("user-dirs.dirs", "XDG_DESKTOP_DIR=\"" + (preferences / "desktop") + "\"\n");
    setenv("XDG_CONFIG_HOME", preferences.path.c_str(), true);
    return RUN_ALL_TESTS();
}
