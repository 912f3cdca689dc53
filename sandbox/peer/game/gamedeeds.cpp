// What comes of skills.
#include "qv/const/consteffect.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameskills.h"
#include <algorithm>

namespace {

enum Whom : u8 {  // besides whom it is used on
    NOBODY_ELSE,
    FRIENDS_NEAR,
    FOES_NEAR,
};
enum Deed : u8 {
    NOTHING_ELSE,
    FALLS,  // he is thrown down
    STOPS,  // what he casts
    RISES,
    TURNS,  // on who uses it
    GIVES_ENERGY,
    GIVES_ADRENALINE,
    HARMS,  // these two by the skill's first number
    HEALS,
};
constexpr u8 ONE = 3;  // in place of a number of the skill's
struct Promise {
    u32 skill;
    Whom whom = NOBODY_ELSE;
    Deed deed = NOTHING_ELSE;
    GameLasting lasts = GAME_LASTINGS;
    u8 amount = ONE;  // of what lasts: which number says it,
    u8 seconds = 0;   // and which, how long
};
constexpr Promise PROMISES[] = {
    {.skill = 2, .deed = FALLS},
    {.skill = 3, .deed = HEALS},
    {.skill = 4, .deed = HEALS},
    {.skill = 5, .lasts = LASTS_GLASS},
    {.skill = 6, .lasts = LASTS_EMBERS},
    {.skill = 7, .deed = HARMS},
    {.skill = 8, .lasts = LASTS_DULL},
    {.skill = 10, .whom = FOES_NEAR, .lasts = LASTS_SLOW},
    {.skill = 12, .deed = GIVES_ENERGY},
    {.skill = 14, .lasts = LASTS_SLOW, .seconds = 1},
    {.skill = 15, .deed = FALLS},
    {.skill = 17, .lasts = LASTS_FIRM},
    {.skill = 19, .whom = FRIENDS_NEAR, .lasts = LASTS_ARMOUR, .amount = 0, .seconds = 1},
    {.skill = 20, .whom = FOES_NEAR, .deed = TURNS},
    {.skill = 21, .deed = HEALS},
    {.skill = 22, .deed = HEALS},
    {.skill = 26, .deed = GIVES_ADRENALINE},
    {.skill = 27, .deed = HEALS},
    {.skill = 28, .whom = FRIENDS_NEAR, .deed = HEALS},
    {.skill = 29, .deed = RISES},
    {.skill = 31, .lasts = LASTS_GAIN, .amount = 0},
    {.skill = 33, .lasts = LASTS_LOSS, .amount = 1},
    {.skill = 34, .deed = HARMS},
    {.skill = 35, .deed = HARMS},
    {.skill = 36, .deed = GIVES_ENERGY},
    {.skill = 39, .whom = FRIENDS_NEAR, .deed = HEALS},
    {.skill = 40, .deed = STOPS},
    {.skill = 41, .deed = HARMS},
    {.skill = 42, .whom = FOES_NEAR, .deed = HARMS},
    {.skill = 43, .deed = HARMS},
    {.skill = 44, .deed = HARMS},
    {.skill = 45, .deed = HARMS},
    {.skill = 46, .lasts = LASTS_SLOW},
    {.skill = 47, .whom = FOES_NEAR, .deed = FALLS},
    {.skill = 48, .lasts = LASTS_ARMOUR, .amount = 1},
    {.skill = 49, .lasts = LASTS_SPELLS_HEAL, .amount = 1},
    {.skill = 50, .whom = FOES_NEAR, .deed = HARMS},
    {.skill = 51, .deed = HEALS},
    {.skill = 58, .deed = HARMS},
    {.skill = 59, .deed = HEALS},
    {.skill = 60, .deed = HARMS},
    {.skill = 61, .deed = HEALS},
    {.skill = 62, .deed = GIVES_ENERGY},
    {.skill = 63, .whom = FRIENDS_NEAR, .deed = RISES},
};
constexpr Promise PLAIN = {};

const Promise & PromiseOf(u32 skill) {
    const auto found = std::ranges::find(PROMISES, skill, &Promise::skill);
    return found == std::end(PROMISES) ? PLAIN : *found;
}

u32 NumberOf(const ConstSkill & row, u32 number, u32 rank) {
    return number < ONE ? SkillScaleValue(rank, row.numbers[number].low, row.numbers[number].high) : 1;
}

}  // namespace

bool GameSkillHeals(u32 skill) { return PromiseOf(skill).deed == HEALS; }

bool GameSkillStays(const ConstSkill & row) {
    switch (row.type) {
    case SKILL_TYPE_FOOTING:
    case SKILL_TYPE_BANE:
    case SKILL_TYPE_OATH:
    case SKILL_TYPE_VOW:
    case SKILL_TYPE_GUISE:
    case SKILL_TYPE_BRAND:
    case SKILL_TYPE_REFRAIN:
    case SKILL_TYPE_EDGE: return true;
    default: return false;
    }
}

GameSkillLasts GameGetSkillLasts(u32 skill, u32 rank) {
    constexpr u32 EMBERS = 6;  // points
    const ConstSkill & row = ConstSkillGet(skill);
    const Promise & promise = PromiseOf(skill);
    return {promise.lasts, promise.lasts == LASTS_EMBERS ? EMBERS : NumberOf(row, promise.amount, rank),
            NumberOf(row, promise.seconds, rank)};
}

