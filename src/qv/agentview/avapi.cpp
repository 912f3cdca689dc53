#include "qv/agentview/avapi.h"

static u32 s_shadows;

void AvInit() {}
void AvShutdown() {}
void AvHide() {}
void AvShow() {}
bool AvIsShown() { return true; }
u32  AvPrefGet(AvPref) { return s_shadows; }
void AvPrefSet(AvPref, u32 value) { s_shadows = value; }
