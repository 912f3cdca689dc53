// gameitems.h - what players carry in the sandbox.
//
// Every item has a number that no other one has. Topics give and take by these functions, which tell all whom it concerns;
// the character keeps it all, and his account what lies in the storage.
//
//     GameGiveItem(player, {.def = GAME_ITEM_BREAD, .quantity = 3});
//     if (GameItem * thing = GameFindItem(player, ask.item)) thing->color = RED, GameOnItemChanged(player, *thing);
#pragma once
#include "qv/item/itcliinv.h"
#include "qv/state/msg/itcli.h"
#include "sandbox/peer/game/gameworld.h"

enum GameItemDef : u32 {
    GAME_ITEM_NONE,
    GAME_ITEM_BACKPACK,
    GAME_ITEM_BELT_POUCH,
    GAME_ITEM_BAG,
    GAME_ITEM_SWORD,
    GAME_ITEM_SHIELD,
    GAME_ITEM_BOW,
    GAME_ITEM_HAMMER,
    GAME_ITEM_JERKIN,
    GAME_ITEM_TROUSERS,
    GAME_ITEM_BOOTS,
    GAME_ITEM_GLOVES,
    GAME_ITEM_HOOD,
    GAME_ITEM_PLATE,
    GAME_ITEM_PLATE_HELM,
    GAME_ITEM_DRAUGHT,
    GAME_ITEM_BREAD,
    GAME_ITEM_DYE,
    GAME_ITEM_IRON,
    GAME_ITEM_CLOTH,
    GAME_ITEM_PLANK,
    GAME_ITEM_SALVAGE_KIT,
    GAME_ITEM_POMMEL,
    GAME_ITEM_KEY,
    GAME_ITEM_ROBE,
    GAME_ITEM_HAT,
    GAME_ITEM_GREAVES,  // from here on what professions begin with
    GAME_ITEM_PLATE_BOOTS,
    GAME_ITEM_GAUNTLETS,
    GAME_ITEM_VESTMENT,
    GAME_ITEM_SKIRT,
    GAME_ITEM_SANDALS,
    GAME_ITEM_WRAPS,
    GAME_ITEM_WAND,
    GAME_ITEM_STAFF,
    GAME_ITEM_DAGGERS,
    GAME_ITEM_SCYTHE,
    GAME_ITEM_SPEAR,
    GAME_ITEM_TOME,     // teaches a skill
    GAME_ITEM_ALMANAC,  // books, and what can be put into them
    GAME_ITEM_VERSES,
    GAME_ITEM_ALBUM,
    GAME_ITEM_LETTER,
    GAME_ITEM_LEAF_TIDE,
    GAME_ITEM_LEAF_MARSH,
    GAME_ITEM_LEAF_ROAD,
    GAME_ITEM_LEAF_VERSE,
    GAME_ITEM_FERN,
    GAME_ITEM_SHELL,
    GAME_ITEM_FEATHER,
    GAME_ITEM_LINING,
    GAME_ITEM_FIRE_POT,     // for a catapult
    GAME_ITEM_RUNE_HEARTH,  // for armour: the others are each for one profession
    GAME_ITEM_RUNE_WICK,
    GAME_ITEM_RUNE_SHIELD,
    GAME_ITEM_RUNE_ASH,
    GAME_ITEM_CAP,
    GAME_ITEM_SHOP_CLOTHES,  // the first of them, in the order of the shop's products
    GAME_ITEM_SHOP_CLOTHES_TERM = GAME_ITEM_SHOP_CLOTHES + 17,
    GAME_ITEM_STEEL = GAME_ITEM_SHOP_CLOTHES_TERM,  // what the smith's best work takes, and that
    GAME_ITEM_GLASS,
    GAME_ITEM_CANDLE,
    GAME_ITEM_AMBER,
    GAME_ITEM_STEEL_SWORD,
    GAME_ITEM_NINE_LANTERNS,
    GAME_ITEM_SCROLL_BREATH,
    GAME_ITEM_SCROLL_HARBOUR,
    GAME_ITEM_BOTTLED_SHIP,  // curiosities
    GAME_ITEM_WHALE_TOOTH,
    GAME_ITEM_MUSIC_BOX,
    GAME_ITEM_OF_PROFESSIONS,  // what some wear that nobody else does
    GAME_ITEM_DEFS = GAME_ITEM_OF_PROFESSIONS + 19,
};

