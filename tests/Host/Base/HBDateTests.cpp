/*
 * Checks dates as seconds from the start of 2001, their conversion from and to calendars, and
 * their text. The test of local time changes the time zone of the whole process and takes its
 * setting away again at the end.
 */
#include "Host/Base/HBDate.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <ctime>

TEST(HBDate, CountsSecondsOfTheGregorianCalendar)
{
    struct Case {
        HBCalendar utc;
        double seconds;
        const char* text;
    };
    // In the case that carries over, month 14 of 2000 is February 2001, day 0 is 31 January and
    // hour 24 is the start of 1 February, 31 days after the zero point. Fractions of a second
    // count in the number but are cut from the text.
    const Case cases[] = {
        {{2001, 1, 1, 0, 0, 0}, 0, "2001-01-01T00:00:00Z"},
        {{1970, 1, 1, 0, 0, 0}, -978307200, "1970-01-01T00:00:00Z"},
        {{2004, 2, 29, 12, 30, 15.75}, 99750615.75, "2004-02-29T12:30:15Z"},
        {{2000, 14, 0, 24, 0, 0}, 31 * 86400, "2001-02-01T00:00:00Z"}, // carried over
        {{1, 1, 1, 0, 0, 0}, -63113904000, "0001-01-01T00:00:00Z"},
    };
    for (const Case& expected : cases) {
        auto date = HBDateCreateWithCalendar(expected.utc);
        EXPECT_EQ(date->seconds, expected.seconds) << expected.text;
        EXPECT_EQ(HBDateCopyText(date)->text(), expected.text);
    }
}

TEST(HBDate, AnyValueHasAText)
{
    // The text stops at the years 1 and 9999, however far away the value is.
    EXPECT_EQ(HBDateCopyText(HBDateCreate(1e300).get())->text(), "9999-12-31T23:59:59Z");
    EXPECT_EQ(HBDateCopyText(HBDateCreate(-HUGE_VAL).get())->text(), "0001-01-01T00:00:00Z");
    EXPECT_FALSE(HBDateCopyText(HBDateCreate(NAN).get())->isEmpty());
}

TEST(HBDate, KnowsTheLocalCalendar)
{
    setenv("TZ", "XST-5:30", 1); // 5.5 hours east
    tzset();
    // This is 23:00:00.25 on 1 January in UTC; 5:30 more gives 4:30 on the 2nd.
    HBCalendar local = HBDateGetLocalCalendar(HBDateCreate(86400 - 3600 + 0.25).get());
    EXPECT_EQ(local.day, 2);
    EXPECT_EQ(local.hour, 4);
    EXPECT_EQ(local.minute, 30);
    EXPECT_EQ(local.second, 0.25);
    unsetenv("TZ");
    tzset();
}

TEST(HBDate, NowIsNow)
{
    // time() drops the fraction and can be almost a second early, so the upper bound below adds a
    // second, and a little for the lag.
    double before = double(time(nullptr)) - kHBSecondsFrom1970To2001;
    auto now = HBDateCreateNow();
    EXPECT_GE(now->seconds, before);
    // That clock lags behind by up to a tick.
    EXPECT_LE(now->seconds, double(time(nullptr)) - kHBSecondsFrom1970To2001 + 1.1);
    EXPECT_TRUE(HBEqual(now, HBDateCreate(now->seconds).get()));
}
