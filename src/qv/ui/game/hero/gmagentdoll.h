// gmagentdoll.h - a figure that looks as an agent does: the player's character, a hero, a pet, or anybody in sight.
//
// It wears what the agent wears, and equips him with what is dropped on it.
#pragma once
#include "engine/frame/frame.h"

struct GuildTabard;

constexpr u32 GM_AGENT_DOLL_BACKGROUND = 0x1000;  // styles: GmAgentDollSetBackground works
constexpr u32 GM_AGENT_DOLL_BUTTON = 0x2000;      // stands on a button's face
constexpr u32 GM_AGENT_DOLL_NAME_TIP = 0x4000;

void GmAgentDollProc(const FrameMsg & msg);  // no createParam. Tells MousePressed and HoverChanged

struct GmAgentDollSetAgent {  // 0: none
    static constexpr u32 ID = 84;
    u32 agent;
};
struct GmAgentDollSetBackground {
    static constexpr u32 ID = 85;
    u32 color;  // ARGB
};
struct GmAgentDollSetChosen {  // a rim around it
    static constexpr u32 ID = 86;
    bool isOn;
};
struct GmAgentDollSetHot {  // another one, over it
    static constexpr u32 ID = 87;
    bool isOn;
};
struct GmAgentDollSetView {
    static constexpr u32 ID = 88;
    u32 a, b, view;
};
struct GmAgentDollSetTabard {  // null: his own
    static constexpr u32 ID = 89;
    const GuildTabard * tabard;
};
struct GmAgentDollSetCamera {
    static constexpr u32 ID = 90;
    u32 view;
    bool isOn;
};
