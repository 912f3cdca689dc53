// Two characters of one account do all that one can do with things, in any order, and their servers end at any moment:
// nothing is lost or doubled, and each of them is shown what the servers have.
#include "qv/char/chclidisplay.h"
#include "qv/char/chclistat.h"
#include "qv/char/chclivendor.h"
#include "qv/comm/comm.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constskill.h"
#include "qv/const/conststore.h"
#include "qv/item/itclipvp.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/chclidialog.h"
#include "qv/state/msg/chclidisplay.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/msg/chcliservice.h"
#include "qv/state/msg/chclivendor.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itclibook.h"
#include "qv/state/msg/itcliinv.h"
#include "qv/state/msg/itclipvp.h"
#include "qv/state/msg/itcliset.h"
#include "qv/state/msg/itclistorage.h"
#include "qv/state/msg/itclitool.h"
#include "qv/state/msg/trdcli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamemercenary.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/server/peeraccount.h"
#include "testlib/test.h"
#include <set>

namespace {

constexpr u32 TOWN = 5, WILDS = 6;

struct Shown {  // of a thing, by his client
    u32 quantity = 1, bag = ITEM_BAGS, place = 0, worn = ITEM_EQUIP_SLOTS;
    auto operator<=>(const Shown &) const = default;
};

class Owner {  // one of the two
public:
    Owner(PeerGame & game, PeerAccount & account, const GameCharacter & kept, u32 map)
        : character(kept), m_game(game) {
        player.character = &character;
        player.account = &account;
        player.output = [this](const std::vector<u8> & wire) { Hear(wire); };
        game.Enter(&player, {.map = map});
        game.Show(&player);
    }
    ~Owner() { m_game.Leave(&player); }

    template <class Record>
    void Send(const Record & record) {
        PeerMessage message;
        message.number = Record::ID;
        message.record.resize(sizeof(record) / sizeof(u32));
        std::memcpy(message.record.data(), &record, sizeof(record));
        m_game.Receive(&player, message);
    }
    GameInventory & Has() { return GameGetInventory(player); }
    void ExpectShown() {  // but for what heroes wear, and what merchants have
        std::map<u32, Shown> real;
        for (const auto * things : {&Has().things, &Has().storage->things})
            for (const GameItem & thing : *things)
                if (!thing.hero)
                    real[thing.id] = {thing.quantity, thing.bag, thing.bag < ITEM_BAGS ? thing.place : 0,
                                      thing.worn};
        std::map<u32, Shown> shown;
        for (const auto & [item, one] : m_shown)
            if (real.contains(item) || one.bag < ITEM_BAGS || one.worn < ITEM_EQUIP_SLOTS) shown[item] = one;
        ASSERT_EQ(shown, real);
        ASSERT_EQ(m_gold, Has().gold);
        ASSERT_EQ(m_storedGold, Has().storage->gold);
    }

    void Say(const char16_t * text) {
        ChatSay say = {};
        GameCopyText(say.text, text);
        Send(say);
    }

    GameCharacter character;
    GamePlayer player;
    std::vector<u32> offered;     // by a merchant, last,
    std::vector<u32> traded;      // and by a trader
    u32 quote = 0;                // by a trader
    std::map<u32, ItemMsg> told;  // of each thing, as he was last told what it is
    u32 refusals = 0;             // in the middle of his screen
    HeroPoolMsg pool = {};        // last
    static inline u32 deals = 0;

private:
    template <class Record, class Act>
    static void On(const PeerMessage & message, Act act) {
        if (const auto * record = message.As<Record>()) act(*record);
    }
    Shown & Known(u32 item) {
        EXPECT_TRUE(m_shown.contains(item)) << "message " << m_last << " is about what he was never told of";
        return m_shown[item];
    }
    void Hear(const std::vector<u8> & wire) {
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
        m_last = message.number;
        On<ItemMsg>(message, [&](auto & it) {
            m_shown[it.item].quantity = it.quantity;
            told[it.item] = it;
        });
        On<ChatNoticeMsg>(message, [&](auto & it) { refusals += it.channel == CHAT_ERROR; });
        On<HeroPoolMsg>(message, [&](auto & it) { pool = it; });
        On<ItemQuantityMsg>(message, [&](auto & it) { Known(it.item).quantity = it.quantity; });
        On<ItemRemovedMsg>(message, [&](auto & it) { m_shown.erase(it.item); });
        On<ItemRemovedFromSlotMsg>(message, [&](auto & it) { Known(it.item) = {Known(it.item).quantity}; });
        On<ItemPlacedMsg>(message, [&](auto & it) {
            for (const auto & [item, other] : m_shown)
                if (other.bag == it.bagSlot && other.place == it.slot)
                    EXPECT_EQ(item, it.item) << "something lies there already";
            Known(it.item) = {Known(it.item).quantity, it.bagSlot, it.slot};
        });
        On<ItemEquippedMsg>(message, [&](auto & it) {
            Shown & thing = Known(it.item) = {Known(it.item).quantity};
            if (it.inventory == GAME_INVENTORY_ID) thing.worn = it.slot;
        });
        On<BagSwappedMsg>(message, [&](auto & it) {
            for (auto & [item, thing] : m_shown)
                if (thing.bag == it.slot || thing.bag == it.otherSlot)
                    thing.bag = it.slot + it.otherSlot - thing.bag;
        });
        On<InventoryMsg>(message, [&](auto & it) {
            if (it.isPlayer) m_gold = it.gold;
        });
        On<InventoryGoldMsg>(message, [&](auto & it) { m_gold = it.gold; });
        On<TradeDoneMsg>(message, [&](auto &) { ++deals; });
        On<StorageGoldMsg>(message, [&](auto & it) { m_storedGold = it.gold; });
        On<ServiceOfferMsg>(message, [&](auto & it) {
            if (it.items.count) offered.assign(it.items.items, it.items.items + it.items.count);
        });
        const auto offer = [&](auto & it) {
            offered.assign(it.items.items, it.items.items + it.items.count);
        };
        On<ServiceItemsMsg>(message, offer);
        On<ServiceGoodsMsg>(
            message, [&](auto & it) { traded.assign(it.items.items, it.items.items + it.items.count); });
        On<ServiceQuoteMsg>(message, [&](auto & it) { quote = it.price; });
    }

    PeerGame & m_game;
    std::map<u32, Shown> m_shown;
    u32 m_gold = 0, m_storedGold = 0, m_last = 0;
};

using Total = std::map<u32, i64>;  // of each kind; of none: gold

constexpr u32 MERCENARY_PLACES = 119;  // a feature of the account

class Servers {  // with what they keep
public:
    Servers() {
        kept[0].name = u"Maren Tal", kept[1].name = u"Oda Fen";
        kept[1].key = {{1}};
        account.features[MERCENARY_PLACES] = 3;
        for (u32 who : {0, 1}) Come(who, TOWN);
    }
    void Come(u32 who, u32 map) {
        owners[who] = std::make_unique<Owner>(*game, account, kept[who], map);
        maps[who] = map;
    }
    void Travel(u32 who) {
        game->Leave(&owners[who]->player);
        kept[who] = owners[who]->character;
        owners[who].reset();
        Come(who, maps[who] == TOWN ? WILDS : TOWN);
    }
    void Save() {  // as Peer does it
        game->Keep();
        for (u32 who : {0, 1}) m_written[who] = owners[who]->character;
        m_writtenAccount = account.saveData;
        m_writtenTotal = Count();
    }
    void EndAndBeginAnew() {
        for (auto & owner : owners) owner.reset();
        game = std::make_unique<PeerGame>();
        for (u32 who : {0, 1}) kept[who] = m_written[who];
        account.saveData = m_writtenAccount;
        for (u32 who : {0, 1}) Come(who, TOWN);
        ASSERT_EQ(Count(), m_writtenTotal);
    }
    Total Count() {
        Total total;
        total[0] = owners[0]->Has().storage->gold;
        const auto add = [&](const std::list<GameItem> & things) {
            for (const GameItem & thing : things) {
                total[thing.def] += thing.quantity;
                if (thing.upgrade) ++total[thing.upgrade];
            }
        };
        add(owners[0]->Has().storage->things);
        for (auto & owner : owners) {
            add(owner->Has().things);
            total[0] += owner->Has().gold;
        }
        return total;
    }

