// ostime.h - calendar dates, the performance counter, and the user's time format.
//
// Real time is in units of 100 ns since 1601-01-01 UTC (see base/rtl/time.h).
#pragma once
#include "host/types.h"

struct TimeDesc {
    i32 year;
    i32 month;      // 1 to 12
    i32 day;        // 1 to 31
    i32 dayOfWeek;  // 0: Sunday
    i32 hour;
    i32 minute;
    i32 second;
};

void TimeToDesc(u64 time, TimeDesc * desc);       // in UTC; all fields are 0 if the time is out of range
void TimeToLocalDesc(u64 time, TimeDesc * desc);  // in the user's time zone
u64 DescToTime(const TimeDesc & desc);            // 0: invalid date; ignores dayOfWeek
u64 TimeFromDayMinute(u32 stamp);  // stamp: low 16 bits days since 1900, high 16 bits minutes of that day

u64 OsPerfCounter();  // monotonic, with a higher resolution than the millisecond clock
u64 OsPerfCounterToUs(u64 count);
u32 OsPerfCounterToMs(u64 count);

constexpr u32 TIME_FORMAT_24_HOURS = 1;
constexpr u32 TIME_FORMAT_AM_PM = 2;
constexpr u32 TIME_FORMAT_LEADING_ZERO = 4;  // two-digit hours: 07:30
u32 OsGetTimeFormatFlags();
