// Merchants who trade in items. The prices of traders depend on previous trades.
#include "sandbox/peer/game/merchant/gamevendor.h"
#include "qv/char/chclistat.h"
#include "qv/comm/comm.h"
#include "qv/const/constguild.h"
#include "qv/const/constitem.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/itcli.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include <algorithm>
#include <cmath>
#include <set>

namespace {

struct Goods {
    GameItem item;
    // The service that sells the item. Prices of other services don't apply to it.
    u32 service;
};
struct Vendor {
    static constexpr Topic TOPIC = TOPIC_CHCLIVENDOR;

    u32 merchantId = 0;
    bool isNew = false;
    bool isOpenedByCommand = false;  // usable from anywhere
    std::set<u32> services;
    f32 priceFactor = 1;
    u32 lotSize = 1;
    std::map<u32, Goods> goodsById;  // by the ids that the client knows
    u32 trophyId = 0;
    u32 quotedItemId = 0;
    u32 quotedPrice = 0;
};
struct Market {  // of an instance: current price of each item relative to its value
    static constexpr Topic TOPIC = TOPIC_CHCLIVENDOR;

    std::map<u32, f32> priceFactors;
};
constexpr u32 CUSTOMIZE_PRICE = 10;

Vendor & GetVendor(GamePlayer & player) { return player.states.Get<Vendor>(); }

}  // namespace

// --- sessions with a merchant

void GameBeginOffers(GamePlayer & player, const GameAgent & merchant) {
    Vendor & vendor = GetVendor(player);
    for (const auto & [itemId, goods] : vendor.goodsById) player.Send(ItemRemovedMsg{.item = itemId});
    vendor = {};
    vendor.merchantId = merchant.id;
    vendor.isNew = true;
}

void GameOfferService(GamePlayer & player, ServiceOfferMsg offer) {
    Vendor & vendor = GetVendor(player);
    offer.agent = vendor.merchantId;
    offer.isNew = std::exchange(vendor.isNew, false);
    vendor.services.insert(offer.service);
    player.Send(offer);
}

bool GameIsServiceAvailable(GamePlayer & player, u32 service) {
    constexpr f32 MAX_DISTANCE = 400;
    if (GetVendor(player).isOpenedByCommand) return GetVendor(player).services.contains(service);
    const GameAgent * merchant = GameFindAgent(*player.instance, GetVendor(player).merchantId);
    const GameAgent * playerAgent = GameFindPlayerAgent(player);
    if (!merchant || !playerAgent || !GetVendor(player).services.contains(service)) return false;
    const Coord2f merchantPosition = GameGetPosition(*player.instance, *merchant),
                  playerPosition = GameGetPosition(*player.instance, *playerAgent);
    return std::hypot(merchantPosition.x - playerPosition.x, merchantPosition.y - playerPosition.y) <
           MAX_DISTANCE;
}

u32 GameAddGoods(GamePlayer & player, GameItem item, u32 service) {
    item.id = GameNewItemId();
    GameSendItem(player, item);
    GetVendor(player).goodsById[item.id] = {item, service};
    return item.id;
}

void GameSendServiceDone(GamePlayer & player, u32 service) {
    player.Send(ServiceDoneMsg{.service = service});
}
void GameSendServiceRefusal(GamePlayer & player, u32 service, u32 error) {
    player.Send(ServiceRefusedMsg{.service = service, .error = error});
}

void GameProvideByCommand(GamePlayer & player, const GameNpcService & service) {
    GameAgent substitute;  // on maps where nobody provides it
    substitute.id = 1;
    GameAgent * const provider = GameFindProvider(*player.instance, service);
    service.provide(player, provider ? *provider : substitute);
    GetVendor(player).isOpenedByCommand = true;
}

// --- trades

struct Transaction {  // both kinds of transaction messages in one format
    u32 service;
    u32 offeredGold, requestedGold;
    std::span<const u32> offeredIds, requestedIds;
    std::span<const u8> offeredQuantities, requestedQuantities;  // empty: complete stacks, and one item

