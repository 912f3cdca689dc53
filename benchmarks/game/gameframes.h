// gameframes.h - what pictures of the whole client cost its event thread, while nothing is drawn.
//
//     QuietPlayer player;                               // his device takes all that it is told, and draws nothing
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
        DeviceRecordGetAdapter().identifier = {};  // nobody warns of an unknown card
    }
};
class QuietPlayer : NoDisplay, public Player {
public:
    explicit QuietPlayer(const PlayerOptions & options = {}) : Player(options) {}
};

inline void SetDrawingAside() {  // from now on the device is told nothing, either
    DdiSetBackEnd([](u32, u32, const void *) { return DDI_OK; });
}

inline f64 ThreadSeconds() {  // others may keep the machine busy
    timespec time = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<f64>(time.tv_sec) + 1e-9 * static_cast<f64>(time.tv_nsec);
}

template <class T>
f64 Percentile(std::vector<T> values, usize percent) {
    std::sort(values.begin(), values.end());
    return static_cast<f64>(values[values.size() * percent / 100]);
}

// The seconds of each picture, with what happens before it: `before` gets its number.
template <class Proc>
std::vector<f64> FrameTimes(Player & player, u32 frames, Proc before) {
    std::vector<f64> times;
    for (u32 i = 0; i < frames; ++i) {
        const f64 start = ThreadSeconds();
        before(i);
        player.StepFrame();
        times.push_back(ThreadSeconds() - start);
    }
    return times;
}
inline std::vector<f64> FrameTimes(Player & player, u32 frames) {
    return FrameTimes(player, frames, [](u32) {});
}
