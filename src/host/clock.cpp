#include "host/clock.h"
#include <ctime>

static constexpr u64 UTC_UNITS_PER_SECOND = 10'000'000;
static constexpr u64 SECONDS_1601_TO_1970 = 11'644'473'600;

u64 HostCounter() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<u64>(now.tv_sec) * HOST_COUNTER_FREQUENCY + static_cast<u64>(now.tv_nsec);
}

u32 HostClockMs() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<u32>(now.tv_sec) * 1000 + static_cast<u32>(now.tv_nsec) / 1'000'000;
}

u64 HostClockUtc() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return (static_cast<u64>(now.tv_sec) + SECONDS_1601_TO_1970) * UTC_UNITS_PER_SECOND +
           static_cast<u64>(now.tv_nsec) / 100;
}
