#include "base/rtl/time.h"
#include "base/os/system/exetime.h"
#include "base/rtl/prop.h"
#include <atomic>

static std::atomic<bool> s_useContextClock;

static TimeContext * GetContextClock() {  // null: the thread uses the operating system's clock
    if (!s_useContextClock.load(std::memory_order_relaxed)) return nullptr;
    auto * context = PropGetPtr<TimeContext>(PROP_TIME);
    if (context) ASSERT(context->realTime);
    return context;
}

u32 TimeGetMs() {
    const TimeContext * context = GetContextClock();
    return context ? context->ms : ExeTimeGetMs();
}

u32 TimeGetOsMs() { return ExeTimeGetMs(); }

u64 TimeGetRealTime() {
    const TimeContext * context = GetContextClock();
    return context ? context->realTime : ExeTimeGetUtc();
}

u64 TimeGetSeconds() { return TimeRealTimeToSeconds(TimeGetRealTime()); }

u32 TimeGetMinutes() {
    constexpr u64 UNITS_PER_MINUTE = 60 * TIME_UNITS_PER_SECOND;
    return static_cast<u32>(TimeGetRealTime() / UNITS_PER_MINUTE - TIME_EPOCH / UNITS_PER_MINUTE);
}

u64 TimeSecondsToRealTime(u64 seconds) { return seconds * TIME_UNITS_PER_SECOND + TIME_EPOCH; }
u64 TimeRealTimeToSeconds(u64 realTime) { return (realTime - TIME_EPOCH) / TIME_UNITS_PER_SECOND; }

TimeUnitCount TimeToUnitCount(u32 seconds) {
    // From second to year. Months and years have their average length.
    static constexpr u32 UNIT_SECONDS[] = {1, 60, 3600, 86400, 604800, 2629744, 31556926};
    u32 unit = TIME_YEAR;
    while (unit > TIME_SECOND && seconds < UNIT_SECONDS[unit]) --unit;
    return {static_cast<TimeUnit>(unit), seconds / UNIT_SECONDS[unit]};
}

void TimeStartContext(u64 realTime, u32 ms) {
    auto * context = PropGetPtr<TimeContext>(PROP_TIME);
    ASSERT(realTime && context && !context->realTime);
    *context = {realTime, ms};
}

u32 TimeAdvance(u32 ms) {
    auto * context = PropGetPtr<TimeContext>(PROP_TIME);
    ASSERT(context && context->realTime);
    context->realTime += ms * TIME_UNITS_PER_MS;
    return context->ms += ms;
}

void TimeUseContextClock() { s_useContextClock = true; }
void TimeUseOsClock() { s_useContextClock = false; }
