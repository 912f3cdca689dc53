/*
 * Tracks the client's side of a trade: both offers, the player's acceptance, the lock and one
 * pending request. A request is checked against this state, sent and remembered, but changes the
 * offer only when OnResult receives a positive answer. Messages about the partner and the end of
 * the trade take effect at once. Handlers broadcast events, and the queries derive the current
 * stage from the stored flags.
 */
#include "qv/trade/trdcli.h"
#include "qv/char/chcli.h"
#include "qv/comm/comm.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <utility>
#include <vector>

namespace {

enum PendingRequest : u32 {
    // Must stay 0, because SendRequest tests pendingRequest as a truth value.
    REQUEST_NONE,
    REQUEST_CANCEL,
    REQUEST_ADD,
    REQUEST_REMOVE,
    REQUEST_SUBMIT,
    REQUEST_CHANGE,
    REQUEST_ACCEPT,
    REQUEST_CANCEL_ACCEPT,
};
struct Offer {
    u32 gold = 0;
    std::vector<TradeItem> items;
    bool isSubmitted = false;
};
struct Trade {
    static constexpr Topic TOPIC = TOPIC_TRDCLI;

    Offer ownOffer, partnerOffer;
    // Concerns the player's acceptance only; the partner's is not stored.
    bool isAccepted = false;
    bool isLocked = false;
    PendingRequest pendingRequest = REQUEST_NONE;
    TradeItem requestItem = {};  // of the pending request
    u32 requestGold = 0;         // of the pending request
};

Trade & State() { return TopicState<Trade>(); }

// Returns the end of the player's item list if the item is not offered. The iterator is valid only
// until that list changes.
std::vector<TradeItem>::iterator FindOfferedItem(u32 item) {
    return std::ranges::find(State().ownOffer.items, item, &TradeItem::item);
}

template <class Record>
bool SendRequest(PendingRequest request, const Record & message, const TradeItem & requestItem = {},
                 u32 gold = 0) {
    Trade & trade = State();
    // Only one request may be open, since TradeRequestResultMsg does not say which request it
    // answers. If sending fails, nothing is recorded, so the caller can try again.
    if (trade.pendingRequest || !TopicSend(message)) return false;
    trade.pendingRequest = request;
    trade.requestItem = requestItem;
    trade.requestGold = gold;
    return true;
}

}  // namespace

// --- messages ---

static void OnStarted(const TradeStartedMsg & message) {
    if (!TOPIC_CHECK(message.player && message.player < AGENT_IDS)) return;
    // Drops everything left of an earlier trade, including a pending request that would block the
    // cancel below.
    State() = {};
    // An invitation from an ignored player is cancelled without TradeRequested or TradeStarted
    // being broadcast.
    if (message.isInvited && CommIsIgnored(CharCliPlayerGetCharName(message.player))) {
        TradeCliCancel();
        return;
    }
    FrameBroadcast(TradeRequested{message.isInvited, message.player});
    FrameBroadcast(TradeStarted{});
}

static void OnOffer(const TradeOfferMsg & message) {
    // An item must be known and have a quantity above 0. A list without items passes too, so an
    // offer may consist of gold alone.
    const auto isValidItem = [](const TradeItem & item) {
        return ItemCliValidate(item.item) && item.quantity;
    };
    if (!TOPIC_CHECK(std::ranges::all_of(message.items, isValidItem))) return;
    State().partnerOffer = {
        .gold = message.gold, .items = {message.items.begin(), message.items.end()}, .isSubmitted = true};
    FrameBroadcast(TradePartnerSubmitted{});
}

static void OnOfferWithdrawn(const TradeOfferWithdrawnMsg &) {
    State().partnerOffer = {};
    // The acceptance applied to the offer that is now withdrawn. The player's own offer stays as
    // it is.
    State().isAccepted = false;
    FrameBroadcast(TradePartnerOfferWithdrawn{});
}
static void OnItemCount(const TradeItemCountMsg & message) {
    // The count is only passed on and not stored, so listeners must take it from the event.
    FrameBroadcast(TradePartnerItemCount{message.count});
}
static void OnLocked(const TradeLockedMsg &) {
    State().isLocked = true;
    FrameBroadcast(TradeLocked{});
}

// Notifies the windows that display the items of the player's offer.
static void EndTrade() {
    // The state is reset before the events, so listeners already see an empty trade. The loop runs
    // over a local copy that they cannot change.
    const Trade endedTrade = std::exchange(State(), {});
    for (const TradeItem & item : endedTrade.ownOffer.items) FrameBroadcast(TradeItemRemoved{item.item});
}
static void OnEnded(const TradeEndedMsg &) {
    // Sent before EndTrade, so listeners can still read both offers while they handle it. OnDone
    // keeps the same order.
    FrameBroadcast(TradeEnded{});
    EndTrade();
}
static void OnDone(const TradeDoneMsg &) {
    FrameBroadcast(TradeDone{});
    EndTrade();
}