    u32 GetOfferedQuantity(usize i, u32 stackQuantity) const {
        return i < offeredQuantities.size() ? offeredQuantities[i] : stackQuantity;
    }
    u32 GetRequestedQuantity() const { return requestedQuantities.empty() ? 1 : requestedQuantities[0]; }
};
template <class Message>
static Transaction MakeTransaction(const Message & request) {
    return {request.service,
            request.offeredGold,
            request.requestedGold,
            {request.offeredItems.items, request.offeredItems.count},
            {request.requestedItems.items, request.requestedItems.count},
            {},  // no quantities: complete stacks
            {}};
}

static const GameItem * FindGoods(GamePlayer & player, u32 itemId, u32 service) {
    const auto goods = GetVendor(player).goodsById.find(itemId);
    return goods == GetVendor(player).goodsById.end() || goods->second.service != service
               ? nullptr
               : &goods->second.item;
}
static const GameItem * FindGoods(GamePlayer & player, const Transaction & transaction) {
    return transaction.requestedIds.size() == 1
               ? FindGoods(player, transaction.requestedIds[0], transaction.service)
               : nullptr;
}

// Confirms the purchase, or players would not notice it and buy the item again.
static void SendReceivedItemNotice(GamePlayer & player, const GameItem & item, u32 copies = 1) {
    constexpr TextId TEXT_RECEIVED_ONE{27362}, TEXT_RECEIVED_MANY{27363};
    const u32 quantity = item.quantity * copies;
    ChatNoticeMsg msg = {.channel = CHAT_NOTICE};
    GameCopyText(msg.text, TextEncode(quantity > 1 ? TEXT_RECEIVED_MANY : TEXT_RECEIVED_ONE,
                                      {{TEXT_CODED1, GameGetItemName(item)}, {TEXT_NUM1, quantity}}));
    player.Send(msg);
}

// Returns a VendorError, 0 on success. If only a part fits into the bags, only that part is paid.
static u32 BuyGoods(GamePlayer & player, const GameItem & goods, u32 quantity, u64 price) {
    const u32 gold = GameGetInventory(player).gold;
    if (price > gold) return VENDOR_NO_GOLD;
    GameItem item = goods;
    const bool isStack = GameItemFlags(goods.def) & ITEM_STACKABLE;
    item.quantity = isStack ? quantity * goods.quantity : 1;
    if (item.quantity > MAX_ITEM_STACK) return VENDOR_INVENTORY_FULL;
    u32 boughtItems = 0;
    while (boughtItems < (isStack ? 1 : quantity) && GameGiveItem(player, item)) ++boughtItems;
    if (!boughtItems) return VENDOR_INVENTORY_FULL;
    const u32 paidQuantity = isStack ? quantity : boughtItems;
    GameSetGold(player, gold - static_cast<u32>(price * paidQuantity / quantity));
    SendReceivedItemNotice(player, item, boughtItems);
    if (paidQuantity < quantity) GameSendRefusal(player, REFUSED_BAGS_FULL);
    return VENDOR_SUCCESS;
}

static u32 HandlePurchase(GamePlayer & player, const Transaction & transaction) {
    const GameItem * goods = FindGoods(player, transaction);
    if (!goods || !transaction.GetRequestedQuantity()) return VENDOR_SOLD_OUT;
    const u64 price = u64{CharServiceGetPrice(GetVendor(player).priceFactor, GameItemValue(goods->def))} *
                      transaction.GetRequestedQuantity();
    return price == transaction.offeredGold
               ? BuyGoods(player, *goods, transaction.GetRequestedQuantity(), price)
               : u32{VENDOR_PRICE_CHANGED};
}

