#include "qv/item/itclibook.h"
#include "qv/state/topic.h"

const TopicMessages ITCLIBOOK_MESSAGES = {};
