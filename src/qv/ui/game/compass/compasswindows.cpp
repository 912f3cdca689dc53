#include "qv/ui/game/compass/compass.h"
#include "qv/ui/game/view/gmwindows.h"

void CompassBindWindows() {}

void CompassQuestEffectProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
