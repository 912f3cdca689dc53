// Which pieces the player's character shows of what he wears.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct DisplayTell {
    MSG_ID(TopicMsg(TOPIC_CHCLIDISPLAY, 0));
    MSG_U8(flags);
};
struct DisplaySet {
    MSG_ID(93);
    MSG_U32(flags);
    MSG_U32(mask);  // of those that it is about
};
