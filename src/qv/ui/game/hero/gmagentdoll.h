// gmagentdoll.h - a figure that looks as an agent does: the player's character, a hero, a pet, or anybody in sight.
//
// It wears what the agent wears, and equips him with what is dropped on it.
#pragma once
#include "engine/frame/frame.h"

struct GuildTabard;

constexpr u32 GM_AGENT_DOLL_BACKGROUND = 0x1000;  // styles: GmAgentDollSetBackground works
constexpr u32 GM_AGENT_DOLL_BUTTON = 0x2000;      // stands on a button's face
constexpr u32 GM_AGENT_DOLL_NAME_TIP = 0x4000;

void GmAgentDollProc(const FrameMsg & msg);         // no createParam. Tells MousePressed and HoverChanged
void GmAgentDollSetAgent(FrameId doll, u32 agent);  // 0: none
void GmAgentDollSetView(FrameId doll, u32 view);
void GmAgentDollSetCamera(FrameId doll, u32 view, bool isOn);
void GmAgentDollSetTabard(FrameId doll, const GuildTabard * tabard);  // null: his own
void GmAgentDollSetBackground(FrameId doll, u32 color);               // ARGB
void GmAgentDollSetChosen(FrameId doll, bool isOn);                   // a rim around it
void GmAgentDollSetHovered(FrameId doll, bool isOn);                  // another one, over it
