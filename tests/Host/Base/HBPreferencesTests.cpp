/*
 * Writes a small vorlane.conf into a temporary configuration folder and checks which values the
 * getters give for it, by type, by domain and after the file has changed.
 */
#include "Host/Base/HBPreferences.h"

#include "TemporaryFolder.h"

#include <gtest/gtest.h>

// The configuration folder is looked up only once in a process.
class HBPreferencesAlone : public testing::Test {
protected:
    // `folder` is constructed before this body runs, so its path exists when the variable is set.
    HBPreferencesAlone() { setenv("XDG_CONFIG_HOME", folder.path.c_str(), true); }
    TemporaryFolder folder;
};

TEST_F(HBPreferencesAlone, BelongToTheApplicationOrTheFramework)
{
    folder.write("vorlane.conf",
        "[vorlane-tests]\nflag=true\ncount=4\nratio=0.5\nlevel=2\n[Vorlane]\nflag=false\n");
    EXPECT_EQ(HBPreferenceGetBoolean("flag"), true);
    EXPECT_EQ(HBPreferenceGetBoolean("flag", kHBPreferencesFrameworkDomain), false);
    EXPECT_EQ(HBPreferenceGetInteger("count"), 4);
    EXPECT_EQ(HBPreferenceGetDouble("ratio"), 0.5);

    // A value of another kind counts as missing: level=2 is an integer but no boolean, and true
    // and 0.5 are no integers.
    EXPECT_EQ(HBPreferenceGetBoolean("level"), std::nullopt);
    EXPECT_EQ(HBPreferenceGetInteger("level"), 2);
    EXPECT_EQ(HBPreferenceGetInteger("flag"), std::nullopt);
    EXPECT_EQ(HBPreferenceGetInteger("ratio"), std::nullopt);
    EXPECT_EQ(HBPreferenceGetBoolean("absent"), std::nullopt);
    EXPECT_EQ(HBPreferenceGetInteger("count", "other"), std::nullopt);
}

TEST_F(HBPreferencesAlone, AreReadAnewAtEachCall)
{
    // There is no file at all yet.
    EXPECT_EQ(HBPreferenceGetInteger("count"), std::nullopt);
    folder.write("vorlane.conf", "[vorlane-tests]\ncount=1\n");
    EXPECT_EQ(HBPreferenceGetInteger("count"), 1);
    folder.write("vorlane.conf", "[vorlane-tests]\ncount=2\n");
    EXPECT_EQ(HBPreferenceGetInteger("count"), 2);
}
