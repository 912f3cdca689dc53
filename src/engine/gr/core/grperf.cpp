/*
 * Keeps running totals of renderer events and derives the counts per period from them.
 * GrPerfEndFrame appends a copy of the totals with its time; GrPerfGetCounter subtracts two
 * copies, or the newest copy from the live totals. The totals are not reset between frames, and
 * unsigned subtraction stays right when one wraps round.
 */
#include "engine/gr/core/grperf.h"
#include "base/rtl/array.h"
#include "base/rtl/time.h"

u32 g_grCounters[GR_COUNTERS];

struct GrPerfFrame {
    u32 counters[GR_COUNTERS];
    u32 timeMs;
};

// Counters at the end of each frame of the last second, and of the frame before it. They begin at s_oldestIndex;
// older entries are deleted once they fill half of the array.
static TArray<GrPerfFrame> s_history;
static u32 s_oldestIndex;

static constexpr u32 HISTORY_MS = 1000;

// The first entry, all zeros, gives the first frame something to be compared with. Callers rely on
// there being at least one entry.
static TArray<GrPerfFrame> & GetHistory() {
    if (s_history.IsEmpty()) s_history.Add({{}, TimeGetMs()});
    return s_history;
}

void GrPerfEndFrame() {
    TArray<GrPerfFrame> & frames = GetHistory();
    // Counted before the copy, so that the copy includes the frame that ends here.
    ++g_grCounters[GR_COUNTER_FRAMES];
    GrPerfFrame & frame = *frames.AddUninit();
    MemCopy(frame.counters, g_grCounters, sizeof(frame.counters));
    frame.timeMs = TimeGetMs();

    // Moves on only if the next entry is also at least a second old. With entries at 3990, 4000
    // and 4010 ms and a frame end at 5000, it stops at 4000, so the differences cover 1000 ms.
    while (s_oldestIndex + 1 < frames.Count() &&
           frame.timeMs - frames[s_oldestIndex + 1].timeMs >= HISTORY_MS)
        ++s_oldestIndex;
    if (s_oldestIndex * 2 > frames.Count()) {
        frames.Delete(0, s_oldestIndex);
        s_oldestIndex = 0;
    }
}

u32 GrPerfGetCounter(GrCounter counter, GrPeriod period) {
    if (!VERIFY(counter < GR_COUNTERS) || !VERIFY(period < GR_PERIODS)) return 0;
    const TArray<GrPerfFrame> & frames = GetHistory();
    const u32 * newestCounters = frames.Top().counters;
    const u32 * oldestCounters = frames[s_oldestIndex].counters;
    switch (period) {
    case GR_PERIOD_AVERAGE: {
        const u32 frameCount = newestCounters[GR_COUNTER_FRAMES] - oldestCounters[GR_COUNTER_FRAMES];
        // Rounds to the nearest: 90 draw calls in 60 frames give (90 + 30) / 60 = 2.
        return frameCount ? (newestCounters[counter] - oldestCounters[counter] + frameCount / 2) / frameCount
                          : 0;
    }
    case GR_PERIOD_CURRENT: return g_grCounters[counter] - newestCounters[counter];
    case GR_PERIOD_LAST: {
        // Before the first frame has ended, the only entry is compared with itself, which gives 0.
        const u32 lastFrame = frames.Count() - 1;
        return newestCounters[counter] -
               frames[lastFrame > s_oldestIndex ? lastFrame - 1 : lastFrame].counters[counter];
    }
    case GR_PERIOD_SECOND: return newestCounters[counter] - oldestCounters[counter];
    default: return newestCounters[counter];
    }
}

void GrPerfAddCounter(GrCounter counter, u32 amount) {
    // Only the back end calls this, so it may only change its own counters.
    constexpr u32 BACK_END_COUNTER_MASK =
        1u << GR_COUNTER_DRAW_CALLS | 1u << GR_COUNTER_MATERIALS | 1u << GR_COUNTER_MATERIAL_PASSES |
        1u << GR_COUNTER_VERTICES_HARDWARE_TRANSFORM | 1u << GR_COUNTER_VERTICES_SOFTWARE_TRANSFORM |
        1u << GR_COUNTER_VIDMEM_RESOURCES | 1u << GR_COUNTER_VIDMEM_TOTAL;
    if (!VERIFY(counter < GR_COUNTERS)) return;
    VERIFY(BACK_END_COUNTER_MASK >> counter & 1);
    GrPerfAddToCounter(counter, amount);
}
