#include "qv/ui/game/quest/questlog.h"
#include "qv/ui/game/view/gmwindows.h"

void QuestBindWindows() { GmBind(GM_SLOT_QUESTS, QuestLogProc); }
