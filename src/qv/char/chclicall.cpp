/*
 * Turns a call to the team into one outgoing message and returns what TopicSend reports. No
 * argument is checked and no state is kept, so ids go out exactly as the caller gave them. The
 * received list is empty because nothing here handles an answer.
 */
#include "qv/char/chclicall.h"
#include "qv/state/msg/chclicall.h"
#include "qv/state/topic.h"

bool CharCliCallTarget(CharCall call, u32 agent) {
    return TopicSend(CallTarget{.kind = call, .agent = agent});
}
bool CharCliCallUpkeep(u32 agent, u32 buff) { return TopicSend(CallUpkeep{.agent = agent, .buff = buff}); }
bool CharCliCallEffect(u32 agent, u32 skill) { return TopicSend(CallEffect{.agent = agent, .skill = skill}); }
bool CharCliCallSkill(u32 agent, u32 skill) { return TopicSend(CallSkill{.agent = agent, .skill = skill}); }
bool CharCliCallWeaponSet(u32 agent, u32 mainHand, u32 offHand) {
    return TopicSend(CallWeaponSet{.agent = agent, .mainHand = mainHand, .offHand = offHand});
}

static constexpr MsgDef SENT[] = {MsgSent<CallTarget>(), MsgSent<CallUpkeep>(), MsgSent<CallEffect>(),
                                  MsgSent<CallSkill>(), MsgSent<CallWeaponSet>()};
const TopicMessages CHCLICALL_MESSAGES = {SENT, {}};
