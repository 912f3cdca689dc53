// clock.h - the system's clocks. The program reads them through base/os/exetime.h, where a test can
// replace them.
#pragma once
#include "host/types.h"

constexpr u64 HOST_COUNTER_FREQUENCY = 1'000'000'000;

u32 HostClockMs();   // steady; wraps
u64 HostClockUtc();  // 100 ns units since 1601-01-01
u64 HostCounter();   // steady, the finest there is
