// gmpanels.h - what the game view asks of the larger panels.
#pragma once
#include "qv/mission/mscli.h"

// Before a match between teams: who plays against whom. Nothing on other maps.
void MatchDisplayStart(FrameId view, u32 childCode);

// The help guide offers pages about what the player has just met.
void HelpGuideNoteMission(u32 map, MissionMap kind);
void HelpGuideNoteSkill(u32 skill);
