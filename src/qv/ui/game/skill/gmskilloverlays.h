// gmskilloverlays.h - the overlays of a skill's icon. Each is a child frame that exists while its state lasts.
//
// Only for gmskillimage.cpp, which decides when they appear and which of them hide others.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/game/skill/gmskillimage.h"

enum GmSkillOverlay : u32 {        // child codes, in drawing order
    GM_SKILL_OVERLAY_DOWNLOADING,  // while the icon's file is downloading. createParam: const u32 *, the file id
    GM_SKILL_OVERLAY_REQUIREMENTS,
    GM_SKILL_OVERLAY_DURATION,
    GM_SKILL_OVERLAY_CHARGE,
    GM_SKILL_OVERLAY_RECHARGE,
    GM_SKILL_OVERLAY_SELECTED,
    GM_SKILL_OVERLAY_PENDING,
    GM_SKILL_OVERLAY_READY,
    GM_SKILL_OVERLAY_DISABLED,
    GM_SKILL_OVERLAY_CASTING,
    GM_SKILL_OVERLAY_KEY,
    GM_SKILL_OVERLAY_DIMMED,
    GM_SKILL_OVERLAY_OUTLINE,
    GM_SKILL_OVERLAY_HOVERED,
    GM_SKILL_OVERLAY_CAPTURE,
    GM_SKILL_OVERLAYS,
};
FrameId GmSkillOverlayCreate(FrameId image, GmSkillOverlay overlay, FrameParam createParam = nullptr);

struct GmSkillRechargeDone {};  // from the RECHARGE overlay: the time is up

struct GmSkillRequirements {
    u32 providedCombo = ~0u;   // SkillCombo; ~0: none
    u32 requiredCombo = ~0u;   // SkillCombo; ~0: none
    u32 requiredWeapon = ~0u;  // a cell of SKILL_ART_WEAPONS; ~0: none
    bool hasFailed = false;
    bool operator==(const GmSkillRequirements &) const = default;
};

// Each setter is for the overlay that it names. Other overlays ignore it.
void GmSkillOverlaySetRequirements(FrameId overlay, const GmSkillRequirements & requirements);
void GmSkillOverlaySetCharge(FrameId charge, f32 fraction);
// the overlay blinks shortly before the end
void GmSkillOverlaySetDecayTimer(FrameId charge, f32 secondsLeft);
void GmSkillOverlaySetColor(FrameId duration, u32 color);
void GmSkillOverlaySetDuration(FrameId duration, const GmSkillImageTimes & times);
void GmSkillOverlaySetRecharge(FrameId recharge, const GmSkillImageTimes & times);
void GmSkillOverlaySetKey(FrameId key, u32 value);
