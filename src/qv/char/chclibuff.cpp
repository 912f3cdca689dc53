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
    std::vector<BuffTarget> buffs;
    std::vector<BuffSource> upkeeps;
    u32 morale = MORALE_NEUTRAL;
    u32 counter = 0;
    bool hasCounter = false;
};
struct Buffs {
    static constexpr Topic TOPIC = TOPIC_CHCLIBUFF;

    std::unordered_map<u32, Effects> agents;
    std::unordered_map<u32, u32> owners;  // by buff: on whom it lies
    u32 done = 0;
    u32 left = 0;
};

constexpr usize MOST_AGENTS = 1000, MOST_EFFECTS = 200;

}  // namespace

static Buffs & State() { return TopicState<Buffs>(); }
static Effects * Find(u32 agent) {
    const auto found = State().agents.find(agent);
    return found == State().agents.end() ? nullptr : &found->second;
}
static Effects * Need(u32 agent) {  // null: the server makes no sense
    if (!TOPIC_CHECK(agent && agent < AGENT_IDS)) return nullptr;
    if (!Find(agent) && !TOPIC_CHECK(State().agents.size() < MOST_AGENTS)) return nullptr;
    return &State().agents[agent];
}

// --- what the server tells --------------------------------------------------------------------------------

static bool IsTime(f32 seconds) { return std::isfinite(seconds) && seconds >= 0; }

template <class T>
static auto FindBuff(std::vector<T> & buffs, u32 buff) {
    return std::find_if(buffs.begin(), buffs.end(), [=](const T & one) { return one.buff == buff; });
}

static void OnBuff(const BuffMsg & message) {
    if (!TOPIC_CHECK(message.skill && message.skill < SKILLS && message.buff && IsTime(message.seconds)))
        return;
    Effects * effects = Need(message.agent);
    if (!effects ||
        !TOPIC_CHECK(!State().owners.contains(message.buff) && effects->buffs.size() < MOST_EFFECTS))
        return;
    const BuffTarget buff = {message.skill,  message.level,   message.buff,
                             message.source, message.seconds, ExeTimeGetMs()};
    effects->buffs.push_back(buff);
    State().owners[buff.buff] = message.agent;
    FrameBroadcast(BuffAdded{message.agent, &buff});
}

static BuffTarget * FindOwned(u32 buff, u32 * agent) {
    const auto owner = State().owners.find(buff);
    if (!TOPIC_CHECK(owner != State().owners.end())) return nullptr;
    *agent = owner->second;
    return &*FindBuff(Find(*agent)->buffs, buff);
}

static void OnRenewed(const BuffRenewedMsg & message) {
    u32 agent = 0;
    BuffTarget * buff = TOPIC_CHECK(IsTime(message.seconds)) ? FindOwned(message.buff, &agent) : nullptr;
    if (!buff) return;
    buff->level = message.level;
    buff->seconds = message.seconds;
    buff->startMs = ExeTimeGetMs();
    FrameBroadcast(BuffRenewed{message.buff, message.level, message.seconds});
}

static void OnRemoved(const BuffRemovedMsg & message) {
    const auto owner = State().owners.find(message.buff);
    if (owner == State().owners.end()) return;  // it went with him
    std::vector<BuffTarget> & buffs = Find(owner->second)->buffs;
    buffs.erase(FindBuff(buffs, message.buff));
    State().owners.erase(message.buff);
    FrameBroadcast(BuffRemoved{message.buff});
}

static void OnUpkeep(const BuffUpkeepMsg & message) {
    if (!TOPIC_CHECK(message.skill && message.skill < SKILLS && message.buff)) return;
    Effects * effects = Need(message.agent);
    if (!effects || !TOPIC_CHECK(FindBuff(effects->upkeeps, message.buff) == effects->upkeeps.end() &&
                                 effects->upkeeps.size() < MOST_EFFECTS))
        return;
    const BuffSource upkeep = {message.skill, message.value, message.buff, message.target};
    effects->upkeeps.push_back(upkeep);
    FrameBroadcast(UpkeepStarted{message.agent, &upkeep});
}

static void OnUpkeepEnded(const BuffUpkeepEndedMsg & message) {
    Effects * effects = Find(message.agent);
    if (!TOPIC_CHECK(effects)) return;
    const auto found = FindBuff(effects->upkeeps, message.buff);
    if (!TOPIC_CHECK(found != effects->upkeeps.end())) return;
    effects->upkeeps.erase(found);
    FrameBroadcast(UpkeepEnded{message.agent, message.buff});
}

static void OnMorale(const BuffMoraleMsg & message) {
    constexpr u32 MOST = 999;
    Effects * effects = TOPIC_CHECK(message.percent <= MOST) ? Need(message.agent) : nullptr;
    if (effects && std::exchange(effects->morale, message.percent) != message.percent)
        FrameBroadcast(MoraleChanged{message.agent, message.percent});
}

static void OnCounter(const BuffCounterMsg & message) {
    Effects * effects = Need(message.agent);
    if (!effects) return;
    effects->hasCounter = message.hasCounter;
    effects->counter = message.value;
    FrameBroadcast(CounterChanged{message.agent, message.value});
}

static void OnObjective(const BuffObjectiveMsg & message) {
    State().done = message.done;
    State().left = message.left;
    FrameBroadcast(ObjectiveCountChanged{message.done, message.left});
}

// --- what is known ----------------------------------------------------------------------------------------

std::span<const BuffTarget> CharCliAgentGetBuffs(u32 agent) {
    const Effects * effects = Find(agent);
    return effects ? std::span<const BuffTarget>(effects->buffs) : std::span<const BuffTarget>();
}
std::span<const BuffSource> CharCliAgentGetUpkeeps(u32 agent) {
    const Effects * effects = Find(agent);
    return effects ? std::span<const BuffSource>(effects->upkeeps) : std::span<const BuffSource>();
}
u32 CharCliAgentGetMorale(u32 agent) {
    const Effects * effects = Find(agent);
    return effects ? effects->morale : MORALE_NEUTRAL;
}
bool CharCliAgentGetCounter(u32 agent, u32 * value) {
    const Effects * effects = Find(agent);
    if (!effects || !effects->hasCounter) return false;
    *value = effects->counter;
    return true;
}
u32 CharCliMissionGetObjectiveDone() { return State().done; }
u32 CharCliMissionGetObjectiveLeft() { return State().left; }

void CharCliForgetEffects(u32 agent) {
    for (const BuffTarget & buff : CharCliAgentGetBuffs(agent)) State().owners.erase(buff.buff);
    State().agents.erase(agent);
}

bool CharCliBuffDrop(u32 buff) { return TopicSend(BuffDrop{.buff = buff}); }

static constexpr MsgDef SENT[] = {MsgSent<BuffDrop>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnBuff>(),        MsgReceived<OnRenewed>(),
                                      MsgReceived<OnRemoved>(),     MsgReceived<OnUpkeep>(),
                                      MsgReceived<OnUpkeepEnded>(), MsgReceived<OnMorale>(),
                                      MsgReceived<OnCounter>(),     MsgReceived<OnObjective>()};
const TopicMessages CHCLIBUFF_MESSAGES = {SENT, RECEIVED};