    std::unique_ptr<PeerGame> game = std::make_unique<PeerGame>();
    PeerAccount account;
    GameCharacter kept[2];
    std::unique_ptr<Owner> owners[2];
    u32 maps[2] = {};

private:
    GameCharacter m_written[2];
    std::map<std::string, std::string> m_writtenAccount;
    Total m_writtenTotal;
};

// What may have become of things that were sold or taken apart.
void ExpectFair(const Total & before, const Total & after, i64 gold) {
    i64 lost = 0, worth = 0;
    std::set<i64> won;
    for (u32 def = 1; def < GAME_ITEM_DEFS; ++def) {
        const auto count = [&](const Total & total) { return total.contains(def) ? total.at(def) : 0; };
        const i64 more = count(after) - count(before);
        if (more > 0) won.insert(more);
        if (more < 0) lost -= more, worth -= more * GameItemValue(def);
    }
    EXPECT_EQ(after.at(0) - before.at(0), gold ? std::min(gold, worth) : 0);
    EXPECT_TRUE(won.empty() || (won == std::set<i64>{4} && lost <= 2));  // pieces of one thing
    if (gold) EXPECT_TRUE(won.empty());
}

}  // namespace

TEST(Hoard, NothingIsLostOrDoubled) {
    constexpr u32 STEPS = 6000, HERO = 1;
    Servers servers;
    TestRandom random;
    u32 others = 0;
    servers.Save();
    for (u32 step = 0; step < STEPS; ++step) {
        const u32 who = random.Below(2);
        Owner & one = *servers.owners[who];
        std::vector<const GameItem *> things;
        for (const auto * list : {&one.Has().things, &one.Has().storage->things})
            for (const GameItem & thing : *list) things.push_back(&thing);
        const GameItem & thing = *things[random.Below(static_cast<u32>(things.size()))];
        const u32 item = thing.id, quantity = 1 + random.Below(std::min(thing.quantity, 9u));
        const u32 slots[] = {BAG_BACKPACK,  BAG_BELT_POUCH, BAG_1,          BAG_EQUIPMENT,
                             BAG_MATERIALS, BAG_STORAGE,    BAG_STORAGE + 1};
        const u32 bag = one.Has().bags[slots[random.Below(std::size(slots))]].id;
        const u32 place = random.OneIn(2) ? ITEM_ANY_SLOT : random.Below(25);
        const GameParty * const party = GameGetParty(one.player);
        const u32 hero = party && !party->heroes.empty() ? party->heroes[0].agent : 0;
        const Total before = servers.Count();
        i64 gold = 0;
        bool isKept = true;
        const u32 act = random.Below(20);
        SCOPED_TRACE(act);
        switch (act) {
        case 0:
        case 1: one.Send(ItemMoveTo{.item = item, .bag = bag, .slot = place}); break;
        case 2: one.Send(ItemSplit{.item = item, .quantity = quantity, .bag = bag, .slot = place}); break;
        case 3: one.Send(CharEquip{.item = item}); break;
        case 4:
            one.Send(CharUnequip{.equipSlot = random.Below(ITEM_EQUIP_SLOTS), .bag = bag, .slot = place});
            break;
        case 5: one.Send(CharHeroEquip{.agent = hero, .item = item}); break;
        case 6:
            one.Send(CharHeroUnequip{.agent = hero, .equipSlot = random.Below(3), .bag = bag, .slot = place});
            break;
        case 7: one.Send(hero ? HeroAdd{} : HeroAdd{.hero = HERO}); break;
        case 8: one.Send(ItemEquipBag{.item = item, .slot = ITEM_ANY_SLOT}); break;
        case 9: one.Send(ItemMoveBagAsItem{.item = item, .bag = bag, .slot = place}); break;
        case 10: one.Send(ItemMoveBag{.from = random.Below(5), .to = random.Below(5)}); break;
        case 11: {
            const u32 all = one.Has().gold + one.Has().storage->gold, kept = random.Below(all + 1);
            one.Send(StorageChangeGold{.gold = kept, .storageGold = all - kept});
            break;
        }
        case 12: {
            one.Say(u"/merchant 0");
            gold = i64{GameItemValue(thing)} * quantity;
            ServiceTransact sale = {.service = SERVICE_SELL, .goldWanted = static_cast<u32>(gold)};
            sale.given = {1, {item}};
            sale.givenQuantities = {1, {static_cast<u8>(quantity)}};
            if (random.OneIn(8)) one.Send(sale), isKept = false;
            break;
        }
        case 13: {
            const auto isKit = [](const GameItem * each) { return each->def == GAME_ITEM_SALVAGE_KIT; };
            const auto kit = std::ranges::find_if(things, isKit);
            if (kit == things.end() || !random.OneIn(8)) break;
            one.Send(SalvageStart{.tool = (*kit)->id, .item = item});
            random.OneIn(2) ? one.Send(SalvageMaterials{}) : one.Send(SalvageComponent{});
            isKept = false;
            break;
        }
        case 14: one.Send(TradeRequest{.agent = servers.owners[1 - who]->player.agent}); break;
        case 15: one.Send(TradeAddItem{.item = item, .quantity = quantity}); break;
        case 16:
            for (auto & owner : servers.owners) owner->Send(TradeSubmit{.gold = random.Below(50)});
            servers.game->Tick(1500);
            for (auto & owner : servers.owners) owner->Send(TradeAccept{});
            if (random.OneIn(2)) servers.game->Tick(1000);
            break;
        case 17:
            if (random.OneIn(10)) servers.Travel(who);
            break;
        case 18:
            if (random.OneIn(6)) servers.Save();
            if (random.OneIn(30)) servers.EndAndBeginAnew(), isKept = false, gold = -1;
            break;
        case 19: one.Send(WeaponSetTake{.set = random.Below(4)}); break;
        }
        const Total after = servers.Count();
        if (isKept)
            ASSERT_EQ(after, before) << "step " << step;
        else if (gold >= 0)
            ExpectFair(before, after, gold);
        for (auto & owner : servers.owners) ASSERT_NO_FATAL_FAILURE(owner->ExpectShown()) << "step " << step;
        ASSERT_FALSE(HasFailure()) << "step " << step;
        others += after != before;
    }
    EXPECT_GT(Owner::deals, 0u);
    EXPECT_GT(others, 0u) << "things were sold and taken apart";
}

