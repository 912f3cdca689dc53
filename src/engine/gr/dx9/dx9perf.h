// dx9perf.h - performance display: graphs drawn over the frame.
//
// The core sends one value per series and frame for each graph. The display shows one graph with its scale, legend
// and toggles. In the window, Tab and Shift+Tab select the graph, and Alt with a digit or letter switches a toggle.
#pragma once
#include "engine/gr/ddi.h"

struct DxDeviceContext;
struct DxPerfDisplay;

DdiResult PerfEnable(DxDeviceContext * context, const DdiCmdPerfDisplay & command);
DdiResult PerfAddValues(DxDeviceContext * context, const DdiCmdPerfGraphValues & command);
void PerfFreeGraph(DxDeviceContext * context, u32 graph);
void PerfDraw(DxDeviceContext * context);  // over the finished frame
void PerfDestroy(DxDeviceContext * context);
void PerfCycleGraph(DxDeviceContext * context, bool isBackwards = false);
void PerfToggleByKey(DxDeviceContext * context, u32 key);  // key: 0 to 9 or a to z