// Items can be sold from bags, but not bags that are in use.
static bool IsInBag(const GameItem & item) { return item.bag < ITEM_BAGS; }
static const GameItem * FindOfferedItem(GamePlayer & player, const Transaction & transaction) {
    return transaction.offeredIds.size() == 1 ? GameFindItem(player, transaction.offeredIds[0]) : nullptr;
}

static u32 HandleSale(GamePlayer & player, const Transaction & transaction) {
    const GameItem * const item = FindOfferedItem(player, transaction);
    const u32 quantity = item ? transaction.GetOfferedQuantity(0, item->quantity) : 0;
    if (!quantity || quantity > item->quantity) return VENDOR_ITEMS_MISSING;
    // The client asks for confirmation before it sells equipped items.
    const bool isEquipped = item->equipSlot < ITEM_EQUIP_SLOTS && !item->heroId;
    const u32 price = IsInBag(*item) || isEquipped ? GameItemValue(*item) * quantity : 0;
    if (!price) return VENDOR_NOT_FOR_SALE;
    if (price != transaction.requestedGold) return VENDOR_PRICE_CHANGED;
    GameRemoveItem(player, item->id, quantity);
    GameSetGold(player, GameGetInventory(player).gold + price);
    return VENDOR_SUCCESS;
}

static u32 CountMaterials(GamePlayer & player, const Transaction & transaction, u32 element) {
    u32 count = 0;
    for (const u32 itemId : transaction.offeredIds)
        if (const GameItem * item = GameFindItem(player, itemId);
            item && GameItemElement(item->def) == element)
            count += item->quantity;
    return count;
}
static void RemoveMaterials(GamePlayer & player, const Transaction & transaction, u32 element, u32 count) {
    for (const u32 itemId : transaction.offeredIds) {
        const GameItem * item = GameFindItem(player, itemId);
        if (!count || !item || GameItemElement(item->def) != element) continue;
        const u32 quantity = std::min(count, item->quantity);
        GameRemoveItem(player, itemId, quantity);
        count -= quantity;
    }
}
// Returns a stack of material that the next item uses up completely, so that its slot becomes free.
static const GameItem * FindUsedUpMaterial(GamePlayer & player, const Transaction & transaction,
                                           const ConstFormula & formula) {
    for (const ConstFormulaPart & ingredient : formula.parts) {
        u32 missingCount = ingredient.count;
        for (const u32 itemId : transaction.offeredIds) {
            const GameItem * const item = GameFindItem(player, itemId);
            if (!missingCount || !item || GameItemElement(item->def) != ingredient.element) continue;
            if (item->quantity <= missingCount && ItemCliBagSlotIsCarried(item->bag)) return item;
            missingCount -= std::min(missingCount, item->quantity);
        }
    }
    return nullptr;
}
static u32 HandleCrafting(GamePlayer & player, const Transaction & transaction) {
    const GameItem * const goods = FindGoods(player, transaction);
    const u32 quantity = transaction.GetRequestedQuantity(), gold = GameGetInventory(player).gold;
    if (!goods || !quantity) return VENDOR_SOLD_OUT;
    if (quantity > 1 && GameItemFlags(goods->def) & ITEM_CRAFTED_SINGLY) return VENDOR_ITEMS_MISSING;
    const ConstFormula & formula = ConstItemGetFormula(GameItemFormula(goods->def));
    for (const ConstFormulaPart & ingredient : formula.parts)
        if (CountMaterials(player, transaction, ingredient.element) < ingredient.count * quantity)
            return VENDOR_ITEMS_MISSING;
    if (u64{formula.gold} * quantity > gold) return VENDOR_NO_GOLD;
    if (formula.skillPoints * quantity > GameGetAvailablePoints(player, CHAR_STAT_SKILL_POINTS))
        return VENDOR_NO_POINTS;
    u32 craftedCount = 0;
    while (craftedCount < quantity &&
           GameHasBagSpace(player, *goods, FindUsedUpMaterial(player, transaction, formula))) {
        for (const ConstFormulaPart & ingredient : formula.parts)
            RemoveMaterials(player, transaction, ingredient.element, ingredient.count);
        GameGiveItem(player, *goods);
        ++craftedCount;
    }
    if (!craftedCount) return VENDOR_INVENTORY_FULL;
    GameSetGold(player, gold - formula.gold * craftedCount);
    if (formula.skillPoints)
        GameSpendPoints(player, CHAR_STAT_SKILL_POINTS, formula.skillPoints * craftedCount);
    SendReceivedItemNotice(player, *goods, craftedCount);
    if (craftedCount < quantity) GameSendRefusal(player, REFUSED_BAGS_FULL);
    return VENDOR_SUCCESS;
}

