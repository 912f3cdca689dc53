#include "qv/char/chclidisplay.h"
#include "qv/state/topic.h"

const TopicMessages CHCLIDISPLAY_MESSAGES = {};
