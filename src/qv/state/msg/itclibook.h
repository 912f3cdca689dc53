// itclibook.h - opens books and inserts pages. ItemMovePage (itcliinv.h) removes a page.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct BookOpenedMsg {  // the sounds are file ids, or 0
    MSG_ID(TopicMsgId(TOPIC_ITCLIBOOK, 0));
    MSG_U32(item);
    MSG_U32(soundFile);
};
struct BookClosedMsg {
    MSG_ID(TopicMsgId(TOPIC_ITCLIBOOK, 1));
    MSG_U32(soundFile);
};

struct BookAction {  // the action that belongs to the book
    MSG_ID(107);
    MSG_U32(item);
};
struct BookInsertPage {
    MSG_ID(108);
    MSG_U32(item);
    MSG_U32(pageItem);
    MSG_U8(page);
};
