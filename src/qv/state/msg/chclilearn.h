// chclilearn.h - learned skills, second professions, and what the player may learn now.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct LearnedSkillsMsg {  // all that he has learned, in parts
    static constexpr u32 MOST = 250;
    MSG_ID(TopicMsgId(TOPIC_CHCLILEARN, 0));
    MSG_U8(isFirst);
    MSG_U8(isLast);
    MSG_ARRAY(u32, skills, MOST);  // once for each copy
};
struct LearnedSkillChangedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLILEARN, 1));
    MSG_U32(skill);
    MSG_U8(isLearned);  // or he has lost a copy
};
struct LearnCaptureOfferMsg {  // of those that have fallen
    static constexpr u32 MOST = 32;
    MSG_ID(TopicMsgId(TOPIC_CHCLILEARN, 2));
    MSG_ARRAY(u32, bosses, MOST);  // agents
    MSG_ARRAY(u32, skills, MOST);  // without bosses: the offer is over
};
struct LearnPlaceOfferMsg {  // he may put the new skill on his bar
    MSG_ID(TopicMsgId(TOPIC_CHCLILEARN, 3));
    MSG_U32(skill);
    MSG_U32(agent);  // who taught him
    MSG_U8(isOwned);
};
struct LearnTomeOfferMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLILEARN, 4));
    MSG_U32(item);
    MSG_U8(profession);
    MSG_U8(isElite);
};
struct SealedDeckMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLILEARN, 5));
    MSG_U32(seed);
};

// --- what the player asks for

struct LearnPlaceInSlot {
    MSG_ID(66);
    MSG_U32(slot);  // ~0: not now
};
struct LearnSetSecondary {
    MSG_ID(71);
    MSG_U32(agent);
    MSG_U8(profession);
};
struct LearnCapture {
    MSG_ID(97);
    MSG_U32(skill);  // of an observer: a marker of the map, where he wants to be
};
struct LearnCaptureNothing {
    MSG_ID(96);
};
struct LearnUseTome {
    MSG_ID(115);
    MSG_U32(item);
    MSG_U32(skill);
};
