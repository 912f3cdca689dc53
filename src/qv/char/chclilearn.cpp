#include "qv/char/chclilearn.h"
#include "qv/state/topic.h"

const TopicMessages CHCLILEARN_MESSAGES = {};
