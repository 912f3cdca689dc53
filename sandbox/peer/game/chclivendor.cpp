// Merchants in the town: one who buys and sells, a smith, a collector, and traders whose prices follow what is traded.
#include "qv/char/chclistat.h"
#include "qv/comm/comm.h"
#include "qv/const/constguild.h"
#include "qv/const/constitem.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/itcli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/gamevendor.h"
#include <algorithm>
#include <cmath>
#include <set>

namespace {

struct Good {
    GameItem thing;
    u32 service;  // that it is offered for: no other one's price buys it
};
struct Vendor {
    static constexpr Topic TOPIC = TOPIC_CHCLIVENDOR;

    u32 merchant = 0;  // an agent
    bool isNew = false;
    bool isCalled = false;  // by a command: from anywhere
    std::set<u32> services;
    f32 factor = 1;
    u32 lot = 1;
    std::map<u32, Good> goods;  // by the numbers that he knows them by
    u32 trophy = 0;
    u32 quoted = 0;  // an item,
    u32 quote = 0;   // and its price
};
struct Market {  // of an instance: what each kind costs now, against its value
    static constexpr Topic TOPIC = TOPIC_CHCLIVENDOR;

    std::map<u32, f32> rise;
};
constexpr u32 CUSTOMIZING = 10;

Vendor & Of(GamePlayer & player) { return player.states.Get<Vendor>(); }

}  // namespace

// --- what all merchants share

void GameVendorBegin(GamePlayer & player, u32 merchant) {
    Vendor & vendor = Of(player);
    for (const auto & [item, good] : vendor.goods) player.Send(ItemRemovedMsg{.item = item});
    vendor = {};
    vendor.merchant = merchant;
    vendor.isNew = true;
}

void GameVendorOffer(GamePlayer & player, ServiceOfferMsg offer) {
    Vendor & vendor = Of(player);
    offer.agent = vendor.merchant;
    offer.isNew = std::exchange(vendor.isNew, false);
    vendor.services.insert(offer.service);
    player.Send(offer);
}

bool GameVendorOffers(GamePlayer & player, u32 service) {
    constexpr f32 REACH = 400;
    if (Of(player).isCalled) return Of(player).services.contains(service);
    const GameAgent * merchant = GameFindAgent(*player.instance, Of(player).merchant);
    const GameAgent * self = GameFindPlayerAgent(player);
    if (!merchant || !self || !Of(player).services.contains(service)) return false;
    const Coord2f a = GameGetPosition(*player.instance, *merchant),
                  b = GameGetPosition(*player.instance, *self);
    return std::hypot(a.x - b.x, a.y - b.y) < REACH;
}

u32 GameVendorGood(GamePlayer & player, GameItem thing, u32 service) {
    thing.id = GameNewItemId();
    GameSendItem(player, thing);
    Of(player).goods[thing.id] = {thing, service};
    return thing.id;
}

void GameVendorDone(GamePlayer & player, u32 service) { player.Send(ServiceDoneMsg{.service = service}); }
void GameVendorRefuse(GamePlayer & player, u32 service, u32 error) {
    player.Send(ServiceRefusedMsg{.service = service, .error = error});
}

void GameVendorAdd(GameInstance & instance, const GameMerchant & merchant) {
    GameAddNpc(instance, merchant.place, merchant.kind, merchant.name, merchant.calling).onTalk =
        [offer = merchant.offer](GamePlayer & player, GameAgent & self) {
            GameVendorBegin(player, self.id);
            offer(player);
        };
}

void GameVendorCall(GamePlayer & player, const GameMerchant & merchant) {
    u32 id = 1;
    for (const auto & [number, agent] : GameGetWorld(*player.instance).agents)
        if (agent.calling == merchant.calling) id = number;
    GameVendorBegin(player, id);
    Of(player).isCalled = true;
    merchant.offer(player);
}

// --- deals

