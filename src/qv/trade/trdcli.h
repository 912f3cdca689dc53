// trdcli.h - trade with another player: one request at a time, and both offers until it is over.
//
// Each request ends in TradeAnswered or TradeRefused; until then there is no other. It says whether it was sent. The own
// offer is what the server has accepted of it: after a refusal, whoever shows it reads it anew.
#pragma once
#include "qv/state/msg/trdcli.h"
#include "qv/state/topictypes.h"
#include <span>

struct TradeOffer {
    u32 gold = 0;
    std::span<const TradeItem> items;  // good until the next event of the trade
};
TradeOffer TradeCliGetPlayerOffer();   // these two can be read until TradeDone has returned
TradeOffer TradeCliGetPartnerOffer();  // empty until he has submitted it
bool TradeCliIsOffered(u32 item);      // by the player
enum TradeStage : u32 {
    TRADE_EDIT,
    TRADE_SUBMITTED,
    TRADE_ACCEPTED,
    TRADE_LOCKED,  // nothing can be changed any more
};
TradeStage TradeCliGetStage();   // of the player's side
bool TradeCliHasPartnerOffer();  // else he is still putting it together
bool TradeCliIsBusy();           // a request has no answer yet

bool CharCliTradeRequest(u32 agent);
bool TradeCliCancel();
bool TradeCliAddItem(u32 item, u32 quantity);
bool TradeCliRemoveItem(u32 item, u32 quantity);
bool TradeCliSubmitOffer(u32 gold);
bool TradeCliChangeOffer();
bool TradeCliAccept();
bool TradeCliCancelAccept();

// --- Events

struct TradeItemAdded {  // to the player's offer
    u32 item;
};
struct TradeItemRemoved {
    u32 item;
};
struct TradeEnded {};
struct TradePartnerSubmitted {};
struct TradeDone {};  // both offers can still be read
struct TradeRequested {
    u32 prompt;
    PlayerId player;
};
struct TradeStarted {};
struct TradePartnerOfferWithdrawn {};
struct TradeLocked {};
struct TradePartnerItemCount {
    u32 count;
};
struct TradeRefused {};
struct TradeAnswered {};
