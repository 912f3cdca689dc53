#include "qv/char/chclibuff.h"
#include "base/os/system/exetime.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chclibuff.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <vector>

namespace {

struct Effects {  // of one character
    std::vector<ActiveBuff> buffs;
    std::vector<ActiveUpkeep> upkeeps;
    u32 morale = MORALE_NEUTRAL;
    u32 counter = 0;
    bool hasCounter = false;
};
struct Buffs {
    static constexpr Topic TOPIC = TOPIC_CHCLIBUFF;

    std::unordered_map<u32, Effects> effectsByAgent;
    std::unordered_map<u32, u32> agentsByBuff;  // by buff id: the agent that has it
    u32 doneObjectives = 0;
    u32 remainingObjectives = 0;
};

constexpr usize MAX_AGENTS = 1000, MAX_EFFECTS = 200;

}  // namespace

static Buffs & State() { return TopicState<Buffs>(); }
static Effects * FindEffects(u32 agent) {
    const auto it = State().effectsByAgent.find(agent);
    return it == State().effectsByAgent.end() ? nullptr : &it->second;
}
static Effects * FindOrAddEffects(u32 agent) {  // null: the message is invalid
    if (!TOPIC_CHECK(agent && agent < AGENT_IDS)) return nullptr;
    if (!FindEffects(agent) && !TOPIC_CHECK(State().effectsByAgent.size() < MAX_AGENTS)) return nullptr;
    return &State().effectsByAgent[agent];
}

// --- messages -------------------------------------------------------------------------------------------------

static bool IsValidDuration(f32 seconds) { return std::isfinite(seconds) && seconds >= 0; }

template <class T>
static auto FindBuff(std::vector<T> & buffs, u32 buff) {
    return std::find_if(buffs.begin(), buffs.end(), [=](const T & entry) { return entry.buffId == buff; });
}

static void OnBuff(const BuffMsg & message) {
    if (!TOPIC_CHECK(message.skill && message.skill < SKILLS && message.buff &&
                     IsValidDuration(message.remainingSeconds)))
        return;
    Effects * effects = FindOrAddEffects(message.agent);
    if (!effects ||
        !TOPIC_CHECK(!State().agentsByBuff.contains(message.buff) && effects->buffs.size() < MAX_EFFECTS))
        return;
    const ActiveBuff buff = {.skill = message.skill,
                             .level = message.level,
                             .buffId = message.buff,
                             .source = message.source,
                             .durationSeconds = message.remainingSeconds,
                             .startMs = ExeTimeGetMs()};
    effects->buffs.push_back(buff);
    State().agentsByBuff[buff.buffId] = message.agent;
    FrameBroadcast(BuffAdded{message.agent, &buff});
}

static ActiveBuff * FindOwnedBuff(u32 buff, u32 * agent) {
    const auto owner = State().agentsByBuff.find(buff);
    if (!TOPIC_CHECK(owner != State().agentsByBuff.end())) return nullptr;
    *agent = owner->second;
    return &*FindBuff(FindEffects(*agent)->buffs, buff);
}

static void OnBuffRenewed(const BuffRenewedMsg & message) {
    u32 agent = 0;
    ActiveBuff * buff =
        TOPIC_CHECK(IsValidDuration(message.seconds)) ? FindOwnedBuff(message.buff, &agent) : nullptr;
    if (!buff) return;
    buff->level = message.level;
    buff->durationSeconds = message.seconds;
    buff->startMs = ExeTimeGetMs();
    FrameBroadcast(BuffRenewed{message.buff, message.level, message.seconds});
}

static void OnBuffRemoved(const BuffRemovedMsg & message) {
    const auto owner = State().agentsByBuff.find(message.buff);
    if (owner == State().agentsByBuff.end()) return;  // removed together with its agent
    std::vector<ActiveBuff> & buffs = FindEffects(owner->second)->buffs;
    buffs.erase(FindBuff(buffs, message.buff));
    State().agentsByBuff.erase(message.buff);
    FrameBroadcast(BuffRemoved{message.buff});
}

