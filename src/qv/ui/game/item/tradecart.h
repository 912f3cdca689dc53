// tradecart.h - the items that one side of a trade offers: seven slots, with the names above.
//
// The player adds items by drag and drop, and removes them by a drag or a double click. The cart only notifies its
// parent, which sends the request and updates the cart (TradeCartShow).
#pragma once
#include "engine/frame/frame.h"
#include "qv/trade/trdcli.h"

struct TradeCartAdd {
    u32 item;
    u32 quantity;
};
struct TradeCartRemove {
    u32 item;
    u32 quantity;
};
void TradeCartProc(const FrameMsg & msg);  // no createParam
void TradeCartShow(FrameId cart, const TradeOffer & offer);
void TradeCartSetEditable(FrameId cart, bool isEditable);  // default: false, which also greys it out
