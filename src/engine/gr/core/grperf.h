// grperf.h - performance counters of the renderer, and performance graphs.
//
// The counters count up from the start of the program. Each frame's end saves a copy for about a second, to compute
// counts per frame and per second:
// GrPerfGetCounter(GR_COUNTER_FRAMES, GR_PERIOD_SECOND) is the frame rate.
//
// The back end draws the performance graphs over the frame while GR_DEBUG_PERFORMANCE is on. A graph's owner adds one
// value per series at a time. Each device has a graph of its frame times.
//
// Only for the rendering thread.
#pragma once
#include "engine/gr/ddi.h"
#include "engine/gr/grhandle.h"

enum GrPeriod : u32 {
    GR_PERIOD_AVERAGE,  // average per frame over the last second
    GR_PERIOD_CURRENT,  // the current frame so far
    GR_PERIOD_LAST,     // the last complete frame
    GR_PERIOD_SECOND,   // the last second
    GR_PERIOD_TOTAL,    // from the start to the end of the last frame
    GR_PERIODS,
};

extern u32 g_grCounters[GR_COUNTERS];

inline void GrPerfAddToCounter(GrCounter counter, u32 amount) { g_grCounters[counter] += amount; }
u32 GrPerfGetCounter(GrCounter counter, GrPeriod period);
void GrPerfEndFrame();

struct GrPerfGraphDef {
    const char16_t * title;
    u32 seriesCount;
    const char16_t * const * seriesNames;
    const u32 * seriesColors;  // ARGB
    f32 minimum;
    f32 maximum;
    u32 toggleCount;  // at most 32; the player switches them by key
    const char16_t * const * toggleNames;
};

HGrPerfGraph GrPerfGraphCreate(const GrPerfGraphDef & def);
void GrPerfGraphSetValues(HGrPerfGraph graph, const f32 * values);  // one value per series

class GrPerfGraph;
// The same without a handle. The caller must release the graph.
GrPerfGraph * IGrPerfGraphCreate(const GrPerfGraphDef & def);
void IGrPerfGraphSetValues(GrPerfGraph * graph, const f32 * values);
void IGrPerfGraphRelease(GrPerfGraph * graph);

// For the back end
void GrPerfAddCounter(GrCounter counter, u32 amount);
void DdiPerfGraphGetDescription(u32 graph, DdiPerfGraph * description);
void DdiPerfGraphSetToggles(u32 graph, u32 toggles);
