#include "qv/char/chclidialog.h"
#include "qv/state/topic.h"

const TopicMessages CHCLIDIALOG_MESSAGES = {};