static u32 HandleCollection(GamePlayer & player, const Transaction & transaction) {
    const GameItem * const goods = FindGoods(player, transaction);
    if (!goods || !GetVendor(player).goodsById.contains(GetVendor(player).trophyId)) return VENDOR_SOLD_OUT;
    const GameItem trophy = GetVendor(player).goodsById[GetVendor(player).trophyId].item,
                   *usedUpItem = nullptr;
    u32 count = 0;
    for (usize i = 0; i < transaction.offeredIds.size(); ++i) {
        const GameItem * const item = GameFindItem(player, transaction.offeredIds[i]);
        const u32 quantity = item ? transaction.GetOfferedQuantity(i, item->quantity) : 0;
        if (!item || item->def != trophy.def || quantity > item->quantity) return VENDOR_ITEMS_MISSING;
        if (quantity == item->quantity && ItemCliBagSlotIsCarried(item->bag)) usedUpItem = item;
        count += quantity;
    }
    if (count != trophy.quantity) return VENDOR_ITEMS_MISSING;
    if (!GameHasBagSpace(player, *goods, usedUpItem)) return VENDOR_INVENTORY_FULL;
    for (usize i = 0; i < transaction.offeredIds.size(); ++i)
        if (const GameItem * const item = GameFindItem(player, transaction.offeredIds[i]))
            GameRemoveItem(player, transaction.offeredIds[i],
                           transaction.GetOfferedQuantity(i, item->quantity));
    GameGiveItem(player, *goods);
    SendReceivedItemNotice(player, *goods);
    return VENDOR_SUCCESS;
}

static u32 HandleCustomization(GamePlayer & player, const Transaction & transaction) {
    GameItem * item =
        transaction.offeredIds.size() == 1 ? GameFindItem(player, transaction.offeredIds[0]) : nullptr;
    const u32 gold = GameGetInventory(player).gold;
    if (!item || GameIsCustomizedFor(player, *item) || !(GameItemFlags(item->def) & ITEM_IS_WEAPON))
        return VENDOR_NOT_FOR_SALE;
    if (gold < CUSTOMIZE_PRICE) return VENDOR_NO_GOLD;
    item->customerMark = GameGetCustomerMark(player);
    GameOnItemChanged(player, *item);
    GameSetGold(player, gold - CUSTOMIZE_PRICE);
    return VENDOR_SUCCESS;
}

// --- traders, whose prices change with each trade

constexpr f32 PRICE_RISE = 1.05f, PRICE_FALL = 0.95f;  // factors after a purchase and a sale

static f32 & GetPriceFactor(GamePlayer & player, u32 def) {
    return player.instance->states.Get<Market>().priceFactors.try_emplace(def, 1.0f).first->second;
}
static u32 ComputeQuote(GamePlayer & player, u32 def, bool isBuying = true) {
    constexpr f32 TRADER_FACTOR = 2, SELL_FACTOR = 0.6f;
    // The minimum, or traders would be cheaper than merchants.
    const f32 merchantValue = static_cast<f32>(GameItemValue(def) * GetVendor(player).lotSize);
    const f32 price = GetPriceFactor(player, def) * TRADER_FACTOR * merchantValue;
    return static_cast<u32>(isBuying ? std::max(price, merchantValue) : SELL_FACTOR * price) + 1;
}

