#include "qv/char/chclireward.h"
#include "qv/state/msg/chclireward.h"
#include "qv/state/topic.h"
#include <algorithm>

static bool IsValid(const RewardMsg & message) {
    constexpr u32 BOTH_GOALS_MASK = 3;
    for (const RewardLine & line : message.lines) {
        const bool hasNoMedal = line.medal == REWARD_NO_MEDAL;  // must be the only line
        if (!line.medal || (hasNoMedal ? message.lines.count > 1 : line.medal >= REWARD_MEDALS)) return false;
    }
    if (message.kind == REWARD_MEDAL && (!message.medal || message.medal >= REWARD_MEDALS)) return false;
    if (message.kind == REWARD_MISSION &&
        (!message.newGoals || (message.newGoals | message.previousGoals) > BOTH_GOALS_MASK))
        return false;
    return message.kind < REWARD_KINDS && TopicIsValidText(message.notes);
}

static void OnReward(const RewardMsg & message) {
    if (!TOPIC_CHECK(IsValid(message))) return;
    const auto isEmpty = [](const RewardLine & line) {
        return line.medal == REWARD_NO_MEDAL && !(line.amounts[0] | line.amounts[1] | line.amounts[2]);
    };
    // An empty line means that the reward has no lines.
    const u32 count = std::ranges::any_of(message.lines, isEmpty) ? 0 : message.lines.count;
    const Reward reward = {TopicCodedText(message.notes), count, count ? message.lines.items : nullptr};
    switch (message.kind) {
    case REWARD_EARNED: FrameBroadcast(RewardEarned{reward}); break;
    case REWARD_EARNED_LOGGED: FrameBroadcast(RewardEarnedLogged{reward}); break;
    case REWARD_MEDAL: FrameBroadcast(MissionMedal{reward, message.medal}); break;
    case REWARD_MISSION: FrameBroadcast(MissionDone{reward, message.previousGoals, message.newGoals}); break;
    case REWARD_PROGRESS: FrameBroadcast(ProgressReward{reward}); break;
    }
}

static void OnAnnouncement(const AnnouncementMsg & message) {
    if (TOPIC_CHECK(TopicIsValidText(message.text) && *message.text))
        FrameBroadcast(Announcement{TopicCodedText(message.text)});
}

static constexpr MsgDef RECEIVED[] = {MsgReceived<OnReward>(), MsgReceived<OnAnnouncement>()};
const TopicMessages CHCLIREWARD_MESSAGES = {{}, RECEIVED};
