// gmskilltip.h - the tip of a skill: its name, costs, and effect for this character.
//
//     const GmSkillTip tip = {.skill = skill, .agent = agent};
//     FrameSetTip(image, FRAME_STYLE_NONE, GmSkillTipProc, &tip, sizeof tip);
#pragma once
#include "engine/frame/frame.h"

struct GmSkillTip {
    enum Hint : u32 {
        HINT_NONE,
        HINT_DISABLE_FOR_HERO,  // how to keep a hero from using it
        HINT_ENABLE_FOR_HERO,
    };
    enum RankMode : u32 {  // ranks for which the description gives its numbers
        RANK_OF_AGENT,
        ALL_RANKS,
        FIXED_RANK,
    };
    u32 skill;
    Hint hint = HINT_NONE;
    RankMode rankMode = RANK_OF_AGENT;
    u32 agent = 0;
    u32 rank = 0;  // for FIXED_RANK
};
void GmSkillTipProc(const FrameMsg & msg);
