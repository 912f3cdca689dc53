// acctcli.h - how much of its features the account has used. Their limits are sent at login.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/topics.h"

struct AccountUsageMsg {  // all features with any usage; replaces the previous list
    MSG_ID(TopicMsgId(TOPIC_ACCTCLI, 0));
    MSG_ARRAY(AccountFeature, usedFeatures, 256);
};
