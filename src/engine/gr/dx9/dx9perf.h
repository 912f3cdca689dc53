// dx9perf.h - the performance display: the program's own measurements, drawn over the picture.
//
// The core sends a value a series and frame for each of its graphs. One graph at a time is shown, with its
// scale, a legend, and switches that belong to it. Tab and Shift+Tab in the window choose the graph,
// Alt with a digit or a letter turns a switch.
#pragma once
#include "engine/gr/ddi.h"

struct DxDeviceContext;
struct DxPerfDisplay;

DdiResult PerfEnable(DxDeviceContext * context, const DdiCmdPerfDisplay & command);
DdiResult PerfAddValues(DxDeviceContext * context, const DdiCmdPerfGraphValues & command);
void PerfFreeGraph(DxDeviceContext * context, u32 graph);
void PerfDraw(DxDeviceContext * context);  // over the finished frame
void PerfDestroy(DxDeviceContext * context);
void PerfShowNext(DxDeviceContext * context, bool previous);  // another graph
void PerfToggle(DxDeviceContext * context, u32 key);          // the switch that the key names
