// gmagentdoll.h - a doll (gmdoll.h) of an agent: the player's character, a hero, a pet, or any visible agent.
//
// It shows the agent's equipment. Items that are dropped on the doll are equipped.
#pragma once
#include "engine/frame/frame.h"

struct GuildTabard;

// Styles
constexpr u32 GM_AGENT_DOLL_BACKGROUND = 0x1000;  // with a background colour (GmAgentDollSetBackgroundColor)
constexpr u32 GM_AGENT_DOLL_BUTTON = 0x2000;      // with the face of a button as background
constexpr u32 GM_AGENT_DOLL_NAME_TIP = 0x4000;

void GmAgentDollProc(const FrameMsg & msg);  // no createParam. Notifies with MousePressed and HoverChanged
void GmAgentDollSetAgent(FrameId doll, u32 agent);  // 0: none
// What the player can zoom in to. DOLL_VIEW_BODY: no zoom.
void GmAgentDollSetZoomView(FrameId doll, u32 view);
void GmAgentDollSetView(FrameId doll, u32 view);
// Without a transition. A fitted view hides the parts below the chest.
void GmAgentDollSetPortraitView(FrameId doll, u32 view);
void GmAgentDollSetTabard(FrameId doll, const GuildTabard * tabard);  // null: the agent's own
void GmAgentDollSetBackgroundColor(FrameId doll, u32 color);          // ARGB
void GmAgentDollSetSelected(FrameId doll, bool isSelected);           // with a border
void GmAgentDollSetHovered(FrameId doll, bool isHovered);             // with another border
