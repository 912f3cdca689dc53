// Effects of skills: they last as long as the skill's numbers say, or as long as somebody keeps them up. Who falls
// loses heart, but in matches, and finds it again with each beast that falls.
#include "qv/char/chclibuff.h"
#include "qv/char/chcli.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chclibuff.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameskills.h"
#include <algorithm>
#include <cstdlib>

namespace {

struct Buff {
    u32 id;
    u32 skill;
    u32 rank;
    u32 target;
    u32 source;
    bool isUpkeep;
    u32 endTime;
};
struct Effects {  // of an instance
    static constexpr Topic TOPIC = TOPIC_CHCLIBUFF;

    std::list<Buff> buffs;
    std::map<u32, u32> morale;    // these two by agent
    std::map<u32, u32> counters;  // what he has gathered
    u32 lastId = 0;
};

Effects & Get(GameInstance & instance) { return instance.states.Get<Effects>(); }

bool IsAilment(GameBuffKind what) {
    return what == BUFF_DAMAGE_OVER_TIME || what == BUFF_VULNERABLE || what == BUFF_BLIND ||
           what == BUFF_SLOW || what == BUFF_SLOW_ACTIONS;
}

void ShowStatus(GameInstance & instance, GameAgent & agent) {
    constexpr u32 SHOWN = CHAR_STATUS_VOW | CHAR_STATUS_BANE | CHAR_STATUS_EDGE | CHAR_STATUS_AILMENT;
    u32 status = agent.status & ~SHOWN;
    for (const Buff & buff : Get(instance).buffs) {
        if (buff.target != agent.id) continue;
        switch (ConstSkillGet(buff.skill).type) {
        case SKILL_TYPE_VOW:
        case SKILL_TYPE_OATH: status |= CHAR_STATUS_VOW; break;
        case SKILL_TYPE_BANE: status |= CHAR_STATUS_BANE; break;
        case SKILL_TYPE_EDGE: status |= CHAR_STATUS_EDGE; break;
        case SKILL_TYPE_AILMENT: status |= CHAR_STATUS_AILMENT; break;
        default:
            if (IsAilment(GameGetSkillBuff(buff.skill, buff.rank).kind)) status |= CHAR_STATUS_AILMENT;
        }
    }
    if (status != agent.status) GameSetStatus(instance, agent, status);
}

f32 SpeedOf(const GameAgent & agent) {
    constexpr f32 SLOWER = 0.66f, FASTER = 1.25f;
    return agent.maxSpeed * (agent.buffs[BUFF_SLOW] ? SLOWER : 1) * (agent.buffs[BUFF_FAST] ? FASTER : 1);
}

// What all of them together do to him.
void Sum(GameInstance & instance, GameAgent & agent) {
    const f32 before = SpeedOf(agent);
    std::ranges::fill(agent.buffs, 0u);
    for (const Buff & buff : Get(instance).buffs) {
        const GameSkillBuff lasts = GameGetSkillBuff(buff.skill, buff.rank);
        if (buff.target != agent.id || lasts.kind >= GAME_BUFF_KINDS) continue;
        u32 & sum = agent.buffs[lasts.kind];
        // Each keeps off its part of the blows that the others let through.
        sum += lasts.kind == BUFF_BLOCK ? lasts.amount * (100 - sum) / 100 : lasts.amount;
    }
    if (const f32 now = SpeedOf(agent); now != before)
        GameApplyAndBroadcast(instance, AgentMaxSpeedMsg{.agent = agent.id, .maxSpeed = now});
    ShowStatus(instance, agent);
}

f32 SecondsLeft(GameInstance & instance, const Buff & buff) {
    return buff.isUpkeep
               ? 0
               : 0.001f * static_cast<f32>(static_cast<i32>(buff.endTime - GameGetWorld(instance).nowMs));
}

BuffMsg Describe(GameInstance & instance, const Buff & buff) {
    return {.agent = buff.target,
            .skill = buff.skill,
            .level = buff.rank,
            .buff = buff.id,
            .source = buff.source,
            .seconds = std::max(SecondsLeft(instance, buff), 0.0f)};
}

template <class Condition>
void End(GameInstance & instance, Condition isOver) {
    std::list<Buff> & buffs = Get(instance).buffs;
    for (auto buff = buffs.begin(); buff != buffs.end();) {
        if (!isOver(*buff)) {
            ++buff;
            continue;
        }
        const Buff ended = *buff;
        buff = buffs.erase(buff);
        instance.Broadcast(BuffRemovedMsg{.buff = ended.id});
        const GameAgent * source = GameFindAgent(instance, ended.source);
        if (ended.isUpkeep && source && source->controller)
            source->controller->Send(BuffUpkeepEndedMsg{.agent = ended.source, .buff = ended.id});
        if (ended.isUpkeep && source) GameSendEnergyRate(instance, *source);
        if (GameAgent * target = GameFindAgent(instance, ended.target)) Sum(instance, *target);
    }
}

u32 Lookup(const std::map<u32, u32> & numbers, u32 agent, u32 usual) {
    const auto found = numbers.find(agent);
    return found == numbers.end() ? usual : found->second;
}

}  // namespace

