// Trade: both players build an offer, submit it, and accept the partner's offer.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"
#include "qv/state/topictypes.h"

constexpr u32 TRADE_ITEMS = 7;  // per player

// An offer can only be accepted after it has been unchanged for this long, since the click may have been meant for
// the previous offer.
constexpr u32 TRADE_ACCEPT_DELAY_MS = 1000;

struct TradeItem {
    u32 item;
    u32 quantity;
};

struct TradeStartedMsg {
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 0));
    MSG_U8(isInvited);  // the partner has started the trade
    MSG_ENUM(PlayerId, player, 2);
};
struct TradeEndedMsg {  // the partner has cancelled the trade
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 1));
};
struct TradeOfferMsg {  // the partner's submitted offer. Its items are sent first
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 2));
    MSG_U32(gold);
    MSG_ARRAY(TradeItem, items, TRADE_ITEMS);
};
struct TradeOfferWithdrawnMsg {  // the partner wants to change the submitted offer
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 3));
};
struct TradeItemCountMsg {  // how many items the partner's unsubmitted offer contains
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 4));
    MSG_U8(count);
};
struct TradeLockedMsg {  // both players have accepted
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 5));
};
struct TradeDoneMsg {
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 6));
};
struct TradeRequestResultMsg {  // the answer to all of the requests below except TradeRequest
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 7));
    MSG_U8(isAccepted);
};

struct TradeRequest {
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 0));
    MSG_U32(agent);
};
struct TradeCancel {
    MSG_ID(1);
};
struct TradeAddItem {
    MSG_ID(2);
    MSG_U32(item);
    MSG_U16(quantity);
};
struct TradeSubmit {
    MSG_ID(3);
    MSG_U32(gold);
};
struct TradeCancelAccept {
    MSG_ID(4);
};
struct TradeRemoveItem {
    MSG_ID(5);
    MSG_U32(item);
    MSG_U16(quantity);
};
struct TradeChangeOffer {  // withdraws the player's submitted offer
    MSG_ID(6);
};
struct TradeAccept {
    MSG_ID(7);
};
