#include "engine/gr/dx9/dx9context.h"

u32  PerfEnable(DxDeviceContext * context, const DdiCmdPerfDisplay & command) { return DDI_NOT_POSSIBLE; }
u32  PerfAddValues(DxDeviceContext * context, const DdiCmdPerfGraphValues & command) { return DDI_OK; }
void PerfFreeGraph(DxDeviceContext * context, u32 graph) {}
void PerfDraw(DxDeviceContext * context) {}
void PerfDestroy(DxDeviceContext * context) {}
void PerfShowNext(DxDeviceContext * context, bool previous) {}
void PerfToggle(DxDeviceContext * context, u32 key) {}
