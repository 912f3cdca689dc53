// gmpanels.h - panels that the game view creates, and the state of the help guide.
#pragma once
#include "engine/frame/frame.h"
#include "qv/mission/mscli.h"

void QuestDoneProc(const FrameMsg & msg);    // handles events such as RewardEarned
void UnlockBlurbProc(const FrameMsg & msg);  // createParam: const GmUnlock *

// Introduces the teams before a match. Does nothing on other maps.
void MatchDisplayStart(FrameId view, u32 childCode);

// The help guide links to pages about recent maps and skills, which are remembered until another account logs in.
void HelpGuideNoteMission(u32 map, MissionMap kind);
void HelpGuideNoteSkill(u32 skill);
void HelpGuideCreate();
void HelpGuideDestroy();
void HelpGuideReset();