static void OnUpkeep(const BuffUpkeepMsg & message) {
    if (!TOPIC_CHECK(message.skill && message.skill < SKILLS && message.buff)) return;
    Effects * effects = FindOrAddEffects(message.agent);
    if (!effects || !TOPIC_CHECK(FindBuff(effects->upkeeps, message.buff) == effects->upkeeps.end() &&
                                 effects->upkeeps.size() < MAX_EFFECTS))
        return;
    const ActiveUpkeep upkeep = {message.skill, message.level, message.buff, message.target};
    effects->upkeeps.push_back(upkeep);
    FrameBroadcast(UpkeepStarted{message.agent, &upkeep});
}

static void OnUpkeepEnded(const BuffUpkeepEndedMsg & message) {
    Effects * effects = FindEffects(message.agent);
    if (!TOPIC_CHECK(effects)) return;
    const auto it = FindBuff(effects->upkeeps, message.buff);
    if (!TOPIC_CHECK(it != effects->upkeeps.end())) return;
    effects->upkeeps.erase(it);
    FrameBroadcast(UpkeepEnded{message.agent, message.buff});
}

static void OnMorale(const BuffMoraleMsg & message) {
    constexpr u32 MAX_PERCENT = 999;
    Effects * effects =
        TOPIC_CHECK(message.percent <= MAX_PERCENT) ? FindOrAddEffects(message.agent) : nullptr;
    if (effects && std::exchange(effects->morale, message.percent) != message.percent)
        FrameBroadcast(MoraleChanged{message.agent, message.percent});
}

static void OnCounter(const BuffCounterMsg & message) {
    Effects * effects = FindOrAddEffects(message.agent);
    if (!effects) return;
    effects->hasCounter = message.hasCounter;
    effects->counter = message.value;
    FrameBroadcast(CounterChanged{message.agent, message.value});
}

static void OnObjective(const BuffObjectiveMsg & message) {
    State().doneObjectives = message.doneCount;
    State().remainingObjectives = message.remainingCount;
    FrameBroadcast(ObjectiveCountChanged{message.doneCount, message.remainingCount});
}

// --- queries --------------------------------------------------------------------------------------------------

std::span<const ActiveBuff> CharCliAgentGetBuffs(u32 agent) {
    const Effects * effects = FindEffects(agent);
    return effects ? std::span<const ActiveBuff>(effects->buffs) : std::span<const ActiveBuff>();
}
std::span<const ActiveUpkeep> CharCliAgentGetUpkeeps(u32 agent) {
    const Effects * effects = FindEffects(agent);
    return effects ? std::span<const ActiveUpkeep>(effects->upkeeps) : std::span<const ActiveUpkeep>();
}
u32 CharCliAgentGetMorale(u32 agent) {
    const Effects * effects = FindEffects(agent);
    return effects ? effects->morale : MORALE_NEUTRAL;
}
bool CharCliAgentGetCounter(u32 agent, u32 * value) {
    const Effects * effects = FindEffects(agent);
    if (!effects || !effects->hasCounter) return false;
    *value = effects->counter;
    return true;
}
u32 CharCliMissionGetObjectiveDone() { return State().doneObjectives; }
u32 CharCliMissionGetObjectiveLeft() { return State().remainingObjectives; }

void CharCliForgetEffects(u32 agent) {
    for (const ActiveBuff & buff : CharCliAgentGetBuffs(agent)) State().agentsByBuff.erase(buff.buffId);
    State().effectsByAgent.erase(agent);
}

bool CharCliBuffDrop(u32 buff) { return TopicSend(BuffDrop{.buff = buff}); }

static constexpr MsgDef SENT[] = {MsgSent<BuffDrop>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnBuff>(),        MsgReceived<OnBuffRenewed>(),
                                      MsgReceived<OnBuffRemoved>(), MsgReceived<OnUpkeep>(),
                                      MsgReceived<OnUpkeepEnded>(), MsgReceived<OnMorale>(),
                                      MsgReceived<OnCounter>(),     MsgReceived<OnObjective>()};
const TopicMessages CHCLIBUFF_MESSAGES = {SENT, RECEIVED};
