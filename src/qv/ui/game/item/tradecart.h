// tradecart.h - one side of a trade: seven places for items, and their names above them.
//
// The player drags items of his bags into his own cart, and takes them out again by a drag or a double click. The cart shows
// what it is told (TradeCartShow); what he wants, its parent asks the server for.
#pragma once
#include "engine/frame/frame.h"
#include "qv/trade/trdcli.h"

struct TradeCartAdd {  // what the player wants
    u32 item;
    u32 quantity;
};
struct TradeCartRemove {
    u32 item;
    u32 quantity;
};
void TradeCartProc(const FrameMsg & msg);  // no createParam
void TradeCartShow(FrameId cart, const TradeOffer & offer);
void TradeCartSetOpen(FrameId cart, bool isOpen);  // at first it is closed: grey, and nothing goes in or out