// One character signs on; another one of the account takes him along, gives him something, and has it again when he goes.
TEST(Hoard, MercenariesBelongToTheAccount) {
    const u32 hero = ConstCharMercenaryHero(2);
    Servers servers;
    servers.owners[0]->Send(HeroSetMercenary{.hero = hero + 1, .voice = 1});
    EXPECT_TRUE(GameGetMercenaries(servers.owners[0]->player).empty()) << "that place was not bought";
    servers.owners[0]->Send(HeroSetMercenary{.hero = hero, .voice = 1});
    for (u32 journey : {0, 1}) servers.Travel(1), (void)journey;  // he hears of it on his way
    Owner & other = *servers.owners[1];
    other.Send(HeroAdd{.hero = hero});
    const GameParty & party = *GameGetParty(other.player);
    ASSERT_EQ(party.heroes.size(), 1u);
    const u32 hammer = GameGiveItem(other.player, {.def = GAME_ITEM_HAMMER, .upgrade = GAME_ITEM_POMMEL})->id;
    other.Send(CharHeroEquip{.agent = party.heroes[0].agent, .item = hammer});
    EXPECT_EQ(other.Has().Find(hammer)->hero, hero);
    const auto isHisCoat = [=](const GameItem & thing) {
        return thing.hero == hero && thing.worn == EQUIP_CHEST;
    };
    std::ranges::find_if(other.Has().things, isHisCoat)->upgrade = GAME_ITEM_RUNE_HEARTH;
    servers.owners[0]->Send(HeroSetMercenary{.hero = hero});
    servers.Travel(1);
    const auto isIt = [](const GameItem & thing) {
        return thing.upgrade == GAME_ITEM_POMMEL && GameIsCarried(thing);
    };
    EXPECT_EQ(std::ranges::count_if(servers.owners[1]->Has().things, isIt), 1);
    EXPECT_EQ(std::ranges::count(servers.owners[1]->Has().things, u32{GAME_ITEM_RUNE_HEARTH}, &GameItem::def),
              1);
    EXPECT_TRUE(GameGetParty(servers.owners[1]->player)->heroes.empty());
}

// He is dressed as he is seen on the way: nobody takes his clothes off him again.
TEST(Hoard, WhoSignsOnIsSeenAsHeWas) {
    constexpr u32 ROBE = 200, NEVER = 0;
    const u32 hero = ConstCharMercenaryHero(2);
    Servers servers;
    Owner & one = *servers.owners[0];
    ASSERT_TRUE(GameEquip(one.player, GameGiveItem(one.player, {.def = GAME_ITEM_ROBE})->id));
    const auto signOn = [&] {
        one.pool = {};
        one.Send(HeroSetMercenary{.hero = hero, .voice = 1});
        return std::set<u32>(one.pool.items.begin(), one.pool.items.end());
    };
    const std::set<u32> dressed = signOn();
    EXPECT_TRUE(dressed.contains(ROBE));
    EXPECT_FALSE(dressed.contains(GameItemComposite(one.Has().Worn(EQUIP_CHEST)->def))) << "it lies below";
    one.Send(HeroSetMercenary{.hero = hero});
    one.Send(DisplaySetFlags{.flags = NEVER, .mask = DisplayBits(DISPLAY_COSTUME, DISPLAY_OUTSIDE)});
    const std::set<u32> armed = signOn();
    EXPECT_FALSE(armed.contains(ROBE));
    EXPECT_TRUE(armed.contains(GameItemComposite(one.Has().Worn(EQUIP_CHEST)->def)));
    EXPECT_FALSE(one.Has().Worn(EQUIP_COSTUME, hero));
}

TEST(Hoard, WhatIsWornCanBeSold) {
    Servers servers;
    Owner & one = *servers.owners[0];
    const auto isWorn = [](const GameItem & thing) {
        return thing.worn < ITEM_EQUIP_SLOTS && !thing.hero && GameItemValue(thing.def);
    };
    const auto worn = std::ranges::find_if(one.Has().things, isWorn);
    ASSERT_NE(worn, one.Has().things.end());
    const u32 item = worn->id, price = GameItemValue(worn->def), gold = one.Has().gold;
    one.Say(u"/merchant 0");
    ServiceTransact sale = {.service = SERVICE_SELL, .goldWanted = price};
    sale.given = {1, {item}};
    sale.givenQuantities = {1, {1}};
    one.Send(sale);
    EXPECT_EQ(one.Has().Find(item), nullptr);
    EXPECT_EQ(one.Has().gold, gold + price);
}

TEST(Hoard, EachSkillFindsItsWeapon) {
    Servers servers;
    Owner & one = *servers.owners[0];
    u32 sold = 0;
    for (const char16_t * merchant : {u"/merchant 0", u"/merchant 1", u"/merchant 2"}) {
        one.Say(merchant);
        for (const u32 item : one.offered) sold |= ConstSkillWeaponFromItemType(one.told.at(item).type);
    }
    for (u32 skill = 1; skill < SKILLS; ++skill)
        if (const ConstSkill & row = ConstSkillGet(skill); row.isUnlockable && row.weapons)
            EXPECT_TRUE(row.weapons & sold) << skill;
}

TEST(Hoard, TheTownHasArmourForEachPartOfTheBody) {
    Servers servers;
    Owner & one = *servers.owners[0];
    std::set<u32> slots;
    for (const char16_t * merchant : {u"/merchant 0", u"/merchant 1", u"/merchant 2"}) {
        one.Say(merchant);
        for (const u32 item : one.offered) slots.insert(ItemCliTypeGetEquipSlot(one.told.at(item).type));
    }
    for (u32 slot = EQUIP_CHEST; slot <= EQUIP_HANDS; ++slot) EXPECT_TRUE(slots.contains(slot)) << slot;
}

TEST(Hoard, TheDyerHasWhatOneCanBeginWith) {
    Servers servers;
    Owner & one = *servers.owners[0];
    one.Say(u"/merchant 3");
    std::set<u32> colors;
    for (const u32 item : one.traded) colors.insert(one.told.at(item).color);
    for (u32 i = 0; const u32 color = ConstItemColorGetChoice(i); ++i)
        EXPECT_TRUE(colors.contains(color)) << color;
}

TEST(Hoard, EverybodyBeginsWithOnePieceOfEach) {
    PeerGame game;
    PeerAccount account;
    for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession) {
        Owner one(game, account,
                  {.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession)}, TOWN);
        std::set<u32> gear;
        for (const GameItem & thing : one.Has().things)
            if (!thing.hero && ItemCliTypeGetEquipSlot(GameItemType(thing.def)) < ITEM_EQUIP_SLOTS)
                EXPECT_TRUE(gear.insert(thing.def).second) << profession << " has twice " << thing.def;
        for (const u32 slot : {EQUIP_CHEST, EQUIP_LEGS, EQUIP_HEAD, EQUIP_FEET, EQUIP_HANDS})
            EXPECT_TRUE(one.Has().Worn(slot)) << profession << " has nothing for " << slot;
    }
}

static GameItem & Carried(Owner & one, u32 def) {
    return *std::ranges::find_if(
        one.Has().things, [=](const GameItem & thing) { return thing.def == def && thing.bag < ITEM_BAGS; });
}

TEST(Hoard, WhatAHeroHoldsIsInNoSetOfHisPlayer) {
    constexpr u32 HERO = 1, BOW_SET = 1;
    Servers servers;
    Owner & one = *servers.owners[0];
    const u32 bow = Carried(one, GAME_ITEM_BOW).id;
    one.Send(HeroAdd{.hero = HERO});
    one.Send(CharHeroEquip{.agent = GameGetParty(one.player)->heroes.at(0).agent, .item = bow});
    ASSERT_EQ(one.Has().Find(bow)->hero, HERO);
    servers.game->Tick(50);
    one.Send(WeaponSetTake{.set = BOW_SET});
    EXPECT_EQ(one.Has().Find(bow)->hero, HERO);
}

