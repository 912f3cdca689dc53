// gmpanels.h - what the game view asks of the larger panels.
#pragma once
#include "engine/frame/frame.h"
#include "qv/mission/mscli.h"

void QuestDoneProc(const FrameMsg & msg);    // hears the events of rewards
void UnlockBlurbProc(const FrameMsg & msg);  // createParam: const GmUnlock *

// Before a match between teams: who plays against whom. Nothing on other maps.
void MatchDisplayStart(FrameId view, u32 childCode);

// The help guide offers pages about what the player has just met.
void HelpGuideNoteMission(u32 map, MissionMap kind);
void HelpGuideNoteSkill(u32 skill);
void HelpGuideCreate();  // what it remembers from one map to the next
void HelpGuideDestroy();
void HelpGuideReset();
