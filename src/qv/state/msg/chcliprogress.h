// chcliprogress.h - what the character has done so far, in sets of numbers.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

enum ProgressSet : u32 {  // of maps, a bit each, but for the last three
    PROGRESS_UNLOCKED,    // he can travel there
    PROGRESS_PRIMARY,     // aims of missions that he has reached,
    PROGRESS_SECONDARY,
    PROGRESS_HARD_PRIMARY,  // and on the harder way
    PROGRESS_HARD_SECONDARY,
    PROGRESS_CLEARED,  // wildernesses where nobody withstands him any more
    PROGRESS_QUESTS,   // of quests
    PROGRESS_MEDALS,   // two bits a map: 0 to 3
    PROGRESS_HARD_MEDALS,
    PROGRESS_SETS,
};
constexpr u32 PROGRESS_WORDS = 64;

struct ProgressSetMsg {  // a whole one
    MSG_ID(TopicMsgId(TOPIC_CHCLIPROGRESS, 0));
    MSG_U8(set);
    MSG_ARRAY(u32, words, PROGRESS_WORDS);
};
struct ProgressModesMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIPROGRESS, 1));
    MSG_U8(hasHard);
};
