// Buffs and morale. Buffs end after a time, or when their source cannot maintain them any longer. A death lowers the
// morale, except in matches, and each defeated monster raises it.
#include "qv/char/chcli.h"
#include "qv/char/chclibuff.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chclibuff.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include <algorithm>
#include <cstdlib>

namespace {

struct Buff {
    u32 id;
    u32 skill;
    u32 rank;
    u32 targetId;
    u32 sourceId;
    bool isUpkeep;
    u32 endMs;
};
struct BuffState {
    static constexpr Topic TOPIC = TOPIC_CHCLIBUFF;

    std::list<Buff> buffs;
    std::map<u32, u32> morale;  // by agent, like the next member
    std::map<u32, u32> counters;
    u32 lastBuffId = 0;
};

BuffState & GetBuffState(GameInstance & instance) { return instance.states.Get<BuffState>(); }

bool IsAilment(GameBuffKind kind) {
    return kind == BUFF_DAMAGE_OVER_TIME || kind == BUFF_VULNERABLE || kind == BUFF_BLIND ||
           kind == BUFF_SLOW || kind == BUFF_SLOW_ACTIONS;
}

void UpdateBuffStatus(GameInstance & instance, GameAgent & agent) {
    constexpr u32 BUFF_BITS = CHAR_STATUS_VOW | CHAR_STATUS_BANE | CHAR_STATUS_EDGE | CHAR_STATUS_AILMENT;
    u32 status = agent.status & ~BUFF_BITS;
    for (const Buff & buff : GetBuffState(instance).buffs) {
        if (buff.targetId != agent.id) continue;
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

f32 GetBuffedSpeed(const GameAgent & agent) {
    constexpr f32 SLOW_FACTOR = 0.66f, FAST_FACTOR = 1.25f;
    return agent.maxSpeed * (agent.buffs[BUFF_SLOW] ? SLOW_FACTOR : 1) *
           (agent.buffs[BUFF_FAST] ? FAST_FACTOR : 1);
}

// Recomputes the sum of all buffs of each kind, and updates the speed.
void UpdateBuffTotals(GameInstance & instance, GameAgent & agent) {
    const f32 oldSpeed = GetBuffedSpeed(agent);
    std::ranges::fill(agent.buffs, 0u);
    for (const Buff & buff : GetBuffState(instance).buffs) {
        const GameSkillBuff effect = GameGetSkillBuff(buff.skill, buff.rank);
        if (buff.targetId != agent.id || effect.kind >= GAME_BUFF_KINDS) continue;
        u32 & total = agent.buffs[effect.kind];
        // Each block only applies to attacks that the others have not blocked.
        total += effect.kind == BUFF_BLOCK ? effect.amount * (100 - total) / 100 : effect.amount;
    }
    if (const f32 newSpeed = GetBuffedSpeed(agent); newSpeed != oldSpeed)
        GameApplyAndBroadcast(instance, AgentMaxSpeedMsg{.agent = agent.id, .maxSpeed = newSpeed});
    UpdateBuffStatus(instance, agent);
}

f32 GetRemainingSeconds(GameInstance & instance, const Buff & buff) {
    return buff.isUpkeep
               ? 0
               : 0.001f * static_cast<f32>(static_cast<i32>(buff.endMs - GameGetWorld(instance).nowMs));
}

BuffMsg MakeBuffMsg(GameInstance & instance, const Buff & buff) {
    return {.agent = buff.targetId,
            .skill = buff.skill,
            .level = buff.rank,
            .buff = buff.id,
            .source = buff.sourceId,
            .remainingSeconds = std::max(GetRemainingSeconds(instance, buff), 0.0f)};
}

template <class Condition>
void EndBuffs(GameInstance & instance, Condition shouldEnd) {
    std::list<Buff> & buffs = GetBuffState(instance).buffs;
    for (auto buff = buffs.begin(); buff != buffs.end();) {
        if (!shouldEnd(*buff)) {
            ++buff;
            continue;
        }
        const Buff endedBuff = *buff;
        buff = buffs.erase(buff);
        instance.Broadcast(BuffRemovedMsg{.buff = endedBuff.id});
        const GameAgent * source = GameFindAgent(instance, endedBuff.sourceId);
        if (endedBuff.isUpkeep && source && source->controller)
            source->controller->Send(BuffUpkeepEndedMsg{.agent = endedBuff.sourceId, .buff = endedBuff.id});
        if (endedBuff.isUpkeep && source) GameSendEnergyRate(instance, *source);
        if (GameAgent * target = GameFindAgent(instance, endedBuff.targetId))
            UpdateBuffTotals(instance, *target);
    }
}

u32 FindOrDefault(const std::map<u32, u32> & valueByAgent, u32 agentId, u32 defaultValue) {
    const auto found = valueByAgent.find(agentId);
    return found == valueByAgent.end() ? defaultValue : found->second;
}

}  // namespace

u32 GameGetMorale(GameInstance & instance, u32 agentId) {
    return FindOrDefault(GetBuffState(instance).morale, agentId, MORALE_NEUTRAL);
}
void GameSetMorale(GameInstance & instance, u32 agentId, u32 percent) {
    GetBuffState(instance).morale[agentId] = percent;
    instance.Broadcast(BuffMoraleMsg{.agent = agentId, .percent = percent});
    GameAgent * const agent = GameFindAgent(instance, agentId);
    if (agent && agent->player) GameApplyEquipment(instance, *agent, GameGetOutfit(*agent->player));
}
u32 GameGetCounter(GameInstance & instance, u32 agentId) {
    return FindOrDefault(GetBuffState(instance).counters, agentId, 0);
}
u32 GameCountUpkeepBuffs(GameInstance & instance, const GameAgent & agent) {
    return static_cast<u32>(std::ranges::count_if(GetBuffState(instance).buffs, [&](const Buff & buff) {
        return buff.isUpkeep && buff.sourceId == agent.id;
    }));
}

void GameAddBuff(GameInstance & instance, GameAgent & target, u32 skill, u32 rank, const GameAgent & source) {
    const ConstSkill & skillData = ConstSkillGet(skill);
    constexpr u32 MIN_SECONDS = 3, UPKEEP_VALUE_INDEX = 2;
    const u32 endMs =
        GameGetWorld(instance).nowMs + 1000 * std::max(GameGetSkillBuff(skill, rank).seconds, MIN_SECONDS);
    BuffState & buffState = GetBuffState(instance);
    for (Buff & buff : buffState.buffs) {
        if (buff.skill != skill || buff.targetId != target.id || buff.sourceId != source.id) continue;
        buff.endMs = endMs;
        buff.rank = rank;
        instance.Broadcast(
            BuffRenewedMsg{.buff = buff.id, .level = rank, .seconds = GetRemainingSeconds(instance, buff)});
        return UpdateBuffTotals(instance, target);
    }
    const bool isUpkeep =
        skillData.valueRanges[UPKEEP_VALUE_INDEX].low == SKILL_IS_UPKEEP && source.controller;
    const Buff buff = {++buffState.lastBuffId, skill, rank, target.id, source.id, isUpkeep, endMs};
    buffState.buffs.push_back(buff);
    instance.Broadcast(MakeBuffMsg(instance, buff));
    if (isUpkeep) {
        source.controller->Send(BuffUpkeepMsg{
            .agent = source.id, .skill = skill, .level = rank, .buff = buff.id, .target = target.id});
        GameSendEnergyRate(instance, source);
    }
    UpdateBuffTotals(instance, target);
}

bool GameHasBuff(GameInstance & instance, const GameAgent & agent, u32 skill) {
    return std::ranges::any_of(GetBuffState(instance).buffs, [&](const Buff & buff) {
        return buff.targetId == agent.id && buff.skill == skill;
    });
}
void GameEndBuffsOfKind(GameInstance & instance, const GameAgent & agent, GameBuffKind kind) {
    EndBuffs(instance, [&](const Buff & buff) {
        return buff.targetId == agent.id && GameGetSkillBuff(buff.skill, buff.rank).kind == kind;
    });
}

void GameEndEnemyBuffs(GameInstance & instance, const GameAgent & agent) {
    EndBuffs(instance, [&](const Buff & buff) {
        const GameAgent * const source = GameFindAgent(instance, buff.sourceId);
        return buff.targetId == agent.id && (!source || source->team != agent.team);
    });
}

u32 GameFindBuffSkill(GameInstance & instance, u32 buffId) {
    for (const Buff & candidate : GetBuffState(instance).buffs)
        if (candidate.id == buffId) return candidate.skill;
    return 0;
}

// --- events

static void OnSendAgents(GamePlayer & player) {
    BuffState & buffState = GetBuffState(*player.instance);
    for (const Buff & buff : buffState.buffs) player.Send(MakeBuffMsg(*player.instance, buff));
    for (const auto & [agent, percent] : buffState.morale)
        player.Send(BuffMoraleMsg{.agent = agent, .percent = percent});
}

constexpr u32 MIN_MORALE = 40;

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    constexpr u32 MORALE_LOSS = 15, MORALE_GAIN = 3;
    EndBuffs(instance, [&](const Buff & buff) {
        return buff.targetId == agent.id || (buff.isUpkeep && buff.sourceId == agent.id);
    });
    const bool isMatch = ConstMissionGet(instance.key.map).type == MISSION_TYPE_MATCH;
    if (isMatch || GameIsOutpost(instance.key.map))
        return;  // all rounds of a match start with the same conditions
    std::map<u32, u32> & morale = GetBuffState(instance).morale;
    if (agent.player) {
        return GameSetMorale(instance, agent.id,
                             std::max(GameGetMorale(instance, agent.id) - MORALE_LOSS, MIN_MORALE));
    }
    if (agent.team != GAME_TEAM_MONSTERS) return;
    for (const auto & [id, percent] : std::map<u32, u32>(morale))
        if (percent < MORALE_NEUTRAL)
            GameSetMorale(instance, id, std::min(percent + MORALE_GAIN, MORALE_NEUTRAL));
}

static void OnLeave(GamePlayer & player) {
    const u32 agentId = player.agentId;
    EndBuffs(*player.instance,
             [=](const Buff & buff) { return buff.targetId == agentId || buff.sourceId == agentId; });
    GetBuffState(*player.instance).morale.erase(agentId);
}

static void OnTick(GameInstance & instance, u32) {
    const u32 nowMs = GameGetWorld(instance).nowMs;
    EndBuffs(instance, [&](const Buff & buff) {
        const GameAgent * const source = buff.isUpkeep ? GameFindAgent(instance, buff.sourceId) : nullptr;
        return !GameFindAgent(instance, buff.targetId) ||
               (buff.isUpkeep ? !source || source->energy <= 0 : static_cast<i32>(buff.endMs - nowMs) <= 0);
    });
}

static void OnDropBuff(GamePlayer & player, const BuffDrop & request) {
    EndBuffs(*player.instance, [&](const Buff & buff) {
        const GameCharRef charRef = GameGetCharRef(player, buff.sourceId);
        return buff.id == request.buff && buff.isUpkeep &&
               (charRef.kind == GameCharRef::SELF || charRef.kind == GameCharRef::HERO);
    });
}

// --- commands

static u32 ParseNumber(const std::string & text, u32 defaultValue) {
    return text.empty() ? defaultValue : static_cast<u32>(std::max(std::atoi(text.c_str()), 0));
}

static void RunBuffCommand(GamePlayer & player, const std::string & argument) {
    constexpr u32 DEFAULT_SKILL = 6, RANK = 8;
    const u32 skillId = ParseNumber(argument, DEFAULT_SKILL);
    GameAgent * playerAgent = GameFindPlayerAgent(player);
    if (playerAgent && skillId && skillId < SKILLS)
        GameAddBuff(*player.instance, *playerAgent, skillId, RANK, *playerAgent);
}
static void RunMoraleCommand(GamePlayer & player, const std::string & percent) {
    constexpr u32 MAX_MORALE = 200;
    if (player.agentId)
        GameSetMorale(*player.instance, player.agentId,
                      std::clamp(ParseNumber(percent, MORALE_NEUTRAL), MIN_MORALE, MAX_MORALE));
}
static void RunCounterCommand(GamePlayer & player, const std::string & value) {
    GetBuffState(*player.instance).counters[player.agentId] = ParseNumber(value, 0);
    if (player.agentId)
        player.Send(BuffCounterMsg{
            .agent = player.agentId, .hasCounter = !value.empty(), .value = ParseNumber(value, 0)});
}
static void RunTaskCommand(GamePlayer & player, const std::string & doneCount) {
    constexpr u32 SKILL_OBJECTIVES = 1912, OBJECTIVE_COUNT = 10, RANK = 0;
    const u32 count = std::min(ParseNumber(doneCount, 0), OBJECTIVE_COUNT);
    GameAgent * playerAgent = GameFindPlayerAgent(player);
    if (!playerAgent) return;
    player.Send(BuffObjectiveMsg{.doneCount = count, .remainingCount = OBJECTIVE_COUNT - count});
    GameAddBuff(*player.instance, *playerAgent, SKILL_OBJECTIVES, RANK, *playerAgent);
}

static const GameHandler HANDLERS[] = {GameHandles<OnDropBuff>()};
static const GameCommand COMMANDS[] = {
    {"buff", "SKILL: applies this skill's effect to you", RunBuffCommand},
    {"morale", "PERCENT: sets your morale; 100 is neutral", RunMoraleCommand},
    {"counter", "VALUE: sets your counter; without a value, removes it", RunCounterCommand},
    {"task", "DONE: sets how many of ten objectives are complete", RunTaskCommand},
};
const PeerTopic PEER_CHCLIBUFF = {.handlers = HANDLERS,
                                  .commands = COMMANDS,
                                  .onSendAgents = OnSendAgents,
                                  .onDeath = OnDeath,
                                  .onLeave = OnLeave,
                                  .onTick = OnTick};
