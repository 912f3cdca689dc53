// The account's storage. Its bags are told as all others are (itcliinv.h).
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct StorageOpenedMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLISTORAGE, 0));
    MSG_U32(agent);  // who keeps it
    MSG_U8(hasMaterials);
    MSG_U8(hasMorePages);
};
struct StorageGoldMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLISTORAGE, 1));
    MSG_U32(gold);
};

struct StorageChangeGold {  // both as they shall be; together they stay the same
    MSG_ID(130);
    MSG_U32(gold);
    MSG_U32(storageGold);
};