TEST(Hoard, MerchantsPayWhatAThingIsWorth) {
    Servers servers;
    Owner & one = *servers.owners[0];
    const GameItem & hood =
        *GameGiveItem(one.player, {.def = GAME_ITEM_HOOD, .upgrade = GAME_ITEM_RUNE_HEARTH});
    const u32 item = hood.id, price = GameItemValue(hood), gold = one.Has().gold;
    EXPECT_EQ(price, GameItemValue(GAME_ITEM_HOOD) + GameItemValue(GAME_ITEM_RUNE_HEARTH));
    one.Say(u"/merchant 0");
    ServiceTransact sale = {.service = SERVICE_SELL, .goldWanted = price};
    sale.given = {1, {item}};
    sale.givenQuantities = {1, {1}};
    one.Send(sale);
    EXPECT_EQ(one.Has().gold, gold + price);

    // A trader's own price is not for what he does not deal in.
    const u32 sword = GameGiveItem(one.player, {.def = GAME_ITEM_SWORD})->id;
    one.Say(u"/merchant 3");
    ServiceQuoteRequest quote = {.service = SERVICE_TRADE_BUY};
    quote.wanted = {1, {sword}};
    one.Send(quote);
    sale.service = SERVICE_TRADE_SELL;
    sale.given = {1, {sword}};
    one.Send(sale);
    EXPECT_EQ(one.Has().gold, gold + price);
    EXPECT_TRUE(one.Has().Find(sword));

    one.Say(u"/merchant 4");  // who sells by tens
    quote.wanted = {1, {one.traded.at(0)}};
    one.Send(quote);
    ServiceTransact purchase = {.service = SERVICE_TRADE_BUY, .goldGiven = one.quote};
    purchase.wanted = quote.wanted;
    one.Send(purchase);
    EXPECT_TRUE(one.quote % 10) << "else it shows nothing";
    EXPECT_EQ(one.Has().gold, gold + price - one.quote);
}

// Whatever the storyteller gives, he goes on to the next thing, wherever the last one was put.
TEST(Hoard, EachBookIsGivenOnce) {
    constexpr u32 TIDE = 2;  // a page of the almanac
    Servers servers;
    Owner & one = *servers.owners[0];
    const auto given = [&] {
        servers.game->Run([&] {
            for (auto & [id, agent] : GameGetWorld(*one.player.instance).agents)
                if (agent.name == u"Pell Quarto") return agent.onTalk(one.player, agent);
        });
        return one.Has().things.back();
    };
    const GameItem almanac = given(), leaf = given();
    EXPECT_EQ(almanac.def, u32{GAME_ITEM_ALMANAC});
    EXPECT_EQ(leaf.def, u32{GAME_ITEM_LEAF_TIDE});
    one.Send(BookInsertPage{.item = almanac.id, .pageItem = leaf.id, .page = TIDE});
    one.Send(ItemMoveTo{.item = almanac.id, .bag = one.Has().bags[BAG_STORAGE].id, .slot = ITEM_ANY_SLOT});
    EXPECT_EQ(given().def, u32{GAME_ITEM_ALBUM});
}

TEST(Hoard, OneBagIsForWhatCanBeWorn) {
    constexpr u32 BAGS = 3;
    Servers servers;
    Owner & one = *servers.owners[0];
    for (u32 i = 0; i < BAGS; ++i)
        one.Send(ItemEquipBag{.item = GameGiveItem(one.player, {.def = GAME_ITEM_BAG})->id,
                              .slot = ITEM_ANY_SLOT});
    const auto moves = [&](u32 item, u32 bag) {
        one.Send(ItemMoveTo{.item = item, .bag = one.Has().bags[bag].id, .slot = ITEM_ANY_SLOT});
        return one.Has().Find(item)->bag == bag;
    };
    const u32 bread = Carried(one, GAME_ITEM_BREAD).id;
    EXPECT_TRUE(moves(Carried(one, GAME_ITEM_HAMMER).id, BAG_EQUIPMENT));
    EXPECT_EQ(one.refusals, 0u);
    EXPECT_FALSE(moves(bread, BAG_EQUIPMENT));
    EXPECT_EQ(one.refusals, 1u);
    EXPECT_TRUE(moves(bread, BAG_2));
    one.Send(ItemMoveBag{.from = BAG_2, .to = BAG_EQUIPMENT});
    EXPECT_EQ(one.Has().Find(bread)->bag, u32{BAG_2}) << "it would come there with its bag";
    while (GameGiveItem(one.player, {.def = GAME_ITEM_ALMANAC})) {
    }
    const GameItem * const hood = GameGiveItem(one.player, {.def = GAME_ITEM_HOOD});
    ASSERT_TRUE(hood) << "all other bags are full";
    EXPECT_EQ(hood->bag, u32{BAG_EQUIPMENT});
    one.ExpectShown();
}

TEST(Hoard, WhoCannotPutAThingThereReadsIt) {
    Servers servers;
    Owner & one = *servers.owners[0];
    const u32 backpack = one.Has().bags[BAG_BACKPACK].id;
    const GameItem & hammer = Carried(one, GAME_ITEM_HAMMER);
    const u32 bag = GameGiveItem(one.player, {.def = GAME_ITEM_BAG})->id, place = hammer.place,
              iron = one.Has().At(BAG_MATERIALS, 0)->id;
    one.Send(ItemEquipBag{.item = bag, .slot = ITEM_ANY_SLOT});
    one.Send(
        ItemSplit{.item = Carried(one, GAME_ITEM_BREAD).id, .quantity = 2, .bag = backpack, .slot = place});
    EXPECT_EQ(one.refusals, 1u);
    one.Send(ItemMoveTo{.item = iron, .bag = backpack, .slot = place});
    EXPECT_EQ(one.refusals, 2u) << "a hammer is no material";
    one.Send(ItemMoveBagAsItem{.item = bag, .bag = backpack, .slot = place});
    EXPECT_EQ(one.refusals, 3u);
    EXPECT_EQ(one.Has().At(BAG_BACKPACK, place), &hammer);
    one.ExpectShown();
}

namespace {

struct FullButOne : Servers {  // the first one's bags: only the one for what can be worn has room
    FullButOne() {
        while (one.Has().bags[BAG_EQUIPMENT].size == 0)
            one.Send(ItemEquipBag{.item = GameGiveItem(one.player, {.def = GAME_ITEM_BAG})->id,
                                  .slot = ITEM_ANY_SLOT});
        while (GameGiveItem(one.player, {.def = GAME_ITEM_TOME})) {
        }
    }
    Owner & one = *owners[0];
};

}  // namespace

TEST(Hoard, TradesKnowTheBagForWhatCanBeWorn) {
    FullButOne servers;
    Owner &one = servers.one, &other = *servers.owners[1];
    EXPECT_TRUE(GameUnequip(one.player, EQUIP_CHEST));
    u32 item = 0;
    const auto accept = [&] {
        for (auto & owner : servers.owners) owner->Send(TradeAccept{});
        servers.game->Tick(1000);
        return !other.Has().Find(item);
    };
    const auto gets = [&](u32 def) {
        item = GameGiveItem(other.player, {.def = def})->id;
        one.Send(TradeRequest{.agent = other.player.agent});
        other.Send(TradeAddItem{.item = item, .quantity = 1});
        for (auto & owner : servers.owners) owner->Send(TradeSubmit{});
        servers.game->Tick(1500);
        return accept();
    };
    EXPECT_TRUE(gets(GAME_ITEM_SCYTHE));
    EXPECT_FALSE(gets(GAME_ITEM_TOME));
    GameTakeItem(one.player, Carried(one, GAME_ITEM_TOME).id, 1);
    EXPECT_TRUE(accept()) << "he makes room, and all is still on offer";
    one.ExpectShown();
}

