// questlog.h - the pages of the quest log: the details of a quest, or the mission's objectives.
#pragma once
#include "engine/frame/frame.h"

void QuestPageProc(const FrameMsg & msg);  // createParam: const u32 *, the quest
void QuestObjectivesPageProc(const FrameMsg & msg);
