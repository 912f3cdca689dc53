// chcliskill.h - skill bars: their skills, and the state of each skill.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chcliskill.h"
#include "qv/state/topics.h"

// The complete skill bar. The server sends it after each change that the client requests, so client and server agree
// again after the last answer.
struct SkillBarMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 0));
    MSG_U32(agent);
    MSG_U8(isAnswer);
    MSG_U8(disabledSlots);  // one bit per slot: the hero does not use this skill on its own
    MSG_ARRAY(u32, skills, SKILL_SLOTS);
    MSG_ARRAY(u32, copyIndices, SKILL_SLOTS);
};
struct SkillAdrenalineMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 1));
    MSG_U32(agent);
    MSG_U8(hasGained);
    MSG_ARRAY(u32, adrenaline, SKILL_SLOTS);  // 25 per strike of adrenaline
};
struct SkillDisabledMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 2));
    MSG_U32(agent);
    MSG_U8(slot);
    MSG_U8(isDisabled);
};
// isPending: the server has accepted the order. 0: the character uses the skill now, or the order was cancelled
struct SkillPendingMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 3));
    MSG_U32(agent);
    MSG_U32(skill);
    MSG_U32(copyIndex);
    MSG_U8(isPending);
};
struct SkillCastingMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 4));
    MSG_U32(agent);
    MSG_U8(slot);  // SKILL_SLOTS: no skill
};
struct SkillRechargeMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 5));
    MSG_U32(agent);
    MSG_U32(skill);
    MSG_U32(copyIndex);
    MSG_U32(remainingMs);  // 0: ready; SKILL_RECHARGE_ENDLESS: until something else ends it
};

// --- requests ---

struct SkillUse {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 6));
    MSG_U32(agent);
    MSG_U32(skill);
    MSG_U32(copyIndex);
    MSG_U32(target);
    MSG_U8(isCalled);
};
struct SkillSetSlot {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 7));
    MSG_U32(agent);
    MSG_U8(slot);
    MSG_U32(skill);  // 0: clears the slot
    MSG_U32(copyIndex);
};
struct SkillSwapSlots {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 8));
    MSG_U32(agent);
    MSG_U8(slot);
    MSG_U8(otherSlot);
};
struct SkillLoadBar {
    MSG_ID(99);
    MSG_U32(agent);
    MSG_ARRAY(u32, skills, SKILL_SLOTS);
};
