// Trades between players. The scripted one trades too: he offers something, changes his mind once, and takes what he gets.
#include "qv/state/msg/trdcli.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gamerefusal.h"
#include <algorithm>

namespace {

struct Deal {  // a side of a trade
    static constexpr Topic TOPIC = TOPIC_TRDCLI;

    GamePlayer * partner = nullptr;
    std::vector<TradeItem> items;
    u32 gold = 0;
    bool isSubmitted = false;
    u32 submittedMs = 0;
    bool isAccepted = false;
    bool hasChanged = false;  // after it was submitted
};
Deal & Of(GamePlayer & player) { return player.states.Get<Deal>(); }

void End(GamePlayer & player) {  // the other one hears of it
    if (GamePlayer * partner = std::exchange(Of(player), {}).partner) {
        Of(*partner) = {};
        partner->Send(TradeEndedMsg{});
    }
}

// --- the exchange

bool HasAll(GamePlayer & player) {
    return Of(player).gold <= GameGetInventory(player).gold &&
           std::ranges::all_of(Of(player).items, [&](const TradeItem & one) {
               const GameItem * const thing = GameFindItem(player, one.item);
               return thing && thing->quantity >= one.quantity && thing->bag < BAG_MATERIALS;
           });
}
bool HasRoom(GamePlayer & player) {  // for what he gets, when his own is gone
    GameInventory has = GameGetInventory(player);
    GamePlayer & partner = *Of(player).partner;
    for (const TradeItem & gives : Of(player).items) {
        const auto thing = std::ranges::find(has.things, gives.item, &GameItem::id);
        if (thing->quantity == gives.quantity)
            has.things.erase(thing);
        else
            thing->quantity -= gives.quantity;
    }
    for (const TradeItem & gets : Of(partner).items) {
        GameItem thing = *GameFindItem(partner, gets.item);
        thing.quantity = gets.quantity;
        if (GameItem * stack = GameFindStack(has.things, thing)) {
            stack->quantity += thing.quantity;
            continue;
        }
        thing.bag = GameFindBag(has, thing);
        if (thing.bag == ITEM_BAGS) return false;
        thing.place = has.FindFreeSlot(thing.bag);
        has.things.push_back(thing);
    }
    return true;
}

void CallOff(GamePlayer & player) {
    player.Send(TradeEndedMsg{});
    End(player);
}

bool CanTake(GamePlayer & player) {  // what he gets; else both hear why not
    constexpr u32 PURSE = 100000;
    GamePlayer & other = *Of(player).partner;
    if (!HasAll(player) || !HasAll(other)) return true;  // what is offered has gone: that ends the trade
    const u32 had = GameGetInventory(player).gold, gold = had - Of(player).gold + Of(other).gold;
    const bool hasRoom = HasRoom(player);
    if (hasRoom && gold <= std::max(PURSE, had)) return true;
    GameSendRefusal(player, hasRoom ? REFUSED_PURSE : REFUSED_NO_ROOM);
    GameSendRefusal(other, hasRoom ? REFUSED_PURSE_THERE : REFUSED_NO_ROOM_THERE);
    return false;
}

void Exchange(GamePlayer & a, GamePlayer & b) {
    GamePlayer * sides[] = {&a, &b};
    if (!HasAll(a) || !HasAll(b) || !CanTake(a) || !CanTake(b)) return CallOff(a);
    for (GamePlayer * side : sides) side->Send(TradeDoneMsg{});
    const Deal deals[] = {std::exchange(Of(a), {}), std::exchange(Of(b), {})};
    std::vector<GameItem> given[2];
    for (u32 i = 0; i < 2; ++i)
        for (const TradeItem & one : deals[i].items) {
            GameItem thing = *GameFindItem(*sides[i], one.item);
            thing.quantity = one.quantity;
            thing.bag = ITEM_BAGS;
            given[i].push_back(thing);
            GameTakeItem(*sides[i], one.item, one.quantity);
        }
    for (u32 i = 0; i < 2; ++i) {
        for (const GameItem & thing : given[i]) GameGiveItem(*sides[1 - i], thing);
        GameSetGold(*sides[i], GameGetInventory(*sides[i]).gold - deals[i].gold + deals[1 - i].gold);
    }
}

// --- the scripted one

void Submit(GamePlayer & player);

// Calls it a little later, if both are still there then, and trade.
void Later(GamePlayer & scripted, u32 ms, void (*what)(GamePlayer & scripted)) {
    GamePlayer *const self = &scripted, *const partner = Of(scripted).partner;
    GameRunAfter(*scripted.instance, ms, [=, here = scripted.instance] {
        const bool isThere = std::ranges::count(here->players, self) != 0;
        if (isThere && partner && Of(*self).partner == partner) what(*self);
    });
}

void Offer(GamePlayer & self) {
    constexpr u32 BREAD = 3, GOLD = 25;
    Deal & deal = Of(self);
    for (const GameItem & thing : GameGetInventory(self).things)
        if (deal.items.empty() && thing.def == GAME_ITEM_BREAD && thing.quantity >= BREAD)
            deal.items = {{thing.id, BREAD}};
    deal.gold = std::min(GOLD, GameGetInventory(self).gold);
    Submit(self);
}
void OfferMore(GamePlayer & self) {
    Deal & deal = Of(self);
    if (deal.isAccepted && Of(*deal.partner).isAccepted) return;
    deal.hasChanged = true;
    deal.isSubmitted = deal.isAccepted = Of(*deal.partner).isAccepted = false;
    deal.partner->Send(TradeOfferWithdrawnMsg{});
    for (const GameItem & thing : GameGetInventory(self).things)
        if (deal.items.size() < 2 && thing.def == GAME_ITEM_DYE && thing.bag < BAG_MATERIALS)
            deal.items.push_back({thing.id, 1});
    deal.partner->Send(TradeItemCountMsg{.count = static_cast<u32>(deal.items.size())});
    Later(self, 1500, Submit);
}

// --- what both do

void Submit(GamePlayer & player) {
    Deal & deal = Of(player);
    TradeOfferMsg tell = {.gold = deal.gold};
    for (const TradeItem & one : deal.items) {
        GameItem thing = *GameFindItem(player, one.item);
        thing.quantity = one.quantity;  // no more of it is the other's business
        // The mark says to him that it is another's: he is asked whether he wants it all the same.
        thing.owner =
            thing.owner && !GameIsCustomizedFor(*deal.partner, thing) ? GameGetOwnerMark(*deal.partner) : 0;
        GameSendItem(*deal.partner, thing);
        tell.items.items[tell.items.count++] = one;
    }
    deal.isSubmitted = true;
    deal.submittedMs = GameGetWorld(*player.instance).nowMs;
    deal.partner->Send(tell);
}

void Accept(GamePlayer & player) {
    if (std::exchange(Of(player).isAccepted, true)) return;
    GamePlayer & partner = *Of(player).partner;
    if (!Of(partner).isAccepted)
        return GameSendSystemText(partner, player.character->name +
                                               u" accepted the trade. Click \"Accept\" to complete it.");
    for (GamePlayer * side : {&player, &partner}) side->Send(TradeLockedMsg{});
    Later(player, 500, [](GamePlayer & self) { Exchange(self, *Of(self).partner); });
}

// --- requests

template <class Act>  // gives whether it was possible
void Try(GamePlayer & player, Act act) {
    const Deal & deal = Of(player);
    const bool isLocked = deal.partner && deal.isAccepted && Of(*deal.partner).isAccepted;
    const bool isDone = !player.refusal && deal.partner && !isLocked && act(Of(player));
    player.Send(TradeRequestResultMsg{.isDone = isDone});
}

void OnAsk(GamePlayer & player, const TradeRequest & ask) {
    const GameAgent * agent = player.instance ? GameFindAgent(*player.instance, ask.agent) : nullptr;
    GamePlayer * other = agent ? agent->player : nullptr;
    if (!other || other == &player || Of(player).partner) return;
    // Whom he ignores, his client does not let him hear: his own wish would wait behind theirs.
    if (Of(*other).partner || GameIsIgnored(*other, player)) return GameSendRefusal(player, REFUSED_TRADES);
    Of(player).partner = other;
    Of(*other).partner = &player;
    other->Send(TradeStartedMsg{.isInvited = 1, .player = player.number});
    player.Send(TradeStartedMsg{.player = other->number});
    if (other->isBot) Later(*other, 1500, Offer);
}

void OnCancel(GamePlayer & player, const TradeCancel &) {
    Try(player, [&](Deal &) {
        End(player);
        return true;
    });
}

void OnAdd(GamePlayer & player, const TradeAddItem & ask) {
    Try(player, [&](Deal & deal) {
        const GameItem * const thing = GameFindItem(player, ask.item);
        const auto isSame = [&](const TradeItem & one) { return one.item == ask.item; };
        if (!thing || GameIsBound(*thing) || thing->bag >= BAG_MATERIALS || !ask.quantity ||
            ask.quantity > thing->quantity || deal.isSubmitted || deal.items.size() == TRADE_ITEMS ||
            std::ranges::any_of(deal.items, isSame))
            return false;
        deal.items.push_back({ask.item, ask.quantity});
        deal.partner->Send(TradeItemCountMsg{.count = static_cast<u32>(deal.items.size())});
        return true;
    });
}
void OnRemove(GamePlayer & player, const TradeRemoveItem & ask) {
    Try(player, [&](Deal & deal) {
        const auto isSame = [&](const TradeItem & one) { return one.item == ask.item; };
        if (deal.isSubmitted || !std::erase_if(deal.items, isSame)) return false;
        deal.partner->Send(TradeItemCountMsg{.count = static_cast<u32>(deal.items.size())});
        return true;
    });
}

void OnSubmit(GamePlayer & player, const TradeSubmit & ask) {
    Try(player, [&](Deal & deal) {
        if (deal.isSubmitted || ask.gold > GameGetInventory(player).gold) return false;
        deal.gold = ask.gold;
        if (!HasAll(player)) return false;
        Submit(player);
        GamePlayer & partner = *deal.partner;
        if (partner.isBot && !Of(partner).hasChanged) Later(partner, 2000, OfferMore);
        return true;
    });
}

// It may have been taken back for him already: then he gets what he asks for, too.
bool TakeBack(Deal & deal) {
    deal.isAccepted = Of(*deal.partner).isAccepted = false;
    if (!std::exchange(deal.isSubmitted, false)) return true;
    deal.hasChanged = true;
    deal.partner->Send(TradeOfferWithdrawnMsg{});
    return true;
}
void OnChange(GamePlayer & player, const TradeChangeOffer &) { Try(player, TakeBack); }
void OnCancelAccept(GamePlayer & player, const TradeCancelAccept &) { Try(player, TakeBack); }

void OnAccept(GamePlayer & player, const TradeAccept &) {
    bool isDone = false;
    Try(player, [&](Deal & deal) {
        const Deal & other = Of(*deal.partner);
        const u32 stands = GameGetWorld(*player.instance).nowMs - other.submittedMs;
        return isDone = deal.isSubmitted && other.isSubmitted &&
                        (!other.hasChanged || stands >= TRADE_ACCEPT_DELAY_MS) &&
                        CanTake(player);  // else he makes room, and accepts then
    });
    if (!isDone) return;
    GamePlayer & partner = *Of(player).partner;
    Accept(player);
    if (partner.isBot && Of(partner).partner) Later(partner, 1000, Accept);
}

}  // namespace

