#pragma once

#include "TemporaryFolder.h"

#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>

// Makes the process write 0,5 for a half. Compiled on the spot: a machine need not have it, and
// then setlocale would change nothing.
class GermanLocale {
public:
    GermanLocale()
    {
        std::string compile = "localedef -i de_DE -f UTF-8 " + folder / "de_DE.UTF-8";
        EXPECT_EQ(std::system(compile.c_str()), 0);
        setenv("LOCPATH", folder.path.c_str(), 1);
        EXPECT_TRUE(setlocale(LC_ALL, "de_DE.UTF-8"));
        EXPECT_STREQ(localeconv()->decimal_point, ",");
    }
    ~GermanLocale()
    {
        setlocale(LC_ALL, "C");
        unsetenv("LOCPATH");
    }
    GermanLocale(const GermanLocale&) = delete;
    GermanLocale& operator=(const GermanLocale&) = delete;

private:
    TemporaryFolder folder;
};
