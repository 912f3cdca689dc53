// Trades between players. Bots trade, too: they make an offer, change it once, and accept any offer.
#include "qv/state/msg/trdcli.h"
#include "sandbox/peer/game/chat/gamefriends.h"
#include "sandbox/peer/game/gamerefusal.h"
#include "sandbox/peer/game/item/gameitems.h"
#include <algorithm>

namespace {

constexpr u32 BOT_DELAY_MS = 1500, BOT_CHANGE_DELAY_MS = 2000, BOT_ACCEPT_DELAY_MS = 1000;

struct TradeSide {
    static constexpr Topic TOPIC = TOPIC_TRDCLI;

    GamePlayer * partner = nullptr;
    std::vector<TradeItem> offeredItems;
    u32 offeredGold = 0;
    bool isSubmitted = false;
    u32 submittedMs = 0;
    bool isAccepted = false;
    bool hasChangedOffer = false;  // since it was submitted first
};
TradeSide & GetTradeSide(GamePlayer & player) { return player.states.Get<TradeSide>(); }

void EndTrade(GamePlayer & player) {  // and notifies the partner
    if (GamePlayer * partner = std::exchange(GetTradeSide(player), {}).partner) {
        GetTradeSide(*partner) = {};
        partner->Send(TradeEndedMsg{});
    }
}

// --- completion

bool OwnsOfferedItems(GamePlayer & player) {
    return GetTradeSide(player).offeredGold <= GameGetInventory(player).gold &&
           std::ranges::all_of(GetTradeSide(player).offeredItems, [&](const TradeItem & offered) {
               const GameItem * const item = GameFindItem(player, offered.item);
               return item && item->quantity >= offered.quantity && item->bag < BAG_MATERIALS;
           });
}
bool HasBagSpaceForTrade(GamePlayer & player) {  // after the player's own items have left the bags
    GameInventory inventory = GameGetInventory(player);
    GamePlayer & partner = *GetTradeSide(player).partner;
    for (const TradeItem & given : GetTradeSide(player).offeredItems) {
        const auto item = std::ranges::find(inventory.items, given.item, &GameItem::id);
        if (item->quantity == given.quantity)
            inventory.items.erase(item);
        else
            item->quantity -= given.quantity;
    }
    for (const TradeItem & received : GetTradeSide(partner).offeredItems) {
        GameItem item = *GameFindItem(partner, received.item);
        item.quantity = received.quantity;
        if (GameItem * stack = GameFindStackWithSpace(inventory.items, item)) {
            stack->quantity += item.quantity;
            continue;
        }
        item.bag = GameFindBagWithSpace(inventory, item);
        if (item.bag == GAME_NO_BAG) return false;
        item.slot = inventory.FindFreeSlot(item.bag);
        inventory.items.push_back(item);
    }
    return true;
}

void CancelTrade(GamePlayer & player) {
    player.Send(TradeEndedMsg{});
    EndTrade(player);
}

bool CheckSpaceAndGold(GamePlayer & player) {  // informs both players if not
    constexpr u32 MAX_GOLD = 100000;
    GamePlayer & other = *GetTradeSide(player).partner;
    if (!OwnsOfferedItems(player) || !OwnsOfferedItems(other))
        return true;  // an offered item is missing: CompleteTrade cancels the trade
    const u32 oldGold = GameGetInventory(player).gold,
              newGold = oldGold - GetTradeSide(player).offeredGold + GetTradeSide(other).offeredGold;
    const bool hasSpace = HasBagSpaceForTrade(player);
    if (hasSpace && newGold <= std::max(MAX_GOLD, oldGold)) return true;
    GameSendRefusal(player, hasSpace ? REFUSED_GOLD_LIMIT : REFUSED_BAGS_FULL);
    GameSendRefusal(other, hasSpace ? REFUSED_PARTNER_GOLD_LIMIT : REFUSED_PARTNER_BAGS_FULL);
    return false;
}

void CompleteTrade(GamePlayer & firstPlayer, GamePlayer & secondPlayer) {
    GamePlayer * players[] = {&firstPlayer, &secondPlayer};
    if (!OwnsOfferedItems(firstPlayer) || !OwnsOfferedItems(secondPlayer) ||
        !CheckSpaceAndGold(firstPlayer) || !CheckSpaceAndGold(secondPlayer))
        return CancelTrade(firstPlayer);
    for (GamePlayer * player : players) player->Send(TradeDoneMsg{});
    const TradeSide tradeSides[] = {std::exchange(GetTradeSide(firstPlayer), {}),
                                    std::exchange(GetTradeSide(secondPlayer), {})};
    std::vector<GameItem> exchangedItems[2];
    for (u32 i = 0; i < 2; ++i)
        for (const TradeItem & offered : tradeSides[i].offeredItems) {
            GameItem item = *GameFindItem(*players[i], offered.item);
            item.quantity = offered.quantity;
            item.bag = GAME_NO_BAG;
            exchangedItems[i].push_back(item);
            GameRemoveItem(*players[i], offered.item, offered.quantity);
        }
    for (u32 i = 0; i < 2; ++i) {
        for (const GameItem & item : exchangedItems[i]) GameGiveItem(*players[1 - i], item);
        GameSetGold(*players[i], GameGetInventory(*players[i]).gold - tradeSides[i].offeredGold +
                                     tradeSides[1 - i].offeredGold);
    }
}

// --- bots

void SubmitOffer(GamePlayer & player);

// Calls `action` after a delay, if the bot is still in the same trade then.
void RunLaterIfStillTrading(GamePlayer & bot, u32 delayMs, void (*action)(GamePlayer & bot)) {
    GamePlayer * const botPointer = &bot;
    GamePlayer * const partner = GetTradeSide(bot).partner;
    GameRunAfter(*bot.instance, delayMs, [=, instance = bot.instance] {
        const bool isStillInInstance = std::ranges::count(instance->players, botPointer) != 0;
        if (isStillInInstance && partner && GetTradeSide(*botPointer).partner == partner) action(*botPointer);
    });
}

void OfferAsBot(GamePlayer & bot) {
    constexpr u32 BREAD_COUNT = 3, GOLD = 25;
    TradeSide & side = GetTradeSide(bot);
    for (const GameItem & item : GameGetInventory(bot).items)
        if (side.offeredItems.empty() && item.def == GAME_ITEM_BREAD && item.quantity >= BREAD_COUNT)
            side.offeredItems = {{item.id, BREAD_COUNT}};
    side.offeredGold = std::min(GOLD, GameGetInventory(bot).gold);
    SubmitOffer(bot);
}
void ChangeOfferAsBot(GamePlayer & bot) {
    TradeSide & side = GetTradeSide(bot);
    if (side.isAccepted && GetTradeSide(*side.partner).isAccepted) return;
    side.hasChangedOffer = true;
    side.isSubmitted = side.isAccepted = GetTradeSide(*side.partner).isAccepted = false;
    side.partner->Send(TradeOfferWithdrawnMsg{});
    for (const GameItem & item : GameGetInventory(bot).items)
        if (side.offeredItems.size() < 2 && item.def == GAME_ITEM_DYE && item.bag < BAG_MATERIALS)
            side.offeredItems.push_back({item.id, 1});
    side.partner->Send(TradeItemCountMsg{.count = static_cast<u32>(side.offeredItems.size())});
    RunLaterIfStillTrading(bot, BOT_DELAY_MS, SubmitOffer);
}

// --- steps for players and bots

void SubmitOffer(GamePlayer & player) {
    TradeSide & side = GetTradeSide(player);
    TradeOfferMsg msg = {.gold = side.offeredGold};
    for (const TradeItem & offered : side.offeredItems) {
        GameItem item = *GameFindItem(player, offered.item);
        item.quantity = offered.quantity;  // reveal only the offered quantity
        // An item that is customised for another character gets the partner's mark, so that the partner's client
        // warns about it.
        item.customerMark = item.customerMark && !GameIsCustomizedFor(*side.partner, item)
                                ? GameGetCustomerMark(*side.partner)
                                : 0;
        GameSendItem(*side.partner, item);
        msg.items.items[msg.items.count++] = offered;
    }
    side.isSubmitted = true;
    side.submittedMs = GameGetWorld(*player.instance).nowMs;
    side.partner->Send(msg);
}

void AcceptOffer(GamePlayer & player) {
    constexpr u32 COMPLETION_DELAY_MS = 500;
    if (std::exchange(GetTradeSide(player).isAccepted, true)) return;
    GamePlayer & partner = *GetTradeSide(player).partner;
    if (!GetTradeSide(partner).isAccepted)
        return GameSendSystemText(partner, player.character->name +
                                               u" accepted the trade. Click \"Accept\" to complete it.");
    for (GamePlayer * receiver : {&player, &partner}) receiver->Send(TradeLockedMsg{});
    RunLaterIfStillTrading(player, COMPLETION_DELAY_MS,
                           [](GamePlayer & self) { CompleteTrade(self, *GetTradeSide(self).partner); });
}

// --- requests

template <class Action>  // action: returns whether it was possible
void TryActionAndReply(GamePlayer & player, Action action) {
    const TradeSide & side = GetTradeSide(player);
    const bool isLocked = side.partner && side.isAccepted && GetTradeSide(*side.partner).isAccepted;
    const bool isDone = !player.simulatedError && side.partner && !isLocked && action(GetTradeSide(player));
    player.Send(TradeRequestResultMsg{.isAccepted = isDone});
}

void OnTradeRequest(GamePlayer & player, const TradeRequest & request) {
    const GameAgent * agent = player.instance ? GameFindAgent(*player.instance, request.agent) : nullptr;
    GamePlayer * other = agent ? agent->player : nullptr;
    if (!other || other == &player || GetTradeSide(player).partner) return;
    // Clients suppress trades with ignored players, who would wait forever.
    if (GetTradeSide(*other).partner || GameIsIgnored(*other, player))
        return GameSendRefusal(player, REFUSED_TRADING);
    GetTradeSide(player).partner = other;
    GetTradeSide(*other).partner = &player;
    other->Send(TradeStartedMsg{.isInvited = 1, .player = player.id});
    player.Send(TradeStartedMsg{.player = other->id});
    if (other->isBot) RunLaterIfStillTrading(*other, BOT_DELAY_MS, OfferAsBot);
}

void OnCancelTrade(GamePlayer & player, const TradeCancel &) {
    TryActionAndReply(player, [&](TradeSide &) {
        EndTrade(player);
        return true;
    });
}

void OnAddItem(GamePlayer & player, const TradeAddItem & request) {
    TryActionAndReply(player, [&](TradeSide & side) {
        const GameItem * const item = GameFindItem(player, request.item);
        const auto isSame = [&](const TradeItem & offered) { return offered.item == request.item; };
        if (!item || GameIsBound(*item) || item->bag >= BAG_MATERIALS || !request.quantity ||
            request.quantity > item->quantity || side.isSubmitted ||
            side.offeredItems.size() == TRADE_ITEMS || std::ranges::any_of(side.offeredItems, isSame))
            return false;
        side.offeredItems.push_back({request.item, request.quantity});
        side.partner->Send(TradeItemCountMsg{.count = static_cast<u32>(side.offeredItems.size())});
        return true;
    });
}
void OnRemoveItem(GamePlayer & player, const TradeRemoveItem & request) {
    TryActionAndReply(player, [&](TradeSide & side) {
        const auto isSame = [&](const TradeItem & offered) { return offered.item == request.item; };
        if (side.isSubmitted || !std::erase_if(side.offeredItems, isSame)) return false;
        side.partner->Send(TradeItemCountMsg{.count = static_cast<u32>(side.offeredItems.size())});
        return true;
    });
}

void OnSubmitOffer(GamePlayer & player, const TradeSubmit & request) {
    TryActionAndReply(player, [&](TradeSide & side) {
        if (side.isSubmitted || request.gold > GameGetInventory(player).gold) return false;
        side.offeredGold = request.gold;
        if (!OwnsOfferedItems(player)) return false;
        SubmitOffer(player);
        GamePlayer & partner = *side.partner;
        if (partner.isBot && !GetTradeSide(partner).hasChangedOffer)
            RunLaterIfStillTrading(partner, BOT_CHANGE_DELAY_MS, ChangeOfferAsBot);
        return true;
    });
}

bool WithdrawOffer(TradeSide & side) {
    side.isAccepted = GetTradeSide(*side.partner).isAccepted = false;
    if (!std::exchange(side.isSubmitted, false)) return true;  // the server may already have withdrawn it
    side.hasChangedOffer = true;
    side.partner->Send(TradeOfferWithdrawnMsg{});
    return true;
}
void OnChangeOffer(GamePlayer & player, const TradeChangeOffer &) {
    TryActionAndReply(player, WithdrawOffer);
}
void OnCancelAccept(GamePlayer & player, const TradeCancelAccept &) {
    TryActionAndReply(player, WithdrawOffer);
}

void OnAcceptTrade(GamePlayer & player, const TradeAccept &) {
    bool isDone = false;
    TryActionAndReply(player, [&](TradeSide & side) {
        const TradeSide & partnerSide = GetTradeSide(*side.partner);
        const u32 offerAgeMs = GameGetWorld(*player.instance).nowMs - partnerSide.submittedMs;
        // Otherwise the player can make room and accept again.
        return isDone = side.isSubmitted && partnerSide.isSubmitted &&
                        (!partnerSide.hasChangedOffer || offerAgeMs >= TRADE_ACCEPT_DELAY_MS) &&
                        CheckSpaceAndGold(player);
    });
    if (!isDone) return;
    GamePlayer & partner = *GetTradeSide(player).partner;
    AcceptOffer(player);
    if (partner.isBot && GetTradeSide(partner).partner)
        RunLaterIfStillTrading(partner, BOT_ACCEPT_DELAY_MS, AcceptOffer);
}

}  // namespace

