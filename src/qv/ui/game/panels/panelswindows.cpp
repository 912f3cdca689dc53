#include "qv/ui/game/panels/gmpanels.h"
#include "qv/ui/game/view/gmwindows.h"

void PanelsBindWindows() {}

void MatchDisplayStart(FrameId, u32) {}
void HelpGuideNoteMission(u32, MissionMap) {}
void HelpGuideNoteSkill(u32) {}
