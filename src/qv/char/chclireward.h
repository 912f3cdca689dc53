// chclireward.h - rewards and announcements: events alone.
#pragma once
#include "qv/state/topictypes.h"

constexpr u32 REWARD_MEDALS = 4;
constexpr u32 REWARD_NO_MEDAL = 4;  // a line that belongs to no medal, and stands alone
struct RewardLine {
    u32 medal;  // 1 to 3, or REWARD_NO_MEDAL
    u32 amounts[3];
};

// --- Events

struct Announcement {
    const CodedChar * text;
};
struct Reward {
    const CodedChar * notes;
    u32 count;
    const RewardLine * lines;
};
struct RewardEarned {
    Reward reward;
};
struct RewardEarnedLogged {  // also written to chat, as are those that follow
    Reward reward;
};
struct MissionMedal {  // 1 to 3
    Reward reward;
    u32 medal;
};
struct MissionDone {  // 1 primary, 2 secondary aim
    Reward reward;
    u32 held, gained;
};
struct ProgressReward {
    Reward reward;
};