TEST(Hoard, NothingIsTakenApartForNothing) {
    FullButOne servers;
    Owner & one = servers.one;
    GameTakeItem(one.player, Carried(one, GAME_ITEM_IRON).id, MAX_ITEM_STACK);
    while (GameGiveItem(one.player, {.def = GAME_ITEM_TOME})) {
    }
    const u32 plate = GameGiveItem(one.player, {.def = GAME_ITEM_PLATE})->id;
    ASSERT_EQ(one.Has().Find(plate)->bag, u32{BAG_EQUIPMENT}) << "where no iron can lie";
    one.Send(SalvageStart{.tool = Carried(one, GAME_ITEM_SALVAGE_KIT).id, .item = plate});
    one.Send(SalvageMaterials{});
    EXPECT_TRUE(one.Has().Find(plate));
    EXPECT_EQ(one.refusals, 1u);
}

TEST(Hoard, FullBagsKeepNobodyFromHisWeapons) {
    constexpr u32 BOW_SET = 1, SWORD_SET = 0, SWORD = 2;  // and a row
    Servers servers;
    Owner & one = *servers.owners[0];
    const auto holds = [&](u32 slot) {
        const GameItem * const thing = one.Has().Worn(slot);
        return thing && GameIsItemActive(one.player, *thing) ? thing->def : u32{GAME_ITEM_NONE};
    };
    while (GameGiveItem(one.player, {.def = GAME_ITEM_TOME})) {
    }
    ASSERT_EQ(holds(EQUIP_OFF_HAND), u32{GAME_ITEM_SHIELD});
    for (const u32 set : {BOW_SET, SWORD_SET, BOW_SET}) {
        one.Send(WeaponSetTake{.set = set});
        servers.game->Tick(50);
        EXPECT_EQ(holds(EQUIP_MAIN_HAND), u32{set == BOW_SET ? GAME_ITEM_BOW : GAME_ITEM_SWORD});
        EXPECT_EQ(holds(EQUIP_OFF_HAND), u32{set == BOW_SET ? GAME_ITEM_NONE : GAME_ITEM_SHIELD});
    }
    one.Send(PvpCreateItem{
        .inventory = GAME_INVENTORY_ID, .slot = ITEM_EQUIP_SLOTS, .mode = PVP_ITEM_EQUIP, .item = SWORD});
    EXPECT_TRUE(one.Has().Worn(EQUIP_MAIN_HAND)->isPvp);
    EXPECT_EQ(holds(EQUIP_OFF_HAND), u32{GAME_ITEM_SHIELD}) << "there is a hand for it again";
    EXPECT_EQ(one.refusals, 0u);
    one.ExpectShown();
}

TEST(Hoard, WhatIsMadeForMatchesStaysWithWhoHasMadeIt) {
    Servers servers;
    Owner & one = *servers.owners[0];
    const u32 plate = GameGiveItem(one.player, {.def = GAME_ITEM_PLATE, .isPvp = true})->id;
    one.Send(ItemMoveTo{.item = plate, .bag = one.Has().bags[BAG_STORAGE].id, .slot = ITEM_ANY_SLOT});
    EXPECT_LT(one.Has().Find(plate)->bag, u32{BAG_STORAGE});
    one.Send(ItemSplit{.item = plate, .quantity = 1, .bag = one.Has().bags[BAG_STORAGE].id, .slot = 0});
    one.Send(ItemDrop{.item = plate, .quantity = 1});
    EXPECT_TRUE(one.Has().Find(plate));
    one.Send(TradeRequest{.agent = servers.owners[1]->player.agent});
    one.Send(TradeAddItem{.item = plate, .quantity = 1});
    for (auto & owner : servers.owners) owner->Send(TradeSubmit{});
    servers.game->Tick(1500);
    for (auto & owner : servers.owners) owner->Send(TradeAccept{});
    servers.game->Tick(1000);
    EXPECT_TRUE(one.Has().Find(plate));
}

TEST(Hoard, WhatIsMadeForMatchesKeepsOutOfTheChest) {
    Servers servers;
    Owner & one = *servers.owners[0];
    one.Send(CharEquip{.item = GameGiveItem(one.player, {.def = GAME_ITEM_SWORD, .isPvp = true})->id});
    const u32 stored = GameAddItemAt(one.player, {.def = GAME_ITEM_SWORD}, BAG_STORAGE, 5).id;
    one.Send(CharEquip{.item = stored});  // they would change places
    EXPECT_EQ(one.Has().Find(stored)->bag, u32{BAG_STORAGE});
    EXPECT_EQ(one.refusals, 1u);
}

// It knows its owner wherever it has been, and serves nobody else better.
TEST(Hoard, WhatIsMadeForOneStaysHis) {
    constexpr u32 HERO = 1;
    Servers servers;
    Owner &one = *servers.owners[0], &other = *servers.owners[1];
    u32 sword = GameGiveItem(one.player, {.def = GAME_ITEM_SWORD})->id;
    one.Say(u"/merchant 1");
    ServiceTransact work = {.service = SERVICE_CUSTOMIZE, .goldGiven = 10};
    work.given = {1, {sword}};
    one.Send(work);
    const auto servesBetter = [&](Owner & who) {
        return GameIsCustomizedFor(who.player, *who.Has().Find(sword));
    };
    EXPECT_TRUE(servesBetter(one));
    const u32 plate = Carried(one, GAME_ITEM_PLATE).id;
    EXPECT_TRUE(one.told.at(sword).flags & ITEM_IS_WEAPON);
    EXPECT_FALSE(one.told.at(plate).flags & ITEM_IS_WEAPON) << "it would protect him as before";
    const auto dropFor = [&](Owner & from, Owner & to) {
        from.Send(ItemDrop{.item = sword, .quantity = 1});
        GameAgent & find = std::prev(GameGetWorld(*from.player.instance).agents.end())->second;
        servers.game->Run([&] {
            const auto pickUp = find.onPickUp;
            pickUp(to.player, find);
        });
        sword = to.Has().things.back().id;
    };
    dropFor(one, other);
    EXPECT_FALSE(servesBetter(other));
    dropFor(other, one);
    EXPECT_TRUE(servesBetter(one));

    one.Send(HeroAdd{.hero = HERO});
    const u32 hero = GameGetParty(one.player)->heroes.at(0).agent;
    const auto harmWith = [&](u32 item) {
        one.Send(CharHeroEquip{.agent = hero, .item = item});
        return GameFindAgent(*one.player.instance, hero)->weapon.damageFactor;
    };
    EXPECT_EQ(harmWith(sword), harmWith(GameGiveItem(one.player, {.def = GAME_ITEM_SWORD})->id));
}

TEST(Hoard, ThingsLieBesideEachOther) {
    constexpr u32 LOAVES = 10;
    Servers servers;
    Owner & one = *servers.owners[0];
    GameInstance & here = *one.player.instance;
    const u32 bread = Carried(one, GAME_ITEM_BREAD).id;
    for (u32 i = 0; i < LOAVES; ++i) one.Send(ItemDrop{.item = bread, .quantity = 1});
    std::vector<Coord2f> places;
    for (const auto & [id, agent] : GameGetWorld(here).agents) {
        if (agent.type != GAME_AGENT_ITEM) continue;
        const Coord2f at = GameGetPosition(here, agent);
        for (const Coord2f & other : places) EXPECT_GT(std::hypot(at.x - other.x, at.y - other.y), 20);
        places.push_back(at);
    }
    EXPECT_EQ(places.size(), LOAVES);
}

