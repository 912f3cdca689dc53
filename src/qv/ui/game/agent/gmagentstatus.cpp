#include "qv/ui/game/agent/gmagentstatus.h"

void GmAgentStatusProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
