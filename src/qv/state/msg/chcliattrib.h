// chcliattrib.h - attributes of the player's character and of his heroes.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chcliattrib.h"
#include "qv/state/topics.h"

struct AttribEntry {
    u8 attribute;
    u8 base;
    i8 bonus;
    u8 isOpen;  // to his professions: points can be spent on it
};

// All that he has. It answers each change that the player asks for, so that he has what the server has once the last
// answer is there.
struct AllAttribsMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIATTRIB, 0));
    MSG_U32(agent);
    MSG_U32(sequence);  // of the last change that is in it
    MSG_U16(available);
    MSG_U16(total);
    MSG_ARRAY(AttribEntry, entries, 64);
};

// --- what the player asks for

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
    MSG_ARRAY(u32, bases, 64);
};
