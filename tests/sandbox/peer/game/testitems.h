// testitems.h - servers with two characters of one account, whose clients know which items they have been shown.
#pragma once
#include "qv/comm/comm.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/msg/chcliservice.h"
#include "qv/state/msg/chclivendor.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itcliinv.h"
#include "qv/state/msg/itclistorage.h"
#include "qv/state/msg/trdcli.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/server/peeraccount.h"
#include "testlib/test.h"

constexpr u32 TOWN = 5, WILDS = 6;

struct ShownItem {  // an item as the client knows it
    u32 quantity = 1, bag = ITEM_BAGS, slot = 0, equipSlot = ITEM_EQUIP_SLOTS;
    auto operator<=>(const ShownItem &) const = default;
};

class ItemClient {  // one of the two characters
public:
    ItemClient(PeerGame & game, PeerAccount & account, const GameCharacter & savedCharacter, u32 map)
        : character(savedCharacter), m_game(game) {
        player.character = &character;
        player.account = &account;
        player.sendBytes = [this](const std::vector<u8> & wire) { OnWireData(wire); };
        game.Enter(&player, {.map = map});
        game.SendWorld(&player);
    }
    ~ItemClient() { m_game.Leave(&player); }

    template <class Record>
    void Send(const Record & record) {
        PeerMessage message;
        message.id = Record::ID;
        message.record.resize(sizeof(record) / sizeof(u32));
        std::memcpy(message.record.data(), &record, sizeof(record));
        m_game.Receive(&player, message);
    }
    GameInventory & GetInventory() { return GameGetInventory(player); }
    void ExpectShown() {  // except for equipment of heroes, and goods of merchants
        std::map<u32, ShownItem> serverItems;
        for (const auto * list : {&GetInventory().items, &GetInventory().storage->items})
            for (const GameItem & item : *list)
                if (!item.heroId)
                    serverItems[item.id] = {item.quantity, item.bag, item.bag < ITEM_BAGS ? item.slot : 0,
                                            item.equipSlot};
        std::map<u32, ShownItem> clientItems;
        for (const auto & [itemId, shownItem] : m_shown)
            if (serverItems.contains(itemId) || shownItem.bag < ITEM_BAGS ||
                shownItem.equipSlot < ITEM_EQUIP_SLOTS)
                clientItems[itemId] = shownItem;
        ASSERT_EQ(clientItems, serverItems);
        ASSERT_EQ(m_gold, GetInventory().gold);
        ASSERT_EQ(m_storedGold, GetInventory().storage->gold);
    }

    void Say(const char16_t * text) {
        ChatSay say = {};
        GameCopyText(say.text, text);
        Send(say);
    }

    GameCharacter character;
    GamePlayer player;
    std::vector<u32> offeredItemIds;      // latest goods of a merchant,
    std::vector<u32> traderItemIds;       // and of a trader
    u32 quotedPrice = 0;                  // the trader's price
    std::map<u32, ItemMsg> itemMessages;  // the latest message about each item
    u32 refusalCount = 0;                 // number of messages in the middle of the screen
    HeroPoolMsg pool = {};                // the latest entry
    static inline u32 tradeCount = 0;

private:
    template <class Record, class Act>
    static void Handle(const PeerMessage & message, Act act) {
        if (const auto * record = message.As<Record>()) act(*record);
    }
    ShownItem & FindShownItem(u32 itemId) {
        EXPECT_TRUE(m_shown.contains(itemId))
            << "message " << m_lastMessageId << " refers to an unknown item";
        return m_shown[itemId];
    }
    void OnWireData(const std::vector<u8> & wire) {
        static const PeerMessageTable TABLE = [] {
            PeerMessageTable table;
            const auto add = [&]<class... Records>(std::tuple<Records...> *) { (table.Add<Records>(), ...); };
            add(static_cast<
                std::tuple<ItemMsg, ItemQuantityMsg, ItemRemovedMsg, ItemPlacedMsg, ItemEquippedMsg,
                           ItemRemovedFromSlotMsg, BagSwappedMsg, InventoryMsg, InventoryGoldMsg,
                           StorageGoldMsg, TradeDoneMsg, ServiceOfferMsg, ServiceItemsMsg, ServiceGoodsMsg,
                           ServiceQuoteMsg, ChatNoticeMsg, HeroPoolMsg> *>(nullptr));
            return table;
        }();
        PeerMessage message;
        if (PeerDecode(TABLE, wire, &message) <= 0) return;
        m_lastMessageId = message.id;
        Handle<ItemMsg>(message, [&](auto & it) {
            m_shown[it.item].quantity = it.quantity;
            itemMessages[it.item] = it;
        });
        Handle<ChatNoticeMsg>(message, [&](auto & it) { refusalCount += it.channel == CHAT_ERROR; });
        Handle<HeroPoolMsg>(message, [&](auto & it) { pool = it; });
        Handle<ItemQuantityMsg>(message, [&](auto & it) { FindShownItem(it.item).quantity = it.quantity; });
        Handle<ItemRemovedMsg>(message, [&](auto & it) { m_shown.erase(it.item); });
        Handle<ItemRemovedFromSlotMsg>(
            message, [&](auto & it) { FindShownItem(it.item) = {FindShownItem(it.item).quantity}; });
        Handle<ItemPlacedMsg>(message, [&](auto & it) {
            for (const auto & [item, other] : m_shown)
                if (other.bag == it.bagSlot && other.slot == it.slot)
                    EXPECT_EQ(item, it.item) << "slot is occupied";
            FindShownItem(it.item) = {FindShownItem(it.item).quantity, it.bagSlot, it.slot};
        });
        Handle<ItemEquippedMsg>(message, [&](auto & it) {
            ShownItem & shownItem = FindShownItem(it.item) = {FindShownItem(it.item).quantity};
            if (it.inventory == GAME_INVENTORY_ID) shownItem.equipSlot = it.slot;
        });
        Handle<BagSwappedMsg>(message, [&](auto & it) {
            for (auto & [itemId, shownItem] : m_shown)
                if (shownItem.bag == it.slot || shownItem.bag == it.otherSlot)
                    shownItem.bag = it.slot + it.otherSlot - shownItem.bag;
        });
        Handle<InventoryMsg>(message, [&](auto & it) {
            if (it.isPlayer) m_gold = it.gold;
        });
        Handle<InventoryGoldMsg>(message, [&](auto & it) { m_gold = it.gold; });
        Handle<TradeDoneMsg>(message, [&](auto &) { ++tradeCount; });
        Handle<StorageGoldMsg>(message, [&](auto & it) { m_storedGold = it.gold; });
        Handle<ServiceOfferMsg>(message, [&](auto & it) {
            if (it.items.count) offeredItemIds.assign(it.items.items, it.items.items + it.items.count);
        });
        const auto offer = [&](auto & it) {
            offeredItemIds.assign(it.items.items, it.items.items + it.items.count);
        };
        Handle<ServiceItemsMsg>(message, offer);
        Handle<ServiceGoodsMsg>(message, [&](auto & it) {
            traderItemIds.assign(it.items.items, it.items.items + it.items.count);
        });
        Handle<ServiceQuoteMsg>(message, [&](auto & it) { quotedPrice = it.price; });
    }

