#include "qv/account/acctcliunlock.h"
#include "qv/state/topic.h"

const TopicMessages ACCTCLIUNLOCK_MESSAGES = {};

bool AcctCliGetUnlockDescription(u32, u32, const CodedChar **, const CodedChar **) { return false; }
