// chclibuff.h - effects on characters, upkeeps, morale and counters.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct BuffMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIBUFF, 0));
    MSG_U32(agent);
    MSG_U32(skill);
    MSG_U32(level);
    MSG_U32(buff);
    MSG_U32(source);
    MSG_F32(remainingSeconds);  // remaining; 0: unlimited
};
struct BuffRenewedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIBUFF, 1));
    MSG_U32(buff);
    MSG_U32(level);
    MSG_F32(seconds);
};
struct BuffRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIBUFF, 2));
    MSG_U32(buff);
};
struct BuffUpkeepMsg {  // the character maintains an effect on another one
    MSG_ID(TopicMsgId(TOPIC_CHCLIBUFF, 3));
    MSG_U32(agent);
    MSG_U32(skill);
    MSG_U32(level);
    MSG_U32(buff);
    MSG_U32(target);
};
struct BuffUpkeepEndedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIBUFF, 4));
    MSG_U32(agent);
    MSG_U32(buff);
};
struct BuffMoraleMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIBUFF, 5));
    MSG_U32(agent);
    MSG_U32(percent);
};
struct BuffCounterMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIBUFF, 6));
    MSG_U32(agent);
    MSG_U8(hasCounter);
    MSG_U32(value);
};
struct BuffObjectiveMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIBUFF, 7));
    MSG_U32(doneCount);
    MSG_U32(remainingCount);
};

struct BuffDrop {  // ends an upkeep of the player's own character
    MSG_ID(47);
    MSG_U32(buff);
};
