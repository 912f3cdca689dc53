// gameitems.h - items, inventories and equipment.
//
// Each item has a unique id. Topics change items through these functions, which also notify all affected clients. The
// character saves its items, the account those in the storage.
//
//     GameGiveItem(player, {.def = GAME_ITEM_BREAD, .quantity = 3});
//     if (GameItem * item = GameFindItem(player, request.item)) item->color = RED, GameOnItemChanged(player, *item);
#pragma once
#include "qv/item/itcliinv.h"
#include "qv/state/msg/itcli.h"
#include "sandbox/peer/game/gameworld.h"

// Items that the code refers to. All items are rows of itemkind/*.csv: characters save their numbers.
enum GameItemDef : u32 {
    GAME_ITEM_NONE = 0,
    GAME_ITEM_BACKPACK = 1,
    GAME_ITEM_BELT_POUCH = 2,
    GAME_ITEM_BAG = 3,
    GAME_ITEM_SWORD = 4,
    GAME_ITEM_SHIELD = 5,
    GAME_ITEM_BOW = 6,
    GAME_ITEM_HAMMER = 7,
    GAME_ITEM_JERKIN = 8,
    GAME_ITEM_TROUSERS = 9,
    GAME_ITEM_BOOTS = 10,
    GAME_ITEM_GLOVES = 11,
    GAME_ITEM_HOOD = 12,
    GAME_ITEM_PLATE = 13,
    GAME_ITEM_PLATE_HELM = 14,
    GAME_ITEM_DRAUGHT = 15,
    GAME_ITEM_BREAD = 16,
    GAME_ITEM_DYE = 17,
    GAME_ITEM_IRON = 18,
    GAME_ITEM_CLOTH = 19,
    GAME_ITEM_PLANK = 20,
    GAME_ITEM_SALVAGE_KIT = 21,
    GAME_ITEM_POMMEL = 22,
    GAME_ITEM_KEY = 23,
    GAME_ITEM_ROBE = 24,
    GAME_ITEM_HAT = 25,
    // Starting equipment of the professions:
    GAME_ITEM_GREAVES = 26,
    GAME_ITEM_PLATE_BOOTS = 27,
    GAME_ITEM_GAUNTLETS = 28,
    GAME_ITEM_WAND = 33,
    GAME_ITEM_STAFF = 34,
    GAME_ITEM_DAGGERS = 35,
    GAME_ITEM_SCYTHE = 36,
    GAME_ITEM_SPEAR = 37,
    GAME_ITEM_TOME = 38,  // teaches a skill
    // Books and their pages:
    GAME_ITEM_ALMANAC = 39,
    GAME_ITEM_VERSES = 40,
    GAME_ITEM_ALBUM = 41,
    GAME_ITEM_LETTER = 42,
    GAME_ITEM_LEAF_TIDE = 43,
    GAME_ITEM_LEAF_MARSH = 44,
    GAME_ITEM_LEAF_ROAD = 45,
    GAME_ITEM_LEAF_VERSE = 46,
    GAME_ITEM_SHELL = 48,
    GAME_ITEM_LINING = 50,
    GAME_ITEM_FIRE_POT = 51,  // ammunition of catapults
    // For armour. Each of the others is for one profession:
    GAME_ITEM_RUNE_HEARTH = 52,
    GAME_ITEM_RUNE_WICK = 53,
    GAME_ITEM_RUNE_SHIELD = 54,
    GAME_ITEM_RUNE_ASH = 55,
    // In the order of the store's products:
    GAME_ITEM_SHOP_CLOTHES = 57,
    GAME_ITEM_SHOP_CLOTHES_TERM = 74,
    // Rare materials, and items crafted from them:
    GAME_ITEM_STEEL = 74,
    GAME_ITEM_GLASS = 75,
    GAME_ITEM_CANDLE = 76,
    GAME_ITEM_AMBER = 77,
    GAME_ITEM_STEEL_SWORD = 78,
    GAME_ITEM_NINE_LANTERNS = 79,
    GAME_ITEM_SCROLL_BREATH = 80,
    GAME_ITEM_SCROLL_HARBOUR = 81,
    GAME_ITEM_BOTTLED_SHIP = 82,  // collector's items
    GAME_ITEM_WHALE_TOOTH = 83,
    GAME_ITEM_MUSIC_BOX = 84,
    // For armour. Each is for one profession:
    GAME_ITEM_RUNE_BARK = 104,
    GAME_ITEM_RUNE_PANE = 105,
    GAME_ITEM_RUNE_THUNDER = 106,
    GAME_ITEM_RUNE_STEPS = 107,
    GAME_ITEM_RUNE_VOICE = 108,
    GAME_ITEM_RUNE_POLE = 109,
    GAME_ITEM_RUNE_WATER = 110,
};
// The next free number is one above the highest of all tables: sort -n itemkind/*.csv | tail -1

