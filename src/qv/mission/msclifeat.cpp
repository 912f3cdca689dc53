#include "qv/mission/msclifeat.h"
#include "qv/state/topic.h"

const TopicMessages MSCLIFEAT_MESSAGES = {};
