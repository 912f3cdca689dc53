// gameskills.h - skills in the sandbox: skill bars, casting, and effects.
//
// Players, heroes, henchmen and some monsters have a skill bar. Players choose which skills they use, the AI does it
// for all others. An agent walks into range, casts, and can use the skill again after its recharge time.
//
// What each skill does is in the table of gameskilleffects.cpp.
#pragma once
#include "qv/char/chcliskill.h"
#include "qv/const/constskill.h"
#include "sandbox/peer/game/combat/gamefight.h"
#include "sandbox/peer/game/gamerefusal.h"
#include <algorithm>

enum GameEffect : u32 {  // rows of ConstEffectGet
    GAME_EFFECT_ARROW = 143,
    GAME_EFFECT_BLESSING = 622,
    GAME_EFFECT_FLAME = 623,
    GAME_EFFECT_STONE = 625,
    GAME_EFFECT_FIREBALL = 626,
    GAME_EFFECT_LIGHTNING = 627,  // a beam between two agents
    GAME_EFFECT_SHADE = 630,
    GAME_EFFECT_GLEAM = 638,  // projectile of a spear
};

constexpr u32 GAME_NO_SKILL = 0;

struct GameSkillBar {
    struct Slot {
        u32 skill = 0;
        u32 copyIndex = 0;  // distinguishes slots with the same skill
        u32 adrenaline = 0;
        u32 readyMs = 0;  // end of the recharge
    };
    Slot slots[SKILL_SLOTS];
    u32 disabledSlots = 0;         // one bit per slot: the AI must not use it
    u32 pendingSlots = 0;          // one bit per slot: the client shows the skill as pending
    u32 previousNextAttackMs = 0;  // GameAgent::nextAttackMs at the last attack that gave adrenaline
    u32 lastAdrenalineMs = 0;      // 0: there is none to lose

    u32 FindSlot(u32 skill, u32 copyIndex = 0) const;  // returns SKILL_SLOTS if it is not on the bar
    void SetSlot(u32 slot, u32 skill, u32 copyIndex = 0);
    std::string ToSavedData() const;
    bool Load(const std::string & savedData);
};
// The one that new characters start with.
std::shared_ptr<GameSkillBar> GameMakeStartingSkillBar(u32 profession);

// --- using skills

// Begins immediately if the agent is in range and not busy. Otherwise the skill becomes one of its orders.
GameRefusal GameUseSkill(GameInstance & instance, GameAgent & agent, u32 slot, u32 targetId);
// For an order without a skill. Replaces the agent's orders, except for skills on the same target, and for those that
// are no attacks and in range: they come first.
void GameGiveOrder(GameInstance & instance, GameAgent & agent, GameOrder::Kind kind, u32 targetId);
// Players attack the target of a skill, unless they have no weapon, or another order than skills. New ones only press
// the keys of their skills, and would be defenceless without energy.
void GameAttackByDefault(GameAgent & agent, const GameAgent & target);
// A player commands a hero. If the target is unsuitable, the hero chooses another.
GameRefusal GameUseSkillOnCommand(GameInstance & instance, GameAgent & agent, u32 slot, u32 targetId);
// Sends nothing if the target has just died: the player sees that.
void GameSendSkillRefusal(GamePlayer & player, GameRefusal refusal, u32 targetId);
f32 GameGetSkillRange(const GameAgent & agent, u32 slot);
void GameBeginCast(GameInstance & instance, GameAgent & agent);  // the skill of its SKILL order
void GameStopCast(GameInstance & instance, GameAgent & agent);
void GameInterruptCast(GameInstance & instance, GameAgent & agent);   // by a foe: the skill has to recharge
void GameGainAdrenaline(GameInstance & instance, GameAgent & agent);  // as much as for one attack
void GameSkillTick(GameInstance & instance, u32 elapsedMs);
f32 GameGetEnergyRate(GameInstance & instance, const GameAgent & agent);  // fraction of maxEnergy per second
void GameSendEnergyRate(GameInstance & instance, const GameAgent & agent);