struct Deal {  // either form of the message
    u32 service;
    u32 goldGiven, goldWanted;
    std::span<const u32> given, wanted;
    std::span<const u8> givenQuantities, wantedQuantities;  // empty: all of each, and one

    u32 Given(usize i, u32 all) const { return i < givenQuantities.size() ? givenQuantities[i] : all; }
    u32 Wanted() const { return wantedQuantities.empty() ? 1 : wantedQuantities[0]; }
};
template <class Message>
static Deal DealOf(const Message & ask) {
    return {ask.service,
            ask.goldGiven,
            ask.goldWanted,
            {ask.given.items, ask.given.count},
            {ask.wanted.items, ask.wanted.count},
            {},
            {}};
}

static const GameItem * FindGood(GamePlayer & player, u32 item, u32 service) {
    const auto good = Of(player).goods.find(item);
    return good == Of(player).goods.end() || good->second.service != service ? nullptr : &good->second.thing;
}
static const GameItem * FindGood(GamePlayer & player, const Deal & deal) {
    return deal.wanted.size() == 1 ? FindGood(player, deal.wanted[0], deal.service) : nullptr;
}

// Who only sees a lighter purse buys it twice.
static void TellGot(GamePlayer & player, const GameItem & thing) {
    constexpr TextId TEXT_GOT{27362}, TEXT_GOT_SOME{27363};
    ChatNoticeMsg tell = {.channel = CHAT_NOTICE};
    GameCopyText(tell.text, TextEncode(thing.quantity > 1 ? TEXT_GOT_SOME : TEXT_GOT,
                                       {{TEXT_CODED1, GameItemName(thing)}, {TEXT_NUM1, thing.quantity}}));
    player.Send(tell);
}

// Pays and hands over, or says why not. 0: it is done. What finds no room is not paid, and he is told so.
static u32 Buy(GamePlayer & player, const GameItem & good, u32 quantity, u64 price) {
    const u32 gold = GameGetInventory(player).gold;
    if (price > gold) return VENDOR_NO_GOLD;
    GameItem bought = good;
    const bool isStack = GameItemFlags(good.def) & ITEM_STACKABLE;
    bought.quantity = isStack ? quantity * good.quantity : 1;
    if (bought.quantity > MAX_ITEM_STACK) return VENDOR_INVENTORY_FULL;
    u32 pieces = 0;
    while (pieces < (isStack ? 1 : quantity) && GameGiveItem(player, bought)) ++pieces;
    if (!pieces) return VENDOR_INVENTORY_FULL;
    const u32 count = isStack ? quantity : pieces;
    GameSetGold(player, gold - static_cast<u32>(price * count / quantity));
    TellGot(player, bought);
    if (count < quantity) GameSendRefusal(player, REFUSED_NO_ROOM);
    return 0;
}

static u32 OnBuy(GamePlayer & player, const Deal & deal) {
    const GameItem * good = FindGood(player, deal);
    if (!good || !deal.Wanted()) return VENDOR_SOLD_OUT;
    const u64 price = u64{CharServiceGetPrice(Of(player).factor, GameItemValue(good->def))} * deal.Wanted();
    return price == deal.goldGiven ? Buy(player, *good, deal.Wanted(), price) : u32{VENDOR_PRICE_CHANGED};
}

// That goes over the counter: out of a bag. What is worn does not, nor a bag that is in use.
static bool IsInBag(const GameItem & thing) { return thing.bag < ITEM_BAGS; }
static const GameItem * FindGiven(GamePlayer & player, const Deal & deal) {
    return deal.given.size() == 1 ? GameFindItem(player, deal.given[0]) : nullptr;
}

