#include "qv/char/chcliprogress.h"
#include "qv/state/topic.h"

const TopicMessages CHCLIPROGRESS_MESSAGES = {};
