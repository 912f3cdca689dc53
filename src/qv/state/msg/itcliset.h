// Weapon sets: what a character holds, and what he can take in its place at once.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct WeaponSetMsg {  // what belongs to it now; 0: nothing
    MSG_ID(TopicMsgId(TOPIC_ITCLISET, 0));
    MSG_U8(set);
    MSG_U32(mainHand);
    MSG_U32(offHand);
};
struct WeaponSetTakenMsg {  // he holds it
    MSG_ID(TopicMsgId(TOPIC_ITCLISET, 1));
    MSG_U8(set);
};
struct WeaponSetRefusedMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLISET, 2));
    MSG_U8(set);
};

// Always answered, by the set that he holds or a refusal: until then he takes no other.
struct WeaponSetTake {
    MSG_ID(56);
    MSG_U8(set);
};
