// itclibook.h - books: they are opened, and pages are put into them. Taking one out: itcliinv.h.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct BookOpenedMsg {  // sounds: files, or 0
    MSG_ID(TopicMsgId(TOPIC_ITCLIBOOK, 0));
    MSG_U32(item);
    MSG_U32(sound);
};
struct BookClosedMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLIBOOK, 1));
    MSG_U32(sound);
};

struct BookAction {  // what the book itself can do
    MSG_ID(107);
    MSG_U32(item);
};
struct BookInsertPage {
    MSG_ID(108);
    MSG_U32(item);
    MSG_U32(pageItem);
    MSG_U8(page);
};
