#include "qv/ui/game/hero/gmagentdoll.h"

void GmAgentDollProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
