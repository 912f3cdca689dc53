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

// --- messages ---

static void SetStat(u32 stat, u32 value) {
    if (std::exchange(State().values[stat], value) != value) FrameBroadcast(StatChanged{stat});
}

static void OnAllStats(const AllStatsMsg & message) {
    if (!TOPIC_CHECK(message.values.count == CHAR_STATS)) return;
    u32 previous[CHAR_STATS];
    std::copy_n(State().values, CHAR_STATS, previous);
    std::copy_n(message.values.items, CHAR_STATS, State().values);
    for (u32 stat = 0; stat < CHAR_STATS; ++stat)
        // Initial values are no change: without this test, each arrival would announce a new level.
        if (previous[stat] && previous[stat] != message.values.items[stat]) FrameBroadcast(StatChanged{stat});
}

static void OnStat(const StatMsg & message) {
    if (TOPIC_CHECK(message.stat < CHAR_STATS)) SetStat(message.stat, message.value);
}

static void OnFactionMax(const StatFactionMaxMsg & message) {
    if (!TOPIC_CHECK(message.values.count == CHAR_FACTION_KINDS)) return;
    std::copy_n(message.values.items, CHAR_FACTION_KINDS, State().factionMax);
    FrameBroadcast(FactionMaxAChanged{});
    FrameBroadcast(FactionMaxBChanged{});
    FrameBroadcast(FactionMaxCChanged{});
    FrameBroadcast(FactionMaxDChanged{});
}

static constexpr MsgDef RECEIVED[] = {MsgReceived<OnAllStats>(), MsgReceived<OnStat>(),
                                      MsgReceived<OnFactionMax>()};
const TopicMessages CHCLISTAT_MESSAGES = {{}, RECEIVED};

// --- levels ---

void CharCliGetLevelRange(u32 experience, u32 * startExperience, u32 * endExperience) {
    constexpr u32 NO_NEXT_LEVEL = 0xFFFFFFFF;
    // The steps after the last level bring skill points.
    const u32 levelStep = CharGetExperienceStep(experience),
              nextLevelExperience = CharLevelGetExperience(levelStep + 1);
    *startExperience = CharLevelGetExperience(levelStep);
    *endExperience = nextLevelExperience > *startExperience ? nextLevelExperience : NO_NEXT_LEVEL;
}

// --- queries ---

u32 CharCliStatGet(CharStat stat) { return VERIFY(stat < CHAR_STATS) ? State().values[stat] : 0; }

u32 CharCliGetFactionLean() {
    // 0: towards faction A, 1: towards faction B
    const u32 a = CharCliStatGet(CHAR_STAT_FACTION_A), b = CharCliStatGet(CHAR_STAT_FACTION_B);
    return a > b ? 0 : b > a ? 1 : CHAR_FACTION_LEAN_NONE;
}
u32 CharCliGetFactionMaxA() { return State().factionMax[0]; }
u32 CharCliGetFactionMaxB() { return State().factionMax[1]; }
u32 CharCliGetFactionMaxC() { return State().factionMax[2]; }
u32 CharCliGetFactionMaxD() { return State().factionMax[3]; }