u32 GameCountItemDefs();  // including GAME_ITEM_NONE

constexpr u32 GAME_NO_BAG = ITEM_BAGS;  // the item is equipped, or a bag in use
constexpr u32 GAME_NOT_EQUIPPED = ITEM_EQUIP_SLOTS;
constexpr u32 GAME_NO_BOOK = ITEM_BOOKS;
struct GameItem {
    u32 id = 0;  // unique
    u32 def = GAME_ITEM_NONE;
    u32 quantity = 1;
    u32 color = 0;                    // of a book: one bit per page
    u32 upgradeDef = GAME_ITEM_NONE;  // the upgrade that the item contains
    u32 bag = GAME_NO_BAG;
    u32 slot = 0;  // in the bag
    u32 equipSlot = GAME_NOT_EQUIPPED;
    u32 heroId = 0;  // the hero who has it equipped; 0: the player

    u8 customerMark = 0;  // GameGetCustomerMark of the character for whom the item is customised; 0: none
    bool isPvp = false;   // PvP equipment
    u16 pvpItem = 0;      // row of ConstItemPvpGetItem
    u32 unlockCost = 0;   // of samples
    u16 unlocks[3] =
        {};  // PvP upgrades; 0: none. An item with only the first one is a sample of this upgrade.
};
struct GameBag {
    u32 size = 0;    // 0: no bag in this slot
    u32 itemId = 0;  // 0: the bag is no item
    u32 id = 0;      // as clients know it; the bag keeps it in another slot
};
struct GameStorage {  // shared by all characters of an account
    u32 gold = 0;
    std::list<GameItem> items;
};
struct GameInventory {
    static constexpr Topic TOPIC = TOPIC_ITCLIINV;

    u32 gold = 0;
    GameBag bags[ITEM_BAGS];
    std::list<GameItem> items;  // in bags, and equipped by the player and the heroes
    std::shared_ptr<GameStorage> storage;
    u32 lastBagId = 0;
    bool isLoaded = false;

    GameItem * Find(u32 id);  // also in the storage
    GameItem * FindAt(u32 bag, u32 slot);
    GameItem * FindEquipped(u32 slot, u32 heroId = 0);
    u32 FindFreeSlot(u32 bag) const;  // returns ITEM_ANY_SLOT if the bag is full
    void AddBag(u32 slot, u32 size, u32 itemId = 0) { bags[slot] = {size, itemId, ++lastBagId}; }
    u32 FindBagSlot(u32 bagId) const;            // returns ITEM_BAGS if there is none
    std::list<GameItem> & GetItemList(u32 bag);  // the list that contains the bag's items
};
GameInventory & GameGetInventory(GamePlayer & player);
GameInventory & GameLoadInventory(GamePlayer & player);                // on arrival
std::vector<GamePlayer *> GameGetStorageSharers(GamePlayer & player);  // other characters of the account
// One per chapter and one more, up to four, plus those bought in the store.
u32 GameCountStoragePages(const GamePlayer & player);
// Returns null if the item is out of reach: on a hero who is not in the party, or in the storage outside of towns.
GameItem * GameFindItem(GamePlayer & player, u32 itemId);
constexpr u32 GAME_INVENTORY_ID = 1;              // as clients know it
constexpr u32 GAME_HERO_INVENTORY_BASE_ID = 100;  // plus the hero's number

