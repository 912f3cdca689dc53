// chcliskill.h - skill bars with eight slots: of the player, of heroes, and of observed characters.
//
// A skill can be on the bar several times; its copy number distinguishes them. Changes by the player are visible
// immediately. When the server has answered the last change, its version of the bar is authoritative. Adrenaline,
// recharge and activation are only changed by the server.
#pragma once
#include "qv/state/topictypes.h"

constexpr u32 SKILL_SLOTS = 8;
constexpr u32 SKILL_RECHARGE_ENDLESS = 0x7FFFFFFF;  // until another event ends it

void CharCliSkillGetHotKey(u32 agent, u32 slot, u32 * skill, u32 * copyIndex);  // skill 0: the slot is empty
u32 CharCliSkillGetIconFile(u32 skill);                                         // 0: none
u32 CharCliSkillGetAdrenaline(u32 agent, u32 slot);                             // 25 per strike
u32 CharCliSkillGetRechargeMs(u32 agent, u32 slot);                             // 0: ready
bool CharCliSkillIsCasting(u32 agent, u32 slot);
bool CharCliSkillIsPending(u32 agent, u32 slot);         // ordered, but not started
bool CharCliSkillIsHotKeyDisabled(u32 agent, u32 slot);  // the hero does not use it on its own
bool CharCliSkillCanTarget(u32 kind, u32 agent);         // kind: a SkillTarget

// Requests return false if they are not possible at the moment, or there is no server.
bool CharCliSkillUseHotKey(u32 agent, u32 slot, u32 target, bool isCalled);
bool CharCliSkillSetHotKey(u32 agent, u32 slot, u32 skill, u32 copyIndex);  // only in towns
bool CharCliSkillSwapHotKeys(u32 agent, u32 slot, u32 otherSlot);
bool CharCliAgentLoadSkillBar(u32 agent, u32 count, const u32 * skills);  // only in towns

void CharCliForgetSkillBar(u32 agent);  // when a character is removed

// --- events ---
//
// Each use of a skill is reported twice. SkillPending and SkillCasting describe the slot of a skill bar, as sent by
// the server. SkillActivating, followed by SkillExecuted, SkillInterrupted (avchar.h) or SkillCanceled, describes
// what is visible, also for characters without a known skill bar. A skill without activation time only sends
// SkillUsed.

struct SkillCanceled {
    u32 agent, skill;
};
struct SkillUsed {  // without activation time
    u32 agent, skill;
};
struct AdrenalineGained {
    u32 agent;
    f32 secondsToDecay;  // until it is lost
};
struct AdrenalineChanged {
    u32 agent;
};
struct SkillSlotDisabled {
    u32 agent, slot;
    bool isDisabled;
};
struct SkillPending {
    u32 agent, skill, copyIndex;
    bool isPending;
};
struct SkillCasting {
    u32 agent, skill, copyIndex;
    bool isCasting;
};
struct SkillRecharging {  // infinite: disabled
    u32 agent, skill, copyIndex;
    f32 remainingSeconds, totalSeconds;
};
struct SkillBarChanged {
    u32 agent;
};
struct SkillIconsRequested {
    u32 count;
    const u32 * files;
};