enum GameModifier : u16 {  // of things, as clients put them into words
    GAME_MODIFIER_ARMOUR = 1,
    GAME_MODIFIER_DAMAGE,  // from the lower byte to the upper one
    GAME_MODIFIER_HEALTH,
    GAME_MODIFIER_ENERGY,
    GAME_MODIFIER_MORE_DAMAGE,  // percent
    GAME_MODIFIER_BAG_SIZE,
    GAME_MODIFIER_HEALS,  // who eats or drinks it
    GAME_MODIFIER_USES,
    GAME_MODIFIER_ATTACKS,  // a minute
};

struct GameItem {  // an item somebody has
    u32 id = 0;    // given by the game
    u32 def = GAME_ITEM_NONE;
    u32 quantity = 1;
    u32 color = 0;                 // of a book: its pages, a bit each
    u32 upgrade = GAME_ITEM_NONE;  // a kind, that it carries
    u32 bag = ITEM_BAGS;           // its slot; none: it is worn, or is a bag itself
    u32 place = 0;
    u32 worn = ITEM_EQUIP_SLOTS;
    u32 hero = 0;  // who wears it: one of his heroes; 0: he himself

    u8 owner = 0;         // whose mark it bears: it serves him better than others; 0: nobody's
    bool isPvp = false;   // made for matches,
    u16 pvpItem = 0;      // of this row of ConstItemPvpGetItem
    u32 unlockCost = 0;   // of a merchant's sample
    u16 unlocks[3] = {};  // upgrades that such a thing has; 0: none
};
struct GameBag {
    u32 size = 0;  // 0: there is none
    u32 item = 0;  // that it is; 0: none
    u32 id = 0;    // as clients name it, also in another slot
};
struct GameStorage {  // an account's: all of its characters who are in the game have the same one
    u32 gold = 0;
    std::list<GameItem> things;
};
struct GameInventory {
    static constexpr Topic TOPIC = TOPIC_ITCLIINV;

    u32 gold = 0;
    GameBag bags[ITEM_BAGS];
    std::list<GameItem> things;  // in his bags, on him and on his heroes
    std::shared_ptr<GameStorage> storage;
    u32 lastBag = 0;
    bool isRead = false;

    GameItem * Find(u32 id);  // wherever it is
    GameItem * At(u32 bag, u32 place);
    GameItem * Worn(u32 slot, u32 hero = 0);
    u32 FindFreeSlot(u32 bag) const;  // ITEM_ANY_SLOT: it is full
    void AddBag(u32 slot, u32 size, u32 item) { bags[slot] = {size, item, ++lastBag}; }
    u32 SlotOf(u32 bagId) const;        // ITEM_BAGS: there is none
    std::list<GameItem> & In(u32 bag);  // where its things are
};
GameInventory & GameGetInventory(GamePlayer & player);
GameInventory & GameLoadInventory(GamePlayer & player);               // when he comes
std::vector<GamePlayer *> GameWhoSharesStorage(GamePlayer & player);  // other characters of his account
// As he sees them: one for each chapter and one more, up to four, and what he has bought.
u32 GameStoragePages(const GamePlayer & player);
// In his bags, on him, on heroes who come along, or in the storage, where that is at hand; null: he has it not with him.
GameItem * GameFindItem(GamePlayer & player, u32 item);
constexpr u32 GAME_INVENTORY_ID = 1;              // the player's own number for it
constexpr u32 GAME_HERO_INVENTORY_BASE_ID = 100;  // and a hero's: his number more

// As it is kept between two visits. Older servers wrote four bytes where two fields stand now.
struct GameSavedItem {
    u16 def, unlock0, quantity, unlock1;
    u32 color;
    u16 upgrade, pvpItem;
    u16 bag, unlock2, place;
    u8 isPvp, owner;
};
GameSavedItem GameToSavedItem(const GameItem & thing);
GameItem GameFromSavedItem(const GameSavedItem & stored);  // under a new number

bool GameIsStored(u32 bag);                           // in the storage, which is at hand in towns
bool GameIsCarried(const GameItem & thing);           // or worn by him
inline bool GameIsHerosOwn(const GameItem & thing) {  // his armour: he keeps it
    return thing.hero && thing.worn > EQUIP_OFF_HAND;
}

u8 GameGetOwnerMark(const GamePlayer & player);  // for GameItem::owner
bool GameIsCustomizedFor(const GamePlayer & player,
                         const GameItem & thing);  // him than others: it was made for him
bool GameIsBound(const GameItem & thing);          // no other account gets it

