// grperf.h - what the renderer counts, and the graphs that show it.
//
// The counters run from the start of the program and never go back. Each end of frame keeps a copy of
// them for about a second, so that a reader may ask for a frame's figures or for a rate:
// GrPerfGetCounter(GR_COUNTER_FRAMES, GR_PERIOD_SECOND) is the frame rate.
//
// A performance graph is drawn by the back end over the picture, while the performance display is on.
// Its owner adds a value a series whenever it has one. Each device owns the graph of its frame times.
//
// One thread, the one that draws.
#pragma once
#include "engine/gr/ddi.h"
#include "engine/gr/grhandle.h"

enum GrPeriod : u32 {
    GR_PERIOD_AVERAGE,  // a frame, over the last second
    GR_PERIOD_CURRENT,  // the current frame so far
    GR_PERIOD_LAST,     // the last finished frame
    GR_PERIOD_SECOND,   // the last second
    GR_PERIOD_TOTAL,    // up to the last end of frame
    GR_PERIODS,
};

extern u32 g_grCounters[GR_COUNTERS];

inline void GrPerfCount(GrCounter counter, u32 amount) { g_grCounters[counter] += amount; }
u32 GrPerfGetCounter(GrCounter counter, GrPeriod period);
void GrPerfEndFrame();

struct GrPerfGraphDef {
    const char16_t * title;
    u32 seriesCount;
    const char16_t * const * seriesNames;
    const u32 * seriesColors;  // ARGB
    f32 minimum;
    f32 maximum;
    u32 toggleCount;  // at most 32 switches that the display offers
    const char16_t * const * toggleNames;
};

HGrPerfGraph GrPerfGraphCreate(const GrPerfGraphDef & def);
void GrPerfGraphSetValues(HGrPerfGraph graph, const f32 * values);  // one a series

class GrPerfGraph;
// The object, without a handle; null is reported.
GrPerfGraph * IGrPerfGraphCreate(const GrPerfGraphDef & def);
void IGrPerfGraphSetValues(GrPerfGraph * graph, const f32 * values);
void IGrPerfGraphRelease(GrPerfGraph * graph);

// For the back end
void GrPerfAddCounter(GrCounter counter, u32 amount);
void DdiPerfGraphGetDescription(u32 graph, DdiPerfGraph * description);
void DdiPerfGraphSetToggles(u32 graph, u32 toggles);
