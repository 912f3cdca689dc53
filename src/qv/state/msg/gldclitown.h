// gldclitown.h - the owners of towns, and the balance of power between the factions.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/guild/gldcli.h"
#include "qv/state/topics.h"

struct TownBalanceMsg {
    MSG_ID(TopicMsgId(TOPIC_GLDCLITOWN, 0));
    MSG_U32(balance);  // signed
};
struct TownOwnerMsg {  // without a name: the town has no owner
    MSG_ID(TopicMsgId(TOPIC_GLDCLITOWN, 1));
    MSG_U16(map);
    MSG_U32(factionPoints);  // points that the guild has donated
    MSG_TEXT(name, 32);
    MSG_TEXT(tag, 8);
    MSG_STRUCT(GuildTabard, tabard);
};
