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

enum Request : u32 {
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

    Offer own, partner;
    bool isAccepted = false;
    bool isLocked = false;
    Request pending = REQUEST_NONE;
    TradeItem what = {};  // it is about
    u32 gold = 0;
};

Trade & State() { return TopicState<Trade>(); }

std::vector<TradeItem>::iterator FindOffered(u32 item) {
    return std::ranges::find(State().own.items, item, &TradeItem::item);
}

template <class Record>
bool Ask(Request request, const Record & record, const TradeItem & what = {}, u32 gold = 0) {
    Trade & trade = State();
    if (trade.pending || !TopicSend(record)) return false;
    trade.pending = request;
    trade.what = what;
    trade.gold = gold;
    return true;
}

}  // namespace

// --- what arrives

static void OnAsked(const TradeStartedMsg & message) {
    if (!TOPIC_CHECK(message.player && message.player < AGENT_IDS)) return;
    State() = {};
    if (message.isInvited && CommIsIgnored(CharCliPlayerGetCharName(message.player))) {
        TradeCliCancel();
        return;
    }
    FrameBroadcast(TradeRequested{message.isInvited, message.player});
    FrameBroadcast(TradeStarted{});
}

static void OnOffer(const TradeOfferMsg & message) {
    const auto isSound = [](const TradeItem & one) { return ItemCliValidate(one.item) && one.quantity; };
    if (!TOPIC_CHECK(std::ranges::all_of(message.items, isSound))) return;
    State().partner = {message.gold, {message.items.begin(), message.items.end()}, true};
    FrameBroadcast(TradePartnerSubmitted{});
}

static void OnChanges(const TradeOfferWithdrawnMsg &) {
    State().partner = {};
    State().isAccepted = false;
    FrameBroadcast(TradePartnerOfferWithdrawn{});
}
static void OnCount(const TradeItemCountMsg & message) {
    FrameBroadcast(TradePartnerItemCount{message.count});
}
static void OnLocked(const TradeLockedMsg &) {
    State().isLocked = true;
    FrameBroadcast(TradeLocked{});
}

// Whoever shows one of the items hears that it is no longer on offer.
static void Forget() {
    const Trade over = std::exchange(State(), {});
    for (const TradeItem & offered : over.own.items) FrameBroadcast(TradeItemRemoved{offered.item});
}
static void OnEnded(const TradeEndedMsg &) {
    FrameBroadcast(TradeEnded{});
    Forget();
}
static void OnDone(const TradeDoneMsg &) {
    FrameBroadcast(TradeDone{});
    Forget();
}

static void Apply(Request request) {
    Trade & trade = State();
    switch (request) {
    case REQUEST_ADD:
        trade.own.items.push_back(trade.what);
        return FrameBroadcast(TradeItemAdded{trade.what.item});
    case REQUEST_REMOVE:
        trade.own.items.erase(FindOffered(trade.what.item));
        return FrameBroadcast(TradeItemRemoved{trade.what.item});
    case REQUEST_SUBMIT:
        trade.own.gold = trade.gold;
        trade.own.isSubmitted = true;
        return;
    case REQUEST_CHANGE: trade.own.isSubmitted = false; return;
    case REQUEST_ACCEPT: trade.isAccepted = true; return;
    case REQUEST_CANCEL_ACCEPT: trade.isAccepted = trade.own.isSubmitted = false; return;
    case REQUEST_CANCEL: return Forget();
    case REQUEST_NONE: return;
    }
}

static void OnAnswer(const TradeRequestResultMsg & message) {
    const Request request = std::exchange(State().pending, REQUEST_NONE);
    if (!TOPIC_CHECK(request != REQUEST_NONE)) return;
    if (message.isDone) {
        Apply(request);
        FrameBroadcast(TradeAnswered{});
    } else {
        FrameBroadcast(TradeRefused{});
    }
}

static constexpr MsgDef SENT[] = {MsgSent<TradeRequest>(),      MsgSent<TradeCancel>(),
                                  MsgSent<TradeAddItem>(),      MsgSent<TradeSubmit>(),
                                  MsgSent<TradeCancelAccept>(), MsgSent<TradeRemoveItem>(),
                                  MsgSent<TradeChangeOffer>(),  MsgSent<TradeAccept>()};
static constexpr MsgDef RECEIVED[] = {
    MsgReceived<OnAsked>(), MsgReceived<OnEnded>(),  MsgReceived<OnOffer>(), MsgReceived<OnChanges>(),
    MsgReceived<OnCount>(), MsgReceived<OnLocked>(), MsgReceived<OnDone>(),  MsgReceived<OnAnswer>()};
const TopicMessages TRDCLI_MESSAGES = {SENT, RECEIVED};

// --- reading

TradeOffer TradeCliGetPlayerOffer() { return {State().own.gold, State().own.items}; }
TradeOffer TradeCliGetPartnerOffer() { return {State().partner.gold, State().partner.items}; }
bool TradeCliIsOffered(u32 item) { return FindOffered(item) != State().own.items.end(); }
TradeStage TradeCliGetStage() {
    const Trade & trade = State();
    return trade.isLocked          ? TRADE_LOCKED
           : trade.isAccepted      ? TRADE_ACCEPTED
           : trade.own.isSubmitted ? TRADE_SUBMITTED
                                   : TRADE_EDIT;
}
bool TradeCliHasPartnerOffer() { return State().partner.isSubmitted; }
bool TradeCliIsBusy() { return State().pending != REQUEST_NONE; }

// --- requests

bool CharCliTradeRequest(u32 agent) { return TopicSend(TradeRequest{.agent = agent}); }
bool TradeCliCancel() { return Ask(REQUEST_CANCEL, TradeCancel{}); }
bool TradeCliAddItem(u32 item, u32 quantity) {
    return !TradeCliIsOffered(item) && quantity && quantity <= ItemCliGetQuantity(item) &&
           State().own.items.size() < TRADE_ITEMS &&
           Ask(REQUEST_ADD, TradeAddItem{.item = item, .quantity = quantity}, {item, quantity});
}
bool TradeCliRemoveItem(u32 item, u32 quantity) {
    return TradeCliIsOffered(item) &&
           Ask(REQUEST_REMOVE, TradeRemoveItem{.item = item, .quantity = quantity}, {item, quantity});
}
bool TradeCliSubmitOffer(u32 gold) {
    return !State().own.isSubmitted && gold <= ItemCliGetGold() &&
           Ask(REQUEST_SUBMIT, TradeSubmit{.gold = gold}, {}, gold);
}
bool TradeCliChangeOffer() { return State().own.isSubmitted && Ask(REQUEST_CHANGE, TradeChangeOffer{}); }
bool TradeCliAccept() {
    return State().own.isSubmitted && State().partner.isSubmitted && Ask(REQUEST_ACCEPT, TradeAccept{});
}
bool TradeCliCancelAccept() { return State().isAccepted && Ask(REQUEST_CANCEL_ACCEPT, TradeCancelAccept{}); }
