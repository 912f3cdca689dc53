// gmskillimage.h - the icon of a skill with its overlays: recharge, requirements, the assigned key. All windows show
// skills with this control.
//
// Overlays are set one by one and survive a change of the skill. Overlays that would cover each other are hidden by
// priority.
#pragma once
#include "engine/frame/frame.h"

// styles: the frame art depends on the skill's type
constexpr u32 GM_SKILL_IMAGE_TYPE_FRAME = FRAME_STYLE_EX;
// Shows requirements only while they are not met.
constexpr u32 GM_SKILL_IMAGE_ONLY_FAILED_REQUIREMENTS = FRAME_STYLE_EX << 1;

void GmSkillImageProc(const FrameMsg & msg);  // no createParam

struct GmSkillImageTimes {  // seconds; all 0 removes the overlay
    f32 secondsLeft;
    f32 totalSeconds;
};

void GmSkillImageSetSkill(FrameId image, u32 skill);  // 0: empty slot
void GmSkillImageSetAgent(FrameId image, u32 agent);  // requirements are tested for this agent
void GmSkillImageSetKey(FrameId image, u32 key);      // OS_KEYS: no key

void GmSkillImageSetCharge(FrameId image, u32 current, u32 needed);  // adrenaline
void GmSkillImageSetChargeTimer(FrameId image, f32 seconds);         // until the adrenaline begins to decay
void GmSkillImageSetDuration(FrameId image, const GmSkillImageTimes & times);
void GmSkillImageSetRecharge(FrameId image, const GmSkillImageTimes & times);

void GmSkillImageSetPending(FrameId image, bool isShown);  // use requested, not yet confirmed
void GmSkillImageSetCasting(FrameId image, bool isShown);
// disabled for a hero, who then does not use it on their own
void GmSkillImageSetDisabled(FrameId image, bool isShown);
void GmSkillImageSetUnavailable(FrameId image, bool isShown);  // not usable on this map
void GmSkillImageSetGrey(FrameId image, bool isGrey);
void GmSkillImageSetOutline(FrameId image, bool isShown);
void GmSkillImageSetSelected(FrameId image, bool isShown);
void GmSkillImageSetHovered(FrameId image, bool isShown);
void GmSkillImageSetShowReady(FrameId image, bool isAllowed);  // allows the ready glow
void GmSkillImagePlayCapture(FrameId image);                   // effect of a newly learned skill