static u32 OnSell(GamePlayer & player, const Deal & deal) {
    const GameItem * const thing = FindGiven(player, deal);
    const u32 quantity = thing ? deal.Given(0, thing->quantity) : 0;
    if (!quantity || quantity > thing->quantity) return VENDOR_ITEMS_MISSING;
    // What he wears himself can be sold: he was asked whether he means it.
    const bool isWorn = thing->worn < ITEM_EQUIP_SLOTS && !thing->hero;
    const u32 price = IsInBag(*thing) || isWorn ? GameItemValue(*thing) * quantity : 0;
    if (!price) return VENDOR_NOT_FOR_SALE;
    if (price != deal.goldWanted) return VENDOR_PRICE_CHANGED;
    GameTakeItem(player, thing->id, quantity);
    GameSetGold(player, GameGetInventory(player).gold + price);
    return 0;
}

static u32 MaterialsOf(GamePlayer & player, const Deal & deal, u32 element) {
    u32 count = 0;
    for (const u32 item : deal.given)
        if (const GameItem * thing = GameFindItem(player, item);
            thing && GameItemElement(thing->def) == element)
            count += thing->quantity;
    return count;
}
static void TakeMaterials(GamePlayer & player, const Deal & deal, u32 element, u32 count) {
    for (const u32 item : deal.given) {
        const GameItem * thing = GameFindItem(player, item);
        if (!count || !thing || GameItemElement(thing->def) != element) continue;
        const u32 taken = std::min(count, thing->quantity);
        GameTakeItem(player, item, taken);
        count -= taken;
    }
}
// Of those in his bags, one that the next piece uses up: its place is free then.
static const GameItem * FindLastMaterial(GamePlayer & player, const Deal & deal,
                                         const ConstFormula & formula) {
    for (const ConstFormulaPart & part : formula.parts) {
        u32 needed = part.count;
        for (const u32 item : deal.given) {
            const GameItem * const thing = GameFindItem(player, item);
            if (!needed || !thing || GameItemElement(thing->def) != part.element) continue;
            if (thing->quantity <= needed && ItemCliBagSlotIsCarried(thing->bag)) return thing;
            needed -= std::min(needed, thing->quantity);
        }
    }
    return nullptr;
}
static u32 OnCraft(GamePlayer & player, const Deal & deal) {
    const GameItem * const good = FindGood(player, deal);
    const u32 quantity = deal.Wanted(), gold = GameGetInventory(player).gold;
    if (!good || !quantity) return VENDOR_SOLD_OUT;
    if (quantity > 1 && GameItemFlags(good->def) & ITEM_CRAFTED_SINGLY) return VENDOR_ITEMS_MISSING;
    const ConstFormula & formula = ConstItemGetFormula(GameItemFormula(good->def));
    for (const ConstFormulaPart & part : formula.parts)
        if (MaterialsOf(player, deal, part.element) < part.count * quantity) return VENDOR_ITEMS_MISSING;
    if (u64{formula.gold} * quantity > gold) return VENDOR_NO_GOLD;
    if (formula.skillPoints * quantity > GamePointsLeft(player, CHAR_STAT_SKILL_POINTS))
        return VENDOR_NO_POINTS;
    u32 made = 0;
    while (made < quantity && GameHasRoom(player, *good, FindLastMaterial(player, deal, formula))) {
        for (const ConstFormulaPart & part : formula.parts)
            TakeMaterials(player, deal, part.element, part.count);
        GameGiveItem(player, *good);
        ++made;
    }
    if (!made) return VENDOR_INVENTORY_FULL;
    GameSetGold(player, gold - formula.gold * made);
    if (formula.skillPoints) GameSpendPoints(player, CHAR_STAT_SKILL_POINTS, formula.skillPoints * made);
    TellGot(player, *good);
    if (made < quantity) GameSendRefusal(player, REFUSED_NO_ROOM);
    return 0;
}