static void OnQuoteRequest(GamePlayer & player, const ServiceQuoteRequest & request) {
    if (!GameIsServiceAvailable(player, request.service))
        return GameSendServiceRefusal(player, request.service, VENDOR_TOO_FAR);
    const bool isBuying = request.service == SERVICE_TRADE_BUY;
    ServiceGoodsMsg msg = {.service = request.service};
    for (const u32 itemId : std::span(isBuying ? request.requestedItems.items : request.offeredItems.items,
                                      isBuying ? request.requestedItems.count : request.offeredItems.count)) {
        const GameItem * const item =
            isBuying ? FindGoods(player, itemId, request.service) : GameFindItem(player, itemId);
        const auto isSameKind = [&](const auto & idAndGoods) {  // traders only buy what they also sell
            const u32 goodsDef = idAndGoods.second.item.def;
            return idAndGoods.second.service == SERVICE_TRADE_BUY &&
                   GameItemType(goodsDef) == GameItemType(item->def) &&
                   !((GameItemFlags(goodsDef) ^ GameItemFlags(item->def)) & ITEM_IS_COMMON_MATERIAL);
        };
        if (!item || (!isBuying && std::ranges::none_of(GetVendor(player).goodsById, isSameKind))) continue;
        const u32 price = ComputeQuote(player, item->def, isBuying);
        if (!request.isForList) {
            GetVendor(player).quotedItemId = itemId;
            GetVendor(player).quotedPrice = price;
            return player.Send(ServiceQuoteMsg{.item = itemId, .price = price});
        }
        msg.items.items[msg.items.count++] = itemId;
        msg.prices.items[msg.prices.count++] = price;
    }
    if (request.isForList) return player.Send(msg);
    GameSendServiceRefusal(player, request.service, VENDOR_SOLD_OUT);
}
static void OnCancelQuote(GamePlayer & player, const ServiceCancelQuote &) {
    GetVendor(player).quotedItemId = 0;
}

static u32 HandleTraderPurchase(GamePlayer & player, const Transaction & transaction) {
    const GameItem * goods = FindGoods(player, transaction);
    if (!goods || goods->id != std::exchange(GetVendor(player).quotedItemId, 0)) return VENDOR_PRICE_CHANGED;
    const GameItem boughtItem = *goods;
    if (const u32 error =
            BuyGoods(player, boughtItem, GetVendor(player).lotSize, GetVendor(player).quotedPrice))
        return error;
    GetPriceFactor(player, boughtItem.def) *= PRICE_RISE;
    return VENDOR_SUCCESS;
}
static u32 HandleTraderSale(GamePlayer & player, const Transaction & transaction) {
    const GameItem * const item = FindOfferedItem(player, transaction);
    if (!item || !IsInBag(*item) || item->id != std::exchange(GetVendor(player).quotedItemId, 0))
        return VENDOR_PRICE_CHANGED;
    if (item->quantity < GetVendor(player).lotSize) return VENDOR_ITEMS_MISSING;
    GetPriceFactor(player, item->def) *= PRICE_FALL;
    GameRemoveItem(player, item->id, GetVendor(player).lotSize);
    GameSetGold(player, GameGetInventory(player).gold + GetVendor(player).quotedPrice);
    return VENDOR_SUCCESS;
}

void GameOfferTrading(GamePlayer & player, TraderKind kind, u32 lotSize,
                      std::initializer_list<GameItem> goods) {
    GetVendor(player).lotSize = lotSize;
    ServiceGoodsMsg msg = {.service = SERVICE_TRADE_BUY};
    for (const GameItem & item : goods) {
        msg.items.items[msg.items.count++] = GameAddGoods(player, item, SERVICE_TRADE_BUY);
        msg.prices.items[msg.prices.count++] = ComputeQuote(player, item.def);
    }
    GameOfferService(player, {.service = SERVICE_TRADE_BUY, .traderKind = kind, .lotSize = lotSize});
    player.Send(msg);
    GameOfferService(player, {.service = SERVICE_TRADE_SELL, .traderKind = kind, .lotSize = lotSize});
}

