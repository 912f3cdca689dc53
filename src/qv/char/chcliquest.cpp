#include "qv/char/chcliquest.h"
#include "qv/state/topic.h"

const TopicMessages CHCLIQUEST_MESSAGES = {};

i32  CharCliQuestEnum(u32 *) { return -1; }
bool CharCliQuestGetInfo(u32, QuestInfo *) { return false; }
bool CharCliQuestGetActive(QuestMarker *) { return false; }
i32  CharCliObjectiveEnum(u32 *) { return -1; }
