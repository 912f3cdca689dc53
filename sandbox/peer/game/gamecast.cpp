// How skills are used, by players and by all others.
#include "qv/char/chcli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chcliskill.h"
#include "sandbox/peer/game/gamefollow.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameskills.h"
#include <algorithm>
#include <cmath>
#include <cstring>

u32 GameBar::Find(u32 skill, u32 copy) const {
    u32 slot = 0;
    while (slot < SKILL_SLOTS && (slots[slot].skill != skill || slots[slot].copy != copy)) ++slot;
    return slot;
}
void GameBar::Set(u32 slot, u32 skill, u32 copy) {
    if (slots[slot].skill != skill) disabled &= ~(1u << slot);  // the former one was meant
    slots[slot] = {.skill = skill, .copy = copy};
}

std::string GameBar::Store() const {
    std::string stored;
    for (const Slot & slot : slots)
        for (const u32 word : {slot.skill, slot.copy})
            stored.append(reinterpret_cast<const char *>(&word), sizeof(word));
    return stored;
}
bool GameBar::Load(const std::string & stored) {
    u32 words[SKILL_SLOTS][2];
    if (stored.size() != sizeof(words)) return false;
    std::memcpy(words, stored.data(), sizeof(words));
    for (u32 i = 0; i < SKILL_SLOTS; ++i) Set(i, words[i][0], words[i][1]);
    return true;
}

f32 GameEnergyRate(GameInstance & instance, const GameAgent & agent) {
    constexpr f32 POINTS = 1;  // which each skill that he keeps up costs
    const f32 upkeep = static_cast<f32>(GameUpkeepsOf(instance, agent));
    return agent.IsDead() ? 0 : (POINTS - upkeep) / static_cast<f32>(agent.maxEnergy);
}
void GameTellEnergyRate(GameInstance & instance, const GameAgent & agent) {
    GameUpdateFloat(instance, CHAR_UPDATE_ENERGY_NOW, agent.id, 0, agent.energy);
    GameUpdateFloat(instance, CHAR_UPDATE_ENERGY_RATE, agent.id, 0, GameEnergyRate(instance, agent));
}

// --- who sees the bar hears how far it is

static void TellPending(GameAgent & agent, u32 slot) {  // SKILL_SLOTS: nothing any more
    const u32 before = std::exchange(agent.bar->pending, slot);
    for (const auto & [which, isPending] : {std::pair{before, false}, std::pair{slot, true}})
        if (which < SKILL_SLOTS && agent.master)
            agent.master->Send(SkillTellPending{.agent = agent.id,
                                                .skill = agent.bar->slots[which].skill,
                                                .copy = agent.bar->slots[which].copy,
                                                .isPending = isPending});
}
static void TellCasting(const GameAgent & agent, u32 slot) {
    if (agent.master) agent.master->Send(SkillTellCasting{.agent = agent.id, .slot = slot});
}
static void TellAdrenaline(const GameAgent & agent, bool hasGained) {
    SkillTellAdrenaline tell = {.agent = agent.id, .hasGained = hasGained, .values = {SKILL_SLOTS, {}}};
    for (u32 i = 0; i < SKILL_SLOTS; ++i) tell.values.items[i] = agent.bar->slots[i].adrenaline;
    if (agent.master) agent.master->Send(tell);
}

// --- whether he can