static void ExecuteTransaction(GamePlayer & player, const Transaction & transaction) {
    static constexpr struct {
        CharService service;
        u32 (*handle)(GamePlayer & player, const Transaction & transaction);
    } HANDLERS_BY_SERVICE[] = {{SERVICE_BUY, HandlePurchase},
                               {SERVICE_SELL, HandleSale},
                               {SERVICE_CRAFT, HandleCrafting},
                               {SERVICE_COLLECT, HandleCollection},
                               {SERVICE_CUSTOMIZE, HandleCustomization},
                               {SERVICE_TRADE_BUY, HandleTraderPurchase},
                               {SERVICE_TRADE_SELL, HandleTraderSale}};
    if (!GameIsServiceAvailable(player, transaction.service))
        return GameSendServiceRefusal(player, transaction.service, VENDOR_TOO_FAR);
    // An item can only be given once.
    if (std::set(transaction.offeredIds.begin(), transaction.offeredIds.end()).size() !=
        transaction.offeredIds.size())
        return GameSendServiceRefusal(player, transaction.service, VENDOR_ITEMS_MISSING);
    for (const auto & handler : HANDLERS_BY_SERVICE) {
        if (handler.service != transaction.service) continue;
        const u32 error = handler.handle(player, transaction);
        error ? GameSendServiceRefusal(player, transaction.service, error)
              : GameSendServiceDone(player, transaction.service);
    }
}
static void OnTransact(GamePlayer & player, const ServiceTransact & request) {
    Transaction transaction = MakeTransaction(request);
    transaction.offeredQuantities = {request.offeredQuantities.items, request.offeredQuantities.count};
    transaction.requestedQuantities = {request.requestedQuantities.items, request.requestedQuantities.count};
    if (transaction.service == SERVICE_CRAFT)
        transaction.offeredQuantities = {};  // the formula determines the quantities
    ExecuteTransaction(player, transaction);
}
static void OnTransactStacks(GamePlayer & player, const ServiceTransactStacks & request) {
    ExecuteTransaction(player, MakeTransaction(request));
}

// --- merchants

static ServiceOfferMsg MakeServiceOffer(GamePlayer & player, CharService service,
                                        std::initializer_list<GameItem> goods) {
    ServiceOfferMsg offer = {.service = service, .priceFactor = GetVendor(player).priceFactor, .lotSize = 1};
    for (const GameItem & item : goods)
        offer.items.items[offer.items.count++] = GameAddGoods(player, item, service);
    return offer;
}

static void OfferGoods(GamePlayer & player, GameAgent & merchant) {
    GameBeginOffers(player, merchant);
    GameOfferService(player, MakeServiceOffer(player, SERVICE_BUY,
                                              {{.def = GAME_ITEM_BREAD},
                                               {.def = GAME_ITEM_DRAUGHT},
                                               {.def = GAME_ITEM_BAG},
                                               {.def = GAME_ITEM_SALVAGE_KIT},
                                               {.def = GAME_ITEM_KEY},
                                               {.def = GAME_ITEM_BOW},
                                               {.def = GAME_ITEM_SHIELD},
                                               {.def = GAME_ITEM_HOOD}}));
    GameOfferService(player, {.service = SERVICE_SELL, .lotSize = 1});
}

