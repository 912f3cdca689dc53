#include "qv/mission/msclitourn.h"
#include "qv/state/topic.h"

const TopicMessages MSCLITOURN_MESSAGES = {};
