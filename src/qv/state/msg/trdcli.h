// A trade: both players put together an offer, submit it, and accept what the other one has submitted.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"
#include "qv/state/topictypes.h"

constexpr u32 TRADE_ITEMS = 7;  // on each side

// A changed offer is not accepted before it has stood for so long: a click on its way was meant for the one before.
constexpr u32 TRADE_ACCEPT_DELAY_MS = 1000;

struct TradeItem {
    u32 item;
    u32 quantity;
};

struct TradeStartedMsg {  // the trade has begun
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 0));
    MSG_U8(isInvited);  // by the other one
    MSG_ENUM(PlayerId, player, 2);
};
struct TradeEndedMsg {  // without a deal, by the other one
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 1));
};
struct TradeOfferMsg {  // the other one has submitted it. His items were told before
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 2));
    MSG_U32(gold);
    MSG_ARRAY(TradeItem, items, TRADE_ITEMS);
};
struct TradeOfferWithdrawnMsg {  // ... and takes it back to change it
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 3));
};
struct TradeItemCountMsg {  // so many items he has put into it so far
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 4));
    MSG_U8(count);
};
struct TradeLockedMsg {  // both have accepted
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 5));
};
struct TradeDoneMsg {
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 6));
};
struct TradeRequestResultMsg {  // to each of the requests below but the first
    MSG_ID(TopicMsgId(TOPIC_TRDCLI, 7));
    MSG_U8(isDone);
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
struct TradeChangeOffer {  // takes the submitted offer back
    MSG_ID(6);
};
struct TradeAccept {
    MSG_ID(7);
};