static u32 OnCollect(GamePlayer & player, const Deal & deal) {
    const GameItem * const good = FindGood(player, deal);
    if (!good || !Of(player).goods.contains(Of(player).trophy)) return VENDOR_SOLD_OUT;
    const GameItem trophy = Of(player).goods[Of(player).trophy].thing, *leaves = nullptr;
    u32 count = 0;
    for (usize i = 0; i < deal.given.size(); ++i) {
        const GameItem * const thing = GameFindItem(player, deal.given[i]);
        const u32 given = thing ? deal.Given(i, thing->quantity) : 0;
        if (!thing || thing->def != trophy.def || given > thing->quantity) return VENDOR_ITEMS_MISSING;
        if (given == thing->quantity && ItemCliBagSlotIsCarried(thing->bag)) leaves = thing;
        count += given;
    }
    if (count != trophy.quantity) return VENDOR_ITEMS_MISSING;
    if (!GameHasRoom(player, *good, leaves)) return VENDOR_INVENTORY_FULL;
    for (usize i = 0; i < deal.given.size(); ++i)
        if (const GameItem * const thing = GameFindItem(player, deal.given[i]))
            GameTakeItem(player, deal.given[i], deal.Given(i, thing->quantity));
    GameGiveItem(player, *good);
    TellGot(player, *good);
    return 0;
}

static u32 OnCustomize(GamePlayer & player, const Deal & deal) {
    GameItem * thing = deal.given.size() == 1 ? GameFindItem(player, deal.given[0]) : nullptr;
    const u32 gold = GameGetInventory(player).gold;
    if (!thing || GameIsCustomizedFor(player, *thing) || !(GameItemFlags(thing->def) & ITEM_IS_WEAPON))
        return VENDOR_NOT_FOR_SALE;
    if (gold < CUSTOMIZING) return VENDOR_NO_GOLD;
    thing->owner = GameGetOwnerMark(player);
    GameOnItemChanged(player, *thing);
    GameSetGold(player, gold - CUSTOMIZING);
    return 0;
}

// --- traders: each deal moves the price

static f32 & RiseOf(GamePlayer & player, u32 def) {
    return player.instance->states.Get<Market>().rise.try_emplace(def, 1.0f).first->second;
}
static u32 QuoteOf(GamePlayer & player, u32 def, bool isBought) {
    constexpr f32 MARGIN = 0.6f;
    const f32 worth = static_cast<f32>(GameItemValue(def) * Of(player).lot);  // to a merchant: never for less
    const f32 price = RiseOf(player, def) * 2 * worth;
    return static_cast<u32>(isBought ? std::max(price, worth) : MARGIN * price) + 1;
}

static void OnAskQuote(GamePlayer & player, const ServiceQuoteRequest & ask) {
    if (!GameVendorOffers(player, ask.service)) return GameVendorRefuse(player, ask.service, VENDOR_TOO_FAR);
    const bool isBought = ask.service == SERVICE_TRADE_BUY;
    ServiceGoodsMsg list = {.service = ask.service};
    for (const u32 item : std::span(isBought ? ask.wanted.items : ask.given.items,
                                    isBought ? ask.wanted.count : ask.given.count)) {
        const GameItem * const thing =
            isBought ? FindGood(player, item, ask.service) : GameFindItem(player, item);
        const auto isOfHis = [&](const auto & good) {  // traders buy only what they deal in
            const u32 his = good.second.thing.def;
            return good.second.service == SERVICE_TRADE_BUY &&
                   GameItemType(his) == GameItemType(thing->def) &&
                   !((GameItemFlags(his) ^ GameItemFlags(thing->def)) & ITEM_IS_COMMON_MATERIAL);
        };
        if (!thing || (!isBought && std::ranges::none_of(Of(player).goods, isOfHis))) continue;
        const u32 price = QuoteOf(player, thing->def, isBought);
        if (!ask.isForList) {
            Of(player).quoted = item;
            Of(player).quote = price;
            return player.Send(ServiceQuoteMsg{.item = item, .price = price});
        }
        list.items.items[list.items.count++] = item;
        list.prices.items[list.prices.count++] = price;
    }
    if (ask.isForList) return player.Send(list);
    GameVendorRefuse(player, ask.service, VENDOR_SOLD_OUT);
}
static void OnCancelQuote(GamePlayer & player, const ServiceCancelQuote &) { Of(player).quoted = 0; }

