#include "qv/char/chcliprogress.h"
#include "qv/state/topic.h"

const TopicMessages CHCLIPROGRESS_MESSAGES = {};

u32  CharCliMissionGetProgress(u32) { return 0; }
bool CharCliMissionWasDone(u32) { return false; }
bool CharCliQuestWasDone(u32) { return false; }
