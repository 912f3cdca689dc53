// chclivendor.h - merchants, their goods, and deals.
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
    MSG_F32(factor);
    MSG_U32(trophy);
    MSG_U16(trader);
    MSG_U16(lot);
    MSG_U32(offeredGuildServices);
    MSG_U32(ownedGuildServices);
    MSG_U8(faction);
    MSG_ARRAY(u32, items, SERVICE_ITEMS);  // or skills,
    MSG_ARRAY(u32, flags, SERVICE_ITEMS);  // and theirs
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
struct ServiceGoodsMsg {  // a trader's, or what he pays for those of the player; price 0: unknown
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

// --- what the player asks for

struct ServiceTransactStacks {  // all of each thing; of a trader's, one lot
    MSG_ID(80);
    MSG_U8(service);
    MSG_U32(goldGiven);
    MSG_ARRAY(u32, given, TRANSACT_ITEMS);
    MSG_U32(goldWanted);
    MSG_ARRAY(u32, wanted, TRANSACT_ITEMS);
};
struct ServiceCancelQuote {
    MSG_ID(81);
    MSG_U8(service);
};
struct ServiceQuoteRequest {
    MSG_ID(82);
    MSG_U8(service);
    MSG_U8(isForList);
    MSG_U32(goldGiven);
    MSG_ARRAY(u32, given, TRANSACT_ITEMS);
    MSG_U32(goldWanted);
    MSG_ARRAY(u32, wanted, TRANSACT_ITEMS);
};
struct ServiceTransact {
    MSG_ID(83);
    MSG_U8(service);
    MSG_U32(goldGiven);
    MSG_ARRAY(u32, given, TRANSACT_ITEMS);
    MSG_BYTES(givenQuantities, TRANSACT_ITEMS);
    MSG_U32(goldWanted);
    MSG_ARRAY(u32, wanted, TRANSACT_ITEMS);
    MSG_BYTES(wantedQuantities, TRANSACT_ITEMS);
};
