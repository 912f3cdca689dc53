// The skill bar as a player meets it: in the town, and before a beast.
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constkey.h"
#include "qv/const/constskill.h"
#include "qv/ui/game/controls/gmhud.h"
#include "testlib/player/town.h"

// The first one on his bar that hurts a foe when it reaches him.
static u32 FindAttack(u32 own) {
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        u32 skill = 0, copy = 0;
        CharCliSkillGetHotKey(own, slot, &skill, &copy);
        const ConstSkill & row = ConstSkillGet(skill);
        const bool harmsAtOnce = row.type == SKILL_TYPE_SPELL || row.type == SKILL_TYPE_ATTACK;
        if (skill && row.target == SKILL_TARGET_FOE && harmsAtOnce && !row.adrenaline) return slot;
    }
    return SKILL_SLOTS;
}

TEST(SkillBar, ServesInAFight) {
    Player player;
    EnterTown(player);
    EXPECT_TRUE(player.Find("SkillBar"));
    player.TakeScreenshot("skills_town");
    TravelTo(player, WILDS);
    const u32 own = CharCliAgentGetControlled(), slot = FindAttack(own);
    ASSERT_LT(slot, SKILL_SLOTS);
    player.PressKey(GmGetActionKey(CONST_KEY_TARGET_NEAREST_FOE));
    const u32 foe = AvSelectGetTarget();
    ASSERT_TRUE(foe);
    player.PressKey(GmGetActionKey(CONST_KEY_SKILL1 + slot));
    player.WaitUntil(
        [=] { return CharCliSkillGetRechargeMs(own, slot) || CharCliSkillIsCasting(own, slot); });
    player.WaitUntil([=] { return AvGetHealth(foe).fraction < 1; });
    player.Wait(300);
    player.TakeScreenshot("skills_fight");
}
