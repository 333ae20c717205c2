#include "Host/Base/HBDate.h"

#include "Host/Base/HBTable.h"

#include <algorithm>
#include <bit>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <ctime>

static bool equalDates(const HBObject* a, const HBObject* b)
{
    return static_cast<const HBDate*>(a)->seconds == static_cast<const HBDate*>(b)->seconds;
}

static size_t hashDate(const HBObject* date)
{
    // Adding 0 makes one zero of the two.
    return HBByValue::mix(std::bit_cast<uint64_t>(static_cast<const HBDate*>(date)->seconds + 0.0));
}

static HBRef<HBString> describeDate(const HBObject* date)
{
    return HBDateCopyText(static_cast<const HBDate*>(date));
}

constinit HBClass kHBDateClass{
    .name = "HBDate",
    .equal = equalDates,
    .hash = hashDate,
    .copyDescription = describeDate,
};

HBRef<HBDate> HBDateCreate(double secondsSince2001)
{
    return HBCreate<HBDate>(secondsSince2001);
}

HBRef<HBDate> HBDateCreateNow()
{
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return HBDateCreate(double(now.tv_sec) - kHBSecondsFrom1970To2001 + double(now.tv_nsec) * 1e-9);
}

HBRef<HBDate> HBDateCreateWithCalendar(const HBCalendar& utc)
{
    using namespace std::chrono;
    // Fields outside their range carry over, as in a calendar calculation.
    auto month = year(utc.year) / January + months(utc.month - 1);
    double days = double(sys_days(month / 1).time_since_epoch().count()) + utc.day - 1;
    return HBDateCreate(days * 86400 - kHBSecondsFrom1970To2001 + utc.hour * 3600.0
        + utc.minute * 60.0 + utc.second);
}

// Whole seconds since 1970, held within the years 1 to 9999: a date from a file can be any double.
static time_t wholeSeconds(const HBDate* date)
{
    double seconds = std::floor(date->seconds + kHBSecondsFrom1970To2001);
    return std::isnan(seconds) ? 0 : time_t(std::clamp(seconds, -62135596800.0, 253402300799.0));
}

HBCalendar HBDateGetLocalCalendar(const HBDate* date)
{
    time_t seconds = wholeSeconds(date);
    tm local{};
    localtime_r(&seconds, &local);
    double fraction = date->seconds - std::floor(date->seconds);
    return {local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min,
        local.tm_sec + (std::isfinite(fraction) ? fraction : 0)};
}

HBRef<HBString> HBDateCopyText(const HBDate* date)
{
    time_t seconds = wholeSeconds(date);
    tm utc{};
    gmtime_r(&seconds, &utc);
    char text[96];
    std::snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02dZ", utc.tm_year + 1900,
        utc.tm_mon + 1, utc.tm_mday, utc.tm_hour, utc.tm_min, utc.tm_sec);
    return HBStringCreate(text);
}
