#include "base/os/system/exetime.h"
#include "host/system/clock.h"
#include <atomic>

static constexpr ExeTimeSource HOST_SOURCE = {HostClockMs, HostClockUtc, HostCounter, HOST_COUNTER_FREQUENCY};
static std::atomic<const ExeTimeSource *> s_timeSource = &HOST_SOURCE;
static std::atomic<u32> s_msOffset;  // 0: not set yet

// If several threads read the clock for the first time at once, the first offset is used by all.
static u32 ChooseTimeOffset(u32 clockMs) {
    // 0x7FFFxxxx or 0xFFFFxxxx: the clock overflows after a minute, which reveals faulty comparisons early.
    const u32 startMs = (~(clockMs << 24) & 0xFFFF0000) | (clockMs & 0xFFFF) | 0x7FFF0000;
    const u32 offset = (startMs - clockMs) | 1;  // never 0, which means: not chosen yet
    u32 existingOffset = 0;
    return s_msOffset.compare_exchange_strong(existingOffset, offset) ? offset : existingOffset;
}

u32 ExeTimeGetMs() {
    const u32 ms = s_timeSource.load(std::memory_order_relaxed)->ms();
    const u32 offset = s_msOffset.load(std::memory_order_relaxed);
    return ms + (offset ? offset : ChooseTimeOffset(ms));
}

u64 ExeTimeGetUtc() { return s_timeSource.load()->utc(); }

void ExeTimeSetSource(const ExeTimeSource * source) {
    s_timeSource = source ? source : &HOST_SOURCE;
    s_msOffset = 0;
}

void ExePreciseClockInit(ExePreciseClock * clock) {
    const ExeTimeSource & source = *s_timeSource.load();
    clock->frequency = source.counterFrequency;
    clock->baseCounter = source.counter();
    clock->baseMs = ExeTimeGetMs();
    clock->lastMs = clock->baseMs;
}

u32 ExePreciseClockRead(ExePreciseClock * clock) {
    static constexpr u32 TOLERANCE_MS = 100;
    const u64 counter = s_timeSource.load()->counter();
    const u32 ms = ExeTimeGetMs();
    // The multiplication overflows after half a year without a call. The two clocks then disagree, and the code below
    // resets the counter.
    const u32 preciseElapsedMs = static_cast<u32>((counter - clock->baseCounter) * 1000 / clock->frequency);
    const u32 coarseElapsedMs = ms - clock->baseMs;
    if (preciseElapsedMs - coarseElapsedMs <= TOLERANCE_MS ||
        coarseElapsedMs - preciseElapsedMs <= TOLERANCE_MS) {
        clock->lastMs = clock->baseMs + preciseElapsedMs;
        if (preciseElapsedMs > 1000 && coarseElapsedMs > 1000) {
            clock->baseCounter += clock->frequency;
            clock->baseMs += 1000;
        }
        return clock->lastMs;
    }
    const bool wouldGoBack = clock->lastMs - ms < 0x7FFFFFFF;
    clock->lastMs = wouldGoBack ? clock->lastMs : ms;
    clock->baseCounter = counter;
    clock->baseMs = clock->lastMs;
    return clock->lastMs;
}
