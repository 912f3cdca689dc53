#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"

static u32 s_shadows;

void AvInit() {}
void AvShutdown() {}
void AvHide() {}
void AvShow() {}
bool AvIsShown() { return true; }
u32  AvPrefGet(AvPref) { return s_shadows; }
void AvPrefSet(AvPref, u32 value) { s_shadows = value; }

f32       AvCameraDistance(const Coord3f &) { return 0; }
void      AvEnumAgents(AvMask, TArray<u32> *) {}
AvMapKind AvGetMapKind() { return AV_MAP_NONE; }

u32 AvGetCharValue(u32) { return AV_CHAR_VALUE_UNKNOWN; }