// What is dearer than all that he can have, as after some falls, takes all of it: else no waiting would help.
static f32 CostOf(const GameAgent & agent, const ConstSkill & row) {
    return std::min(static_cast<f32>(ConstSkillGetEnergy(row.energy)) / static_cast<f32>(agent.maxEnergy),
                    1.0f);
}
static bool Suffers(const GameAgent & target, u32 conditions) {
    constexpr std::pair<SkillCondition, u32> BLOWS[] = {
        {SKILL_AFTER_FIRST, 1}, {SKILL_AFTER_SECOND, 2}, {SKILL_AFTER_THIRD, 3}};
    for (const auto & [condition, blow] : BLOWS)
        if (conditions & condition && target.combo != blow) return false;
    return (!(conditions & SKILL_AFTER_VOW) || target.status & CHAR_STATUS_VOW) &&
           (!(conditions & SKILL_AFTER_BANE) || target.status & CHAR_STATUS_BANE);
}
static bool IsFor(const ConstSkill & row, const GameAgent & agent, const GameAgent * other) {
    const bool isFriend = other && other->def == GAME_CHAR && (other == &agent || other->team == agent.team);
    switch (row.target) {
    case SKILL_TARGET_FOE: return other && GameIsFoe(agent, *other) && Suffers(*other, row.combo);
    case SKILL_TARGET_ALLY: return isFriend && !other->IsDead();
    case SKILL_TARGET_OTHER_ALLY: return isFriend && other != &agent && !other->IsDead();
    case SKILL_TARGET_FALLEN_ALLY: return isFriend && other->IsDead();
    default: return true;
    }
}
static GameRefusal MayUse(GameInstance & instance, const GameAgent & agent, u32 number, u32 target) {
    constexpr f32 ROUNDED = 0.001f;  // of a point: bars do not show it either
    if (!agent.bar || number >= SKILL_SLOTS || !agent.bar->slots[number].skill || agent.IsDead())
        return REFUSED_SILENTLY;
    const GameBar::Slot & slot = agent.bar->slots[number];
    const ConstSkill & row = ConstSkillGet(slot.skill);
    const GameAgent * const other = GameFindAgent(instance, target);
    if (agent.cast.skill) return agent.cast.slot == number ? REFUSED_SILENTLY : REFUSED_BUSY;
    if (static_cast<i32>(slot.readyMs - GameGetWorld(instance).time) > 0) return REFUSED_NOT_READY;
    const bool isArmed = agent.arms.weapon || !GameAttribsOf(agent);  // beasts strike without any
    if (row.weapons && !isArmed) return REFUSED_NO_WEAPON;
    if (row.weapons && agent.arms.weapon && !(row.weapons & agent.arms.weapon)) return REFUSED_WEAPON;
    if (slot.adrenaline < row.adrenaline) return REFUSED_NO_ADRENALINE;
    if (agent.energy + ROUNDED / static_cast<f32>(agent.maxEnergy) < CostOf(agent, row))
        return REFUSED_NO_ENERGY;
    if (IsFor(row, agent, other)) return REFUSED_NOT;
    if (row.target == SKILL_TARGET_FOE) {
        if (other && GameIsFoe(agent, *other)) return REFUSED_TOO_EARLY;
        return other && other->isGoingHome ? REFUSED_GIVES_UP : REFUSED_NO_FOE;
    }
    return other && other->team == agent.team ? REFUSED_NOT_ON_HIM : REFUSED_NO_FRIEND;
}

f32 GameSkillRange(const GameAgent & agent, u32 slot) {
    constexpr f32 TOUCH = 110, FAR = 1000;
    const ConstSkill & row = ConstSkillGet(agent.bar->slots[slot].skill);
    if (row.type == SKILL_TYPE_ATTACK) return agent.arms.range;
    return row.flags & SKILL_TOUCH ? TOUCH : row.flags & SKILL_HALF_RANGE ? FAR / 2 : FAR;
}

static f32 SecondsOf(const GameAgent & agent, const ConstSkill & row) {
    constexpr f32 DULL = 2;            // how much longer
    constexpr u32 QUICK_THOUGHT = 17;  // an attribute: each rank takes a part of it
    constexpr f32 QUICKER = 0.02f;
    const f32 slower = agent.lasting[LASTS_DULL] ? DULL : 1;
    if (row.type == SKILL_TYPE_ATTACK)
        return slower *
               (row.activation > 0 ? row.activation : 0.001f * static_cast<f32>(agent.arms.intervalMs));
    const f32 rank = GameAttribsOf(agent) ? static_cast<f32>(GameRankIn(agent, QUICK_THOUGHT)) : 0;
    return slower * row.activation * (1 - QUICKER * rank);
}
// When it does its work: a blow lands in the middle of its time, as clients show it.
static f32 SecondsUntil(const GameAgent & agent, const ConstSkill & row) {
    constexpr f32 LANDS = 0.5f;
    return SecondsOf(agent, row) * (row.type == SKILL_TYPE_ATTACK ? LANDS : 1);
}

static bool IsAttacked(GameInstance & instance, const GameAgent & agent) {
    return std::ranges::any_of(GameGetWorld(instance).agents, [&](const auto & other) {
        return other.second.order.target == agent.id && GameIsFoe(agent, other.second);
    });
}

