// clock.h - the system's clocks. All other code reads them through base/os/system/exetime.h, where tests can replace
// them.
#pragma once
#include "host/types.h"

constexpr u64 HOST_COUNTER_FREQUENCY = 1'000'000'000;

constexpr i64 HOST_UTC_UNITS_PER_SECOND = 10'000'000;
constexpr i64 HOST_UTC_NS_PER_UNIT = 100;
constexpr i64 HOST_UTC_SECONDS_TO_1970 = 11'644'473'600;

constexpr u64 HostUtcFromSystem(i64 seconds, i64 ns) {
    return static_cast<u64>(seconds + HOST_UTC_SECONDS_TO_1970) * HOST_UTC_UNITS_PER_SECOND +
           static_cast<u64>(ns / HOST_UTC_NS_PER_UNIT);
}

u32 HostClockMs();   // monotonic; wraps
u64 HostClockUtc();  // 100 ns units since 1601-01-01
u64 HostCounter();   // monotonic, in units of 1 / HOST_COUNTER_FREQUENCY seconds

// Milliseconds that the machine has spent in standby since it was started; wraps. The monotonic clocks do not count
// this time.
u32 HostClockGetStandbyMs();