// A player is as good as he has learned to be, all others as their level says.
u32 GameRankOf(const GameAgent & agent, u32 skill) {
    return GameIsPlayed(agent) ? GameAttributeOf(*agent.player, ConstSkillGet(skill).attribute)
                               : GameRankAt(agent.level);
}

// --- on one of those whom it befalls

static void Show(GameInstance & instance, const GameAgent & agent, const GameAgent & one,
                 const ConstSkill & row) {
    const u32 usual = one.team == agent.team ? GAME_EFFECT_BLESSING : GAME_EFFECT_FLAME;
    const u32 effect = row.effects[0] ? row.effects[0] : usual;
    const bool joins = effect == GAME_EFFECT_LIGHTNING;
    GameUpdate(instance, joins ? CHAR_UPDATE_EFFECT : CHAR_UPDATE_EFFECT_ALONE, one.id, agent.id, effect);
}

// What it does to his health is told with its name.
static void Wound(GameInstance & instance, GameAgent & agent, GameAgent & one, u32 skill, i32 points) {
    const f32 part = static_cast<f32>(points) / static_cast<f32>(one.maxHealth);
    if (one.IsDead() || !points) return;
    GameUpdate(instance, CHAR_UPDATE_SKILL_OF_DAMAGE, one.id, agent.id, skill);
    GameHurt(instance, one, part > 0 ? part * agent.strength : part, agent.id);
}

static void Do(GameInstance & instance, GameAgent & agent, GameAgent & one, u32 skill, u32 amount) {
    switch (PromiseOf(skill).deed) {
    case NOTHING_ELSE: return;
    case FALLS: return GameThrowDown(instance, one);
    case STOPS:
        if (one.cast.skill) GameUpdate(instance, CHAR_UPDATE_SKILL_INTERRUPT, one.id);
        return GameStopCast(instance, one);
    case RISES: return GameRise(instance, one);
    case TURNS:
        if (!GameIsPlayed(one) && !one.isGoingHome) one.order = {GameOrder::ATTACK, agent.id};
        return;
    case GIVES_ENERGY: {
        const f32 part = static_cast<f32>(amount) / static_cast<f32>(one.maxEnergy);
        one.energy = std::min(one.energy + part, 1.0f);
        return GameUpdateFloat(instance, CHAR_UPDATE_ENERGY, one.id, agent.id, part);
    }
    case GIVES_ADRENALINE: return GameWinAdrenaline(instance, one);
    case HARMS: return Wound(instance, agent, one, skill, static_cast<i32>(amount));
    case HEALS: return Wound(instance, agent, one, skill, -static_cast<i32>(amount));
    }
}

static void Befall(GameInstance & instance, GameAgent & agent, GameAgent & one, u32 skill, u32 rank) {
    const ConstSkill & row = ConstSkillGet(skill);
    const u32 amount = NumberOf(row, 0, rank);
    const bool stays = GameSkillStays(row) || PromiseOf(skill).lasts != GAME_LASTINGS;
    Do(instance, agent, one, skill, amount);
    if (stays && !one.IsDead()) GameAddBuff(instance, one, skill, rank, agent);
    if (row.givesCombo) GameUpdate(instance, CHAR_UPDATE_COMBO, one.id, agent.id, one.combo = row.givesCombo);
    if (row.type == SKILL_TYPE_ATTACK && !one.IsDead()) {
        if (!one.lasting[LASTS_GLASS])
            GameUpdate(instance, CHAR_UPDATE_SKILL_OF_DAMAGE, one.id, agent.id, skill);
        GameBlow(instance, agent, one, amount);
    }
    Show(instance, agent, one, row);  // the last one: it is seen where a missile lands
}

void GameSkillWorks(GameInstance & instance, GameAgent & agent, u32 skill, u32 target) {
    constexpr f32 NEAR = 350;
    const ConstSkill & row = ConstSkillGet(skill);
    const Promise & promise = PromiseOf(skill);
    const u32 rank = GameRankOf(agent, skill);
    const GameAgent * const first = GameFindAgent(instance, target);
    if (!first) return;
    std::vector<u32> befallen;
    if (target != agent.id || promise.whom != FOES_NEAR) befallen.push_back(target);
    for (const auto & [id, other] : GameGetWorld(instance).agents) {
        const bool isMeant = promise.whom == FOES_NEAR ? GameIsFoe(agent, other)
                             : promise.whom == FRIENDS_NEAR
                                 ? other.def == GAME_CHAR && other.team == agent.team
                                 : false;
        if (isMeant && id != target && GameWayTo(instance, *first, other) < NEAR) befallen.push_back(id);
    }
    if (row.projectile < CONST_EFFECTS) GameShoot(instance, agent, *first, row.projectile);
    if (row.type == SKILL_TYPE_SPELL && agent.lasting[LASTS_SPELLS_HEAL])
        GameHurt(instance, agent,
                 -static_cast<f32>(agent.lasting[LASTS_SPELLS_HEAL]) / static_cast<f32>(agent.maxHealth),
                 agent.id);
    for (const u32 id : befallen) {
        GameAgent * const one = GameFindAgent(instance, id);
        if (one && GameFindAgent(instance, agent.id)) Befall(instance, agent, *one, skill, rank);
    }
}
