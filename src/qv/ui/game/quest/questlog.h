// questlog.h - the pages of the quest log: what one quest is about, and what the mission at hand asks for.
#pragma once
#include "engine/frame/frame.h"

void QuestPageProc(const FrameMsg & msg);  // createParam: const u32 *, the quest
void QuestObjectivesPageProc(const FrameMsg & msg);
