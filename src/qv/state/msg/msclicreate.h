// The making of a character, on a server without a map. It dresses a figure as the player wants it, answer by answer, and
// makes a character of it in the end.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/topics.h"

struct CreateReadyMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLICREATE, 0));
    MSG_U32(agent);  // the figure
};
struct CreateProfessionMsg {  // after all that it wears
    MSG_ID(TopicMsgId(TOPIC_MSCLICREATE, 1));
    MSG_U8(profession);
};
struct CreateDoneMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLICREATE, 2));
    MSG_STRUCT(NetKey, key);
    MSG_TEXT(name, CHARACTER_NAME_CHARS);
    MSG_U16(map);  // the first one
    MSG_BYTES(summary, CHARACTER_SUMMARY_BYTES);
};
struct CreateRefusedMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLICREATE, 3));
    MSG_U32(error);  // a NetResult
};

constexpr u32 CREATE_SLOTS = 7;  // of ItemEquipSlot, that have a colour

struct CreateSetProfession {
    MSG_ID(TopicMsgId(TOPIC_MSCLICREATE, 0));
    MSG_U8(campaign);  // 0: for fights between players alone
    MSG_U8(profession);
};
struct CreateSetColor {  // answered by the item
    MSG_ID(138);
    MSG_U8(slot);
    MSG_U8(color);
};
struct CreateCharacter {
    MSG_ID(145);
    MSG_TEXT(name, CHARACTER_NAME_CHARS);
    MSG_U32(appearance);
    MSG_U32(reserved);
};
