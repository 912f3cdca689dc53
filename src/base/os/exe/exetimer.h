// exetimer.h - procedures that run at a time, all on one thread of their own.
//
// A timer belongs to whoever created it, who also destroys it. It runs with the property context given at
// its creation, and says each time when it wants to run again; it may set or destroy itself and others.
// Two timer procedures never run at once, so a slow one delays all of them.
#pragma once
#include "host/types.h"

struct ExeTimer;
struct PropContext;

constexpr i32 TIMER_NEVER = -1;

using ExeTimerProc = i32 (*)(void * param);  // gives the milliseconds until its next run, or TIMER_NEVER

void ExeTimerCreate(ExeTimer ** timer, ExeTimerProc proc, i32 delayMs, void * param, PropContext * context);

constexpr u32 TIMER_ONLY_EARLIER = 1;
void ExeTimerSet(ExeTimer * timer, i32 delayMs, u32 flags = 0);

constexpr u32 TIMER_WAIT = 1;  // until its procedure has returned, unless the caller is that procedure
void ExeTimerDestroy(ExeTimer * timer, u32 flags = 0);  // never starts again after this call

void ExeTimerShutdown(u32 ms);  // at exit, when every timer and idle procedure is gone
