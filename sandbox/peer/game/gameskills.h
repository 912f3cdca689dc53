// gameskills.h - skills in the sandbox: who has which, how they are used, and what comes of them.
//
// Players, heroes, henchmen and some beasts have a bar. Players use its skills as they like, all others by themselves. Who
// uses one goes near enough, casts, and must wait until he can use it again.
//
// A blow does harm. What else the words of a skill promise stands in a table (gamedeeds.cpp), made of a few deeds.
#pragma once
#include "qv/char/chcliskill.h"
#include "qv/const/constskill.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/gameworld.h"
#include <algorithm>

enum GameEffect : u32 {  // rows of ConstEffectGet
    GAME_EFFECT_ARROW = 143,
    GAME_EFFECT_BLESSING = 622,
    GAME_EFFECT_FLAME = 623,
    GAME_EFFECT_STONE = 625,
    GAME_EFFECT_FIREBALL = 626,
    GAME_EFFECT_LIGHTNING = 627,  // joins two bodies
    GAME_EFFECT_SHADE = 630,
    GAME_EFFECT_GLEAM = 638,  // leaves a spear
};

struct GameBar {
    struct Slot {
        u32 skill = 0;
        u32 copy = 0;
        u32 adrenaline = 0;
        u32 readyMs = 0;  // from when on
    };
    Slot slots[SKILL_SLOTS];
    u32 disabled = 0;           // a bit a slot: he does not use it by himself
    u32 pending = SKILL_SLOTS;  // that he is going to use, as the player was told
    u32 lastBlow = 0;           // that has won him adrenaline,
    u32 gainedMs = 0;           // and when

    u32 Find(u32 skill, u32 copy) const;  // SKILL_SLOTS: it is not there
    void Set(u32 slot, u32 skill, u32 copy);
    std::string Store() const;
    bool Load(const std::string & stored);  // false: it is none
};
std::shared_ptr<GameBar> GameBarOf(u32 profession);  // what one of them starts with

// --- use

GameRefusal GameUseSkill(GameInstance & instance, GameAgent & agent, u32 slot, u32 target);
// As somebody else tells him to: if it is not for that target, he finds one himself.
GameRefusal GameUseSkillAsTold(GameInstance & instance, GameAgent & agent, u32 slot, u32 target);
void GameTellSkillRefused(GamePlayer & player, GameRefusal why, u32 target);  // unless he sees it himself
f32 GameSkillRange(const GameAgent & agent, u32 slot);
void GameBeginCast(GameInstance & instance, GameAgent & agent);  // his order's, once he is near enough
void GameStopCast(GameInstance & instance, GameAgent & agent);
void GameWinAdrenaline(GameInstance & instance, GameAgent & agent);  // by a strike
void GameCastTick(GameInstance & instance, u32 ms);
f32 GameEnergyRate(GameInstance & instance, const GameAgent & agent);  // the part that returns each second
void GameTellEnergyRate(GameInstance & instance, const GameAgent & agent);

// --- what comes of it

u32 GameRankIn(const GameAgent & agent, u32 attribute);
inline u32 GameRankAt(u32 level) {  // of all who do not learn it as players do
    constexpr u32 BEST = 12;
    return std::min(level, BEST);
}
enum GameSkillUse : u32 {  // what it is good for; those who choose by themselves begin with the first
    GAME_SKILL_RAISES,
    GAME_SKILL_HEALS,
    GAME_SKILL_GIVES_ENERGY,
    GAME_SKILL_FIGHTS,
    GAME_SKILL_USES,
};
GameSkillUse GameSkillUseOf(u32 skill);
bool GameSkillWorksOn(GameInstance & instance, const GameAgent & one,
                      u32 skill);  // it is not wasted on him now
// All whom it befalls when it is used on somebody.
std::vector<u32> GameSkillBefalls(GameInstance & instance, const GameAgent & agent, u32 skill, u32 target);
void GameSkillWorks(GameInstance & instance, GameAgent & agent, u32 skill, u32 target);
constexpr u32 GAME_LIES_MS = 10000;  // whoever has fallen, at least, if nobody raises him
// How near he must come to raise the fallen one. 0: he does not know how, or cannot come in time.
f32 GameRaisesFrom(GameInstance & instance, const GameAgent & agent, const GameAgent & fallen);
struct GameSkillLasts {
    GameLasting what = GAME_LASTINGS;  // GAME_LASTINGS: nothing that counts
    u32 amount = 0;
    u32 seconds = 0;
};
GameSkillLasts GameGetSkillLasts(u32 skill, u32 rank);

void GameAddBuff(GameInstance & instance, GameAgent & target, u32 skill, u32 rank, const GameAgent & source);
u32 GameFindBuff(GameInstance & instance, u32 buff);                  // its skill; 0: it is over
u32 GameUpkeepsOf(GameInstance & instance, const GameAgent & agent);  // how many he keeps up
u32 GameMoraleOf(GameInstance & instance, u32 agent);                 // percent
void GameSetMorale(GameInstance & instance, u32 agent, u32 percent);
u32 GameCounterOf(GameInstance & instance, u32 agent);
bool GameHasBuff(GameInstance & instance, const GameAgent & agent, u32 skill);
void GameEndBuffs(GameInstance & instance, const GameAgent & agent, GameLasting what);
void GameEndForeignBuffs(GameInstance & instance, const GameAgent & agent);  // that foes have laid on him

// --- what players know

void GamePutSkill(GamePlayer & player, u32 slot, u32 skill);  // on his bar
// From his bar, or a hero's: those of professions that he has given up.
void GameDropForeignSkills(GamePlayer & player, u32 agent);
void GameLearnSkill(GamePlayer & player, u32 skill);  // he knows it
std::vector<u32> GameSkillsOf(GamePlayer & player);   // all that he knows now
void GameTellSkills(GamePlayer & player);
std::vector<u32> GameSkillsToLearn(GamePlayer & player);  // from a trainer
void GameOpenTome(GamePlayer & player, u32 item);         // offers what it can teach
bool GameIsChoosingSkill(GamePlayer & player);            // one that he was offered, or a place for it