u32 GameGetMorale(GameInstance & instance, u32 agent) {
    return Lookup(Get(instance).morale, agent, MORALE_NEUTRAL);
}
void GameSetMorale(GameInstance & instance, u32 agent, u32 percent) {
    Get(instance).morale[agent] = percent;
    instance.Broadcast(BuffMoraleMsg{.agent = agent, .percent = percent});
    GameAgent * const one = GameFindAgent(instance, agent);
    if (one && one->player) GameArm(instance, *one, GameGetOutfit(*one->player));
}
u32 GameGetCounter(GameInstance & instance, u32 agent) { return Lookup(Get(instance).counters, agent, 0); }
u32 GameCountUpkeepBuffs(GameInstance & instance, const GameAgent & agent) {
    return static_cast<u32>(std::ranges::count_if(
        Get(instance).buffs, [&](const Buff & buff) { return buff.isUpkeep && buff.source == agent.id; }));
}

void GameAddBuff(GameInstance & instance, GameAgent & target, u32 skill, u32 rank, const GameAgent & source) {
    const ConstSkill & row = ConstSkillGet(skill);
    const u32 endTime =
        GameGetWorld(instance).nowMs + 1000 * std::max(GameGetSkillBuff(skill, rank).seconds, 3u);
    Effects & effects = Get(instance);
    for (Buff & buff : effects.buffs) {
        if (buff.skill != skill || buff.target != target.id || buff.source != source.id) continue;
        buff.endTime = endTime;
        buff.rank = rank;
        instance.Broadcast(
            BuffRenewedMsg{.buff = buff.id, .level = rank, .seconds = SecondsLeft(instance, buff)});
        return Sum(instance, target);
    }
    const bool isUpkeep = row.valueRanges[2].low == SKILL_IS_UPKEEP && source.controller;
    const Buff buff = {++effects.lastId, skill, rank, target.id, source.id, isUpkeep, endTime};
    effects.buffs.push_back(buff);
    instance.Broadcast(Describe(instance, buff));
    if (isUpkeep) {
        source.controller->Send(BuffUpkeepMsg{
            .agent = source.id, .skill = skill, .value = rank, .buff = buff.id, .target = target.id});
        GameSendEnergyRate(instance, source);
    }
    Sum(instance, target);
}

bool GameHasBuff(GameInstance & instance, const GameAgent & agent, u32 skill) {
    return std::ranges::any_of(Get(instance).buffs, [&](const Buff & buff) {
        return buff.target == agent.id && buff.skill == skill;
    });
}
void GameEndBuffsOfKind(GameInstance & instance, const GameAgent & agent, GameBuffKind what) {
    End(instance, [&](const Buff & buff) {
        return buff.target == agent.id && GameGetSkillBuff(buff.skill, buff.rank).kind == what;
    });
}

void GameEndEnemyBuffs(GameInstance & instance, const GameAgent & agent) {
    End(instance, [&](const Buff & buff) {
        const GameAgent * const source = GameFindAgent(instance, buff.source);
        return buff.target == agent.id && (!source || source->team != agent.team);
    });
}

u32 GameFindBuff(GameInstance & instance, u32 buff) {
    for (const Buff & one : Get(instance).buffs)
        if (one.id == buff) return one.skill;
    return 0;
}

// --- what happens -------------------------------------------------------------------------------------------

static void OnAgents(GamePlayer & player) {
    Effects & effects = Get(*player.instance);
    for (const Buff & buff : effects.buffs) player.Send(Describe(*player.instance, buff));
    for (const auto & [agent, percent] : effects.morale)
        player.Send(BuffMoraleMsg{.agent = agent, .percent = percent});
}

