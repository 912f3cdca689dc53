// gmagentaction.h - what the player can do with an agent: the default action of a click, and a menu of all actions.
#pragma once
#include "engine/frame/frame.h"

enum GmAction : u32 {
    GM_ACTION_ATTACK,
    GM_ACTION_GO,  // walks there, or follows the agent
    GM_ACTION_TALK,
    GM_ACTION_PICK_UP,
    GM_ACTION_TRADE,
    GM_ACTION_USE,
    GM_ACTION_NONE,
};

GmAction GmAgentGetAction(u32 agent);  // the default action of a click
void GmAgentPerformAction(GmAction action, u32 agent);

void GmAgentActionProc(const FrameMsg & msg);         // the button with the menu. No createParam
void GmAgentActionSetAgent(FrameId menu, u32 agent);  // 0: none
