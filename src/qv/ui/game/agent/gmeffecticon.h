// gmeffecticon.h - an icon of the effects window (gmeffects.h). It reads its state when GmEffectIconUpdate is called,
// and reports what has changed.
#pragma once
#include "engine/frame/frame.h"

struct GmEffect {  // createParam
    enum Kind : u32 {
        MISSION,
        MORALE,
        COUNTER,
        UPKEEP,  // id: the upkeep's buff
        SKILL,   // id: the skill
    };
    Kind kind;
    u32 id;
    u32 agent;
};
constexpr u32 GM_EFFECT_ICON_COMPACT = FRAME_STYLE_EX;  // a style

FrameProc GmEffectGetIconProc(GmEffect::Kind kind);

struct GmEffectUpdate {
    bool hasEnded = false;   // the icon must be removed
    bool isRenewed = false;  // the effect was applied again
};
GmEffectUpdate GmEffectIconUpdate(FrameId icon);  // call it after changes of the agent's effects
void GmEffectIconPlayPopAnimation(FrameId icon);  // plays the animation of a new effect
void GmEffectIconSetTips(FrameId icon, FrameTipAnchor iconAnchor, FrameTipAnchor tipAnchor);
