// How evenly the event loop paces frames, and the CPU time of its waiting.
#include "engine/event/event.h"
#include "base/os/exe/ops.h"
#include "bench.h"
#include "host/system/clock.h"
#include <algorithm>
#include <chrono>
#include <ctime>
#include <thread>

static std::atomic<u32> s_ticks;

static f64 Seconds() { return static_cast<f64>(HostCounter()) / HOST_COUNTER_FREQUENCY; }
static f64 BusySeconds() { return static_cast<f64>(std::clock()) / CLOCKS_PER_SEC; }

static constexpr u32 RATE = 100;

static void Measure() {
    constexpr f64 SPIN_SECONDS = 0.00025;
    const auto run = [](f64 seconds) { std::this_thread::sleep_for(std::chrono::duration<f64>(seconds)); };
    run(0.1);
    s_ticks = 0;
    const f64 start = Seconds(), busy = BusySeconds();
    run(std::max(BenchMaxSeconds(), 1.0));
    const f64 seconds = Seconds() - start, busySeconds = BusySeconds() - busy;
    const f64 rate = s_ticks / seconds;
    BenchReport("event_frames_per_s", std::min<f64>(rate, RATE * RATE / rate), RATE,
                0.99);  // fewer and more frames both count as errors
    BenchReport("event_waits_per_busy_s", s_ticks / busySeconds, 1 / SPIN_SECONDS, 0.8);
    EventQuit();
}

// As in the game, a worker thread runs the loop, and the main thread waits.
BENCH(Pacing) {
    EventContextCreateInteractive(
        [](const EventHdr *, const void *) {
            EventSetHandler(EVENT_TICK, [](const EventHdr *, const void *) { ++s_ticks; });
        },
        0, nullptr);
    EventSetFrameRateLimit(RATE);
    const std::jthread measuring(Measure);
    ExeRun();
}