static u32 OnTradeBuy(GamePlayer & player, const Deal & deal) {
    const GameItem * good = FindGood(player, deal);
    if (!good || good->id != std::exchange(Of(player).quoted, 0)) return VENDOR_PRICE_CHANGED;
    const GameItem bought = *good;
    if (const u32 error = Buy(player, bought, Of(player).lot, Of(player).quote)) return error;
    RiseOf(player, bought.def) *= 1.05f;
    return 0;
}
static u32 OnTradeSell(GamePlayer & player, const Deal & deal) {
    const GameItem * const thing = FindGiven(player, deal);
    if (!thing || !IsInBag(*thing) || thing->id != std::exchange(Of(player).quoted, 0))
        return VENDOR_PRICE_CHANGED;
    if (thing->quantity < Of(player).lot) return VENDOR_ITEMS_MISSING;
    RiseOf(player, thing->def) *= 0.95f;
    GameTakeItem(player, thing->id, Of(player).lot);
    GameSetGold(player, GameGetInventory(player).gold + Of(player).quote);
    return 0;
}

void GameVendorTrade(GamePlayer & player, TraderKind kind, u32 lot, std::initializer_list<GameItem> things) {
    Of(player).lot = lot;
    ServiceGoodsMsg goods = {.service = SERVICE_TRADE_BUY};
    for (const GameItem & thing : things) {
        goods.items.items[goods.items.count++] = GameVendorGood(player, thing, SERVICE_TRADE_BUY);
        goods.prices.items[goods.prices.count++] = QuoteOf(player, thing.def, true);
    }
    GameVendorOffer(player, {.service = SERVICE_TRADE_BUY, .trader = kind, .lotSize = lot});
    player.Send(goods);
    GameVendorOffer(player, {.service = SERVICE_TRADE_SELL, .trader = kind, .lotSize = lot});
}

static void Trade(GamePlayer & player, const Deal & deal) {
    static constexpr struct {
        CharService service;
        u32 (*proc)(GamePlayer & player, const Deal & deal);
    } DEALS[] = {{SERVICE_BUY, OnBuy},
                 {SERVICE_SELL, OnSell},
                 {SERVICE_CRAFT, OnCraft},
                 {SERVICE_COLLECT, OnCollect},
                 {SERVICE_CUSTOMIZE, OnCustomize},
                 {SERVICE_TRADE_BUY, OnTradeBuy},
                 {SERVICE_TRADE_SELL, OnTradeSell}};
    if (!GameVendorOffers(player, deal.service))
        return GameVendorRefuse(player, deal.service, VENDOR_TOO_FAR);
    if (std::set(deal.given.begin(), deal.given.end()).size() != deal.given.size())  // each pays once
        return GameVendorRefuse(player, deal.service, VENDOR_ITEMS_MISSING);
    for (const auto & each : DEALS) {
        if (each.service != deal.service) continue;
        const u32 error = each.proc(player, deal);
        error ? GameVendorRefuse(player, deal.service, error) : GameVendorDone(player, deal.service);
    }
}
static void OnTransact(GamePlayer & player, const ServiceTransact & ask) {
    Deal deal = DealOf(ask);
    deal.givenQuantities = {ask.givenQuantities.items, ask.givenQuantities.count};
    deal.wantedQuantities = {ask.wantedQuantities.items, ask.wantedQuantities.count};
    if (deal.service == SERVICE_CRAFT) deal.givenQuantities = {};  // materials go by the formula
    Trade(player, deal);
}
static void OnTransactWhole(GamePlayer & player, const ServiceTransactStacks & ask) {
    Trade(player, DealOf(ask));
}

// --- who stands where