static void OfferSmithing(GamePlayer & player, GameAgent & merchant) {
    GameBeginOffers(player, merchant);
    // Only weapons that he does not craft: those would be cheaper than their materials.
    GameOfferService(player, MakeServiceOffer(player, SERVICE_BUY,
                                              {{.def = GAME_ITEM_SHIELD},
                                               {.def = GAME_ITEM_BOW},
                                               {.def = GAME_ITEM_DAGGERS},
                                               {.def = GAME_ITEM_SPEAR},
                                               {.def = GAME_ITEM_SCYTHE},
                                               {.def = GAME_ITEM_AMBER}}));
    GameOfferService(player, {.service = SERVICE_SELL, .lotSize = 1});
    GameOfferService(player, MakeServiceOffer(player, SERVICE_CRAFT,
                                              {{.def = GAME_ITEM_SWORD},
                                               {.def = GAME_ITEM_HAMMER},
                                               {.def = GAME_ITEM_PLATE},
                                               {.def = GAME_ITEM_PLATE_HELM},
                                               {.def = GAME_ITEM_GAUNTLETS},
                                               {.def = GAME_ITEM_GREAVES},
                                               {.def = GAME_ITEM_PLATE_BOOTS},
                                               {.def = GAME_ITEM_STEEL_SWORD},
                                               {.def = GAME_ITEM_NINE_LANTERNS}}));
    GameOfferService(player, {.service = SERVICE_CUSTOMIZE, .price = CUSTOMIZE_PRICE, .lotSize = 1});
}

static void OfferCollection(GamePlayer & player, GameAgent & merchant) {
    GameBeginOffers(player, merchant);
    ServiceOfferMsg offer = MakeServiceOffer(player, SERVICE_COLLECT,
                                             {{.def = GAME_ITEM_DAGGERS},
                                              {.def = GAME_ITEM_STAFF},
                                              {.def = GAME_ITEM_HAT},
                                              {.def = GAME_ITEM_SCYTHE},
                                              {.def = GAME_ITEM_SPEAR},
                                              {.def = GAME_ITEM_WAND}});
    offer.trophyItem = GetVendor(player).trophyId =
        GameAddGoods(player, {.def = GAME_ITEM_KEY, .quantity = 6});
    GameCopyText(
        offer.text,
        TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Keys! Every key opens a story. Bring me the ones that nobody "
                                            u"needs any more, and take your pick from my shelf."}}));
    GameOfferService(player, offer);
    GameOfferTrading(
        player, TRADER_COLLECTIBLES, GAME_SOLD_SINGLY,
        {{.def = GAME_ITEM_BOTTLED_SHIP}, {.def = GAME_ITEM_WHALE_TOOTH}, {.def = GAME_ITEM_MUSIC_BOX}});
}

static void OfferDyes(GamePlayer & player, GameAgent & merchant) {
    GameBeginOffers(player, merchant);
    GameOfferTrading(player, TRADER_DYES, GAME_SOLD_SINGLY,
                     {{.def = GAME_ITEM_DYE, .color = 2},
                      {.def = GAME_ITEM_DYE, .color = 3},
                      {.def = GAME_ITEM_DYE, .color = 4},
                      {.def = GAME_ITEM_DYE, .color = 5},
                      {.def = GAME_ITEM_DYE, .color = 6},
                      {.def = GAME_ITEM_DYE, .color = 7},
                      {.def = GAME_ITEM_DYE, .color = 8},
                      {.def = GAME_ITEM_DYE, .color = 9}});
}
static void OfferMaterials(GamePlayer & player, GameAgent & merchant) {
    GameBeginOffers(player, merchant);
    constexpr u32 LOT_SIZE = 10;
    GameOfferTrading(player, TRADER_MATERIALS, LOT_SIZE,
                     {{.def = GAME_ITEM_IRON},
                      {.def = GAME_ITEM_CLOTH},
                      {.def = GAME_ITEM_PLANK},
                      {.def = GAME_ITEM_STEEL},
                      {.def = GAME_ITEM_GLASS},
                      {.def = GAME_ITEM_CANDLE}});
}

static void OfferRareMaterials(GamePlayer & player, GameAgent & merchant) {
    GameBeginOffers(player, merchant);
    GameOfferTrading(player, TRADER_RARE_MATERIALS, GAME_SOLD_SINGLY, {{.def = GAME_ITEM_AMBER}});
}

