// msclifeat.h - leaderboards of feats.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/mission/msclifeat.h"
#include "qv/state/topics.h"

struct FeatBoardMsg {  // an NPC opens it
    MSG_ID(TopicMsgId(TOPIC_MSCLIFEAT, 0));
    MSG_U32(agent);
    MSG_U8(board);
};
struct FeatEntryMsg {  // the next rank of a list; rank 0 begins a new list
    MSG_ID(TopicMsgId(TOPIC_MSCLIFEAT, 1));
    MSG_U8(board);
    MSG_U8(list);
    MSG_U8(rank);
    MSG_U32(score);
    // Names are plain text.
    MSG_TEXT(name, FEAT_NAME_CHARS);
    MSG_TEXT(otherPlayers, MAX_FEAT_PARTICIPANTS * FEAT_NAME_CHARS);  // one per line
};
struct FeatListEndMsg {  // the list is complete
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