constexpr u32 LEAST_MORALE = 40;

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    constexpr u32 LOSS = 15, GAIN = 3;
    End(instance, [&](const Buff & buff) {
        return buff.target == agent.id || (buff.isUpkeep && buff.source == agent.id);
    });
    const bool isMatch = ConstMissionGet(instance.place.map).type == MISSION_TYPE_MATCH;
    if (isMatch || GameIsOutpost(instance.place.map)) return;  // each round begins alike for both teams
    std::map<u32, u32> & morale = Get(instance).morale;
    if (agent.player) {
        return GameSetMorale(instance, agent.id,
                             std::max(GameGetMorale(instance, agent.id) - LOSS, LEAST_MORALE));
    }
    if (agent.team != GAME_TEAM_MONSTERS) return;
    for (const auto & [id, percent] : std::map<u32, u32>(morale))
        if (percent < MORALE_NEUTRAL) GameSetMorale(instance, id, std::min(percent + GAIN, MORALE_NEUTRAL));
}

static void OnLeave(GamePlayer & player) {
    const u32 agent = player.agent;
    End(*player.instance, [=](const Buff & buff) { return buff.target == agent || buff.source == agent; });
    Get(*player.instance).morale.erase(agent);
}

static void OnTick(GameInstance & instance, u32) {
    const u32 now = GameGetWorld(instance).nowMs;
    End(instance, [&](const Buff & buff) {
        const GameAgent * const source = buff.isUpkeep ? GameFindAgent(instance, buff.source) : nullptr;
        return !GameFindAgent(instance, buff.target) ||
               (buff.isUpkeep ? !source || source->energy <= 0 : static_cast<i32>(buff.endTime - now) <= 0);
    });
}

static void OnDrop(GamePlayer & player, const BuffDrop & ask) {
    End(*player.instance, [&](const Buff & buff) {
        const GameCharRef who = GameToCharRef(player, buff.source);
        return buff.id == ask.buff && buff.isUpkeep &&
               (who.kind == GameCharRef::SELF || who.kind == GameCharRef::HERO);
    });
}

// --- commands -----------------------------------------------------------------------------------------------

static u32 Number(const std::string & text, u32 usual) {
    return text.empty() ? usual : static_cast<u32>(std::max(std::atoi(text.c_str()), 0));
}

static void DoBuff(GamePlayer & player, const std::string & skill) {
    constexpr u32 USUAL = 6, RANK = 8;
    const u32 id = Number(skill, USUAL);
    GameAgent * own = GameFindPlayerAgent(player);
    if (own && id && id < SKILLS) GameAddBuff(*player.instance, *own, id, RANK, *own);
}
static void DoMorale(GamePlayer & player, const std::string & percent) {
    constexpr u32 MOST = 200;
    if (player.agent)
        GameSetMorale(*player.instance, player.agent,
                      std::clamp(Number(percent, MORALE_NEUTRAL), LEAST_MORALE, MOST));
}
static void DoCounter(GamePlayer & player, const std::string & value) {
    Get(*player.instance).counters[player.agent] = Number(value, 0);
    if (player.agent)
        player.Send(
            BuffCounterMsg{.agent = player.agent, .hasCounter = !value.empty(), .value = Number(value, 0)});
}
static void DoTask(GamePlayer & player, const std::string & done) {
    constexpr u32 SKILL_MISSION = 1912, ALL = 10, RANK = 0;
    const u32 count = std::min(Number(done, 0), ALL);
    GameAgent * own = GameFindPlayerAgent(player);
    if (!own) return;
    player.Send(BuffObjectiveMsg{.done = count, .left = ALL - count});
    GameAddBuff(*player.instance, *own, SKILL_MISSION, RANK, *own);
}

static const GameHandler HANDLERS[] = {GameHandles<OnDrop>()};
static const GameCommand COMMANDS[] = {
    {"buff", "SKILL: applies this skill's effect to you", DoBuff},
    {"morale", "PERCENT: sets your morale; 100 is neutral", DoMorale},
    {"counter", "VALUE: sets your counter; without a value, removes it", DoCounter},
    {"task", "DONE: sets how many of ten objectives are complete", DoTask},
};
const PeerTopic PEER_CHCLIBUFF = {.handlers = HANDLERS,
                                  .commands = COMMANDS,
                                  .onAgents = OnAgents,
                                  .onDeath = OnDeath,
                                  .onLeave = OnLeave,
                                  .onTick = OnTick};
