// gldclitown.h - which guild holds which town, and which faction has the upper hand.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/guild/gldcli.h"
#include "qv/state/topics.h"

struct TownBalanceMsg {
    MSG_ID(TopicMsgId(TOPIC_GLDCLITOWN, 0));
    MSG_U32(balance);  // signed
};
struct TownOwnerMsg {  // without a name: nobody holds it any more
    MSG_ID(TopicMsgId(TOPIC_GLDCLITOWN, 1));
    MSG_U16(map);
    MSG_U32(faction);  // what the guild gave for it
    MSG_TEXT(name, 32);
    MSG_TEXT(tag, 8);
    MSG_STRUCT(GuildTabard, tabard);
};
