// What comes of skills.
#include "qv/const/consteffect.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gamefollow.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gameskills.h"
#include <algorithm>

namespace {

enum Whom : u8 {  // besides whom it is used on
    NOBODY_ELSE,
    FRIENDS_NEAR,
    FOES_NEAR,
    NEXT_FOE,
};
enum Deed : u8 {
    NOTHING_ELSE,
    FALLS,  // he is thrown down
    STOPS,  // what he casts
    RISES,
    TURNS,  // on who uses it
    GIVES_ADRENALINE,
    STRIKES_AGAIN,
    GIVES_ENERGY,  // from here on by the skill's first number
    HARMS,
    HEALS,
    DRAINS,  // harms him, and heals who uses it
    FREES,   // heals, and ends what foes have laid on him
};
constexpr u8 ONE = 3, SIX = 4;  // in place of a number of the skill's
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
    {.skill = 6, .lasts = LASTS_EMBERS, .amount = SIX},
    {.skill = 7, .deed = HARMS},
    {.skill = 8, .lasts = LASTS_DULL},
    {.skill = 9, .whom = FRIENDS_NEAR, .lasts = LASTS_GAIN, .amount = 1},
    {.skill = 10, .whom = FOES_NEAR, .lasts = LASTS_SLOW},
    {.skill = 12, .deed = GIVES_ENERGY},
    {.skill = 14, .lasts = LASTS_SLOW, .seconds = 1},
    {.skill = 15, .deed = FALLS},
    {.skill = 17, .lasts = LASTS_FIRM},
    {.skill = 18, .lasts = LASTS_BLOCK, .amount = 1},
    {.skill = 19, .whom = FRIENDS_NEAR, .lasts = LASTS_ARMOUR, .amount = 0, .seconds = 1},
    {.skill = 20, .whom = FOES_NEAR, .deed = TURNS},
    {.skill = 21, .deed = HEALS},
    {.skill = 22, .deed = HEALS},
    {.skill = 23, .lasts = LASTS_SHARP, .amount = 1},
    {.skill = 24, .lasts = LASTS_BRAND, .amount = 1},
    {.skill = 25, .whom = FRIENDS_NEAR, .lasts = LASTS_FAST},
    {.skill = 26, .deed = GIVES_ADRENALINE},
    {.skill = 27, .deed = HEALS},
    {.skill = 28, .whom = FRIENDS_NEAR, .deed = HEALS},
    {.skill = 29, .deed = RISES},
    {.skill = 30, .lasts = LASTS_BLOCK, .amount = 1},
    {.skill = 31, .lasts = LASTS_GAIN, .amount = 0},
    {.skill = 32, .whom = FRIENDS_NEAR, .lasts = LASTS_ARMOUR, .amount = 0, .seconds = 1},
    {.skill = 33, .lasts = LASTS_LOSS, .amount = 1},
    {.skill = 34, .deed = HARMS},
    {.skill = 35, .deed = HARMS, .lasts = LASTS_BLIND, .seconds = 1},
    {.skill = 36, .deed = GIVES_ENERGY},
    {.skill = 37, .whom = FRIENDS_NEAR, .deed = GIVES_ENERGY},
    {.skill = 38, .lasts = LASTS_GAIN, .amount = 1},
    {.skill = 39, .whom = FRIENDS_NEAR, .deed = HEALS},
    {.skill = 40, .deed = STOPS},
    {.skill = 41, .deed = HARMS},
    {.skill = 42, .whom = FOES_NEAR, .deed = HARMS},
    {.skill = 43, .deed = HARMS, .lasts = LASTS_LOSS, .amount = SIX, .seconds = 1},
    {.skill = 44, .whom = NEXT_FOE, .deed = HARMS},
    {.skill = 45, .deed = HARMS},
    {.skill = 46, .lasts = LASTS_SLOW},
    {.skill = 47, .whom = FOES_NEAR, .deed = FALLS},
    {.skill = 48, .lasts = LASTS_ARMOUR, .amount = 1},
    {.skill = 49, .lasts = LASTS_SPELLS_HEAL, .amount = 1},
    {.skill = 50, .whom = FOES_NEAR, .lasts = LASTS_LOSS, .amount = 0, .seconds = 1},
    {.skill = 51, .deed = FREES},
    {.skill = 52, .lasts = LASTS_EMBERS, .amount = 1},
    {.skill = 53, .whom = FRIENDS_NEAR, .lasts = LASTS_EMBERS, .amount = 1},
    {.skill = 54, .whom = FOES_NEAR, .deed = STOPS, .lasts = LASTS_DULL},
    {.skill = 58, .deed = HARMS},
    {.skill = 59, .deed = HEALS},
    {.skill = 60, .deed = HARMS},
    {.skill = 61, .deed = HEALS},
    {.skill = 62, .deed = GIVES_ENERGY},
    {.skill = 63, .whom = FRIENDS_NEAR, .deed = RISES},
    {.skill = 64, .lasts = LASTS_LOSS, .amount = 1},
    {.skill = 65, .deed = STRIKES_AGAIN},
    {.skill = 66, .lasts = LASTS_BLOCK, .amount = 1},
    {.skill = 67, .whom = FRIENDS_NEAR, .deed = FREES},
    {.skill = 68, .deed = DRAINS},
    {.skill = 69, .whom = FRIENDS_NEAR, .lasts = LASTS_ARMOUR, .amount = 0, .seconds = 1},
    {.skill = 70, .lasts = LASTS_SLOW, .seconds = 1},
    {.skill = 71, .lasts = LASTS_LOSS, .amount = 1, .seconds = 2},
    {.skill = 72, .deed = HEALS, .lasts = LASTS_GAIN, .amount = 1, .seconds = 2},
    {.skill = 73, .deed = STOPS},
    {.skill = 74, .deed = HEALS},
    {.skill = 75, .whom = FOES_NEAR, .lasts = LASTS_BLIND},
    {.skill = 76, .lasts = LASTS_LOSS, .amount = 1, .seconds = 2},
    {.skill = 77, .lasts = LASTS_BRAND, .amount = 1},
    {.skill = 78, .whom = FOES_NEAR, .deed = FALLS, .lasts = LASTS_LOSS, .amount = 0, .seconds = 1},
    {.skill = 79, .deed = STRIKES_AGAIN},
};
constexpr Promise PLAIN = {};
constexpr f32 NEAR = 350;

