// gmagentname.h - a label with an agent's professions, level and name.
//
// It follows an agent or a player, or shows a given text.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/state/topictypes.h"

// Styles
constexpr u32 GM_AGENT_NAME_NO_LEVEL = FRAME_STYLE_EX;
constexpr u32 GM_AGENT_NAME_NO_NAME = FRAME_STYLE_EX << 1;
constexpr u32 GM_AGENT_NAME_DIMMED = FRAME_STYLE_EX << 2;
// treats the agent as a character even while its view does not exist
constexpr u32 GM_AGENT_NAME_CHARACTER = FRAME_STYLE_EX << 3;

void GmAgentNameProc(const FrameMsg & msg);  // no createParam

void GmAgentNameSetAgent(FrameId name, u32 agent);  // 0: none
void GmAgentNameSetPlayer(FrameId name, PlayerId player);
void GmAgentNameSetName(FrameId name, const CodedChar * text);
void GmAgentNameSetProfessions(FrameId name, u32 primary, u32 secondary, u32 level);
void GmAgentNameEnable(FrameId name, bool isEnabled);       // while disabled, the label keeps its text
void GmAgentNameSetColor(FrameId name, u32 color);          // ARGB
void GmAgentNameSetTextFlags(FrameId name, u32 fontFlags);  // GR_FONT_...

constexpr u32 GM_NO_LEVEL = ~0u;
const CodedChar * GmAgentFormatProfessions(u32 primary, u32 secondary, u32 level);  // "W/P12"
const CodedChar * GmAgentGetProfessionText(u32 agent, bool withLevel = true);
