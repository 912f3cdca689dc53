#include "qv/char/chcliskill.h"
#include "qv/state/topic.h"

const TopicMessages CHCLISKILL_MESSAGES = {};

void CharCliSkillGetHotKey(u32, u32, u32 * skill, u32 * copy) { *skill = *copy = 0; }
bool CharCliSkillUseHotKey(u32, u32, u32, bool) { return false; }
