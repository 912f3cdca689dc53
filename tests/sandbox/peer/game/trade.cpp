// Trades between two players.
#include "qv/state/msg/trdcli.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "testlib/logcapture.h"
#include "tests/sandbox/peer/testpartymember.h"
#include "tests/sandbox/peer/testplayer.h"

TEST(ServerTrade, LeavingCancelsTrade) {
    constexpr u32 GOLD = 100;
    PeerGame game;
    TestPlayer stayingPlayer(game, u"Maren Tal", 5);
    auto leavingPlayer = std::make_unique<TestPlayer>(game, u"Oda Fen", 5);
    const u32 initialGold = GameGetInventory(stayingPlayer.player).gold;
    stayingPlayer.Send(TradeRequest{.agent = leavingPlayer->player.agentId});
    for (TestPlayer * trader : {&stayingPlayer, leavingPlayer.get()}) trader->Send(TradeSubmit{.gold = GOLD});
    PassTime(game, 5000);
    for (TestPlayer * trader : {&stayingPlayer, leavingPlayer.get()}) trader->Send(TradeAccept{});
    leavingPlayer.reset();
    PassTime(game, 1000);
    EXPECT_EQ(GameGetInventory(stayingPlayer.player).gold, initialGold);
}

static GameItem & GiveItem(TestPlayer & client, const GameItem & item) {
    return *GameGiveItem(client.player, item);
}

static u32 CountItems(TestPlayer & client, u32 def) {  // in bags, equipped and stored
    u32 count = 0;
    GameInventory & inventory = GameGetInventory(client.player);
    for (const auto * items : {&inventory.items, &inventory.storage->items})
        for (const GameItem & item : *items) count += item.def == def ? item.quantity : 0;
    return count;
}

// Changes of a submitted item cancel its acceptance.
TEST(ServerTrade, ChangedOfferNeedsNewAcceptance) {
    PeerGame game;
    TestPlayer seller(game, u"Maren Tal", 5), buyer(game, u"Oda Fen", 5);
    const u32 swordId = GiveItem(seller, {.def = GAME_ITEM_SWORD, .upgradeDef = GAME_ITEM_POMMEL}).id;
    const auto accept = [&](TestPlayer & client) { client.Send(TradeAccept{}), PassTime(game, 1500); };
    const auto hasSword = [&] { return GameGetInventory(seller.player).Find(swordId) != nullptr; };
    const auto changeUpgrade = [&](u32 upgrade) {
        GameItem & item = *GameFindItem(seller.player, swordId);
        item.upgradeDef = upgrade;
        GameOnItemChanged(seller.player, item);
    };
    seller.Send(TradeRequest{.agent = buyer.player.agentId});
    seller.Send(TradeAddItem{.item = swordId, .quantity = 1});
    seller.Send(TradeSubmit{});
    buyer.Send(TradeSubmit{.gold = 100});
    PassTime(game, 1500);
    accept(buyer);
    changeUpgrade(GAME_ITEM_NONE);
    accept(seller);
    EXPECT_TRUE(hasSword()) << "the buyer accepted another item";
    buyer.Send(TradeAccept{});
    changeUpgrade(GAME_ITEM_POMMEL);  // after the second acceptance, before the exchange
    PassTime(game, 1500);
    EXPECT_TRUE(hasSword()) << "trade is cancelled";
}

TEST(ServerTrade, AcceptedOfferCannotChange) {
    constexpr u32 OFFER_DELAY_MS = 2500, BEFORE_CHANGE_MS = 700, LONG_MS = 1600;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    PassTime(game, 100);
    client.Say(u"/trade");
    PassTime(game, OFFER_DELAY_MS);
    const auto withdrawals = CollectMessages<TradeOfferWithdrawnMsg>(game, client, [&] {
        client.Send(TradeSubmit{});
        PassTime(game, BEFORE_CHANGE_MS);
        client.Send(TradeAccept{});
        PassTime(game, LONG_MS);
    });
    EXPECT_TRUE(withdrawals.empty());
    EXPECT_GT(GameGetInventory(client.player).gold, 1250u) << "already completed";
}

TEST(ServerTrade, TradeCountsFreedSlots) {
    PeerGame game;
    TestPlayer first(game, u"Maren Tal", 5), other(game, u"Oda Fen", 5);
    for (TestPlayer * client : {&first, &other})
        while (GameGiveItem(client->player, {.def = GAME_ITEM_BOW})) {
        }
    const u32 hammerCount = CountItems(first, GAME_ITEM_HAMMER);
    first.Send(TradeRequest{.agent = other.player.agentId});
    for (TestPlayer * client : {&first, &other}) {
        const auto & items = GameGetInventory(client->player).items;
        const u32 def = client == &first ? GAME_ITEM_BOW : GAME_ITEM_HAMMER;
        const auto item = std::ranges::find_if(
            items, [=](const GameItem & item) { return item.def == def && item.bag < BAG_MATERIALS; });
        client->Send(TradeAddItem{.item = item->id, .quantity = 1});
        client->Send(TradeSubmit{});
    }
    PassTime(game, 1500);
    for (TestPlayer * client : {&first, &other}) client->Send(TradeAccept{});
    PassTime(game, 1500);
    EXPECT_EQ(CountItems(first, GAME_ITEM_HAMMER), hammerCount + 1);

    // The bags are full, but the items fit onto stacks.
    const auto getBreadId = [](TestPlayer & client) {
        const auto & items = GameGetInventory(client.player).items;
        return std::ranges::find(items, u32{GAME_ITEM_BREAD}, &GameItem::def)->id;
    };
    const u32 breadCount = CountItems(other, GAME_ITEM_BREAD);
    first.Send(TradeRequest{.agent = other.player.agentId});
    first.Send(TradeAddItem{.item = getBreadId(first), .quantity = 1});
    for (TestPlayer * client : {&first, &other}) client->Send(TradeSubmit{});
    PassTime(game, 1500);
    for (TestPlayer * client : {&first, &other}) client->Send(TradeAccept{});
    PassTime(game, 1500);
    EXPECT_EQ(CountItems(other, GAME_ITEM_BREAD), breadCount + 1);
}
