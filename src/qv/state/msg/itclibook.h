// itclibook.h - books: they are opened, and pages are put into them. Taking one out: itcliinv.h.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct BookTellOpened {  // sounds: files, or 0
    MSG_ID(TopicMsg(TOPIC_ITCLIBOOK, 0));
    MSG_U32(item);
    MSG_U32(sound);
};
struct BookTellClosed {
    MSG_ID(TopicMsg(TOPIC_ITCLIBOOK, 1));
    MSG_U32(sound);
};

struct BookAct {  // what the book itself can do
    MSG_ID(107);
    MSG_U32(item);
};
struct BookInsertPage {
    MSG_ID(108);
    MSG_U32(item);
    MSG_U32(pageItem);
    MSG_U8(page);
};