// The format of saved items. Older versions had a field of four bytes in place of two of two bytes.
struct GameSavedItem {
    u16 def, unlock0, quantity, unlock1;
    u32 color;
    u16 upgradeDef, pvpItem;
    u16 bag, unlock2, slot;
    u8 isPvp, customerMark;
};
GameSavedItem GameToSavedItem(const GameItem & item);
GameItem GameFromSavedItem(const GameSavedItem & savedItem);  // with a new id

bool GameIsStorageBag(u32 bag);                        // returns whether the bag belongs to the storage
bool GameIsCarried(const GameItem & item);             // carried or equipped by the player
inline bool GameIsHeroArmour(const GameItem & item) {  // heroes keep their own armour
    return item.heroId && item.equipSlot > EQUIP_OFF_HAND;
}

u8 GameGetCustomerMark(const GamePlayer & player);  // for GameItem::customerMark
bool GameIsCustomizedFor(const GamePlayer & player, const GameItem & item);
bool GameIsBound(const GameItem & item);  // cannot leave the account

u32 GameNewItemId();
u32 GameFindBagWithSpace(const GameInventory & inventory,
                         const GameItem & item);  // returns GAME_NO_BAG if all are full
// removedItem: an item that will be gone by then, so that its slot is free.
bool GameHasBagSpace(GamePlayer & player, const GameItem & item, const GameItem * removedItem = nullptr);
// Returns a stack in a bag that can hold the complete item, or null.
GameItem * GameFindStackWithSpace(std::list<GameItem> & items, const GameItem & item);
GameItem * GameGiveItem(GamePlayer & player, GameItem item);  // returns null if the bags are full
GameItem & GameAddItemAt(GamePlayer & player, GameItem item, u32 bag, u32 slot);  // into a free slot
void GameRemoveItem(GamePlayer & player, u32 itemId, u32 quantity);  // removes the item if nothing is left
// Call it before an item is destroyed or dropped: removes an empty bag from its bag slot. Returns false if the item
// cannot be removed, like the backpack.
bool GamePrepareItemRemoval(GamePlayer & player, const GameItem & item);
void GameMoveItem(GamePlayer & player, u32 itemId, u32 bagId, u32 slot);  // at the player's request
// Swaps the item with the equipped one. Returns false if that is impossible.
bool GameEquip(GamePlayer & player, u32 itemId, u32 heroId = 0);
bool GameUnequip(GamePlayer & player, u32 slot, u32 heroId = 0);  // into any bag with a free slot
// Equips a new item, which never was in a bag, and destroys the equipped one. Returns false if it cannot be equipped.
bool GameEquipNewItem(GamePlayer & player, const GameItem & item, u32 heroId = 0);
bool GameIsPvpCharacter(const GamePlayer & player);  // created only for PvP
void GameSetGold(GamePlayer & player, u32 gold);
// For characters who may be offline. They receive the items on their next arrival, as far as their bags have room.
void GameAddPendingItem(GameCharacter & character, const GameItem & item);
void GameAddPendingGold(GameCharacter & character, u32 gold);
void GameGivePendingItems(GamePlayer & player);