static ServiceOfferMsg Goods(GamePlayer & player, CharService service,
                             std::initializer_list<GameItem> things) {
    ServiceOfferMsg offer = {.service = service, .priceFactor = Of(player).factor, .lotSize = 1};
    for (const GameItem & thing : things)
        offer.items.items[offer.items.count++] = GameVendorGood(player, thing, service);
    return offer;
}

static void TalkToMerchant(GamePlayer & player) {
    GameVendorOffer(player, Goods(player, SERVICE_BUY,
                                  {{.def = GAME_ITEM_BREAD},
                                   {.def = GAME_ITEM_DRAUGHT},
                                   {.def = GAME_ITEM_BAG},
                                   {.def = GAME_ITEM_SALVAGE_KIT},
                                   {.def = GAME_ITEM_KEY},
                                   {.def = GAME_ITEM_BOW},
                                   {.def = GAME_ITEM_SHIELD},
                                   {.def = GAME_ITEM_HOOD}}));
    GameVendorOffer(player, {.service = SERVICE_SELL, .lotSize = 1});
}

static void TalkToSmith(GamePlayer & player) {
    GameVendorOffer(player, Goods(player, SERVICE_CRAFT,
                                  {{.def = GAME_ITEM_SWORD},
                                   {.def = GAME_ITEM_HAMMER},
                                   {.def = GAME_ITEM_PLATE},
                                   {.def = GAME_ITEM_PLATE_HELM},
                                   {.def = GAME_ITEM_GAUNTLETS},
                                   {.def = GAME_ITEM_GREAVES},
                                   {.def = GAME_ITEM_PLATE_BOOTS},
                                   {.def = GAME_ITEM_STEEL_SWORD},
                                   {.def = GAME_ITEM_NINE_LANTERNS}}));
    GameVendorOffer(player, {.service = SERVICE_CUSTOMIZE, .price = CUSTOMIZING, .lotSize = 1});
    GameVendorTrade(player, TRADER_RARE_MATERIALS, 1, {{.def = GAME_ITEM_AMBER}});
}

static void TalkToCollector(GamePlayer & player) {
    ServiceOfferMsg offer = Goods(player, SERVICE_COLLECT,
                                  {{.def = GAME_ITEM_DAGGERS},
                                   {.def = GAME_ITEM_STAFF},
                                   {.def = GAME_ITEM_HAT},
                                   {.def = GAME_ITEM_SCYTHE},
                                   {.def = GAME_ITEM_SPEAR},
                                   {.def = GAME_ITEM_WAND}});
    offer.trophyItem = Of(player).trophy = GameVendorGood(player, {.def = GAME_ITEM_KEY, .quantity = 6});
    GameCopyText(
        offer.text,
        TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Keys! Every key opens a story. Bring me some that nobody "
                                            u"needs any more, and choose from my shelf."}}));
    GameVendorOffer(player, offer);
    GameVendorTrade(
        player, TRADER_KIND_14, 1,
        {{.def = GAME_ITEM_BOTTLED_SHIP}, {.def = GAME_ITEM_WHALE_TOOTH}, {.def = GAME_ITEM_MUSIC_BOX}});
}

static void TalkToDyer(GamePlayer & player) {
    GameVendorTrade(player, TRADER_DYES, 1,
                    {{.def = GAME_ITEM_DYE, .color = 2},
                     {.def = GAME_ITEM_DYE, .color = 3},
                     {.def = GAME_ITEM_DYE, .color = 4},
                     {.def = GAME_ITEM_DYE, .color = 5},
                     {.def = GAME_ITEM_DYE, .color = 6},
                     {.def = GAME_ITEM_DYE, .color = 7},
                     {.def = GAME_ITEM_DYE, .color = 8},
                     {.def = GAME_ITEM_DYE, .color = 9}});
}
static void TalkToPorter(GamePlayer & player) {
    GameVendorTrade(player, TRADER_MATERIALS, 10,
                    {{.def = GAME_ITEM_IRON},
                     {.def = GAME_ITEM_CLOTH},
                     {.def = GAME_ITEM_PLANK},
                     {.def = GAME_ITEM_STEEL},
                     {.def = GAME_ITEM_GLASS},
                     {.def = GAME_ITEM_CANDLE}});
}