// OnResult has already cleared pendingRequest, but requestItem and requestGold still hold the
// values of the answered request.
static void ApplyAcceptedRequest(PendingRequest request) {
    Trade & trade = State();
    switch (request) {
    case REQUEST_ADD:
        trade.ownOffer.items.push_back(trade.requestItem);
        return FrameBroadcast(TradeItemAdded{trade.requestItem.item});
    case REQUEST_REMOVE:
        // The entry is still there: TradeCliRemoveItem found it, no other request could change the
        // list in the meantime, and a reset of the trade would have cleared this request too.
        trade.ownOffer.items.erase(FindOfferedItem(trade.requestItem.item));
        return FrameBroadcast(TradeItemRemoved{trade.requestItem.item});
    case REQUEST_SUBMIT:
        trade.ownOffer.gold = trade.requestGold;
        trade.ownOffer.isSubmitted = true;
        return;
    case REQUEST_CHANGE: trade.ownOffer.isSubmitted = false; return;
    case REQUEST_ACCEPT: trade.isAccepted = true; return;
    // Also takes back the submission, so the stage goes from TRADE_ACCEPTED to TRADE_EDIT, not to
    // TRADE_SUBMITTED.
    case REQUEST_CANCEL_ACCEPT: trade.isAccepted = trade.ownOffer.isSubmitted = false; return;
    // Listeners get TradeItemRemoved for the player's items and then TradeAnswered, but no
    // TradeEnded, which is kept for the partner's cancellation.
    case REQUEST_CANCEL: return EndTrade();
    case REQUEST_NONE: return;
    }
}

static void OnResult(const TradeRequestResultMsg & message) {
    // Cleared before any event and also on a refusal, so a listener can send the next request from
    // its handler.
    const PendingRequest request = std::exchange(State().pendingRequest, REQUEST_NONE);
    // Nothing is pending if, for example, EndTrade has reset the state before the answer arrives.
    if (!TOPIC_CHECK(request != REQUEST_NONE)) return;
    if (message.isAccepted) {
        ApplyAcceptedRequest(request);
        FrameBroadcast(TradeAnswered{});
    } else {
        FrameBroadcast(TradeRefused{});
    }
}

static constexpr MsgDef SENT[] = {MsgSent<TradeRequest>(),      MsgSent<TradeCancel>(),
                                  MsgSent<TradeAddItem>(),      MsgSent<TradeSubmit>(),
                                  MsgSent<TradeCancelAccept>(), MsgSent<TradeRemoveItem>(),
                                  MsgSent<TradeChangeOffer>(),  MsgSent<TradeAccept>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnStarted>(),   MsgReceived<OnEnded>(),
                                      MsgReceived<OnOffer>(),     MsgReceived<OnOfferWithdrawn>(),
                                      MsgReceived<OnItemCount>(), MsgReceived<OnLocked>(),
                                      MsgReceived<OnDone>(),      MsgReceived<OnResult>()};
const TopicMessages TRDCLI_MESSAGES = {SENT, RECEIVED};

// --- queries ---

TradeOffer TradeCliGetPlayerOffer() { return {State().ownOffer.gold, State().ownOffer.items}; }
TradeOffer TradeCliGetPartnerOffer() { return {State().partnerOffer.gold, State().partnerOffer.items}; }
bool TradeCliIsOffered(u32 item) { return FindOfferedItem(item) != State().ownOffer.items.end(); }
// Tests the latest stage first, because the earlier flags stay set: after an accepted TradeAccept
// both isSubmitted and isAccepted are true, and the result must be TRADE_ACCEPTED.
TradeStage TradeCliGetStage() {
    const Trade & trade = State();
    return trade.isLocked               ? TRADE_LOCKED
           : trade.isAccepted           ? TRADE_ACCEPTED
           : trade.ownOffer.isSubmitted ? TRADE_SUBMITTED
                                        : TRADE_EDIT;
}
bool TradeCliHasPartnerOffer() { return State().partnerOffer.isSubmitted; }
bool TradeCliIsBusy() { return State().pendingRequest != REQUEST_NONE; }

// --- requests ---

bool CharCliTradeRequest(u32 agent) { return TopicSend(TradeRequest{.agent = agent}); }
// Possible in any stage, but returns false while another request is pending.
bool TradeCliCancel() { return SendRequest(REQUEST_CANCEL, TradeCancel{}); }
bool TradeCliAddItem(u32 item, u32 quantity) {
    // An item can be in the offer only once, with at least 1 and at most the quantity that
    // ItemCliGetQuantity reports. With 7 items offered, 7 < TRADE_ITEMS is false and nothing is
    // sent.
    return !TradeCliIsOffered(item) && quantity && quantity <= ItemCliGetQuantity(item) &&
           State().ownOffer.items.size() < TRADE_ITEMS &&
           SendRequest(REQUEST_ADD, TradeAddItem{.item = item, .quantity = quantity}, {item, quantity});
}
bool TradeCliRemoveItem(u32 item, u32 quantity) {
    return TradeCliIsOffered(item) &&
           SendRequest(REQUEST_REMOVE, TradeRemoveItem{.item = item, .quantity = quantity}, {item, quantity});
}
bool TradeCliSubmitOffer(u32 gold) {
    // Offering no gold or exactly all of it is allowed. The amount appears in the player's offer
    // only after the server has agreed.
    return !State().ownOffer.isSubmitted && gold <= ItemCliGetGold() &&
           SendRequest(REQUEST_SUBMIT, TradeSubmit{.gold = gold}, {}, gold);
}
bool TradeCliChangeOffer() {
    return State().ownOffer.isSubmitted && SendRequest(REQUEST_CHANGE, TradeChangeOffer{});
}
bool TradeCliAccept() {
    // Both offers must be submitted, so that neither side is still editing when the player
    // accepts.
    return State().ownOffer.isSubmitted && State().partnerOffer.isSubmitted &&
           SendRequest(REQUEST_ACCEPT, TradeAccept{});
}
bool TradeCliCancelAccept() {
    return State().isAccepted && SendRequest(REQUEST_CANCEL_ACCEPT, TradeCancelAccept{});
}
