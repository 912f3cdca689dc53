// acctcli.h - the messages about what the account may use. How much it holds comes with the login.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/topics.h"

struct AccountUsageMsg {  // of each feature that has been used at all; a later one replaces it whole
    MSG_ID(TopicMsgId(TOPIC_ACCTCLI, 0));
    MSG_ARRAY(AccountFeature, used, 256);
};
