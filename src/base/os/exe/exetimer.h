// exetimer.h - timers, which all run on one thread.
//
// The creator of a timer owns it and must destroy it. Its procedure runs in the property context that was given when
// creating it, and returns the delay until its next run. It may set or destroy any timer, including its own.
// Procedures never run in parallel, so a slow one delays all others.
#pragma once
#include "host/types.h"

struct ExeTimer;
struct PropContext;

constexpr i32 TIMER_NEVER = -1;

using ExeTimerProc = i32 (*)(void * param);  // returns the milliseconds until the next run, or TIMER_NEVER

void ExeTimerCreate(ExeTimer ** timer, ExeTimerProc proc, i32 delayMs, void * param = nullptr,
                    PropContext * context = nullptr);

constexpr u32 TIMER_ONLY_EARLIER = 1;  // keep the current time if it is earlier
void ExeTimerSet(ExeTimer * timer, i32 delayMs, u32 flags = 0);

// Wait until a running procedure has returned; no effect when called by that procedure.
constexpr u32 TIMER_WAIT = 1;
void ExeTimerDestroy(ExeTimer * timer, u32 flags = 0);  // the procedure does not start again after this call

// During process exit. All timers and idle procedures must have been removed.
void ExeTimerShutdown(u32 timeoutMs);
