#include "qv/char/chclibuff.h"
#include "qv/state/topic.h"

const TopicMessages CHCLIBUFF_MESSAGES = {};
