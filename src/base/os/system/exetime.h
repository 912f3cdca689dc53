// exetime.h - the clocks that everybody reads.
//
// ExeTimeGetMs counts milliseconds and wraps. It starts just below one of its two wraps, the signed
// or the unsigned one, so that code which compares times by magnitude fails within the first minute
// of the first run, not after weeks at a player's. Compare two readings by ExeTimeDiff alone.
//
// ExePreciseClock is for one thread: it follows the finer performance counter, never runs backwards,
// and jumps with the millisecond clock when the two disagree (a machine that slept).
//
// A test puts its own clock below all of them with ExeTimeSetSource.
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

// Null: the host's clocks. The first reading of the new source decides anew where the count starts.
void ExeTimeSetSource(const ExeTimeSource * source);
