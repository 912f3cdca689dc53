// chcliquest.h - quests of the character, and the objectives of the mission that he is in.
#pragma once
#include "qv/state/gameevents.h"

struct QuestInfo {
    const CodedChar * category;
    const CodedChar * name;
    u32               flags;
};

// A walk begins with a cursor of 0; -1 ends it.
i32  CharCliQuestEnum(u32 * cursor);
bool CharCliQuestGetInfo(u32 quest, QuestInfo * info);
bool CharCliQuestGetActive(QuestMarker * marker);  // false: none is active
i32  CharCliObjectiveEnum(u32 * cursor);
