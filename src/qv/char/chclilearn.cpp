#include "qv/char/chclilearn.h"
#include "qv/state/topic.h"

const TopicMessages CHCLILEARN_MESSAGES = {};

u32 CharCliSkillGetInventoryCount(u32) { return 0; }
