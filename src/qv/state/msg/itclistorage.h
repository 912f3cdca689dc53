// The account's storage. Its bags are sent like all others (itcliinv.h).
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct StorageOpenedMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLISTORAGE, 0));
    MSG_U32(agent);  // the NPC who opens it
    MSG_U8(hasMaterials);
    MSG_U8(hasMorePages);
};
struct StorageGoldMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLISTORAGE, 1));
    MSG_U32(gold);
};

struct StorageChangeGold {  // the new amounts; their sum must not change
    MSG_ID(130);
    MSG_U32(gold);
    MSG_U32(storageGold);
};
