#include "qv/ui/game/hero/gmposse.h"

void GmPosseProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
