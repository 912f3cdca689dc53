// gameskills.h - what the sandbox's skills have to do with its other topics.
#pragma once
#include "qv/char/chcliskill.h"
#include "sandbox/peer/game/gameworld.h"

f32 GameEnergyRate(const GameAgent & agent);                  // the part that returns each second
void GamePutSkill(GamePlayer & player, u32 slot, u32 skill);  // on his bar
void GameLearnSkill(GamePlayer & player, u32 skill);          // he knows it
void GameOpenTome(GamePlayer & player, u32 item);             // offers what it can teach

struct GameBar {  // of somebody whom nobody plays
    u32 skills[SKILL_SLOTS] = {};
    u32 copies[SKILL_SLOTS] = {};
    u32 disabled = 0;  // a bit a slot: he does not use it by himself
};
GameBar GameBarOf(u32 profession);  // what one of them starts with

// It takes its time, but cannot be broken off. The player hears of its recharge.
void GameUseSkillAtOnce(GamePlayer & player, GameAgent & agent, u32 skill, u32 copy, u32 target);
