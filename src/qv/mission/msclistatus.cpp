#include "qv/mission/msclistatus.h"
#include "qv/state/topic.h"

const TopicMessages MSCLISTATUS_MESSAGES = {};

bool MissionCliGetClockMs(u32 *) { return false; }
bool MissionCliGetProgress(u32, ProgressEntry *) { return false; }