static void TalkToRuneTrader(GamePlayer & player) {
    GameVendorTrade(player, TRADER_RUNES, 1,
                    {{.def = GAME_ITEM_LINING},
                     {.def = GAME_ITEM_RUNE_HEARTH},
                     {.def = GAME_ITEM_RUNE_WICK},
                     {.def = GAME_ITEM_RUNE_SHIELD},
                     {.def = GAME_ITEM_RUNE_ASH},
                     {.def = GAME_ITEM_POMMEL}});
}

static constexpr GameMerchant MERCHANTS[] = {
    {PLACE_STALL_FRUIT, CLASS_TOWNSWOMAN, u"Marta Quillon", u"Merchant", TalkToMerchant},
    {PLACE_SMITHY, CLASS_TOWNSMAN, u"Orrin Slate", u"Smith", TalkToSmith},
    {PLACE_COLLECTOR, CLASS_TOWNSMAN, u"Tibbet Crow", u"Collector", TalkToCollector},
    {PLACE_DYE_TRADER, CLASS_TOWNSWOMAN, u"Ysolt Madder", u"Dyer", TalkToDyer},
    {PLACE_STALL_IRON, CLASS_TOWNSMAN, u"Bolo Varrick", u"Materials", TalkToPorter},
    {PLACE_GUILD_HOUSE, CLASS_TOWNSWOMAN, u"Hesper Marl", u"Runes", TalkToRuneTrader}};

void GameVendorHire(GameInstance & hall, u32 service) {
    // The hall's long house stands where the town's dyer would be.
    static constexpr struct {
        u32 service, merchant;
        TownPlaceId place;
    } HIRED[] = {{1, 0, PLACE_STALL_FRUIT},
                 {4, 1, PLACE_SMITHY},
                 {5, 3, PLACE_TAILOR},
                 {6, 5, PLACE_GUILD_HOUSE},
                 {8, 4, PLACE_STALL_IRON}};
    for (const auto & row : HIRED) {
        if (row.service != service) continue;
        GameMerchant hired = MERCHANTS[row.merchant];
        hired.place = row.place;
        GameVendorAdd(hall, hired);
    }
}

static void OnInstance(GameInstance & instance) {
    const u32 map = instance.place.map;
    if (GameIsTown(map))
        for (const GameMerchant & merchant : MERCHANTS) GameVendorAdd(instance, merchant);
    else if (GameIsOutpost(map) && GameGetMap(map).file == MAP_TARN)  // it has the fruit stall alone
        GameVendorAdd(instance, MERCHANTS[0]);
    if (map != GAME_HALL_MAP) return;
    const auto & hired = GetPeerGame()->states.Get<GameGuilds>().hired;
    const auto own = hired.find(instance.place.district);
    for (u32 service = 0; service < GUILD_SERVICES && own != hired.end(); ++service)
        if (own->second >> service & 1) GameVendorHire(instance, service);
}

static void DoMerchant(GamePlayer & player, const std::string & number) {
    const u32 merchant = static_cast<u32>(std::atoi(number.c_str()));
    if (merchant < ArrayLength(MERCHANTS)) GameVendorCall(player, MERCHANTS[merchant]);
}

static const GameHandler HANDLERS[] = {GameHandles<OnTransact>(), GameHandles<OnTransactWhole>(),
                                       GameHandles<OnAskQuote>(), GameHandles<OnCancelQuote>()};
static const GameCommand COMMANDS[] = {{"merchant", "NUMBER: opens a merchant's window, 0 to 5", DoMerchant}};
const PeerTopic PEER_CHCLIVENDOR = {.handlers = HANDLERS, .commands = COMMANDS, .onInstance = OnInstance};
