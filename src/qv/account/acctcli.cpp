#include "qv/account/acctcli.h"
#include "qv/state/topic.h"

const TopicMessages ACCTCLI_MESSAGES = {};

u32 AcctCliGetFeatureCount(u32) { return 0; }
u32 AcctCliFeatureGetAvailable(u32) { return 0; }
