#include "qv/char/chclivendor.h"
#include "base/rtl/rtlmath.h"
#include "qv/char/chcli.h"
#include "qv/const/constguild.h"
#include "qv/const/constskill.h"
#include "qv/item/itcli.h"
#include "qv/state/msg/chclivendor.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <cmath>

// --- messages ---

static bool IsService(u32 service) {
    constexpr u32 UNUSED = 7;
    return service < CHAR_SERVICES && service != UNUSED;
}

static bool AreItemsKnown(const MsgArray<u32, SERVICE_ITEMS> & items) {
    return std::all_of(items.begin(), items.end(), ItemCliValidate);
}

// Validates the values that windows use for calculations and as indices, depending on the service.
static bool IsValid(const ServiceOfferMsg & offer) {
    switch (offer.service) {
    case SERVICE_BUY:
    case SERVICE_CRAFT:
        return AreItemsKnown(offer.items) && std::isfinite(offer.priceFactor) && offer.priceFactor >= 0;
    case SERVICE_COLLECT:
        return AreItemsKnown(offer.items) && (!offer.trophyItem || ItemCliValidate(offer.trophyItem));
    case SERVICE_GUILD_FACTION: return offer.faction < 2;  // faction A or B
    case SERVICE_LEARN_SKILL:
        return offer.flags.count == offer.items.count &&
               std::all_of(offer.items.begin(), offer.items.end(),
                           [](u32 skill) { return skill && skill < SKILLS; });
    default: return true;
    }
}

static void OnOffer(const ServiceOfferMsg & message) {
    if (!TOPIC_CHECK(IsService(message.service)) ||
        !TOPIC_CHECK(message.agent && message.agent < AGENT_IDS) ||
        !TOPIC_CHECK(TopicIsValidText(message.text) && IsValid(message)))
        return;
    constexpr u32 ALL_GUILD_SERVICES = (1u << GUILD_SERVICES) - 1;
    SkillOffer skills[SERVICE_ITEMS];
    for (u32 i = 0; i < std::min(message.items.count, message.flags.count); ++i)
        skills[i] = {message.items.items[i], message.flags.items[i]};
    const ServiceOffer offer = {.service = message.service,
                                .agent = message.agent,
                                .price = message.price,
                                .isNew = message.isNew != 0,
                                .priceFactor = message.priceFactor,
                                .count = message.items.count,
                                .items = message.items.items,
                                .text = TopicCodedText(message.text),
                                .trophyItem = message.trophyItem,
                                .traderKind = message.traderKind,
                                .lotSize = std::max(message.lotSize, 1u),
                                .offeredGuildServices = message.offeredGuildServices & ALL_GUILD_SERVICES,
                                .ownedGuildServices = message.ownedGuildServices & ALL_GUILD_SERVICES,
                                .faction = message.faction,
                                .skills = skills};
    FrameBroadcast(ServiceOffered{&offer});
}

static void OnRefused(const ServiceRefusedMsg & message) {
    if (TOPIC_CHECK(IsService(message.service)))
        FrameBroadcast(ServiceRefused{message.service, message.error});
}
static void OnDone(const ServiceDoneMsg & message) {
    if (TOPIC_CHECK(IsService(message.service))) FrameBroadcast(ServiceDone{message.service});
}
static void OnGoods(const ServiceGoodsMsg & message) {
    if (TOPIC_CHECK(IsService(message.service) && message.items.count == message.prices.count) &&
        TOPIC_CHECK(AreItemsKnown(message.items)))
        FrameBroadcast(
            ServiceGoods{message.service, message.items.count, message.items.items, message.prices.items});
}
static void OnQuote(const ServiceQuoteMsg & message) {
    FrameBroadcast(ServiceQuote{message.item, message.price});
}

static constexpr MsgDef SENT[] = {MsgSent<ServiceTransactStacks>(), MsgSent<ServiceCancelQuote>(),
                                  MsgSent<ServiceQuoteRequest>(), MsgSent<ServiceTransact>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnOffer>(), MsgReceived<OnRefused>(), MsgReceived<OnDone>(),
                                      MsgReceived<OnGoods>(), MsgReceived<OnQuote>()};
const TopicMessages CHCLIVENDOR_MESSAGES = {SENT, RECEIVED};

// --- requests. Dead characters cannot trade ---

template <class Message>
static void CopySidesToMessage(Message & message, const TransactSide & offered,
                               const TransactSide & requested) {
    message.offeredGold = offered.gold;
    message.requestedGold = requested.gold;
    message.offeredItems.count = offered.count;
    message.requestedItems.count = requested.count;
    std::copy_n(offered.items, offered.count, message.offeredItems.items);
    std::copy_n(requested.items, requested.count, message.requestedItems.items);
}

static bool CopyQuantities(const TransactSide & side, MsgArray<u8, TRANSACT_ITEMS> & dest) {
    dest.count = side.count;
    for (u32 i = 0; i < side.count; ++i) {
        const u32 quantity = side.hasQuantities ? side.quantities[i] : 1;
        if (!VERIFY(quantity <= 0xFF)) return false;  // would be truncated
        dest.items[i] = static_cast<u8>(quantity);
    }
    return true;
}

// Complete stacks are sent without quantities.
static bool HasPartialStacks(const TransactSide & offered) {
    for (u32 i = 0; offered.hasQuantities && i < offered.count; ++i)
        if (offered.quantities[i] != ItemCliGetQuantity(offered.items[i])) return true;
    return false;
}

bool CharCliTransact(CharService service, const TransactSide & offered, const TransactSide & requested) {
    if (!CharCliIsPlayerAlive() ||
        !VERIFY(offered.count <= TRANSACT_ITEMS && requested.count <= TRANSACT_ITEMS))
        return false;
    if (!HasPartialStacks(offered) && !requested.hasQuantities) {
        ServiceTransactStacks request = {.service = service};
        CopySidesToMessage(request, offered, requested);
        return TopicSend(request);
    }
    ServiceTransact request = {.service = service};
    CopySidesToMessage(request, offered, requested);
    return CopyQuantities(offered, request.offeredQuantities) &&
           CopyQuantities(requested, request.requestedQuantities) && TopicSend(request);
}

bool CharCliTransactQuote(CharService service, TransactQuoteUse use, const TransactSide & offered,
                          const TransactSide & requested) {
    if (!CharCliIsPlayerAlive() ||
        !VERIFY(offered.count <= TRANSACT_ITEMS && requested.count <= TRANSACT_ITEMS))
        return false;
    ServiceQuoteRequest request = {.service = service, .isForList = use == QUOTE_FOR_LIST};
    CopySidesToMessage(request, offered, requested);
    return TopicSend(request);
}

bool CharCliTransactCancel(CharService service) { return TopicSend(ServiceCancelQuote{.service = service}); }
