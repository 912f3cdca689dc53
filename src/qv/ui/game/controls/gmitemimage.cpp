#include "qv/ui/game/controls/gmitemimage.h"

void GmItemImageProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