TEST(Hoard, AThingIsWhatItIsMadeOf) {
    Servers servers;
    Owner & one = *servers.owners[0];
    const auto iron = [&] {
        u32 pieces = 0;
        for (const GameItem & thing : one.Has().things)
            pieces += thing.def == GAME_ITEM_IRON ? thing.quantity : 0;
        return pieces;
    };
    const u32 before = iron();
    one.Send(SalvageStart{.tool = Carried(one, GAME_ITEM_SALVAGE_KIT).id,
                          .item = Carried(one, GAME_ITEM_PLATE).id});
    one.Send(SalvageMaterials{});
    EXPECT_GT(iron(), before);

    const GameItem & jerkin =
        *GameGiveItem(one.player, {.def = GAME_ITEM_JERKIN, .upgrade = GAME_ITEM_LINING});
    u32 armour = 0, lines = 0;
    for (const ItemModifier & modifier : one.told.at(jerkin.id).modifiers)
        if (modifier.kind == GAME_MODIFIER_ARMOUR) armour = modifier.value, ++lines;
    EXPECT_EQ(lines, 1u);
    EXPECT_GT(armour, GameItemModifiers(GAME_ITEM_JERKIN)[0].value);
}

TEST(Hoard, WhatIsMadeForMatchesHasWhatIsUnlocked) {
    constexpr u32 SPEAR = 5, UPGRADE = 5, SWORD = 2, KEEN = 1, BITING = 2;  // rows
    Servers servers;
    Owner & one = *servers.owners[0];
    const auto made = [&] {
        one.Send(PvpCreateItem{
            .inventory = GAME_INVENTORY_ID, .mode = 1, .item = SPEAR, .unlocks = {1, {UPGRADE}}});
        return one.Has().Worn(EQUIP_MAIN_HAND)->unlocks[0];
    };
    EXPECT_EQ(made(), 0);
    servers.game->Run([&] { GameUnlock(one.player, UNLOCK_ITEM, UPGRADE); });
    EXPECT_EQ(made(), UPGRADE);

    servers.game->Run([&] { GameUnlock(one.player, UNLOCK_ITEM, KEEN); });
    const auto harmWith = [&](u32 upgrade) {
        one.Send(PvpCreateItem{
            .inventory = GAME_INVENTORY_ID, .mode = 1, .item = SWORD, .unlocks = {1, {upgrade}}});
        return GameFindPlayerAgent(one.player)->weapon.damageFactor;
    };
    const f32 usual = harmWith(BITING);
    EXPECT_GT(harmWith(KEEN), usual) << "else nobody would unlock it";
}

TEST(Hoard, NothingIsUsedUpForNothing) {
    Servers servers;
    Owner & one = *servers.owners[0];
    GameItem & bread = Carried(one, GAME_ITEM_BREAD);
    const u32 loaves = bread.quantity;
    one.Send(ItemUse{.item = bread.id});
    EXPECT_EQ(bread.quantity, loaves) << "he is not hurt";
    EXPECT_EQ(one.refusals, 1u);
    GameFindPlayerAgent(one.player)->health = 0.5f;
    one.Send(ItemUse{.item = bread.id});
    EXPECT_EQ(bread.quantity, loaves - 1);

    GameItem & dye = *GameGiveItem(one.player, {.def = GAME_ITEM_DYE, .color = 9});
    one.Send(ItemDye{.item = dye.id, .dyes = {1, {dye.id}}});
    EXPECT_EQ(dye.quantity, 1u);
    EXPECT_EQ(dye.color, 9u);
}

TEST(Hoard, AllThatMatchesKnowCanBeUnlocked) {
    constexpr u32 POINTS = 5000;
    Servers servers;
    Owner & one = *servers.owners[0];
    GameEarnPoints(one.player, CHAR_STAT_FACTION_C, POINTS);
    one.Say(u"/service 1");
    for (u32 type = 0; type < ITEM_TYPES; ++type) {
        one.Send(DialogAnswer{.answer = SERVICE_ANSWER_LIST_ITEMS | type});
        for (const u32 item : std::vector(one.offered)) {
            ServiceTransact purchase = {.service = SERVICE_UNLOCK_ITEM};
            purchase.wanted = {1, {item}};
            one.Send(purchase);
        }
    }
    for (u32 row = 1; row < ITEM_PVP_UNLOCKS; ++row)
        if (ConstItemPvpGetUnlock(row).file)
            EXPECT_TRUE(GameHasUnlocked(one.player, UNLOCK_ITEM, row)) << row;
}

// Somebody drops his gold piece by piece: the servers go on, and nothing is lost.
TEST(Hoard, TheGroundHasAnEnd) {
    constexpr u32 GOLD = 1500;
    Servers servers;
    Owner & one = *servers.owners[0];
    GameSetGold(one.player, GOLD);
    const auto & agents = GameGetWorld(*one.player.instance).agents;
    const usize before = agents.size();
    for (u32 i = 0; i < GOLD; ++i) one.Send(ItemDropGold{.gold = 1});
    EXPECT_GT(one.Has().gold, 0u);
    EXPECT_EQ(one.Has().gold + agents.size() - before, GOLD);
}

// By the bin, or onto the ground.
TEST(Hoard, WhatHeLetsGoIsGone) {
    constexpr u32 HERO = 1;
    for (const bool isDropped : {false, true}) {
        Servers servers;
        Owner & one = *servers.owners[0];
        const auto letsGo = [&](u32 item) {
            if (isDropped)
                one.Send(ItemDrop{.item = item, .quantity = 1});
            else
                one.Send(ItemDestroy{.item = item});
            one.ExpectShown();
            return !one.Has().Find(item);
        };
        const u32 pouch = one.Has().bags[BAG_BELT_POUCH].item, key = Carried(one, GAME_ITEM_KEY).id;
        one.Send(ItemMoveTo{.item = key, .bag = one.Has().bags[BAG_BELT_POUCH].id, .slot = 0});
        EXPECT_FALSE(letsGo(pouch)) << "something lies in it";
        one.Send(ItemMoveTo{.item = key, .bag = one.Has().bags[BAG_BACKPACK].id, .slot = ITEM_ANY_SLOT});
        EXPECT_TRUE(letsGo(pouch));
        EXPECT_EQ(one.Has().bags[BAG_BELT_POUCH].size, 0u);
        EXPECT_FALSE(letsGo(one.Has().bags[BAG_BACKPACK].item));
        one.Send(ItemMoveBag{.from = BAG_BACKPACK, .to = BAG_1});  // also elsewhere, and empty
        std::vector<u32> carried;
        for (const GameItem & thing : one.Has().things)
            if (thing.bag == BAG_1) carried.push_back(thing.id);
        const auto move = [&](u32 bag) {
            for (const u32 item : carried)
                one.Send(ItemMoveTo{.item = item, .bag = one.Has().bags[bag].id, .slot = ITEM_ANY_SLOT});
        };
        move(BAG_STORAGE + 1);
        EXPECT_FALSE(letsGo(one.Has().bags[BAG_1].item));
        move(BAG_1);
        const GameItem hood = Carried(one, GAME_ITEM_HOOD);
        one.Send(CharEquip{.item = hood.id});
        EXPECT_TRUE(letsGo(hood.id));

        one.Send(HeroAdd{.hero = HERO});
        const auto isHis = [](u32 slot) {
            return [=](const GameItem & thing) { return thing.hero == HERO && thing.worn == slot; };
        };
        const auto find = [&](u32 slot) { return std::ranges::find_if(one.Has().things, isHis(slot))->id; };
        EXPECT_FALSE(letsGo(find(EQUIP_CHEST)));
        EXPECT_TRUE(letsGo(find(EQUIP_MAIN_HAND)));
    }
}

