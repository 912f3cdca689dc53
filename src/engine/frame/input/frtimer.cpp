// Timers. They count the time of ticks. Each timer fires once, and a frame has only one timer per code.
#include "engine/frame/frameint.h"
#include <algorithm>
#include <cmath>

struct Timer {
    Frame * frame;  // null: cancelled during FrameTimersUpdate
    u32 code;
    f32 delaySeconds;
    f32 elapsedSeconds;
};

static std::vector<Timer> s_timers;
// Length of the current tick until FrameTimersUpdate adds it to all timers. A timer that is set before starts below
// 0, so that only the time after its start counts.
static f32 s_pendingTickSeconds;

void FrameSetTimer(FrameId id, u32 timerCode, f32 seconds) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isTearingDown || !VERIFY(seconds >= 0 && std::isfinite(seconds))) return;
    FrameKillTimer(id, timerCode);
    // Starts below 0, because the current tick does not count.
    s_timers.push_back({.frame = frame,
                        .code = timerCode,
                        .delaySeconds = seconds,
                        .elapsedSeconds = -s_pendingTickSeconds});
}

void FrameKillTimer(FrameId id, u32 timerCode) {
    const Frame * frame = FrameFromId(id);
    if (!frame) return;
    for (Timer & timer : s_timers)
        if (timer.frame == frame && timer.code == timerCode) timer.frame = nullptr;
}

void FrameTimerOnDestroy(Frame * frame) {
    for (Timer & timer : s_timers)
        if (timer.frame == frame) timer.frame = nullptr;
}

void FrameTimersBeginTick(f32 seconds) { s_pendingTickSeconds = seconds; }

// A timer that is set by a timer's handler starts with the next tick.
void FrameTimersUpdate(f32 seconds) {
    s_pendingTickSeconds = 0;
    const usize count = s_timers.size();
    for (usize index = 0; index < count; ++index) {
        Timer & timer = s_timers[index];
        timer.elapsedSeconds += seconds;
        if (!timer.frame || timer.delaySeconds > timer.elapsedSeconds) continue;
        Frame * frame = timer.frame;
        timer.frame = nullptr;
        // May add timers and so reallocate s_timers.
        FrameSend<FrameMsgTimer>(frame, {timer.code, timer.elapsedSeconds});
    }
    std::erase_if(s_timers, [](const Timer & timer) { return !timer.frame; });
}
