// exetime.h - the clocks used by all modules.
//
// ExeTimeGetMs is a millisecond counter that wraps around. It starts shortly before its signed or unsigned wrap, so
// that incorrect comparisons fail within a minute in tests, and not after weeks of uptime. Compare two times only
// with ExeTimeDiff.
//
// ExePreciseClock has the resolution of the performance counter. It never runs backwards, and follows the millisecond
// clock if both disagree, for instance after the computer was suspended. Not thread-safe.
//
// Tests can replace the time source of all clocks with ExeTimeSetSource.
#pragma once
#include "host/types.h"

u32 ExeTimeGetMs();
u64 ExeTimeGetUtc();  // 100 ns units since 1601-01-01

constexpr i32 ExeTimeDiff(u32 later, u32 earlier) { return static_cast<i32>(later - earlier); }

struct ExePreciseClock {
    u64 frequency;
    u64 baseCounter;
    u32 baseMs;
    u32 lastMs;
};

void ExePreciseClockInit(ExePreciseClock * clock);
u32 ExePreciseClockRead(ExePreciseClock * clock);

struct ExeTimeSource {
    u32 (*ms)();
    u64 (*utc)();
    u64 (*counter)();
    u64 counterFrequency;
};

// Null restores the host's clocks. Also restarts the millisecond counter shortly before a wrap.
void ExeTimeSetSource(const ExeTimeSource * source);
