// gmskilltip.h - the tip over every skill: its name, what it costs, and what it does for this character.
//
//     const GmSkillTip tip = {.skill = skill, .agent = agent};
//     FrameSetTip(image, 0, GmSkillTipProc, &tip, sizeof tip);
#pragma once
#include "engine/frame/frame.h"

struct GmSkillTip {
    enum Hint : u32 {
        HINT_NONE,
        HINT_KEEP_HERO_FROM,  // using it
        HINT_LET_HERO,
    };
    enum Power : u32 {  // which numbers its text has
        POWER_AT_AGENT_RANK,
        POWER_ALL_RANKS,  // from the lowest to the highest
        POWER_AT_RANK,
    };
    u32 skill;
    Hint hint = HINT_NONE;
    Power power = POWER_AT_AGENT_RANK;
    u32 agent = 0;
    u32 rank = 0;  // of the skill's attribute
};
void GmSkillTipProc(const FrameMsg & msg);
