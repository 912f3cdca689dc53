// Character creation, on a server without a map. The server updates a preview figure with each choice, and finally
// creates the character.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/topics.h"

struct CreateReadyMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLICREATE, 0));
    MSG_U32(agent);  // the preview figure
};
struct CreateProfessionMsg {  // sent after the figure's equipment
    MSG_ID(TopicMsgId(TOPIC_MSCLICREATE, 1));
    MSG_U8(profession);
};
struct CreateDoneMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLICREATE, 2));
    MSG_STRUCT(NetKey, key);
    MSG_TEXT(name, CHARACTER_NAME_CHARS);
    MSG_U16(map);  // the first map
    MSG_BYTES(summary, CHARACTER_SUMMARY_BYTES);
};
struct CreateRefusedMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLICREATE, 3));
    MSG_U32(error);  // a NetResult
};

constexpr u32 CREATE_SLOTS = 7;  // the ItemEquipSlots that have a colour

struct CreateSetProfession {
    MSG_ID(TopicMsgId(TOPIC_MSCLICREATE, 0));
    MSG_U8(chapter);  // 0: PvP only
    MSG_U8(profession);
};
struct CreateSetColor {  // the server answers with the changed item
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
