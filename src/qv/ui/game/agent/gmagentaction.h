// gmagentaction.h - what the player can do with an agent: the one thing that a click does, and a menu of all of it.
#pragma once
#include "qv/ui/game/view/gmwindows.h"

GmAction GmAgentGetAction(u32 agent);                             // what a click does
void GmAgentAct(GmAction action, u32 agent, bool isSingleClick);  // does it

void GmAgentActionProc(const FrameMsg & msg);  // the menu's button. No createParam

struct GmAgentActionSetAgent {  // 0: nobody
    static constexpr u32 ID = 70;
    u32 agent;
};
