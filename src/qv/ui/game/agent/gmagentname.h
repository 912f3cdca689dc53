// gmagentname.h - who an agent is, in one line: his professions and level, then his name.
//
// It follows an agent or a player by itself, or shows what it is told.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/state/topictypes.h"

// Styles.
constexpr u32 GM_AGENT_NAME_NO_LEVEL = FRAME_STYLE_EX;
constexpr u32 GM_AGENT_NAME_NO_NAME = FRAME_STYLE_EX << 1;
constexpr u32 GM_AGENT_NAME_DIMMED = FRAME_STYLE_EX << 2;
constexpr u32 GM_AGENT_NAME_CHARACTER = FRAME_STYLE_EX << 3;  // it is one, though nobody sees him

void GmAgentNameProc(const FrameMsg & msg);  // no createParam

void GmAgentNameSetAgent(FrameId name, u32 agent);  // 0: nobody
void GmAgentNameSetPlayer(FrameId name, PlayerId player);
void GmAgentNameSetName(FrameId name, const CodedChar * text);
void GmAgentNameSetProfessions(FrameId name, u32 primary, u32 secondary, u32 level);
void GmAgentNameEnable(FrameId name, bool isEnabled);       // else it keeps what it shows
void GmAgentNameSetColor(FrameId name, u32 color);          // ARGB
void GmAgentNameSetTextFlags(FrameId name, u32 fontFlags);  // GR_FONT_...

constexpr u32 GM_NO_LEVEL = ~0u;
const CodedChar * GmAgentProfessionText(u32 primary, u32 secondary, u32 level);  // "W/P12"
const CodedChar * GmAgentGetProfessionText(u32 agent, bool withLevel);
