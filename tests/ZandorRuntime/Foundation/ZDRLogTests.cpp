#include "ZandorRuntime/Foundation/ZDRLog.h"

#include "TemporaryFolder.h"

#include <gtest/gtest.h>

// Each test runs in a process of its own: the switches are read only once.
class ZDRLogging : public testing::Test {
protected:
    ZDRLogging()
    {
        setenv("XDG_CONFIG_HOME", folder.path.c_str(), true);
        HBLogSetSink([this](HBLogKind, std::string_view line) { lines.emplace_back(line); });
    }
    ~ZDRLogging() override { HBLogSetSink(nullptr); }

    TemporaryFolder folder;
    std::vector<std::string> lines;
};

using Lines = std::vector<std::string>;

TEST_F(ZDRLogging, WritesWarningsWhenThePreferencesAskForThem)
{
    folder.write("vorlane.conf", "[vorlane-tests]\nZDREnableLogging=2\n");
    ZDRLogWarn("%d items", 3);
    folder.write("vorlane.conf", "[vorlane-tests]\nZDREnableLogging=false\n");
    ZDRLogWarn("%d items", 4);
    ZDRLog("debug line");
    EXPECT_EQ(lines, (Lines{"Vorlane: warning, 3 items", "Vorlane: warning, 4 items"}));
}

TEST_F(ZDRLogging, WritesErrorsAlways)
{
    ZDRLogWarn("%d items", 3);
    ZDRLogErr("%d items", 3);
    folder.write("vorlane.conf", "[vorlane-tests]\nZDREnableLogging=true\n");
    ZDRLogWarn("%d items", 4);
    EXPECT_EQ(lines, Lines{"Vorlane: error, 3 items"});
}
