// time.h - what time it is for this thread, and the program's calendar.
//
// While event loops run, a thread's clock stands still during one dispatch: all code of a frame sees
// the same time, and a recorded session replays with the times it had. Threads without a clock of
// their own, and the program before and after the loops, see the operating system's.
//
// Millisecond counters wrap: compare them with TimeIsBefore, never with <. Real time counts units of
// 100 ns since 1601-01-01 UTC; the game's calendar counts from 2001-01-01.
#pragma once
#include "host/types.h"

constexpr u64 TIME_UNITS_PER_MS = 10000;
constexpr u64 TIME_UNITS_PER_SECOND = 10000000;
constexpr u64 TIME_EPOCH = 0x01C07385C89DC000;  // 2001-01-01 as real time

struct TimeContext {
    u64 realTime = 0;  // 0: not started
    u32 ms = 0;
};

inline bool TimeIsBefore(u32 a, u32 b) { return static_cast<i32>(a - b) < 0; }

u32 TimeGetMs();
u32 TimeGetOsMs();
u64 TimeGetRealTime();
u64 TimeGetSeconds();  // since 2001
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
TimeUnitCount TimeToUnitCount(u32 seconds);  // the largest unit that fits, whole ones of it

// For the event system: the clock of the calling thread's event loop.
void TimeStartContext(u64 realTime, u32 ms);
u32 TimeAdvance(u32 ms);     // gives the new counter
void TimeUseContextClock();  // the first event loop exists
void TimeUseOsClock();       // the last one is gone