static void OfferRunes(GamePlayer & player, GameAgent & merchant) {
    GameBeginOffers(player, merchant);
    GameOfferTrading(player, TRADER_RUNES, GAME_SOLD_SINGLY,
                     {{.def = GAME_ITEM_LINING},
                      {.def = GAME_ITEM_RUNE_HEARTH},
                      {.def = GAME_ITEM_RUNE_WICK},
                      {.def = GAME_ITEM_RUNE_SHIELD},
                      {.def = GAME_ITEM_RUNE_ASH},
                      {.def = GAME_ITEM_RUNE_BARK},
                      {.def = GAME_ITEM_RUNE_PANE},
                      {.def = GAME_ITEM_RUNE_THUNDER},
                      {.def = GAME_ITEM_RUNE_STEPS},
                      {.def = GAME_ITEM_RUNE_VOICE},
                      {.def = GAME_ITEM_RUNE_POLE},
                      {.def = GAME_ITEM_RUNE_WATER},
                      {.def = GAME_ITEM_POMMEL}});
}

const GameNpcService NPC_SELLS_GOODS = {DIALOG_SHOP, "Show me your goods.", OfferGoods};
const GameNpcService NPC_SELLS_ARMS = {DIALOG_CRAFT, "Show me your weapons.", OfferSmithing};
const GameNpcService NPC_COLLECTS_KEYS = {DIALOG_SHOP, "What do you give for keys?", OfferCollection};
const GameNpcService NPC_TRADES_DYES = {DIALOG_SHOP, "Show me your dyes.", OfferDyes};
const GameNpcService NPC_TRADES_MATERIALS = {DIALOG_SHOP, "Show me your materials.", OfferMaterials};
const GameNpcService NPC_TRADES_RARE_MATERIALS = {DIALOG_SHOP, "Show me your amber.", OfferRareMaterials};
const GameNpcService NPC_TRADES_RUNES = {DIALOG_SHOP, "Show me your runes.", OfferRunes};

static void OnInstanceCreated(GameInstance & instance) {
    if (instance.key.map != GAME_GUILD_HALL_MAP) return;
    // The district of a hall is the id of its guild.
    const auto & hiredByGuild = GetPeerGame()->states.Get<GameGuildRegistry>().hiredServices;
    const auto hiredServices = hiredByGuild.find(instance.key.district);
    for (u32 service = 1; service < GUILD_SERVICES && hiredServices != hiredByGuild.end(); ++service)
        if (hiredServices->second >> service & 1) GameAddTownspeople(instance, service);
}

static constexpr const GameNpcService * MERCHANTS[] = {
    &NPC_SELLS_GOODS,      &NPC_SELLS_ARMS,   &NPC_COLLECTS_KEYS,        &NPC_TRADES_DYES,
    &NPC_TRADES_MATERIALS, &NPC_TRADES_RUNES, &NPC_TRADES_RARE_MATERIALS};
static void RunMerchantCommand(GamePlayer & player, const std::string & number) {
    const u32 index = static_cast<u32>(std::atoi(number.c_str()));
    if (index < ArrayLength(MERCHANTS)) GameProvideByCommand(player, *MERCHANTS[index]);
}

static const GameHandler HANDLERS[] = {GameHandles<OnTransact>(), GameHandles<OnTransactStacks>(),
                                       GameHandles<OnQuoteRequest>(), GameHandles<OnCancelQuote>()};
static const GameCommand COMMANDS[] = {{"merchant", "NUMBER: opens a merchant's window, 0 to %u",
                                        RunMerchantCommand, ArrayLength(MERCHANTS) - 1}};
const PeerTopic PEER_CHCLIVENDOR = {
    .handlers = HANDLERS, .commands = COMMANDS, .onInstanceCreated = OnInstanceCreated};
