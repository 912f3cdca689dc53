#include "net/msg/msgperf.h"
#include "base/rtl/time.h"
#include "net/msg/msg.h"

// Bytes are summed up in windows of time, and the whole ones of late count.
static constexpr u32 WINDOW_MS = 250, WINDOWS = 8;

struct PerfCounter {
    u32 bytes[WINDOWS + 1];  // the last one is not over yet
    u32 beginMs;             // of that one
};
static PerfCounter s_counters[MSG_PERF_COUNTERS];

static PerfCounter & Current(u32 which) {
    PerfCounter & counter = s_counters[which];
    const u32 over = (TimeGetMs() - counter.beginMs) / WINDOW_MS;
    for (u32 i = 0; i < over && i <= WINDOWS; ++i) {
        for (u32 k = 0; k < WINDOWS; ++k) counter.bytes[k] = counter.bytes[k + 1];
        counter.bytes[WINDOWS] = 0;
    }
    counter.beginMs += over * WINDOW_MS;
    return counter;
}

void MsgPerfAdd(u32 counter, u32 bytes) { Current(counter).bytes[WINDOWS] += bytes; }

u32 MsgPerfGetRate(u32 counter) {
    if (!VERIFY(counter < MSG_PERF_COUNTERS)) return 0;
    const PerfCounter & current = Current(counter);
    u32 sum = 0;
    for (u32 i = 0; i < WINDOWS; ++i) sum += current.bytes[i];
    return static_cast<u32>(u64{sum} * 1000 / (WINDOW_MS * WINDOWS));
}
