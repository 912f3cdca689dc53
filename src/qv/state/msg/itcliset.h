// Weapon sets, between which a character can switch.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct WeaponSetMsg {  // the items of a set; 0: none
    MSG_ID(TopicMsgId(TOPIC_ITCLISET, 0));
    MSG_U8(set);
    MSG_U32(mainHand);
    MSG_U32(offHand);
};
struct WeaponSetActivatedMsg {  // the set is now active
    MSG_ID(TopicMsgId(TOPIC_ITCLISET, 1));
    MSG_U8(set);
};
struct WeaponSetRefusedMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLISET, 2));
    MSG_U8(set);
};

// The server always answers with WeaponSetActivatedMsg or WeaponSetRefusedMsg. Until then, no other set can be taken.
struct WeaponSetActivate {
    MSG_ID(56);
    MSG_U8(set);
};
