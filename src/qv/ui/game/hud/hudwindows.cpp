#include "qv/ui/game/hud/gmlabel.h"
#include "qv/ui/game/view/gmwindows.h"

void HudBindWindows() {}

FrameId LabelShow(FrameId, u32, const Label &) { return FRAME_NONE; }
void    LabelShowMapName(FrameId, u32) {}
void    LabelClearAll() {}
