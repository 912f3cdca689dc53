// gmskillimage.h - the picture of a skill, with everything that windows mark on it: how long it still recharges, whether
// it can be used here, the key that uses it. All of them show skills by this control.
//
// A change of its skill drops nothing else. Marks that cannot be seen beside each other give way by themselves.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 GM_SKILL_IMAGE_TYPE_FRAME = FRAME_STYLE_EX;  // styles: its frame tells what kind of skill it is
// What it needs is marked only while that is missing.
constexpr u32 GM_SKILL_IMAGE_ONLY_UNMET_NEEDS = FRAME_STYLE_EX << 1;

void GmSkillImageProc(const FrameMsg & msg);  // no createParam

struct GmSkillImageTimes {  // seconds; all 0: the mark goes
    f32 left;
    f32 total;
};

void GmSkillImageSetSkill(FrameId image, u32 skill);  // 0: an empty place
void GmSkillImageSetAgent(FrameId image, u32 agent);  // whose weapon and target count
void GmSkillImageSetKey(FrameId image, u32 key);      // OS_KEYS: none

void GmSkillImageSetCharge(FrameId image, u32 current, u32 needed);  // adrenaline
void GmSkillImageSetChargeTimer(FrameId image, f32 seconds);         // until it begins to fade
void GmSkillImageSetDuration(FrameId image, const GmSkillImageTimes & times);
void GmSkillImageSetRecharge(FrameId image, const GmSkillImageTimes & times);

void GmSkillImageSetPending(FrameId image, bool isOn);  // it is asked for
void GmSkillImageSetCasting(FrameId image, bool isOn);
void GmSkillImageSetCrossed(FrameId image, bool isOn);  // a hero does not use it by himself
void GmSkillImageSetDimmed(FrameId image, bool isOn);   // it cannot be used here
void GmSkillImageSetGrey(FrameId image, bool isOn);
void GmSkillImageSetOutline(FrameId image, bool isOn);
void GmSkillImageSetSelected(FrameId image, bool isOn);
void GmSkillImageSetHovered(FrameId image, bool isOn);    // the pointer is over it
void GmSkillImageSetShowReady(FrameId image, bool isOn);  // it glows when nothing else is to be said
void GmSkillImagePlayCapture(FrameId image);              // it is new
