#include "qv/char/chclivendor.h"
#include "qv/state/topic.h"

const TopicMessages CHCLIVENDOR_MESSAGES = {};
