#include "net/msg/msgperf.h"
#include "base/rtl/time.h"
#include "net/msg/msg.h"

// Bytes are counted per time window. The rate is the average of the last complete windows.
static constexpr u32 WINDOW_MS = 250, WINDOW_COUNT = 8;

struct PerfCounter {
    u32 bytes[WINDOW_COUNT + 1];  // the last window is the current one
    u32 windowStartMs;            // start of the current window
};
static PerfCounter s_counters[MSG_PERF_COUNTERS];

static PerfCounter & UpdateWindows(u32 counterId) {
    PerfCounter & counter = s_counters[counterId];
    const u32 elapsedWindows = (TimeGetMs() - counter.windowStartMs) / WINDOW_MS;
    for (u32 i = 0; i < elapsedWindows && i <= WINDOW_COUNT; ++i) {
        for (u32 window = 0; window < WINDOW_COUNT; ++window)
            counter.bytes[window] = counter.bytes[window + 1];
        counter.bytes[WINDOW_COUNT] = 0;
    }
    counter.windowStartMs += elapsedWindows * WINDOW_MS;
    return counter;
}

void MsgPerfAdd(u32 counter, u32 bytes) { UpdateWindows(counter).bytes[WINDOW_COUNT] += bytes; }

u32 MsgPerfGetRate(u32 counter) {
    if (!VERIFY(counter < MSG_PERF_COUNTERS)) return 0;
    const PerfCounter & current = UpdateWindows(counter);
    u32 sum = 0;
    for (u32 i = 0; i < WINDOW_COUNT; ++i) sum += current.bytes[i];
    return static_cast<u32>(u64{sum} * 1000 / (WINDOW_MS * WINDOW_COUNT));
}
