// chcliquest.h - quests, and a mission's objectives. All texts are coded.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chcliquest.h"
#include "qv/state/topics.h"

constexpr u32 QUEST_NAME_CHARS = 256;
constexpr u32 QUEST_TEXT_CHARS = 1024;
constexpr u32 MAX_QUESTS_IN_LOG = 256;  // also the maximum number of objectives

struct QuestPosition {  // the quest's destination; an infinite point: unknown
    Coord2f point;
    u32 plane;
    u32 map;
};

struct QuestMsg {  // a new or changed quest
    MSG_ID(TopicMsgId(TOPIC_CHCLIQUEST, 0));
    MSG_U32(quest);
    MSG_U32(flags);
    MSG_STRUCT(QuestPosition, position);
    MSG_TEXT(category, QUEST_NAME_CHARS);
    MSG_TEXT(name, QUEST_NAME_CHARS);
};
struct QuestDetailMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIQUEST, 1));
    MSG_U32(quest);
    MSG_U16(giverMap);  // of the NPC who gave the quest
    MSG_TEXT(giverLocation, QUEST_NAME_CHARS);
    MSG_TEXT(objectives, QUEST_TEXT_CHARS);
    MSG_TEXT(description, QUEST_TEXT_CHARS);
};
struct QuestRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIQUEST, 2));
    MSG_U32(quest);
};
struct QuestActiveMsg {  // the server has made this quest the active one
    MSG_ID(TopicMsgId(TOPIC_CHCLIQUEST, 3));
    MSG_U32(quest);
    MSG_STRUCT(QuestPosition, position);
};
struct QuestDoneMsg {  // all objectives are complete; `position` is where the reward is given
    MSG_ID(TopicMsgId(TOPIC_CHCLIQUEST, 4));
    MSG_U32(quest);
    MSG_STRUCT(QuestPosition, position);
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

// --- requests ---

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
    MSG_U8(reserved);
};