// Servers of today and those of previous days.
TEST(Hoard, EachDyeHasAColour) {
    Servers servers;
    Owner & one = *servers.owners[0];
    GameInstance & here = *one.player.instance;
    servers.game->Run([&] {
        const Coord2f at = GameGetPosition(here, *GameFindPlayerAgent(one.player));
        GameAgent & find = *GameFindAgent(here, GameDropItem(here, GAME_ITEM_DYE, at, one.player.agent, 0));
        const auto pickUp = find.onPickUp;
        pickUp(one.player, find);
    });
    for (const GameItem & thing : one.Has().things)
        if (thing.def == GAME_ITEM_DYE) EXPECT_GT(thing.color, 1u);
    EXPECT_GT(GameFromSavedItem(GameToSavedItem({.def = GAME_ITEM_DYE})).color, 1u);
    EXPECT_EQ(GameFromSavedItem(GameToSavedItem({.def = GAME_ITEM_ALBUM, .color = 0x5B})).color, 0x7Bu);
    EXPECT_EQ(GameFromSavedItem(GameToSavedItem({.def = GAME_ITEM_SWORD})).color, 0u);
}

// What he gives for it leaves its place to what he gets.
TEST(Hoard, DealsMakeTheirOwnRoom) {
    constexpr u32 KEYS = 6, IRON = 10, PLANKS = 2;
    Servers servers;
    Owner & one = *servers.owners[0];
    for (GameItem & thing : one.Has().things)  // these are used up by it
        if (thing.def == GAME_ITEM_KEY || thing.def == GAME_ITEM_IRON || thing.def == GAME_ITEM_PLANK)
            thing.quantity = thing.def == GAME_ITEM_KEY ? KEYS : thing.def == GAME_ITEM_IRON ? IRON : PLANKS;
    while (GameGiveItem(one.player, {.def = GAME_ITEM_HOOD})) {
    }
    const auto count = [&](u32 def) { return std::ranges::count(one.Has().things, def, &GameItem::def); };
    const auto staves = count(GAME_ITEM_STAFF), swords = count(GAME_ITEM_SWORD);

    one.Say(u"/merchant 2");
    ServiceTransact deal = {.service = SERVICE_COLLECT};
    deal.given = {1, {Carried(one, GAME_ITEM_KEY).id}};
    deal.givenQuantities = {1, {KEYS}};
    deal.wanted = {1, {one.offered.at(1)}};
    ServiceTransact twice = deal;  // he has half of them, and names them two times
    twice.given = {2, {deal.given.items[0], deal.given.items[0]}};
    twice.givenQuantities = {2, {KEYS / 2, KEYS / 2}};
    Carried(one, GAME_ITEM_KEY).quantity = KEYS / 2;
    one.Send(twice);
    EXPECT_EQ(count(GAME_ITEM_STAFF), staves);
    Carried(one, GAME_ITEM_KEY).quantity = KEYS;
    one.Send(deal);
    EXPECT_EQ(count(GAME_ITEM_STAFF), staves + 1);
    EXPECT_EQ(count(GAME_ITEM_KEY), 0);

    one.Say(u"/merchant 1");
    deal = {.service = SERVICE_CRAFT, .goldGiven = 60};
    deal.given = {2, {Carried(one, GAME_ITEM_IRON).id, Carried(one, GAME_ITEM_PLANK).id}};
    deal.wanted = {1, {one.offered.at(0)}};
    deal.wantedQuantities = {1, {1}};
    one.Send(deal);
    EXPECT_EQ(count(GAME_ITEM_SWORD), swords + 1);
    EXPECT_EQ(count(GAME_ITEM_IRON), 0);
}

// Four materials, gold and a skill point; and nobody gets it, or what it is made of, at another service's price.
TEST(Hoard, TheBestStaffTakesWhatItSays) {
    constexpr u32 GOLD = 3000, PRICE = 500;
    constexpr GameItem TAKES[] = {{.def = GAME_ITEM_CLOTH, .quantity = 10},
                                  {.def = GAME_ITEM_GLASS, .quantity = 4},
                                  {.def = GAME_ITEM_CANDLE, .quantity = 2},
                                  {.def = GAME_ITEM_AMBER, .quantity = 1}};
    Servers servers;
    Owner & one = *servers.owners[0];
    GameSetGold(one.player, GOLD);
    one.Say(u"/merchant 1");
    const u32 staff = one.offered.back(), points = GamePointsLeft(one.player, CHAR_STAT_SKILL_POINTS);
    ServiceTransact deal = {.service = SERVICE_CRAFT, .goldGiven = PRICE};
    for (const GameItem & thing : TAKES) {
        const u32 item = GameGiveItem(one.player, {.def = thing.def, .quantity = 2 * thing.quantity})->id;
        deal.given.items[deal.given.count++] = item;
    }
    deal.wantedQuantities = {1, {1}};
    const Total before = servers.Count();
    deal.wanted = {1, {one.traded.at(0)}};
    one.Send(deal);
    ServiceQuoteRequest quote = {.service = SERVICE_TRADE_BUY};
    quote.wanted = {1, {staff}};
    one.Send(quote);
    ServiceTransact purchase = {.service = SERVICE_TRADE_BUY, .goldGiven = one.quote};
    purchase.wanted = quote.wanted;
    one.Send(purchase);
    deal.wanted = quote.wanted;
    deal.wantedQuantities = {1, {2}};
    one.Send(deal);
    EXPECT_EQ(servers.Count(), before) << "it is made one at a time";

    deal.wantedQuantities = {1, {1}};
    one.Send(deal);
    Total after = before;
    after[0] -= PRICE;
    for (const GameItem & thing : TAKES) after[thing.def] -= thing.quantity;
    ++after[GAME_ITEM_NINE_LANTERNS];
    EXPECT_EQ(servers.Count(), after);
    EXPECT_EQ(GamePointsLeft(one.player, CHAR_STAT_SKILL_POINTS), points - 1);
    GameSpendPoints(one.player, CHAR_STAT_SKILL_POINTS, points - 1);
    one.Send(deal);
    EXPECT_EQ(servers.Count(), after) << "he has no skill point left";
}

// Sales and rewards fill a purse above what can be put into it at once.
TEST(Hoard, AFullPurseCanBeEmptied) {
    constexpr u32 GOLD = 100045, SOME = 20;
    Servers servers;
    Owner &one = *servers.owners[0], &other = *servers.owners[1];
    GameSetGold(one.player, GOLD);
    const u32 stored = one.Has().storage->gold, others = other.Has().gold;
    one.Send(StorageChangeGold{.gold = GOLD - SOME, .storageGold = stored + SOME});
    EXPECT_EQ(one.Has().gold, GOLD - SOME);
    one.Send(TradeRequest{.agent = other.player.agent});
    one.Send(TradeSubmit{.gold = SOME});
    other.Send(TradeSubmit{});
    servers.game->Tick(1500);
    for (auto & owner : servers.owners) owner->Send(TradeAccept{});
    servers.game->Tick(1000);
    EXPECT_EQ(one.Has().gold, GOLD - 2 * SOME);
    EXPECT_EQ(other.Has().gold, others + SOME);
}

