// gmagentstatus.h - the status bar of an agent: health, energy, name and profession. It follows the agent's state,
// and selects the agent when it is clicked.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/state/topictypes.h"

// Styles
constexpr u32 GM_AGENT_STATUS_NO_DOT = 0x1000;
constexpr u32 GM_AGENT_STATUS_SLIM = 0x2000;
constexpr u32 GM_AGENT_STATUS_ACTIONS = 0x4000;  // with the menu of actions
// highlights the bar under the pointer, and that of the target
constexpr u32 GM_AGENT_STATUS_HIGHLIGHT = 0x8000;
constexpr u32 GM_AGENT_STATUS_ENERGY = 0x10000;  // without ENERGY and HEALTH there is no bar
constexpr u32 GM_AGENT_STATUS_HEALTH = 0x20000;
// dims the name while the agent's view does not exist
constexpr u32 GM_AGENT_STATUS_DIM_IF_ABSENT = 0x40000;
constexpr u32 GM_AGENT_STATUS_NUMBERS = 0x80000;      // shows numbers instead of the name
constexpr u32 GM_AGENT_STATUS_TEAM_COLOR = 0x100000;  // health bar in the team's colour
constexpr u32 GM_AGENT_STATUS_TRANSPARENT_BARS = 0x200000;
// shows full health until the agent's state is known
constexpr u32 GM_AGENT_STATUS_FULL_IF_UNKNOWN = 0x400000;

// Notification: the agent has been selected. Only sent in outposts.
struct AgentPicked {};
void GmAgentStatusProc(const FrameMsg & msg);  // createParam: the agent, as an integer
void GmAgentStatusSetAgent(FrameId status, u32 agent);
// the player's character, also while it has no agent
void GmAgentStatusSetPlayer(FrameId status, PlayerId player);
void GmAgentStatusEnable(FrameId status, bool isEnabled);
void GmAgentStatusSetSelected(FrameId status, bool isSelected);
// These replace the agent's own data.
void GmAgentStatusSetName(FrameId status, const CodedChar * name);
void GmAgentStatusSetProfessions(FrameId status, u32 primary, u32 secondary, u32 level);
