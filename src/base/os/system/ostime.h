// ostime.h - calendar dates, the fine counter, and how the user writes the time.
//
// Real time counts units of 100 ns since 1601-01-01 UTC, as everywhere (base/rtl/time.h).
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

void TimeToDesc(u64 time, TimeDesc * desc);       // UTC; all zero for a time that no calendar reaches
void TimeToLocalDesc(u64 time, TimeDesc * desc);  // by the user's clock
u64 DescToTime(const TimeDesc & desc);            // 0 when there is no such date; ignores the day of week
u64 TimeFromDayMinute(u32 stamp);                 // low half: days since 1900; high half: minutes of that day

u64 OsPerfCounter();  // for measuring: steady, and finer than the millisecond clock
u64 OsPerfCounterToUs(u64 count);
u32 OsPerfCounterToMs(u64 count);

constexpr u32 TIME_FORMAT_24_HOURS = 1;
constexpr u32 TIME_FORMAT_AM_PM = 2;         // AM and PM
constexpr u32 TIME_FORMAT_LEADING_ZERO = 4;  // 07:30
u32 OsGetTimeFormatFlags();
