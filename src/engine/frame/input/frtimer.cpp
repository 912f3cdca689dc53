// Timers count the time of the pictures, not that of the event loop. Each fires once, and a frame has one of each code.
#include "engine/frame/frameint.h"
#include <algorithm>
#include <cmath>

struct Timer {
    Frame * frame;  // null: killed while the timers ran
    u32 code;
    f32 seconds;
    f32 elapsed;
};

static std::vector<Timer> s_timers;
// Seconds of this step that the next update counts, though they were over before its events.
static f32 s_ahead;

void FrameSetTimer(FrameId id, u32 timerCode, f32 seconds) {
    Frame * frame = FrameFromId(id);
    if (!frame || frame->isDying || !VERIFY(seconds >= 0 && std::isfinite(seconds))) return;
    FrameKillTimer(id, timerCode);
    s_timers.push_back({frame, timerCode, seconds, -s_ahead});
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

void FrameTimersBeginTick(f32 seconds) { s_ahead = seconds; }

// Who sets a timer again in its own message waits for the next picture.
void FrameTimersUpdate(f32 seconds) {
    s_ahead = 0;
    const usize count = s_timers.size();
    for (usize index = 0; index < count; ++index) {
        Timer & timer = s_timers[index];
        timer.elapsed += seconds;
        if (!timer.frame || timer.seconds > timer.elapsed) continue;
        Frame * frame = timer.frame;
        timer.frame = nullptr;
        FrameSend<FrameMsgTimer>(frame, {timer.code, timer.elapsed});  // may add timers, and move them all
    }
    std::erase_if(s_timers, [](const Timer & timer) { return !timer.frame; });
}
