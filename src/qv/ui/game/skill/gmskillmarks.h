// gmskillmarks.h - what is marked on the picture of a skill: each mark is a frame over it, made while it holds.
//
// For gmskillimage.cpp, which alone knows what they mean and which of them give way.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/game/skill/gmskillimage.h"

enum GmSkillMark : u32 {    // child codes, from the lowest to the highest
    GM_SKILL_MARK_WAITING,  // for its icon. createParam: const u32 *, the file
    GM_SKILL_MARK_NEEDS,
    GM_SKILL_MARK_DURATION,
    GM_SKILL_MARK_CHARGE,
    GM_SKILL_MARK_RECHARGE,
    GM_SKILL_MARK_SELECTED,
    GM_SKILL_MARK_PENDING,
    GM_SKILL_MARK_READY,
    GM_SKILL_MARK_CROSSED,
    GM_SKILL_MARK_CASTING,
    GM_SKILL_MARK_KEY,
    GM_SKILL_MARK_DIMMED,
    GM_SKILL_MARK_OUTLINE,
    GM_SKILL_MARK_HOT,
    GM_SKILL_MARK_CAPTURE,
    GM_SKILL_MARKS,
};
FrameId GmSkillMarkCreate(FrameId image, GmSkillMark mark, FrameParam param = nullptr);

struct GmSkillMarkDone {};  // told by RECHARGE: the time is over

struct GmSkillNeeds {
    u32 gives = ~0u;   // SkillCombo; these three: ~0 is none
    u32 needs = ~0u;   // SkillCombo
    u32 weapon = ~0u;  // a cell of SKILL_ART_WEAPONS
    bool isMissing = false;
    bool operator==(const GmSkillNeeds &) const = default;
};

// Each for the marks that it names; others do nothing.
void GmSkillMarkSetNeeds(FrameId needs, const GmSkillNeeds & what);
void GmSkillMarkSetCharge(FrameId charge, f32 part);     // 0 to 1
void GmSkillMarkSetFading(FrameId charge, f32 seconds);  // until it is lost
void GmSkillMarkSetColor(FrameId duration, u32 color);
void GmSkillMarkSetDuration(FrameId duration, const GmSkillImageTimes & times);
void GmSkillMarkSetRecharge(FrameId recharge, const GmSkillImageTimes & times);
void GmSkillMarkSetKey(FrameId key, u32 value);
