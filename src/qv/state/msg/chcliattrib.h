// chcliattrib.h - attributes of the player's character and of heroes.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chcliattrib.h"
#include "qv/state/topics.h"

struct AttribEntry {
    u8 attribute;
    u8 baseLevel;
    i8 bonus;
    u8 canSpendPoints;  // points can be spent, because the attribute belongs to one of the character's professions
};

// The complete state. The server sends it after each change that the client requests, so client and server agree
// again after the last answer.
struct AllAttribsMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIATTRIB, 0));
    MSG_U32(agent);
    MSG_U32(sequence);  // of the last request that is included
    MSG_U16(availablePoints);
    MSG_U16(totalPoints);
    MSG_ARRAY(AttribEntry, entries, 64);
};

// --- requests ---

struct AttribDecrease {
    MSG_ID(14);
    MSG_U32(agent);
    MSG_U32(sequence);
    MSG_U8(attribute);
};
struct AttribIncrease {
    MSG_ID(15);
    MSG_U32(agent);
    MSG_U32(sequence);
    MSG_U8(attribute);
};
struct AttribSetAll {
    MSG_ID(16);
    MSG_U32(agent);
    MSG_ARRAY(u32, attributes, 64);
    MSG_ARRAY(u32, baseLevels, 64);
};