const CodedChar * GameGetItemName(const GameItem & item);
void GameSendItem(GamePlayer & player, const GameItem & item);
// For items that are no GameItem. The sender adds a name, if players can see it.
ItemMsg GameMakeItemMsg(u32 itemId, u32 file, ItemType type, u32 flags = 0);
// Call it when properties have changed: updates all clients that know the item, the equipment's effects, and trade
// offers.
void GameOnItemChanged(GamePlayer & player, const GameItem & item);
// gametrade.cpp. Call it when an item was moved, when its quantity has decreased, or when its properties have changed.
enum GameOfferChange : u32 {
    OFFER_ITEM_TAKEN,  // moved, or fewer than before
    OFFER_ITEM_CHANGED,
};
void GameOnOfferChanged(GamePlayer & player, u32 itemId, GameOfferChange change = OFFER_ITEM_TAKEN);

// --- equipment

using GameOutfit = std::vector<GameItem>;
// False for an off-hand item beside a two-handed weapon.
bool GameIsItemActive(GamePlayer & player, const GameItem & item);
GameOutfit GameGetOutfit(GamePlayer & player, u32 heroId = 0);
GameOutfit GameGetStarterEquipment(u32 profession);  // without ids
void GameSendOutfit(GamePlayer & viewer, u32 agentId, const GameOutfit & outfit);
// Updates the appearance for all players, and the effects.
void GameRefreshOutfit(GamePlayer & player, u32 heroId = 0);
// According to the player's display settings, for towns and elsewhere (gamedisplay.cpp).
u32 GameGetDisplayFlag(u32 map);  // DISPLAY_IN_OUTPOSTS or DISPLAY_OUTSIDE
bool GameIsEquipmentShown(const GamePlayer & player, u32 slot, u32 displayFlag);
void GameShowCape(GamePlayer & player);  // of the guild; the default
void GameHideCape(GameCharacter & newCharacter);
// Sets the weapon, armour, health and energy that result from the equipment.
void GameApplyEquipment(GameInstance & instance, GameAgent & agent, const GameOutfit & outfit);
u32 GameAttacksPerMinute(u32 itemType);  // of a weapon
ItemModifier GameGetPvpUpgradeEffect(u32 unlockId);

// --- bundles (gamebundle.cpp)

void GamePlaceBundle(GameInstance & instance, const Coord2f & position);  // on the ground, for any player
void GameDropBundle(GamePlayer & player);                                 // if the player carries one
void GameSendBundle(GamePlayer & viewer, const GameAgent & carrier);      // in place of the weapons

// --- items on the ground

// Drops an item on the ground and returns its agent. reservedForId: who may pick it up at first, or 0.
u32 GameDropItem(GameInstance & instance, u32 def, const Coord2f & position, u32 sourceAgentId,
                 u32 reservedForId);
void GameReturnDroppedItems(GameInstance & instance);  // to owners whose parties have left the instance
// Updates the owner of dropped items after a character was renamed.
void GameRenameDropOwner(PeerGame & game, const std::u16string & oldName, const std::u16string & newName);
u32 GameItemType(u32 def);   // ItemType
u32 GameItemFlags(u32 def);  // ITEM_...
u32 GameItemValue(u32 def);  // in gold
// The price that merchants pay, including the upgrade. PvP items have no value.
u32 GameItemValue(const GameItem & item);
std::span<const ItemModifier> GameItemModifiers(u32 def);
u32 GameItemComposite(u32 def);  // of equipment; 0 for other items
u32 GameItemElement(u32 def);    // ITEM_ELEMENTS if it is no material
u32 GameItemFormula(u32 def);    // for crafting and salvaging; ITEM_NO_FORMULA if there is none
u32 GameItemFormula(const GameItem & item);
u32 GameItemUsage(u32 def);          // ItemUsage
u32 GameItemUpgradeTarget(u32 def);  // the ItemType that an upgrade fits
u32 GameFindItemDef(u32 composite);  // GAME_ITEM_NONE if there is none
u32 GameItemBook(u32 def);           // or GAME_NO_BOOK
u32 GameItemBookPageId(u32 def);     // ConstBookPage::itemDef; 0 if it is no page
