#include "base/os/system/exetime.h"
#include "host/system/clock.h"
#include <atomic>

static constexpr ExeTimeSource HOST_SOURCE = {HostClockMs, HostClockUtc, HostCounter, HOST_COUNTER_FREQUENCY};
static std::atomic<const ExeTimeSource *> s_source = &HOST_SOURCE;
static std::atomic<u32> s_msOffset;  // 0: no reading yet

// Readings that race here compute offsets of the same kind; the first one stays.
static u32 TimeFixOffset(u32 firstMs) {
    const u32 start = (~(firstMs << 24) & 0xFFFF0000) | (firstMs & 0xFFFF) | 0x7FFF0000;
    const u32 offset = (start - firstMs) | 1;
    u32 held = 0;
    return s_msOffset.compare_exchange_strong(held, offset) ? offset : held;
}

u32 ExeTimeGetMs() {
    const u32 ms = s_source.load(std::memory_order_relaxed)->ms();
    const u32 offset = s_msOffset.load(std::memory_order_relaxed);
    return ms + (offset ? offset : TimeFixOffset(ms));
}

u64 ExeTimeGetUtc() { return s_source.load()->utc(); }

void ExeTimeSetSource(const ExeTimeSource * source) {
    s_source = source ? source : &HOST_SOURCE;
    s_msOffset = 0;
}

void ExePreciseClockInit(ExePreciseClock * clock) {
    const ExeTimeSource & source = *s_source.load();
    clock->frequency = source.counterFrequency;
    clock->baseCounter = source.counter();
    clock->baseMs = ExeTimeGetMs();
    clock->lastMs = clock->baseMs;
}

u32 ExePreciseClockRead(ExePreciseClock * clock) {
    static constexpr u32 TOLERANCE_MS = 100;
    const u64 counter = s_source.load()->counter();
    const u32 ms = ExeTimeGetMs();
    // The product fits for half a year. Who has not read the clock for longer finds that the two disagree.
    const u32 byCounter = static_cast<u32>((counter - clock->baseCounter) * 1000 / clock->frequency);
    const u32 byMs = ms - clock->baseMs;
    if (byCounter - byMs <= TOLERANCE_MS || byMs - byCounter <= TOLERANCE_MS) {
        clock->lastMs = clock->baseMs + byCounter;
        if (byCounter > 1000 && byMs > 1000) {
            clock->baseCounter += clock->frequency;
            clock->baseMs += 1000;
        }
        return clock->lastMs;
    }
    const bool isBehind = clock->lastMs - ms < 0x7FFFFFFF;
    clock->lastMs = isBehind ? clock->lastMs : ms;
    clock->baseCounter = counter;
    clock->baseMs = clock->lastMs;
    return clock->lastMs;
}