// What the other one accepts is what he sees: he is shown it anew.
void GameOnOfferChanged(GamePlayer & player, u32 item, bool looksOther) {
    Deal & deal = Of(player);
    if (!deal.isSubmitted || !std::ranges::count(deal.items, item, &TradeItem::item)) return;
    const bool isComplete = HasAll(player);
    if (isComplete && !looksOther) return;
    if (deal.isAccepted && Of(*deal.partner).isAccepted) return CallOff(player);
    const bool hasAccepted = deal.isAccepted;
    TakeBack(deal);
    if (!isComplete) return;
    Submit(player);
    deal.isAccepted = hasAccepted;
}

namespace {

// Whoever has nothing more to do here has nothing to give either.
void OnLeave(GamePlayer & player) { End(player); }

const GameHandler HANDLERS[] = {
    GameHandles<OnAsk>(),    GameHandles<OnCancel>(), GameHandles<OnAdd>(),    GameHandles<OnRemove>(),
    GameHandles<OnSubmit>(), GameHandles<OnChange>(), GameHandles<OnAccept>(), GameHandles<OnCancelAccept>()};

// --- commands

void DoTrade(GamePlayer & player, const std::string &) {  // the scripted one asks
    for (GamePlayer * other : player.instance->players) {
        if (!other->isBot || Of(*other).partner || Of(player).partner) continue;
        Of(player).partner = other;
        Of(*other).partner = &player;
        player.Send(TradeStartedMsg{.isInvited = 1, .player = other->number});
        Later(*other, 1500, Offer);
    }
}
const GameCommand COMMANDS[] = {{"trade", "starts a trade with another player", DoTrade}};

}  // namespace

const PeerTopic PEER_TRDCLI = {.handlers = HANDLERS, .commands = COMMANDS, .onLeave = OnLeave};