u32 GameNewItemId();
u32 GameFindBag(const GameInventory & has, const GameItem & thing);  // that has room; ITEM_BAGS: none has
// leaves: its place is free by then.
bool GameHasRoom(GamePlayer & player, const GameItem & thing, const GameItem * leaves = nullptr);
// In a bag, for all of it; null: there is none.
GameItem * GameFindStack(std::list<GameItem> & things, const GameItem & thing);
GameItem * GameGiveItem(GamePlayer & player, GameItem thing);                       // null: there is no room
GameItem & GameAddItemAt(GamePlayer & player, GameItem thing, u32 bag, u32 place);  // which is free
void GameTakeItem(GamePlayer & player, u32 item, u32 quantity);                     // all of them: it is gone
// Before it is thrown away or dropped: an empty bag is taken off. False: it must stay, as a backpack does.
bool GameLetGo(GamePlayer & player, const GameItem & thing);
void GameMoveItem(GamePlayer & player, u32 item, u32 bagId, u32 place);  // as he asks for it
// What he, or a hero, wore comes to its place. False: he cannot.
bool GameEquip(GamePlayer & player, u32 item, u32 hero = 0);
bool GameUnequip(GamePlayer & player, u32 slot, u32 hero = 0);  // into a bag that has room
// A new thing, which needs no place in a bag: what was worn there is gone. False: he, or the hero, cannot wear it.
bool GameEquipNew(GamePlayer & player, const GameItem & thing, u32 hero = 0);
bool GameIsForMatches(const GamePlayer & player);  // he was made for them, and has their gear
void GameSetGold(GamePlayer & player, u32 gold);
// What is his, though he may be away. He gets it when he comes somewhere, as far as there is room in his bags.
void GameKeepFor(GameCharacter & character, const GameItem & thing);
void GameKeepGoldFor(GameCharacter & character, u32 gold);
void GameGiveKept(GamePlayer & player);

const CodedChar * GameItemName(const GameItem & thing);
void GameSendItem(GamePlayer & player, const GameItem & thing);
// It has other properties now: all who have it hear of it, it arms who wears it, and whoever is offered it looks again.
void GameOnItemChanged(GamePlayer & player, const GameItem & thing);
// trdcli.cpp, as the last of these; or it lies elsewhere now, or there is less of it.
void GameOnOfferChanged(GamePlayer & player, u32 item, bool looksOther = false);

// --- what somebody wears, and holds in his hands: nobody has three

using GameOutfit = std::vector<GameItem>;
bool GameIsItemActive(GamePlayer & player, const GameItem & thing);  // what is worn; else it does nothing
GameOutfit GameGetOutfit(GamePlayer & player, u32 hero = 0);
GameOutfit GameGetStartingGear(u32 profession);  // without numbers
void GameSendOutfit(GamePlayer & seer, u32 agent, const GameOutfit & outfit);
void GameLooksDifferent(GamePlayer & player, u32 hero = 0);  // to all who see him
// As he likes it in towns or outside: chclidisplay.cpp.
bool GameIsShown(const GamePlayer & player, u32 slot, bool isTown);
// It decides how one fights, and how much he bears.
void GameArm(GameInstance & instance, GameAgent & agent, const GameOutfit & outfit);
u32 GameAttacksPerMinute(u32 weapon);  // ItemType

// On the ground; gives its agent. maker: the agent who drops it; owner: who alone may take it at first, or 0.
u32 GameDropItem(GameInstance & instance, u32 def, const Coord2f & at, u32 maker, u32 owner);
void GameReturnDroppedItems(GameInstance & instance);  // to all of whose parties nobody is left there
// It is his under another name, too.
void GameRenameDropOwner(PeerGame & game, const std::u16string & previous, const std::u16string & name);
u32 GameItemType(u32 def);                  // ItemType
u32 GameItemFlags(u32 def);                 // ITEM_...
u32 GameItemValue(u32 def);                 // in gold
u32 GameItemValue(const GameItem & thing);  // to a merchant, with its upgrade; made for matches: nothing
std::span<const ItemModifier> GameItemModifiers(u32 def);
u32 GameItemComposite(u32 def);               // as it is worn; 0: it is not
u32 GameItemElement(u32 def);                 // ITEM_ELEMENTS: it is no material
u32 GameItemFormula(u32 def);                 // ITEM_NO_FORMULA: it cannot be made,
u32 GameItemFormula(const GameItem & thing);  // or nothing comes of it when it is taken apart
u32 GameItemUsage(u32 def);                   // ItemUsage
u32 GameItemUpgradeTarget(u32 def);           // of an upgrade: ItemType
u32 GameFindItemDef(u32 composite);           // the kind that it is; GAME_ITEM_NONE
u32 GameItemBook(u32 def);                    // ITEM_BOOKS: it is none
u32 GameItemPage(u32 def);                    // as ConstBookPage::itemDef; 0: it is none
