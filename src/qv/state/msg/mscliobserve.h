// mscliobserve.h - matches that can be observed.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/mission/mscliobserve.h"
#include "qv/state/topics.h"

struct ObserveListMsg {  // starts a new list; its matches follow
    MSG_ID(TopicMsgId(TOPIC_MSCLIOBSERVE, 0));
    MSG_U8(count);
};
struct ObserveGameMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLIOBSERVE, 1));
    MSG_U32(key);
    MSG_U16(map);
    MSG_U16(elapsedMinutes);
    MSG_U8(type);
    MSG_U8(event);
    MSG_U8(teamCount);
    MSG_ARRAY(u32, colors, 2);
    MSG_ARRAY(u32, hasTabard, 2);
    MSG_STRUCT(GuildTabard, tabard1);
    MSG_STRUCT(GuildTabard, tabard2);
    MSG_TEXT(name1, 64);
    MSG_TEXT(name2, 64);
};
struct ObserveResultMsg {  // 0: success, and the travel data follows
    MSG_ID(TopicMsgId(TOPIC_MSCLIOBSERVE, 2));
    MSG_U32(error);
};

struct ObserveListRequest {
    MSG_ID(TopicMsgId(TOPIC_MSCLIOBSERVE, 3));
};
struct ObserveGameRequest {
    MSG_ID(148);
    MSG_U32(key);
};
// Whether the server chooses what the observer sees.
struct ObserveFollowRequest {
    MSG_ID(37);
    MSG_U8(follows);
};
