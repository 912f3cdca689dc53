// gmeffecticon.h - one square of gmeffects.h. It reads the state anew whenever it is told to, and says what became of it.
#pragma once
#include "engine/frame/frame.h"

struct GmEffect {  // createParam
    enum Kind : u32 {
        MISSION,
        MORALE,
        COUNTER,
        UPKEEP,  // id: the buff
        SKILL,   // id: the skill
    };
    Kind kind;
    u32 id;
    u32 agent;
};
constexpr u32 GM_EFFECT_ICON_COMPACT = FRAME_STYLE_EX;  // a style

FrameProc GmEffectIconProcOf(GmEffect::Kind kind);

struct GmEffectUpdate {
    bool isGone = false;    // it has no reason any more,
    bool hasRisen = false;  // or a new one
};
GmEffectUpdate GmEffectIconUpdate(FrameId icon);  // something about the agent has changed
void GmEffectIconPop(FrameId icon);               // it is new: it leaps out and settles
void GmEffectIconSetTips(FrameId icon, FrameTipAnchor owner, FrameTipAnchor tip);  // where they open