const Promise & PromiseOf(u32 skill) {
    const auto found = std::ranges::find(PROMISES, skill, &Promise::skill);
    return found == std::end(PROMISES) ? PLAIN : *found;
}

u32 NumberOf(const ConstSkill & row, u32 number, u32 rank) {
    constexpr u32 INSTEAD[] = {1, 6};
    return number < ONE ? SkillScaleValue(rank, row.numbers[number].low, row.numbers[number].high)
                        : INSTEAD[number - ONE];
}

}  // namespace

GameSkillLasts GameGetSkillLasts(u32 skill, u32 rank) {
    const ConstSkill & row = ConstSkillGet(skill);
    const Promise & promise = PromiseOf(skill);
    return {promise.lasts, NumberOf(row, promise.amount, rank), NumberOf(row, promise.seconds, rank)};
}

u32 GameRankIn(const GameAgent & agent, u32 attribute) {
    const GameAttribs * const own = GameAttribsOf(agent);
    return own ? own->RankOf(attribute) : GameRankAt(agent.level);
}

// --- what it is good for

GameSkillUse GameSkillUseOf(u32 skill) {
    switch (PromiseOf(skill).deed) {
    case RISES: return GAME_SKILL_RAISES;
    case HEALS:
    case FREES: return GAME_SKILL_HEALS;
    case GIVES_ENERGY: return GAME_SKILL_GIVES_ENERGY;
    default: return GAME_SKILL_FIGHTS;
    }
}

// There is nothing to stop, or he cannot be thrown down, and it does nothing else.
static bool IsInVain(const GameAgent & one, u32 skill) {
    const Promise & promise = PromiseOf(skill);
    const bool isInVain =
        (promise.deed == STOPS && !one.cast.skill) || (promise.deed == FALLS && one.lasting[LASTS_FIRM]);
    return isInVain && promise.lasts == GAME_LASTINGS && ConstSkillGet(skill).type != SKILL_TYPE_ATTACK;
}

