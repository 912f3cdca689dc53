// trdcli.h - trade with another player: one request at a time, and both offers until it is over.
#pragma once
#include "qv/state/gameevents.h"

bool CharCliTradeRequest(u32 agent);
bool TradeCliCancel();
bool TradeCliIsOffered(u32 item);  // by the player
