#include "qv/ui/game/skill/gmskillimage.h"

void GmSkillImageProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
