// acctcliunlock.h - what the account has unlocked for all its characters.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

constexpr u32 UNLOCK_WORDS = 128;

enum UnlockKind : u32 {
    UNLOCK_ITEM,  // a row of the equipment for matches
    UNLOCK_HERO,
    UNLOCK_SKILL,
    UNLOCK_MAP,
    UNLOCKS,
};
struct AllUnlocksMsg {  // of items or skills: a bit each
    MSG_ID(TopicMsgId(TOPIC_ACCTCLIUNLOCK, 0));
    MSG_U8(kind);
    MSG_ARRAY(u32, words, UNLOCK_WORDS);
};
struct UnlockMsg {  // one more, just now
    MSG_ID(TopicMsgId(TOPIC_ACCTCLIUNLOCK, 1));
    MSG_U8(kind);
    MSG_U16(number);
    MSG_U32(charClass);  // of a hero: how he looks
};
