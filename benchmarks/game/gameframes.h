// gameframes.h - measures the complete client's frames on its event thread, with a device that draws nothing.
//
//     NoDrawPlayer player;
//     BenchReport(..., 1 / Percentile(FrameTimes(player, 600), 50), ...);
#pragma once
#include "engine/gr/core/grqueue.h"
#include "engine/gr/ddi.h"
#include "testlib/devicerecord.h"
#include "testlib/player/player.h"
#include <algorithm>
#include <ctime>
#include <vector>

constexpr f64 FRAME_SECONDS = 0.016;

struct NoDisplay {
    NoDisplay() {
        DeviceRecordStart();
        DeviceRecordKeep(false, false);
        DeviceRecordGetAdapter().identifier = {};  // avoids the warning about an unknown GPU
    }
};
class NoDrawPlayer : NoDisplay, public Player {
public:
    explicit NoDrawPlayer(const PlayerOptions & options = {}) : Player(options) {}
};

inline void DisableBackEnd() {  // also skips the translation of draws to device calls
    DdiSetBackEnd([](u32, u32, const void *) { return DDI_OK; });
}

inline f64 ThreadSeconds() {  // CPU time of this thread, which does not depend on other load
    timespec time = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<f64>(time.tv_sec) + 1e-9 * static_cast<f64>(time.tv_nsec);
}

template <class T>
f64 Percentile(std::vector<T> values, usize percent) {
    std::sort(values.begin(), values.end());
    return static_cast<f64>(values[values.size() * percent / 100]);
}

// Returns the seconds that each frame takes, including a call of `before` with the frame's number.
template <class Proc>
std::vector<f64> MeasureFrames(Player & player, u32 frames, Proc startBytes) {
    std::vector<f64> times;
    for (u32 i = 0; i < frames; ++i) {
        const f64 start = ThreadSeconds();
        startBytes(i);
        player.StepFrame();
        times.push_back(ThreadSeconds() - start);
    }
    return times;
}
inline std::vector<f64> MeasureFrames(Player & player, u32 frames) {
    return MeasureFrames(player, frames, [](u32) {});
}
