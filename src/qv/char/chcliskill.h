// chcliskill.h - skill bars: eight slots of the player, his heroes, and whomever he watches.
//
// A skill may be there several times: its copy tells which. What the player changes is seen at once; when the server has
// answered the last change, its bar is the one that holds. How far a skill is, only the server decides.
#pragma once
#include "qv/state/topictypes.h"

constexpr u32 SKILL_SLOTS = 8;
constexpr u32 SKILL_RECHARGE_ENDLESS = 0x7FFFFFFF;  // until something else ends it

void CharCliSkillGetHotKey(u32 agent, u32 slot, u32 * skill, u32 * copy);  // 0: the slot is empty
u32 CharCliSkillGetIconFile(u32 skill);                                    // 0: there is none
u32 CharCliSkillGetAdrenaline(u32 agent, u32 slot);                        // 25 a strike
u32 CharCliSkillGetRechargeMs(u32 agent, u32 slot);                        // 0: it is ready
bool CharCliSkillIsCasting(u32 agent, u32 slot);
bool CharCliSkillIsPending(u32 agent, u32 slot);         // he is about to use it
bool CharCliSkillIsHotKeyDisabled(u32 agent, u32 slot);  // a hero does not use it by himself
bool CharCliSkillCanTarget(u32 kind, u32 agent);         // SkillTarget

// Requests. False: not here, not now, or there is no server.
bool CharCliSkillUseHotKey(u32 agent, u32 slot, u32 target, bool calls);
bool CharCliSkillSetHotKey(u32 agent, u32 slot, u32 skill, u32 copy);  // in towns alone
bool CharCliSkillSwapHotKeys(u32 agent, u32 slot, u32 otherSlot);
bool CharCliAgentLoadSkillBar(u32 agent, u32 count, const u32 * skills);  // in towns alone

void CharCliForgetSkillBar(u32 agent);  // of chcli.cpp: he has gone

// --- Events
//
// One cast is told twice. The bars tell what the server says of a slot: SkillPending, while he is about to use it, and
// SkillCasting. What is seen of anybody, also without a bar, is told as it is shown: SkillActivating, then SkillExecuted or
// SkillInterrupted (avchar.h), or SkillCanceled when he gave it up. A skill that takes no time is SkillUsed alone.

struct SkillCanceled {
    u32 agent, skill;
};
struct SkillUsed {  // without an activation
    u32 agent, skill;
};
struct AdrenalineGained {
    u32 agent;
    f32 amount;
};
struct AdrenalineChanged {
    u32 agent;
};
struct SkillSlotDisabled {
    u32 agent, slot;
    bool isDisabled;
};
struct SkillPending {
    u32 agent, skill, copy;
    bool isPending;
};
struct SkillCasting {
    u32 agent, skill, copy;
    bool isCasting;
};
struct SkillRecharging {  // infinite: disabled
    u32 agent, skill, copy;
    f32 seconds, total;
};
struct SkillBarChanged {
    u32 agent;
};
struct SkillIconsRequested {
    u32 count;
    const u32 * files;
};
