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
    // Starting equipment of the professions:
    GAME_ITEM_GREAVES,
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
    GAME_ITEM_TOME,  // teaches a skill
    // Books and their pages:
    GAME_ITEM_ALMANAC,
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
    GAME_ITEM_FIRE_POT,  // ammunition of catapults
    // For armour. Each of the others is for one profession:
    GAME_ITEM_RUNE_HEARTH,
    GAME_ITEM_RUNE_WICK,
    GAME_ITEM_RUNE_SHIELD,
    GAME_ITEM_RUNE_ASH,
    GAME_ITEM_CAP,
    // In the order of the store's products:
    GAME_ITEM_SHOP_CLOTHES,
    GAME_ITEM_SHOP_CLOTHES_TERM = GAME_ITEM_SHOP_CLOTHES + 17,
    // Rare materials, and items crafted from them:
    GAME_ITEM_STEEL = GAME_ITEM_SHOP_CLOTHES_TERM,
    GAME_ITEM_GLASS,
    GAME_ITEM_CANDLE,
    GAME_ITEM_AMBER,
    GAME_ITEM_STEEL_SWORD,
    GAME_ITEM_NINE_LANTERNS,
    GAME_ITEM_SCROLL_BREATH,
    GAME_ITEM_SCROLL_HARBOUR,
    GAME_ITEM_BOTTLED_SHIP,  // collector's items
    GAME_ITEM_WHALE_TOOTH,
    GAME_ITEM_MUSIC_BOX,
    GAME_ITEM_OF_PROFESSIONS,  // starting equipment that only one profession has
    GAME_ITEM_DEFS = GAME_ITEM_OF_PROFESSIONS + 19,
};

enum GameModifier : u16 {  // properties of items, which clients show as text
    GAME_MODIFIER_ARMOUR = 1,
    GAME_MODIFIER_DAMAGE,  // minimum in the lower byte, maximum in the upper one
    GAME_MODIFIER_HEALTH,
    GAME_MODIFIER_ENERGY,
    GAME_MODIFIER_MORE_DAMAGE,  // percent
    GAME_MODIFIER_BAG_SIZE,
    GAME_MODIFIER_HEALS,        // points, when the item is consumed
    GAME_MODIFIER_ATTACKS = 9,  // per minute
};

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
