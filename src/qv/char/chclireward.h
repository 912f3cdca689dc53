// chclireward.h - rewards and announcements: events alone.
#pragma once
#include "qv/state/gameevents.h"

constexpr u32 REWARD_MEDALS = 4;
constexpr u32 REWARD_SIMPLE = 4;  // a line that belongs to no medal, and stands alone
struct RewardLine {
    u32 medal;  // 1 to 3, or REWARD_SIMPLE
    u32 amounts[3];
};
