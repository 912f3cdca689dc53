#include "qv/mission/mscliobserve.h"
#include "qv/state/topic.h"

const TopicMessages MSCLIOBSERVE_MESSAGES = {};

bool CharCliSetObserveFollow(bool) { return false; }
