#include "qv/account/acctcliunlock.h"
#include "qv/state/topic.h"

const TopicMessages ACCTCLIUNLOCK_MESSAGES = {};

bool AcctCliIsSkillUnlocked(u32) { return false; }
bool AcctCliGetUnlockDescription(u32, u32, const CodedChar **, const CodedChar **) { return false; }
