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

struct GmEffectIconUpdate {  // something about the agent has changed
    static constexpr u32 ID = 70;
    bool isGone = false;    // the answers: it has no reason any more,
    bool hasRisen = false;  // or a new one
};
struct GmEffectIconPop {  // it is new: it leaps out and settles
    static constexpr u32 ID = 71;
};
struct GmEffectIconSetTips {  // where they open
    static constexpr u32 ID = 72;
    FrameTipAnchor owner;
    FrameTipAnchor tip;
};