// Who of his own needs it most: he has least of what it gives, or a foe attacks him. Null: nobody needs it.
template <class Wanted>
static const GameAgent * FindFriend(GameInstance & instance, const GameAgent & agent, u32 skill,
                                    Wanted isWanted) {
    constexpr f32 NEAR = 1000;
    const auto has = [&](const GameAgent & one) {
        switch (GameSkillUseOf(skill)) {
        case GAME_SKILL_RAISES: return GameWayTo(instance, agent, one);
        case GAME_SKILL_HEALS: return one.health;
        case GAME_SKILL_GIVES_ENERGY: return one.energy;
        default: return IsAttacked(instance, one) ? 0.0f : 1.0f;
        }
    };
    const GameAgent * neediest = isWanted(agent) ? &agent : nullptr;
    f32 least = neediest ? has(agent) : INFINITY;
    for (const auto & [id, one] : GameGetWorld(instance).agents) {
        if (id == agent.id || !isWanted(one) || GameWayTo(instance, agent, one) >= NEAR) continue;
        if (const f32 part = has(one); part < least) neediest = &one, least = part;
    }
    return neediest;
}

// On whom he would use it now; 0: on nobody. Only healing does not wait for a fight.
static u32 FindUse(GameInstance & instance, const GameAgent & agent, u32 skill) {
    const ConstSkill & row = ConstSkillGet(skill);
    const u32 foe = agent.order.kind == GameOrder::ATTACK ? agent.order.target : 0;
    if (!foe && GameSkillUseOf(skill) > GAME_SKILL_HEALS) return 0;
    const auto worksOn = [&](const GameAgent & one) {
        return IsFor(row, agent, &one) && GameSkillWorksOn(instance, one, skill) &&
               (one.team != agent.team || GameIsWith(instance, agent, one));
    };
    if (row.target == SKILL_TARGET_FOE) {
        const GameAgent * const one = GameFindAgent(instance, foe);
        if (!one || !worksOn(*one)) return 0;
        // Blows begin where they land: on the way there he still hears what he is told.
        return row.type == SKILL_TYPE_ATTACK && GameWayTo(instance, agent, *one) > agent.arms.range ? 0 : foe;
    }
    if (row.target == SKILL_TARGET_NONE) {
        const std::vector<u32> befallen = GameSkillBefalls(instance, agent, skill, agent.id);
        const bool isOfUse =
            std::ranges::any_of(befallen, [&](u32 one) { return worksOn(*GameFindAgent(instance, one)); });
        return isOfUse ? agent.id : 0;
    }
    const GameAgent * const friendly = FindFriend(instance, agent, skill, worksOn);
    return friendly ? friendly->id : 0;
}

static void Finish(GameInstance & instance, GameAgent & agent);

// At once, or later: when he is near enough, and on his feet.
GameRefusal GameUseSkill(GameInstance & instance, GameAgent & agent, u32 slot, u32 target) {
    const bool isDone =
        agent.cast.skill && static_cast<i32>(GameGetWorld(instance).time - agent.cast.endMs) >= 0;
    if (isDone) Finish(instance, agent);  // what takes no time keeps nobody from the next one
    if (const GameRefusal refusal = MayUse(instance, agent, slot, target)) return refusal;
    if (ConstSkillGet(agent.bar->slots[slot].skill).target == SKILL_TARGET_NONE) target = agent.id;
    const GameOrder before = agent.order;
    agent.order = {GameOrder::SKILL, target, slot, before.next};
    if (before.kind == GameOrder::ATTACK || (before.kind != GameOrder::SKILL && GameIsPlayed(agent)))
        agent.order.next = {before.kind, before.target};  // who is not played thinks anew of all but his foe
    const bool isNear =
        GameWayTo(instance, agent, *GameFindAgent(instance, target)) <= GameSkillRange(agent, slot);
    const bool isNow = isNear && !agent.Lies(GameGetWorld(instance).time);
    const bool takesTime = SecondsOf(agent, ConstSkillGet(agent.bar->slots[slot].skill)) > 0;
    if (!isNow || takesTime) TellPending(agent, slot);
    if (isNow) GameBeginCast(instance, agent);
    if (!isNow || takesTime) return REFUSED_NOT;
    agent.order = before;  // he goes on with what he was about to do
    if (before.kind == GameOrder::SKILL) TellPending(agent, before.slot);
    return REFUSED_NOT;
}

