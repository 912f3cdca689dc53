// chcliquest.h - quests, and a mission's objectives. All texts are coded.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chcliquest.h"
#include "qv/state/topics.h"

constexpr u32 QUEST_NAME_CHARS = 256;
constexpr u32 QUEST_TEXT_CHARS = 1024;
constexpr u32 MAX_QUESTS_IN_LOG = 256;  // as many objectives, too

struct QuestPosition {  // where a quest leads; an infinite point: nowhere yet
    Coord2f point;
    u32 plane;
    u32 map;
};

struct QuestMsg {  // a new one, or it has changed
    MSG_ID(TopicMsgId(TOPIC_CHCLIQUEST, 0));
    MSG_U32(quest);
    MSG_U32(flags);
    MSG_STRUCT(QuestPosition, place);
    MSG_TEXT(category, QUEST_NAME_CHARS);
    MSG_TEXT(name, QUEST_NAME_CHARS);
};
struct QuestDetailMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIQUEST, 1));
    MSG_U32(quest);
    MSG_U16(map);  // of who gave it
    MSG_TEXT(location, QUEST_NAME_CHARS);
    MSG_TEXT(objectives, QUEST_TEXT_CHARS);
    MSG_TEXT(description, QUEST_TEXT_CHARS);
};
struct QuestRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIQUEST, 2));
    MSG_U32(quest);
};
struct QuestActiveMsg {  // the server has chosen it
    MSG_ID(TopicMsgId(TOPIC_CHCLIQUEST, 3));
    MSG_U32(quest);
    MSG_STRUCT(QuestPosition, place);
};
struct QuestDoneMsg {  // but for the reward, which waits there
    MSG_ID(TopicMsgId(TOPIC_CHCLIQUEST, 4));
    MSG_U32(quest);
    MSG_STRUCT(QuestPosition, place);
};

struct ObjectiveMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIQUEST, 5));
    MSG_U32(objective);
    MSG_U8(flags);
    MSG_TEXT(text, QUEST_NAME_CHARS);
};
struct ObjectiveDoneMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIQUEST, 6));
    MSG_U32(objective);
};
struct ObjectiveTextMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIQUEST, 7));
    MSG_U32(objective);
    MSG_TEXT(text, QUEST_NAME_CHARS);
};

// --- what the player asks for

struct QuestAbandon {
    MSG_ID(18);
    MSG_U32(quest);
};
struct QuestDetailRequest {
    MSG_ID(19);
    MSG_U32(quest);
};
struct QuestClearActive {
    MSG_ID(20);
};
struct QuestSetActive {
    MSG_ID(22);
    MSG_U32(quest);
    MSG_U8(zero);
};
