// chcliprogress.h - maps, missions and quests that the character has completed.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

enum ProgressSet : u32 {  // one bit per map, unless stated otherwise
    PROGRESS_UNLOCKED,    // can be travelled to
    PROGRESS_PRIMARY,     // completed primary and secondary objectives, in normal mode
    PROGRESS_SECONDARY,
    PROGRESS_HARD_PRIMARY,  // the same in hard mode
    PROGRESS_HARD_SECONDARY,
    PROGRESS_CLEARED,  // all foes defeated, in hard mode
    PROGRESS_QUESTS,   // one bit per quest
    PROGRESS_MEDALS,   // two bits per map, 0 to 3
    PROGRESS_HARD_MEDALS,
    PROGRESS_SETS,
};
constexpr u32 PROGRESS_WORDS = 64;

struct ProgressSetMsg {  // replaces the complete set
    MSG_ID(TopicMsgId(TOPIC_CHCLIPROGRESS, 0));
    MSG_U8(set);
    MSG_ARRAY(u32, words, PROGRESS_WORDS);
};
struct ProgressModesMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIPROGRESS, 1));
    MSG_U8(hasHardMode);
};
