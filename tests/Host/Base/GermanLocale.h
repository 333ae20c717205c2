#pragma once

#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>
#include <filesystem>

// Makes the process write 0,5 for a half. Compiled on the spot: a machine need not have it, and
// then setlocale would change nothing.
class GermanLocale {
public:
    GermanLocale()
    {
        EXPECT_TRUE(mkdtemp(folder.data()));
        std::string compile = "localedef -i de_DE -f UTF-8 " + folder + "/de_DE.UTF-8";
        EXPECT_EQ(std::system(compile.c_str()), 0);
        setenv("LOCPATH", folder.c_str(), 1);
        EXPECT_TRUE(setlocale(LC_ALL, "de_DE.UTF-8"));
        EXPECT_STREQ(localeconv()->decimal_point, ",");
    }
    ~GermanLocale()
    {
        setlocale(LC_ALL, "C");
        unsetenv("LOCPATH");
        std::filesystem::remove_all(folder);
    }
    GermanLocale(const GermanLocale&) = delete;
    GermanLocale& operator=(const GermanLocale&) = delete;

private:
    std::string folder = testing::TempDir() + "locale-XXXXXX";
};
