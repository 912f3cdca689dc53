// msclifeat.h - boards of feats: who was best at something.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/mission/msclifeat.h"
#include "qv/state/topics.h"

struct FeatBoardMsg {  // somebody shows it
    MSG_ID(TopicMsgId(TOPIC_MSCLIFEAT, 0));
    MSG_U32(agent);
    MSG_U8(board);
};
struct FeatEntryMsg {  // the next place of a list; the first one begins it anew
    MSG_ID(TopicMsgId(TOPIC_MSCLIFEAT, 1));
    MSG_U8(board);
    MSG_U8(list);
    MSG_U8(rank);
    MSG_U32(score);
    MSG_TEXT(name, FEAT_NAME_CHARS);                            // these two as players wrote them
    MSG_TEXT(others, MAX_FEAT_PARTICIPANTS * FEAT_NAME_CHARS);  // a line each
};
struct FeatListEndMsg {  // it is complete
    MSG_ID(TopicMsgId(TOPIC_MSCLIFEAT, 2));
    MSG_U8(board);
    MSG_U8(list);
    MSG_U8(count);
};

struct FeatListRequest {
    MSG_ID(147);
    MSG_U8(board);
    MSG_U8(list);
};
