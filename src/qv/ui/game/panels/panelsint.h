// panelsint.h - the procedures of this folder, which the game view makes by their slots.
#pragma once
#include "engine/frame/frame.h"

void AnnouncementProc(const FrameMsg & msg);
void HelpGuideProc(const FrameMsg & msg);
void MissionSelectProc(const FrameMsg & msg);
void QuestDoneProc(const FrameMsg & msg);
void UnlockBlurbProc(const FrameMsg & msg);

void HelpGuideCreate();  // what it remembers from one map to the next
void HelpGuideDestroy();
void HelpGuideReset();
