#include "qv/ui/game/skilllist/deckbuilder.h"
#include "qv/ui/game/skilllist/gmskillgroups.h"
#include "qv/ui/game/skilllist/learn.h"
#include "qv/ui/game/view/gmwindows.h"

void SkillListBindWindows() {
    GmBind(GM_SLOT_DECK_BUILDER, DeckBuilderProc);
    GmBind(GM_SLOT_SKILL_CAPTURE, LearnCaptureProc);
    GmBind(GM_SLOT_SKILL_PLACE, LearnPlaceProc);
    GmBind(GM_SLOT_TOME, LearnTomeProc);
    GmHooksGet().skillListAttribute = GmSkillGroupsOnAttribute;
    GmHooksGet().skillListHero = GmSkillGroupsOnHero;
    GmHooksGet().skillListSync = GmSkillGroupsSync;
    GmHooksGet().skillListClear = GmSkillGroupsClear;
}
