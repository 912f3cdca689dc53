#include "qv/char/chclireward.h"
#include "qv/state/msg/chclireward.h"
#include "qv/state/topic.h"
#include <algorithm>

static bool IsSound(const RewardTell & message) {
    constexpr u32 BOTH_AIMS = 3;
    for (const RewardLine & line : message.lines) {
        const bool isSimple = line.medal == REWARD_SIMPLE;
        if (!line.medal || (isSimple ? message.lines.count > 1 : line.medal >= REWARD_MEDALS)) return false;
    }
    if (message.kind == REWARD_MEDAL && (!message.medal || message.medal >= REWARD_MEDALS)) return false;
    if (message.kind == REWARD_MISSION && (!message.gained || (message.gained | message.held) > BOTH_AIMS))
        return false;
    return message.kind < REWARDS && TopicIsText(message.notes);
}

static void OnReward(const RewardTell & message) {
    if (!TOPIC_CHECK(IsSound(message))) return;
    const auto isEmpty = [](const RewardLine & line) {
        return line.medal == REWARD_SIMPLE && !(line.amounts[0] | line.amounts[1] | line.amounts[2]);
    };
    const u32 count = std::ranges::any_of(message.lines, isEmpty) ? 0 : message.lines.count;
    const Reward reward = {TopicText(message.notes), count, count ? message.lines.items : nullptr};
    switch (message.kind) {
    case REWARD_EARNED: FrameBroadcast(RewardEarned{reward}); break;
    case REWARD_EARNED_LOGGED: FrameBroadcast(RewardEarnedLogged{reward}); break;
    case REWARD_MEDAL: FrameBroadcast(MissionMedal{reward, message.medal}); break;
    case REWARD_MISSION: FrameBroadcast(MissionDone{reward, message.held, message.gained}); break;
    case REWARD_PROGRESS: FrameBroadcast(ProgressReward{reward}); break;
    }
}

static void OnAnnouncement(const AnnouncementTell & message) {
    if (TOPIC_CHECK(TopicIsText(message.text) && *message.text))
        FrameBroadcast(Announcement{TopicText(message.text)});
}

static constexpr MsgDef RECEIVED[] = {MsgReceived<OnReward>(), MsgReceived<OnAnnouncement>()};
const TopicMessages CHCLIREWARD_MESSAGES = {{}, RECEIVED};
