#include "qv/mission/mscliscore.h"
#include "qv/state/topic.h"

const TopicMessages MSCLISCORE_MESSAGES = {};

bool CharCliScoreEnumTeams(u32 *) { return false; }
