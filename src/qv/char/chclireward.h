// chclireward.h - rewards and announcements, which consist only of events.
#pragma once
#include "qv/state/topictypes.h"

constexpr u32 REWARD_MEDALS = 4;
constexpr u32 REWARD_NO_MEDAL = 4;  // a line without a medal; always the only one
struct RewardLine {
    u32 medal;  // 1 to 3, or REWARD_NO_MEDAL
    u32 amounts[3];
};

// --- events ---

struct Announcement {
    const CodedChar * text;
};
struct Reward {
    const CodedChar * notes;
    u32 lineCount;
    const RewardLine * lines;
};
struct RewardEarned {
    Reward reward;
};
struct RewardEarnedLogged {  // also written to the chat, like all the following rewards
    Reward reward;
};
struct MissionMedal {  // medal: 1 to 3
    Reward reward;
    u32 medal;
};
struct MissionDone {  // goals: 1 primary, 2 secondary
    Reward reward;
    u32 previousGoals, newGoals;
};
struct ProgressReward {
    Reward reward;
};
