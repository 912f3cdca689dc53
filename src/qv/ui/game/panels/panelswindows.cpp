#include "qv/ui/game/panels/panelsint.h"
#include "qv/ui/game/view/gmwindows.h"

void PanelsBindWindows() {
    GmBind(GM_SLOT_ANNOUNCEMENT, AnnouncementProc);
    GmBind(GM_SLOT_HELP, HelpGuideProc);
    GmBind(GM_SLOT_MISSIONS, MissionSelectProc);
    GmBind(GM_SLOT_QUEST_DONE, QuestDoneProc);
    GmBind(GM_SLOT_UNLOCK_ITEM, UnlockBlurbProc);
    GmHooksGet().help = {HelpGuideCreate, HelpGuideDestroy, HelpGuideReset};
}