TEST(Hoard, WhatWasBoughtFindsTheFirstFreeChest) {
    constexpr u32 FESTIVE_PACKS = 232, PIECES = 6, PLACES = 25,
                  CHESTS = 2;  // without a chapter there are fewer
    Servers servers;
    const auto fill = [&](u32 chests) {
        GameInventory & has = servers.owners[0]->Has();
        for (u32 chest = BAG_STORAGE; chest < BAG_STORAGE + chests; ++chest)
            while (has.FindFreeSlot(chest) != ITEM_ANY_SLOT)
                GameAddItemAt(servers.owners[0]->player, {.def = GAME_ITEM_HOOD}, chest,
                              has.FindFreeSlot(chest));
    };
    const auto clothes = [&](u32 chest) {
        return std::ranges::count_if(servers.owners[0]->Has().storage->things, [=](const GameItem & thing) {
            return thing.def >= GAME_ITEM_SHOP_CLOTHES && thing.bag == BAG_STORAGE + chest;
        });
    };
    servers.account.access = 1;
    servers.account.features[FESTIVE_PACKS] = 1;
    fill(CHESTS);
    servers.Travel(0);
    for (u32 chest = 0; chest <= CHESTS; ++chest) EXPECT_EQ(clothes(chest), 0) << "he can open no other one";
    std::erase_if(servers.owners[0]->Has().storage->things, [](const GameItem & thing) {
        return thing.bag == BAG_STORAGE + 1 && thing.place < PLACES / 2;
    });
    servers.Travel(0);
    EXPECT_EQ(clothes(1), PIECES);
}

TEST(Hoard, AChestHoldsWhatItsOwnerHasBoughtRoomFor) {
    constexpr u32 CHESTS = 2, FORMER = BAG_STORAGE + 5;
    Servers servers;
    Owner & one = *servers.owners[0];
    servers.account.access = 1, servers.account.access2 = 0;
    const u32 hood = GameGiveItem(one.player, {.def = GAME_ITEM_HOOD})->id;
    const auto move = [&](u32 item, u32 bag) {
        one.Send(ItemMoveTo{.item = item, .bag = one.Has().bags[bag].id, .slot = ITEM_ANY_SLOT});
        return one.Has().Find(item)->bag;
    };
    EXPECT_EQ(move(hood, BAG_STORAGE + CHESTS), u32{BAG_BACKPACK});
    EXPECT_EQ(move(hood, BAG_STORAGE + CHESTS - 1), BAG_STORAGE + CHESTS - 1);
    const u32 kept = GameAddItemAt(one.player, {.def = GAME_ITEM_HAT}, FORMER, 0).id;
    EXPECT_EQ(move(kept, BAG_BACKPACK), u32{BAG_BACKPACK}) << "what lies there already is his";
    servers.account.access2 = STORE_TRAVELLER_GOODS;
    EXPECT_EQ(move(hood, BAG_STORAGE + 3), BAG_STORAGE + 3) << "as his client counts them";
}

TEST(Hoard, AStackHasAnEnd) {
    constexpr u32 MORE = MAX_ITEM_STACK + 1;
    Servers servers;
    Owner & one = *servers.owners[0];
    GameSetGold(one.player, 100000);
    one.Say(u"/merchant 0");
    const u32 price = CharServiceGetPrice(1, GameItemValue(GAME_ITEM_BREAD));
    for (const u32 quantity : {MORE, MAX_ITEM_STACK}) {
        ServiceTransact purchase = {.service = SERVICE_BUY, .goldGiven = price * quantity};
        purchase.wanted = {1, {one.offered.at(0)}};
        purchase.wantedQuantities = {1, {static_cast<u8>(quantity)}};
        const auto before = servers.Count();
        one.Send(purchase);
        EXPECT_EQ(servers.Count() != before, quantity == MAX_ITEM_STACK) << quantity;
    }
    // A previous one may be larger.
    GameItem & large = GameAddItemAt(one.player, {.def = GAME_ITEM_BREAD, .quantity = MORE}, BAG_STORAGE, 5);
    const u32 loaf = Carried(one, GAME_ITEM_BREAD).id;
    const auto before = servers.Count();
    one.Send(ItemMoveTo{.item = loaf, .bag = one.Has().bags[BAG_STORAGE].id, .slot = 5});
    EXPECT_EQ(large.quantity, MORE);
    EXPECT_EQ(servers.Count(), before);
}

// Whoever takes them, loses them or is deleted with them takes them from nobody else.
TEST(Hoard, ClothesFromTheShopAreForEachCharacter) {
    constexpr u32 FESTIVE_PACKS = 232, PIECES = 6;
    Servers servers;
    Owner & one = *servers.owners[0];
    const auto stored = [&] {
        std::vector<u32> items;
        for (const GameItem & thing : one.Has().storage->things)
            if (thing.def >= GAME_ITEM_SHOP_CLOTHES) items.push_back(thing.id);
        return items;
    };
    servers.account.access = 1;
    servers.account.features[FESTIVE_PACKS] = 1;
    servers.Travel(1);
    const std::vector<u32> clothes = stored();
    EXPECT_EQ(clothes.size(), PIECES);
    for (usize i = 0; i < clothes.size(); ++i) {
        const u32 item = clothes[i], bag = one.Has().bags[i % 2].id;  // there is room in both
        one.Send(ItemMoveTo{.item = item, .bag = bag, .slot = ITEM_ANY_SLOT});
        one.Send(ItemDrop{.item = item, .quantity = 1});
        EXPECT_TRUE(one.Has().Find(item)) << "it can be given to nobody";
    }
    EXPECT_EQ(stored().size(), 0u);
    servers.Travel(1);
    EXPECT_EQ(stored().size(), PIECES);
}

TEST(Hoard, TitlesCanBeReached) {
    constexpr u32 WHOLE = 1000;
    Servers servers;
    for (const MapToFile & land : MAP_TO_FILE)
        if (land.map != WILDS && !std::ranges::count(MAPS_WITHOUT_TRAVEL, land.map))
            servers.owners[0]->character.saveData["seen maps"] += "," + std::to_string(land.map) + ",";
    servers.Travel(0);
    EXPECT_EQ(GameGetSavedNumber(servers.owners[0]->character.saveData, "title0"), WHOLE);
}

TEST(Hoard, NobodyBuysSkillsThatHeHas) {
    GamePlayer player;
    GameCharacter character;
    const auto unlocked = [&](std::map<u32, u32> features) {
        PeerAccount account;
        account.features = std::move(features);
        player.account = &account, player.character = &character;
        u32 count = 0;
        for (u32 skill = 1; skill < SKILLS; ++skill) count += GameHasUnlocked(player, UNLOCK_SKILL, skill);
        return count;
    };
    const std::map<u32, u32> first = PeerAccount().Features();
    for (u32 product = PRODUCT_FIRST_SKILLS_OLD; product <= PRODUCT_ALL_SKILLS; ++product) {
        const u32 feature = ConstStoreGet(product).feature;
        const bool hasSkills = product <= PRODUCT_THIRD_SKILLS_OLD || product >= PRODUCT_SHARED_SKILLS;
        if (hasSkills)
            EXPECT_EQ(unlocked({{feature, 1}}) == unlocked({}), first.contains(feature)) << product;
    }
}
