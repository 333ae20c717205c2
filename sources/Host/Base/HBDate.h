#pragma once

#include "Host/Base/HBString.h"

extern HBClass kHBDateClass;

// Seconds since 2001-01-01T00:00:00Z, the value that property lists store.
struct HBDate : HBObject {
    static constexpr HBClass& kClass = kHBDateClass;
    const double seconds;

protected:
    explicit HBDate(double seconds)
        : seconds(seconds)
    {
    }
};

struct HBCalendar {
    int year = 2001, month = 1, day = 1, hour = 0, minute = 0;
    double second = 0;
};

inline constexpr double kHBSecondsFrom1970To2001 = 978307200;

HBRef<HBDate> HBDateCreate(double secondsSince2001);
HBRef<HBDate> HBDateCreateNow();
HBRef<HBDate> HBDateCreateWithCalendar(const HBCalendar& utc);
HBCalendar HBDateGetLocalCalendar(const HBDate* date);
HBRef<HBString> HBDateCopyText(const HBDate* date); // yyyy-MM-ddTHH:mm:ssZ