// Whom he is to use it on who has told him so with somebody else before his eyes: himself, if he needs it.
static u32 FindMeant(GameInstance & instance, const GameAgent & agent, u32 skill) {
    if (ConstSkillGet(skill).target == SKILL_TARGET_FOE) return agent.order.target;
    const GameAgent * const teller = agent.master ? GameAgentOf(*agent.master) : nullptr;
    const bool isThere = teller && !teller->IsDead();
    if (isThere && GameSkillUseOf(skill) == GAME_SKILL_HEALS && teller->health < 1) return teller->id;
    const u32 own = FindUse(instance, agent, skill);
    return own ? own : isThere ? teller->id : agent.id;
}
GameRefusal GameUseSkillAsTold(GameInstance & instance, GameAgent & agent, u32 slot, u32 target) {
    constexpr u32 STANDS_MS = 5000;  // then he may think of something else on the way
    GameRefusal refusal = GameUseSkill(instance, agent, slot, target);
    if (refusal == REFUSED_NO_FOE || refusal == REFUSED_NO_FRIEND || refusal == REFUSED_NOT_ON_HIM ||
        refusal == REFUSED_GIVES_UP || refusal == REFUSED_TOO_EARLY)
        refusal =
            GameUseSkill(instance, agent, slot, FindMeant(instance, agent, agent.bar->slots[slot].skill));
    if (!refusal && agent.order.kind == GameOrder::SKILL)
        agent.nextSkill = GameGetWorld(instance).time + STANDS_MS;
    return refusal;
}

void GameTellSkillRefused(GamePlayer & player, GameRefusal why, u32 target) {
    const GameAgent * const foe = GameFindAgent(*player.instance, target);
    const bool hasJustFallen = why == REFUSED_NO_FOE && foe && foe->IsDead();  // as he will see
    if (!hasJustFallen) GameTellRefused(player, why);
}

// --- from the first gesture to the end

// Energy, health, and what is lost for a while.
static void Pay(GameInstance & instance, GameAgent & agent, const ConstSkill & row) {
    constexpr u32 STRAINED_MS = 30000;
    if (const f32 cost = CostOf(agent, row); cost > 0) {
        agent.energy = std::max(agent.energy - cost, 0.0f);
        GameUpdateFloat(instance, CHAR_UPDATE_ENERGY_SPENT, agent.id, 0, -cost);
    }
    if (row.sacrifice) {  // nobody dies of it
        const f32 part = std::min(0.01f * static_cast<f32>(row.sacrifice),
                                  agent.health - 1 / static_cast<f32>(agent.maxHealth));
        agent.health -= std::max(part, 0.0f);
        GameUpdateFloat(instance, CHAR_UPDATE_HEALTH_NOW, agent.id, 0, agent.health);
    }
    const auto strain = [](GameInstance & where, GameAgent & one, i32 points) {
        one.strain += static_cast<u32>(points);
        GameSetMost(where, one, one.maxHealth, one.maxEnergy - static_cast<u32>(points));
    };
    const i32 points = std::min<i32>(row.strain, static_cast<i32>(agent.maxEnergy) - 1);
    if (!points) return;
    strain(instance, agent, points);
    GameAfter(instance, STRAINED_MS, [=, here = &instance, id = agent.id] {
        if (GameAgent * const one = GameFindAgent(*here, id); one && one->strain)
            strain(*here, *one, -points);
    });
}

constexpr u32 PAUSE_MS = 2500;  // between two that he uses by himself

