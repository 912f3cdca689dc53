#include "qv/char/chcliprogress.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcliprogress.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <vector>

static_assert(PROGRESS_WORDS * 32 >= 2 * MAP_COUNT && PROGRESS_WORDS * 32 >= QUESTS);

namespace {

struct Progress {
    static constexpr Topic TOPIC = TOPIC_CHCLIPROGRESS;

    std::vector<u32> sets[PROGRESS_SETS];
    bool hasHardMode = false;

    u32 GetBits(ProgressSet set, u32 index, u32 bitsPerEntry = 1) const {
        const std::vector<u32> & words = sets[set];
        const u32 firstBit = index * bitsPerEntry;
        return firstBit / 32 < words.size()
                   ? words[firstBit / 32] >> firstBit % 32 & ((1u << bitsPerEntry) - 1)
                   : 0;
    }
};

}  // namespace

static void OnProgressSet(const ProgressSetMsg & message) {
    if (!TOPIC_CHECK(message.set < PROGRESS_SETS)) return;
    const u32 * words = message.words.items;
    TopicState<Progress>().sets[message.set].assign(words, words + message.words.count);
}
static void OnPartyModes(const ProgressModesMsg & message) {
    TopicState<Progress>().hasHardMode = message.hasHardMode;
    FrameBroadcast(PartyModesChanged{});
}

static constexpr MsgDef RECEIVED[] = {MsgReceived<OnProgressSet>(), MsgReceived<OnPartyModes>()};
const TopicMessages CHCLIPROGRESS_MESSAGES = {{}, RECEIVED};

bool CharCliMapIsUnlocked(u32 map) {
    return map < MAP_COUNT && TopicState<Progress>().GetBits(PROGRESS_UNLOCKED, map);
}
bool CharCliMapIsCleared(u32 map) {
    return map < MAP_COUNT && TopicState<Progress>().GetBits(PROGRESS_CLEARED, map);
}

u32 CharCliMissionGetProgress(u32 map, bool isHard) {
    constexpr u32 BITS_PER_MEDAL = 2;
    const ProgressSet medals = isHard ? PROGRESS_HARD_MEDALS : PROGRESS_MEDALS;
    return map < MAP_COUNT ? TopicState<Progress>().GetBits(medals, map, BITS_PER_MEDAL) : 0;
}
bool CharCliMissionGoalWasDone(u32 map, MissionGoal goal, bool isHard) {
    const u32 set = (isHard ? u32{PROGRESS_HARD_PRIMARY} : u32{PROGRESS_PRIMARY}) + goal;
    return map < MAP_COUNT && TopicState<Progress>().GetBits(static_cast<ProgressSet>(set), map);
}
bool CharCliMissionWasDone(u32 map) {
    for (const bool isHard : {false, true})
        if (CharCliMissionGoalWasDone(map, MISSION_GOAL_PRIMARY, isHard)) return true;
    return false;
}
bool CharCliQuestWasDone(u32 quest) {
    return quest < QUESTS && TopicState<Progress>().GetBits(PROGRESS_QUESTS, quest);
}
bool CharCliHasPartyModes() { return TopicState<Progress>().hasHardMode; }
