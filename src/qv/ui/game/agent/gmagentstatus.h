// gmagentstatus.h - shows how an agent is: health, energy, name and profession.
//
// It follows the agent by itself, and selects it when it is clicked.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/state/topictypes.h"

// Styles.
constexpr u32 GM_AGENT_STATUS_NO_DOT = 0x1000;
constexpr u32 GM_AGENT_STATUS_SLIM = 0x2000;
constexpr u32 GM_AGENT_STATUS_ACTIONS = 0x4000;         // what the player can do with it
constexpr u32 GM_AGENT_STATUS_HIGHLIGHT = 0x8000;       // under the pointer, and as the target
constexpr u32 GM_AGENT_STATUS_ENERGY = 0x10000;         // with neither of these two, no bar
constexpr u32 GM_AGENT_STATUS_HEALTH = 0x20000;         //
constexpr u32 GM_AGENT_STATUS_DIM_IF_ABSENT = 0x40000;  // pale while it is out of sight
constexpr u32 GM_AGENT_STATUS_NUMBERS = 0x80000;        // numbers, and no name
constexpr u32 GM_AGENT_STATUS_TEAM_COLOR = 0x100000;    // of its team
constexpr u32 GM_AGENT_STATUS_GHOST_BARS = 0x200000;
constexpr u32 GM_AGENT_STATUS_FULL_IF_UNKNOWN = 0x400000;

struct AgentPicked {};                         // it is selected now. Told in towns alone
void GmAgentStatusProc(const FrameMsg & msg);  // createParam: the agent, as a word
void GmAgentStatusSetAgent(FrameId status, u32 agent);
void GmAgentStatusSetPlayer(FrameId status, PlayerId player);  // his character, wherever he is
void GmAgentStatusEnable(FrameId status, bool isEnabled);
void GmAgentStatusSetSelected(FrameId status, bool isSelected);
// In place of the agent's own.
void GmAgentStatusSetName(FrameId status, const CodedChar * name);
void GmAgentStatusSetProfessions(FrameId status, u32 primary, u32 secondary, u32 number);
