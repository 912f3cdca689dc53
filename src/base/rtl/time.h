// time.h - the thread's clock, and the game's calendar.
//
// A thread that runs an event loop has its own clock, which advances only between dispatches: all code of one frame
// sees the same time, and a recorded session can be replayed with its original times. Other threads use the operating
// system's clock, and so does everything before the first event loop and after the last one.
//
// Millisecond counters wrap around: compare them with TimeIsBefore, never with <. Real time is in units of 100 ns
// since 1601-01-01 UTC; the game's calendar begins on 2001-01-01.
#pragma once
#include "host/types.h"

constexpr u64 TIME_UNITS_PER_MS = 10000;
constexpr u64 TIME_UNITS_PER_SECOND = 10000000;
constexpr u64 TIME_EPOCH = 0x01C07385C89DC000;  // 2001-01-01 in real time

struct TimeContext {
    u64 realTime = 0;  // 0: not started
    u32 ms = 0;
};

inline bool TimeIsBefore(u32 a, u32 b) { return static_cast<i32>(a - b) < 0; }

u32 TimeGetMs();
u32 TimeGetOsMs();
u64 TimeGetRealTime();
u64 TimeGetSeconds();  // since 2001-01-01
u32 TimeGetMinutes();
u64 TimeSecondsToRealTime(u64 seconds);
u64 TimeRealTimeToSeconds(u64 realTime);

enum TimeUnit : u32 {
    TIME_SECOND,
    TIME_MINUTE,
    TIME_HOUR,
    TIME_DAY,
    TIME_WEEK,
    TIME_MONTH,
    TIME_YEAR,
};
struct TimeUnitCount {
    TimeUnit unit;
    u32 count;
};
// In the largest unit that is not longer than `seconds`, rounded down.
TimeUnitCount TimeToUnitCount(u32 seconds);

// For the event system: control the calling thread's clock.
void TimeStartContext(u64 realTime, u32 ms);
u32 TimeAdvance(u32 ms);     // returns the new millisecond counter
void TimeUseContextClock();  // call when the first event loop starts
void TimeUseOsClock();       // call when the last event loop has ended
