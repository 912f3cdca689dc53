#include "qv/ui/game/charcreate/charcreate.h"

void CharCreateProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
