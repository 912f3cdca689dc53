// chclireward.h - rewards and announcements.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chclireward.h"
#include "qv/state/topics.h"

constexpr u32 REWARD_NOTES_CHARS = 512, REWARD_LINES = 8, ANNOUNCEMENT_CHARS = 2048;

enum RewardKind : u32 {
    REWARD_EARNED,
    REWARD_EARNED_LOGGED,
    REWARD_MEDAL,
    REWARD_MISSION,
    REWARD_PROGRESS,
    REWARD_KINDS,
};
struct RewardMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIREWARD, 0));
    MSG_U8(kind);
    MSG_U8(medal);  // 1 to 3
    // REWARD_MISSION: the objectives that had been completed before (1 primary, 2 secondary)
    MSG_U8(previousGoals);
    MSG_U8(newGoals);                     // REWARD_MISSION: the objectives completed now
    MSG_TEXT(notes, REWARD_NOTES_CHARS);  // coded text
    MSG_ARRAY(RewardLine, lines, REWARD_LINES);
};
struct AnnouncementMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIREWARD, 1));
    MSG_TEXT(text, ANNOUNCEMENT_CHARS);
};