bool GameSkillWorksOn(GameInstance & instance, const GameAgent & one, u32 skill) {
    constexpr f32 HURT = 0.6f, TIRED = 0.5f;
    constexpr u32 NOTICED_MS = 2000;
    const u32 lainMs = GameGetWorld(instance).time + GAME_LIES_MS - one.fallenMs;
    const Promise & promise = PromiseOf(skill);
    const bool onlyStays = promise.deed == NOTHING_ELSE && ConstSkillGet(skill).type != SKILL_TYPE_ATTACK;
    switch (GameSkillUseOf(skill)) {
    // It takes a moment to see that somebody has fallen, for him, too. All but players get up by themselves before a long
    // prayer has ended.
    case GAME_SKILL_RAISES:
        return one.IsDead() && lainMs >= NOTICED_MS &&
               (GameIsPlayed(one) || ConstSkillGet(skill).activation <= 0);
    case GAME_SKILL_HEALS: return !one.IsDead() && one.health < HURT;
    case GAME_SKILL_GIVES_ENERGY: return !one.IsDead() && one.energy < TIRED;
    default:
        return !one.IsDead() && !(onlyStays && GameHasBuff(instance, one, skill)) && !IsInVain(one, skill);
    }
}

f32 GameRaisesFrom(GameInstance & instance, const GameAgent & agent, const GameAgent & fallen) {
    constexpr f32 FARTHEST = 2500;
    if (!agent.bar || agent.IsDead() || !GameOwnerOf(instance, agent) || !GameOwnerOf(instance, fallen) ||
        !GameIsWith(instance, agent, fallen) || GameWayTo(instance, agent, fallen) >= FARTHEST)
        return 0;
    f32 reach = 0;
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        const u32 skill = agent.bar->slots[slot].skill;
        const bool isUsed = GameIsPlayed(agent) || !(agent.bar->disabled >> slot & 1);
        if (isUsed && GameSkillUseOf(skill) == GAME_SKILL_RAISES)
            reach =
                std::max(reach, PromiseOf(skill).whom == FRIENDS_NEAR ? NEAR : GameSkillRange(agent, slot));
    }
    return reach;
}

std::vector<u32> GameSkillBefalls(GameInstance & instance, const GameAgent & agent, u32 skill, u32 target) {
    const Whom whom = PromiseOf(skill).whom;
    const bool isForFoes = whom == FOES_NEAR || whom == NEXT_FOE;
    const GameAgent * const first = GameFindAgent(instance, target);
    std::vector<u32> befallen;
    if (!first) return befallen;
    if (target != agent.id || !isForFoes) befallen.push_back(target);
    const auto isMeant = [&](const GameAgent & other) {
        return isForFoes ? GameIsFoe(agent, other) : other.def == GAME_CHAR && other.team == agent.team;
    };
    if (whom == NEXT_FOE) {
        if (const GameAgent * const next = GameNearest(instance, *first, NEAR, isMeant))
            befallen.push_back(next->id);
    } else if (whom != NOBODY_ELSE) {
        for (const auto & [id, other] : GameGetWorld(instance).agents)
            if (id != target && isMeant(other) && GameWayTo(instance, *first, other) < NEAR)
                befallen.push_back(id);
    }
    return befallen;
}

// --- on one of those whom it befalls

static void Show(GameInstance & instance, const GameAgent & agent, const GameAgent & one,
                 const ConstSkill & row) {
    const u32 usual = one.team == agent.team ? GAME_EFFECT_BLESSING : GAME_EFFECT_SHADE;
    const u32 effect = row.effects[0] ? row.effects[0] : usual;
    const bool joins = effect == GAME_EFFECT_LIGHTNING;
    GameUpdate(instance, joins ? CHAR_UPDATE_EFFECT : CHAR_UPDATE_EFFECT_ALONE, one.id, agent.id, effect);
    for (u32 i = 1; i < ArrayLength(row.effects) && row.effects[i]; ++i)
        GameUpdate(instance, CHAR_UPDATE_EFFECT_ALONE, one.id, agent.id, row.effects[i]);
}

static void Wound(GameInstance & instance, GameAgent & agent, GameAgent & one, u32 skill, i32 points) {
    const f32 part = static_cast<f32>(points) / static_cast<f32>(one.maxHealth);
    if (!one.IsDead() && points)
        GameHurt(instance, one, part > 0 ? part * agent.strength : part, agent.id, skill);
}

