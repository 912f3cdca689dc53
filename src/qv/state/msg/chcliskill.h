// chcliskill.h - skill bars: what lies on them, and how far each skill is.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chcliskill.h"
#include "qv/state/topics.h"

// As the server has it now. It answers each change that the player asks for, so that he has what the server has once the
// last answer is there.
struct SkillBarMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 0));
    MSG_U32(agent);
    MSG_U8(isAnswer);
    MSG_U8(disabled);  // a bit a slot: the hero does not use it by himself
    MSG_ARRAY(u32, skills, SKILL_SLOTS);
    MSG_ARRAY(u32, copies, SKILL_SLOTS);
};
struct SkillAdrenalineMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 1));
    MSG_U32(agent);
    MSG_U8(hasGained);
    MSG_ARRAY(u32, values, SKILL_SLOTS);  // 25 a strike
};
struct SkillDisabledMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 2));
    MSG_U32(agent);
    MSG_U8(slot);
    MSG_U8(isDisabled);
};
struct SkillPendingMsg {  // the server has taken the order; or he uses it now, or never
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 3));
    MSG_U32(agent);
    MSG_U32(skill);
    MSG_U32(copy);
    MSG_U8(isPending);
};
struct SkillCastingMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 4));
    MSG_U32(agent);
    MSG_U8(slot);  // SKILL_SLOTS: none any more
};
struct SkillRechargeMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 5));
    MSG_U32(agent);
    MSG_U32(skill);
    MSG_U32(copy);
    MSG_U32(ms);  // 0: it is ready; SKILL_RECHARGE_ENDLESS
};

// --- what the player asks for

struct SkillUse {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 6));
    MSG_U32(agent);
    MSG_U32(skill);
    MSG_U32(copy);
    MSG_U32(target);
    MSG_U8(isCalled);
};
struct SkillSetSlot {
    MSG_ID(TopicMsgId(TOPIC_CHCLISKILL, 7));
    MSG_U32(agent);
    MSG_U8(slot);
    MSG_U32(skill);  // 0: nothing
    MSG_U32(copy);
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
