// chclistat.h - experience, level, factions.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chclistat.h"
#include "qv/state/topics.h"

struct AllStatsMsg {  // the initial values
    MSG_ID(TopicMsgId(TOPIC_CHCLISTAT, 0));
    MSG_ARRAY(u32, values, CHAR_STATS);
};
struct StatMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISTAT, 1));
    MSG_U8(stat);
    MSG_U32(value);
};
struct StatFactionMaxMsg {  // points above the maximum are lost
    MSG_ID(TopicMsgId(TOPIC_CHCLISTAT, 2));
    MSG_ARRAY(u32, values, CHAR_FACTION_KINDS);
};
