// trdcli.h - trade with another player: both offers, and one pending request at a time.
//
// Each request ends with TradeAnswered or TradeRefused; until then, no other request can be sent. Requests return
// whether they were sent. The own offer only contains what the server has accepted: after a refusal, windows must
// read it again.
#pragma once
#include "qv/state/msg/trdcli.h"
#include "qv/state/topictypes.h"
#include <span>

struct TradeOffer {
    u32 gold = 0;
    std::span<const TradeItem> items;  // valid until the next event of the trade
};
TradeOffer TradeCliGetPlayerOffer();   // readable until all listeners have handled TradeDone
TradeOffer TradeCliGetPartnerOffer();  // empty until the partner has submitted it
bool TradeCliIsOffered(u32 item);      // by the player
enum TradeStage : u32 {
    TRADE_EDIT,
    TRADE_SUBMITTED,
    TRADE_ACCEPTED,
    TRADE_LOCKED,  // both players have accepted
};
TradeStage TradeCliGetStage();   // of the player's own side
bool TradeCliHasPartnerOffer();  // false: the partner is still editing the offer
bool TradeCliIsBusy();           // waiting for the answer to a request

bool CharCliTradeRequest(u32 agent);
bool TradeCliCancel();
bool TradeCliAddItem(u32 item, u32 quantity);
bool TradeCliRemoveItem(u32 item, u32 quantity);
bool TradeCliSubmitOffer(u32 gold);
bool TradeCliChangeOffer();
bool TradeCliAccept();
bool TradeCliCancelAccept();

// --- events ---

struct TradeItemAdded {  // to the player's offer
    u32 item;
};
struct TradeItemRemoved {
    u32 item;
};
struct TradeEnded {};
struct TradePartnerSubmitted {};
struct TradeDone {};  // both offers are still readable
struct TradeRequested {
    u32 isInvited;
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
