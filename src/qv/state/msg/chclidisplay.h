// Which pieces of armour the player's character displays.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct DisplayFlagsMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIDISPLAY, 0));
    MSG_U8(flags);
};
struct DisplaySetFlags {
    MSG_ID(93);
    MSG_U32(flags);
    MSG_U32(mask);  // the flags to change
};