// What takes no time does not hold up who runs. Whoever draws his bow lets that arrow go before he takes the next.
void GameBeginCast(GameInstance & instance, GameAgent & agent) {
    const u32 skill = agent.bar->slots[agent.order.slot].skill;
    const ConstSkill & row = ConstSkillGet(skill);
    const bool isAttack = row.type == SKILL_TYPE_ATTACK;
    if (isAttack && static_cast<i32>(GameGetWorld(instance).time - agent.drawnMs) < 0) return;
    const GameOrder order = std::exchange(agent.order, {});
    const u32 target = order.target;
    // After all but a blow he turns to whom he struck before.
    const GameAgent * const struck = isAttack ? GameFindAgent(instance, target) : nullptr;
    const bool goesOn = struck && GameIsFoe(agent, *struck);
    const GameOrder::Deed next = goesOn ? GameOrder::Deed{GameOrder::ATTACK, target} : order.next;
    agent.order = {.kind = next.kind, .target = next.target, .hasLooked = true};
    if (const GameRefusal refusal = MayUse(instance, agent, order.slot, target)) {
        if (GameIsPlayed(agent)) GameTellSkillRefused(*agent.player, refusal, target);
        return TellPending(agent, SKILL_SLOTS);
    }
    const f32 seconds = SecondsOf(agent, row);
    agent.nextSkill = GameGetWorld(instance).time + PAUSE_MS;
    if (seconds > 0) {
        GameHalt(instance, agent);
        if (const GameAgent * other = GameFindAgent(instance, target); other && other != &agent)
            GameFace(instance, agent, GameWhere(instance, *other));
        GameUpdateFloat(instance, CHAR_UPDATE_SKILL_DURATION, agent.id, 0, seconds);
        GameUpdate(instance, isAttack ? CHAR_UPDATE_SKILL_ATTACK : CHAR_UPDATE_SKILL, agent.id, target,
                   skill);
    } else {
        GameUpdate(instance, CHAR_UPDATE_SKILL_USED, agent.id, 0, skill);
    }
    Pay(instance, agent, row);  // told before the skill, it would belong to the shot that is still in the air
    agent.cast = {skill, order.slot, target,
                  GameGetWorld(instance).time + static_cast<u32>(1000 * SecondsUntil(agent, row))};
    TellCasting(agent, order.slot);
    TellPending(agent, SKILL_SLOTS);
}

void GameStopCast(GameInstance & instance, GameAgent & agent) {
    const u32 skill = std::exchange(agent.cast, {}).skill;
    if (!skill) return;
    const bool isAttack = ConstSkillGet(skill).type == SKILL_TYPE_ATTACK;
    GameUpdate(instance, isAttack ? CHAR_UPDATE_SKILL_INTERRUPT : CHAR_UPDATE_SKILL_END, agent.id);
    if (isAttack) GameUpdate(instance, CHAR_UPDATE_HALT, agent.id);  // also the arm that is only raised
    TellCasting(agent, SKILL_SLOTS);
}

static void Finish(GameInstance & instance, GameAgent & agent) {
    const GameCast cast = std::exchange(agent.cast, {});
    GameBar::Slot & slot = agent.bar->slots[cast.slot];
    const ConstSkill & row = ConstSkillGet(cast.skill);
    const bool isAttack = row.type == SKILL_TYPE_ATTACK;
    const bool isThere = slot.skill == cast.skill;  // another one may lie there by now: it is ready
    TellCasting(agent, SKILL_SLOTS);
    if (row.activation > 0 || isAttack)
        GameUpdate(instance, isAttack ? CHAR_UPDATE_SKILL_IMPACT : CHAR_UPDATE_SKILL_HIT, agent.id);
    if (isThere && row.recharge && row.recharge != SKILL_RECHARGE_NONE) {
        const u32 ms = 1000 * row.recharge;
        slot.readyMs = GameGetWorld(instance).time + ms;
        if (agent.master)
            agent.master->Send(
                SkillTellRecharge{.agent = agent.id, .skill = slot.skill, .copy = slot.copy, .ms = ms});
    }
    if (isThere && row.adrenaline) {
        slot.adrenaline = 0;
        TellAdrenaline(agent, false);
    }
    GameSkillWorks(instance, agent, cast.skill, cast.target);
}

// --- by himself: he cares for the fallen first, then for the wounded, and saves his energy for them

// What takes all the energy that returns, or costs health, he uses only when he is told to.
static bool IsDear(const ConstSkill & row) { return row.sacrifice || row.numbers[2].low == SKILL_IS_UPKEEP; }

