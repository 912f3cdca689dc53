#include "qv/item/itcliset.h"
#include "qv/state/topic.h"

const TopicMessages ITCLISET_MESSAGES = {};
