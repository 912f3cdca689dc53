// chclivendor.h - merchants: their offers, and transactions.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chclivendor.h"
#include "qv/state/topics.h"

constexpr u32 SERVICE_ITEMS = 512;
constexpr u32 SERVICE_TEXT_CHARS = 512;

struct ServiceOfferMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIVENDOR, 0));
    MSG_U8(service);
    MSG_U32(agent);
    MSG_U8(isNew);
    MSG_U32(price);
    MSG_F32(priceFactor);
    MSG_U32(trophyItem);
    MSG_U16(traderKind);
    MSG_U16(lotSize);
    MSG_U32(offeredGuildServices);
    MSG_U32(ownedGuildServices);
    MSG_U8(faction);
    MSG_ARRAY(u32, items, SERVICE_ITEMS);  // or skills, depending on the service
    MSG_ARRAY(u32, flags, SERVICE_ITEMS);  // of the skills
    MSG_TEXT(text, SERVICE_TEXT_CHARS);    // coded
};
struct ServiceRefusedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIVENDOR, 1));
    MSG_U8(service);
    MSG_U8(error);  // VendorError
};
struct ServiceDoneMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIVENDOR, 2));
    MSG_U8(service);
};
struct ServiceGoodsMsg {  // what a trader sells, or pays for the player's items; price 0: unknown
    MSG_ID(TopicMsgId(TOPIC_CHCLIVENDOR, 3));
    MSG_U8(service);
    MSG_ARRAY(u32, items, SERVICE_ITEMS);
    MSG_ARRAY(u32, prices, SERVICE_ITEMS);
};
struct ServiceQuoteMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIVENDOR, 4));
    MSG_U32(item);
    MSG_U32(price);
};

// --- requests ---

struct ServiceTransactStacks {  // transfers complete stacks; from a trader, one lot
    MSG_ID(80);
    MSG_U8(service);
    MSG_U32(offeredGold);
    MSG_ARRAY(u32, offeredItems, TRANSACT_ITEMS);
    MSG_U32(requestedGold);
    MSG_ARRAY(u32, requestedItems, TRANSACT_ITEMS);
};
struct ServiceCancelQuote {
    MSG_ID(81);
    MSG_U8(service);
};
struct ServiceQuoteRequest {
    MSG_ID(82);
    MSG_U8(service);
    MSG_U8(isForList);
    MSG_U32(offeredGold);
    MSG_ARRAY(u32, offeredItems, TRANSACT_ITEMS);
    MSG_U32(requestedGold);
    MSG_ARRAY(u32, requestedItems, TRANSACT_ITEMS);
};
struct ServiceTransact {
    MSG_ID(83);
    MSG_U8(service);
    MSG_U32(offeredGold);
    MSG_ARRAY(u32, offeredItems, TRANSACT_ITEMS);
    MSG_BYTES(offeredQuantities, TRANSACT_ITEMS);
    MSG_U32(requestedGold);
    MSG_ARRAY(u32, requestedItems, TRANSACT_ITEMS);
    MSG_BYTES(requestedQuantities, TRANSACT_ITEMS);
};
