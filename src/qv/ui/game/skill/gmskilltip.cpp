#include "qv/ui/game/skill/gmskilltip.h"

void GmSkillTipProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
