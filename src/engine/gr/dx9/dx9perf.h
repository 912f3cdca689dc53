// dx9perf.h - the performance display: graphs of the program's own measurements over the picture.
#pragma once
#include "engine/gr/ddi.h"

struct DxDeviceContext;
struct DxPerfDisplay;

u32  PerfEnable(DxDeviceContext * context, const DdiCmdPerfDisplay & command);
u32  PerfAddValues(DxDeviceContext * context, const DdiCmdPerfGraphValues & command);
void PerfFreeGraph(DxDeviceContext * context, u32 graph);
void PerfDraw(DxDeviceContext * context);  // over the finished frame
void PerfDestroy(DxDeviceContext * context);
void PerfShowNext(DxDeviceContext * context, bool previous);  // another graph
void PerfToggle(DxDeviceContext * context, u32 key);          // the line that the key names
