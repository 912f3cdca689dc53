#include "qv/char/chclistat.h"
#include "qv/state/msg/chclistat.h"
#include "qv/state/topic.h"
#include <algorithm>

namespace {

struct Stats {
    static constexpr Topic TOPIC = TOPIC_CHCLISTAT;

    u32 values[CHAR_STATS] = {};
    u32 factionMax[CHAR_FACTION_KINDS] = {};
};

}  // namespace

static Stats & State() { return TopicState<Stats>(); }

// --- messages

static void Set(u32 stat, u32 value) {
    if (std::exchange(State().values[stat], value) != value) FrameBroadcast(StatChanged{stat});
}

// On entering. What was nothing before is not news: nobody has gained a level by it.
static void OnAll(const AllStatsMsg & message) {
    if (!TOPIC_CHECK(message.values.count == CHAR_STATS)) return;
    u32 before[CHAR_STATS];
    std::copy_n(State().values, CHAR_STATS, before);
    std::copy_n(message.values.items, CHAR_STATS, State().values);
    for (u32 stat = 0; stat < CHAR_STATS; ++stat)
        if (before[stat] && before[stat] != message.values.items[stat]) FrameBroadcast(StatChanged{stat});
}

static void OnOne(const StatMsg & message) {
    if (TOPIC_CHECK(message.stat < CHAR_STATS)) Set(message.stat, message.value);
}

static void OnFactionMax(const StatFactionMaxMsg & message) {
    if (!TOPIC_CHECK(message.values.count == CHAR_FACTION_KINDS)) return;
    std::copy_n(message.values.items, CHAR_FACTION_KINDS, State().factionMax);
    FrameBroadcast(FactionMaxAChanged{});
    FrameBroadcast(FactionMaxBChanged{});
    FrameBroadcast(FactionMaxCChanged{});
    FrameBroadcast(FactionMaxDChanged{});
}

static constexpr MsgDef RECEIVED[] = {MsgReceived<OnAll>(), MsgReceived<OnOne>(),
                                      MsgReceived<OnFactionMax>()};
const TopicMessages CHCLISTAT_MESSAGES = {{}, RECEIVED};

// --- levels

void CharCliGetLevelRange(u32 experience, u32 * first, u32 * term) {
    constexpr u32 NO_END = 0xFFFFFFFF;
    const u32 step = CharGetExperienceStep(experience), next = CharLevelGetExperience(step + 1);
    *first = CharLevelGetExperience(step);
    *term = next > *first ? next : NO_END;
}

// --- what others ask

u32 CharCliStatGet(CharStat stat) { return VERIFY(stat < CHAR_STATS) ? State().values[stat] : 0; }

u32 CharCliGetFactionLean() {
    const u32 a = CharCliStatGet(CHAR_STAT_FACTION_A), b = CharCliStatGet(CHAR_STAT_FACTION_B);
    return a > b ? 0 : b > a ? 1 : CHAR_FACTION_LEAN_NONE;
}
u32 CharCliGetFactionMaxA() { return State().factionMax[0]; }
u32 CharCliGetFactionMaxB() { return State().factionMax[1]; }
u32 CharCliGetFactionMaxC() { return State().factionMax[2]; }
u32 CharCliGetFactionMaxD() { return State().factionMax[3]; }