// Sends the new state of an offered item to the partner, who must accept it again.
void GameOnOfferChanged(GamePlayer & player, u32 itemId, GameOfferChange change) {
    TradeSide & side = GetTradeSide(player);
    if (!side.isSubmitted || !std::ranges::count(side.offeredItems, itemId, &TradeItem::item)) return;
    const bool isComplete = OwnsOfferedItems(player);
    if (isComplete && change != OFFER_ITEM_CHANGED) return;
    if (side.isAccepted && GetTradeSide(*side.partner).isAccepted) return CancelTrade(player);
    const bool hasAccepted = side.isAccepted;
    WithdrawOffer(side);
    if (!isComplete) return;
    SubmitOffer(player);
    side.isAccepted = hasAccepted;
}

namespace {

// Leaving the instance ends the trade.
void OnLeave(GamePlayer & player) { EndTrade(player); }

const GameHandler HANDLERS[] = {GameHandles<OnTradeRequest>(), GameHandles<OnCancelTrade>(),
                                GameHandles<OnAddItem>(),      GameHandles<OnRemoveItem>(),
                                GameHandles<OnSubmitOffer>(),  GameHandles<OnChangeOffer>(),
                                GameHandles<OnAcceptTrade>(),  GameHandles<OnCancelAccept>()};

// --- commands

void RunTradeCommand(GamePlayer & player, const std::string &) {
    for (GamePlayer * other : player.instance->players) {
        if (!other->isBot || GetTradeSide(*other).partner || GetTradeSide(player).partner) continue;
        GetTradeSide(player).partner = other;
        GetTradeSide(*other).partner = &player;
        player.Send(TradeStartedMsg{.isInvited = 1, .player = other->id});
        RunLaterIfStillTrading(*other, BOT_DELAY_MS, OfferAsBot);
    }
}
const GameCommand COMMANDS[] = {{"trade", "starts a trade with another player", RunTradeCommand}};

}  // namespace

const PeerTopic PEER_TRDCLI = {.handlers = HANDLERS, .commands = COMMANDS, .onLeave = OnLeave};
