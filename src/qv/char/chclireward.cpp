#include "qv/char/chclireward.h"
#include "qv/state/topic.h"

const TopicMessages CHCLIREWARD_MESSAGES = {};