    PeerGame & m_game;
    std::map<u32, ShownItem> m_shown;
    u32 m_gold = 0, m_storedGold = 0, m_lastMessageId = 0;
};

using ItemTotals = std::map<u32, i64>;  // quantity by item type; key 0: gold

constexpr u32 FEATURE_MERCENARY_SLOTS = 119;  // a feature of the account

class Servers {  // with all save data
public:
    Servers() {
        savedCharacters[0].name = u"Maren Tal", savedCharacters[1].name = u"Oda Fen";
        savedCharacters[1].key = {{1}};
        account.features[FEATURE_MERCENARY_SLOTS] = 3;
        for (u32 clientIndex : {0, 1}) EnterMap(clientIndex, TOWN);
    }
    void EnterMap(u32 clientIndex, u32 map) {
        clients[clientIndex] =
            std::make_unique<ItemClient>(*game, account, savedCharacters[clientIndex], map);
        maps[clientIndex] = map;
    }
    void Travel(u32 clientIndex) {
        game->Leave(&clients[clientIndex]->player);
        savedCharacters[clientIndex] = clients[clientIndex]->character;
        clients[clientIndex].reset();
        EnterMap(clientIndex, maps[clientIndex] == TOWN ? WILDS : TOWN);
    }
    void Save() {  // like Peer::Save
        game->SavePlayers();
        for (u32 clientIndex : {0, 1}) m_savedCharacters[clientIndex] = clients[clientIndex]->character;
        m_savedAccountData = account.saveData;
        m_savedTotals = Count();
    }
    void Restart() {
        for (auto & client : clients) client.reset();
        game = std::make_unique<PeerGame>();
        for (u32 clientIndex : {0, 1}) savedCharacters[clientIndex] = m_savedCharacters[clientIndex];
        account.saveData = m_savedAccountData;
        for (u32 clientIndex : {0, 1}) EnterMap(clientIndex, TOWN);
        ASSERT_EQ(Count(), m_savedTotals);
    }
    ItemTotals Count() {
        ItemTotals total;
        total[0] = clients[0]->GetInventory().storage->gold;
        const auto add = [&](const std::list<GameItem> & items) {
            for (const GameItem & item : items) {
                total[item.def] += item.quantity;
                if (item.upgradeDef) ++total[item.upgradeDef];
            }
        };
        add(clients[0]->GetInventory().storage->items);
        for (auto & client : clients) {
            add(client->GetInventory().items);
            total[0] += client->GetInventory().gold;
        }
        return total;
    }

    std::unique_ptr<PeerGame> game = std::make_unique<PeerGame>();
    PeerAccount account;
    GameCharacter savedCharacters[2];
    std::unique_ptr<ItemClient> clients[2];
    u32 maps[2] = {};

private:
    GameCharacter m_savedCharacters[2];
    std::map<std::string, std::string> m_savedAccountData;
    ItemTotals m_savedTotals;
};

inline GameItem & FindCarriedItem(ItemClient & client, u32 def) {
    return *std::ranges::find_if(client.GetInventory().items, [=](const GameItem & item) {
        return item.def == def && item.bag < ITEM_BAGS;
    });
}