// What he can do from where he stands comes first. Who is still on his way when the pause is over thinks anew: he may never
// get there, or come too late. From a post, nobody goes anywhere.
static void Think(GameInstance & instance, GameAgent & agent) {
    struct Choice {
        bool isFar;
        u32 slot, target;
    };
    const u32 now = GameGetWorld(instance).time;
    const bool isBusy = agent.cast.skill || agent.Lies(now) || static_cast<i32>(now - agent.nextSkill) < 0;
    if (isBusy || agent.IsDead()) return;
    if (agent.order.kind == GameOrder::SKILL) agent.order = {agent.order.next.kind, agent.order.next.target};
    const bool isPosted = GamePostOf(instance, agent.id).has_value();
    f32 kept = 0;  // of his energy, for the next healing: who fights is soon wounded
    for (u32 use = 0; use < GAME_SKILL_USES; ++use) {
        std::vector<Choice> choices;
        for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
            const u32 skill = agent.bar->slots[slot].skill;
            if (!skill || GameSkillUseOf(skill) != use || agent.bar->disabled >> slot & 1 ||
                IsDear(ConstSkillGet(skill)))
                continue;
            const f32 cost = CostOf(agent, ConstSkillGet(skill));
            if (use == GAME_SKILL_HEALS && cost > 0) kept = kept > 0 ? std::min(kept, cost) : cost;
            if (use == GAME_SKILL_FIGHTS && cost > 0 && agent.energy - cost < kept) continue;
            const GameAgent * const target = GameFindAgent(instance, FindUse(instance, agent, skill));
            const bool isFar = target && GameWayTo(instance, agent, *target) > GameSkillRange(agent, slot);
            if (target && !(isFar && isPosted)) choices.push_back({isFar, slot, target->id});
        }
        std::ranges::stable_sort(choices, {}, [&](const Choice & one) {  // what only works now, before others
            return std::pair{one.isFar, !ConstSkillGet(agent.bar->slots[one.slot].skill).combo};
        });
        bool isSaving = false;
        for (const Choice & choice : choices) {
            const GameRefusal refusal = GameUseSkill(instance, agent, choice.slot, choice.target);
            if (!refusal) return (void)(agent.nextSkill = now + PAUSE_MS);
            isSaving |= refusal == REFUSED_NO_ENERGY;
        }
        if (isSaving && use <= GAME_SKILL_HEALS) return;
    }
}

// --- time

// What is not full is lost when no other strike follows.
static void LoseAdrenaline(GameAgent & agent, u32 now) {
    constexpr u32 LASTS_MS = 25000;
    GameBar & bar = *agent.bar;
    if (!bar.gainedMs || now - bar.gainedMs < LASTS_MS) return;
    bar.gainedMs = 0;
    for (GameBar::Slot & slot : bar.slots)
        if (slot.adrenaline < ConstSkillGet(slot.skill).adrenaline) slot.adrenaline = 0;
    TellAdrenaline(agent, false);
}

void GameWinAdrenaline(GameInstance & instance, GameAgent & agent) {
    constexpr u32 STRIKE = 25;
    bool hasGained = false;
    for (GameBar::Slot & slot : agent.bar->slots) {
        const u32 needed = ConstSkillGet(slot.skill).adrenaline;
        hasGained |= slot.adrenaline < needed;
        slot.adrenaline = std::min(needed, slot.adrenaline + STRIKE);
    }
    if (!hasGained) return;
    agent.bar->gainedMs = GameGetWorld(instance).time;
    TellAdrenaline(agent, true);
}

static bool IsInVain(GameInstance & instance, const GameAgent & agent) {  // somebody else has raised him
    const GameAgent * const target = GameFindAgent(instance, agent.cast.target);
    return ConstSkillGet(agent.cast.skill).target == SKILL_TARGET_FALLEN_ALLY && target && !target->IsDead();
}

// Who walks away stops casting.
void GameCastTick(GameInstance & instance, u32 ms) {
    const u32 now = GameGetWorld(instance).time;
    std::vector<u32> casters;  // what comes of a skill may change who is there
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.bar) casters.push_back(id);
    for (const u32 id : casters) {
        GameAgent * const agent = GameFindAgent(instance, id);
        if (!agent) continue;
        const f32 rate = GameEnergyRate(instance, *agent);
        agent->energy = std::clamp(agent->energy + 0.001f * static_cast<f32>(ms) * rate, 0.0f, 1.0f);
        if (agent->order.kind != GameOrder::SKILL) TellPending(*agent, SKILL_SLOTS);
        if (agent->cast.skill && static_cast<i32>(now - agent->cast.endMs) >= 0)
            Finish(instance, *agent);
        else if (agent->cast.skill && (GameIsWalking(instance, *agent) || IsInVain(instance, *agent)))
            GameStopCast(instance, *agent);
        const bool hasStruck = std::exchange(agent->bar->lastBlow, agent->nextBlow) != agent->nextBlow;
        if (hasStruck) GameWinAdrenaline(instance, *agent);
        LoseAdrenaline(*agent, now);
        if (!GameIsPlayed(*agent)) Think(instance, *agent);
    }
}
