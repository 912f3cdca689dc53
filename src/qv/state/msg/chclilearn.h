// chclilearn.h - learned skills, secondary professions, and offers to learn a skill.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct LearnedSkillsMsg {  // the complete list, in several messages
    static constexpr u32 MAX_SKILLS = 250;
    MSG_ID(TopicMsgId(TOPIC_CHCLILEARN, 0));
    MSG_U8(isFirst);
    MSG_U8(isLast);
    MSG_ARRAY(u32, skills, MAX_SKILLS);  // a skill is repeated for each copy
};
struct LearnedSkillChangedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLILEARN, 1));
    MSG_U32(skill);
    MSG_U8(isLearned);  // 0: a copy was lost
};
struct LearnCaptureOfferMsg {  // skills of dead bosses that the player can learn
    static constexpr u32 MAX_OFFERS = 32;
    MSG_ID(TopicMsgId(TOPIC_CHCLILEARN, 2));
    MSG_ARRAY(u32, bosses, MAX_OFFERS);  // agents; empty: the offer has ended
    MSG_ARRAY(u32, skills, MAX_OFFERS);
};
struct LearnPlaceOfferMsg {  // the player can put the new skill into the skill bar
    MSG_ID(TopicMsgId(TOPIC_CHCLILEARN, 3));
    MSG_U32(skill);
    MSG_U32(agent);  // the teacher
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

// --- requests ---

struct LearnPlaceInSlot {
    MSG_ID(66);
    MSG_U32(slot);  // ~0: later
};
struct LearnSetSecondary {
    MSG_ID(71);
    MSG_U32(agent);
    MSG_U8(profession);
};
struct LearnCapture {
    MSG_ID(97);
    MSG_U32(skill);  // for an observer: the map marker to travel to
};
struct LearnCaptureNothing {
    MSG_ID(96);
};
struct LearnUseTome {
    MSG_ID(115);
    MSG_U32(item);
    MSG_U32(skill);
};
