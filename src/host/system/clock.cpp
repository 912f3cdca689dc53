#include "host/system/clock.h"
#include <ctime>

u64 HostCounter() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<u64>(now.tv_sec) * HOST_COUNTER_FREQUENCY + static_cast<u64>(now.tv_nsec);
}

static u32 ReadClockMs(clockid_t clock) {
    timespec now;
    clock_gettime(clock, &now);
    return static_cast<u32>(now.tv_sec) * 1000 + static_cast<u32>(now.tv_nsec) / 1'000'000;
}

u32 HostClockMs() { return ReadClockMs(CLOCK_MONOTONIC); }

u32 HostClockGetStandbyMs() {
    // Read first: if this thread is interrupted between both calls, the difference must not look like standby.
    const u32 sinceBootMs = ReadClockMs(CLOCK_BOOTTIME);
    return sinceBootMs - ReadClockMs(CLOCK_MONOTONIC);
}

u64 HostClockUtc() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return HostUtcFromSystem(now.tv_sec, now.tv_nsec);
}
