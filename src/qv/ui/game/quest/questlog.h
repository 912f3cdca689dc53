// questlog.h - the character's quests, and what the mission at hand asks for; and the page that tells about one of them.
//
// What the player chooses in the list becomes the active quest, which the maps point to.
#pragma once
#include "engine/frame/frame.h"

void QuestLogProc(const FrameMsg & msg);

void QuestPageProc(const FrameMsg & msg);  // createParam: const u32 *, the quest
void QuestObjectivesPageProc(const FrameMsg & msg);
