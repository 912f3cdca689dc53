// acctcliunlock.h - what the account has unlocked for all its characters.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

constexpr u32 UNLOCK_WORDS = 128;

enum UnlockKind : u32 {
    UNLOCK_ITEM,  // a row of the PvP equipment
    UNLOCK_HERO,
    UNLOCK_SKILL,
    UNLOCK_MAP,
    UNLOCKS,
};
struct AllUnlocksMsg {  // for items and skills: one bit each
    MSG_ID(TopicMsgId(TOPIC_ACCTCLIUNLOCK, 0));
    MSG_U8(kind);
    MSG_ARRAY(u32, words, UNLOCK_WORDS);
};
struct UnlockMsg {  // a new unlock
    MSG_ID(TopicMsgId(TOPIC_ACCTCLIUNLOCK, 1));
    MSG_U8(kind);
    MSG_U16(unlockId);
    MSG_U32(charClass);  // for heroes: the class with the hero's appearance
};