// --- effects of skills

u32 GameGetAttributeRank(const GameAgent & agent, u32 attribute);
inline u32 GameGetDefaultRank(u32 level) {  // in all attributes, for agents that have no attribute points
    constexpr u32 MAX_RANK = 12;
    return std::min(level, MAX_RANK);
}
enum GameSkillPurpose : u32 {  // in the order of the AI's priorities
    SKILL_PURPOSE_RESURRECT,
    SKILL_PURPOSE_HEAL,
    SKILL_PURPOSE_GIVE_ENERGY,
    SKILL_PURPOSE_FIGHT,
    SKILL_PURPOSES,
};
GameSkillPurpose GameGetSkillPurpose(u32 skill);
bool GameIsSkillUseful(GameInstance & instance, const GameAgent & target, u32 skill);  // for the AI
// All agents that are affected when the skill is used on the main target.
std::vector<u32> GameGetSkillTargets(GameInstance & instance, const GameAgent & caster, u32 skill,
                                     u32 mainTargetId);
void GameApplySkill(GameInstance & instance, GameAgent & caster, u32 skill, u32 targetId);
constexpr u32 GAME_CORPSE_DURATION_MS = 10000;  // minimum time from death to respawning
// The range from which `agent` can resurrect `deadAgent`; 0 if it has no such skill, or is too far away to help.
f32 GameGetResurrectRange(GameInstance & instance, const GameAgent & agent, const GameAgent & deadAgent);
struct GameSkillBuff {
    GameBuffKind kind = BUFF_NONE;
    u32 amount = 0;
    u32 seconds = 0;
};
GameSkillBuff GameGetSkillBuff(u32 skill, u32 rank);

// The rank of the attribute determines strength and duration.
void GameAddBuff(GameInstance & instance, GameAgent & target, u32 skill, u32 rank, const GameAgent & source);
u32 GameFindBuffSkill(GameInstance & instance, u32 buffId);  // returns its skill, or 0 if it has ended
// How many buffs cost the agent energy.
u32 GameCountUpkeepBuffs(GameInstance & instance, const GameAgent & agent);
u32 GameGetMorale(GameInstance & instance, u32 agentId);  // percent
void GameSetMorale(GameInstance & instance, u32 agentId, u32 percent);
u32 GameGetCounter(GameInstance & instance, u32 agentId);
bool GameHasBuff(GameInstance & instance, const GameAgent & agent, u32 skill);
void GameEndBuffsOfKind(GameInstance & instance, const GameAgent & agent, GameBuffKind kind);
void GameEndEnemyBuffs(GameInstance & instance, const GameAgent & agent);  // those from other teams

// --- skills of players

void GameSendProfessions(GamePlayer & viewer, const GameAgent & agent);
enum GameChangeOrigin : u32 {
    GAME_CHANGE_BY_SERVER,
    GAME_CHANGE_BY_CLIENT,  // the client expects an answer
};
void GameSendSkillBar(GamePlayer & player, u32 agentId, const GameSkillBar & skillBar,
                      GameChangeOrigin origin = GAME_CHANGE_BY_SERVER);
void GameSetSkillSlot(GamePlayer & player, u32 slot, u32 skill);  // on the player's own bar
// Removes skills of professions that the player, or the hero, no longer has.
void GameRemoveUnusableSkills(GamePlayer & player, u32 agentId);
void GameLearnSkill(GamePlayer & player, u32 skill);
std::vector<u32> GameGetLearnedSkills(GamePlayer & player);  // all that the character has learned
void GameSendSkills(GamePlayer & player);
std::vector<u32> GameGetLearnableSkills(GamePlayer & player);  // from a trainer
void GameOpenTome(GamePlayer & player, u32 itemId);            // offers the skills that the tome can teach
bool GameIsChoosingSkill(GamePlayer & player);                 // an offered skill, or a slot for it