struct Use {  // of a skill, as it began: he may bear other arms when an arrow lands
    u32 skill, rank;
    GameArms arms;
};

static void Do(GameInstance & instance, GameAgent & agent, GameAgent & one, const Use & use, u32 amount) {
    const u32 skill = use.skill;
    const i32 points = static_cast<i32>(amount);
    switch (PromiseOf(skill).deed) {
    case NOTHING_ELSE: return;
    case FALLS: return GameThrowDown(instance, one);
    case STOPS: return GameStopCast(instance, one);
    case RISES: return GameRise(instance, one);
    case TURNS:
        if (!GameIsPlayed(one)) one.order = {GameOrder::ATTACK, agent.id};
        return;
    case GIVES_ENERGY: {
        const f32 part = static_cast<f32>(amount) / static_cast<f32>(one.maxEnergy);
        if (one.IsDead()) return;
        one.energy = std::min(one.energy + part, 1.0f);
        return GameUpdateFloat(instance, CHAR_UPDATE_ENERGY, one.id, agent.id, part);
    }
    case GIVES_ADRENALINE: return GameWinAdrenaline(instance, one);
    case STRIKES_AGAIN: GameBlow(instance, agent, one, use.arms, 0, skill); return;
    case DRAINS: Wound(instance, agent, agent, skill, -points); [[fallthrough]];
    case HARMS: return Wound(instance, agent, one, skill, points);
    case FREES: GameEndForeignBuffs(instance, one); [[fallthrough]];
    case HEALS: return Wound(instance, agent, one, skill, -points);
    }
}

static void Befall(GameInstance & instance, GameAgent & agent, GameAgent & one, const Use & use) {
    const u32 skill = use.skill, rank = use.rank;
    const bool isForFallen = PromiseOf(skill).deed == RISES;
    if (one.team == agent.team && one.IsDead() != isForFallen) return;
    const ConstSkill & row = ConstSkillGet(skill);
    const u32 amount = NumberOf(row, 0, rank);
    if (row.type == SKILL_TYPE_ATTACK) {
        if (!GameBlow(instance, agent, one, use.arms, amount, skill)) return;
    } else if (one.team != agent.team) {
        if (one.isGoingHome) return GameMiss(instance, agent, one);
        GameProvoke(instance, one, agent);
        if (IsInVain(one, skill))
            return GameUpdate(instance, CHAR_UPDATE_DEFENCE, one.id, agent.id, CHAR_DEFENCE_NO_EFFECT);
    }
    Do(instance, agent, one, use, amount);
    if (PromiseOf(skill).lasts != GAME_LASTINGS && !one.IsDead())
        GameAddBuff(instance, one, skill, rank, agent);
    if (row.givesCombo) GameUpdate(instance, CHAR_UPDATE_COMBO, one.id, agent.id, one.combo = row.givesCombo);
    Show(instance, agent, one, row);  // the last one: it is seen where a missile lands
}

void GameSkillWorks(GameInstance & instance, GameAgent & agent, u32 skill, u32 target) {
    const ConstSkill & row = ConstSkillGet(skill);
    const u32 rank = row.title < CONST_TITLES && agent.player ? GameRankOfTitle(*agent.player, row.title)
                                                              : GameRankIn(agent, row.attribute);
    const Use use = {skill, rank, agent.arms};
    const auto works = [=, here = &instance](GameAgent & by, const GameAgent & first) {
        const u32 id = by.id;
        for (const u32 each : GameSkillBefalls(*here, by, skill, first.id)) {
            GameAgent * const one = GameFindAgent(*here, each);
            if (one && GameFindAgent(*here, id)) Befall(*here, by, *one, use);
        }
    };
    if (row.type == SKILL_TYPE_SPELL && agent.lasting[LASTS_SPELLS_HEAL])
        GameHurt(instance, agent,
                 -static_cast<f32>(agent.lasting[LASTS_SPELLS_HEAL]) / static_cast<f32>(agent.maxHealth),
                 agent.id);
    const GameAgent * const first = GameFindAgent(instance, target);
    if (!first) return;
    const u32 own = row.projectile < CONST_EFFECTS ? row.projectile : 0,
              missile = row.type == SKILL_TYPE_ATTACK ? agent.arms.missile : own;
    missile ? GameShoot(instance, agent, *first, missile, 0, works) : works(agent, *first);
}
