// evtclock.h - the calendar of an event context.
//
// TimeGetRealTime goes on by the steps, so that a playback has the times of its recording. They count what passes while the
// machine is awake. When it has slept, or somebody has set its clock, the context hears of the real time by this event,
// which is recorded like all others.
#pragma once
#include "engine/event/event.h"

constexpr u32 EVENT_CLOCK_SET = EVENT_RESERVED_38;  // u64, as TimeGetRealTime gives it from now on
