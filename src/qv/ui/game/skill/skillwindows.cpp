#include "qv/ui/game/skill/gmskillbar.h"
#include "qv/ui/game/skill/gmskilltext.h"

void SkillBindWindows() {
    GmBind(GM_SLOT_SKILL_BAR, GmSkillBarProc);
    GmHooksGet().useSkill = GmSkillUseHotKey;
}
