#include "qv/trade/trdcli.h"
#include "qv/state/topic.h"

const TopicMessages TRDCLI_MESSAGES = {};

bool CharCliTradeRequest(u32) { return false; }
bool TradeCliCancel() { return false; }
bool TradeCliIsOffered(u32) { return false; }
