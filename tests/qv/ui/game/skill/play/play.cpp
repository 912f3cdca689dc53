// The skill bar in an outpost and in combat.
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constkey.h"
#include "qv/const/constskill.h"
#include "qv/ui/game/controls/gmhud.h"
#include "testlib/player/town.h"

// Returns the first slot whose skill damages an enemy immediately.
static u32 FindAttackSlot(u32 ownAgent) {
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        u32 skill = 0, copyIndex = 0;
        CharCliSkillGetHotKey(ownAgent, slot, &skill, &copyIndex);
        const ConstSkill & skillData = ConstSkillGet(skill);
        const bool damagesImmediately =
            skillData.type == SKILL_TYPE_SPELL || skillData.type == SKILL_TYPE_ATTACK;
        if (skill && skillData.target == SKILL_TARGET_FOE && damagesImmediately && !skillData.adrenaline)
            return slot;
    }
    return SKILL_SLOTS;
}

TEST(SkillBar, KeyUsesSkillOnTarget) {
    Player player;
    EnterTown(player);
    EXPECT_TRUE(player.Find("SkillBar"));
    player.TakeScreenshot("skills_town");
    TravelTo(player, WILDS);
    const u32 ownAgent = CharCliAgentGetControlled(), slot = FindAttackSlot(ownAgent);
    ASSERT_LT(slot, SKILL_SLOTS);
    player.PressKey(GmGetActionKey(CONST_KEY_TARGET_NEAREST_FOE));
    const u32 enemy = AvSelectGetTarget();
    ASSERT_TRUE(enemy);
    player.PressKey(GmGetActionKey(CONST_KEY_SKILL1 + slot));
    player.WaitUntil(
        [=] { return CharCliSkillGetRechargeMs(ownAgent, slot) || CharCliSkillIsCasting(ownAgent, slot); });
    player.WaitUntil([=] { return AvGetHealth(enemy).fraction < 1; });
    player.Wait(300);
    player.TakeScreenshot("skills_fight");
}
