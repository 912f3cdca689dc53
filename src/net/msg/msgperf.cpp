#include "net/msg/msgperf.h"
#include "base/rtl/time.h"
#include "net/msg/msg.h"

// Bytes are counted per time window. The rate is the average of the last complete windows.
static constexpr u32 WINDOW_MS = 250, COMPLETE_WINDOWS = 8;

static constexpr u32 CURRENT_WINDOW = COMPLETE_WINDOWS;  // comes after the complete windows

struct PerfCounter {
    u32 windowBytes[COMPLETE_WINDOWS + 1];
    u32 windowStartMs;  // start of the current window
};
static PerfCounter s_counters[MSG_PERF_COUNTERS];

static PerfCounter & AdvanceToCurrentWindow(u32 counterId) {
    PerfCounter & counter = s_counters[counterId];
    const u32 elapsedWindows = (TimeGetMs() - counter.windowStartMs) / WINDOW_MS;
    for (u32 i = 0; i < elapsedWindows && i <= COMPLETE_WINDOWS; ++i) {
        for (u32 window = 0; window < COMPLETE_WINDOWS; ++window)
            counter.windowBytes[window] = counter.windowBytes[window + 1];
        counter.windowBytes[CURRENT_WINDOW] = 0;
    }
    counter.windowStartMs += elapsedWindows * WINDOW_MS;
    return counter;
}

void MsgPerfAdd(u32 counterId, u32 bytes) {
    AdvanceToCurrentWindow(counterId).windowBytes[CURRENT_WINDOW] += bytes;
}

u32 MsgPerfGetRate(u32 counterId) {
    if (!VERIFY(counterId < MSG_PERF_COUNTERS)) return 0;
    const PerfCounter & counter = AdvanceToCurrentWindow(counterId);
    u32 totalBytes = 0;
    for (u32 i = 0; i < COMPLETE_WINDOWS; ++i) totalBytes += counter.windowBytes[i];
    return static_cast<u32>(u64{totalBytes} * 1000 / (WINDOW_MS * COMPLETE_WINDOWS));
}
