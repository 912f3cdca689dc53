// gmagentaction.h - what the player can do with an agent: the one thing that a click does, and a menu of all of it.
#pragma once
#include "engine/frame/frame.h"

enum GmAction : u32 {  // what the player does to a target when nothing else is said
    GM_ACTION_ATTACK,
    GM_ACTION_GO,  // there, or after him
    GM_ACTION_TALK,
    GM_ACTION_PICK_UP,
    GM_ACTION_TRADE,
    GM_ACTION_USE,
    GM_ACTION_NONE,
};

GmAction GmAgentGetAction(u32 agent);  // what a click does
void GmAgentAct(GmAction action, u32 agent);

void GmAgentActionProc(const FrameMsg & msg);         // the menu's button. No createParam
void GmAgentActionSetAgent(FrameId menu, u32 agent);  // 0: nobody
